// Joints: constraints that tie a child object to a parent by a pair of anchors, one in each object's frame.
//
// Among constraints, the child is the constrained object and the parent its target.
//
// A free joint measures its value (an angle, a rotation or a distance) from the present poses before it puts
// the child where it belongs, so it follows whatever else moves the child. Otherwise the value drives the
// child. A value that was set counts once in any case.
//
// Both objects are placed in the same outer frame, which is what "world" means here.
#pragma once

#include <span>

#include "animation/pair_cns.h"
#include "core/orientation.h"

class CZPoseMixer;

// What a parameter of a joint stands for. Hinge, ball and slider number the same things in their own ways.
enum class EZJointParam : uint8_t {
    kNone,
    kParentPosition,  // of the anchors, in the frames of their objects or in the world
    kParentOrientation,
    kParentAxisX,
    kParentAxisY,
    kChildPosition,
    kChildOrientation,
    kChildAxisX,
    kChildAxisY,
    kAnchorPosition,  // of the parent's anchor in the world; the child's is fitted to it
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

    // For a new joint. The anchors are placed between the two objects on request.
    void Setup(CZFullKS* child, CZFullKS* parent, CZPoseMixer* mixer, bool placeAnchors);
    // The old parent becomes the child, so the joint needs that one's mixer.
    virtual void SwapParentChild(CZPoseMixer* newMixer);

    bool IsFree() const { return m_free; }
    void SetFree(bool on);

    // The anchors in the frames of their objects, and the parent's in the world. Setting that one fits the
    // child's anchor to it, so that the child stays where it is.
    const CZPosOri& GetParentAnchor() const { return m_parentAnchor; }
    const CZPosOri& GetChildAnchor() const { return m_childAnchor; }
    CZVector3 GetAnchorPosition() const;
    CZOrientation GetAnchorOrientation() const;
    void SetAnchorPosition(const CZVector3& position);
    void SetAnchorOrientation(const CZOrientation& orientation);
    CZVector3 GetAxis() const { return GetAnchorOrientation().GetXAxis(); }
    void SetAxis(const CZVector3& axis);

    // Limits of the angle or the distance; a ball joint's is a cone.
    bool IsLimited() const { return m_limited; }
    virtual void SetLimited(bool on) { m_limited = on; }

protected:
    CZJointCns(bool limited, float min, float max) : m_limited(limited), m_min(min), m_max(max) {}

    virtual std::span<const CZJointParamId> GetJointParams() const = 0;
    virtual float GetNumber(EZJointParam param) const;
    virtual void SetNumber(EZJointParam param, float value) = 0;
    virtual int GetAxisCode() const = 0;
    virtual void SetAxisCode(int code) = 0;

    // Takes the value from the poses, or the stored one, and keeps it within the limits.
    virtual void UpdateValue() = 0;
    virtual int GetValueParam() const = 0;
    // Where the joint wants the child: the place of its anchor, and its orientation.
    virtual CZVector3 GetWantedAnchor() const { return GetAnchorPosition(); }
    virtual CZOrientation GetWantedOrientation() const = 0;
    virtual void RecaptureChildOrientation() = 0;
    virtual void OnAnchorTurned() {}

    void RecaptureChildPosition();

    CZPosOri m_parentAnchor;
    CZPosOri m_childAnchor;
    bool m_free = true;
    bool m_valueSet = false;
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

// A joint with an axis, the X axis of the parent's anchor, and a number between two limits: the base of
// hinge and slider.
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
    virtual CZOrientation GetTurn() const { return {}; }  // of the child about the axis
    CZOrientation GetTurnedAnchor() const;

    float m_value = 0;
    bool m_atLimit = false;  // the last update stopped the value there
};

// From an object's frame to the world and back; without an object, nothing changes.
CZVector3 ZPointToWorld(const CZFullKS* state, CZVector3 point);
CZVector3 ZPointToLocal(const CZFullKS* state, CZVector3 point);
CZOrientation ZTurnToWorld(const CZFullKS* state, const CZOrientation& orientation);
CZOrientation ZTurnToLocal(const CZFullKS* state, const CZOrientation& orientation);
