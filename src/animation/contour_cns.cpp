/*
 * Projects the contour and the object's footprint into one plane, where a collider works out the
 * push that brings the object back to the permitted side. Each update rebuilds the contour, then
 * either slides, which gives the mixer a position only, or rides, which replays an offset and turn
 * captured relative to the target. Capturing also stores the face's size, and a different size
 * later causes one sliding update and a new capture. The inverse of the last placement is kept
 * throughout, because the box of a dragged group has to be corrected by it.
 */
#include "animation/contour_cns.h"

#include <algorithm>
#include <cmath>

#include "animation/constraint_util.h"
#include "core/param_value.h"
#include "entity/entity_refs.h"
#include "geometry/polygon_2d.h"
#include "modelling/subdiv_curve.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"

constexpr int kLastFace = 5;

// ---- Links

void CZContourCns::Attach(CZFullKS* state, CZObject* target, CZPoseMixer* mixer) {
    AttachTo(state, target, mixer);
}

void CZContourCns::TakeTarget(CZEntity* target) {
    const auto* object = static_cast<CZObject*>(target);
    m_target = object ? object->GetKS() : nullptr;
    // Without a curve, the contour comes from a face of the target's box instead.
    m_curve = ZCastTo<CZSubdivCurve>(ZGetGeometryOf(object));
    TakePlacement();
}

void CZContourCns::TakePlacement() {
    if (m_state) m_inversePlacement = m_state->GetInverseMatrix();
    if (m_target) m_targetScale = m_target->GetScale();
}

void CZContourCns::Reset() {
    Unlink();
    m_curve = nullptr;
    m_contour.clear();
    CZTargetCns::Reset();
}

CZObject* CZContourCns::GetTargetObject() const {
    return static_cast<CZObject*>(GetTarget());
}

int CZContourCns::GetInputCount() const {
    // The fifth input is the object's own geometry. GetInput uses m_state unchecked for it, so it
    // must be counted only when there is a state.
    return m_useShape && m_state && ZGetGeometryOf(m_state->GetFirstObject()) ? 5 : 4;
}

CZSlot CZContourCns::GetInput(int slot) const {
    if (slot == 0) return {const_cast<CZContourCns*>(this), kZWholeEntity};
    if (slot == 1) return {m_target, kZWholeEntity};
    if (slot == 2) return {m_state, m_useShape ? kZWholeEntity : kZParamKSPosition};
    if (slot != 3) return {ZGetGeometryOf(m_state->GetFirstObject()), kZParamGeomVertices};
    if (m_curve) return {m_curve, kZWholeEntity};
    if (CZGeometry* geometry = ZGetGeometryOf(GetTargetObject())) return {geometry, kZParamGeomVertices};
    return {GetTargetObject(), kZParamObjectSize};
}

CZSlot CZContourCns::GetOutput(int slot) const {
    // Riding also sets the orientation, so the output changes with m_slide and SetSlide has to
    // announce it.
    return {m_mixer, m_slide ? kZMixPosition : kZMixPosOri};
}

int CZContourCns::GetSlotPriority(int slot) const {
    return slot == 2 ? GetPriority() - 1 : CZTargetCns::GetSlotPriority(slot);
}

bool CZContourCns::DependsOnParam(CZEntity* entity, int paramId) const {
    return CZTargetCns::DependsOnParam(entity, paramId) || (paramId == kZWholeEntity && entity == m_curve);
}

CZConstraint* CZContourCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = nullptr;
    auto* clone = MakeClone<CZContourCns>(state, &mixer);
    if (!clone) return nullptr;
    // The collider keeps its own copy of this flag, so it goes through the setter. The other
    // fields are copied directly, which avoids relinking or recapturing halfway through. With
    // m_size copied too, a riding clone can go on riding with the same offset.
    clone->SetInside(m_inside);
    clone->m_useShape = m_useShape;
    clone->m_ignoreOffset = m_ignoreOffset;
    clone->m_slide = m_slide;
    clone->m_axis = m_axis;
    clone->m_offset = m_offset;
    clone->m_turn.Set(m_turn);
    clone->m_size = m_size;
    clone->Attach(state, GetTargetObject(), mixer);
    GetFramework()->AddProcessor(clone, true);
    return clone;
}

int CZContourCns::GetTranslationFreedom(CZParamValue* value) {
    value->SetType(kZParamTypeNone);
    return m_curve ? kZFreedomFree : m_slide ? kZFreedomPlane : kZFreedomFixed;
}

