// The objects that the user is dragging, the settings of the drag, and the obstacles around them.
#pragma once

#include <memory>
#include <unordered_set>
#include <vector>

#include "core/orientation.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "interaction/collision_set.h"
#include "interaction/manipulator_settings.h"

class CZObject;
class CZObjectPtrFArray;
class CZPoseMixer;

struct CZDragTarget {
    CZDragTarget(CZPoseMixer* newMixer, CZObject* newObject);
    void TakeStart();  // the present pose
    CZPoseMixer* GetMixer() const;
    CZObject* GetObject() const;

    CZEntityAddr mixer;
    CZEntityAddr object;
    CZVector3 startPosition;  // displacements count from here
    CZOrientation startOrientation;
    CZVector3 startScale;
    CZVector3 dragStartPosition;  // at the start of the drag
    CZVector3 lastPosition;       // the last pose without a collision
    CZOrientation lastOrientation;
    bool collidable = false;
    float guideStart = 0;         // in the scene's time
    float ownTransparency = 0;    // before the drag
    float givenTransparency = 0;  // 0 while it has its own
};

class CZDraggedObjects {
public:
    std::vector<std::unique_ptr<CZDragTarget>> targets;
    CZManipulatorSettings settings;
    float step = 0;  // a length, an angle in degrees or a factor; 0 for none

    bool IsSingle() const { return targets.size() == 1; }
    // Whether a rotation also changes the positions of the targets.
    bool IsOrbiting() const;
    // For a single target, its own box, with its scale applied; for several, the box around them all in the
    // world.
    void FindBox(CZVector3* size, CZVector3* centre) const;

    // Keeps the target from being moved into obstacles, if it is one itself.
    void AddCollidable(CZDragTarget* target);
    void RemoveCollidable(const CZDragTarget& target);
    CZCollisionSet* GetCollisionSet() const { return m_collisionSet.get(); }  // null before AddCollidable
    bool HasCollision() const;
    // Whether anything could be in the way. Collects the obstacles again when they are stale.
    bool PrepareCollision();
    void MarkObstaclesStale() { m_areObstaclesStale = true; }

    // The start poses of the collidable targets, in the order of the collision set.
    const std::vector<CZVector3>& GetStartPositions() const { return m_startPositions; }
    CZRotationStart GetStartPoses() const { return {m_startPositions, m_startOrientations}; }
    void TakeStarts();        // the present poses
    void ReturnToLastFree();  // takes the last poses without a collision as the new start

private:
    void CollectStartPoses();

    std::unique_ptr<CZCollisionSet> m_collisionSet;
    bool m_areObstaclesStale = false;
    std::vector<CZVector3> m_startPositions;
    std::vector<CZOrientation> m_startOrientations;
};

// Collects objects that move along because constraints tie them to these objects or to macro objects in them.
void ZCollectFollowers(const std::unordered_set<CZObject*>& objects, CZObjectPtrFArray* followers);
