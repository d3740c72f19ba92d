#include "support/recording_port.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/matrix3.h"
#include "core/status.h"

void CZRecordedProgram::Store(int uniform, const float* values, int count) {
    uniforms[uniform].assign(values, values + count);
}

void CZRecordedProgram::SetColor(int uniform, const CZColor& value) {
    uniforms[uniform] = {value.r, value.g, value.b, value.a};
}

void CZRecordedProgram::SetVec3(int uniform, const CZVector3& value) {
    uniforms[uniform] = {value.x, value.y, value.z};
}

void CZRecordedProgram::SetMatrix3(int uniform, const CZMatrix3& value) {
    Store(uniform, value.m, 9);
}

void CZRecordedProgram::SetMatrix4(int uniform, const CZMatrix4& value) {
    Store(uniform, value.e, 16);
}

void CZRecordedProgram::SetFloatArray(int uniform, const float* values, int count) {
    Store(uniform, values, count);
}

void CZRecordedProgram::SetVec3Array(int uniform, const float* values, int count) {
    Store(uniform, values, 3 * count);
}

void CZRecordedProgram::SetVec4Array(int uniform, const float* values, int count) {
    Store(uniform, values, 4 * count);
}

void CZRecordedProgram::SetHalfVectors(IZGraphPort3D* port, const CZVector3& toViewer) {
    SetVec3(kZUniformLightHalfVector, toViewer);
}

void CZRecordedProgram::SetModelViewMatrix(const CZMatrix4& matrix) {
    SetMatrix4(kZUniformModelView, matrix);
}

CZRecordingPort::CZRecordingPort() {
    for (const char* name : {"SetSmoothShading", "SetFrontFaceCCW", "Dither", "ColorWrite", "DepthWrite",
                             "DepthTest", "Scissor"}) {
        m_switches[name] = true;
    }
    m_clip = {0, 0, width, height};
}

void CZRecordingPort::Record(const char* name, std::initializer_list<double> arguments) {
    std::string text = name;
    text += '(';
    for (double argument : arguments) {
        char number[32];
        std::snprintf(number, sizeof number, argument == std::floor(argument) ? "%.0f" : "%g", argument);
        if (text.back() != '(') text += ", ";
        text += number;
    }
    calls.push_back(text + ')');
}

void CZRecordingPort::Switch(const char* name, bool on) {
    m_switches[name] = on;
    Record(name, {float(on)});
}

bool CZRecordingPort::IsOn(const char* name) const {
    auto found = m_switches.find(std::string_view(name));
    return found != m_switches.end() && found->second;
}

int CZRecordingPort::CountCalls(std::string_view name) const {
    return int(std::count_if(calls.begin(), calls.end(), [&](const std::string& call) {
        return std::string_view(call).substr(0, call.find('(')) == name;
    }));
}

bool CZRecordingPort::WasCalled(std::string_view text) const {
    return std::find(calls.begin(), calls.end(), text) != calls.end();
}

void CZRecordingPort::Forget() {
    calls.clear();
    primitives.clear();
}

int CZRecordingPort::MakeCurrent() {
    m_current = true;
    Record("MakeCurrent");
    return kZDone;
}

int CZRecordingPort::ReleaseCurrent() {
    if (!m_current) return kZNothingToDo;
    m_current = false;
    Record("ReleaseCurrent");
    return kZDone;
}

void CZRecordingPort::PresentToDC(HDC hdc, int targetHeight, const CZRect& targetRect) {
    Record("PresentToDC", {float(targetHeight), float(targetRect.x), float(targetRect.y),
                           float(targetRect.width), float(targetRect.height)});
}

void CZRecordingPort::SetClipRect(const CZRect& rect) {
    m_clip = rect;
    Record("SetClipRect", {float(rect.x), float(rect.y), float(rect.width), float(rect.height)});
}

void CZRecordingPort::ResetClipRect() {
    m_clip = {0, 0, width, height};
    Record("ResetClipRect");
}

bool CZRecordingPort::SupportsMultisample() const {
    return HasCapability(kZPortMultisampleSurface) || HasCapability(kZPortMultisampleOffscreen);
}

void CZRecordingPort::Clear(int offscreenKind, bool clearDepth) {
    Record("Clear", {float(offscreenKind), float(clearDepth)});
}

int CZRecordingPort::EndFrame(bool present) {
    Record("EndFrame", {float(present)});
    return kZDone;
}

void CZRecordingPort::SetClearColor(float r, float g, float b) {
    Record("SetClearColor", {r, g, b});
}

void CZRecordingPort::SetPointSize(float size) {
    m_pointSize = size;
    Record("SetPointSize", {size});
}

void CZRecordingPort::SetLineWidth(float width) {
    m_lineWidth = width;
    Record("SetLineWidth", {width});
}

void CZRecordingPort::SetLineStipple(int factor, uint16_t pattern) {
    Record("SetLineStipple", {float(factor), float(pattern)});
}

