/*
 * Turns mouse drags into camera moves: changing the distance, shifting sideways and circling.
 * Setup and SetTargets connect a controller to a camera and a pose mixer, a Begin method stores
 * the start state, Update turns the present mouse position into a weighted pose for the mixer, and
 * an End method stops the drag. m_dragging links these steps, as Update does nothing until Begin
 * has succeeded. Pan and orbit unproject the mouse through a view frozen at the start, while zoom
 * works from the vertical mouse distance and also writes to the camera directly.
 */
#include "interaction/camera_controllers.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/status.h"
#include "entity/mouse_state.h"
#include "entity/universe_mgr.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

// ---- The common base

void CZCameraController::Reset() {
    // The mixer must drop this controller while m_mixer still points to it, or it would keep a
    // driver that has been reset.
    if (m_mixer) m_mixer->RemoveDriver(this);
    m_mixer = nullptr;
    m_camera.Detach();
    m_dragging = false;
    CZMixableProcessor::Reset();
}

void CZCameraController::Setup(bool controller, bool scheduled) {
    MarkLoaded();
    SetController(controller);
    SetScheduled(scheduled);
}

int CZCameraController::GetPriority() const {
    return IsController() || IsScheduled() ? kZMixerPriorityNormal : kZMixerPriorityGroup;
}

void CZCameraController::SetCameraAndMixer(CZCamera* camera, CZPoseMixer* mixer) {
    // Leaves the old mixer before joining the new one, so that one mixer at a time has this
    // driver. A null mixer just disconnects it.
    if (m_mixer) m_mixer->RemoveDriver(this);
    m_camera.SetEntity(camera);
    m_mixer = mixer;
    if (m_mixer) m_mixer->AddDriver(this);
}

CZCamera* CZCameraController::GetCamera() const {
    return static_cast<CZCamera*>(m_camera.GetEntity());
}

const CZMouseState* CZCameraController::GetMouse() const {
    return GetFramework() ? GetFramework()->GetMouseState() : nullptr;
}

void CZViewDragController::SetTargets(CZCamera* camera, CZPoseMixer* mixer, IZGraphPort3D* port) {
    SetCameraAndMixer(camera, mixer);
    m_port = port;
}

bool CZViewDragController::TakeView() {
    CZCamera* camera = GetCamera();
    if (!camera || !camera->GetKS() || !m_mixer || !m_port) return false;
    m_port->GetPortRect(&m_viewport);
    // The port has done its work once the viewport is copied. Another TakeView fails until
    // SetTargets supplies a port again.
    m_port = nullptr;
    // Frozen on purpose: with the live matrix, the camera's own movement would shift the point
    // under a resting mouse.
    m_inverseViewProjection = camera->GetInverseViewProjection(m_viewport);
    m_startPosition = camera->GetKS()->GetPosition();
    return true;
}

bool CZViewDragController::GetMousePoint(CZVector3* point) const {
    const CZMouseState* mouse = GetMouse();
    return mouse && ZUnprojectScreenPoint(float(mouse->x), float(mouse->y), m_viewport,
                                          m_inverseViewProjection, point);
}

// ---- Zoom

void CZZoomCamera::Reset() {
    // Must come first, as EndZoom corrects the camera's distances and the base class detaches the
    // camera.
    EndZoom();
    if (GetCamera()) GetCamera()->RemoveDriver(this);
    CZCameraController::Reset();
}

void CZZoomCamera::Setup(bool controller, bool scheduled, float speed) {
    CZCameraController::Setup(controller, scheduled);
    m_speed = speed;
}

void CZZoomCamera::SetTargets(CZCamera* camera, CZPoseMixer* mixer) {
    // GetCamera still returns the previous camera here; after the next call its driver entry could
    // no longer be removed.
    if (GetCamera()) GetCamera()->RemoveDriver(this);
    SetCameraAndMixer(camera, mixer);
    if (camera) camera->AddDriver(this);
}

CZSlot CZZoomCamera::GetOutput(int slot) const {
    // Two outputs, because the view height and the focus and far distances go straight to the
    // camera, while the position goes through the mixer.
    if (slot == 0) return {GetCamera(), kZWholeEntity};
    return {m_mixer, kZMixPosition};
}

