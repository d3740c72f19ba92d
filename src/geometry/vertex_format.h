// How the render vertices of a mesh are laid out in memory.
//
// Every layout starts with the position and the normal, three floats each; texture coordinates (two floats)
// and a colour (four bytes RGBA) follow when the format has them. Formats 5 to 8 have the same layouts as 1
// to 4, but in them the vertices of the mesh may be split into several render vertices.
#pragma once

enum EZVertexFormat : int {
    kZVertexFormatNone = 0,
    kZVertexFormatPlain = 1,
    kZVertexFormatColor = 2,
    kZVertexFormatUV = 3,
    kZVertexFormatUVColor = 4,
    kZVertexFormatSplitPlain = 5,
    kZVertexFormatSplitColor = 6,
    kZVertexFormatSplitUV = 7,
    kZVertexFormatSplitUVColor = 8,
};

// Byte offsets inside a render vertex.
constexpr int kZVertexPositionOffset = 0;
constexpr int kZVertexNormalOffset = 12;
constexpr int kZVertexUVOffset = 24;

constexpr bool ZVertexFormatHasColor(int format) {
    return format >= kZVertexFormatPlain && format <= kZVertexFormatSplitUVColor && format % 2 == 0;
}

constexpr bool ZVertexFormatHasUV(int format) {
    return format == kZVertexFormatUV || format == kZVertexFormatUVColor || format == kZVertexFormatSplitUV ||
           format == kZVertexFormatSplitUVColor;
}

// Bytes a vertex; 0 for a format without vertices.
constexpr int ZVertexFormatStride(int format) {
    if (format < kZVertexFormatPlain || format > kZVertexFormatSplitUVColor) return 0;
    return 24 + (ZVertexFormatHasUV(format) ? 8 : 0) + (ZVertexFormatHasColor(format) ? 4 : 0);
}

// Where the colour sits, in a format that has one.
constexpr int ZVertexFormatColorOffset(int format) {
    return kZVertexUVOffset + (ZVertexFormatHasUV(format) ? 8 : 0);
}
