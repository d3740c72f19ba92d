// A picture that is a line of text: a label that the page or a behaviour can change.
#pragma once

#include <memory>

#include "core/color.h"
#include "entity/param_table.h"
#include "material/image_map.h"

// A declaration is enough for the pointer below, as the constructor and destructor are defined in
// the source file, where the class is complete.
class CZTextImage;

constexpr int kZParamTextMapText = 10220000;
constexpr int kZParamTextMapFont = 10220001;
constexpr int kZParamTextMapSize = 10220002;
constexpr int kZParamTextMapStyle = 10220003;
constexpr int kZParamTextMapColor = 10220004;

class CZ2DText : public CZTabledClass<CZ2DText, CZImageMap, kZClass2DText, kZTag2DText> {
public:
    CZ2DText();
    ~CZ2DText() override;

    void Reset() override;
    void CopyFrom(CZEntity* source) override;

    static const CZParamRow* FindParam(int id);

    // False while a change waits for EnsureLoaded(), because ChangePicture() drops the picture at
    // once.
    bool IsLoaded() const override { return m_image != nullptr; }
    // The picture is rendered here from the text, so there is nothing to download.
    bool IsDownloadPending() const override { return false; }
    int GetLoadState() const override;
    void EnsureLoaded() override;
    bool HasPixels() const override { return m_image != nullptr; }
    int GetWidth() const override;
    int GetHeight() const override;
    int GetOriginX() const override;
    int GetOriginY() const override;
    int GetPixelType() const override;
    float GetMinAlpha() const override;
    float GetMaxAlpha() const override { return 1.0f; }
    void GetColor(bool loadFirst, CZColor* color) override;
    // Text is drawn as pixels, never as a texture.
    bool BindTexture(int key, IZGraphPort3D* port, bool mipMapped) override { return false; }
    void ApplyColor(IZGraphPort3D* port) override;
    void DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) override;
    void Unload() override;

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

private:
    int Render();
    void SetText(const char* text);
    void SetFontName(const char* name);
    // Marks the text to be rendered again.
    void ChangePicture();

    CZString m_text;
    CZString m_fontName;
    // Has to stay within the range that WriteData() gives to the stream, kStyleRange.
    int m_style = 0;
    int m_size = 8;  // points
    // Can change without a new rendering, unlike the text, style and size.
    CZColor m_color{1.0f, 1.0f, 1.0f, 1.0f};
    // Null before the first rendering, after a change and after a failed rendering; width, height
    // and origin are 0 then.
    std::unique_ptr<CZTextImage> m_image;
};