void CZZoomCamera::BeginZoom() {
    const CZCamera* camera = GetCamera();
    const CZMouseState* mouse = GetMouse();
    if (!camera || !camera->GetKS() || !m_mixer || !mouse) return;
    m_startViewHeight = camera->GetViewHeight();
    m_startPosition = camera->GetKS()->GetPosition();
    m_startFocusPoint = camera->GetFocusPoint();
    m_startFocus = camera->GetFocusDistance();
    m_startFar = camera->GetFarDistance();
    m_startY = mouse->y;
    m_dragging = true;
}

// The point in focus stays in place, also when a wall or another limit has stopped the camera on its way.
void CZZoomCamera::EndZoom() {
    constexpr float kNearlyAll = 0.999f;
    m_dragging = false;
    // Clearing m_farther makes a second call harmless, such as the one from Reset. It is also 0
    // after an orthographic zoom, which needs no correction.
    const float wanted = std::exchange(m_farther, 0.0f);
    CZCamera* camera = GetCamera();
    if (wanted == 0 || !camera || !camera->GetKS()) return;

    // Another drag or a constraint may have turned the camera about the point meanwhile.
    const CZFullKS& state = *camera->GetKS();
    const float distance = (state.GetPosition() - m_startFocusPoint).Dot(state.GetRotation().GetZAxis());
    // The share of the wanted move that was really made. With a start focus of 10, a wish of 2.5
    // and a distance of 11 reached, it is 0.4, so the focus distance becomes 11. The signs cancel
    // when zooming in.
    const float part = std::clamp((distance - m_startFocus) / wanted, 0.0f, 1.0f);
    if (part > kNearlyAll) return;
    camera->SetFarDistance(m_startFar + part * wanted);
    camera->SetFocusDistance(m_startFocus + part * wanted);
}

int CZZoomCamera::Update() {
    constexpr float kSmallestView = 0.5f;
    CZCamera* camera = GetCamera();
    const CZMouseState* mouse = GetMouse();
    int width = 0, height = 0;
    if (m_dragging && camera && mouse) GetFramework()->GetViewportSize(&width, &height);
    // The height stays 0 without a drag, camera or mouse, so this one test covers them and the
    // division below.
    if (height <= 0) return kZNothingToDo;

    // At speed 1 and a height of 800, dragging up by 200 pixels gives 1.25: a focus distance of 10
    // becomes 12.5, and m_farther 2.5.
    const float factor = float(m_startY - mouse->y) / float(height) * m_speed + 1;
    if (camera->IsOrthographic()) {
        camera->SetViewHeight(std::max(factor * m_startViewHeight, kSmallestView));
        return kZDone;
    }
    // A long drag down can make the factor negative; the near distance is the lower limit.
    const float focus = std::max(factor * m_startFocus, camera->GetNearDistance());
    m_farther = focus - m_startFocus;
    camera->SetFarDistance(m_startFar + m_farther);
    camera->SetFocusDistance(focus);
    m_mixer->AddPosition(m_startPosition + camera->GetKS()->GetRotation().GetZAxis() * m_farther,
                         GetWeight());
    return kZDone;
}

// ---- Pan

CZSlot CZPanCamera::GetOutput(int slot) const {
    return {m_mixer, kZMixPosition};
}

void CZPanCamera::BeginPan() {
    if (!TakeView()) return;
    const CZCamera* camera = GetCamera();
    m_perspective = !camera->IsOrthographic();
    m_startDirection = camera->GetKS()->GetRotation().GetZAxis();
    m_dragPlane.SetFromPointNormal(camera->GetFocusPoint(), m_startDirection);
    // Without a grabbed point there is nothing to compare later positions with, so the drag
    // doesn't start.
    m_dragging = MouseToDragPlane(&m_grabPoint);
}

bool CZPanCamera::MouseToDragPlane(CZVector3* point) const {
    CZVector3 onNearPlane;
    if (!GetMousePoint(&onNearPlane)) return false;
    // In perspective the lines of sight meet at the camera's start position; in an orthographic
    // view they are parallel.
    const CZVector3 sight = m_perspective ? onNearPlane - m_startPosition : m_startDirection;
    return m_dragPlane.IntersectLine(onNearPlane, sight, point);
}

