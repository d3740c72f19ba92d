/*
 * Holds a pose as position, orientation and scale, with a matrix and its inverse that are cached
 * and marked stale when the pose changes. Setters compare first and then go through MarkChanged or
 * MarkScaleChanged, which also raise the counts by which others notice a change. Products work the
 * other way round: they compute the matrix first, and TakePoseFromMatrix splits it back into the
 * three parts. The same pose is offered as parameters, subject to the owning object's permission,
 * and is written to and read from streams. Code that writes the members directly must limit the
 * scale and mark the change itself.
 */
#include "scene/full_ks.h"

#include <algorithm>
#include <cmath>

#include "core/persist_context.h"
#include "core/status.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/object.h"

namespace {

// The parts of a pose. Parameters that share a part overlap.
enum EZPosePart : unsigned {
    kPositionX = 1 << 0,
    kPositionY = 1 << 1,
    kPositionZ = 1 << 2,
    kPosition = kPositionX | kPositionY | kPositionZ,
    kOrientation = 1 << 3,
    kScaleX = 1 << 4,
    kScaleY = 1 << 5,
    kScaleZ = 1 << 6,
    kScale = kScaleX | kScaleY | kScaleZ,
};

// Gives the bits that a parameter touches, or 0 for ids that aren't listed, which then match
// nothing by their parts.
unsigned GetPoseParts(int id) {
    switch (id) {
        case kZParamKSPosition:
            return kPosition;
        case kZParamKSPositionX:
            return kPositionX;
        case kZParamKSPositionY:
            return kPositionY;
        case kZParamKSPositionZ:
            return kPositionZ;
        case kZParamKSOrientation:
            return kOrientation;
        case kZParamKSScale:
            return kScale;
        case kZParamKSScaleX:
            return kScaleX;
        case kZParamKSScaleY:
            return kScaleY;
        case kZParamKSScaleZ:
            return kScaleZ;
        case kZParamKSPositionOrientation:
            return kPosition | kOrientation;
        case kZParamKSPositionScale:
            return kPosition | kScale;
        case kZParamKSOrientationScale:
            return kOrientation | kScale;
        default:
            return 0;
    }
}

}  // namespace

// Raises tiny factors to the minimum size but keeps their sign, so the matrix stays invertible and
// others can divide by the scale. Zero and NaN become the positive minimum.
CZVector3 ZLimitKSScale(const CZVector3& scale) {
    const auto limit = [](float part) {
        if (std::abs(part) >= kZMinKSScale) return part;
        return part < 0 ? -kZMinKSScale : kZMinKSScale;
    };
    return {limit(scale.x), limit(scale.y), limit(scale.z)};
}

CZFullKS::CZFullKS() {
    SetIdentity();
}

CZFullKS::~CZFullKS() = default;

void CZFullKS::CopyEntityDataFrom(CZEntity* source) {
    CZProperty::CopyEntityDataFrom(source);
    CopyPose(*static_cast<CZFullKS*>(source));
}

void CZFullKS::CopyFrom(CZEntity* source) {
    // Must come before the custom parameters are cleared, or copying a state onto itself would
    // lose them.
    if (source == this) return;
    ClearCustomParams();
    CopyBaseDataFrom(source);
    CopyPose(*static_cast<CZFullKS*>(source));
}

// ---- Parameters

bool CZFullKS::MatchParamId(int a, int b) const {
    // PositionX and PositionOrientation share the X bit and match; PositionX and PositionY share
    // none, so the base class decides.
    return (GetPoseParts(a) & GetPoseParts(b)) != 0 || CZProperty::MatchParamId(a, b);
}

const CZParamRow* CZFullKS::FindParam(int id) {
    using T = CZFullKS;
    // The setters are the public ones, so a change through a parameter is limited, compared and
    // counted like any other.
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.m_position; }, &T::SetPosition>(kZParamKSPosition)
            .Unit(kZParamUnitLength),
        ZParam<[](const T& self) { return self.m_position.x; }, &T::SetPositionX>(kZParamKSPositionX)
            .Unit(kZParamUnitLength),
        ZParam<[](const T& self) { return self.m_position.y; }, &T::SetPositionY>(kZParamKSPositionY)
            .Unit(kZParamUnitLength),
        ZParam<[](const T& self) { return self.m_position.z; }, &T::SetPositionZ>(kZParamKSPositionZ)
            .Unit(kZParamUnitLength),
        ZParam<&T::GetOrientation, &T::SetOrientation>(kZParamKSOrientation).Unit(kZParamUnitAngle),
        ZParam<[](const T& self) { return self.m_scale; }, &T::SetScale>(kZParamKSScale)
            .Unit(kZParamUnitScale),
        ZParam<&T::GetScaleX, &T::SetScaleX>(kZParamKSScaleX).Unit(kZParamUnitScale),
        ZParam<&T::GetScaleY, &T::SetScaleY>(kZParamKSScaleY).Unit(kZParamUnitScale),
        ZParam<&T::GetScaleZ, &T::SetScaleZ>(kZParamKSScaleZ).Unit(kZParamUnitScale),
        ZParamWithoutValue(kZParamKSOrientation2, kZParamTypeOri).Unit(kZParamUnitAngle),
    };
    return ZFindParam<kRows>(id);
}

