// Lays the running scene out as a stream.
//
// Writing has two stages. The scene is first written sequentially into a temporary file, each block
// behind its own description; publishing then compresses the blocks and puts one table in front of
// them. The viewer stores no scene on disk: a temporary path is never given out, so that Write always
// answers a failure and leaves no file. The stages themselves work on any stream.
#pragma once

#include "persist/stream_header.h"

class CZEntity;
class IZLoadHost;

class CZWriterZWS_Base {
public:
    CZWriterZWS_Base() = default;
    CZWriterZWS_Base(const CZWriterZWS_Base&) = delete;
    CZWriterZWS_Base& operator=(const CZWriterZWS_Base&) = delete;
    virtual ~CZWriterZWS_Base() = default;
    virtual void Detach() { m_framework = nullptr; }

    // For writers that report their progress.
    virtual void OnBeginWrite() {}
    virtual void OnInterfaceWritten() {}
    virtual void OnEntityWritten(CZEntity* entity, int blockIndex, int group) {}
    virtual void OnBlockWritten(int blockIndex, int64_t position, int64_t storedSize) {}
    virtual void OnEndWrite() {}

    // Marks what is to be written.
    virtual void SelectAll() = 0;
    // Turns the temporary stream into the target.
    virtual int Finish(const char* temporaryPath, const char* target, bool plainBanner) = 0;

    void SetFramework(IZLoadHost* framework) { m_framework = framework; }

    // Writes the scene, with atStartTime as it is when its clock starts. plainBanner selects the banner
    // "TESK Stream" over "TESK StreamI"; the two values go into the header.
    int Write(const char* target, bool plainBanner, bool atStartTime, int firstValue, int secondValue);
    // Copies the files that the scene's pictures came from into a folder.
    int WriteTextureFiles(const char* folder);

    // The sequential stage.
    int WriteSequential(CZOStream& stream, bool plainBanner, int firstValue, int secondValue);

    static int WriteHeader(CZOStream& stream, const CZStreamHeader& header);
    static int WriteBlockInfo(CZOStream& stream, const CZStreamBlockInfo& info);

private:
    int WriteToTempFile(const char* target, bool plainBanner, int firstValue, int secondValue);
    int WriteInterfaceBlock(CZOStream& stream);
    int WriteEntityBlocks(CZOStream& stream, int kind, int group);
    int WriteEntityBlock(CZOStream& stream, CZEntity* entity, int kind);

protected:
    IZLoadHost* m_framework = nullptr;
    int m_blockCount = 0;  // written so far
};

// Writes streams for the page.
class CZWriterZWS_Browser : public CZWriterZWS_Base {
public:
    void SelectAll() override;
    int Finish(const char* temporaryPath, const char* target, bool plainBanner) override;

    // The publishing stage: from the sequential arrangement to the one that is downloaded.
    int Publish(CZIStream& sequential, CZOStream& target, bool plainBanner);

private:
    int PublishBlock(CZIStream& sequential, CZOStream& target, int index, CZStreamBlockInfo* info);
};
