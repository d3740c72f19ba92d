// The wrap, filter and border values that textures hold in OpenGL, by texture id.
//
// Ports that share their textures share one record, so that each knows what the others have set.
#pragma once

#include <unordered_map>

#include "core/color.h"

struct CZTextureParams {
    // A new texture has these.
    struct Values {
        int wrapS = 0x2901;  // GL_REPEAT
        int wrapT = 0x2901;
        int minFilter = 0x2702;  // GL_NEAREST_MIPMAP_LINEAR
        int magFilter = 0x2601;  // GL_LINEAR
        float anisotropy = 1;
        CZColor border{0, 0, 0, 0};
    };
    std::unordered_map<int, Values> byId;
    int deletions = 0;  // OpenGL may reuse the id of a deleted texture
};
