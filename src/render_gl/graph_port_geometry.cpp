// Sends vertices to OpenGL: immediate primitives, buffers, arrays and draw calls.
//
// The shader pipeline keeps data in buffer objects and sets up the attributes of the current program. The
// fixed pipeline only remembers the caller's memory and sets up the client arrays.
#include <algorithm>
#include <cmath>

#include "core/matrix4.h"
#include "render_gl/gl_codes.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/glsl_library.h"
#include "render_gl/graph_port_ogl.h"
#include "render_gl/shader_program.h"

namespace {

// Slots of the vertex attributes, used as indexes into m_attributeEnabled and as attribute
// locations of the programs. Slots 2 and 3 have two names each, because the edge data reuses them.
// The first four must stay in the order of kClientArrays, which is indexed by the same numbers in
// the fixed pipeline.
enum Attribute {
    kPosition = 0,
    kNormal = 1,
    kTexCoord = 2,
    kNormal2 = 2,
    kColor = 3,
    kControl = 3,
    kControl2 = 4
};

// Sets that aren't a combination of single attributes read all that the vertices have.
bool Reads(int attributeSet, EZAttributeSet attribute) {
    // The sets from kZAttributesEdge upwards are plain numbers, not masks, so testing their bits
    // would give accidental answers.
    return attributeSet >= kZAttributesEdge || (attributeSet & attribute);
}

// Smallest size in bytes that the dynamic buffer is created with, so that a few small shapes don't
// each reallocate it.
constexpr size_t kMinDynamicSize = 16384;

// Turns a length in pixels into a texture coordinate: 1 is one full pass through the 16 bits of
// the pattern.
constexpr float kStippleBits = 16;  // each one pixel long

// The fixed pipeline's arrays, by attribute.
constexpr GLenum kClientArrays[] = {GL_VERTEX_ARRAY, GL_NORMAL_ARRAY, GL_TEXTURE_COORD_ARRAY, GL_COLOR_ARRAY};

}  // namespace

// ---- Immediate primitives

void CZGraphPort_OGL::End() {
    // Draws the cached primitives with the shared dynamic buffer or, in the fixed pipeline,
    // straight from the cache's memory. The textures go first, since the stipple texture bound
    // further down has to stay.
    uint32_t count = m_vertexCache.GetPrimitiveCount();
    if (!count) return;
    UnbindAllTextures();

    // Choose the program.
    int type = m_vertexCache.GetPrimitiveType();
    bool isLine = type == kZPrimLines || type == kZPrimLineStrip || type == kZPrimLineLoop;
    // A pattern of 0xFFFF has every bit set and looks like a solid line, so the plain colour
    // program will do.
    bool isStippled = m_usesShaders && isLine && m_state.lineStipple && m_state.stipplePattern != 0xFFFF;
    // Read before DisableDepthTest is called, so that the end of the method knows whether to
    // switch the test on again.
    bool hadDepthTest = m_state.depthTest;
    if (isStippled) {
        if (IZShaderProgram* program = SelectProgram(kZProgramStipple)) {
            BindExclusively(kZTextureColor, m_stippleTexture);
            program->SetInt(kZUniformColorTexture, GetTextureUnit(kZTextureColor));
            program->SetFloat(kZUniformLineStippleFactor, float(m_state.stippleFactor));
        }
        // Writes into the cached vertices, so it has to come before they are uploaded.
        ComputeStippleCoordinates();
        DisableDepthTest();
    } else if (m_usesShaders) {
        SelectProgram(type == kZPrimPoints ? kZProgramColorPoints : kZProgramColor);
    }

    // Draw from both sides, and restore the vertex data of a mesh that is being drawn.
    SetCulling(false);
    // In the fixed pipeline, UploadDynamicVertices replaces this pointer with the cache's memory.
    const uint8_t* meshVertices = m_clientVertices;
    CZVertexArrayLayout layout;
    m_vertexCache.GetLayout(&layout);
    UploadDynamicVertices(layout.data, layout.size);
    // Cached primitives have no normals, hence the -1. The fixed pipeline ignores the buffer and
    // adds the offsets to m_clientVertices.
    SetVertexArrays(m_dynamicBuffer, layout.stride, layout.position, -1, layout.texCoord, layout.color);
    DrawArrays(type, count);
    EndVertexArrays();
    m_clientVertices = meshVertices;
    // Emptied after the draw call, because in the fixed pipeline OpenGL reads the vertices from
    // the cache while drawing.
    m_vertexCache.Empty();

    if (isStippled && hadDepthTest) EnableDepthTest();
}

