// Joints: constraints that tie a child object to a parent by a pair of anchors, one in each object's frame.
//
// In terms of constraints, the child is the constrained object, and the parent its target.
//
// A free joint follows the processors that move its child: it measures its value (an angle, a rotation or a
// distance) from the present poses before it places the child. Otherwise the value determines the child's
// pose. In both cases, a value that has just been set is used once.
//
// Both objects are placed in the same outer frame, which is called "world" here.
#pragma once

#include <span>

#include "animation/pair_cns.h"
#include "core/orientation.h"

class CZPoseMixer;

// The meaning of a joint's parameters. Hinge, ball and slider have different numbers for them.
enum class EZJointParam : uint8_t {
    kNone,
    kParentPosition,  // of the anchors, in their objects' frames or in the world
    kParentOrientation,
    kParentAxisX,
    kParentAxisY,
    kChildPosition,
    kChildOrientation,
    kChildAxisX,
    kChildAxisY,
    kAnchorPosition,  // the parent's anchor in the world; the child's is adapted to it
    kAnchorOrientation,
    kAxis,
    kAxisCode,
    kFree,
    kValue,     // an angle or a distance
    kRotation,  // of a ball joint
    kLimited,
    kMin,
    kMax,
    kRange,
    kConeAngle,
};

struct CZJointParamId {
    int id;
    EZJointParam param;
};

class CZJointCns : public CZKindOf<CZPairCns, kZClassJointCns> {
public:
    int GetParamType(int id) const override;
    bool IsParamSettable(int id) const override;
    bool IsParamShown(int id) const override;
    bool GetParamBool(int id) override;
    void SetParamBool(int id, bool value) override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    void GetParamVct2(int id, int qualifier, CZVector2* value) override;
    void SetParamVct2(int id, int qualifier, const CZVector2& value) override;
    void GetParamVct3(int id, int qualifier, CZVector3* value) override;
    void SetParamVct3(int id, int qualifier, const CZVector3& value) override;
    void GetParamOri(int id, int qualifier, CZOrientation* value) override;
    void SetParamOri(int id, int qualifier, const CZOrientation& value) override;
    int GetParamUnit(int id) const override;
    void GetParamPivot(int id, int qualifier, CZVector3* pivot) override;
    void SetParamPivot(int id, int qualifier, const CZVector3& pivot) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    int GetOutputCount() const override { return m_free ? 2 : 1; }
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;
    int GetEditParamFor(int flags, int paramId) const override;
    void GetGizmoPosition(CZVector3* position) override { *position = GetAnchorPosition(); }
    void GetGizmoOrientation(CZOrientation* orientation) override { *orientation = GetAnchorOrientation(); }
    int GetTranslationFreedom(CZParamValue* value) override;
    bool IsOwnedByChain() const override { return m_ownedByChain; }
    void SetOwnedByChain(bool on) { m_ownedByChain = on; }

    // Initialises a new joint. With placeAnchors, the anchors are placed between the objects.
    void Setup(CZFullKS* child, CZFullKS* parent, CZPoseMixer* mixer, bool placeAnchors);
    // Makes the old parent the child, so the joint needs that object's mixer.
    virtual void SwapParentChild(CZPoseMixer* newMixer);

    bool IsFree() const { return m_free; }
    void SetFree(bool on);

    // The anchors in their objects' frames, and the parent's in the world. Setting the latter adapts the
    // child's anchor, so that the child doesn't move.
    const CZPosOri& GetParentAnchor() const { return m_parentAnchor; }
    const CZPosOri& GetChildAnchor() const { return m_childAnchor; }
    CZVector3 GetAnchorPosition() const;
    CZOrientation GetAnchorOrientation() const;
    void SetAnchorPosition(const CZVector3& position);
    void SetAnchorOrientation(const CZOrientation& orientation);
    CZVector3 GetAxis() const { return GetAnchorOrientation().GetXAxis(); }
    void SetAxis(const CZVector3& axis);

    // Limits the angle or the distance; for a ball joint, the cone.
    bool IsLimited() const { return m_limited; }
    virtual void SetLimited(bool on) { m_limited = on; }

protected:
    CZJointCns(bool limited, float min, float max) : m_limited(limited), m_min(min), m_max(max) {}

    virtual std::span<const CZJointParamId> GetJointParams() const = 0;
    virtual float GetNumber(EZJointParam param) const;
    virtual void SetNumber(EZJointParam param, float value) = 0;
    virtual int GetAxisCode() const = 0;
    virtual void SetAxisCode(int code) = 0;

    // Updates the value, measured from the poses or stored, and applies the limits.
    virtual void UpdateValue() = 0;
    virtual int GetValueParam() const = 0;
    // The child's target pose: the place of its anchor, and its orientation.
    virtual CZVector3 GetWantedAnchor() const { return GetAnchorPosition(); }
    virtual CZOrientation GetWantedOrientation() const = 0;
    virtual void RecaptureChildOrientation() = 0;
    virtual void OnAnchorTurned() {}

    void RecaptureChildPosition();

    CZPosOri m_parentAnchor;
    CZPosOri m_childAnchor;
    bool m_free = true;
    bool m_valueSet = false;
    float m_noise = 0;  // the child isn't moved by less
    bool m_limited;
    float m_min;
    float m_max;

private:
    EZJointParam FindParam(int id) const;
    bool GetVector(EZJointParam param, int qualifier, CZVector3* value) const;
    bool SetVector(EZJointParam param, int qualifier, const CZVector3& value);
    EZJointParam FindPivot(int id) const;

    bool m_ownedByChain = false;
};

// The base of hinge and slider: a joint with an axis, which is the X axis of the parent's anchor, and a value
// between two limits.
class CZAxisJointCns : public CZJointCns {
public:
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    CZConstraint* CloneFor(CZFullKS* state) override;
    void SwapParentChild(CZPoseMixer* newMixer) override;

    float GetMin() const { return m_min; }
    float GetMax() const { return m_max; }

protected:
    using CZJointCns::CZJointCns;
    float GetNumber(EZJointParam param) const override;
    int GetAxisCode() const override;
    void SetAxisCode(int code) override;
    CZOrientation GetWantedOrientation() const override;
    void RecaptureChildOrientation() override;
    void OnAnchorTurned() override { RecaptureChildOrientation(); }
    virtual CZOrientation GetTurn() const { return {}; }  // rotation of the child about the axis
    CZOrientation GetTurnedAnchor() const;

    float m_value = 0;
    bool m_atLimit = false;  // the last update stopped at a limit
};

// Convert between an object's frame and the world; without an object, nothing changes.
CZVector3 ZPointToWorld(const CZFullKS* state, CZVector3 point);
CZVector3 ZPointToLocal(const CZFullKS* state, CZVector3 point);
CZOrientation ZTurnToWorld(const CZFullKS* state, const CZOrientation& orientation);
CZOrientation ZTurnToLocal(const CZFullKS* state, const CZOrientation& orientation);
