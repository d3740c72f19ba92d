/*
 * Deforms a shape while an action runs and cleans up once the shape is back at rest. Start adds a
 * deformer, preceded by a processor that copies the rest shape if the geometry needs one. Stop
 * asks the deformer to go back, and Finish deletes it, either at once or when the deformer's event
 * arrives. The two concrete actions supply the deformer, its begin and release, their parameters
 * and their stream data. The shape, deformer and geometry are held as links that can become empty,
 * so they are read anew at each step.
 */
#include "behavior/deform_actions.h"

#include <algorithm>

#include "core/box.h"
#include "core/persist_context.h"
#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "geometry/geometry.h"
#include "modelling/bend_deform.h"
#include "modelling/copy_geometry.h"
#include "modelling/push_surface_deform.h"
#include "scene/shape.h"

// ---- The common base

CZShape* CZDeformAction::GetShape() const {
    return ZGetLinked<CZShape>(m_shape);
}

CZGeomModifier* CZDeformAction::GetDeformer() const {
    return ZGetLinked<CZGeomModifier>(m_deformer);
}

void CZDeformAction::Start(float late) {
    CZGeometry* geometry = GetShape() ? GetShape()->GetGeometry() : nullptr;
    // A deformer that is still returning to rest also blocks a new start, so starting again during
    // the release has no effect.
    if (!geometry || GetFramework()->GetClock()->IsPaused() || GetDeformer()) return;
    Finish();  // the old deformer may have been deleted before it came to rest

    m_geometry.SetEntity(geometry);
    // The rest positions must be stored before the deformer exists, or they could contain its
    // changes.
    KeepRestShape(geometry);
    CZGeomModifier* deformer = CreateDeformer();
    m_deformer.SetEntity(deformer);
    GetFramework()->AddProcessor(deformer, true);
    Begin(deformer);
}

void CZDeformAction::KeepRestShape(CZGeometry* geometry) {
    // Rest positions alone are not enough: without a driver on the geometry, the copier is still
    // added.
    const bool keepsIt = geometry->KeepsRestPositions() && geometry->GetDrivers().GetCount() > 0;
    if (keepsIt || geometry->IsKindOf(kZClassParticleSystem)) return;
    geometry->StoreRestPositions();
    auto* copier = static_cast<CZCopyGeometry*>(GetFramework()->CreateProcessor(kZClassCopyGeometry));
    copier->SetShape(GetShape());
    GetFramework()->AddProcessor(copier, true);
}

void CZDeformAction::Stop() {
    CZGeomModifier* deformer = GetDeformer();
    // While the shape returns to rest, further calls are ignored, so the release is started and
    // the handler added just once.
    if (!deformer || m_releasing) return;
    m_releasing = true;
    if (Release(deformer))
        Finish();
    else
        GetFramework()->AddUniverseEventHandler(this, deformer);
}

void CZDeformAction::OnUniverseEvent(CZEntity* entity) {
    // A null entity counts as the end, too, whether or not the shape has come to rest.
    if (!entity || entity == GetDeformer()) Finish();
}

// Deletes the deformer. If it was the last one, the copy of the rest shape is deleted, too.
void CZDeformAction::Finish() {
    // Finish is also called when nothing is deformed, by Start and Reset for instance. It then
    // removes the handler, finds no geometry and returns.
    GetFramework()->RemoveUniverseEventHandler(this);
    m_releasing = false;
    if (GetDeformer()) GetFramework()->DeleteProcessor(GetDeformer());
    m_deformer.Detach();

    auto* geometry = ZGetLinked<CZGeometry>(m_geometry);
    m_geometry.Detach();
    // Counted after the deformer is gone. If two actions deform one geometry, the copier and the
    // other deformer remain after the first Finish, which makes 2, so the copier stays. The second
    // Finish counts 1 and removes it.
    if (!geometry || geometry->GetInputUsers().GetCount() != 1) return;
    CZProcessor* copier = geometry->GetInputUsers()[0];
    if (!copier->IsKindOf(kZClassCopyGeometry)) return;
    // The order matters: the positions are restored from the rest positions, so these are released
    // last.
    geometry->RestorePositions();
    GetFramework()->DeleteProcessor(copier);
    geometry->ReleaseRestPositions();
}

// Ends the deformation at once, without waiting for the shape to come to rest.
void CZDeformAction::Reset() {
    Finish();
    SetTarget(&m_shape, nullptr);
    CZLinkedAction::Reset();
}

// The shape is the one link that is stored. The deformer and the geometry belong to a running
// deformation and are set again by Start.
int CZDeformAction::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_shape.GetEntity());
}

