// The maths of a camera: its axes, its matrices, and the conversions between window pixels and world points.

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>

#include "core/plane_and_lines.h"
#include "core/rect.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"

namespace {

// The bounds of the view on the near plane.
struct Frustum {
    // The ends can be reversed, left above right or bottom above top, because a lens tilted past a
    // right angle has a negative scale.
    float left, right, bottom, top;
    bool IsFlat() const { return top == bottom || right == left; }
};

float DivideOrZero(float value, float size) {
    return std::abs(size) > 0 ? value / size : 0;  // also 0 if the size isn't a number
}

}  // namespace

// Builds square unit axes for the view and returns the sine of the angle between the camera's real
// back axis and the view's. Without two-point perspective the two agree and the result is 0, up to
// rounding. With it, a camera looking down by 30 degrees returns 0.5, which UpdateLensShift turns
// into a shift of the picture.
float CZCamera::GetViewAxes(CZVector3* right, CZVector3* up, CZVector3* back) const {
    const CZOrientation& rotation = GetKS()->GetRotation();
    *back = rotation.GetZAxis();
    back->Normalize();
    *up = rotation.GetYAxis();
    up->Normalize();
    right->SetCross(*up, *back);
    right->Normalize();

    // Two-point perspective keeps the view upright; looking up or down tilts the lens instead.
    const CZVector3 trueBack = *back;
    if (m_twoPoint) {
        *up = {0, 0, 1};
        back->SetCross(*right, *up);
        back->Normalize();
    }
    up->SetCross(*back, *right);
    return up->Dot(trueBack);
}

CZMatrix4 CZCamera::GetCameraMatrix() const {
    if (!m_twoPoint) return GetKS()->GetMatrix();
    CZVector3 right, up, back;
    GetViewAxes(&right, &up, &back);
    CZMatrix4 matrix;
    matrix.SetColumn(0, right);
    matrix.SetColumn(1, up);
    matrix.SetColumn(2, back);
    matrix.SetColumn(3, GetKS()->GetPosition());
    return matrix;
}

CZMatrix4 CZCamera::GetViewMatrix() const {
    if (!m_twoPoint) return GetKS()->GetInverseMatrix();
    CZVector3 right, up, back;
    GetViewAxes(&right, &up, &back);
    const CZVector3& position = GetKS()->GetPosition();
    CZMatrix4 matrix;
    // A rotation is inverted by transposing it, so the axes fill the rows, and the last column is
    // the eye's position along each axis, negated. With back at (0, -1, 0) and the eye at (0, -5,
    // 0), the origin lands at z = -5, ahead of the camera.
    matrix.SetColumn(0, {right.x, up.x, back.x});
    matrix.SetColumn(1, {right.y, up.y, back.y});
    matrix.SetColumn(2, {right.z, up.z, back.z});
    matrix.SetColumn(3, {-right.Dot(position), -up.Dot(position), -back.Dot(position)});
    return matrix;
}

CZVector3 CZCamera::GetFocusPoint() const {
    return GetKS()->GetPosition() - GetKS()->GetRotation().GetZAxis() * m_focus;
}

CZVector3 CZCamera::GetNearPlaneCenter() const {
    return GetKS()->GetPosition() - GetKS()->GetRotation().GetZAxis() * m_near;
}

// Turns the tilt of the lens into a shift of the view on the near plane.
void CZCamera::UpdateLensShift() {
    float s = std::sin(m_lensTilt.y);
    float c = std::cos(m_lensTilt.y);
    if (m_twoPoint && GetKS()) {
        CZVector3 right, up, back;
        const float elevation = GetViewAxes(&right, &up, &back);
        // The elevation is the sine of an angle within 90 degrees of level, so its cosine is the
        // positive root. The max keeps rounding from putting a negative number under the root.
        const float level = std::sqrt(std::max(0.0f, 1 - elevation * elevation));
        // Adds the two angles through their sines and cosines. The new cosine waits in a local
        // because the next line still needs the old one. Looking down 30 degrees with an untilted
        // lens ends at a sine of 0.5 and a cosine of 0.866.
        const float tilted = level * c - elevation * s;
        s = elevation * c + level * s;
        c = tilted;
    }

    CZVector2 shift;
    // The scale is the reciprocal of the cosine, and the shift is the negated tangent, per unit of
    // distance: 45 degrees gives 1.414 and -1.
    m_lensScale.y = c != 0 ? 1 / c : 1;
    shift.y = c != 0 ? -s / c : s > 0 ? FLT_MAX : -FLT_MAX;
    const float cx = std::cos(m_lensTilt.x);
    const float sx = std::sin(m_lensTilt.x);
    m_lensScale.x = cx != 0 ? 1 / cx : 1;
    shift.x = cx != 0 ? -sx / cx : sx > 0 ? FLT_MAX : -FLT_MAX;

    if (shift.Equals(m_lensShift)) return;
    m_lensShift = shift;
    ++m_projectionChangeCount;
    m_localBoxStale = true;
}

