/*
 * Shows a picture that faces the camera and keeps its size in pixels, whatever its distance.
 * UpdatePlacement links pose and screen in one of two directions: a world anchor yields the depth
 * and the screen position, while a screen anchor moves the object. Draw finds the anchor for
 * itself, in normalized view coordinates, and uses the pose only for a world anchor. The bounds
 * depend on the camera and the port, so changes here mark them stale, and the getters rebuild them
 * on demand.
 */
#include "scene/image_object.h"

#include <algorithm>

#include "core/rect.h"
#include "core/scalar.h"
#include "entity/camera_options.h"
#include "entity/class_ids.h"
#include "entity/entity_refs.h"
#include "image/image_buffer.h"
#include "material/image_map.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"

// The bound passed with both alignments; writing and reading must use the same one.
constexpr unsigned kMaxAlignment = 3;
constexpr float kSmallestDepth = 0.0001f;

// Avoids a division by zero later on.
static float LimitDepth(float depth) {
    // A depth of -0.005 becomes 0.0001, but -3 stays -3, so a place well behind the near plane can
    // still be recognized.
    return ZIsNearlyZero(depth, 0.01f) ? kSmallestDepth : depth;
}

void CZImageObject::Reset() {
    DetachImage();
    CZUnitObject::Reset();
}

void CZImageObject::SetImage(CZImageMap* image) {
    // Null is ignored, so this can't remove a picture; DetachImage does that.
    if (!image || image == m_image) return;
    // Also marks the bounds stale, even if there was no picture before; the size of the new one
    // needs that.
    DetachImage();
    m_image = image;
    m_image->AddOwner(this);
}

void CZImageObject::DetachImage() {
    if (m_image) m_image->RemoveOwner(m_image->FindOwner(this));
    m_image = nullptr;
    m_boundsStale = true;
}

bool CZImageObject::IsTransparent() const {
    // The most transparent pixel decides: a minimum alpha of 0.4 gives 0.6 to compare with the
    // threshold. An alpha channel alone isn't enough.
    return m_image && ZPixelTypeHasAlpha(m_image->GetPixelType()) &&
           1 - m_image->GetMinAlpha() >= kZBarelyTransparent;
}

// ---- Where the picture is

// Two opposite corners of the picture, in pixels from its anchor.
void CZImageObject::GetPixelCorners(CZVector2 corners[2]) const {
    // The alignment tells on which side of the anchor the picture lies. With a width of 100,
    // centered gives -50 to 50, kZAlignLeftOrAbove -100 to 0, and otherwise 0 to 100. The caller
    // must have checked that there is an image.
    const float width = float(m_image->GetWidth()), height = float(m_image->GetHeight());
    const float left = m_horizontalAlignment == kZAlignCentered      ? -width / 2
                       : m_horizontalAlignment == kZAlignLeftOrAbove ? -width
                                                                     : 0;
    const float bottom = m_verticalAlignment == kZAlignRightOrBelow ? -height
                         : m_verticalAlignment == kZAlignCentered   ? -height / 2
                                                                    : 0;
    corners[0] = {left, bottom};
    corners[1] = {left + width, bottom + height};
}

// The same corners in the object's frame.
void CZImageObject::GetCorners(CZCamera* camera, IZGraphPort3D* port, CZVector3 corners[2]) const {
    // The size of a pixel on the near plane; a perspective camera scales it with the distance.
    const float viewHeight = camera->GetViewHeight();
    // Example: a view height of 2 and an aspect of 1.5 on a port of 600 by 400 give 3 / 600 =
    // 0.005 and 2 / 400 = 0.005.
    float pixelWidth = ZDivideFloat(camera->GetAspect() * viewHeight, float(port->GetWidth()));
    float pixelHeight = ZDivideFloat(viewHeight, float(port->GetHeight()));
    if (!camera->IsOrthographic()) {
        const float near = camera->GetNearDistance(),
                    depth = m_worldAnchored ? m_computedDepth : m_depthOffset;
        // The depth counts from the near plane, not from the eye. With near 1 and depth 3, a pixel
        // is 4 times as large as on the near plane, which cancels the perspective.
        pixelWidth *= (near + depth) / near;
        pixelHeight *= (near + depth) / near;
    }
    CZVector2 pixels[2];
    GetPixelCorners(pixels);
    for (int i = 0; i < 2; ++i) corners[i] = {pixels[i].x * pixelWidth, pixels[i].y * pixelHeight, 0};
}

