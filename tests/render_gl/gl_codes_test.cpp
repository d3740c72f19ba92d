/*
 * Checks the tables that translate the renderer's codes for primitives, formats and component
 * types into those of OpenGL, and the cache that collects vertices for drawing. Unknown codes give
 * 0, -1 or GL_INVALID_ENUM, depending on the function. The cache starts anew with Begin, and its
 * layout describes the vertices added since then.
 */
#include "render_gl/gl_codes.h"

#include <gtest/gtest.h>

#include "core/color.h"
#include "core/vectors.h"
#include "platform/gl.h"
#include "render_gl/graph_port.h"
#include "render_gl/vertex_cache.h"

namespace {

TEST(GlCodes, PrimitivesTakeTheirElements) {
    struct Case {
        int type;
        uint32_t count, elements;
    };
    // A strip or fan of n triangles takes n + 2 elements, and a line strip n + 1. Counts that
    // don't fit into 32 bits give 0: 0x55555555 * 3 is just 0xFFFFFFFF, but one triangle more
    // would overflow.
    for (Case c : {Case{kZPrimTriangles, 5, 15}, Case{kZPrimTriangleStrip, 5, 7},
                   Case{kZPrimTriangleFan, 5, 7}, Case{kZPrimLines, 5, 10}, Case{kZPrimLineStrip, 5, 6},
                   Case{kZPrimLineLoop, 7, 7}, Case{kZPrimPoints, 5, 5}, Case{7, 5, 0}, Case{-1, 5, 0},
                   Case{kZPrimTriangles, 0x55555555, 0xFFFFFFFF}, Case{kZPrimTriangles, 0x55555556, 0},
                   Case{kZPrimLineStrip, 0xFFFFFFFF, 0}, Case{kZPrimLines, 0x80000000, 0}}) {
        EXPECT_EQ(ZGLElementCount(c.type, c.count), c.elements) << c.type << " " << c.count;
    }
    EXPECT_EQ(ZGLPrimitiveMode(7), GL_INVALID_ENUM);
}

TEST(GlCodes, SingleChannelsAreNoTextureFormat) {
    EXPECT_EQ(ZGLPixelFormat(4), GL_RED);
    // Code 4 is known as a pixel format, yet it has no base format, which -1 expresses.
    EXPECT_EQ(ZGLBaseFormat(4), -1);
    EXPECT_EQ(ZGLBaseFormat(9), GL_LUMINANCE_ALPHA);
    EXPECT_EQ(ZChannelsOfPixelFormat(1), 1);
    EXPECT_EQ(ZChannelsOfPixelFormat(10), 0);
    EXPECT_EQ(ZGLComponentType(5), GL_INT);
    EXPECT_EQ(ZGLComponentType(11), -1);
}

TEST(VertexCache, CountsOnlyWholePrimitives) {
    struct Case {
        int type, vertices;
        uint32_t primitives;
    };
    // Left-over vertices are ignored, so 7 vertices make 2 triangles. Too few give 0 instead of
    // wrapping below zero, as 2 - 2 and 1 - 1 show.
    for (Case c : {Case{kZPrimTriangles, 7, 2}, Case{kZPrimTriangleStrip, 2, 0},
                   Case{kZPrimTriangleFan, 5, 3}, Case{kZPrimLines, 5, 2}, Case{kZPrimLineStrip, 1, 0},
                   Case{kZPrimLineLoop, 1, 1}, Case{kZPrimPoints, 0, 0}}) {
        CZVertexCache cache;
        cache.Begin(c.type);
        for (int i = 0; i < c.vertices; i++) cache.AddVertexXYZColor(0, 0, 0, {});
        EXPECT_EQ(cache.GetPrimitiveCount(), c.primitives) << c.type;
    }
}

TEST(VertexCache, StoresColoursAsRoundedBytes) {
    CZVertexCache cache;
    cache.Begin(kZPrimPoints);
    CZColor color(1, 0.5f, 0, 1);
    color.b = 1.5f;  // out of range, so the byte wraps
    cache.AddVertexColorUV({1, 2, 3}, color, 0.25f, 0.5f);
    const CZVertexCache::Vertex& vertex = cache.GetVertices()[0];
    EXPECT_EQ(vertex.color[0], 255);
    // 0.5 * 255 = 127.5, and a tie goes to the even number, 128.
    EXPECT_EQ(vertex.color[1], 128);
    // 1.5 * 255 = 382.5 is rounded to the even 382, and 382 - 256 = 126.
    EXPECT_EQ(vertex.color[2], 126);
    CZVertexArrayLayout layout;
    cache.GetLayout(&layout);
    // Three floats for the position, four colour bytes and two floats for the texture coordinates:
    // 12 + 4 + 8. The coordinates therefore start at 16.
    EXPECT_EQ(layout.size, 24u);
    EXPECT_EQ(layout.texCoord, 16);
    cache.Begin(kZPrimLines);
    EXPECT_EQ(cache.GetPrimitiveCount(), 0u);
    cache.GetLayout(&layout);
    // Begin has dropped the vertices, and without any the layout marks the position as absent.
    EXPECT_EQ(layout.position, -1);
}

}  // namespace