// Reads the lens shift and scale as they stand, so each caller runs UpdateLensShift first. Near
// distance 1, view height 2 and aspect 1.5 give -1.5 to 1.5 across and -1 to 1 upwards; a vertical
// shift of -0.5 turns the latter into -1.5 to 0.5.
static Frustum GetFrustum(const CZCamera& camera, const CZVector2* pixelOffset, const CZRect* viewport) {
    const float n = camera.GetNearDistance();
    const float height = camera.GetViewHeight();
    const float aspect = camera.GetEffectiveAspect();
    const float centerX = camera.GetLensShift().x * n;
    const float centerY = camera.GetLensShift().y * n;
    const float halfWidth = camera.GetLensScale().x * aspect * height / 2;
    const float halfHeight = camera.GetLensScale().y * height / 2;
    Frustum f = {centerX - halfWidth, centerX + halfWidth, centerY - halfHeight, centerY + halfHeight};

    // A part of a pixel, in the units of the near plane.
    if (pixelOffset && viewport && viewport->width > 0 && viewport->height > 0) {
        // The plane is height times aspect wide. If that is 3 units over 1200 pixels, half a pixel
        // moves both sides by 0.00125, and the size stays the same.
        const float dx = pixelOffset->x * height * aspect / viewport->width;
        const float dy = pixelOffset->y * height / viewport->height;
        f.left += dx;
        f.right += dx;
        f.bottom += dy;
        f.top += dy;
    }
    return f;
}

// The viewport matters only for the pixel offset. Aspect and pose aren't checked here, so callers
// set the one and call NoticePose for the other beforehand.
const CZMatrix4& CZCamera::GetProjection(const CZRect* viewport) {
    if (!m_projectionStale) return m_projection;
    UpdateLensShift();
    const Frustum b = GetFrustum(*this, m_pixelOffsetOn ? &m_pixelOffset : nullptr, viewport);
    const float n = m_near;
    const float f = m_far;
    // The stale flag stays set on this way out, so the next call tries again.
    if (f == n || b.IsFlat()) return m_projection;  // without a volume, keep the old projection

    m_projection.SetZero();
    float* e = m_projection.e;
    if (m_orthographic) {
        // Maps the view volume to -1 to 1 on each axis. With near 1 and far 3, e[10] is -1 and
        // e[14] is -2, so z = -1 goes to -1 and z = -3 to 1.
        e[0] = 2 / (b.right - b.left);
        e[5] = 2 / (b.top - b.bottom);
        e[10] = -2 / (f - n);
        e[12] = -(b.right + b.left) / (b.right - b.left);
        e[13] = -(b.top + b.bottom) / (b.top - b.bottom);
        e[14] = -(f + n) / (f - n);
        e[15] = 1;
    } else {
        e[0] = 2 * n / (b.right - b.left);
        e[5] = 2 * n / (b.top - b.bottom);
        e[8] = (b.right + b.left) / (b.right - b.left);
        e[9] = (b.top + b.bottom) / (b.top - b.bottom);
        e[10] = -(f + n) / (f - n);
        // Puts the distance ahead of the eye into w, by which x, y and z are later divided. With
        // near 1 and far 3, e[10] is -2 and e[14] is -3, so z = -3 gives 3 / 3 = 1.
        e[11] = -1;
        e[14] = -2 * f * n / (f - n);
    }
    m_projectionStale = false;
    return m_projection;
}

