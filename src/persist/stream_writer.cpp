/*
 * Writes a scene in two passes. The first produces a temporary sequential stream, in which each
 * block is uncompressed and directly preceded by its own block info. CZWriterZWS_Browser::Finish
 * then turns this into the published form, where all infos are gathered in a table behind the
 * header and the blocks follow, compressed where their flag asks for it. Lengths and counts are
 * known only after the data has been written, so placeholders go out first and are rewritten in
 * place; this works because header and block infos have fixed sizes.
 */
#include "persist/stream_writer.h"

#include <zlib.h>

#include "core/byte_block.h"
#include "core/byte_streams.h"
#include "core/engine_string.h"
#include "core/paths.h"
#include "core/time_stamp.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "entity/load_host.h"
#include "entity/property.h"
#include "entity/sensor.h"
#include "material/image.h"
#include "material/texture_buffer.h"
#include "persist/interface_persister.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {
// The four bytes of the tag and the twelve that ReadBannerAndVersion takes as the banner.
constexpr int kBannerSize = 16;
constexpr int kStreamGroupCount = 3;  // entities of a later group are not written
constexpr int kCompressionLevel = 9;

// Rewrites a part at its earlier position, and returns to the end.
template <class TPart>
int Rewrite(CZOStream& stream, int64_t position, int (*write)(CZOStream&, const TPart&), const TPart& part) {
    const int64_t end = stream.Tell();
    int status = stream.Seek(position);
    if (!ZFailed(status)) status = write(stream, part);
    // Go back to the end even if writing failed, and report the first failure. The new part must
    // be exactly as long as the old one, since the bytes behind it don't move.
    const int back = stream.Seek(end);
    return ZFailed(status) ? status : back;
}

int RewriteBlockInfo(CZOStream& stream, int64_t position, const CZStreamBlockInfo& info) {
    return Rewrite(stream, position, CZWriterZWS_Base::WriteBlockInfo, info);
}
}  // namespace

int CZWriterZWS_Base::Write(const char* target, bool atStartTime) {
    if (!m_framework) return kZFailed;
    CZClock* clock = m_framework->GetClock();
    // Without a clock, or with the clock at its start already, there is nothing to rewind, and the
    // scene is written as it stands.
    if (!atStartTime || !clock || clock->GetTime() == clock->GetStart()) return WriteToTempFile(target);

    // Reset the scene to its start, write it, and return to the present time.
    const float time = clock->GetTime();
    m_framework->ReleaseGraphContents();
    m_framework->PauseViewers();
    clock->SetTime(ZRoundToTenth(clock->GetStart()));
    m_framework->ForceUpdate();
    // Keep the status instead of returning on failure, so that the time is set back and the
    // viewers resume in either case.
    const int status = WriteToTempFile(target);
    clock->SetTime(ZRoundToTenth(time));
    m_framework->ForceUpdate();
    m_framework->ResumeViewers();
    return status;
}

int CZWriterZWS_Base::WriteToTempFile(const char* target) {
    OnBeginWrite();
    CZString path;
    int status = ZMakeTempFileName(&path, "QRVTMP_", false);
    if (!ZFailed(status)) {
        CZOFileStream stream;
        status = stream.Open(path.c_str(), 0);
        if (!ZFailed(status)) status = WriteSequential(stream);
        // Close the file before Finish, which opens the same path again for reading. The temporary
        // file is removed whether or not Finish succeeds, and OnEndWrite is reached on every path
        // after OnBeginWrite.
        stream.Close();
        if (!ZFailed(status)) status = Finish(path.c_str(), target);
        path.RemoveFile();
    }
    OnEndWrite();
    return status;
}

