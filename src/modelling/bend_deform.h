// Bends a geometry around an axis.
//
// Inside a frame, the part between 0 and the bend length along the y axis is wrapped onto an arc, and the
// part beyond continues straight. The angle is either a parameter, or follows the mouse during a bend and
// returns to 0 afterwards.
#pragma once

#include "core/orientation.h"
#include "entity/entity_addr.h"
#include "entity/param_table.h"
#include "scene/geometry_modifier.h"

class CZFullKS;
class CZShape;

constexpr int kZParamBendPivot = 40500000;
constexpr int kZParamBendAxis = 40500001;
constexpr int kZParamBendAngle = 40500002;
constexpr int kZParamBendLength = 40500004;
constexpr int kZParamBendMinimum = 40500005;
constexpr int kZParamBendMaximum = 40500006;
constexpr int kZParamBendAxisPreset = 40500007;

class CZBendDeform : public CZTabledClass<CZBendDeform, CZGeomModifier, kZClassBendDeform, kZTagBendDeform> {
public:
    CZBendDeform();

    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsDeformer() const override { return true; }
    bool NeedsUpdate() override;
    int GetInputCount() const override { return 2; }
    CZSlot GetInput(int slot) const override;
    int Update() override;
    CZGeometry* GetTargetGeometry() const override { return m_target; }

    void SetShape(CZShape* shape);
    // With the qualifier kZWorldCoordinates, the point is in world coordinates.
    CZVector3 GetPivot(int qualifier) const;
    void SetPivot(int qualifier, const CZVector3& point);
    void SetBendDirection(const CZVector3& direction);
    // Shares of the full strength per second.
    void SetBendSpeed(float speed) { m_bendSpeed = speed; }
    void SetUnbendSpeed(float speed) { m_unbendSpeed = speed; }

    void StartBend();
    // Returns true when there is nothing to unbend.
    bool StartUnbend();

private:
    // The inputs of a bend by parameters, as of the last one.
    struct State {
        CZPosOri frame;
        float angle;
        float minimum;
        float maximum;
        float length;
        int regenerationCount;
    };

    void Link(CZGeometry* target, CZFullKS* state);
    CZFullKS* GetState() const;  // may be null
    void SaveState();
    void SetAngle(float angle);
    void TrackMouse();
    void UpdateProgress();
    void BendVertices();

    CZGeometry* m_target = nullptr;
    CZEntityAddr m_state;  // of the shape, which may be deleted while others still show its geometry
    CZPosOri m_frame;
    float m_angle = 0;
    float m_minimum;
    float m_maximum;
    float m_length = 5;
    State m_saved;

    CZVector3 m_mousePoint;
    CZVector3 m_mouseDirection;
    float m_releaseAngle = 0;
    float m_progress = 0;
    float m_rate = 0;
    float m_bendSpeed = 0.5f;
    float m_unbendSpeed = 0.5f;
    float m_turnFactor = 0;
    double m_lastTime;
    bool m_animated = false;
    bool m_unbending = false;
    bool m_atRest = true;
};
