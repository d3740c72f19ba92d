/*
 * Makes and reads scene streams in memory. CZStreamBuilder collects blocks in AddBlock and lays
 * them out only in Build, as the header, the block table and then the contents. The free functions
 * write a scene through the real writer, read one back whole or block by block, or rebuild it with
 * its blocks unpacked.
 */
#include "support/stream_builder.h"

#include <zlib.h>

#include "core/byte_streams.h"
#include "persist/stream_reader.h"
#include "persist/stream_writer.h"
#include "support/memory_ostream.h"

void CZStreamBuilder::AddBlock(int kind, const std::string& contents, bool compressed) {
    Block block;
    block.info.m_kind = kind;
    block.info.m_size = uint32_t(contents.size());
    block.stored = contents;
    if (compressed) {
        // compressBound gives the largest possible result, so the buffer is made that big first.
        // compress then replaces size with the length really used, and the second resize cuts the
        // rest off.
        uLongf size = compressBound(contents.size());
        block.stored.resize(size);
        compress(reinterpret_cast<Bytef*>(block.stored.data()), &size,
                 reinterpret_cast<const Bytef*>(contents.data()), contents.size());
        block.stored.resize(size);
        block.info.m_flags = CZStreamBlockInfo::kCompressed;
    }
    // Taken after compression, while m_size keeps the unpacked length; a reader needs both.
    block.info.m_storedSize = uint32_t(block.stored.size());
    m_blocks.push_back(std::move(block));
}

std::string CZStreamBuilder::Build() const {
    MemoryOStream stream;
    stream.SetStreamVersion(&version);
    stream.SetBannerForm(bannerFormI ? 1 : 0);
    // Decides both the entry size given in the header and the form of the entries below. The two
    // must agree, or a reader would lose its place in the table.
    const bool hasFlags = stream.IsVersionAfter(1, 5, 101);

    CZStreamHeader written = header;
    written.m_blockCount = uint32_t(m_blocks.size());
    written.m_blockInfoSize = uint32_t(hasFlags ? CZStreamBlockInfo::kSize : CZStreamBlockInfo::kOldSize);
    CZWriterZWS_Base::WriteHeader(stream, written);
    for (const Block& block : m_blocks) {
        if (hasFlags) {
            CZWriterZWS_Base::WriteBlockInfo(stream, block.info);
            continue;
        }
        // The older entry has no field for flags, so kCompressed isn't written in this form.
        stream.WriteUInt(block.info.m_size);
        stream.WriteUInt(block.info.m_storedSize);
        stream.WriteUChar(block.info.m_kind);
        stream.WriteFloats(block.info.m_reserved, 2);
    }
    // Contents follow without gaps in the order of the table, since readers find each block by the
    // sizes of those before it.
    for (const Block& block : m_blocks) stream.WriteBytes(block.stored.data(), int64_t(block.stored.size()));
    return stream.GetBytes();
}

std::string WriteSceneStream(IZLoadHost* framework) {
    CZWriterZWS_Browser writer;
    writer.SetFramework(framework);
    writer.options.plainBanner = true;
    MemoryOStream sequential;
    if (ZFailed(writer.WriteSequential(sequential))) return {};

    // The published stream is made from the sequential one, so that has to be complete first. A
    // failure of either step gives an empty string.
    CZIMemoryStream written;
    sequential.OpenInput(&written);
    MemoryOStream published;
    return ZFailed(writer.Publish(written, published)) ? std::string() : published.GetBytes();
}

int ReadSceneStream(IZLoadHost* framework, const std::string& stream, EZReaderMode mode) {
    CZIMemoryStream input;
    input.SetView(stream.data(), int64_t(stream.size()));
    CZStreamVersion version;
    CZReaderZWS reader;
    reader.SetReaderMode(mode);
    return reader.ReadAll(input, framework, false, &version);
}

int ReadSceneBlocks(IZLoadHost* framework, const std::string& stream, const std::function<void()>& onBlock,
                    EZReaderMode mode) {
    CZIMemoryStream input;
    input.SetView(stream.data(), int64_t(stream.size()));
    CZReaderZWS reader;
    reader.SetReaderMode(mode);
    // Each step starts where the last one stopped, so the order is fixed. The table must be read
    // before the blocks because it holds their sizes.
    reader.ReadTag(input);
    reader.ReadBannerAndVersion(input);
    reader.ReadHeader(input);
    int status = reader.ReadBlockTable(input);
    for (uint32_t i = 0; i < reader.GetBlockTable().size() && !ZFailed(status); ++i) {
        CZByteBlock bytes;
        bytes.Reserve(reader.GetBlockSize(i));
        bytes.SetSize(reader.GetBlockSize(i));
        input.ReadBytes(bytes.GetData(), int64_t(bytes.GetSize()));
        // onBlock also runs after a block that failed to load; the loop ends after that. If the
        // table fails, it never runs.
        status = reader.LoadBlock(i, reader.Unpack(i, std::move(bytes)), framework, false, nullptr);
        onBlock();
    }
    return status;
}

std::string StoreUncompressed(const std::string& stream) {
    CZIMemoryStream input;
    input.SetView(stream.data(), int64_t(stream.size()));
    CZFileHeaderReaderZWS reader;
    reader.ReadTag(input);
    reader.ReadBannerAndVersion(input);
    reader.ReadHeader(input);
    reader.ReadBlockTable(input);

    CZStreamBuilder builder;
    builder.version = reader.GetVersion();
    builder.header = reader.GetHeader();
    // Only the kind is carried over from the old entry. AddBlock sets the new sizes and leaves out
    // the compressed flag, and Build corrects the block count and entry size in the copied header.
    for (const CZStreamBlockInfo& info : reader.GetBlockTable()) {
        CZByteBlock bytes;
        bytes.Reserve(info.m_storedSize);
        bytes.SetSize(info.m_storedSize);
        input.ReadBytes(bytes.GetData(), int64_t(bytes.GetSize()));
        CZByteBlock contents;
        CZBlockContents(info, std::move(bytes)).Take(&contents);
        builder.AddBlock(info.m_kind, {reinterpret_cast<const char*>(contents.GetData()), contents.GetSize()},
                         false);
    }
    return builder.Build();
}