int CZWriterZWS_Base::WriteSequential(CZOStream& stream) {
    if (!m_framework) return kZFailed;
    stream.SetStreamVersion(&kZWriterVersion);
    stream.SetMode(kZStreamFile);
    stream.SetBannerForm(options.plainBanner ? 0 : 1);
    m_blockCount = 0;

    CZStreamHeader header;
    header.m_firstValue = uint16_t(options.firstValue);
    header.m_secondValue = uint16_t(options.secondValue);
    header.m_blockInfoSize = CZStreamBlockInfo::kSize;
    // The block count is still 0 here. It is filled in at the end by writing the whole header
    // again at position 0, so the stream has to be empty when this method starts.
    int status = WriteHeader(stream, header);

    // The scene first, then its bulk data, the most urgent group first.
    SelectAll();
    if (!ZFailed(status)) status = WriteInterfaceBlock(stream);
    for (int group = 0; group < kStreamGroupCount && !ZFailed(status); ++group)
        status = WriteEntityBlocks(stream, group);
    if (ZFailed(status)) return status;

    header.m_blockCount = uint32_t(m_blockCount);
    return Rewrite(stream, 0, WriteHeader, header);
}

int CZWriterZWS_Base::WriteHeader(CZOStream& stream, const CZStreamHeader& header) {
    // The initializer fills the rest of each row with zeros: "TESK StreamI" has 12 characters, so
    // four zeros follow. Without them the reader would find the version at the wrong place.
    const char banner[2][kBannerSize] = {"TESK Stream", "TESK StreamI"};
    stream.WriteBytes(banner[stream.GetBannerForm() ? 1 : 0], kBannerSize);
    const CZStreamVersion& version = stream.GetVersion();
    for (int number : {version.major, version.minor, version.build, version.revision})
        stream.WriteShort(number);

    const int64_t sizePosition = stream.Tell();
    stream.WriteUInt(0);
    // From here on the order must match ReadHeader. Five fields of 4 bytes, then 7, twice 2, 6 and
    // 4 bytes make the 41 of CZStreamHeader::kSize.
    stream.WriteUInt(header.m_blockCount);
    stream.WriteInt(header.m_reserved1);
    stream.WriteUInt(header.m_loadedBlock);
    stream.WriteUInt(header.m_clockStartBlock);
    stream.WriteUInt(header.m_eventsBlock);
    stream.WriteBytes(header.m_reserved2, sizeof(header.m_reserved2));
    stream.WriteUShort(header.m_firstValue);
    stream.WriteUShort(header.m_secondValue);
    stream.WriteBytes(header.m_reserved3, sizeof(header.m_reserved3));
    stream.WriteUInt(header.m_blockInfoSize);
    return stream.PatchLengthAt(sizePosition);
}

// Always writes the 18 bytes of the newer layout, flags included. Rewriting an info in place and
// computing table positions in Publish both depend on this length.
int CZWriterZWS_Base::WriteBlockInfo(CZOStream& stream, const CZStreamBlockInfo& info) {
    stream.WriteUInt(info.m_size);
    stream.WriteUChar(info.m_flags);
    stream.WriteUInt(info.m_storedSize);
    stream.WriteBoundedValue(8, unsigned(info.m_kind));
    return stream.WriteFloats(info.m_reserved, 2);
}

int CZWriterZWS_Base::WriteInterfaceBlock(CZOStream& stream) {
    CZStreamBlockInfo info;
    info.m_flags = CZStreamBlockInfo::kCompressed;
    info.m_kind = kZInterfaceBlock;
    const int64_t infoPosition = stream.Tell();
    int status = WriteBlockInfo(stream, info);
    const int64_t start = stream.Tell();
    if (!ZFailed(status)) status = m_framework->GetInterfacePersister()->WriteInterface(stream);
    if (ZFailed(status)) return status;

    // The size leaves out the info itself. Behind a header part of 69 bytes the info takes 69 to
    // 86, so contents that end at 1087 have a size of 1000. The stored size stays 0 until
    // PublishBlock sets it.
    info.m_size = uint32_t(stream.Tell() - start);
    status = RewriteBlockInfo(stream, infoPosition, info);
    if (ZFailed(status)) return status;
    OnInterfaceWritten();
    ++m_blockCount;
    return status;
}

