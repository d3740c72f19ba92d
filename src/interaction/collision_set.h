// Keeps dragged objects from moving into others.
//
// The set holds moving objects and obstacles, each as a tree of oriented boxes. A test places the moving
// trees where a drag would put them and checks whether they overlap an obstacle; the allowed moves and turns
// are found that way. Obstacles keep the place at which they were collected. Deleted objects are skipped.
//
//     CZCollisionSet set;
//     set.SetTolerance(framework);
//     set.AddMovingObject(object);
//     set.CollectObstacles(framework);
//     set.RespondTranslation(startPositions, &displacement);
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "core/orientation.h"
#include "core/plane_and_lines.h"
#include "core/vectors.h"
#include "interaction/obb_tree.h"

class CZObject;
class CZObjectPtrFArray;
class IZUniverseMgr;

// The poses of the moving objects at the start of the drag, one entry for each in their order.
struct CZRotationStart {
    std::span<const CZVector3> positions;
    std::span<const CZOrientation> orientations;
};

// A turn of the moving objects: about a common centre, or each about its own position.
struct CZOrbit {
    bool on = false;
    CZVector3 centre;
};

class CZCollisionSet {
public:
    CZCollisionSet();
    CZCollisionSet(const CZCollisionSet&) = delete;
    CZCollisionSet& operator=(const CZCollisionSet&) = delete;
    ~CZCollisionSet();

    void SetTolerance(IZUniverseMgr* framework);
    void AddMovingObject(CZObject* object);
    void RemoveMovingAt(int index);
    int GetMovingCount() const;
    CZObject* GetMovingObject(int index) const;  // null if deleted
    int FindMoving(const CZObject* object) const;
    // Collects the topmost macro objects that are obstacles, except the moving objects, the groups that hold
    // them, and the followers that move along.
    void CollectObstacles(IZUniverseMgr* framework, const CZObjectPtrFArray* followers = nullptr);
    int GetObstacleCount() const;
    void ClearMoving();
    void ClearObstacles();
    void Clear();

    // These place the moving objects for a test. Lists of the wrong length are ignored.
    void PlaceTranslated(std::span<const CZVector3> startPositions, const CZVector3& displacement);
    void PlaceRotated(const CZRotationStart& start, const CZOrbit& orbit, const CZOrientation& rotation);
    void PlaceMoving(int index, const CZVector3& position, const CZOrientation& orientation);

    // Whether any moving object overlaps an obstacle at its present place.
    bool Collides() const;
    // Sets or clears kZMOColliding on the moving objects; with pairwise, collisions with each other count
    // too.
    void UpdateCollisionFlags(bool pairwise);

    // Shortens a displacement so that its end is free, then slides along the obstacle. A displacement that
    // starts inside an obstacle isn't shortened. If the objects must stay in a convex space, limit returns
    // the nearest displacement that ends in it.
    using Limit = std::function<CZVector3(const CZVector3& displacement)>;
    void RespondTranslation(std::span<const CZVector3> startPositions, CZVector3* displacement,
                            const Limit& limit = std::identity());
    // Reduces a rotation to the free part of the way. If angleStep (in radians) is above 0, the angle is a
    // multiple of it.
    void ApproachRotation(const CZRotationStart& start, const CZOrbit& orbit, float angleStep,
                          CZOrientation* rotation);

private:
    struct Member;

    // Members sorted along one axis, to find those near a place without visiting all of them.
    class Row {
    public:
        void Set(const std::vector<std::unique_ptr<Member>>& members);
        // Calls the function with the index of each member within reach, until it returns true.
        template <class F>
        bool FindNear(const CZVector3& centre, float reach, const F& function) const;

    private:
        struct Entry {
            CZVector3 centre;
            float radius;
            size_t member;
        };
        std::vector<Entry> m_entries;
        int m_axis = 0;
        float m_largestRadius = 0;
    };

    template <class F>
    void ForEachPair(double distance, const F& function) const;
    float GetReach(const Member& member, double distance) const;
    void Sweep(const CZVector3& way);
    bool IsBlocked(double length) const;
    double BackOff() const;
    double Advance() const;
    template <class F>
    double Bisect(double free, double blocked, double tolerance, const F& isBlocked) const;
    void GetSlideAxes(CZVector3 axes[3]) const;
    double GetFreeAngle(const CZOrbit& orbit) const;

    std::vector<std::unique_ptr<Member>> m_moving;
    std::vector<std::unique_ptr<Member>> m_obstacles;
    Row m_obstacleRow;
    float m_tolerance = 0.01f;

    // The last sweep: its length, and the stretches at which moving objects overlap obstacles.
    double m_length = 0;
    std::vector<CZSpan> m_overlaps;
};
