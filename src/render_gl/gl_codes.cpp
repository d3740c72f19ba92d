/*
 * Turns the engine's codes for primitives, number types, pixels and texture modes into OpenGL's
 * values, and works out vertex and channel counts. The functions keep no state and make no OpenGL
 * calls, so they need no current context. Pixel codes pass through two levels: ZGLPixelFormat
 * answers for the single colour channels itself and leaves the rest to ZGLBaseFormat.
 */
#include "render_gl/gl_codes.h"

#include "image/image_buffer.h"
#include "platform/gl.h"
#include "render_gl/graph_port.h"

int ZGLPrimitiveMode(int primitiveType) {
    // The primitive type is the index, so the order must follow EZPrimitiveType from 0 to 6:
    // kZPrimLines is 3 and finds GL_LINES in the fourth place.
    constexpr int kModes[] = {GL_TRIANGLES,  GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_LINES,
                              GL_LINE_STRIP, GL_LINE_LOOP,      GL_POINTS};
    return primitiveType >= kZPrimTriangles && primitiveType <= kZPrimPoints ? kModes[primitiveType]
                                                                             : GL_INVALID_ENUM;
}

uint32_t ZGLElementCount(int primitiveType, uint32_t primitiveCount) {
    // Counted in 64 bits so that nothing wraps before the check at the end: 2,000,000,000
    // triangles need 6,000,000,000 vertices, which gives 0 and not a smaller, wrong count.
    uint64_t n = primitiveCount, elements = 0;
    switch (primitiveType) {
        case kZPrimTriangles:
            elements = 3 * n;
            break;
        case kZPrimTriangleStrip:
        case kZPrimTriangleFan:
            // The first triangle takes three vertices and each further one adds one, so 2
            // triangles need 4.
            elements = n + 2;
            break;
        case kZPrimLines:
            elements = 2 * n;
            break;
        case kZPrimLineStrip:
            elements = n + 1;
            break;
        case kZPrimLineLoop:
        case kZPrimPoints:
            // In a loop the last line returns to the first vertex, so there are as many vertices
            // as lines.
            elements = n;
            break;
        default:
            break;
    }
    return elements <= UINT32_MAX ? uint32_t(elements) : 0;
}

int ZGLComponentType(int componentType) {
    switch (componentType) {
        case kZComponentFloat:
            return GL_FLOAT;
        case kZComponentInt:
        // A long has 32 bits on Windows, so it can share the code of an int.
        case kZComponentLong:
            return GL_INT;
        case kZComponentUInt:
        case kZComponentULong:
            return GL_UNSIGNED_INT;
        case kZComponentShort:
            return GL_SHORT;
        case kZComponentUShort:
            return GL_UNSIGNED_SHORT;
        case kZComponentByte:
            return GL_BYTE;
        case kZComponentUByte:
            return GL_UNSIGNED_BYTE;
        default:
            return -1;
    }
}

int ZGLPixelFormat(int pixelType) {
    switch (pixelType) {
        case kZPixelRed:
            return GL_RED;
        case kZPixelGreen:
            return GL_GREEN;
        case kZPixelBlue:
            return GL_BLUE;
        default:
            return ZGLBaseFormat(pixelType);
    }
}

int ZGLBaseFormat(int pixelType) {
    switch (pixelType) {
        case kZPixelRGB:
            return GL_RGB;
        case kZPixelRGBA:
            return GL_RGBA;
        case kZPixelAlpha:
            return GL_ALPHA;
        case kZPixelLuminance:
            return GL_LUMINANCE;
        case kZPixelLuminanceAlpha:
            return GL_LUMINANCE_ALPHA;
        default:
            return -1;
    }
}

int ZChannelsOfPixelFormat(int pixelType) {
    switch (pixelType) {
        // The bare 1 must differ from the named codes in this switch, or the duplicate label does
        // not compile.
        case 1:
        case kZPixelRed:
        case kZPixelGreen:
        case kZPixelBlue:
        case kZPixelAlpha:
        case kZPixelLuminance:
            return 1;
        case kZPixelLuminanceAlpha:
            return 2;
        case kZPixelRGB:
            return 3;
        case kZPixelRGBA:
            return 4;
        default:
            return 0;
    }
}

int ZGLTextureEnvMode(int mode) {
    switch (mode) {
        case kZEnvModulate:
            return GL_MODULATE;
        case kZEnvReplace:
            return GL_REPLACE;
        case kZEnvDecal:
            return GL_DECAL;
        default:
            return -1;
    }
}