int CZPanCamera::Update() {
    const CZCamera* camera = GetCamera();
    CZVector3 point;
    if (!m_dragging || !camera || !MouseToDragPlane(&point)) return kZNothingToDo;

    const CZVector3 drag = point - m_grabPoint;
    const CZOrientation& orientation = camera->GetKS()->GetRotation();
    CZVector3 move;
    if (m_mode == kZPanFree) {
        move = drag;
    } else if (m_mode == kZPanAlongX || m_mode == kZPanAlongY) {
        // The modes for X and Y follow each other, so the difference is the axis index, 0 or 1. A
        // drag of (3, 4, 0) along the axis (1, 0, 0) leaves (3, 0, 0).
        const CZVector3 axis = orientation.GetAxis(m_mode - kZPanAlongX);
        move = axis * drag.Dot(axis);
    } else if (m_mode == kZPanAlongZ) {
        move = orientation.GetZAxis() * (drag.x + drag.y);
    }
    // The camera moves against the drag: to bring the grabbed point 3 units to the right, it goes
    // 3 units to the left.
    m_mixer->AddPosition(m_startPosition - move, GetWeight());
    return kZDone;
}

// ---- Orbit

CZSlot CZOrbitCamera::GetOutput(int slot) const {
    return {m_mixer, m_inPlace ? kZMixOrientation : kZMixPosOri};
}

int CZOrbitCamera::GetPriority() const {
    return IsController() || IsScheduled() ? kZMixerPriorityTurn : kZMixerPriorityGroup;
}

void CZOrbitCamera::BeginOrbit() {
    constexpr float kBallSize = 0.3f, kSmallestBall = 1e-4f, kFarFront = 30;
    if (!TakeView()) return;
    const CZCamera* camera = GetCamera();
    m_startOrientation = camera->GetKS()->GetOrientation();

    // On the spot, the ball lies in the near plane, and its size depends on the view. Otherwise it lies
    // around the focus point, and its size depends on the distance.
    const float viewHeight = camera->GetViewHeight();
    // In place, the shorter side of the view counts: height 2 and aspect 0.5 give size 1 and a
    // radius of 0.3.
    const float size = m_inPlace ? std::min(viewHeight, viewHeight * camera->GetEffectiveAspect())
                                 : camera->GetFocusDistance();
    m_trackball.Init(m_startOrientation, m_inPlace ? camera->GetNearPlaneCenter() : camera->GetFocusPoint(),
                     0, 1);
    m_trackball.SetViewer(!camera->IsOrthographic(), m_startPosition, m_startOrientation);
    m_trackball.SetMode(m_mode);
    m_trackball.SetRadius(std::max(kBallSize * size, kSmallestBall));
    // A camera that looks down sees this ball from above. The view shouldn't turn the other way when the
    // mouse grabs the ball beyond its pole.
    if (m_inPlace) m_trackball.SetFrontDistance(kFarFront * size);

    CZVector3 point;
    if (!GetMousePoint(&point)) return;
    m_startX = GetMouse()->x;
    m_startY = GetMouse()->y;
    m_trackball.BeginDrag(point);
    m_dragging = true;
}

void CZOrbitCamera::EndOrbit() {
    m_trackball.Reset();
    m_dragging = false;
}

int CZOrbitCamera::Update() {
    constexpr int kLeastMove = 4;  // in pixels, before the direction of the drag counts
    CZVector3 point;
    if (!m_dragging || !GetCamera() || !GetMousePoint(&point)) return kZNothingToDo;
    const CZMouseState* mouse = GetMouse();
    const bool isNear =
        std::abs(mouse->x - m_startX) <= kLeastMove && std::abs(mouse->y - m_startY) <= kLeastMove;
    // Up to 4 pixels on both axes, a trackball that still has to choose its axis waits, so that
    // jitter doesn't decide it.
    if (isNear && m_trackball.IsAxisPending()) return kZNothingToDo;

    m_trackball.Drag(point, !isNear);
    // The minus sign turns the camera against the ball, by half its angle: 40 degrees on the ball
    // give 20 for the camera.
    const CZOrientation turn =
        CZOrientation::FromAxisAngle(m_trackball.GetAxis(), -m_trackball.GetAngle() / 2);
    m_mixer->AddOrientation(turn * m_startOrientation, GetWeight());
    // The same turn moves the position about the ball's centre, which keeps the distance to the
    // focus point.
    if (!m_inPlace)
        m_mixer->AddPosition(turn.RotateAbout(m_startPosition, m_trackball.GetCentre()), GetWeight());
    return kZDone;
}