void CZImageObject::UpdateBounds(CZCamera* camera, IZGraphPort3D* port) {
    // Cleared before the early return too: without a camera, port or image, the fallback bounds
    // stay until something marks them stale or UpdatePlacement runs.
    m_boundsStale = false;
    m_box.Clear();
    m_sphere.Clear();
    // The fallback is a point at the object's position, with an empty box.
    if (GetKS()) m_sphere.Set(GetKS()->GetPosition(), 0);
    if (!GetKS() || !m_image || !camera || !port || !camera->IsInWorld()) return;
    CZVector3 corners[2];
    GetCorners(camera, port, corners);
    m_box.SetFromPoints(corners[0], corners[1]);
    // The box is in the object's frame, so it is set before the corners move to the parent frame,
    // where the sphere belongs.
    for (CZVector3& corner : corners) GetKS()->TransformPointInPlace(&corner);
    m_sphere.Set((corners[0] + corners[1]) * 0.5f, float(CZVector3::Distance(corners[0], corners[1]) / 2));
}

void CZImageObject::UpdateStaleBounds() {
    if (!m_boundsStale) return;
    IZUniverseMgr* framework = GetFramework();
    UpdateBounds(framework ? framework->GetActiveCamera() : nullptr,
                 framework ? framework->GetActiveGraphPort() : nullptr);
}

const CZBox3D* CZImageObject::GetLocalBBoxRef() {
    UpdateStaleBounds();
    return &m_box;
}

const CZBoundingSphere* CZImageObject::GetBoundingSphere() {
    UpdateStaleBounds();
    return &m_sphere;
}

void CZImageObject::UpdatePlacement(CZCamera* camera, IZGraphPort3D* port) {
    if (!camera->IsInWorld() || !camera->GetKS() || !GetKS()) return;
    const CZOrientation& rotation = camera->GetKS()->GetRotation();
    const CZVector3 right = rotation.GetXAxis(), up = rotation.GetYAxis(), back = rotation.GetZAxis();
    const CZVector3& eye = camera->GetKS()->GetPosition();
    const float viewHeight = camera->GetViewHeight(), viewWidth = camera->GetAspect() * viewHeight;
    const float near = camera->GetNearDistance();

    if (m_worldAnchored) {
        // The anchor is in the world: compute its depth and its place on the screen.
        const CZVector3 way = GetKS()->GetPosition() - eye;
        // The camera looks along its negative z axis, hence the minus. Example: with the eye at
        // the origin, near 1 and the object at z = -5, the depth is 5 - 1 = 4.
        m_computedDepth = LimitDepth(-way.Dot(back) - near);
        // Brings the sideways offset back to the near plane, where the view size is measured. At
        // near 1 and depth 4, an object 1 to the right counts as 0.2; with a view width of 2, its
        // screen x is 0.5 + 0.1 = 0.6.
        const float factor = camera->IsOrthographic() ? 1 : ZDivideFloat(near, near + m_computedDepth);
        m_screenPosition = {0.5f + ZDivideFloat(way.Dot(right) * factor, viewWidth),
                            0.5f + ZDivideFloat(way.Dot(up) * factor, viewHeight)};
    } else {
        // The anchor is on the screen: move the object there.
        CZVector3 way = right * (viewWidth * (m_screenPosition.x - 0.5f)) +
                        up * (viewHeight * (m_screenPosition.y - 0.5f));
        // In a parallel view, depth doesn't shift the picture sideways. In perspective, the whole
        // way from the eye is stretched: near 1 and offset 3 turn (0.2, 0, -1) into (0.8, 0, -4),
        // which keeps its place on the screen.
        if (camera->IsOrthographic())
            way -= back * (near + m_depthOffset);
        else
            way = (way - back * near) * ((near + m_depthOffset) / near);
        GetKS()->SetPosition(eye + way);
    }
    GetKS()->SetOrientation(rotation);
    // GetCorners already includes the size, so another scale would distort the bounds.
    GetKS()->SetScale({1, 1, 1});
    // Must come last, since it uses the computed depth and the pose set above.
    UpdateBounds(camera, port);
}