int CZWriterZWS_Base::WriteEntityBlocks(CZOStream& stream, int group) {
    CZUniverse* universe = m_framework->GetUniverse();
    for (int i = 0; i < universe->GetWorldCount(); ++i) {
        // Each call walks through all worlds but takes one group only, so that every block of
        // group 0 comes before those of group 1. Data maps without the persistent flag are left
        // out, which is why SelectAll has to run first.
        for (CZDataMap* dataMap : universe->GetWorld(i)->GetDataMaps()) {
            if (!dataMap->IsPersistent() || !dataMap->GetPersistentFlag() ||
                !dataMap->SupportsStreamMode(kZDataBlock) || dataMap->GetStreamGroup() != group)
                continue;
            const int status = WriteEntityBlock(stream, dataMap);
            // The count is raised only afterwards, so it is still the index of this block. The
            // interface block has index 0 and the first data block 1.
            OnEntityWritten(dataMap, m_blockCount, group);
            ++m_blockCount;
            if (ZFailed(status)) return status;
        }
    }
    return kZDone;
}

// A block of one record.
int CZWriterZWS_Base::WriteEntityBlock(CZOStream& stream, CZEntity* entity) {
    CZStreamBlockInfo info;
    info.m_kind = kZDataBlock;
    const int64_t infoPosition = stream.Tell();
    WriteBlockInfo(stream, info);

    const int64_t start = stream.Tell();
    stream.WriteInt(1);
    stream.WriteEntityAddr(unsigned(entity->GetStreamAddress()));
    // The length counts only what the entity writes after it. ReadEntityRecords uses it to skip
    // the record when the data map no longer exists.
    const int64_t lengthPosition = stream.Tell();
    int status = stream.WriteInt(0);

    // Some data is compressed already.
    bool keepUncompressed = false;
    if (!ZFailed(status)) status = entity->WriteChunkForMode(stream, kZDataBlock, &keepUncompressed);
    if (!ZFailed(status)) status = stream.PatchLengthAt(lengthPosition);
    if (ZFailed(status)) return status;

    // This size also covers the record's count, address and length: 100 bytes from the entity give
    // 112.
    info.m_size = uint32_t(stream.Tell() - start);
    info.m_flags = keepUncompressed ? 0 : CZStreamBlockInfo::kCompressed;
    return RewriteBlockInfo(stream, infoPosition, info);
}

int CZWriterZWS_Base::WriteTextureFiles(const char* folder) {
    if (!m_framework) return kZFailed;
    CZString directory(folder);
    // The test for text keeps CharAt from being called with index -1 when the folder is empty.
    const char last = directory.HasText() ? directory.CharAt(directory.GetLength() - 1) : '\0';
    if (last != '\\' && last != '/') directory.Append("\\");
    ZCreateDirectory(directory.c_str());  // fails when it is there already

    CZUniverse* universe = m_framework->GetUniverse();
    for (int i = 0; i < universe->GetWorldCount(); ++i) {
        for (CZDataMap* dataMap : universe->GetWorld(i)->GetDataMaps()) {
            // Only the exact class counts, not classes derived from it. Images without a texture
            // buffer are passed over and are no error.
            if (dataMap->GetTypeId() != kZClassImage) continue;
            auto* image = static_cast<CZImage*>(dataMap);
            if (!image->GetTextureBuffer()) continue;

            // The name may come from a scene, so only accept files in this folder.
            CZString name;
            ZGetFileName(image->GetFileName(), &name);
            // One unusable name ends the whole export. Files written before it stay in the folder.
            if (!name.HasText() || name.EqualsText(".") || name.EqualsText("..")) return kZFailed;
            CZString path(directory);
            path.AppendString(name);
            const int status = image->GetTextureBuffer()->WriteFile(path.c_str(), 0);
            if (ZFailed(status)) return status;
        }
    }
    return kZDone;
}

// Flags the contents of the current world only. WriteSequential calls this before it writes any
// block, and without a current world no flag changes.
void CZWriterZWS_Browser::SelectAll() {
    const CZWorld* world = m_framework->GetUniverse()->GetCurrentWorld();
    if (!world) return;
    for (CZDataMap* dataMap : world->GetDataMaps()) dataMap->SetPersistentFlag(true);
    for (CZProperty* property : world->GetProperties()) property->SetPersistentFlag(true);
    for (CZAction* action : world->GetActions()) action->SetPersistentFlag(true);
    for (CZSensor* sensor : world->GetSensors()) sensor->SetPersistentFlag(true);
}

int CZWriterZWS_Browser::Finish(const char* temporaryPath, const char* target) {
    CZIFileStream sequential;
    if (ZFailed(sequential.Open(temporaryPath))) return kZFailed;
    CZOFileStream published;
    // A target that can't be opened gets a different code from a missing temporary file, so the
    // caller can tell them apart.
    if (ZFailed(published.Open(target, 0))) return kZNoScene;
    return Publish(sequential, published);
}