// ---- The record

int CZContourCns::WriteData(CZOStream& stream) {
    const int status = CZTargetCns::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBools4(m_inside, m_useShape, m_ignoreOffset, m_slide);
    stream.WriteBoundedValue(8, unsigned(m_axis));
    // The offset, turn and size matter only while riding, so they are left out for a sliding
    // object. ReadData must stop at the same point.
    if (m_slide) return stream.GetStatus();
    m_offset.Write(stream);
    m_turn.Write(stream);
    return m_size.Write(stream);
}

int CZContourCns::ReadData(CZIStream& stream) {
    const int status = CZTargetCns::ReadData(stream);
    if (ZFailed(status)) return status;
    // Older records hold fewer flags, and those missing keep their present values. A new
    // constraint therefore stays sliding when read from a record before 3.0.48, and no offsets are
    // expected after it.
    if (stream.IsVersionBefore(3, 0, 25)) {
        int dropped = 0;
        stream.ReadLong(&dropped);
    } else if (stream.IsVersionBefore(3, 0, 38)) {
        stream.ReadBools2(&m_inside, &m_useShape);
    } else if (stream.IsVersionBefore(3, 0, 48)) {
        stream.ReadBools3(&m_inside, &m_useShape, &m_ignoreOffset);
    } else {
        stream.ReadBools4(&m_inside, &m_useShape, &m_ignoreOffset, &m_slide);
    }
    // The flag was read straight into the field, so the collider still has to be told.
    SetInside(m_inside);
    if (stream.IsVersionAtLeast(3, 0, 38)) {
        stream.ReadBoundedValue(8, &m_axis);
        SetAxis(m_axis);
    }
    if (m_slide) return stream.GetStatus();
    m_offset.Read(stream);
    m_turn.Read(stream);
    return m_size.Read(stream);
}

// ---- Parameters

const CZParamRow* CZContourCns::FindParam(int id) {
    using T = CZContourCns;
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.m_inside; }, &T::SetInside>(kZParamContourCnsInside),
        ZParam<[](const T& self) { return self.m_useShape; }, &T::SetUseShape>(kZParamContourCnsUseShape),
        ZParam<&T::m_ignoreOffset>(kZParamContourCnsIgnoreOffset),
        ZParam<[](const T& self) { return self.m_axis; }, &T::SetAxis>(kZParamContourCnsAxis),
        ZParam<[](const T& self) { return self.m_slide; }, &T::SetSlide>(kZParamContourCnsSlide),
    };
    return ZFindParam<kRows>(id);
}

// The parameters for sliding can't be changed while the object rides.
bool CZContourCns::IsParamSettable(int id) const {
    // This range test covers the inside, shape and offset flags, and depends on their ids staying
    // consecutive.
    const bool forSliding = id >= kZParamContourCnsInside && id <= kZParamContourCnsIgnoreOffset;
    return forSliding ? m_slide : CZTabledParams::IsParamSettable(id);
}

void CZContourCns::SetInside(bool on) {
    m_inside = on;
    m_collider.SetInsideMode(on);
}

void CZContourCns::SetUseShape(bool on) {
    if (on == m_useShape) return;
    m_useShape = on;
    // The shape flag changes both the number of inputs and what the object's pose input refers to.
    Relink();
}

void CZContourCns::SetAxis(int face) {
    // Out-of-range numbers end at the nearest face: -2 becomes 0, and 7 becomes 5.
    m_axis = std::clamp(face, 0, kLastFace);
}

void CZContourCns::SetSlide(bool on) {
    if (on == m_slide) return;
    m_slide = on;
    // m_slide must already be false here, since RecaptureOffsets refuses to capture while sliding.
    if (!on) Recapture();
    TellSlotsChanged();
}

// ---- The contour and the object in its plane

