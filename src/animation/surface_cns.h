// Keeps a point of an object on the surface of another shape.
//
// The point moves to the nearest place on the surface or to a given one, at once or in steps. The object can
// also turn one of its axes along the surface's normal.
#pragma once

#include "animation/target_cns.h"
#include "core/vectors.h"
#include "entity/param_table.h"

class CZShape;
class CZSurface;

constexpr int kZParamSurfaceCnsPoint = 40213000;
constexpr int kZParamSurfaceCnsAxis = 40213001;
constexpr int kZParamSurfaceCnsAxisPreset = 40213002;
constexpr int kZParamSurfaceCnsAlign = 40213003;
constexpr int kZParamSurfaceCnsStepLimit = 40213004;
constexpr int kZParamSurfaceCnsLocation = 40213005;
constexpr int kZParamSurfaceCnsProject = 40213006;

class CZSurfaceCns : public CZTabledClass<CZSurfaceCns, CZTargetCns, kZClassSurfaceCns, kZTagSurfaceCns> {
public:
    void Reset() override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    int GetInputCount() const override { return 4; }
    int GetOutputCount() const override { return m_settings.project ? 2 : 1; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override { return m_priority; }
    int GetSlotPriority(int slot) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    int Update() override;
    CZConstraint* CloneFor(CZFullKS* state) override;
    int GetTranslationFreedom(CZParamValue* value) override;

    void Attach(CZFullKS* state, CZShape* surfaceShape, CZPoseMixer* mixer);

protected:
    int GetTargetClass() const override { return kZClassShape; }
    void TakeTarget(CZEntity* target) override;

private:
    struct Settings {
        CZVector3 point{0, 0, 0};  // this and the axis are in the object's frame
        CZVector3 axis{1, 0, 0};
        CZVector3 location{0, 0, 0};  // in the surface's own coordinates
        bool locationSet = false;     // since the last update; the next one keeps it
        bool align = false;
        float stepLimit = 0;  // 0 for none
        bool project = true;
    };

    CZVector3 GetWorldPoint() const;
    CZVector3 GetPoint(int qualifier) const;
    void SetPoint(int qualifier, const CZVector3& point);
    CZVector3 GetAxis(int qualifier) const;
    void SetAxis(int qualifier, const CZVector3& axis);
    void SetLocation(const CZVector3& location);
    void SetAlign(bool on);
    void SetProject(bool on);
    void UpdateProjection(const CZVector3& worldPoint);
    void Align(const CZVector3& localNormal);

    Settings m_settings;
    int m_priority = kZNormalPriority;
    CZSurface* m_surface = nullptr;
};
