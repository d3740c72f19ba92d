// The object through which a viewer looks at a world.
//
// A camera looks along its local -Z axis with +Y up. It holds the projection, the distances of its
// planes, how its view is drawn, a background colour and an optional clip box; its place is its
// kinematic state. It also converts between window pixels and world points. A viewport is a CZRect in
// pixels; points given in window pixels count y from the top, points returned in them count from the
// bottom.
#pragma once

#include <array>

#include "core/box.h"
#include "core/color.h"
#include "core/matrix4.h"
#include "core/plane_and_lines.h"
#include "core/vectors.h"
#include "entity/camera_options.h"
#include "entity/entity_addr.h"
#include "entity/entity_address.h"
#include "entity/param_table.h"
#include "scene/object.h"

class CZClipBox;
class IZGraphPort3D;
struct CZRect;

constexpr float kZCameraMinFieldOfView = 0.017453292f;  // 1 degree
constexpr float kZCameraMaxFieldOfView = 2.9670596f;    // 170 degrees
constexpr float kZCameraMinDepthGap = 0.1f;             // between near and far

// Which edges a camera smooths.
enum EZCameraAntialiasing : int {
    kZCameraSmoothEdges = 0,  // the edges of all shapes
    kZCameraSmoothNothing = 1,
    kZCameraSmoothMarkedEdges = 2,  // the edges of shapes that have kZObjectSmoothEdges
    kZCameraSmoothStill = 3,        // a scene that stands still is drawn several times and averaged
};

enum EZCameraStandardView : int {
    kZStandardViewTop = 0,
    kZStandardViewFront = 1,
    kZStandardViewRight = 2,
    kZStandardViewPerspective = 3,
    kZStandardViewNone = 4,
};

constexpr int kZParamCameraOrthographic = 30200000;
constexpr int kZParamCameraFlag30200001 = 30200001;
constexpr int kZParamCameraNearDistance = 30200002;
constexpr int kZParamCameraFarDistance = 30200003;
constexpr int kZParamCameraFocusDistance = 30200004;
constexpr int kZParamCameraViewHeight = 30200005;
constexpr int kZParamCameraFieldOfView = 30200006;
constexpr int kZParamCameraBackgroundColor = 30200007;
constexpr int kZParamCameraByMaterial = 30200008;
constexpr int kZParamCameraViewMode = 30200009;
constexpr int kZParamCameraAntialiasing = 30200010;
constexpr int kZParamCameraFadeTime = 30200011;
constexpr int kZParamCameraShown = 30200012;
constexpr int kZParamCameraAccumulation = 30200013;
constexpr int kZParamCameraProgress = 30200014;
constexpr int kZParamCameraStatistics = 30200015;
constexpr int kZParamCameraDoubleSided = 30200016;
constexpr int kZParamCameraLensTilt = 30200017;
constexpr int kZParamCameraTwoPoint = 30200018;

// Sides of the screen; y counts up.
enum EZScreenSide : int { kZScreenLeft = 0, kZScreenRight = 1, kZScreenBottom = 2, kZScreenTop = 3 };

class CZCamera : public CZTabledClass<CZCamera, CZUnitObject, kZClassCamera, kZTagCamera> {
public:
    CZCamera();
    ~CZCamera() override;
    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyFrom(CZEntity* source) override;

    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void DuplicateFrom(CZObject* source, CZFullKS* state) override;
    bool IsCamera() const override { return true; }
    const CZBox3D* GetLocalBBoxRef() override;  // of the view volume
    bool CanMove() const override { return true; }
    bool CanRotate() const override { return IsInWorld(); }
    bool CanScale() const override { return false; }