// Returns false when something can't be measured yet, such as the box of a mesh that is still loading.
bool CZContourCns::BuildContour(Frame* frame) {
    CZObject* target = GetTargetObject();
    if (!target || !m_target || !m_state || !m_mixer) return false;
    // An object that counts as a point needs no measuring, so null is passed for it.
    if (!CanMeasure(m_useShape ? m_state->GetFirstObject() : nullptr, target)) return false;
    CZVector3 normal = ZGetBoxFaceNormal(m_axis);
    m_contour.clear();
    if (m_curve) {
        CZGeometryAccess access(m_curve, kZGeomReadPositions);
        if (m_curve->GetOrderedVertexCount() == 0) return false;
        m_curve->GetPlaneNormal(&normal);
        // An open curve adds no points, and Solve then skips the collider.
        for (int i = 0; m_curve->IsClosed() && i < m_curve->GetOrderedVertexCount(); i++)
            m_contour.push_back(m_curve->GetOrderedVertex(i));
    } else {
        CZBox3D box;
        target->GetLocalBBox(kZBoxObstacles, &box);
        if (box.IsEmpty()) return false;
        m_contour.resize(4);
        box.GetFaceCorners(m_axis, m_contour.data());
        const CZVector3 size = ZMultiplyEach(box.GetSize(), m_target->GetScale());
        // These are the face's two edge lengths after scaling. For axis 4 they are the Z and X
        // sizes. Curves don't set them, so a change in a curve doesn't end riding.
        frame->size = {size[(m_axis + 1) % 3], size[(m_axis + 2) % 3]};
    }

    m_target->TransformNormal(normal, &frame->normal);
    frame->normal.Normalize();
    // Opposite faces get the same upward normal, so (0, 0, -1) becomes (0, 0, 1). The rotation to
    // +Z is then at most 90 degrees and never an ambiguous half turn.
    if (frame->normal.z < 0) frame->normal = -frame->normal;
    frame->rotation.SetRotationBetween(frame->normal, {0, 0, 1});

    const int count = int(m_contour.size());
    // The centroid is taken before the loop flattens the points, because it must stay in world
    // space and keep its height along the normal.
    ZPointsCentroid(count, m_contour.data(), &frame->centroid);
    m_target->TransformPointInPlace(&frame->centroid);
    for (CZVector3& point : m_contour) {
        m_target->TransformPointInPlace(&point);
        point = Flatten(*frame, point);
    }
    // Flipping the normal or mirroring the target can reverse the winding; the collider is given
    // counter-clockwise points in either case.
    if (!ZIsPolygonCounterClockwise(m_contour.data(), count, 0.00001f))
        ZReversePointOrder(m_contour.data(), count);
    return true;
}

CZVector3 CZContourCns::Flatten(const Frame& frame, const CZVector3& point) const {
    // Removing the part along the normal puts the point on the plane through the origin. With a
    // normal of (0, 0, 1), (2, 3, 5) becomes (2, 3, 0).
    return frame.rotation.Rotate(point - frame.normal * frame.normal.Dot(point));
}

// A side of the object's box that is parallel to the plane, or only its origin. Returns the number of points.
int CZContourCns::BuildFootprint(const Frame& frame, CZVector3 footprint[4], float* size) const {
    *size = 0;
    CZObject* object = m_state->GetFirstObject();
    CZBox3D box;
    if (m_useShape && object) object->GetLocalBBox(kZBoxObstacles, &box);
    if (box.IsEmpty()) {
        footprint[0] = Flatten(frame, m_state->GetPosition());
        return 1;
    }

    CZVector3 normal = frame.normal;
    // In the object's own space, the largest component of the normal selects the face that is
    // closest to parallel with the contour.
    m_state->InverseTransformNormalInPlace(&normal);
    box.GetFaceCorners(normal.GetDominantDirection(), footprint);
    // Only a group's corners need this correction. It is right only if m_inversePlacement matches
    // the last placement, which is why Slide, Ride and TakePlacement all refresh it.
    const CZMatrix4 drag = ZGetDrag(*m_state, m_inversePlacement);
    for (int i = 0; i < 4; i++) {
        if (object->IsCompositeObject()) footprint[i].TransformPoint(drag);
        m_state->TransformPointInPlace(&footprint[i]);
        footprint[i] = Flatten(frame, footprint[i]);
    }
    const CZVector3 extent = ZMultiplyEach(box.GetSize(), m_state->GetScale());
    // The longest scaled edge counts, without its sign: a box of 1 by 2 by 3 scaled by (1, 1, -2)
    // gives 6.
    for (int i = 0; i < 3; i++) *size = std::max(*size, std::fabs(extent[i]));
    return 4;
}

// ---- Sliding and riding

