// The front of a scene stream: banner and version, header, block table.
//
// A published stream reads, from its first byte:
//   banner    16 bytes  "TESK Stream" or "TESK StreamI", filled up with 0
//   version    8 bytes  CZStreamVersion
//   size       4 bytes  of the header
//   header              CZStreamHeader
//   table               one CZStreamBlockInfo for each block
//   blocks              back to back in table order, compressed one by one
// Each part says how long the next one is, so that a stream can be read while it arrives.
#pragma once

#include <cstdint>
#include <vector>

#include "core/persist_context.h"

struct CZStreamHeader {
    static constexpr int kSize = 41;  // in the stream; later versions may append to it

    uint32_t m_blockCount = 0;
    int32_t m_reserved1 = 0;
    // The page is notified after these blocks.
    uint32_t m_loadedBlock = 0;
    uint32_t m_clockStartBlock = 0;
    uint32_t m_eventsBlock = 0;
    uint8_t m_reserved2[7] = {};
    uint16_t m_firstValue = 0;
    uint16_t m_secondValue = 0;
    uint8_t m_reserved3[6] = {};
    uint32_t m_blockInfoSize = 0;  // of one entry of the block table
};

enum EZBlockKind : int {
    kZInterfaceBlock = 1,  // the scene itself
    kZDataBlock = 2,       // bulk data for entities of the interface block
};

struct CZStreamBlockInfo {
    static constexpr int kSize = 18;     // in the stream
    static constexpr int kOldSize = 17;  // up to version 1.5.101, without the flags
    static constexpr uint8_t kCompressed = 1;

    uint32_t m_size = 0;  // of the contents
    uint8_t m_flags = 0;
    uint32_t m_storedSize = 0;
    int m_kind = 0;  // an EZBlockKind; other blocks hold data for the stream mode with that number
    float m_reserved[2] = {};

    bool IsCompressed() const { return (m_flags & kCompressed) != 0; }
};

enum EZVersionLevel : int {
    kZVersionTooOld = 3,
    kZVersionSupported = 4,
    kZVersionTooNew = 6,
};

// The version that is written, and the newest one that can be read.
constexpr CZStreamVersion kZWriterVersion = {6, 1, 0, 32};

class CZFileHeaderReaderZWS {
public:
    static constexpr int kTagSize = 4;

    CZFileHeaderReaderZWS() = default;
    CZFileHeaderReaderZWS(const CZFileHeaderReaderZWS&) = delete;
    CZFileHeaderReaderZWS& operator=(const CZFileHeaderReaderZWS&) = delete;
    virtual ~CZFileHeaderReaderZWS() = default;

    // To be called in this order, each with the stream at its part.
    int ReadTag(CZIStream& stream);
    int ReadBannerAndVersion(CZIStream& stream);  // also sets the version and mode of the context
    EZVersionLevel GetVersionLevel() const;
    int ReadHeader(CZIStream& stream);
    int ReadBlockTable(CZIStream& stream);

    static int ReadBlockInfo(CZIStream& stream, CZStreamBlockInfo* info);

    const CZStreamVersion& GetVersion() const { return m_version; }
    uint32_t GetHeaderSize() const { return m_headerSize; }
    const CZStreamHeader& GetHeader() const { return m_header; }
    const std::vector<CZStreamBlockInfo>& GetBlockTable() const { return m_blocks; }
    // The stored size of a block; 0 for one that isn't there.
    uint32_t GetBlockSize(uint32_t index) const;
    // The bytes between the tag and the header.
    static constexpr int GetVersionPartSize() { return 24; }

private:
    CZStreamHeader m_header;
    std::vector<CZStreamBlockInfo> m_blocks;
    CZStreamVersion m_version;
    uint32_t m_headerSize = 0;
};
