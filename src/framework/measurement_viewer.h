// Renders dimensioned drawings: chosen objects in a parallel view, framed to fit the free area of the image,
// with dimension lines over them.
//
// It is used like any offscreen viewer, but sets up its own camera for each print. The page chooses the
// objects; by default all visible macro objects are drawn.
#pragma once

#include <memory>
#include <vector>

#include "entity/entity_addr.h"
#include "framework/measurement_settings.h"
#include "framework/offscreen_viewer.h"

class CZCompositeObject;
class CZFullKS;
struct CZBox3D;

class CZMeasurementViewer : public CZKindOf<CZOffscreenViewer, kZClassMeasurementViewer> {
public:
    void Release() override;
    int RenderRegionToImage(int quality, CZImageBuffer* image) override;
    void DrawOverlay(CZCameraOptions* options) override;
    int GetObjectCount() const override { return int(m_measured.size()); }
    CZObject* GetObject(int index) const override;

    void SetLayout(float stringSpacing, float stringHeight, const CZColor& lineColor,
                   const CZColor& tickColor, const CZColor& backgroundColor);
    void SetTextSettings(const char* fontName, int fontHeight, const CZColor& fontColor,
                         const char* fractionStyle, float formatScale, const char* unitSuffix);
    // antialias is 0 to 3, as an anti-aliasing quality.
    void SetPrintSize(int width, int height, float resolution, int antialias);
    void GetPrintSize(int* width, int* height) const;
    // If points are given, they are framed instead of the objects. A clip of 0 chooses the near plane
    // automatically.
    void SetPrintViewpoint(const CZVector3& eye, const CZVector3& direction, const CZVector3& up,
                           int pointCount, const CZVector3* points, float clip, bool doubleSided);
    void SetMeasurements(const char* text) { m_settings.SetMeasurements(text); }
    const CZMeasurementSettings& GetSettings() const { return m_settings; }

    // The objects of the next print. A group includes everything in it.
    void ClearMeasuredObjects();
    void AddMeasuredObject(CZObject* object);
    void CompleteMeasuredObjects() { m_listComplete = true; }

private:
    void CollectMeasuredObjects();
    void CollectFromGroup(const CZCompositeObject* group);
    void Measure(CZObject* object);
    void FrameMeasuredObjects();
    void GetMeasuredBox(const CZFullKS& state, CZBox3D* box) const;
    void ApplyPrintOptions();

    CZMeasurementSettings m_settings;
    std::vector<std::unique_ptr<CZEntityAddr>> m_measured;  // the page may delete them before the print
    bool m_listComplete = false;
    CZVector3 m_eye{0, 0, 5000000};
    CZVector3 m_direction{0, 0, -1};
    CZVector3 m_up{0, 1, 0};
    std::vector<CZVector3> m_boxPoints;
    float m_clip = 0;
    bool m_doubleSided = false;
    int m_antialias = 0;
    CZColor m_background{0.95f, 0.95f, 0.95f, 1};
};
