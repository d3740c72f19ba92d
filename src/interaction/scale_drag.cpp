// Scales objects: in all directions, uniformly, or along one axis.
#include <algorithm>
#include <cmath>

#include "interaction/object_drag.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

namespace {

constexpr float kLeastBoxSize = 0.001f;

// Limits a scale to the smallest allowed one, with the sign of the old scale.
float LimitScale(float scale, float old) {
    return std::copysign(std::max(std::abs(scale), kZMinKSScale), old);
}

class ScaleDrag final : public CZObjectDrag {
public:
    explicit ScaleDrag(CZDraggedObjects* objects) : CZObjectDrag(objects) {}
    bool Begin(const CZDragPointer& pointer) override;
    void Update(const CZDragPointer& pointer, float weight) override;

private:
    int GetAxis() const;
    CZVector3 GetFactors(const CZVector3& point, const CZOrientation& frame, const CZVector3& centre) const;
    void ChooseDirection(const CZVector3& point, const CZVector3& centre);
    void KeepVolume(const CZVector3& startScale, CZVector3* scale) const;

    CZVector3 m_boxSize;
    CZVector3 m_boxCentre;
    CZDragPointer m_start;
    CZVector3 m_startPoint;
    CZVector3 m_direction;  // of the mouse, pointing outwards
    bool m_isDirectionSettled = false;
};

bool ScaleDrag::Begin(const CZDragPointer& pointer) {
    m_objects.FindBox(&m_boxSize, &m_boxCentre);
    m_start = pointer;
    return pointer.camera->ProjectOntoViewPlane(pointer.point, m_boxCentre, &m_startPoint);
}

// The axis that is scaled; -1 for all.
int ScaleDrag::GetAxis() const {
    const int mode = m_objects.settings.m_scaleMode;
    return mode >= kZScaleX && mode <= kZScaleZ ? mode - kZScaleX : -1;
}

void ScaleDrag::Update(const CZDragPointer& pointer, float weight) {
    CZVector3 point;
    if (!pointer.camera->ProjectOntoViewPlane(pointer.point, m_boxCentre, &point)) return;
    const bool single = m_objects.IsSingle();
    const CZOrientation frame = single ? m_objects.targets[0]->startOrientation : CZOrientation();
    const CZVector3 centre = single ? m_objects.targets[0]->startPosition : m_boxCentre;
    if (!m_isDirectionSettled) ChooseDirection(point, centre);
    m_isDirectionSettled |= !pointer.IsNear(m_start, kZSettledAfterPixels);
    CZVector3 factors = GetFactors(point, frame, centre);
    if (m_objects.step > 0) factors.SnapToGrid(m_objects.step);

    for (const auto& target : m_objects.targets) {
        // Distribute the growth from the axes of the frame to those of the object, by how parallel they are.
        CZVector3 growth;
        for (int axis = 0; axis < 3; axis++) {
            const CZVector3 own = target->startOrientation.InverseRotate(frame.GetAxis(axis));
            growth += CZVector3(std::abs(own.x), std::abs(own.y), std::abs(own.z)) * factors[axis];
        }
        CZVector3 scale;
        for (int i = 0; i < 3; i++)
            scale[i] =
                LimitScale(target->startScale[i] * std::max(growth[i] + 1, 0.0f), target->startScale[i]);
        if (m_objects.settings.m_keepVolume && single && GetAxis() >= 0)
            KeepVolume(target->startScale, &scale);

        CZVector3 position = target->startPosition;
        if (!single) {
            const CZVector3 stretch(std::max(factors.x + 1, 0.0f), std::max(factors.y + 1, 0.0f),
                                    std::max(factors.z + 1, 0.0f));
            position = centre + ZMultiplyEach(stretch, position - centre);
        }
        target->GetMixer()->AddScale(scale, weight);
        target->GetMixer()->AddPosition(position, weight);
    }
}

// When scaling along one axis, the object grows as the mouse moves along its first direction, or against it
// if that leads towards the centre.
void ScaleDrag::ChooseDirection(const CZVector3& point, const CZVector3& centre) {
    m_direction.SetNormalized(point - m_startPoint);
    if ((point - centre).LengthSquared() < (m_startPoint - centre).LengthSquared())
        m_direction = -m_direction;
}

// The relative growth of the box along each axis of the frame.
CZVector3 ScaleDrag::GetFactors(const CZVector3& point, const CZOrientation& frame,
                                const CZVector3& centre) const {
    const CZVector3 drag = point - m_startPoint;
    CZVector3 factors;

    const int only = GetAxis();
    if (only >= 0) {
        if (m_boxSize[only] > kLeastBoxSize) factors[only] = m_direction.Dot(drag) / m_boxSize[only];
        return factors;
    }

    const int mode = m_objects.settings.m_scaleMode;
    if (mode != kZScaleFree && mode != kZScaleUniform) return factors;
    for (int i = 0; i < 3; i++) {
        if (!(m_boxSize[i] > kLeastBoxSize)) continue;
        const CZVector3 axis = frame.GetAxis(i);
        factors[i] = axis.Dot(drag) / m_boxSize[i];
        if (axis.Dot(m_startPoint - centre) < 0) factors[i] = -factors[i];
    }
    if (mode == kZScaleUniform) {
        const float mean = (factors.x + factors.y + factors.z) / 3;
        factors = {mean, mean, mean};
    }
    return factors;
}

// Scales the other two axes inversely, to keep the volume.
void ScaleDrag::KeepVolume(const CZVector3& startScale, CZVector3* scale) const {
    const int axis = GetAxis(), first = (axis + 1) % 3, second = (axis + 2) % 3;
    const float shrink = std::sqrt(std::abs(startScale[axis] / (*scale)[axis]));
    const float volume = std::abs(startScale.x * startScale.y * startScale.z);
    bool limited = false;
    for (const int other : {first, second}) {
        const float wanted = startScale[other] * shrink;
        (*scale)[other] = LimitScale(wanted, startScale[other]);
        limited = limited || std::abs(wanted) < kZMinKSScale;
    }
    if (limited)
        (*scale)[axis] = LimitScale(volume / std::abs((*scale)[first] * (*scale)[second]), startScale[axis]);
}

}  // namespace

std::unique_ptr<CZObjectDrag> ZMakeScaleDrag(CZDraggedObjects* objects) {
    return std::make_unique<ScaleDrag>(objects);
}