// Asks the state's object whether it may be moved, turned or scaled. Returns false unless the state has
// exactly one owner, and that is an object.
bool CZFullKS::AskOwner(int id, bool* allowed) const {
    const auto* object = GetOwnerCount() == 1 ? ZCastTo<CZObject>(GetOwner(0)) : nullptr;
    if (!object) return false;
    if (id == kZParamKSOrientation || id == kZParamKSOrientation2)
        *allowed = object->CanRotate();
    else
        *allowed = id >= kZParamKSScale ? object->CanScale() : object->CanMove();
    return true;
}

bool CZFullKS::IsParamSettable(int id) const {
    if (!FindParam(id)) return CZTabledParams::IsParamSettable(id);
    // Without a single owning object there is nobody to forbid the change, so setting is allowed.
    // Animating starts from false instead and needs an object that agrees.
    bool allowed = true;
    return !AskOwner(id, &allowed) || allowed;
}

bool CZFullKS::IsParamAnimatable(int id) const {
    if (!FindParam(id)) return CZTabledParams::IsParamAnimatable(id);
    bool allowed = false;
    return AskOwner(id, &allowed) && allowed;
}

void CZFullKS::GetParamPivot(int id, int qualifier, CZVector3* pivot) {
    // The pivot of a turn is the position itself; for other ids the output stays untouched.
    if (id == kZParamKSOrientation) *pivot = m_position;
}

void CZFullKS::SetParamPivot(int id, int qualifier, const CZVector3& pivot) {
    if (id == kZParamKSOrientation) SetPosition(pivot);
}

// ---- The record in a stream

int CZFullKS::WriteData(CZOStream& stream) {
    const CZVector3Pair noMotion;
    // One flag covers both motion pairs. Linear motion decides it, and a missing angular pair is
    // then written as a default one, so the reader can expect either both or none.
    const bool moves = m_linearMotion != nullptr;
    const int status = CZProperty::WriteData(stream);
    if (ZFailed(status)) return status;
    m_position.Write(stream);
    stream.WriteBool(moves);
    if (moves) m_linearMotion->Write(stream);
    m_orientation.Write(stream);
    m_scale.Write(stream);
    if (moves) (m_angularMotion ? *m_angularMotion : noMotion).Write(stream);
    return stream.GetStatus();
}

int CZFullKS::ReadData(CZIStream& stream) {
    bool moves = false;
    const int status = CZProperty::ReadData(stream);
    if (ZFailed(status)) return status;
    m_position.Read(stream);
    stream.ReadBool(&moves);
    // The order has to mirror WriteData: linear motion comes before the orientation, angular
    // motion after the scale.
    if (moves) {
        CreateLinearMotion();
        CreateAngularMotion();
        m_linearMotion->Read(stream);
    }
    m_orientation.Read(stream);
    m_scale.Read(stream);
    if (moves) m_angularMotion->Read(stream);

    // A partly read state is still usable.
    m_scale = ZLimitKSScale(m_scale);
    // The members were read directly, past the setters, so the matrices are stale and the counts
    // must rise, even after a failed read.
    MarkScaleChanged();
    return stream.GetStatus();
}

CZObject* CZFullKS::GetFirstObject() const {
    return ZAsObject(GetFirstOwner());
}

// ---- The pose

const CZOrientation& CZFullKS::GetOrientation() const {
    // The angles are brought up to date only when someone asks for the orientation; GetQuaternion
    // doesn't need them.
    m_orientation.UpdateAngles();
    return m_orientation;
}

const CZQuat& CZFullKS::GetQuaternion() const {
    return m_orientation.GetQuat();
}

