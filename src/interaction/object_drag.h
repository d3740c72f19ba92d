// One drag of objects with the mouse, which moves, turns or scales them.
//
// Every update starts from the poses at the start of the drag, never from the present ones, in which the pose
// mixers have blended the wishes of others. After a collision, the last free poses and the mouse position at
// that time become the new start.
#pragma once

#include <cstdlib>
#include <memory>

#include "core/vectors.h"
#include "interaction/dragged_objects.h"

class CZCamera;

// After this distance, a drag keeps its direction.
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
    // Returns false when the mouse can't grab the objects.
    virtual bool Begin(const CZDragPointer& pointer) = 0;
    // Adds the new poses to the mixers, with this weight.
    virtual void Update(const CZDragPointer& pointer, float weight) = 0;
    // The velocity of the last moves, in length per second.
    virtual CZVector3 GetVelocity() const { return {}; }

protected:
    explicit CZObjectDrag(CZDraggedObjects* objects) : m_objects(*objects) {}

    CZDraggedObjects& m_objects;
};

std::unique_ptr<CZObjectDrag> ZMakeMoveDrag(CZDraggedObjects* objects);
std::unique_ptr<CZObjectDrag> ZMakeTurnDrag(CZDraggedObjects* objects, float angleDivisor);
std::unique_ptr<CZObjectDrag> ZMakeScaleDrag(CZDraggedObjects* objects);