// The pattern continues along the whole line. In a perspective view, its bits are one pixel long where the
// line is farthest away, and longer in front.
void CZGraphPort_OGL::ComputeStippleCoordinates() {
    // A reference, since the coordinates are stored in the cached vertices themselves.
    auto& vertices = m_vertexCache.GetVertices();
    const CZMatrix4& projection = GetProjectionMatrix();
    // Element 5 scales y to the range from -1 to 1, which covers the height of the surface. With a
    // scale of 1 and a height of 800, a unit at depth 1 is 400 pixels long.
    const float pixels = projection.e[5] * float(GetHeight()) / 2;  // in a unit of length at depth 1
    CZVector3 last;
    float along = 0, lastDepth = 0;
    for (size_t i = 0; i < vertices.size(); i++) {
        CZVector3 point;
        point.SetTransformedPoint(GetModelViewMatrix(), {vertices[i].x, vertices[i].y, vertices[i].z});
        CZVector4 projected;
        projected.SetTransformedPoint(projection, point);
        // The farther end of the segment counts. In a parallel projection w is 1 everywhere, so
        // the depth has no effect.
        const float depth = std::max(projected.w, lastDepth);
        // With 400 pixels per unit, a segment of length 2 whose far end is at depth 5 adds 2 * 400
        // / (5 * 16) = 10 repeats of the pattern. A segment with no end in front of the eye adds
        // nothing, which also avoids dividing by zero.
        if (i > 0 && depth > 0) along += (point - last).Length() * pixels / (depth * kStippleBits);
        vertices[i].u = along;
        last = point;
        lastDepth = projected.w;
    }
}

// Makes the data current for the next SetVertexArrays. With shaders it is copied; in the fixed
// pipeline just the pointer is kept, so the memory must stay valid until the draw call is done.
void CZGraphPort_OGL::UploadDynamicVertices(const void* data, size_t size) {
    if (!m_usesShaders) {
        m_clientVertices = static_cast<const uint8_t*>(data);
        return;
    }
    if (!m_dynamicBuffer) m_gl->genBuffers(1, &m_dynamicBuffer);
    m_gl->bindBuffer(GL_ARRAY_BUFFER, m_dynamicBuffer);
    // The buffer grows but doesn't shrink. 100 bytes at first allocate 16384; 20000 later
    // reallocate it to 20000, and smaller uploads then overwrite its start.
    if (m_dynamicCapacity < size) {
        m_dynamicCapacity = std::max(size, kMinDynamicSize);
        m_gl->bufferData(GL_ARRAY_BUFFER, GLsizeiptr(m_dynamicCapacity), nullptr, GL_DYNAMIC_DRAW);
    }
    m_gl->bufferSubData(GL_ARRAY_BUFFER, 0, GLsizeiptr(size), data);
    m_gl->bindBuffer(GL_ARRAY_BUFFER, 0);
}

// ---- Buffers

void CZGraphPort_OGL::CreateVertexBuffer(const void* data, size_t size, unsigned* id) {
    *id = 0;
    // The id stays 0 in the fixed pipeline, and the caller's memory must outlive the drawing.
    if (!m_usesShaders) {
        m_clientVertices = static_cast<const uint8_t*>(data);
        return;
    }
    m_gl->genBuffers(1, id);
    m_gl->bindBuffer(GL_ARRAY_BUFFER, *id);
    m_gl->bufferData(GL_ARRAY_BUFFER, GLsizeiptr(size), data, GL_STATIC_DRAW);
    m_gl->bindBuffer(GL_ARRAY_BUFFER, 0);
}

// Zeroing the id makes a second call with it harmless. In the fixed pipeline the memory is merely
// forgotten, since it belongs to the caller.
void CZGraphPort_OGL::DeleteVertexBuffer(unsigned* id) {
    if (!m_usesShaders) {
        m_clientVertices = nullptr;
    } else if (*id) {
        m_gl->deleteBuffers(1, id);
    }
    *id = 0;
}

void CZGraphPort_OGL::CreateIndexBuffer(const void* data, size_t size, unsigned* id) {
    *id = 0;
    if (!m_usesShaders) {
        m_clientIndices = data;
        return;
    }
    // Without indices no buffer is made, and the id stays 0.
    if (!data || !size) return;
    m_gl->genBuffers(1, id);
    m_gl->bindBuffer(GL_ELEMENT_ARRAY_BUFFER, *id);
    m_gl->bufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(size), data, GL_STATIC_DRAW);
    // While an index buffer is bound, glDrawElements takes its pointer for an offset into that
    // buffer, so none is left bound here.
    m_gl->bindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
}

