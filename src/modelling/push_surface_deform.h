// Presses a dent into a mesh under the mouse.
//
// While a push runs, the vertices around the point under the mouse move along the surface normal, with a
// smooth falloff. The push reaches full strength at one speed, and is released at another.
#pragma once

#include <vector>

#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "entity/param_table.h"
#include "scene/geometry_modifier.h"

class CZFullKS;
class CZMeshSurface;
class CZShape;

constexpr int kZParamPushInfluenceRadius = 40501000;
constexpr int kZParamPushContactRadius = 40501001;
constexpr int kZParamPushDepth = 40501002;

class CZPushSurfaceDeform : public CZTabledClass<CZPushSurfaceDeform, CZGeomModifier,
                                                 kZClassPushSurfaceDeform, kZTagPushSurfaceDeform> {
public:
    CZPushSurfaceDeform();

    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsInteractive() const override { return true; }
    bool IsDeformer() const override { return true; }
    bool NeedsUpdate() override { return m_mesh != nullptr; }
    int GetInputCount() const override { return 3; }
    CZSlot GetInput(int slot) const override;
    int Update() override;
    CZGeometry* GetTargetGeometry() const override;

    void SetShape(CZShape* shape);

    // Fractions of the diagonal of the mesh's box.
    void SetInfluenceRadius(float radius);
    void SetContactRadius(float radius);
    void SetDepth(float depth);
    // Shares of the full strength per second.
    void SetPushSpeed(float speed) { m_pushSpeed = speed; }
    void SetReleaseSpeed(float speed) { m_releaseSpeed = speed; }

    void StartPush();
    // Returns true when there is nothing to release.
    bool StartRelease();
    bool IsAtRest() const { return m_atRest; }
    float GetAmount() const { return m_amount; }

private:
    void Link(CZShape* shape);
    void UpdateAmount();
    void UpdateToolPose();
    bool FindContact(float contactRadius, CZVector3* origin, CZVector3* direction) const;

    CZEntityAddr m_shape;
    CZMeshSurface* m_mesh = nullptr;
    CZFullKS* m_state = nullptr;
    float m_contactRadius = 0.2f;
    float m_influenceRadius = 0.2f;
    float m_depth = 0.2f;
    float m_pushSpeed = 0.5f;
    float m_releaseSpeed = 0.5f;
    double m_lastTime;
    bool m_poseFrozen = false;
    bool m_atRest = true;
    float m_amount = 0;
    float m_rate = 0;
    CZVector3 m_toolPoint;
    CZVector3 m_toolDirection{0, 0, -1};

    // The vertices that a push moves, by their distances along its direction and from its axis. Kept between
    // updates only to reuse the memory.
    struct PushedVertex {
        int index;
        float axial;
        float radial;
    };
    std::vector<PushedVertex> m_pushed;
};
