// A damped spring between two objects. It pulls the first one, which a rigid-body simulator moves; any
// processor may move the second.
#pragma once

#include "animation/simulation_time.h"
#include "entity/param_table.h"
#include "scene/constraint.h"

class CZRigidBodySimulator;

constexpr int kZParamSpringRestLength = 40300000;
constexpr int kZParamSpringStiffness = 40300001;
constexpr int kZParamSpringDamping = 40300002;

class CZSpringDamper
    : public CZTabledClass<CZSpringDamper, CZConstraint, kZClassSpringDamper, kZTagSpringDamper> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsPoseContributor() const override { return true; }
    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    int GetInputCount() const override { return 4; }
    int GetOutputCount() const override { return m_simulatorB ? 2 : 1; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    int GetSlotPriority(int slot) const override;
    void OnActivated() override;
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;
    void GetGizmoPosition(CZVector3* position) override;
    void GetGizmoOrientation(CZOrientation* orientation) override;
    CZFullKS* GetConstrainedKS() const override { return m_stateA; }
    CZFullKS* GetReferenceKS() const override { return m_stateB; }
    void ComputeGizmoBox() override;

    // The second simulator may be null. The rest length is the present distance if it is captured, otherwise
    // 1.
    void SetUp(CZFullKS* stateA, CZRigidBodySimulator* simulatorA, CZFullKS* stateB,
               CZRigidBodySimulator* simulatorB, bool captureLength);

    void SetRestLength(float length);
    void SetStiffness(float stiffness);
    void SetDamping(float damping);

private:
    CZVector3 GetSpan() const;  // from the second object to the first
    float GetGizmoSize() const { return ZGetGizmoSizeBetween(m_stateA, m_stateB, 0.3f); }

    CZFullKS* m_stateA = nullptr;
    CZRigidBodySimulator* m_simulatorA = nullptr;
    CZFullKS* m_stateB = nullptr;
    CZRigidBodySimulator* m_simulatorB = nullptr;
    CZClock* m_clock = nullptr;
    float m_stiffness = 150;
    float m_damping = 10;
    float m_restLength = 0;
    double m_lastLength = -1;  // negative before the first step
    CZSimulationTime m_steps;
};