int CZRecordingPort::ReadPixels(int x, int y, int width, int height, int pixelType, int componentType,
                                void* buffer, size_t bufferSize) {
    Record("ReadPixels", {float(x), float(y), float(width), float(height)});
    std::memset(buffer, pixelValue, bufferSize);
    int channels = pixelType == 2 ? 3 : pixelType == 3 ? 4 : pixelType == 9 ? 2 : 1;
    return width * height * channels;
}

void CZRecordingPort::DrawImage(int offsetX, int offsetY, int width, int height, const uint8_t* pixels,
                                int pixelType, const CZVector3& position) {
    Record("DrawImage", {float(offsetX), float(offsetY), float(width), float(height), float(pixelType),
                         position.x, position.y, position.z});
}

void CZRecordingPort::DrawPixels(int width, int height, const uint8_t* pixels, int pixelType,
                                 const CZVector3& position) {
    Record("DrawPixels", {float(width), float(height), float(pixelType), position.x, position.y, position.z});
}

void CZRecordingPort::DrawImageRecord(const CZPixelRecord& record, float depth) {
    DrawBackgroundImage(record.width, record.height, record.pixels.data(), record.pixelType, depth);
}

int CZRecordingPort::DrawBackgroundImage(int width, int height, const uint8_t* pixels, int pixelType,
                                         float depth) {
    Record("DrawBackgroundImage", {float(width), float(height), float(pixelType), depth});
    return width < 1 || height < 1 ? kZFailed : kZDone;
}

void CZRecordingPort::SetColor(const CZColor& color) {
    m_color = color;
    Record("SetColor", {color.r, color.g, color.b, color.a});
}

void CZRecordingPort::Vertex(const CZVector3& point) {
    Primitive& primitive = primitives.back();
    primitive.points.push_back(point);
    CZVector3 placed = point;
    placed.TransformPoint(GetModelViewMatrix());
    primitive.placed.push_back(placed);
    primitive.colors.push_back(m_color);
}

void CZRecordingPort::CreateVertexBuffer(const void* data, size_t size, unsigned* id) {
    *id = usesShaders ? ++m_lastBuffer : 0;
    Record("CreateVertexBuffer", {float(size)});
}

void CZRecordingPort::DeleteVertexBuffer(unsigned* id) {
    Record("DeleteVertexBuffer", {float(*id)});
    *id = 0;
}

void CZRecordingPort::CreateIndexBuffer(const void* data, size_t size, unsigned* id) {
    *id = usesShaders && data && size ? ++m_lastBuffer : 0;
    Record("CreateIndexBuffer", {float(size)});
}

void CZRecordingPort::DeleteIndexBuffer(unsigned* id) {
    Record("DeleteIndexBuffer", {float(*id)});
    *id = 0;
}

void CZRecordingPort::SetVertexArrays(unsigned bufferId, int stride, int position, int normal, int texCoord,
                                      int color) {
    Record("SetVertexArrays", {float(stride), float(position), float(normal), float(texCoord), float(color)});
}

void CZRecordingPort::SetEdgeVertexArrays(unsigned bufferId, const CZVertexArrayLayout& layout,
                                          int attributeSet) {
    Record("SetEdgeVertexArrays", {float(layout.stride), float(attributeSet)});
}

int CZRecordingPort::DrawElements(int primitiveType, unsigned count, int indexType) {
    Record("DrawElements", {float(primitiveType), float(count), float(indexType)});
    return 0;
}

int CZRecordingPort::DrawArrays(int primitiveType, unsigned count) {
    Record("DrawArrays", {float(primitiveType), float(count)});
    return int(count);
}

void CZRecordingPort::SetLightCount(int count) {
    m_lightCount = std::clamp(count, 0, lightLimit);
    if (int(m_lights.size()) < m_lightCount) m_lights.resize(m_lightCount);
    Record("SetLightCount", {float(count)});
}

void CZRecordingPort::SetLight(int index, const CZPortLight& light) {
    if (index < 0 || index >= m_lightCount) return;
    m_lights[index] = light;
    Record("SetLight", {float(index)});
}

void CZRecordingPort::SetMaterial(const CZColor& ambient, const CZColor& diffuse, const CZColor& specular,
                                  const CZColor& emission, float shininess) {
    Record("SetMaterial", {ambient.r, ambient.g, ambient.b, ambient.a, diffuse.r, diffuse.g, diffuse.b,
                           diffuse.a, specular.r, specular.g, specular.b, specular.a, emission.r, emission.g,
                           emission.b, emission.a, shininess});
}

IZShaderProgram* CZRecordingPort::SelectProgram(int id) {
    Record("SelectProgram", {float(id)});
    m_program = id ? &programs[id] : nullptr;
    return m_program;
}

int CZRecordingPort::BeginOffscreenFrame(int kind, int width, int height) {
    Record("BeginOffscreenFrame", {float(kind), float(width), float(height)});
    return kZDone;
}