CZVector3 CZContourCns::Solve(const Frame& frame) {
    CZVector3 position = m_state->GetPosition(), push;
    if (!m_contour.empty()) {
        CZVector3 footprint[4];
        float size = 0;
        const int count = BuildFootprint(frame, footprint, &size);
        m_collider.ComputePushOut(footprint, count, size, m_contour.data(), int(m_contour.size()), &push);
        // The push was found in the flattened plane and has to be turned back into world space.
        frame.rotation.InverseRotateInPlace(&push);
    }
    // This moves the object onto the contour's plane: with an upward normal and a centroid at
    // height 1, a position at 1.2 drops to 1.
    if (!m_ignoreOffset) position -= frame.normal * frame.normal.Dot(position - frame.centroid);
    return position + push;
}

void CZContourCns::Slide(const Frame& frame) {
    CZVector3 position = Solve(frame);
    if (!m_slide && m_ignoreOffset && !m_target->GetScale().Equals(m_targetScale)) {
        // It has been riding: what stands on a table that is scaled rises with it.
        const CZVector3 riding = frame.centroid + m_target->GetRotation().Rotate(m_offset);
        // Only the height along the normal is taken from the riding place. If the centroid rises
        // from 1 to 1.5 and the offset is 0.2 up, an object at 1.2 moves to 1.7.
        position += frame.normal * frame.normal.Dot(riding - position);
    }
    m_inversePlacement.SetInverseTransform(position, m_state->GetRotation(), m_state->GetScale());
    m_mixer->AddPosition(position, GetWeight());

    // The target's size has changed since the object began to ride, so it rides from here on.
    if (!m_slide) CaptureOffsets(frame, position);
}

void CZContourCns::Ride(const Frame& frame) {
    // The offset is rotated but not scaled, so the object keeps its distance from the centroid.
    const CZVector3 position = frame.centroid + m_target->GetRotation().Rotate(m_offset);
    const CZOrientation orientation = m_target->GetRotation() * m_turn;
    m_inversePlacement.SetInverseTransform(position, orientation, m_state->GetScale());
    m_mixer->AddPosition(position, GetWeight());
    m_mixer->AddOrientation(orientation, GetWeight());
}

int CZContourCns::Update() {
    Frame frame;
    if (!BuildContour(&frame)) {
        // The object may be moved by others meanwhile, so its actual pose becomes the reference
        // for later group corrections.
        TakePlacement();
        return kZNothingToDo;
    }
    // The lower limit keeps rounding errors from passing for a change of size when the framework's
    // tolerance is zero.
    const float tolerance = std::max(GetFramework()->GetLengthTolerance(), 1e-6f);
    if (m_slide || !frame.size.NearlyEquals(m_size, tolerance))
        Slide(frame);
    else
        Ride(frame);
    // This comes after Slide, which compares the present scale with that of the previous update.
    m_targetScale = m_target->GetScale();
    return kZDone;
}

void CZContourCns::CaptureOffsets(const Frame& frame, const CZVector3& position) {
    // These are the inverses of the formulas in Ride, so riding with an unmoved target reproduces
    // the captured place. Storing the size lets the next update ride.
    m_offset = m_target->GetRotation().InverseRotate(position - frame.centroid);
    m_turn.SetProduct(m_target->GetRotation().GetInverse(), m_state->GetOrientation());
    m_size = frame.size;
}

bool CZContourCns::RecaptureOffsets(int flags, int paramId) {
    Frame frame;
    // Only a change of the position or orientation that the mixer handles leads to a new capture,
    // and only while riding.
    if (m_slide || !m_mixer ||
        !(m_mixer->MatchParamId(paramId, kZMixPosition) ||
          m_mixer->MatchParamId(paramId, kZMixOrientation)) ||
        !BuildContour(&frame))
        return false;
    CaptureOffsets(frame, m_state->GetPosition());
    return true;
}

void CZContourCns::Recapture() {
    RecaptureOffsets(kZRecaptureOffsets, kZWholeEntity);
}

bool CZContourCns::IsHolding() {
    Frame frame;
    // An object that keeps its distance from the plane, or can't be measured yet, counts as held.
    if (m_ignoreOffset || !BuildContour(&frame)) return true;
    const float distance = IsActive() ? GetSecondHoldDistance() : GetFirstHoldDistance();
    // The distance covers both the gap to the plane and the push at the border. With a limit of
    // 0.1, a move of 0.08 still holds, as 0.0064 is below 0.01.
    return (Solve(frame) - m_state->GetPosition()).LengthSquared() < distance * distance;
}

void CZContourCns::BeginManipulation(bool* remove) {
    *remove = false;
    // The constraint survives the drag. EndManipulation switches sliding off again, which captures
    // the place where the object was dropped.
    SetSlide(true);
}
