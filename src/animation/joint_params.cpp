// The parameters of joints.
#include "animation/joint_cns.h"
#include "core/param_value.h"
#include "entity/universe_mgr.h"
#include "scene/full_ks.h"

using enum EZJointParam;

// Looks the number up in the table that the concrete joint supplies. An id that isn't listed gives
// kNone, which the accessors below take as the sign to pass the call on to CZPairCns.
EZJointParam CZJointCns::FindParam(int id) const {
    for (const CZJointParamId& entry : GetJointParams())
        if (entry.id == id) return entry.param;
    return kNone;
}

// The switch names every enumerator and has no default, so a compiler that checks switches can
// point out a newly added parameter that has no type yet.
int CZJointCns::GetParamType(int id) const {
    switch (FindParam(id)) {
        case kNone:
            return CZPairCns::GetParamType(id);
        case kParentPosition:
        case kParentAxisX:
        case kParentAxisY:
        case kChildPosition:
        case kChildAxisX:
        case kChildAxisY:
        case kAnchorPosition:
        case kAxis:
            return kZParamTypeVct3;
        case kParentOrientation:
        case kChildOrientation:
        case kAnchorOrientation:
        case kRotation:
            return kZParamTypeOri;
        case kFree:
        case kLimited:
            return kZParamTypeBool;
        case kAxisCode:
            return kZParamTypeLong;
        case kRange:
            return kZParamTypeVct2;
        case kValue:
        case kMin:
        case kMax:
        case kConeAngle:
            return kZParamTypeFloat;
    }
    return kZParamTypeNone;
}

bool CZJointCns::IsParamSettable(int id) const {
    // Without a framework, or with one that forbids joint editing, the inherited parameters are
    // locked as well, because this test comes before the call to CZPairCns.
    if (!GetFramework() || !GetFramework()->AllowsJointEditing()) return false;
    return FindParam(id) != kNone || CZPairCns::IsParamSettable(id);
}

// The child's anchor is derived from the parent's.
bool CZJointCns::IsParamShown(int id) const {
    const EZJointParam param = FindParam(id);
    // Compares by enumerator order: the four child entries must stay adjacent in EZJointParam,
    // from kChildPosition to kChildAxisY.
    return param < kChildPosition || param > kChildAxisY;
}

int CZJointCns::GetParamUnit(int id) const {
    switch (FindParam(id)) {
        case kParentPosition:
        case kChildPosition:
        case kAnchorPosition:
            return kZParamUnitLength;
        case kParentOrientation:
        case kChildOrientation:
        case kAnchorOrientation:
        case kRotation:
            return kZParamUnitAngle;
        // kValue, kMin and kMax end up here, since they are an angle in one kind of joint and a
        // distance in another.
        default:
            return kZParamUnitNone;
    }
}

// ---- Switches and numbers

bool CZJointCns::GetParamBool(int id) {
    const EZJointParam param = FindParam(id);
    if (param == kFree) return m_free;
    return param == kLimited ? m_limited : CZPairCns::GetParamBool(id);
}

// Both switches go through their setters rather than the fields. SetLimited is virtual, so a joint
// class can react to the change.
void CZJointCns::SetParamBool(int id, bool value) {
    const EZJointParam param = FindParam(id);
    if (param == kFree)
        SetFree(value);
    else if (param == kLimited)
        SetLimited(value);
    else
        CZPairCns::SetParamBool(id, value);
}

int CZJointCns::GetParamLong(int id, int qualifier) {
    return FindParam(id) == kAxisCode ? GetAxisCode() : CZPairCns::GetParamLong(id, qualifier);
}

void CZJointCns::SetParamLong(int id, int qualifier, int value) {
    if (FindParam(id) == kAxisCode)
        SetAxisCode(value);
    else
        CZPairCns::SetParamLong(id, qualifier, value);
}

// Every parameter other than kMin gives m_max. A joint that keeps a number elsewhere, such as
// kValue, has to override this and answer for it first.
float CZJointCns::GetNumber(EZJointParam param) const {
    return param == kMin ? m_min : m_max;
}

float CZJointCns::GetParamFloat(int id, int qualifier) {
    // Both tests are needed. An inherited parameter can be a float too, and GetNumber would answer
    // its kNone with m_max.
    if (GetParamType(id) != kZParamTypeFloat || FindParam(id) == kNone)
        return CZPairCns::GetParamFloat(id, qualifier);
    return GetNumber(FindParam(id));
}

void CZJointCns::SetParamFloat(int id, int qualifier, float value) {
    if (GetParamType(id) != kZParamTypeFloat || FindParam(id) == kNone)
        CZPairCns::SetParamFloat(id, qualifier, value);
    else
        SetNumber(FindParam(id), value);
}

void CZJointCns::GetParamVct2(int id, int qualifier, CZVector2* value) {
    if (FindParam(id) == kRange)
        *value = {m_min, m_max};
    else
        CZPairCns::GetParamVct2(id, qualifier, value);
}

void CZJointCns::SetParamVct2(int id, int qualifier, const CZVector2& value) {
    if (FindParam(id) != kRange) return CZPairCns::SetParamVct2(id, qualifier, value);
    // The range is stored one limit at a time, the lower one first, so the joint class treats it
    // like two single edits.
    SetNumber(kMin, value.x);
    SetNumber(kMax, value.y);
}

// ---- Anchors

namespace {

bool IsAxis(EZJointParam param) {
    return param == kParentAxisX || param == kParentAxisY || param == kChildAxisX || param == kChildAxisY;
}

// Only meaningful for parameters that pass IsAxis, as everything that isn't a Y axis gives 0.
int AxisIndex(EZJointParam param) {
    return param == kParentAxisY || param == kChildAxisY ? 1 : 0;
}

// Like IsParamShown, this depends on the order of the enumerators.
bool IsOfChild(EZJointParam param) {
    return param >= kChildPosition && param <= kChildAxisY;
}

}  // namespace

