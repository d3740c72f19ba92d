/*
 * Keeps an object inside or outside the bounding sphere or box of a target by moving it, without
 * turning it. Update has the subclass's Solve look for a position; Solve returns false if the
 * present one is allowed, otherwise the result goes to the mixer with the constraint's weight. The
 * object counts as a point, or by its own bounds if m_useShape is set. m_inversePlacement
 * remembers the pose last asked for, until OnAllUpdated replaces it with the real one; both the
 * bounds of composite objects and the test for endless pushing rely on it.
 */
#include "animation/bounding_cns.h"

#include <algorithm>
#include <cmath>

#include "animation/constraint_util.h"
#include "core/plane_and_lines.h"
#include "core/scalar.h"
#include "entity/entity_refs.h"
#include "geometry/geometry.h"
#include "render_gl/graph_port.h"
#include "scene/box_helpers.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "scene/pose_mixer.h"

// ---- Links

void CZBoundingCns::Attach(CZFullKS* state, CZFullKS* target, CZPoseMixer* mixer) {
    AttachTo(state, target, mixer);
}

CZObject* CZBoundingCns::GetObject() const {
    return m_state ? m_state->GetFirstObject() : nullptr;
}

CZObject* CZBoundingCns::GetTargetObject() const {
    return m_target ? m_target->GetFirstObject() : nullptr;
}

int CZBoundingCns::GetInputCount() const {
    // Both geometries are optional, so there are three to five inputs. GetInput must follow the
    // same conditions.
    return 3 + (m_useShape && ZGetGeometryOf(GetObject())) + (ZGetGeometryOf(GetTargetObject()) != nullptr);
}

CZSlot CZBoundingCns::GetInput(int slot) const {
    if (slot == 0) return {const_cast<CZBoundingCns*>(this), kZWholeEntity};
    CZGeometry* const own = m_useShape ? ZGetGeometryOf(GetObject()) : nullptr;
    if (slot == 1) return {m_state, own ? kZWholeEntity : kZParamKSPosition};
    CZGeometry* const target = ZGetGeometryOf(GetTargetObject());
    if (slot == 2) return {m_target, target ? kZWholeEntity : kZParamKSPosition};
    // Slot 3 is the object's geometry if that is used, otherwise the target's; slot 4 exists only
    // if both are there.
    return {slot == 3 && own ? own : target, kZParamGeomVertices};
}

CZSlot CZBoundingCns::GetOutput(int slot) const {
    return {m_mixer, kZMixPosition};
}

int CZBoundingCns::GetSlotPriority(int slot) const {
    return slot == 1 ? GetPriority() - 1 : CZTargetCns::GetSlotPriority(slot);
}

CZConstraint* CZBoundingCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = nullptr;
    auto* clone = MakeClone<CZBoundingCns>(state, &mixer);
    if (!clone) return nullptr;
    // The flags come before Attach, because the inputs depend on m_useShape.
    clone->m_inside = m_inside;
    clone->m_useShape = m_useShape;
    clone->Attach(state, m_target, mixer);
    GetFramework()->AddProcessor(clone, true);
    return clone;
}

// ---- The record and the parameters

int CZBoundingCns::WriteData(CZOStream& stream) {
    const int status = CZTargetCns::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteBools2(m_inside, m_useShape);
}

int CZBoundingCns::ReadData(CZIStream& stream) {
    const int status = CZTargetCns::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadBools2(&m_inside, &m_useShape);
}

void CZBoundingCns::SetUseShape(bool on) {
    if (on == m_useShape) return;
    m_useShape = on;
    // Without a geometry, the inputs are the same for both settings, so the links can stay.
    if (ZGetGeometryOf(GetObject())) Relink();
}

const CZParamRow* CZBoundingSphereCns::FindParam(int id) {
    using T = CZBoundingSphereCns;
    // m_useShape needs its setter because a change can alter the inputs; m_inside affects only the
    // solving.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_inside>(kZParamSphereCnsInside),
        ZParam<&T::m_useShape, &T::SetUseShape>(kZParamSphereCnsUseShape),
    };
    return ZFindParam<kRows>(id);
}

const CZParamRow* CZBoundingBoxCns::FindParam(int id) {
    using T = CZBoundingBoxCns;
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_inside>(kZParamBoxCnsInside),
        ZParam<&T::m_useShape, &T::SetUseShape>(kZParamBoxCnsUseShape),
    };
    return ZFindParam<kRows>(id);
}

