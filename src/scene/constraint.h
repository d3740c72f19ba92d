// The base of every geometric constraint and joint: a processor that computes where its object should be,
// relative to one or more others, and adds that to the object's pose mixer.
//
// A sticky constraint is made by snapping; it lets go when its object is moved far enough.
#pragma once

#include <initializer_list>

#include "core/box.h"
#include "core/color.h"
#include "entity/processor.h"

class CZFullKS;
class CZObject;
class CZOrientation;
class CZParamValue;
struct CZPosOri;
struct CZVector3;

// The freedom that a constraint leaves its object.
enum EZFreedom : int {
    kZFreedomFixed = 0,
    kZFreedomAxis = 1,   // along or about one axis, or along a curve
    kZFreedomPlane = 2,  // in a plane or on a surface
    kZFreedomFree = 3,
};

class CZConstraint : public CZKindOf<CZMixableProcessor, kZClassConstraint> {
public:
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    bool IsConstraint() const override { return true; }

    // A copy of the constraint for another object, already active; null when the kind can't be copied.
    virtual CZConstraint* CloneFor(CZFullKS* state) { return nullptr; }
    virtual void GetGizmoPosition(CZVector3* position);
    virtual void GetGizmoOrientation(CZOrientation* orientation);
    virtual CZFullKS* GetConstrainedKS() const = 0;
    virtual CZFullKS* GetReferenceKS() const = 0;
    // An EZFreedom, and the value that restricts the object, in the parent frame of its state.
    virtual int GetRotationFreedom(CZParamValue* value);
    virtual int GetTranslationFreedom(CZParamValue* value);
    virtual bool IsHolding() { return true; }
    virtual void Recapture() {}
    // Sets *remove when the constraint is to be deleted as the user grabs its object.
    virtual void BeginManipulation(bool* remove);
    virtual void EndManipulation() {}
    virtual void ComputeGizmoBox();
    // How far an object that the constraint places can be moved along each of its axes, towards minus and
    // towards plus; false when it can't tell.
    virtual bool GetMoveLimits(CZObject* object, CZVector3* minFree, CZVector3* maxFree) { return false; }
    // Where bounds let an object stay that is moved to a place. Those that keep it inside another object also
    // limit a drag.
    virtual CZVector3 GetAllowedPlace(const CZVector3& place) { return place; }
    virtual bool KeepsInside() const { return false; }
    // A joint that a kinematic chain solves doesn't count as a driver of its bone.
    virtual bool IsOwnedByChain() const { return false; }

    const CZBox3D& GetGizmoBox();
    bool IsGizmoBoxStale() const { return m_gizmoBoxStale; }
    void InvalidateGizmoBox() { m_gizmoBoxStale = true; }
    void ClearGizmoBoxStale() { m_gizmoBoxStale = false; }

    bool IsSticky() const { return m_sticky; }
    void SetSticky(bool on) { m_sticky = on; }
    float GetFirstHoldDistance() const { return m_holdDistances[0]; }
    float GetSecondHoldDistance() const { return m_holdDistances[1]; }
    void SetHoldDistances(float first, float second) {
        m_holdDistances[0] = first;
        m_holdDistances[1] = second;
    }

protected:
    // The colour of a part of the gizmo, which stands out while one of its parameters is selected.
    void SetGizmoColor(IZGraphPort3D* port, std::initializer_list<int> paramIds,
                       const CZColor& color = {0.5f, 1, 1, 1}) const;
    static void SetGizmoColor(IZGraphPort3D* port, bool selected, const CZColor& color = {0.5f, 1, 1, 1});
    // Moves the port's matrix to where the gizmo is drawn; the caller has pushed it.
    void EnterGizmoFrame(IZGraphPort3D* port);

    CZBox3D m_gizmoBox;
    bool m_gizmoBoxStale = true;

private:
    bool m_sticky = false;
    float m_holdDistances[2] = {0.0f, 0.0f};
};

// The size of a gizmo between two objects: a share of the size of their boxes, or 1 if they have none.
float ZGetGizmoSizeBetween(const CZFullKS* a, const CZFullKS* b, float share = 0.15f);
// Halfway between two objects, with the Y axis along the line from the first to the second.
CZPosOri ZGetGizmoFrameBetween(const CZFullKS* a, const CZFullKS* b);
// A thin box from one object to the other, upright, with its middle at the origin. Empty without both.
CZBox3D ZGetGizmoBoxBetween(const CZFullKS* a, const CZFullKS* b);