    // Projection. Setters keep the values within each other's limits.
    bool IsOrthographic() const { return m_orthographic; }
    void SetOrthographic(bool on);
    float GetNearDistance() const { return m_near; }
    void SetNearDistance(float distance);
    float GetFarDistance() const { return m_far; }
    void SetFarDistance(float distance);
    float GetFocusDistance() const { return m_focus; }
    void SetFocusDistance(float distance);
    float GetViewHeight() const { return m_viewHeight; }
    void SetViewHeight(float height);
    float GetFieldOfView() const { return m_fieldOfView; }
    void SetFieldOfView(float radians);
    float GetAspect() const { return m_aspect; }
    float GetEffectiveAspect() const { return m_effectiveAspect; }
    void SetAspect(float aspect);
    bool IsTwoPointPerspective() const { return m_twoPoint; }
    void SetTwoPointPerspective(bool on);
    const CZVector2& GetLensTilt() const { return m_lensTilt; }
    void SetLensTilt(const CZVector2& tilt);
    // Shifts the picture by a part of a pixel, for accumulated anti-aliasing.
    void EnablePixelOffset(bool on);
    void SetPixelOffset(float x, float y);
    unsigned GetProjectionChangeCount() const { return m_projectionChangeCount; }

    // How the view is drawn.
    bool IsDoubleSided() const { return m_doubleSided; }  // back faces show, whatever the mesh says
    int GetViewMode() const { return m_viewMode; }
    void SetViewMode(int mode);
    float GetFadeTime() const { return m_fadeTime; }
    int GetAntialiasingMode() const { return m_antialiasing; }
    void SetAntialiasingMode(int mode);
    int GetAccumulationLevel() const { return m_accumulation; }
    void SetAccumulationLevel(int level);
    float GetRayTracingProgress() const { return m_rtProgress; }
    void SetRayTracingProgress(float progress) { m_rtProgress = progress; }
    const CZColor& GetBackgroundColor() const { return m_background; }
    void SetBackgroundColor(const CZColor& color) { m_background = color; }
    // The background rounded to whole bytes, so that OpenGL and the ray tracer draw exactly the same colour.
    CZColor GetDrawnBackground() const;
    // Clears the state of the last edge pass in the display options and returns them.
    CZCameraOptions* GetDisplaySettings();
    const CZCameraOptions& GetDisplayOptions() const { return m_options; }
    void SetDisplayFlag(unsigned mask, bool on);
    int GetStandardView() const { return m_standardView; }

    CZClipBox* GetClipBox() const;
    void SetClipBox(CZClipBox* box);
    bool IsClipOn() const { return m_clipOn; }
    void SetClipOn(bool on) { m_clipOn = on; }

    void SetKinematicState(CZFullKS* state, bool flag);
    // A merge leaves out loaded cameras that carry this flag.
    bool IsExcludedFromMerge() const { return m_stateFlag; }
    void CopySettingsFrom(const CZCamera& source);

    // Axes and matrices. GetViewAxes returns how far the view looks up or down (a sine) in two-point
    // perspective.
    float GetViewAxes(CZVector3* right, CZVector3* up, CZVector3* back) const;
    CZMatrix4 GetCameraMatrix() const;  // camera to world
    CZMatrix4 GetViewMatrix() const;    // world to camera
    CZVector3 GetFocusPoint() const;
    CZVector3 GetNearPlaneCenter() const;
    const CZVector2& GetLensShift() const { return m_lensShift; }
    const CZVector2& GetLensScale() const { return m_lensScale; }
    void UpdateLensShift();
    const CZMatrix4& GetProjection(const CZRect* viewport);
    const CZMatrix4& GetInverseProjection(const CZRect* viewport);
    const CZMatrix4& GetViewProjection(const CZRect& viewport);
    const CZMatrix4& GetInverseViewProjection(const CZRect& viewport);
    const CZMatrix4& GetInverseViewProjectionForPort(IZGraphPort3D* port);

    // Multiplies a port's projection by the camera's or, with replace, sets it to the camera's.
    // RestoreProjection undoes both.
    void ApplyProjection(IZGraphPort3D* port, bool replace);
    void RestoreProjection(IZGraphPort3D* port);
    void ApplyViewRotation(IZGraphPort3D* port);
    void PushCameraTransform(IZGraphPort3D* port);

    // Points between window and world; false when there is no result.
    bool WorldToScreen(const CZVector3& point, IZGraphPort3D* port, CZVector3* out);
    bool WorldToScreenInViewport(const CZVector3& point, const CZRect& viewport, CZVector3* out);
    bool ScreenToWorld(float x, float y, IZGraphPort3D* port, CZVector3* out);
    bool ScreenToWorldInViewport(float x, float y, const CZRect& viewport, CZVector3* out);
    bool ProjectOntoViewPlane(const CZVector3& point, const CZVector3& planePoint, CZVector3* out);
    void ToNormalizedViewCoords(const CZVector3& point, CZVector3* out);
    // In perspective, such points would appear on the other side of the view.
    bool IsBehind(const CZVector3& point) const;