void CZGraphPort_OGL::DeleteIndexBuffer(unsigned* id) {
    if (!m_usesShaders) {
        m_clientIndices = nullptr;
    } else if (*id) {
        m_gl->deleteBuffers(1, id);
    }
    *id = 0;
}

// ---- Vertex arrays

void CZGraphPort_OGL::EnableAttribute(int index, bool on) {
    // Skips calls that change nothing. It also protects kControl2, which has no entry in
    // kClientArrays: the fixed pipeline doesn't switch it on, so switching it off in
    // DisableVertexArrays ends here.
    if (m_attributeEnabled[index] == on) return;
    m_attributeEnabled[index] = on;
    if (m_usesShaders) {
        on ? m_gl->enableVertexAttribArray(GLuint(index)) : m_gl->disableVertexAttribArray(GLuint(index));
    } else {
        on ? glEnableClientState(kClientArrays[index]) : glDisableClientState(kClientArrays[index]);
    }
}

// Points an attribute at its offset in the bound buffer; -1 switches it off.
void CZGraphPort_OGL::SetAttribute(int index, int components, int offset, int stride, bool bytes) {
    EnableAttribute(index, offset >= 0);
    if (offset < 0) return;
    // OpenGL notes the buffer bound at this moment, so callers bind theirs first. Bytes are
    // normalised, which turns a colour value of 255 into 1.0.
    m_gl->vertexAttribPointer(GLuint(index), components, bytes ? GL_UNSIGNED_BYTE : GL_FLOAT, bytes, stride,
                              reinterpret_cast<const void*>(intptr_t(offset)));
}

// Sets the attributes of a mesh that the program reads.
void CZGraphPort_OGL::SetMeshAttributes(unsigned bufferId, const CZVertexArrayLayout& layout,
                                        int attributeSet) {
    if (!bufferId) return DisableVertexArrays();
    // What the program doesn't read gets -1 and is switched off, even if the mesh has it.
    const int normal = Reads(attributeSet, kZAttributeNormal) ? layout.normal : -1;
    const int texCoord = Reads(attributeSet, kZAttributeTexCoord) ? layout.texCoord : -1;
    const int color = Reads(attributeSet, kZAttributeColor) ? layout.color : -1;
    m_gl->bindBuffer(GL_ARRAY_BUFFER, bufferId);
    SetAttribute(kPosition, 3, layout.position, layout.stride);
    SetAttribute(kNormal, 3, normal, layout.stride);
    SetAttribute(kTexCoord, 2, texCoord, layout.stride);
    SetAttribute(kColor, 4, color, layout.stride, true);
    // The edge programs may have left this slot on, and a mesh has no data for it.
    EnableAttribute(kControl2, false);
}

void CZGraphPort_OGL::SetVertexArrays(unsigned bufferId, int stride, int position, int normal, int texCoord,
                                      int color) {
    // Without a current program, all attributes in the layout are set.
    if (m_usesShaders) {
        const IZShaderProgram* program = GetCurrentProgram();
        SetMeshAttributes(
            bufferId,
            {.stride = stride, .position = position, .normal = normal, .texCoord = texCoord, .color = color},
            program ? program->GetAttributeSet() : int(kZAttributesAll));
        return;
    }

    // Consecutive shapes often share a mesh, so only pass changes to OpenGL.
    auto set = [&](int index, int offset, auto pointTo) {
        bool isPresent = m_clientVertices && offset >= 0;
        EnableAttribute(index, isPresent);
        if (!isPresent) return;
        const ClientArray array{m_clientVertices + offset, stride};
        // OpenGL keeps the pointer of an array that is switched off, so the remembered one holds
        // after EnableAttribute toggles it. Code that sets a client pointer elsewhere would have
        // to update m_clientArrays too.
        if (array == m_clientArrays[index]) return;
        m_clientArrays[index] = array;
        pointTo(stride, array.data);
    };
    set(kPosition, position, [](int step, const void* data) { glVertexPointer(3, GL_FLOAT, step, data); });
    set(kNormal, normal, [](int step, const void* data) { glNormalPointer(GL_FLOAT, step, data); });
    set(kTexCoord, texCoord, [](int step, const void* data) { glTexCoordPointer(2, GL_FLOAT, step, data); });
    set(kColor, color, [](int step, const void* data) { glColorPointer(4, GL_UNSIGNED_BYTE, step, data); });
}

