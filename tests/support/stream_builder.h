// Lays blocks, or a whole scene, out as a stream in the form in which it is downloaded.
//
//     CZStreamBuilder builder;
//     builder.AddBlock(kZInterfaceBlock, contents);
//     const std::string stream = builder.Build();
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "entity/download_request.h"
#include "persist/stream_header.h"

class IZLoadHost;

class CZStreamBuilder {
public:
    // Versions up to 1.5.101 get the block table of their time.
    CZStreamVersion version = kZWriterVersion;
    bool bannerFormI = false;
    CZStreamHeader header;  // the numbers that the blocks give are filled in

    void AddBlock(int kind, const std::string& contents, bool compressed = true);
    std::string Build() const;

private:
    struct Block {
        CZStreamBlockInfo info;
        std::string stored;
    };
    std::vector<Block> m_blocks;
};

// The scene of a framework, with the bulk data of its data maps in blocks of their own. Empty when it
// can't be written.
std::string WriteSceneStream(IZLoadHost* framework);
// Reads one, in place of what the framework holds unless told otherwise; answers the status of the first
// block that failed.
int ReadSceneStream(IZLoadHost* framework, const std::string& stream,
                    EZReaderMode mode = kZReaderModeReplace);
// Reads one as it arrives over a line: calls a function after each block.
int ReadSceneBlocks(IZLoadHost* framework, const std::string& stream, const std::function<void()>& onBlock,
                    EZReaderMode mode = kZReaderModeReplace);
// The same stream with its blocks as they are, so that damage to it reaches the readers.
std::string StoreUncompressed(const std::string& stream);