// ---- The update

const CZBoundingSphere* CZBoundingCns::GetObjectSphere() const {
    // Null makes the callers treat the object as a point. A sphere without a radius counts as
    // none.
    CZObject* object = m_useShape ? GetObject() : nullptr;
    const CZBoundingSphere* sphere = object ? object->GetBoundingSphere() : nullptr;
    return sphere && sphere->radius > 0 ? sphere : nullptr;
}

// Gives the sphere's centre as if the object were at the given place. The sphere must come from
// GetObjectSphere, which ensures that there is an object.
CZVector3 CZBoundingCns::GetSphereCenter(const CZBoundingSphere& sphere, const CZVector3& place) {
    CZVector3 center = sphere.centre;
    if (GetObject()->IsCompositeObject()) {
        // A composite's centre is converted to local coordinates once, with the placement it was
        // measured in, and kept until the centre changes. Without rotation or scale, a centre at x
        // = 5 for a placement at 4 is 1 locally; with the object now at 6, it becomes 7, and for a
        // place at 6.5 the result is 7.5.
        if (!m_partsCenter || !m_partsCenter->Equals(center)) {
            m_partsCenter = m_localCenter = center;
            m_localCenter.TransformPoint(m_inversePlacement);
        }
        m_state->TransformPoint(m_localCenter, &center);
    }
    return center + place - m_state->GetPosition();
}

void CZBoundingCns::OnActivated() {
    OnAllUpdated();
}

int CZBoundingCns::Update() {
    if (!m_state || !m_target || !m_mixer) return kZNothingToDo;
    CZVector3 position;
    // The order matters: Solve needs both links and fills in the position that IsSentBackFrom then
    // examines.
    if (!CanMeasure(m_useShape ? GetObject() : nullptr, GetTargetObject()) ||
        !Solve(m_state->GetPosition(), &position) || IsSentBackFrom(position)) {
        m_inversePlacement = m_state->GetInverseMatrix();
        return kZNothingToDo;
    }
    // Stores the pose asked for, not the mixer's result, which isn't known yet.
    m_inversePlacement.SetInverseTransform(position, m_state->GetRotation(), m_state->GetScale());
    m_mixer->AddPosition(position, GetWeight());
    return kZDone;
}

// Others may have moved the object farther, or kept it back.
void CZBoundingCns::OnAllUpdated() {
    if (m_state) m_inversePlacement = m_state->GetInverseMatrix();
    m_partsCenter.reset();
}

// In a gap that is too narrow, an object that nothing else moves would go to and fro forever. Instead, it
// stays where it is; only the walls of its room still move it.
bool CZBoundingCns::IsSentBackFrom(const CZVector3& place) const {
    // A pose other than the last placement means that something else has moved the object, so this
    // isn't an endless to and fro.
    if (!m_inversePlacement.Equals(m_state->GetInverseMatrix())) return false;
    const CZVector3& present = m_state->GetPosition();
    const CZVector3 way = place - present;
    // If this constraint wants to go from x = 0 to 2, the tolerance is 0.02: another one that
    // would send the object from 2 back to 0.01 cancels the move.
    const float nearly = 0.01f * way.Length();
    bool isSentBack = false;
    for (CZProcessor* feeder : m_mixer->GetDrivers()) {
        auto* other = ZCastTo<CZConstraint>(feeder);
        // Inside a volume, only other constraints that keep the object inside count.
        if (!other || other == this || !other->IsActive() || (m_inside && !other->KeepsInside())) continue;
        // Pressed from both sides, it rests between them.
        if ((other->GetAllowedPlace(present) - present).Dot(way) < -1e-4f * way.LengthSquared()) return false;
        isSentBack = isSentBack || ((other->GetAllowedPlace(place) - present).Length() < nearly &&
                                    !MakesRoom(other->GetReferenceKS()));
    }
    return isSentBack;
}

