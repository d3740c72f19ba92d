/*
 * Decodes the parts in front of the blocks and refuses values that later steps could not use. The
 * parts must be read in stream order, because each step leaves values that the next one depends
 * on: the version decides how long a table entry is, and the header gives the number and stride of
 * the entries. The methods read forward from the current position and do not skip extra bytes of a
 * longer header, so the caller seeks past those.
 */
#include "persist/stream_header.h"

#include "core/engine_string.h"

int CZFileHeaderReaderZWS::ReadTag(CZIStream& stream) {
    char tag[kTagSize + 1] = {};
    const int status = stream.ReadBytes(tag, kTagSize);
    if (ZFailed(status)) return status;
    return ZCompareStringsNoCase(tag, "TESK") == 0 ? int(kZDone) : stream.Fail();
}

int CZFileHeaderReaderZWS::ReadBannerAndVersion(CZIStream& stream) {
    m_version = {0, 0, 0, 0};

    // The banner is a text of up to twelve bytes; anything after its end is ignored.
    char banner[13] = {};
    int status = stream.ReadBytes(banner, 12);
    if (ZFailed(status)) return status;
    // The text begins with a space because ReadTag has already taken "TESK". The banner form of
    // the stream selects the one text that is accepted, so it must be set before this call.
    if (ZCompareStringsNoCase(banner, stream.GetBannerForm() ? " StreamI" : " Stream") != 0)
        return stream.Fail();

    stream.ReadInt16(&m_version.major);
    stream.ReadInt16(&m_version.minor);
    stream.ReadInt16(&m_version.build);
    status = stream.ReadInt16(&m_version.revision);
    if (ZFailed(status)) return status;

    stream.SetStreamVersion(&m_version);
    stream.SetMode(kZStreamFile);
    return stream.ReadUInt(&m_headerSize);
}

EZVersionLevel CZFileHeaderReaderZWS::GetVersionLevel() const {
    if (m_version.IsNewerThan(6, 1, 0, -1)) return kZVersionTooNew;
    return ZIsVersionBefore(m_version, 1, 0, 800) ? kZVersionTooOld : kZVersionSupported;
}

int CZFileHeaderReaderZWS::ReadHeader(CZIStream& stream) {
    m_header = CZStreamHeader();
    // A longer header is accepted. With a size of 45, four bytes remain unread here, and ReadAll
    // seeks over them.
    if (m_headerSize < uint32_t(CZStreamHeader::kSize)) return stream.Fail();

    stream.ReadUInt(&m_header.m_blockCount);
    stream.ReadInt(&m_header.m_reserved1);
    stream.ReadUInt(&m_header.m_loadedBlock);
    stream.ReadUInt(&m_header.m_clockStartBlock);
    stream.ReadUInt(&m_header.m_eventsBlock);
    stream.ReadBytes(m_header.m_reserved2, sizeof(m_header.m_reserved2));
    stream.ReadUShort(&m_header.m_firstValue);
    stream.ReadUShort(&m_header.m_secondValue);
    stream.ReadBytes(m_header.m_reserved3, sizeof(m_header.m_reserved3));
    const int status = stream.ReadUInt(&m_header.m_blockInfoSize);
    if (ZFailed(status)) return status;

    // An entry of the table holds at least the fields that are read from it.
    const bool hasFlags = m_version.IsNewerThan(1, 5, 101, -1);
    const int smallest = hasFlags ? CZStreamBlockInfo::kSize : CZStreamBlockInfo::kOldSize;
    return m_header.m_blockInfoSize < uint32_t(smallest) ? stream.Fail() : int(kZDone);
}

int CZFileHeaderReaderZWS::ReadBlockTable(CZIStream& stream) {
    m_blocks.clear();

    // Allocate only for entries that have really arrived.
    const int64_t entrySize = m_header.m_blockInfoSize;
    const int64_t start = stream.Tell();
    // Both factors have at most 32 bits, so the 64-bit product can't overflow. A table of 1000
    // entries of 18 bytes needs 18000 bytes left.
    if (uint64_t(entrySize) * m_header.m_blockCount > uint64_t(stream.GetBytesLeft())) return stream.Fail();
    m_blocks.resize(m_header.m_blockCount);

    for (size_t i = 0; i < m_blocks.size(); ++i) {
        int status = ReadBlockInfo(stream, &m_blocks[i]);
        // The stride comes from the header, so additions at the end of an entry are skipped: with
        // entries of 20 bytes, the last two are passed over.
        if (!ZFailed(status)) status = stream.Seek(start + int64_t(i + 1) * entrySize);
        if (ZFailed(status)) {
            m_blocks.clear();
            return status;
        }
    }
    return kZDone;
}

int CZFileHeaderReaderZWS::ReadBlockInfo(CZIStream& stream, CZStreamBlockInfo* info) {
    stream.ReadUInt(&info->m_size);
    // Older entries have no flags byte, and their blocks count as compressed. The version is that
    // of the stream, which must be set beforehand.
    if (stream.IsVersionAfter(1, 5, 101))
        stream.ReadUChar(&info->m_flags);
    else
        info->m_flags = CZStreamBlockInfo::kCompressed;
    stream.ReadUInt(&info->m_storedSize);
    stream.ReadBoundedValue(8, &info->m_kind);
    return stream.ReadFloats(info->m_reserved, 2);
}

uint32_t CZFileHeaderReaderZWS::GetBlockSize(uint32_t index) const {
    return index < m_blocks.size() ? m_blocks[index].m_storedSize : 0;
}