float CZImageObject::GetDistanceToCamera(CZCamera* camera) {
    if (!camera || !camera->IsInWorld() || !camera->GetKS() || !GetKS()) return GetStoredCameraDistance();
    // The same depth at which Draw puts a picture that isn't at its true depth.
    if (!m_worldAnchored || !m_trueDepth)
        return StoreCameraDistance(camera->GetNearDistance() + m_depthOffset);
    const CZVector3 way = GetKS()->GetPosition() - camera->GetKS()->GetPosition();
    // Measured from the eye along the view direction, not in a straight line. Unlike
    // m_computedDepth, it includes the near distance.
    return StoreCameraDistance(LimitDepth(-way.Dot(camera->GetKS()->GetRotation().GetZAxis())));
}

// ---- Drawing

void CZImageObject::Draw(const CZCameraOptions& options, IZGraphPort3D* port) {
    CZCamera* camera = GetFramework() ? GetFramework()->GetRenderingCamera() : nullptr;
    if (!camera || !m_image || !GetKS() || options.edgeOnly) return;
    if (!camera->IsInWorld()) {
        ZDrawCross3D(port);
        return;
    }
    m_image->EnsureLoaded();

    // Find its anchor on the screen. The shifts that smooth the scene's edges would blur it. The picture is
    // in front of everything, or at its true depth.
    const float near = camera->GetNearDistance();
    // From the range 0 to 1 to the range -1 to 1: 0.75 becomes 0.5. The z of 0 lets a screen
    // anchor pass the test for places behind the camera.
    CZVector3 anchor(2 * m_screenPosition.x - 1, 2 * m_screenPosition.y - 1, 0);
    float depth = near + m_depthOffset;
    if (m_worldAnchored) {
        camera->ToNormalizedViewCoords(GetKS()->GetPosition(), &anchor);
        // Never nearer than the near plane, so that the picture isn't cut off there.
        if (m_trueDepth) depth = std::max(-anchor.z, near);
    }
    if (depth < 0 || anchor.z > 0) return;  // behind the camera
    CZVector2 corners[2];
    GetPixelCorners(corners);
    // The view is 2 units wide, so 100 pixels on a port of 800 take up 0.25.
    for (CZVector2& corner : corners)
        corner = {anchor.x + ZDivideFloat(2 * corner.x, float(port->GetWidth())),
                  anchor.y + ZDivideFloat(2 * corner.y, float(port->GetHeight()))};

    CZRect surface;
    port->GetPortRect(&surface);
    CZVector4 projected;
    // Only the depth of this point matters, so it can lie on the view axis.
    projected.SetTransformedPoint(camera->GetProjection(&surface), {0, 0, -depth});
    // Written as a negation so that a NaN also ends the drawing.
    if (!(projected.z <= projected.w)) return;  // beyond the far plane
    // At the near plane, rounding could give slightly less than -1, which would be clipped.
    const float z = std::max(projected.z / projected.w, -1.0f);

    if (options.passIndex == 0) {
        // A text shows on a picture that is equally near, such as a button. Parallel views hide it, and
        // scenes may rely on that.
        const bool isLabel = m_image->IsKindOf(kZClass2DText) && !camera->IsOrthographic();
        if (isLabel) port->SetDepthFunc(kZDepthLessEqual);
        m_image->ApplyColor(port);
        m_image->DrawPixels(options, port, {corners[0].x, corners[0].y, z});
        // Back to the strict test, so that the looser one applies to this text alone.
        if (isLabel) port->SetDepthFunc(kZDepthLess);
        return;
    }

    // For picking, a plain sheet in its place.
    camera->RestoreProjection(port);
    port->PushMatrix();
    // The corners are already in view coordinates, so no transform of the object may act on them.
    port->LoadIdentity();
    port->BeginTriangleFan();
    port->Vertex3f(corners[0].x, corners[0].y, z);
    port->Vertex3f(corners[1].x, corners[0].y, z);
    port->Vertex3f(corners[1].x, corners[1].y, z);
    port->Vertex3f(corners[0].x, corners[1].y, z);
    port->End();
    port->PopMatrix();
    // Comes after PopMatrix and sets the camera's projection again for whatever is drawn next.
    camera->ApplyProjection(port, false);
}

// ---- Parameters

template <int CZImageObject::*alignment>
void CZImageObject::SetAlignment(int value) {
    // One template serves both alignments. Values out of range go to the nearest end instead of
    // being refused.
    this->*alignment = std::clamp(value, int(kZAlignRightOrBelow), int(kZAlignLeftOrAbove));
    m_boundsStale = true;
}