int CZDeformAction::ReadRefs(CZIStream& stream) {
    CZShape* shape = nullptr;
    const int status = ZReadRef(*this, stream, kZClassShape, &shape);
    // If reading fails, the old target stays in place.
    if (!ZFailed(status)) SetTarget(&m_shape, shape);
    return status;
}

// ---- Dents

const CZParamRow* CZPushSurfaceAction::FindParam(int id) {
    using Action = CZPushSurfaceAction;
    // Lower limit for the radius and the distance: setting 0.05 stores 0.1. The depth may go down
    // to 0, and the rates are kept between 0 and 1.
    static constexpr float kSmallest = 0.1f;
    static constexpr auto setRadius = [](Action& action, float radius) {
        action.m_radius = std::max(radius, kSmallest);
    };
    static constexpr auto setDistance = [](Action& action, float distance) {
        action.m_distance = std::max(distance, kSmallest);
    };
    static constexpr auto setDepth = [](Action& action, float depth) {
        action.m_depth = std::max(depth, 0.0f);
    };
    static constexpr auto setRate = [](Action& action, float rate) {
        action.m_rate = std::clamp(rate, 0.0f, 1.0f);
    };
    static constexpr auto setReleaseRate = [](Action& action, float rate) {
        action.m_releaseRate = std::clamp(rate, 0.0f, 1.0f);
    };
    static constexpr CZParamRow kRows[] = {
        ZParam<&Action::m_radius, setRadius>(kZParamPushActionRadius),
        ZParam<&Action::m_distance, setDistance>(kZParamPushActionDistance),
        ZParam<&Action::m_depth, setDepth>(kZParamPushActionDepth),
        ZParam<&Action::m_rate, setRate>(kZParamPushActionRate),
        ZParam<&Action::m_releaseRate, setReleaseRate>(kZParamPushActionReleaseRate),
    };
    return ZFindParam<kRows>(id);
}

// Stores the values as given, without the limits of the parameter setters, and leaves both rates
// as they are.
void CZPushSurfaceAction::SetUp(CZShape* shape, float depth, float distance, float radius) {
    BeginSetUp();
    SetTarget(&m_shape, shape);
    m_depth = depth;
    m_distance = distance;
    m_radius = radius;
}

CZGeomModifier* CZPushSurfaceAction::CreateDeformer() const {
    auto* push = static_cast<CZPushSurfaceDeform*>(GetFramework()->CreateProcessor(kZClassPushSurfaceDeform));
    push->SetShape(GetShape());
    push->SetInfluenceRadius(m_radius);
    push->SetContactRadius(m_distance);
    push->SetDepth(m_depth);
    // The rates are limited again here because ReadData fills the fields without going through the
    // setters.
    push->SetPushSpeed(std::clamp(m_rate, 0.0f, 1.0f));
    push->SetReleaseSpeed(std::clamp(m_releaseRate, 0.0f, 1.0f));
    return push;
}

void CZPushSurfaceAction::Begin(CZGeomModifier* deformer) const {
    static_cast<CZPushSurfaceDeform*>(deformer)->StartPush();
}

// Without a release rate the dent would stay, so the deformer is deleted at once.
bool CZPushSurfaceAction::Release(CZGeomModifier* deformer) const {
    // StartRelease is called in either case. The negated comparison also holds for a rate that is
    // not a number, so such a deformer isn't waited for.
    return static_cast<CZPushSurfaceDeform*>(deformer)->StartRelease() || !(m_releaseRate > 0);
}

int CZPushSurfaceAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    // This order differs from that of the declarations and must match ReadData, as the floats
    // carry no names here.
    for (const float value : {m_depth, m_distance, m_radius, m_rate, m_releaseRate}) stream.WriteFloat(value);
    return stream.GetStatus();
}

int CZPushSurfaceAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    for (float* value : {&m_depth, &m_distance, &m_radius, &m_rate, &m_releaseRate}) stream.ReadFloat(value);
    return stream.GetStatus();
}

// ---- Bends