// Written out from the sides of the view rather than by inverting a matrix. If the viewport or the
// distances can't be used, the last inverse is returned and the stale flag stays set, which
// GetInverseViewProjection checks.
const CZMatrix4& CZCamera::GetInverseProjection(const CZRect* viewport) {
    if (!m_inverseProjectionStale || !viewport || viewport->width <= 0 || viewport->height <= 0)
        return m_inverseProjection;
    UpdateLensShift();
    const Frustum b = GetFrustum(*this, m_pixelOffsetOn ? &m_pixelOffset : nullptr, viewport);
    const float n = m_near;
    const float f = m_far;
    if (!m_orthographic && (f == 0 || n == 0)) return m_inverseProjection;

    m_inverseProjection.SetZero();
    float* e = m_inverseProjection.e;
    if (m_orthographic) {
        e[0] = (b.right - b.left) / 2;
        e[5] = (b.top - b.bottom) / 2;
        e[10] = -(f - n) / 2;
        e[12] = (b.right + b.left) / 2;
        e[13] = (b.top + b.bottom) / 2;
        e[14] = -(f + n) / 2;
        e[15] = 1;
    } else {
        e[0] = (b.right - b.left) / (2 * n);
        e[5] = (b.top - b.bottom) / (2 * n);
        // With near 1 and far 3, e[11] is -1/3 and e[15] is 2/3. A depth of 1 then gives w = 1/3
        // and z = -1, which divide to -3, the far plane.
        e[11] = -(f - n) / (2 * f * n);
        e[12] = (b.right + b.left) / (2 * n);
        e[13] = (b.top + b.bottom) / (2 * n);
        e[14] = -1;
        e[15] = (f + n) / (2 * f * n);
    }
    m_inverseProjectionStale = false;
    return m_inverseProjection;
}

void CZCamera::SetAspectOf(const CZRect& viewport) {
    if (viewport.height > 0) SetAspect(float(viewport.width) / viewport.height);
}

// In two-point perspective, even the projection depends on the pose.
void CZCamera::NoticePose() {
    // Compares change counts instead of poses; a camera without a pose counts as 0. The exchange
    // stores the new count, so one change marks the matrices once.
    const int pose = GetKS() ? GetKS()->GetChangeCount() : 0;
    if (std::exchange(m_seenPose, pose) != pose) MarkMatricesStale();
}

const CZMatrix4& CZCamera::GetViewProjection(const CZRect& viewport) {
    SetAspectOf(viewport);
    NoticePose();
    if (!m_viewProjectionStale) return m_viewProjection;
    // The factors stand in the order in which they act on a point: world to view, then view to
    // clip space. The inverse below undoes them in reverse order.
    m_viewProjection.SetProduct(GetViewMatrix(), GetProjection(&viewport));
    m_viewProjectionStale = false;
    return m_viewProjection;
}

const CZMatrix4& CZCamera::GetInverseViewProjection(const CZRect& viewport) {
    SetAspectOf(viewport);
    NoticePose();
    if (!m_inverseViewProjectionStale) return m_inverseViewProjection;
    const CZMatrix4& inverse = GetInverseProjection(&viewport);
    // Still stale means that the inverse projection couldn't be built. The last product is
    // returned and its own flag stays set, so a later call tries again.
    if (m_inverseProjectionStale) return m_inverseViewProjection;
    m_inverseViewProjection.SetProduct(inverse, GetCameraMatrix());
    m_inverseViewProjectionStale = false;
    return m_inverseViewProjection;
}

const CZMatrix4& CZCamera::GetInverseViewProjectionForPort(IZGraphPort3D* port) {
    CZRect viewport;
    port->GetPortRect(&viewport);
    return GetInverseViewProjection(viewport);
}

// Loading a port.

void CZCamera::ApplyProjection(IZGraphPort3D* port, bool replace) {
    CZRect viewport;
    port->GetPortRect(&viewport);
    SetAspectOf(viewport);
    port->MatrixModeProjection();
    // Each call needs a matching RestoreProjection to pop this matrix.
    port->PushMatrix();
    if (replace) port->LoadIdentity();
    // GetProjection doesn't look at the pose, so without this a two-point camera that has moved
    // would load its old projection.
    NoticePose();
    port->MultMatrix(GetProjection(&viewport));
    port->MatrixModeModelView();
}

void CZCamera::RestoreProjection(IZGraphPort3D* port) {
    port->MatrixModeProjection();
    port->PopMatrix();
    port->MatrixModeModelView();
}