int CZWriterZWS_Browser::Publish(CZIStream& sequential, CZOStream& target) {
    // Both streams need the form before they are used: the reader compares the banner with it, and
    // WriteHeader chooses the banner by it.
    sequential.SetBannerForm(options.plainBanner ? 0 : 1);
    target.SetBannerForm(options.plainBanner ? 0 : 1);

    CZFileHeaderReaderZWS reader;
    int status = reader.ReadTag(sequential);
    if (!ZFailed(status)) status = reader.ReadBannerAndVersion(sequential);
    // No seek is needed after this, because WriteHeader writes exactly the 41 bytes that are read
    // here. The next bytes are the info of the first block.
    if (!ZFailed(status)) status = reader.ReadHeader(sequential);
    if (ZFailed(status)) return status;
    target.SetStreamVersion(&reader.GetVersion());
    target.SetMode(kZStreamFile);
    status = WriteHeader(target, reader.GetHeader());

    // Reserve room for the table. Its entries are known once the blocks have been compressed.
    const int64_t count = reader.GetHeader().m_blockCount;
    // Each block in the sequential stream has at least its info of 18 bytes, so a count that can't
    // fit is refused before memory is allocated for it.
    if (count * CZStreamBlockInfo::kSize > sequential.GetBytesLeft()) return sequential.Fail();
    std::vector<CZStreamBlockInfo> blocks;
    blocks.resize(size_t(count));
    const int64_t tablePosition = target.Tell();
    for (const CZStreamBlockInfo& info : blocks)
        if (!ZFailed(status)) status = WriteBlockInfo(target, info);
    for (int i = 0; i < count && !ZFailed(status); ++i)
        status = PublishBlock(sequential, target, i, &blocks[size_t(i)]);
    // Entry 3 lies 54 bytes behind the start of the table. After a failure this loop is skipped,
    // and the table keeps its placeholders.
    for (int i = 0; i < count && !ZFailed(status); ++i)
        status = RewriteBlockInfo(target, tablePosition + int64_t(i) * CZStreamBlockInfo::kSize,
                                  blocks[size_t(i)]);
    return status;
}

int CZWriterZWS_Browser::PublishBlock(CZIStream& sequential, CZOStream& target, int index,
                                      CZStreamBlockInfo* info) {
    int status = CZFileHeaderReaderZWS::ReadBlockInfo(sequential, info);
    if (ZFailed(status)) return status;
    // Check the size before reserving memory for it. Reading exactly this many bytes leaves the
    // stream at the info of the next block.
    if (info->m_size > sequential.GetBytesLeft()) return sequential.Fail();
    CZByteBlock bytes;
    bytes.Reserve(info->m_size);
    bytes.SetSize(info->m_size);
    status = sequential.ReadBytes(bytes.GetData(), info->m_size);
    if (ZFailed(status)) return status;

    if (info->IsCompressed()) {
        CZByteBlock compressed;
        // Incompressible data grows a little, so leave 1% and 12 bytes more: 1000 bytes get room
        // for 1022. On input size is the room for compress2, on return the length it has used.
        uLongf size = uLongf(info->m_size * 1.01 + 12);
        compressed.Reserve(size);
        if (compress2(compressed.GetData(), &size, bytes.GetData(), bytes.GetSize(), kCompressionLevel) !=
            Z_OK)
            return kZFailed;
        compressed.SetSize(size);
        bytes = std::move(compressed);
    }
    // The size of the contents stays as it was, while this is the length in the published stream.
    // A block of 1000 bytes that shrinks to 400 keeps 1000 and 400; an uncompressed one has the
    // same number twice.
    info->m_storedSize = uint32_t(bytes.GetSize());

    // Taken before writing, so that OnBlockWritten receives the start of the block. It is called
    // only when the bytes were written.
    const int64_t position = target.Tell();
    status = target.WriteBytes(bytes.GetData(), int64_t(bytes.GetSize()));
    if (!ZFailed(status)) OnBlockWritten(index, position, info->m_storedSize);
    return status;
}
