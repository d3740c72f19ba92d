// Keeps an object inside or outside of a flat contour on another one: a closed curve, or a face of its box.
//
// While it slides, the object is pushed back whenever it crosses the border. Otherwise it rides on the
// target, at the place where sliding ended, until the contour's size changes. Dragging the object lets it
// slide. Snapping creates such constraints, to keep a picture on its wall.
#pragma once

#include <vector>

#include "animation/target_cns.h"
#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/plane_and_lines.h"
#include "entity/param_table.h"
#include "geometry/footprint_collider.h"

class CZSubdivCurve;

constexpr int kZParamContourCnsInside = 40214000;
constexpr int kZParamContourCnsUseShape = 40214001;
constexpr int kZParamContourCnsIgnoreOffset = 40214002;
constexpr int kZParamContourCnsAxis = 40214003;
constexpr int kZParamContourCnsSlide = 40214004;

class CZContourCns : public CZTabledClass<CZContourCns, CZTargetCns, kZClassContourCns, kZTagContourCns> {
public:
    CZContourCns() { m_collider.SetInsideMode(m_inside); }

    void Reset() override;
    static const CZParamRow* FindParam(int id);
    bool IsParamSettable(int id) const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    bool IsPoseContributor() const override { return true; }
    int GetInputCount() const override;
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetSlotPriority(int slot) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void OnActivated() override { TakePlacement(); }
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;
    CZConstraint* CloneFor(CZFullKS* state) override;
    int GetTranslationFreedom(CZParamValue* value) override;
    bool IsHolding() override;
    void Recapture() override;
    void BeginManipulation(bool* remove) override;
    void EndManipulation() override { SetSlide(false); }

    void Attach(CZFullKS* state, CZObject* target, CZPoseMixer* mixer);
    void SetInside(bool on);
    void SetUseShape(bool on);
    // Keeps the object's distance from the plane of the contour.
    void SetIgnoreOffset(bool on) { m_ignoreOffset = on; }
    void SetAxis(int face);  // of the target's box
    void SetSlide(bool on);

protected:
    int GetTargetClass() const override { return kZClassObject; }
    void TakeTarget(CZEntity* target) override;

private:
    // The present contour. Its points, in m_contour, are rotated into the XY plane.
    struct Frame {
        CZVector3 normal;
        CZOrientation rotation;  // turns the normal up
        CZVector3 centroid;
        CZVector2 size;  // of the face; zero for a curve
    };

    CZObject* GetTargetObject() const;
    void TakePlacement();
    bool BuildContour(Frame* frame);
    CZVector3 Flatten(const Frame& frame, const CZVector3& point) const;
    int BuildFootprint(const Frame& frame, CZVector3 footprint[4], float* size) const;
    CZVector3 Solve(const Frame& frame);
    void Slide(const Frame& frame);
    void Ride(const Frame& frame);
    void CaptureOffsets(const Frame& frame, const CZVector3& position);

    bool m_inside = true;
    bool m_useShape = true;
    bool m_ignoreOffset = false;
    bool m_slide = true;
    int m_axis = 0;

    // The object's place while riding, relative to the contour's centroid and in the target's rotation.
    CZVector3 m_offset{0, 0, 0};
    CZOrientation m_turn;
    CZVector2 m_size{0, 0};

    CZSubdivCurve* m_curve = nullptr;
    CZMatrix4 m_inversePlacement;
    CZVector3 m_targetScale{1, 1, 1};  // at the last update
    std::vector<CZVector3> m_contour;
    CZFootprintCollider m_collider;
};