// Multiplies the full world-to-camera transform, position included, onto the current matrix. It
// doesn't push, so a caller that needs the old matrix must save it.
void CZCamera::ApplyViewRotation(IZGraphPort3D* port) {
    CZVector3 right, up, back;
    GetViewAxes(&right, &up, &back);
    CZMatrix4 rotation;
    rotation.SetColumn(0, {right.x, up.x, back.x});
    rotation.SetColumn(1, {right.y, up.y, back.y});
    rotation.SetColumn(2, {right.z, up.z, back.z});
    port->MultMatrix(rotation);
    // Called last but first to act on a point: it brings the eye to the origin, about which the
    // rotation turns.
    port->TranslateV(-GetKS()->GetPosition());
}

void CZCamera::PushCameraTransform(IZGraphPort3D* port) {
    port->PushMatrix();
    port->MultMatrix(GetCameraMatrix());
}

// Points between window and world.

bool ZProjectToScreen(const CZVector3& point, const CZRect& viewport, const CZMatrix4& matrix,
                      CZVector3* out) {
    CZVector4 v;
    v.SetTransformedPoint(matrix, point);
    *out = {0, 0, 0};
    if (v.w == 0) return false;
    const float depth = v.z / v.w;
    // Depth is -1 on the near plane and 1 on the far one; points behind a perspective eye come out
    // above 1. Written this way, the test also fails for a depth that isn't a number. x and y
    // aren't tested, so a point beside the viewport succeeds with coordinates outside it.
    if (!(depth >= -1 && depth <= 1)) return false;
    *out = {viewport.x + (v.x / v.w + 1) * viewport.width / 2,
            viewport.y + (v.y / v.w + 1) * viewport.height / 2, (depth + 1) / 2};
    return true;
}

bool ZUnprojectScreenPoint(float x, float y, const CZRect& viewport, const CZMatrix4& inverse,
                           CZVector3* out) {
    *out = {0, 0, 0};
    if (viewport.width <= 0 || viewport.height <= 0) return false;
    const float nx = 2 * (x - viewport.x) / viewport.width - 1;
    // Here y counts down from the top, while the y from ZProjectToScreen counts up, so one can't
    // be fed to the other unflipped. With a height of 800 and the viewport at 0, y = 799 becomes
    // -1 and y = 0 becomes 0.9975.
    const float ny = 2 * ((viewport.height - 1 - y) - viewport.y) / viewport.height - 1;
    CZVector4 v;
    // Depth -1 selects the point on the near plane.
    v.SetTransformed(inverse, {nx, ny, -1, 1});
    if (v.w == 0) return false;
    *out = {v.x / v.w, v.y / v.w, v.z / v.w};
    return true;
}

bool CZCamera::WorldToScreen(const CZVector3& point, IZGraphPort3D* port, CZVector3* out) {
    CZRect viewport;
    port->GetPortRect(&viewport);
    return WorldToScreenInViewport(point, viewport, out);
}

bool CZCamera::WorldToScreenInViewport(const CZVector3& point, const CZRect& viewport, CZVector3* out) {
    *out = {0, 0, 0};
    return viewport.height > 0 && ZProjectToScreen(point, viewport, GetViewProjection(viewport), out);
}

bool CZCamera::ScreenToWorld(float x, float y, IZGraphPort3D* port, CZVector3* out) {
    CZRect viewport;
    port->GetPortRect(&viewport);
    return ScreenToWorldInViewport(x, y, viewport, out);
}

bool CZCamera::ScreenToWorldInViewport(float x, float y, const CZRect& viewport, CZVector3* out) {
    *out = {0, 0, 0};
    return viewport.height > 0 &&
           ZUnprojectScreenPoint(x, y, viewport, GetInverseViewProjection(viewport), out);
}

// Slides the point along its line of sight into the plane through planePoint that is square to the
// camera's axis. With the eye at the origin looking along negative z, (1, 0, -2) moves to (2, 0,
// -4) for a plane at z = -4.
bool CZCamera::ProjectOntoViewPlane(const CZVector3& point, const CZVector3& planePoint, CZVector3* out) {
    CZVector3 axis = GetKS()->GetRotation().GetZAxis();
    axis.Normalize();
    const CZVector3 direction = m_orthographic ? axis : point - GetKS()->GetPosition();
    const float along = direction.Dot(axis);
    // The line of sight is parallel to the plane and can't meet it; out keeps its old value.
    if (along == 0) return false;
    *out = point + direction * ((planePoint - point).Dot(axis) / along);
    return true;
}