    // Cameras of tools and editors belong to no world.
    bool IsInWorld() const { return GetWorldIndex() <= kZMaxWorldId; }

    // Visibility tests.
    bool IsShapeInView(CZObject* object);
    bool IsSphereInView(const CZVector3& relativeCenter, float radius);
    bool GetBoxScreenExtremeInViewport(const CZBox3D& box, const CZFullKS* state, EZScreenSide side,
                                       const CZRect& viewport, CZVector3* point);
    bool GetBoxScreenExtreme(const CZBox3D& box, const CZFullKS* state, EZScreenSide side,
                             IZGraphPort3D* port, CZVector3* point);

private:
    // The planes around the view, relative to the camera's position. Their normals point outwards.
    const std::array<CZPlane, 6>& GetViewSides();
    int ReadSettings(CZIStream& stream);
    void UpdateLocalBox();
    void UpdateEffectiveAspect();
    void MarkProjectionChanged();
    void MarkMatricesStale();
    void NoticePose();
    void SetAspectOf(const CZRect& viewport);

    int m_viewMode = kZViewDefault;
    float m_fadeTime = 0.0f;
    int m_antialiasing = kZCameraSmoothMarkedEdges;
    int m_accumulation = 1;
    float m_near = 1.0f;
    float m_far = 100.0f;
    float m_focus = 20.0f;
    float m_aspect = 1.0f;
    float m_effectiveAspect = 1.0f;
    float m_viewHeight = 10.0f;
    float m_fieldOfView;
    bool m_pixelOffsetOn = false;
    CZVector2 m_pixelOffset{0.0f, 0.0f};
    unsigned m_projectionChangeCount = 0;
    CZMatrix4 m_projection;
    CZMatrix4 m_inverseProjection;
    CZMatrix4 m_viewProjection;
    CZMatrix4 m_inverseViewProjection;
    bool m_projectionStale = true;
    bool m_inverseProjectionStale = true;
    bool m_viewProjectionStale = true;
    bool m_inverseViewProjectionStale = true;
    std::array<CZPlane, 6> m_viewSides;
    bool m_viewSidesStale = true;
    int m_seenPose = 0;  // the pose's change count
    CZVector2 m_lensTilt{0.0f, 0.0f};
    CZVector2 m_lensScale{1.0f, 1.0f};
    CZVector2 m_lensShift{0.0f, 0.0f};
    float m_rtProgress = 0.0f;
    bool m_twoPoint = false;
    bool m_orthographic = true;
    int m_standardView = kZStandardViewNone;
    bool m_doubleSided = false;
    bool m_flag30200001 = true;
    CZBox3D m_localBox;
    bool m_localBoxStale = true;
    CZCameraOptions m_options;
    CZColor m_background{0.0f, 0.0f, 0.0f, 0.0f};
    CZEntityAddr m_clipBox;
    bool m_clipOn = false;
    bool m_stateFlag = false;
};

// Window coordinates of a point, its depth in z, and back; false when the point has no projection.
bool ZProjectToScreen(const CZVector3& point, const CZRect& viewport, const CZMatrix4& matrix,
                      CZVector3* out);
bool ZUnprojectScreenPoint(float x, float y, const CZRect& viewport, const CZMatrix4& inverse,
                           CZVector3* out);
// The screen rectangle of a box, and its outermost corner on a side. state may be null.
bool ZProjectBoxToScreenRect(const CZBox3D& box, const CZFullKS* state, const CZRect& viewport,
                             const CZMatrix4& matrix, CZVector3* min, CZVector3* max);
bool ZProjectBoxExtreme(const CZBox3D& box, const CZFullKS* state, EZScreenSide side, const CZRect& viewport,
                        const CZMatrix4& matrix, CZVector3* point);

// An internal view is an editor's, which sees more than pages do.
inline bool ZIsInternalView(const CZCameraOptions& options) {
    return options.inTimeline || (options.camera && !options.camera->IsInWorld());
}