// Returns false when the parameter isn't a point or direction.
bool CZJointCns::GetVector(EZJointParam param, int qualifier, CZVector3* value) const {
    const CZPosOri& anchor = IsOfChild(param) ? m_childAnchor : m_parentAnchor;
    // The object stays null unless world coordinates are asked for, and a null object leaves the
    // stored anchor values in their own frame. The child's anchor belongs to m_state, the parent's
    // to m_target.
    const CZFullKS* state = qualifier != kZWorldCoordinates ? nullptr : IsOfChild(param) ? m_state : m_target;
    if (param == kParentPosition || param == kChildPosition) {
        *value = ZPointToWorld(state, anchor.position);
    } else if (IsAxis(param)) {
        *value = anchor.orientation.GetAxis(AxisIndex(param));
        // An axis is a direction, so it is transformed as a vector and not as a point like the
        // positions above.
        if (state) state->TransformVectorInPlace(value);
    } else if (param == kAnchorPosition) {
        *value = GetAnchorPosition();
    } else if (param == kAxis) {
        *value = GetAxis();
    } else {
        // This includes kNone, so an unknown id reaches the base class through the callers.
        return false;
    }
    return true;
}

// The parent's and child's own parameters are written straight into one anchor and leave the other
// alone. kAnchorPosition and kAxis go through setters instead, and those ignore the qualifier
// because they work in the world.
bool CZJointCns::SetVector(EZJointParam param, int qualifier, const CZVector3& value) {
    CZPosOri& anchor = IsOfChild(param) ? m_childAnchor : m_parentAnchor;
    const CZFullKS* state = qualifier != kZWorldCoordinates ? nullptr : IsOfChild(param) ? m_state : m_target;
    if (param == kParentPosition || param == kChildPosition) {
        anchor.position = ZPointToLocal(state, value);
    } else if (IsAxis(param)) {
        CZVector3 direction = value;
        // The inverse of the step in GetVector, done on a copy because the argument is const.
        if (state) state->InverseTransformVectorInPlace(&direction);
        anchor.orientation.PointAxisAt(AxisIndex(param), direction);
    } else if (param == kAnchorPosition) {
        // Also adapts the child's anchor, so the child stays where it is. Writing kParentPosition
        // doesn't do that.
        SetAnchorPosition(value);
    } else if (param == kAxis) {
        SetAxis(value);
    } else {
        return false;
    }
    return true;
}

void CZJointCns::GetParamVct3(int id, int qualifier, CZVector3* value) {
    if (!GetVector(FindParam(id), qualifier, value)) CZPairCns::GetParamVct3(id, qualifier, value);
}

void CZJointCns::SetParamVct3(int id, int qualifier, const CZVector3& value) {
    if (!SetVector(FindParam(id), qualifier, value)) CZPairCns::SetParamVct3(id, qualifier, value);
}

// Only the two objects' own orientations depend on the qualifier; kAnchorOrientation is in the
// world in either case. kRotation isn't answered here and goes on to CZPairCns.
void CZJointCns::GetParamOri(int id, int qualifier, CZOrientation* value) {
    const EZJointParam param = FindParam(id);
    const bool world = qualifier == kZWorldCoordinates;
    if (param == kParentOrientation)
        *value = ZTurnToWorld(world ? m_target : nullptr, m_parentAnchor.orientation);
    else if (param == kChildOrientation)
        *value = ZTurnToWorld(world ? m_state : nullptr, m_childAnchor.orientation);
    else if (param == kAnchorOrientation)
        *value = GetAnchorOrientation();
    else
        CZPairCns::GetParamOri(id, qualifier, value);
}

// As with positions, kParentOrientation changes one anchor alone, while kAnchorOrientation goes
// through the setter that also adapts the child's anchor.
void CZJointCns::SetParamOri(int id, int qualifier, const CZOrientation& value) {
    const EZJointParam param = FindParam(id);
    const bool world = qualifier == kZWorldCoordinates;
    if (param == kParentOrientation)
        m_parentAnchor.orientation = ZTurnToLocal(world ? m_target : nullptr, value);
    else if (param == kChildOrientation)
        m_childAnchor.orientation = ZTurnToLocal(world ? m_state : nullptr, value);
    else if (param == kAnchorOrientation)
        SetAnchorOrientation(value);
    else
        CZPairCns::SetParamOri(id, qualifier, value);
}

// ---- Pivots of orientations

EZJointParam CZJointCns::FindPivot(int id) const {
    // Pairs each orientation with the position it turns about. A ball joint's rotation turns about
    // the parent's anchor.
    switch (FindParam(id)) {
        case kParentOrientation:
        case kRotation:
            return kParentPosition;
        case kChildOrientation:
            return kChildPosition;
        case kAnchorOrientation:
            return kAnchorPosition;
        default:
            // GetVector and SetVector reject kNone, so parameters without a pivot here are left to
            // CZPairCns.
            return kNone;
    }
}

void CZJointCns::GetParamPivot(int id, int qualifier, CZVector3* pivot) {
    if (!GetVector(FindPivot(id), qualifier, pivot)) CZPairCns::GetParamPivot(id, qualifier, pivot);
}

// Moving a pivot moves the anchor itself, with the same effects as setting the matching position
// parameter. For kAnchorOrientation, the child's anchor is therefore adapted too.
void CZJointCns::SetParamPivot(int id, int qualifier, const CZVector3& pivot) {
    if (!SetVector(FindPivot(id), qualifier, pivot)) CZPairCns::SetParamPivot(id, qualifier, pivot);
}