void CZFullKS::SetIdentity() {
    m_position = {0, 0, 0};
    m_orientation.SetIdentity();
    m_scale = {1, 1, 1};
    m_matrix.SetIdentity();
    m_inverse.SetIdentity();
    // Both matrices were just set to match the pose, so they are valid. The change counts stay as
    // they are.
    m_matrixStale = m_inverseStale = false;
}

void CZFullKS::MarkChanged() {
    // Numbers are drawn from the highest one given out, not from the current count, which
    // RestoreChangeCounts may have set back.
    m_changeCount = ++m_lastChangeCount;
    m_matrixStale = m_inverseStale = true;
}

void CZFullKS::MarkScaleChanged() {
    m_scaleChangeCount = ++m_lastScaleChangeCount;
    MarkChanged();
}

void CZFullKS::RestoreChangeCounts(int changeCount, int scaleChangeCount) {
    // Putting back an older count must not let its successors be used again. After 7 has been
    // given out and 5 is restored, the next change gets 8, not 6.
    m_lastChangeCount = std::max(m_lastChangeCount, changeCount);
    m_lastScaleChangeCount = std::max(m_lastScaleChangeCount, scaleChangeCount);
    m_changeCount = changeCount;
    m_scaleChangeCount = scaleChangeCount;
}

void CZFullKS::SetPosition(const CZVector3& position) {
    // Setting an equal value keeps the matrices and the count, so nobody reacts to a change that
    // isn't one.
    if (m_position.Equals(position)) return;
    m_position = position;
    MarkChanged();
}

void CZFullKS::SetPositionX(float x) {
    SetPosition({x, m_position.y, m_position.z});
}

void CZFullKS::SetPositionY(float y) {
    SetPosition({m_position.x, y, m_position.z});
}

void CZFullKS::SetPositionZ(float z) {
    SetPosition({m_position.x, m_position.y, z});
}

void CZFullKS::SetOrientation(const CZOrientation& orientation) {
    if (m_orientation.Equals(orientation)) return;
    m_orientation.Set(orientation);
    MarkChanged();
}

void CZFullKS::SetScale(const CZVector3& scale) {
    // Limiting comes before comparing, so setting a zero scale a second time counts as no change.
    const CZVector3 limited = ZLimitKSScale(scale);
    if (m_scale.Equals(limited)) return;
    m_scale = limited;
    MarkScaleChanged();
}

void CZFullKS::SetScaleX(float x) {
    SetScale({x, m_scale.y, m_scale.z});
}

void CZFullKS::SetScaleY(float y) {
    SetScale({m_scale.x, y, m_scale.z});
}

void CZFullKS::SetScaleZ(float z) {
    SetScale({m_scale.x, m_scale.y, z});
}

void CZFullKS::ScaleBy(const CZVector3& factors) {
    SetScale(ZMultiplyEach(m_scale, factors));
}

void CZFullKS::CopyPose(const CZFullKS& source) {
    m_position = source.m_position;
    m_orientation.Set(source.GetOrientation());
    m_scale = source.m_scale;
    // Has to precede the copying of the flags below, because it marks both matrices stale. A copy
    // counts as a change even when the poses are equal. Motion is not copied.
    MarkScaleChanged();

    // Copy the matrices that the source has already computed.
    m_matrixStale = source.m_matrixStale;
    if (!m_matrixStale) m_matrix = source.m_matrix;
    m_inverseStale = source.m_inverseStale;
    if (!m_inverseStale) m_inverse = source.m_inverse;
}

// ---- Motion

CZVector3Pair* CZFullKS::CreateLinearMotion() {
    // Any earlier pair is destroyed, so pointers from a previous call become invalid. The state
    // keeps ownership of the pair it returns.
    m_linearMotion = std::make_unique<CZVector3Pair>();
    return m_linearMotion.get();
}

CZVector3Pair* CZFullKS::CreateAngularMotion() {
    m_angularMotion = std::make_unique<CZVector3Pair>();
    return m_angularMotion.get();
}

void CZFullKS::DeleteMotion() {
    DeleteLinearMotion();
    DeleteAngularMotion();
}

CZVector3 CZFullKS::GetLinearVelocity() const {
    // The first vector of a pair is the velocity; a state without motion has velocity zero.
    return m_linearMotion ? m_linearMotion->first : CZVector3();
}

CZVector3 CZFullKS::GetAngularVelocity() const {
    return m_angularMotion ? m_angularMotion->first : CZVector3();
}

