/*
 * Keeps a text with its font, style, size and colour, and renders it to pixels when they are
 * needed. A new text, style or size goes through ChangePicture(), which drops the picture and sets
 * m_needsUpdate; EnsureLoaded() later renders and clears the flag, so several changes in a row
 * cost one rendering. CopyFrom() renders at once instead. The colour isn't part of the picture:
 * ApplyColor() hands it to the port when drawing.
 */
#include "material/text_map.h"

#include "core/persist_context.h"
#include "core/status.h"
#include "image/text_image.h"
#include "render_gl/graph_port.h"

CZ2DText::CZ2DText() {
    // Without a text there is nothing to render.
    m_needsUpdate = false;
}

CZ2DText::~CZ2DText() = default;

void CZ2DText::Reset() {
    Unload();
    m_text.Free();
    m_fontName.Free();
    CZImageMap::Reset();
}

void CZ2DText::CopyFrom(CZEntity* source) {
    // Copying from itself would drop the picture for nothing. Any other source has to be a
    // CZ2DText, as the cast doesn't check it.
    if (source == this) return;
    auto* other = static_cast<CZ2DText*>(source);
    Unload();
    CopyBaseDataFrom(other);
    m_text = other->m_text;
    m_fontName = other->m_fontName;
    m_style = other->m_style;
    m_size = other->m_size;
    m_color = other->m_color;
    ++m_changeCounter;
    Render();
}

// ---- The picture

int CZ2DText::GetLoadState() const {
    // A pending change comes first: the picture is then missing only until EnsureLoaded() runs.
    if (m_needsUpdate) return kZPicturePending;
    return m_image ? kZPictureLoaded : kZNoPicture;
}

void CZ2DText::EnsureLoaded() {
    if (!m_needsUpdate) return;
    // CopyFrom() renders without clearing the flag itself, so a picture can already be here.
    if (!m_image) Render();
    // Cleared even if rendering failed, so that a text that can't be rendered isn't tried again at
    // each call, only after the next change.
    m_needsUpdate = false;
}

int CZ2DText::Render() {
    m_image = std::make_unique<CZTextImage>();
    const int status = m_image->Set(m_fontName.c_str(), m_style, m_size, m_text.c_str(), kZPixelRGBA);
    // A picture that exists is one that was rendered; IsLoaded() and HasPixels() rely on this.
    if (ZFailed(status)) m_image.reset();
    return status;
}

void CZ2DText::Unload() {
    m_image.reset();
    CZImageMap::Unload();
}

int CZ2DText::GetWidth() const {
    return m_image ? m_image->GetWidth() : 0;
}

int CZ2DText::GetHeight() const {
    return m_image ? m_image->GetHeight() : 0;
}

int CZ2DText::GetOriginX() const {
    return m_image ? m_image->GetBaselineX() : 0;
}

int CZ2DText::GetOriginY() const {
    return m_image ? m_image->GetBaselineY() : 0;
}

int CZ2DText::GetPixelType() const {
    return m_image ? m_image->GetPixelType() : 0;
}

float CZ2DText::GetMinAlpha() const {
    // Not measured: a type with alpha is taken to reach 0.
    return ZPixelTypeHasAlpha(GetPixelType()) ? 0 : 1;
}

void CZ2DText::GetColor(bool loadFirst, CZColor* color) {
    *color = m_color;
}

void CZ2DText::ApplyColor(IZGraphPort3D* port) {
    port->SetColor(m_color);
}

void CZ2DText::DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) {
    if (m_image && m_image->GetPixels())
        port->DrawImage(0, 0, m_image->GetWidth(), m_image->GetHeight(), m_image->GetPixels(),
                        m_image->GetPixelType(), position);
}

// ---- Changes

void CZ2DText::ChangePicture() {
    Unload();
    ++m_changeCounter;
    m_needsUpdate = true;
}

void CZ2DText::SetText(const char* text) {
    // Null compares as an empty text. An unchanged text keeps its picture.
    if (ZCompareStrings(text ? text : "", m_text.c_str()) == 0) return;
    m_text = text;
    ChangePicture();
}

void CZ2DText::SetFontName(const char* name) {
    if (ZCompareStrings(name ? name : "", m_fontName.c_str()) == 0) return;
    m_fontName = name;
    ++m_changeCounter;
}

const CZParamRow* CZ2DText::FindParam(int id) {
    using T = CZ2DText;
    constexpr auto setSize = [](T& self, int size) {
        if (size == self.m_size) return;
        self.m_size = size;
        self.ChangePicture();
    };
    constexpr auto setStyle = [](T& self, int style) {
        if (style == self.m_style) return;
        self.m_style = style;
        self.ChangePicture();
    };
    // A new colour needs no rendering, only a new counter value.
    constexpr auto setColor = [](T& self, const CZColor& color) {
        if (!self.m_color.Equals(color)) ++self.m_changeCounter;
        self.m_color = color;
    };
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_text, &T::SetText>(kZParamTextMapText),
        ZParam<&T::m_fontName, &T::SetFontName>(kZParamTextMapFont).ReadOnly(),
        ZParam<&T::m_size, setSize>(kZParamTextMapSize).NotAnimatable(),
        ZParam<&T::m_style, setStyle>(kZParamTextMapStyle).NotAnimatable(),
        ZParam<&T::m_color, setColor>(kZParamTextMapColor),
    };
    return ZFindParam<kRows>(id);
}

// ---- The stream

constexpr unsigned kStyleRange = 4;

int CZ2DText::WriteData(CZOStream& stream) {
    const int status = CZImageMap::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteString(m_text.c_str());
    stream.WriteString(m_fontName.c_str());
    // ReadData() has to use the same range and the same order of fields.
    stream.WriteBoundedValue(kStyleRange, unsigned(m_style));
    stream.WriteLong(m_size);
    return m_color.Write(stream);
}

int CZ2DText::ReadData(CZIStream& stream) {
    // A text from the stream is only valid until the next read.
    const char* text = nullptr;
    int status = CZImageMap::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadString(&text);
    if (!ZFailed(status)) SetText(text);
    if (!ZFailed(status)) status = stream.ReadString(&text);
    if (!ZFailed(status)) SetFontName(text);
    // Style and size are stored without their setters. A changed text has only marked the picture
    // by now, so the rendering in EnsureLoaded() comes after them and uses the new values.
    if (!ZFailed(status)) status = stream.ReadBoundedValue(kStyleRange, &m_style);
    if (!ZFailed(status)) status = stream.ReadLong(&m_size);
    return ZFailed(status) ? status : m_color.Read(stream);
}
