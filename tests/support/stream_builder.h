// Builds streams from blocks or from a whole scene, in the form in which they are downloaded.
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
    // Versions up to 1.5.101 have an older form of the block table.
    CZStreamVersion version = kZWriterVersion;
    bool bannerFormI = false;
    CZStreamHeader header;  // Build sets the number of blocks and the size of their entries

    void AddBlock(int kind, const std::string& contents, bool compressed = true);
    std::string Build() const;

private:
    struct Block {
        CZStreamBlockInfo info;
        std::string stored;
    };
    std::vector<Block> m_blocks;
};

// Writes the scene of a framework, with large data in separate blocks. Returns an empty text on failure.
std::string WriteSceneStream(IZLoadHost* framework);
// Reads a scene stream into a framework, replacing its scene by default. Returns the status of the first
// block that failed.
int ReadSceneStream(IZLoadHost* framework, const std::string& stream,
                    EZReaderMode mode = kZReaderModeReplace);
// Reads a scene stream block by block, as if it were being downloaded, and calls a function after each one.
int ReadSceneBlocks(IZLoadHost* framework, const std::string& stream, const std::function<void()>& onBlock,
                    EZReaderMode mode = kZReaderModeReplace);
// Returns the same stream without compression, so that damaged bytes reach the readers of the blocks.
std::string StoreUncompressed(const std::string& stream);