CZVector3 CZFullKS::GetPointVelocity(const CZVector3& parentPoint) const {
    CZVector3 turning;
    // Adds the cross product of angular velocity and the arm from the origin. A spin of (0, 0, 2)
    // moves a point at (3, 0, 0) from the origin by (0, 6, 0).
    turning.SetCross(GetAngularVelocity(), parentPoint - m_position);
    return GetLinearVelocity() + turning;
}

// ---- Products of poses

// Extracts position, orientation and scale from the matrix just computed. If none of them changes, the matrix
// stays valid.
void CZFullKS::TakePoseFromMatrix(const CZVector3& signHint) {
    // Cleared first, so that only a setter that finds a real difference makes the matrix stale
    // again. It is then rebuilt from the parts, which drops any shear that they can't express.
    m_matrixStale = false;
    CZVector3 position, scale;
    CZOrientation orientation;
    // A matrix alone doesn't settle the signs of the scale, since mirroring two axes equals half a
    // turn about the third. The hint says which signs to prefer.
    m_matrix.Decompose(&position, &orientation, &scale, &signHint);
    SetPosition(position);
    SetOrientation(orientation);
    SetScale(scale);
}

bool CZFullKS::IsIdentity() const {
    return m_position.IsZero() && m_scale.Equals({1, 1, 1}) && m_orientation.IsIdentity();
}

void CZFullKS::SetProduct(const CZFullKS& a, const CZFullKS& b) {
    // Mirrors cancel: if both scales are negative in x, the product is expected to be positive
    // there.
    const CZVector3 signs = ZMultiplyEach(a.m_scale, b.m_scale);
    m_matrix.SetProduct(b.GetMatrix(), a.GetMatrix());
    TakePoseFromMatrix(signs);
}

void CZFullKS::SetRelative(const CZFullKS& a, const CZFullKS& b) {
    // Multiplying serves for the inverse too, because a quotient has the same sign as the product.
    // The matrix part undoes SetProduct with the same b.
    const CZVector3 signs = ZMultiplyEach(a.m_scale, b.m_scale);
    m_matrix.SetProduct(b.GetInverseMatrix(), a.GetMatrix());
    TakePoseFromMatrix(signs);
}

void CZFullKS::MultiplyBy(const CZFullKS& b) {
    // Skipping an identity avoids the rounding of a needless decomposition and leaves the change
    // count alone.
    if (!b.IsIdentity()) SetProduct(*this, b);
}

void CZFullKS::MultiplyByInverse(const CZFullKS& b) {
    if (!b.IsIdentity()) SetRelative(*this, b);
}

void CZFullKS::PreMultiplyBy(const CZFullKS& b) {
    if (!b.IsIdentity()) SetProduct(b, *this);
}

void CZFullKS::SetProductWithInverse(const CZFullKS& b) {
    // The operands are swapped on purpose: the inverse is that of this state, and the result is b
    // relative to it.
    SetRelative(b, *this);
}

void CZFullKS::PreMultiplyByMatrix(const CZMatrix4& m, const CZVector3* signHint) {
    // Without a hint the matrix is taken not to mirror, and the state keeps its own signs.
    const CZVector3 signs = signHint ? ZMultiplyEach(m_scale, *signHint) : m_scale;
    m_matrix.SetProduct(GetMatrix(), m);
    TakePoseFromMatrix(signs);
}

void CZFullKS::SetProductWithMatrix(const CZFullKS& b, const CZMatrix4& m, const CZVector3* signHint) {
    const CZVector3 signs = signHint ? ZMultiplyEach(b.m_scale, *signHint) : b.m_scale;
    m_matrix.SetProduct(m, b.GetMatrix());
    TakePoseFromMatrix(signs);
}

void CZFullKS::SetFromMatrix(const CZMatrix4& m) {
    m_matrix = m;
    // Nothing is known about the signs here, so positive scales are preferred.
    TakePoseFromMatrix({1, 1, 1});
}

// ---- Turning and scaling about points

void CZFullKS::RotateAbout(const CZOrientation& rotation, const CZVector3& pivot) {
    if (rotation.IsIdentity()) return;
    m_orientation.PreMultiplyBy(rotation);
    // The turn counts even if the position stays, which is the case when the pivot is the
    // position. Otherwise the second call below raises the count again.
    MarkChanged();
    if (m_position.Equals(pivot)) return;
    m_position = rotation.RotateAbout(m_position, pivot);
    MarkChanged();
}

