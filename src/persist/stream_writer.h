// Writes the running scene as a stream.
//
// Writing has two stages. The scene is first written sequentially into a temporary file, each block behind
// its own description; publishing then compresses the blocks and puts a single table before them. The viewer
// never stores scenes on disk: no temporary path is provided, so Write always fails and leaves no file. The
// stages themselves work with any stream.
#pragma once

#include "persist/stream_header.h"

class CZEntity;
class IZLoadHost;

struct CZStreamWriterOptions {
    bool plainBanner = false;  // "TESK Stream" instead of "TESK StreamI"
    int firstValue = 0;        // this and the next one are only stored in the header
    int secondValue = 0;
};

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
    virtual int Finish(const char* temporaryPath, const char* target) = 0;

    void SetFramework(IZLoadHost* framework) { m_framework = framework; }

    // Writes the scene; with atStartTime, in its state at the clock's start.
    int Write(const char* target, bool atStartTime);
    // Writes the scene's pictures as files into a folder.
    int WriteTextureFiles(const char* folder);

    // The sequential stage.
    int WriteSequential(CZOStream& stream);

    static int WriteHeader(CZOStream& stream, const CZStreamHeader& header);
    static int WriteBlockInfo(CZOStream& stream, const CZStreamBlockInfo& info);

    CZStreamWriterOptions options;

private:
    int WriteToTempFile(const char* target);
    int WriteInterfaceBlock(CZOStream& stream);
    int WriteEntityBlocks(CZOStream& stream, int group);
    int WriteEntityBlock(CZOStream& stream, CZEntity* entity);

protected:
    IZLoadHost* m_framework = nullptr;
    int m_blockCount = 0;  // written so far
};

// Writes streams for the page.
class CZWriterZWS_Browser : public CZWriterZWS_Base {
public:
    void SelectAll() override;
    int Finish(const char* temporaryPath, const char* target) override;

    // The publishing stage: from the sequential arrangement to the one that is downloaded.
    int Publish(CZIStream& sequential, CZOStream& target);

private:
    int PublishBlock(CZIStream& sequential, CZOStream& target, int index, CZStreamBlockInfo* info);
};