int CZRecordingPort::CreateTexture(int width, int height, const uint8_t* pixels, int pixelType,
                                   int bytesPerPixel, bool mipmap, bool keepSize) {
    Record("CreateTexture", {float(width), float(height), float(pixelType), float(mipmap), float(keepSize)});
    return m_bound[kZTextureColor] = ++m_lastTexture;
}

void CZRecordingPort::DeleteTexture(int id) {
    Record("DeleteTexture", {float(id)});
    std::erase_if(m_bound, [id](const auto& bound) { return bound.second == id; });
}

int CZRecordingPort::UpdateTexture(int id, int width, int height, const uint8_t* pixels, int pixelType) {
    Record("UpdateTexture", {float(id), float(width), float(height), float(pixelType)});
    return 0;
}

int CZRecordingPort::CreateTextureBGR(int width, int height, const uint8_t* pixels) {
    Record("CreateTextureBGR", {float(width), float(height)});
    return m_bound[kZTextureColor] = ++m_lastTexture;
}

int CZRecordingPort::UpdateTextureBGR(int id, int width, int height, const uint8_t* pixels) {
    Record("UpdateTextureBGR", {float(id), float(width), float(height)});
    return 0;
}

int CZRecordingPort::BindTexture(int key, int id) {
    Record("BindTexture", {double(key), float(id)});
    m_bound.erase(key);
    if (id != -1) m_bound[key] = id;
    return kZDone;
}

void CZRecordingPort::UnbindTexture(int key) {
    Record("UnbindTexture", {double(key)});
    m_bound.erase(key);
}

void CZRecordingPort::UnbindAllTextures() {
    Record("UnbindAllTextures");
    m_bound.clear();
}

int CZRecordingPort::GetTextureUnit(int key) const {
    if (!IsTextureBound(key)) return -1;
    return key != kZTextureColor && IsTextureBound(kZTextureColor) ? 1 : 0;
}

void CZRecordingPort::SetTextureWrap(bool repeatS, bool repeatT) {
    Record("SetTextureWrap", {float(repeatS), float(repeatT)});
}

void CZRecordingPort::SetTextureBorderColor(const CZColor& color) {
    Record("SetTextureBorderColor", {color.r, color.g, color.b, color.a});
}

void CZRecordingPort::SetTextureEnvColor(const CZColor& color) {
    Record("SetTextureEnvColor", {color.r, color.g, color.b, color.a});
}

int CZRecordingPort::CreateCubeTexture(int size, const uint8_t* pixels, int pixelType, int bytesPerPixel,
                                       bool mipmap, bool keepSize) {
    Record("CreateCubeTexture", {float(size), float(pixelType), float(mipmap), float(keepSize)});
    return m_bound[kZTextureCubeMap] = ++m_lastTexture;
}

void CZRecordingPort::PushMatrix() {
    m_matrices[m_mode].push_back(CZMatrix4(m_matrices[m_mode].back()));
}

void CZRecordingPort::PopMatrix() {
    if (m_matrices[m_mode].size() > 1) m_matrices[m_mode].pop_back();
}

void CZRecordingPort::Scale(float x, float y, float z) {
    CZMatrix4 scale;
    scale.e[0] = x;
    scale.e[5] = y;
    scale.e[10] = z;
    MultMatrix(scale);
}

void CZRecordingPort::Rotate(float degrees, float x, float y, float z) {
    CZVector3 axis(x, y, z);
    axis.Normalize();
    float angle = degrees * kZPi / 180;
    float c = std::cos(angle), s = std::sin(angle);
    CZMatrix4 rotation;
    for (int column = 0; column < 3; column++) {
        CZVector3 unit;
        unit[column] = 1;
        CZVector3 across;
        across.SetCross(axis, unit);
        rotation.SetColumn(column, unit * c + across * s + axis * (axis[column] * (1 - c)));
    }
    MultMatrix(rotation);
}

void CZRecordingPort::Translate(float x, float y, float z) {
    CZMatrix4 translation;
    translation.SetColumn(3, {x, y, z});
    MultMatrix(translation);
}

int CZRecordingPort::Resize(int newWidth, int newHeight) {
    if (newWidth == width && newHeight == height) return kZNothingToDo;
    width = newWidth;
    height = newHeight;
    Record("Resize", {float(newWidth), float(newHeight)});
    return kZDone;
}

void CZRecordingPort::SetPickName(int kind, CZObject* object) {
    Record("SetPickName", {float(kind)});
}

int CZRecordingPort::BeginPick(const CZPickRequest& request) {
    Record("BeginPick", {float(request.mode), float(request.x), float(request.y), float(request.width),
                         float(request.height)});
    return kZDone;
}

void CZRecordingPort::EndPick(std::vector<CZPickHit>* hits) {
    Record("EndPick");
    *hits = pickHits;
}
