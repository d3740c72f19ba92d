// Keep an object inside or outside of the bounding sphere or the bounding box of another one.
//
// The object counts as its own bounding volume, or as its origin alone. While it is where it may be, the
// constraint leaves it to others.
#pragma once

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
    CZConstraint* CloneFor(CZFullKS* state) override;

    void Attach(CZFullKS* state, CZFullKS* target, CZPoseMixer* mixer);

protected:
    // The place to which the object has to go; false when it is where it may be.
    virtual bool Solve(CZVector3* position) = 0;
    // Draws the target's volume and gives its middle; false when it has none.
    virtual bool DrawTarget(IZGraphPort3D* port, CZVector3* center) = 0;

    CZObject* GetObject() const;
    CZObject* GetTargetObject() const;
    // The sphere around the object when its shape counts; null when it is to be taken for a point.
    const CZBoundingSphere* GetObjectSphere() const;
    // Its middle. The children of a group that is being dragged are still where it was placed last.
    CZVector3 GetSphereCenter(const CZBoundingSphere& sphere) const;

    void SetUseShape(bool on);

    bool m_inside = false;
    bool m_useShape = true;
    CZMatrix4 m_inversePlacement;  // of the pose in which the object was placed last
};

class CZBoundingSphereCns : public CZTabledClass<CZBoundingSphereCns, CZBoundingCns, kZClassBoundingSphereCns,
                                                 kZTagBoundingSphereCns> {
public:
    static const CZParamRow* FindParam(int id);

protected:
    bool Solve(CZVector3* position) override;
    bool DrawTarget(IZGraphPort3D* port, CZVector3* center) override;

private:
    bool SolvePoint(const CZVector3& point, const CZVector3& center, float radius, CZVector3* solved) const;
};

class CZBoundingBoxCns
    : public CZTabledClass<CZBoundingBoxCns, CZBoundingCns, kZClassBoundingBoxCns, kZTagBoundingBoxCns> {
public:
    static const CZParamRow* FindParam(int id);

protected:
    bool Solve(CZVector3* position) override;
    bool DrawTarget(IZGraphPort3D* port, CZVector3* center) override;

private:
    const CZBox3D* GetTargetBox() const;
    // The margin is the radius of the sphere around the point that counts.
    bool SolvePoint(const CZBox3D& box, const CZVector3& point, float margin, CZVector3* solved) const;
};