// Things that push each other, such as a row of boxes, go on together. The obstacle may be a part of a group
// that makes room.
bool CZBoundingCns::MakesRoom(const CZFullKS* obstacle) const {
    const CZObject* part = obstacle->GetFirstObject();
    const auto& readers = m_state->GetInputUsers();
    return std::any_of(readers.begin(), readers.end(), [&](CZProcessor* reader) {
        auto* constraint = ZCastTo<CZConstraint>(reader);
        if (!constraint || !constraint->IsActive()) return false;
        // A constraint that reads this object's pose and moves the obstacle will push the obstacle
        // along, so the way isn't blocked for good.
        const CZFullKS* state = constraint->GetConstrainedKS();
        return state == obstacle || (state && part && part->HasAncestor(state->GetFirstObject()));
    });
}

CZVector3 CZBoundingCns::GetAllowedPlace(const CZVector3& place) {
    CZVector3 allowed;
    // Weight, links and measurability are checked before Solve, which uses the target without a
    // test of its own. The mixer isn't touched, so other constraints can ask about places they
    // only consider.
    const bool isForbidden = GetWeight() > 0 && m_state && m_target &&
                             CanMeasure(m_useShape ? GetObject() : nullptr, GetTargetObject()) &&
                             Solve(place, &allowed);
    return isForbidden ? allowed : place;
}

bool CZBoundingSphereCns::SolvePoint(const CZVector3& point, const CZVector3& center, float radius,
                                     CZVector3* solved) const {
    const CZVector3 away = point - center;
    const float distance = away.Length();
    // With radius 0, an inside constraint always moves the point to the centre. Otherwise the
    // point goes to the surface along its own direction: at distance 1 from a centre with radius
    // 2, it is moved out to 2. A point at the very centre has no direction and is sent along X.
    if (m_inside ? radius >= distance && radius > 0 : radius <= distance) return false;
    *solved = center + (distance > 0 ? away * (radius / distance) : CZVector3(radius, 0, 0));
    return true;
}

bool CZBoundingSphereCns::Solve(const CZVector3& place, CZVector3* position) {
    CZObject* target = GetTargetObject();
    const CZBoundingSphere* volume = target ? target->GetBoundingSphere() : nullptr;
    // A target without a volume is a mere point: it holds the object at its position if inside,
    // and never pushes it if outside.
    if (!volume || !(volume->radius > 0))
        return m_inside && SolvePoint(place, m_target->GetPosition(), 0, position);

    const CZBoundingSphere* own = GetObjectSphere();
    if (!own) return SolvePoint(place, volume->centre, volume->radius, position);
    // With radii 5 and 2, the centres may be at most 3 apart inside, and must be at least 7 apart
    // outside. If the object is too large to fit, 0 centres it.
    const float radius =
        m_inside ? std::max(volume->radius - own->radius, 0.0f) : volume->radius + own->radius;
    // The sphere's centre needn't be the object's origin, so the centre is solved for and its
    // shift is applied to the place.
    const CZVector3 from = GetSphereCenter(*own, place);
    CZVector3 to;
    if (!SolvePoint(from, volume->centre, radius, &to)) return false;
    *position = place + to - from;
    return true;
}

const CZBox3D* CZBoundingBoxCns::GetTargetBox() const {
    CZObject* target = GetTargetObject();
    const CZBox3D* box = target ? target->GetLocalBBoxRef() : nullptr;
    return box && !box->IsEmpty() ? box : nullptr;
}

bool CZBoundingBoxCns::SolvePoint(const CZBox3D& box, const CZVector3& point, float margin,
                                  CZVector3* solved) const {
    if (!m_inside) {
        CZVector3 contact, push;
        if (!ZSphereBoxContact(box, *m_target, point, margin, &contact, &push) || push.IsZero()) return false;
        *solved = point + push;
        return true;
    }

    // Clamp the point to the box reduced by the margin, relative to its centre.
    CZVector3 center;
    m_target->TransformPoint(box.GetCenter(), &center);
    // In the box's own axes, each coordinate can be clamped separately. A width of 4 with a margin
    // of 0.5 leaves -1.5 to 1.5; a margin of 3 leaves only the centre.
    const CZVector3 local = m_target->GetRotation().InverseRotate(point - center);
    const CZVector3 size = ZMultiplyEach(box.GetSize(), m_target->GetScale());
    CZVector3 clamped;
    for (int i = 0; i < 3; i++) {
        const float half = std::max(std::fabs(size[i]) / 2 - margin, 0.0f);
        clamped[i] = std::clamp(local[i], -half, half);
    }
    *solved = center + m_target->GetRotation().Rotate(clamped);
    // The result is written even if nothing was clamped, so callers must heed the return value.
    return !clamped.Equals(local);
}