void CZFullKS::RotateAboutPointOf(const CZOrientation& rotation, const CZVector3& point,
                                  const CZFullKS& other) {
    CZVector3 pivot;
    // The point is local to the other state, so the result is a usable pivot only if both states
    // share a parent space.
    other.TransformPoint(point, &pivot);
    RotateAbout(rotation, pivot);
}

void CZFullKS::RotateAboutLocalPoint(const CZOrientation& rotation, const CZVector3& localPoint) {
    // Keep the point in place, and turn the origin about it.
    CZVector3 pivot, back;
    TransformPoint(localPoint, &pivot);
    // Needs the orientation from before the turn, so the members change only afterwards. In an
    // identity pose, a quarter turn about Z around (1, 0, 0) gives back = (0, -1, 0) and moves the
    // origin to (1, -1, 0).
    ZTransformVectorByKS(*this, rotation.RotateVector(-localPoint), &back);
    m_position = pivot + back;
    m_orientation.MultiplyBy(rotation);
    MarkChanged();
}

void CZFullKS::ScaleByDrag(const CZVector3& grabbed, const CZVector3& dragged, const CZVector3& fixedPoint) {
    constexpr float kMinLever = 0.1f;
    constexpr float kSamePlace = 1e-4f;

    // The distance dragged along each local axis, relative to the distance from the fixed point.
    const CZVector3 drag = m_orientation.InverseRotate(dragged - grabbed);
    const CZVector3 lever = m_orientation.InverseRotate(grabbed - fixedPoint);
    CZVector3 ratio;
    for (int i = 0; i < 3; i++) {
        float length = lever[i];
        // A grab point close to the fixed point would make the ratio explode, so the lever is at
        // least 0.1 long, with its sign kept. The negated test also catches NaN.
        if (!(std::abs(length) >= kMinLever)) length = length < 0 ? -kMinLever : kMinLever;
        // Dragging by 1 at a lever of 2 gives 0.5, which turns a scale of 1 into 1.5.
        ratio[i] = drag[i] / length;
    }

    if (!m_position.NearlyEquals(fixedPoint, kSamePlace)) {
        const CZVector3 arm = m_orientation.InverseRotate(m_position - fixedPoint);
        // The origin moves away from the fixed point by the same ratio, so that point stays put:
        // with 0.5, an origin 4 away ends up 6 away.
        m_position += m_orientation.Rotate(ZMultiplyEach(arm, ratio));
    }
    // A ratio of -1 would give scale zero, which the limit prevents; below -1 the axis is
    // mirrored.
    m_scale = ZLimitKSScale(m_scale + ZMultiplyEach(m_scale, ratio));
    MarkScaleChanged();
}

// ---- Drawing

void CZFullKS::PushTransform(IZGraphPort3D* port) const {
    // Every call needs a matching PopTransform on the same port.
    port->PushMatrix();
    port->MultMatrix(GetMatrix());
}

void CZFullKS::PopTransform(IZGraphPort3D* port) const {
    port->PopMatrix();
}

void CZFullKS::DrawAxes(IZGraphPort3D* port) const {
    const CZEntity* owner = GetFirstOwner();
    // Selecting either the state or its first owner is enough to get paler axes with arrow heads.
    const bool selected = IsParamSelected(kZWholeEntity) || (owner && owner->IsParamSelected(kZWholeEntity));
    ZDrawAxisTripod(port, 1, selected ? 0.5f : 0, selected);
}

// ---- Snapshots

void CZKSSnapshot::Capture(const CZFullKS& state) {
    position = state.GetPosition();
    quaternion = state.GetQuaternion();
    scale = state.GetScale();
    changeCount = state.GetChangeCount();
    scaleChangeCount = state.GetScaleChangeCount();
}

bool CZKSSnapshot::IsNegligibleChange(const CZFullKS& state) const {
    constexpr float kTolerance = 1e-6f;
    constexpr float kQuatTolerance = 1e-4f;
    // Far from the origin, the last digits of a position are noise.
    const bool isPlaceKept = position.NearlyEquals(state.GetPosition(), kTolerance) ||
                             position.NearlyEqualsRelative(state.GetPosition(), kTolerance);
    // True only when the count has moved on while the values stayed nearly the same; a state that
    // wasn't touched since Capture gives false. The scale's own count plays no part.
    return state.GetChangeCount() != changeCount && isPlaceKept &&
           ZQuatNearlyEquals(quaternion, state.GetQuaternion(), kQuatTolerance) &&
           scale.NearlyEquals(state.GetScale(), kTolerance);
}