void CZGraphPort_OGL::SetEdgeVertexArrays(unsigned bufferId, const CZVertexArrayLayout& layout,
                                          int attributeSet) {
    // The fixed pipeline has no edge programs.
    if (!m_usesShaders) return;
    if (attributeSet != kZAttributesEdge && attributeSet != kZAttributesEdgeOrtho)
        return SetMeshAttributes(bufferId, layout, attributeSet);

    // The edge programs use the slots of texture coordinates and colours for other data.
    if (!bufferId) return DisableVertexArrays();
    // The orthographic edge program gets no control points, so both of their slots are switched
    // off for it.
    const bool hasControls = attributeSet == kZAttributesEdge;
    m_gl->bindBuffer(GL_ARRAY_BUFFER, bufferId);
    SetAttribute(kPosition, 3, layout.position, layout.stride);
    SetAttribute(kNormal, 3, layout.normal, layout.stride);
    SetAttribute(kNormal2, 3, layout.normal2, layout.stride);
    SetAttribute(kControl, 3, hasControls ? layout.controlPoint : -1, layout.stride);
    SetAttribute(kControl2, 3, hasControls ? layout.controlPoint2 : -1, layout.stride);
}

void CZGraphPort_OGL::DisableVertexArrays() {
    for (int i = 0; i < int(m_attributeEnabled.size()); i++) EnableAttribute(i, false);
    // In the fixed pipeline no buffer is bound, and the entry point may not be loaded.
    if (m_usesShaders) m_gl->bindBuffer(GL_ARRAY_BUFFER, 0);
}

void CZGraphPort_OGL::BindIndexBuffer(unsigned id) {
    // The fixed pipeline hands its index memory to DrawElements directly, through m_clientIndices.
    if (m_usesShaders) m_gl->bindBuffer(GL_ELEMENT_ARRAY_BUFFER, id);
}

void CZGraphPort_OGL::UnbindIndexBuffer() {
    BindIndexBuffer(0);
}

void CZGraphPort_OGL::EndVertexArrays() {
    DisableVertexArrays();
    UnbindIndexBuffer();
}

// ---- Draw calls

// Sets the current matrices in the active program.
void CZGraphPort_OGL::PrepareDraw(int primitiveType) {
    // The fixed pipeline takes its matrices from OpenGL's own stacks, so there is nothing to send.
    IZShaderProgram* program = m_usesShaders ? GetCurrentProgram() : nullptr;
    if (!program) return;
    program->SetModelViewMatrix(GetModelViewMatrix());
    // A copy, so that multiplying it leaves the matrix on the stack as it is.
    CZMatrix4 projected = GetProjectionMatrix();
    projected.Multiply(GetModelViewMatrix());
    program->SetMatrix4(kZUniformProjectionModelView, projected);
    // The size is scaled like the pixels in DrawRaster: 3 with a sampling of 2 is sent as 6.
    if (primitiveType == kZPrimPoints)
        program->SetFloat(kZUniformPointSize, m_state.pointSize * float(m_sampling));
}

// Expects the vertex arrays to be set and, with shaders, the index buffer to be bound. The count
// is in primitives.
int CZGraphPort_OGL::DrawElements(int primitiveType, unsigned count, int indexType) {
    uint32_t elements = ZGLElementCount(primitiveType, count);
    int type = ZGLComponentType(indexType);
    // OpenGL accepts no other types for indices.
    bool isIndexType = type == GL_UNSIGNED_BYTE || type == GL_UNSIGNED_SHORT || type == GL_UNSIGNED_INT;
    if (!count || !elements || elements > INT32_MAX || !isIndexType) return int(elements);
    if (!m_usesShaders && !m_clientIndices) return 0;
    PrepareDraw(primitiveType);
    // With shaders the null pointer means offset 0 in the bound index buffer.
    glDrawElements(GLenum(ZGLPrimitiveMode(primitiveType)), GLsizei(elements), GLenum(type),
                   m_usesShaders ? nullptr : m_clientIndices);
    return 0;
}

int CZGraphPort_OGL::DrawArrays(int primitiveType, unsigned count) {
    // Converts primitives to vertices: the 2 triangles of a textured quad become 6.
    uint32_t elements = ZGLElementCount(primitiveType, count);
    // OpenGL takes the count as a signed 32-bit number, so a larger one would turn negative.
    if (!count || !elements || elements > INT32_MAX) return int(elements);
    PrepareDraw(primitiveType);
    glDrawArrays(GLenum(ZGLPrimitiveMode(primitiveType)), 0, GLsizei(elements));
    return int(elements);
}