// x and y run from -1 to 1 across the view, but z is the plain distance along the back axis,
// negative ahead of the camera. Behind a perspective eye x and y change sign, so callers must look
// at z too.
void CZCamera::ToNormalizedViewCoords(const CZVector3& point, CZVector3* out) {
    UpdateLensShift();
    CZVector3 right, up, back;
    GetViewAxes(&right, &up, &back);
    const CZVector3 way = point - GetKS()->GetPosition();
    const float z = way.Dot(back);
    if (!m_orthographic && z == 0) {
        *out = {-2, -2, -2};
        return;
    }
    const float toNearPlane = m_orthographic ? 1 : -m_near / z;
    const auto normalize = [&](float place, float low, float high) {
        return DivideOrZero(2 * place * toNearPlane - low - high, high - low);
    };
    const Frustum sides = GetFrustum(*this, nullptr, nullptr);
    *out = {normalize(way.Dot(right), sides.left, sides.right),
            normalize(way.Dot(up), sides.bottom, sides.top), z};
}

bool CZCamera::IsBehind(const CZVector3& point) const {
    if (m_orthographic) return false;
    CZVector3 right, up, back;
    GetViewAxes(&right, &up, &back);
    return (point - GetKS()->GetPosition()).Dot(back) > 0;
}

// Visibility tests.

bool CZCamera::IsShapeInView(CZObject* object) {
    if (!object->IsKindOf(kZClassShape) || object->IsTextShape()) return true;
    const CZBoundingSphere* sphere = object->GetBoundingSphere();
    // The planes of GetViewSides are relative to the camera's position, so the centre must be as
    // well. Without a sphere the shape counts as in view.
    return !sphere || IsSphereInView(sphere->centre - GetKS()->GetPosition(), sphere->radius);
}

// The normals point outwards, so a sphere is rejected once it lies wholly beyond one side. With
// near 1, a radius of 0.5 and a centre 0.4 ahead, the near plane gives 0.6 and rejects it. A
// sphere just past a corner can still pass.
bool CZCamera::IsSphereInView(const CZVector3& relativeCenter, float radius) {
    return std::ranges::none_of(GetViewSides(), [&](const CZPlane& side) {
        return side.normal.Dot(relativeCenter) + side.d > radius;
    });
}

const std::array<CZPlane, 6>& CZCamera::GetViewSides() {
    NoticePose();
    if (!m_viewSidesStale) return m_viewSides;
    UpdateLensShift();
    CZVector3 right, up, back;
    GetViewAxes(&right, &up, &back);

    // In perspective, all sides but the near and far plane meet at the eye.
    const auto makeSide = [&](const CZVector3& outwards, float place) -> CZPlane {
        if (m_orthographic) return {outwards, -place};
        // Square to the line from the eye to the edge, which lies place outwards and near ahead,
        // so that the two products cancel. Near 1 and place 1 give a side at 45 degrees.
        CZVector3 normal = outwards * m_near + back * place;
        normal.Normalize();
        return {normal, 0};
    };
    // The picture is mirrored when the lens is tilted by more than a right angle.
    const Frustum f = GetFrustum(*this, nullptr, nullptr);
    // std::minmax returns references, so f has to outlive these names.
    const auto [leftEnd, rightEnd] = std::minmax(f.left, f.right);
    const auto [lowerEnd, upperEnd] = std::minmax(f.bottom, f.top);
    m_viewSides = {CZPlane{back, m_near},      CZPlane{-back, -m_far}, makeSide(right, rightEnd),
                   makeSide(-right, -leftEnd), makeSide(up, upperEnd), makeSide(-up, -lowerEnd)};
    m_viewSidesStale = false;
    return m_viewSides;
}

// Calls use(projected) for each corner of the box that has a projection.
template <class Use>
static void ProjectCorners(const CZBox3D& box, const CZFullKS* state, const CZRect& viewport,
                           const CZMatrix4& matrix, Use use) {
    for (int i = 0; i < 8; ++i) {
        CZVector3 corner = box.GetCorner(i);
        // Without a state, the box is taken to be in world coordinates already.
        if (state) corner.TransformPoint(state->GetMatrix());
        CZVector3 projected;
        if (ZProjectToScreen(corner, viewport, matrix, &projected)) use(projected);
    }
}

