// A text in a scene: solid letters made from a font's outlines or, in 2D mode, a picture of the text drawn
// over the view.
#pragma once

#include <memory>
#include <vector>

#include "core/color.h"
#include "core/engine_string.h"
#include "entity/param_table.h"
#include "geometry/glyph_outline.h"
#include "geometry/mesh_surface.h"

class CZTextImage;

constexpr int kZParamTextFont = 10313000;
constexpr int kZParamTextStyle = 10313001;
constexpr int kZParamTextImageSize = 10313002;
constexpr int kZParamTextText = 10313003;
constexpr int kZParamText2DMode = 10313004;
constexpr int kZParamTextExtruded = 10313005;
constexpr int kZParamTextCurveQuality = 10313006;
constexpr int kZParamTextAttached = 10313007;
constexpr int kZParamTextOverlayDepth = 10313008;
constexpr int kZParamTextScreenPosition = 10313009;
constexpr int kZParamTextDepth = 10313010;
constexpr int kZParamTextStoreOutlines = 10313011;
constexpr int kZParamTextLayer = 10313012;  // an EZTextLayer
constexpr int kZParamTextColor = 10313013;
constexpr int kZParamTextAlignment = 10313014;

// Whether a text on the screen is in front of the scene or behind it.
enum EZTextLayer : int { kZTextLayerFront = 0, kZTextLayerBack = 1 };

class CZTextGeom : public CZTabledClass<CZTextGeom, CZMeshSurface, kZClassTextGeom, kZTagTextGeom> {
public:
    CZTextGeom();
    ~CZTextGeom() override;

    void Reset() override;
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    static const CZParamRow* FindParam(int id);
    void ClearCustomParams() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) override;
    int ReadModeData(CZIStream& stream, int mode) override;

    void Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) override;
    bool IsGenerated() const override { return !m_is2D; }
    void UpdateBoundingBox() override;
    void FreeVertexData() override;
    void Rebuild() override;

    // Sets the whole text and builds it at once.
    void SetAll(const char* text, const char* font, int style, int imageSize, bool is2D);

    bool IsBillboard() const override { return m_is2D; }
    bool FollowsObject() const override { return !m_is2D || m_attached; }

private:
    void SetFont(const char* name);
    void SetStyle(int style);
    void SetImageSize(int size);
    void SetText(const char* text);
    void SetLayer(int layer);
    float GetCurveQuality() const;
    void SetCurveQuality(float quality);
    void CopyTextData(const CZTextGeom& source);

    void LoadOutlines();
    void DropOutlines();
    void AddCharacter(const CZGlyphOutline& outline, const CZVector3& pen, int* firstVertex);
    void CreateImage();
    float GetViewScale();
    CZVector2 GetAnchor(const IZGraphPort3D* port) const;
    int WriteOutlines(CZOStream& stream) const;
    int ReadOutlines(CZIStream& stream);

    CZString m_font;
    CZString m_text;
    int m_style = 0;
    int m_imageSize = 8;
    bool m_is2D = false;
    bool m_extruded = false;
    float m_flatteningDistance = 13;
    bool m_attached = true;
    float m_overlayDepth = -0.99f;
    CZVector2 m_screenPosition;
    float m_depth = 0.5f;
    bool m_storeOutlines = false;
    int m_layer = 0;
    CZColor m_color{1, 1, 1, 1};
    int m_alignment = 0;
    bool m_scalesWithView = true;
    int m_lastViewHeight = 0;
    bool m_outlinesPresent = false;          // in the record that was written or read last
    bool m_outlinesOutdated = false;         // the text changed before they were loaded
    std::vector<CZGlyphOutline> m_outlines;  // one a character
    std::unique_ptr<CZTextImage> m_image;
};
