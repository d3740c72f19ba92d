// What a drag works on: the objects that the user holds, the settings, and the obstacles around them.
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
    CZVector3 startPosition;  // from which displacements count
    CZOrientation startOrientation;
    CZVector3 startScale;
    CZVector3 dragStartPosition;  // where the user took hold of it
    CZVector3 lastPosition;       // the last pose without a collision
    CZOrientation lastOrientation;
    bool collidable = false;
    float guideStart = 0;         // in the scene's time
    float ownTransparency = 0;    // from before the drag
    float givenTransparency = 0;  // 0 when it has its own
};

class CZDraggedObjects {
public:
    std::vector<std::unique_ptr<CZDragTarget>> targets;
    CZManipulatorSettings settings;
    float step = 0;  // a length, an angle in degrees or a factor; 0 for none

    bool IsSingle() const { return targets.size() == 1; }
    // Whether a turn changes their places, too.
    bool IsOrbiting() const;
    // The box of a single target has the size that its scale gives it, in its own frame; that of several is
    // one in the world.
    void FindBox(CZVector3* size, CZVector3* centre) const;

    // Targets that are obstacles stay out of others.
    void AddCollidable(CZDragTarget* target);
    void RemoveCollidable(const CZDragTarget& target);
    CZCollisionSet* GetCollisionSet() const { return m_collisionSet.get(); }  // null without a collidable one
    bool HasCollision() const;
    // Whether something could be in the way now. It is collected anew where that is due.
    bool PrepareCollision();
    void MarkObstaclesStale() { m_areObstaclesStale = true; }

    // The start poses of the collidable targets, in the order of the collision set.
    const std::vector<CZVector3>& GetStartPositions() const { return m_startPositions; }
    CZRotationStart GetStartPoses() const { return {m_startPositions, m_startOrientations}; }
    void TakeStarts();        // the present poses
    void ReturnToLastFree();  // the last poses without a collision take their place

private:
    void CollectStartPoses();

    std::unique_ptr<CZCollisionSet> m_collisionSet;
    bool m_areObstaclesStale = false;
    std::vector<CZVector3> m_startPositions;
    std::vector<CZOrientation> m_startOrientations;
};

// What is tied to the objects or to macro objects in them, and so moves along.
void ZCollectFollowers(const std::unordered_set<CZObject*>& objects, CZObjectPtrFArray* followers);
