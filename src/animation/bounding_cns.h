// Constraints that keep an object inside or outside of another one's bounding sphere or box.
//
// The object is represented by its own bounding volume, or just by its origin. While its place is allowed,
// the constraint leaves it to others.
#pragma once

#include <optional>

#include "animation/target_cns.h"
#include "core/matrix4.h"
#include "scene/pose_mixer.h"

struct CZBoundingSphere;

constexpr int kZParamSphereCnsInside = 40208000;
constexpr int kZParamSphereCnsUseShape = 40208001;
constexpr int kZParamBoxCnsInside = 40209000;
constexpr int kZParamBoxCnsUseShape = 40209001;

class CZBoundingCns : public CZTargetCns {
public:
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    int GetInputCount() const override;
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override { return kZMixerPriorityBounds; }
    int GetSlotPriority(int slot) const override;
    void OnActivated() override;
    int Update() override;
    void OnAllUpdated() override;
    CZConstraint* CloneFor(CZFullKS* state) override;
    CZVector3 GetAllowedPlace(const CZVector3& place) override;
    bool KeepsInside() const override { return m_inside; }

    void Attach(CZFullKS* state, CZFullKS* target, CZPoseMixer* mixer);

protected:
    // Finds the nearest allowed position to a place; false when the place itself is allowed.
    virtual bool Solve(const CZVector3& place, CZVector3* position) = 0;
    // Draws the target's volume and returns its centre; false when it has none.
    virtual bool DrawTarget(IZGraphPort3D* port, CZVector3* center) = 0;

    CZObject* GetObject() const;
    CZObject* GetTargetObject() const;
    // The sphere around the object if its shape counts; null if it counts as a point.
    const CZBoundingSphere* GetObjectSphere() const;
    // The centre of the sphere with the object at a given place. While a group is dragged, its children are
    // still where the group was last placed, which is taken into account.
    CZVector3 GetSphereCenter(const CZBoundingSphere& sphere, const CZVector3& place);

    void SetUseShape(bool on);
    // Whether another constraint of the object would send it back from a place.
    bool IsSentBackFrom(const CZVector3& place) const;
    // Whether an obstacle is itself kept away from the object.
    bool MakesRoom(const CZFullKS* obstacle) const;

    bool m_inside = false;
    bool m_useShape = true;
    CZMatrix4 m_inversePlacement;  // of the last pose given to the object
    // The centre of a group's sphere in the world and in the group, as long as its parts haven't followed it.
    std::optional<CZVector3> m_partsCenter;
    CZVector3 m_localCenter;
};

class CZBoundingSphereCns : public CZTabledClass<CZBoundingSphereCns, CZBoundingCns, kZClassBoundingSphereCns,
                                                 kZTagBoundingSphereCns> {
public:
    static const CZParamRow* FindParam(int id);

protected:
    bool Solve(const CZVector3& present, CZVector3* position) override;
    bool DrawTarget(IZGraphPort3D* port, CZVector3* center) override;

private:
    bool SolvePoint(const CZVector3& point, const CZVector3& center, float radius, CZVector3* solved) const;
};

class CZBoundingBoxCns
    : public CZTabledClass<CZBoundingBoxCns, CZBoundingCns, kZClassBoundingBoxCns, kZTagBoundingBoxCns> {
public:
    static const CZParamRow* FindParam(int id);

protected:
    bool Solve(const CZVector3& present, CZVector3* position) override;
    bool DrawTarget(IZGraphPort3D* port, CZVector3* center) override;

private:
    const CZBox3D* GetTargetBox() const;
    // margin is the radius of the sphere around the point.
    bool SolvePoint(const CZBox3D& box, const CZVector3& point, float margin, CZVector3* solved) const;
};