bool ZProjectBoxToScreenRect(const CZBox3D& box, const CZFullKS* state, const CZRect& viewport,
                             const CZMatrix4& matrix, CZVector3* min, CZVector3* max) {
    if (box.IsEmpty()) return false;
    float minX = FLT_MAX, minY = FLT_MAX, maxX = -FLT_MAX, maxY = -FLT_MAX;
    ProjectCorners(box, state, viewport, matrix, [&](const CZVector3& p) {
        minX = std::min(minX, p.x);
        minY = std::min(minY, p.y);
        maxX = std::max(maxX, std::ceil(p.x));
        maxY = std::max(maxY, std::ceil(p.y));
    });
    if (minX > maxX) return false;  // no corner has a projection

    // One pixel wider on each side, within the viewport.
    minX = std::trunc(minX) - 1;
    // Corners from 10.6 to 20.2 end up as 9 to 22.
    minY = std::trunc(minY) - 1;
    maxX += 1;
    maxY += 1;
    const float lastX = viewport.width - 1;
    const float lastY = viewport.height - 1;
    // Must come before the clamping, which would turn a box outside the viewport into a strip
    // along its edge.
    if (maxX < 0 || maxY < 0 || minX > lastX || minY > lastY) return false;
    *min = {std::clamp(minX, 0.0f, lastX), std::clamp(minY, 0.0f, lastY), 0};
    *max = {std::clamp(maxX, 0.0f, lastX), std::clamp(maxY, 0.0f, lastY), 0};
    return true;
}

// Of several corners on the same outermost pixel row or column, the first is kept. point is also
// written when the result is false because that corner lies outside the viewport.
bool ZProjectBoxExtreme(const CZBox3D& box, const CZFullKS* state, EZScreenSide side, const CZRect& viewport,
                        const CZMatrix4& matrix, CZVector3* point) {
    if (box.IsEmpty()) return false;
    bool found = false;
    ProjectCorners(box, state, viewport, matrix, [&](const CZVector3& p) {
        const CZVector3 pixel = {std::floor(p.x + 0.5f), std::floor(p.y + 0.5f), p.z};
        const bool further = side == kZScreenLeft     ? pixel.x < point->x
                             : side == kZScreenRight  ? pixel.x > point->x
                             : side == kZScreenBottom ? pixel.y < point->y
                                                      : pixel.y > point->y;
        if (!found || further) *point = pixel;
        found = true;
    });
    return found && point->x >= 0 && point->y >= 0 && point->x <= viewport.width - 1 &&
           point->y <= viewport.height - 1;
}

bool CZCamera::GetBoxScreenExtremeInViewport(const CZBox3D& box, const CZFullKS* state, EZScreenSide side,
                                             const CZRect& viewport, CZVector3* point) {
    return ZProjectBoxExtreme(box, state, side, viewport, GetViewProjection(viewport), point);
}

bool CZCamera::GetBoxScreenExtreme(const CZBox3D& box, const CZFullKS* state, EZScreenSide side,
                                   IZGraphPort3D* port, CZVector3* point) {
    CZRect viewport;
    port->GetPortRect(&viewport);
    return GetBoxScreenExtremeInViewport(box, state, side, viewport, point);
}

void CZCamera::UpdateLocalBox() {
    UpdateLensShift();  // a tilted lens moves the view
    // UpdateLensShift may have just set this flag, so it has to run before the test.
    if (!m_localBoxStale) return;
    m_localBox.Clear();
    for (const float distance : {m_near, m_far}) {
        float halfHeight = m_viewHeight / 2;
        float halfWidth = m_effectiveAspect * halfHeight;
        if (!m_orthographic) {
            const float e = m_fieldOfView / 2 * m_lensScale.y;
            halfHeight = distance * std::tan(e);
            halfWidth = distance * std::tan(m_effectiveAspect * e * m_lensScale.x);
        }
        // The shift is per unit of distance: -0.5 lowers the centre by 5 at a distance of 10.
        const float x = m_lensShift.x * distance;
        const float y = m_lensShift.y * distance;
        for (const float sx : {-1.0f, 1.0f})
            for (const float sy : {-1.0f, 1.0f})
                m_localBox.Extend({x + sx * halfWidth, y + sy * halfHeight, -distance});
    }
    m_localBox.Extend(-0.5f, -0.5f, -0.5f);  // the camera itself
    m_localBox.Extend(0.5f, 0.5f, 0.5f);
    m_localBoxStale = false;
}

const CZBox3D* CZCamera::GetLocalBBoxRef() {
    UpdateLocalBox();
    return &m_localBox;
}
