// One drag of objects with the mouse: a way to move, turn or scale them.
//
// Every update starts from the poses at the start of the drag, never from the present ones, which the pose
// mixers blend with the wishes of others. After a collision the last free poses take the place of the start,
// together with the point at which the mouse was then.
#pragma once

#include <cstdlib>
#include <memory>

#include "core/vectors.h"
#include "interaction/dragged_objects.h"

class CZCamera;

// How far the mouse goes before a drag keeps to its direction.
constexpr int kZSettledAfterPixels = 5;

// The mouse in the active view.
struct CZDragPointer {
    bool IsNear(const CZDragPointer& other, int pixels) const {
        return std::abs(x - other.x) < pixels && std::abs(y - other.y) < pixels;
    }

    CZCamera* camera = nullptr;
    int x = 0;
    int y = 0;
    CZVector3 point;  // on the near plane
    float time = 0;   // the scene's
};

class CZObjectDrag {
public:
    virtual ~CZObjectDrag() = default;
    // False when the mouse can't take hold of the objects.
    virtual bool Begin(const CZDragPointer& pointer) = 0;
    // Hands the new poses to the mixers, with this weight.
    virtual void Update(const CZDragPointer& pointer, float weight) = 0;
    // How fast the last moves were, in length per second.
    virtual CZVector3 GetVelocity() const { return {}; }

protected:
    explicit CZObjectDrag(CZDraggedObjects* objects) : m_objects(*objects) {}

    CZDraggedObjects& m_objects;
};

std::unique_ptr<CZObjectDrag> ZMakeMoveDrag(CZDraggedObjects* objects);
std::unique_ptr<CZObjectDrag> ZMakeTurnDrag(CZDraggedObjects* objects, float angleDivisor);
std::unique_ptr<CZObjectDrag> ZMakeScaleDrag(CZDraggedObjects* objects);
