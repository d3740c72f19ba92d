// Turns the blocks of a scene stream into entities of a running framework.
//
// The interface block holds the scene and joins it to the running one in one of five ways (EZReaderMode).
// Each block after it fills data maps that the interface block made: meshes, pictures, sounds. Frames are
// drawn between two blocks, and may delete data maps, so the reader holds tracked references.
#pragma once

#include "entity/download_request.h"
#include "persist/block_contents.h"
#include "persist/loaded_data_maps.h"
#include "persist/stream_header.h"

class CZDataMap;
class IZLoadHost;

class CZReaderZWS : public CZFileHeaderReaderZWS {
public:
    EZReaderMode GetReaderMode() const { return m_mode; }
    void SetReaderMode(EZReaderMode mode) { m_mode = mode; }

    // The contents of a block, from its stored bytes.
    CZBlockContents Unpack(uint32_t index, CZByteBlock stored) const {
        return {GetBlockTable()[index], std::move(stored)};
    }
    // The request may be null.
    int LoadBlock(uint32_t index, CZBlockContents contents, IZLoadHost* framework, bool bannerForm,
                  CZDownloadRequest* request);
    // The place in the contents of the last block where loading failed. Its position is -1 if the block
    // couldn't be unpacked.
    const CZStreamPlace& GetFailurePlace() const { return m_failurePlace; }
    // Loads a whole stream.
    int ReadAll(CZIStream& stream, IZLoadHost* framework, bool bannerForm, CZStreamVersion* version);

private:
    int ReadStoredBytes(CZIStream& stream, uint32_t index, CZByteBlock* bytes) const;
    int LoadInterfaceBlock(CZIStream& stream, IZLoadHost* framework, CZDownloadRequest* request);
    int ReadEntityRecords(CZIStream& stream, int kind, IZLoadHost* framework);
    CZLoadedDataMap* FindDataMap(int address);
    int ReadRecord(CZIStream& stream, int mode, CZLoadedDataMap* dataMap, CZDataMap* reader,
                   IZLoadHost* framework);
    void MergeBySubstitution(IZLoadHost* framework, int oldCount);

    EZReaderMode m_mode = kZReaderModeReplace;
    CZLoadedDataMaps m_dataMaps;
    CZStreamPlace m_failurePlace;
};