const CZParamRow* CZImageObject::FindParam(int id) {
    using T = CZImageObject;
    constexpr auto setWorldAnchored = [](T& self, bool on) {
        self.m_worldAnchored = on;
        // True depth needs a world anchor, so it goes off with the anchor; turning the anchor on
        // doesn't turn it on.
        self.m_trueDepth &= on;
        self.m_boundsStale = true;
    };
    constexpr auto setTrueDepth = [](T& self, bool on) {
        if (self.m_worldAnchored) self.m_trueDepth = on;
    };
    // At true depth, the place in the world decides and Draw ignores the offset.
    constexpr auto hasDepthOffset = [](const T& self) { return !(self.m_worldAnchored && self.m_trueDepth); };
    // With a world anchor, UpdatePlacement would overwrite the value.
    constexpr auto isOnScreen = [](const T& self) { return !self.m_worldAnchored; };
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_worldAnchored, setWorldAnchored>(kZParamImageWorldAnchored),
        ZParam<&T::m_depthOffset>(kZParamImageDepthOffset).SettableIf<hasDepthOffset>(),
        ZParam<&T::m_screenPosition>(kZParamImageScreenPosition)
            .SettableIf<isOnScreen>()
            .Unit(kZParamUnitLength),
        ZParam<&T::m_horizontalAlignment, &T::SetAlignment<&T::m_horizontalAlignment>>(
            kZParamImageHorizontalAlignment),
        ZParam<&T::m_verticalAlignment, &T::SetAlignment<&T::m_verticalAlignment>>(
            kZParamImageVerticalAlignment),
        ZParam<[](const T& self) { return self.m_computedDepth; }>(kZParamImageComputedDepth).ReadOnly(),
        ZParam<&T::m_trueDepth, setTrueDepth>(kZParamImageTrueDepth).SettableIf<&T::m_worldAnchored>(),
    };
    return ZFindParam<kRows>(id);
}

// Only parameters that can be set now can be animated.
bool CZImageObject::IsParamAnimatable(int id) const {
    // So the screen position can't be animated while the anchor is in the world. Ids outside this
    // table go to the base.
    return FindParam(id) ? IsParamSettable(id) : CZTabledParams::IsParamAnimatable(id);
}

// ---- The record in a stream

int CZImageObject::WriteData(CZOStream& stream) {
    const int status = CZUnitObject::WriteData(stream);
    if (ZFailed(status)) return status;
    // ReadData must take the fields in this order. The computed depth is left out, since
    // UpdatePlacement derives it again.
    stream.WriteBools2(m_worldAnchored, m_trueDepth);
    stream.WriteFloat(m_depthOffset);
    m_screenPosition.Write(stream);
    stream.WriteBoundedValue(kMaxAlignment, unsigned(m_horizontalAlignment));
    return stream.WriteBoundedValue(kMaxAlignment, unsigned(m_verticalAlignment));
}

int CZImageObject::ReadData(CZIStream& stream) {
    // Set before anything can fail, because the base may already have read part of its data.
    m_boundsStale = true;
    const int status = CZUnitObject::ReadData(stream);
    if (ZFailed(status)) return status;
    // These older records hold a single flag; a picture anchored in the world was then at its true
    // depth.
    if (stream.IsVersionAtMost(3, 0, 29)) {
        stream.ReadBool(&m_worldAnchored);
        m_trueDepth = m_worldAnchored;
    } else {
        stream.ReadBools2(&m_worldAnchored, &m_trueDepth);
    }
    stream.ReadFloat(&m_depthOffset);
    m_screenPosition.Read(stream);
    stream.ReadBoundedValue(kMaxAlignment, &m_horizontalAlignment);
    return stream.ReadBoundedValue(kMaxAlignment, &m_verticalAlignment);
}

int CZImageObject::WriteRefs(CZOStream& stream) {
    const int status = CZUnitObject::WriteRefs(stream);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_image);
}

int CZImageObject::ReadRefs(CZIStream& stream) {
    // Read into a local, so that SetImage can detach the old picture and register this object as
    // an owner. After a failure or a null reference, the present picture stays.
    CZImageMap* image = nullptr;
    int status = CZUnitObject::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadOptionalRef(*this, stream, kZClassImageMap, &image);
    if (!ZFailed(status)) SetImage(image);
    return status;
}