const CZParamRow* CZBendDeformAction::FindParam(int id) {
    using Action = CZBendDeformAction;
    static constexpr auto setExtent = [](Action& action, float extent) {
        action.m_extent = std::max(extent, 0.0f);
    };
    static constexpr auto setRate = [](Action& action, float rate) {
        action.m_rate = std::clamp(rate, 0.0f, 1.0f);
    };
    static constexpr auto setBackRate = [](Action& action, float rate) {
        action.m_backRate = std::clamp(rate, 0.0f, 1.0f);
    };
    // Each angle is limited by the other, so the order of setting counts. To go from -1..1 to
    // 2..3, set the maximum first; setting the minimum first stores 1 and ends with 1..3.
    static constexpr auto setMinAngle = [](Action& action, float angle) {
        action.m_minAngle = std::min(angle, action.m_maxAngle);
    };
    static constexpr auto setMaxAngle = [](Action& action, float angle) {
        action.m_maxAngle = std::max(angle, action.m_minAngle);
    };
    // The axis has no field of its own. Its row reads and writes m_direction, so setting either
    // parameter changes what the other returns.
    static constexpr CZParamRow kRows[] = {
        ZParam<&Action::m_pivot>(kZParamBendActionPivot),
        ZParam<&Action::m_direction, &Action::SetDirection>(kZParamBendActionDirection),
        ZParam<&Action::m_extent, setExtent>(kZParamBendActionExtent),
        ZParam<&Action::m_rate, setRate>(kZParamBendActionRate),
        ZParam<&Action::m_backRate, setBackRate>(kZParamBendActionBackRate),
        ZParam<&Action::m_minAngle, setMinAngle>(kZParamBendActionMinAngle),
        ZParam<&Action::m_maxAngle, setMaxAngle>(kZParamBendActionMaxAngle),
        ZParam<&Action::GetAxis, &Action::SetAxis>(kZParamBendActionAxis),
    };
    return ZFindParam<kRows>(id);
}

void CZBendDeformAction::SetShape(CZShape* shape) {
    BeginSetUp();
    SetTarget(&m_shape, shape);
    // This is the top's y coordinate, not the height: a box from -1 to 2 gives 2. Without a
    // geometry the extent stays as it was.
    if (shape && shape->GetGeometry()) m_extent = shape->GetGeometry()->GetBoundingBox().max.y;
}

// A zero vector gives no direction to bend in, so it is ignored and the old direction stays. Other
// vectors are kept at their given length.
void CZBendDeformAction::SetDirection(const CZVector3& direction) {
    if (!direction.IsZero()) m_direction = direction;
}

int CZBendDeformAction::GetAxis() const {
    return ZFindBoxFace(m_direction);
}

// Negative numbers are ignored, 0 to 5 select the normal of that face, and numbers above 6 fall
// back to face 2. For 6, a direction that matches no face is kept; otherwise a diagonal replaces
// it, so that GetAxis returns 6.
void CZBendDeformAction::SetAxis(int axis) {
    constexpr int kUp = 2, kNone = 6;
    if (axis < 0) return;
    if (axis != kNone)
        m_direction = ZGetBoxFaceNormal(axis < kNone ? axis : kUp);
    else if (GetAxis() != kNone)
        m_direction = {1, 1, 1};
}

CZGeomModifier* CZBendDeformAction::CreateDeformer() const {
    auto* bend = static_cast<CZBendDeform*>(GetFramework()->CreateProcessor(kZClassBendDeform));
    bend->SetShape(GetShape());
    bend->SetPivot(0, m_pivot);
    bend->SetBendDirection(m_direction);
    bend->SetParamFloat(kZParamBendMinimum, 0, m_minAngle);
    bend->SetParamFloat(kZParamBendMaximum, 0, m_maxAngle);
    bend->SetParamFloat(kZParamBendLength, 0, m_extent);
    // Limited again, since values from a stream bypass the setters.
    bend->SetBendSpeed(std::clamp(m_rate, 0.0f, 1.0f));
    bend->SetUnbendSpeed(std::clamp(m_backRate, 0.0f, 1.0f));
    return bend;
}

void CZBendDeformAction::Begin(CZGeomModifier* deformer) const {
    static_cast<CZBendDeform*>(deformer)->StartBend();
}

bool CZBendDeformAction::Release(CZGeomModifier* deformer) const {
    // With a back rate of 0 the shape would not unbend, so the result is true and Stop deletes the
    // deformer without waiting.
    return static_cast<CZBendDeform*>(deformer)->StartUnbend() || !(m_backRate > 0);
}

// The axis isn't written, as it follows from the direction. ReadData must keep the same order.
int CZBendDeformAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    m_pivot.Write(stream);
    m_direction.Write(stream);
    for (const float value : {m_minAngle, m_maxAngle, m_extent, m_rate, m_backRate}) stream.WriteFloat(value);
    return stream.GetStatus();
}

int CZBendDeformAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    m_pivot.Read(stream);
    m_direction.Read(stream);
    stream.ReadFloat(&m_minAngle);
    stream.ReadFloat(&m_maxAngle);
    float dropped = 0;
    // Streams up to 1.0.803 have one more float at this place. It must be consumed, or the extent
    // and both rates would each be read from the wrong position.
    if (stream.IsVersionAtMost(1, 0, 803)) stream.ReadFloat(&dropped);
    for (float* value : {&m_extent, &m_rate, &m_backRate}) stream.ReadFloat(value);
    return stream.GetStatus();
}