bool CZBoundingBoxCns::Solve(const CZVector3& place, CZVector3* position) {
    const CZBox3D* volume = GetTargetBox();
    if (!volume) {
        *position = m_target->GetPosition();
        return m_inside;
    }

    CZObject* object = m_useShape ? GetObject() : nullptr;
    // Outside, the object is measured by its box; inside, by its sphere further down. Lacking
    // these, it is a point with no margin.
    const CZBox3D* own = object && !m_inside ? object->GetLocalBBoxRef() : nullptr;
    if (own && !own->IsEmpty()) {
        CZBox3D box = *own;
        if (object->IsCompositeObject()) ZTransformBox(*own, ZGetDrag(*m_state, m_inversePlacement), &box);
        // The box is tested at the given place while m_state is still at its present position, so
        // the difference is added to the box, in the object's local axes.
        CZVector3 shift = place - m_state->GetPosition();
        m_state->InverseTransformVectorInPlace(&shift);
        box.min += shift;
        box.max += shift;
        CZVector3 move;
        if (!ZObjectBoxSeparation(box, *m_state, *volume, *m_target, &move) || move.IsZero()) return false;
        *position = place - move;
        return true;
    }

    const CZBoundingSphere* sphere = m_inside ? GetObjectSphere() : nullptr;
    if (!sphere) return SolvePoint(*volume, place, 0, position);
    const CZVector3 from = GetSphereCenter(*sphere, place);
    CZVector3 to;
    if (!SolvePoint(*volume, from, sphere->radius, &to)) return false;
    *position = place + to - from;
    return true;
}

// ---- The gizmo

static void DrawSphere(IZGraphPort3D* port, const CZBoundingSphere& sphere) {
    port->PushMatrix();
    port->TranslateV(sphere.centre);
    ZDrawWireSphere(port, sphere.radius);
    port->PopMatrix();
}

bool CZBoundingSphereCns::DrawTarget(IZGraphPort3D* port, CZVector3* center) {
    CZObject* target = GetTargetObject();
    const CZBoundingSphere* volume = target ? target->GetBoundingSphere() : nullptr;
    if (!volume || !(volume->radius > 0)) return false;
    *center = volume->centre;
    DrawSphere(port, *volume);
    return true;
}

bool CZBoundingBoxCns::DrawTarget(IZGraphPort3D* port, CZVector3* center) {
    const CZBox3D* box = GetTargetBox();
    if (!box) return false;
    m_target->TransformPoint(box->GetCenter(), center);
    // Keeps the target's rotation and scale but puts the origin at the box's centre, where the
    // unit cube, stretched to the box's size, belongs.
    CZMatrix4 pose = m_target->GetMatrix();
    pose.SetColumn(3, *center);
    port->PushMatrix();
    port->MultMatrix(pose);
    port->ScaleV(box->GetSize());
    ZDrawWireCube(port, 1);
    port->PopMatrix();
    return true;
}

// Draws the volumes and, if the object must stay outside, an arrow from it to the target.
void CZBoundingCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_state || !m_target) return;
    port->SetColor4f(0.5f, 1, 1, 1);
    const CZBoundingSphere* own = GetObjectSphere();
    if (own) DrawSphere(port, *own);
    CZVector3 to;
    // DrawTarget must run before m_inside is tested, since it also draws the volume. Without a
    // volume there is no arrow either.
    if (!DrawTarget(port, &to) || m_inside) return;

    const CZVector3 from = own ? own->centre : m_state->GetPosition();
    const CZVector3 way = to - from;
    const float size = own ? 2 * own->radius : 0.3f * way.Length();
    ZDrawLine(port, from, to);
    // With both ends in one place, there is no direction to turn the arrow head to.
    if (way.IsZero()) return;
    const CZOrientation turn = CZOrientation::Between({0, 1, 0}, way);
    port->PushMatrix();
    port->TranslateV((from + to) * 0.5f);
    // The head is turned from the Y axis to the way. The port takes degrees, so an angle of pi / 2
    // becomes 90.
    port->RotateV(turn.GetAngle() * 180 / kZPi, turn.GetRotationAxis());
    port->Scale(0.5f, 1, 0.5f);
    ZDrawArrowHead(port, 0.3f * size);
    port->PopMatrix();
}
