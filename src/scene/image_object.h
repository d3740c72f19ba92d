// A picture, a movie or a text that faces the viewer at its own size in pixels.
//
// It is anchored at its position in the world, or pinned to a place on the screen. Viewers call
// UpdatePlacement before each frame to keep it facing the camera.
#pragma once

#include "core/box.h"
#include "core/plane_and_lines.h"
#include "core/vectors.h"
#include "scene/object.h"

class CZImageMap;

constexpr int kZParamImageWorldAnchored = 30500000;
constexpr int kZParamImageDepthOffset = 30500001;
constexpr int kZParamImageScreenPosition = 30500002;
constexpr int kZParamImageHorizontalAlignment = 30500003;
constexpr int kZParamImageVerticalAlignment = 30500004;
constexpr int kZParamImageComputedDepth = 30500005;
constexpr int kZParamImageTrueDepth = 30500006;

// The side of the anchor on which the picture extends.
enum EZImageAlignment : int {
    kZAlignRightOrBelow = 0,
    kZAlignCentered = 1,
    kZAlignLeftOrAbove = 2,
};

class CZImageObject
    : public CZTabledClass<CZImageObject, CZUnitObject, kZClassImageObject, kZTagImageObject> {
public:
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    bool IsParamAnimatable(int id) const override;
    bool IsPickable() const override { return true; }
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsImageObject() const override { return true; }
    const CZBox3D* GetLocalBBoxRef() override;
    const CZBoundingSphere* GetBoundingSphere() override;
    bool CanMove() const override { return m_worldAnchored; }
    bool CanRotate() const override { return false; }
    bool CanScale() const override { return false; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;
    float GetDistanceToCamera(CZCamera* camera) override;

    void UpdatePlacement(CZCamera* camera, IZGraphPort3D* port);
    // Whether it is drawn in the transparent pass.
    bool IsTransparent() const;

    CZImageMap* GetImage() const { return m_image; }
    void SetImage(CZImageMap* image);
    void DetachImage();

private:
    template <int CZImageObject::*alignment>
    void SetAlignment(int value);
    void GetPixelCorners(CZVector2 corners[2]) const;
    void GetCorners(CZCamera* camera, IZGraphPort3D* port, CZVector3 corners[2]) const;
    void UpdateBounds(CZCamera* camera, IZGraphPort3D* port);
    void UpdateStaleBounds();

    CZImageMap* m_image = nullptr;
    bool m_worldAnchored = false;
    bool m_trueDepth = false;
    CZVector2 m_screenPosition{0, 0};
    float m_depthOffset = 0.0001f;
    float m_computedDepth = 0;
    int m_horizontalAlignment = kZAlignRightOrBelow;
    int m_verticalAlignment = kZAlignLeftOrAbove;
    bool m_boundsStale = true;
    CZBox3D m_box;
    CZBoundingSphere m_sphere;
};
