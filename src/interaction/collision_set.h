// Keeps dragged objects out of others.
//
// The set holds moving objects and obstacles, each as a tree of oriented boxes. A test places the moving
// trees where a drag would bring them and asks whether one of them overlaps an obstacle; from that follow how
// far a move may go and how far a turn. Obstacles stand where they stood when they were collected. Objects
// that are deleted meanwhile take no part any more.
//
//     CZCollisionSet set;
//     set.SetTolerance(framework);
//     set.AddMovingObject(object);
//     set.CollectObstacles(framework);
//     set.RespondTranslation(startPositions, &displacement);
#pragma once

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

// Where the moving objects stood when the drag began, one entry for each in their order.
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
    CZObject* GetMovingObject(int index) const;  // null when it is gone
    int FindMoving(const CZObject* object) const;
    // The topmost macro objects that are obstacles, but for the moving objects, what holds them, and others
    // that move along.
    void CollectObstacles(IZUniverseMgr* framework, const CZObjectPtrFArray* followers = nullptr);
    int GetObstacleCount() const;
    void ClearMoving();
    void ClearObstacles();
    void Clear();

    // Placing the moving objects for a test. Lists of another length place nothing.
    void PlaceTranslated(std::span<const CZVector3> startPositions, const CZVector3& displacement);
    void PlaceRotated(const CZRotationStart& start, const CZOrbit& orbit, const CZOrientation& rotation);
    void PlaceMoving(int index, const CZVector3& position, const CZOrientation& orientation);

    // Whether a moving object, as it is placed, overlaps an obstacle.
    bool Collides() const;
    // Marks the moving objects that collide (kZMOColliding); pairwise also with each other.
    void UpdateCollisionFlags(bool pairwise);

    // Shortens a displacement until it is free, and slides on along the obstacle. One that starts in an
    // obstacle stays as it is.
    void RespondTranslation(std::span<const CZVector3> startPositions, CZVector3* displacement);
    // Turns as far as the way is free, in steps of the angle (in radians) when that is above 0.
    void ApproachRotation(const CZRotationStart& start, const CZOrbit& orbit, float angleStep,
                          CZOrientation* rotation);

private:
    struct Member;

    // Where members stand, in the order of one coordinate: those near a place are found without a look at
    // all others.
    class Row {
    public:
        void Set(const std::vector<std::unique_ptr<Member>>& members);
        // Hands the function the index of each one that comes within reach, until it answers true.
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

    // Of the last sweep: its length, and where the moving objects overlap obstacles on the way.
    double m_length = 0;
    std::vector<CZSpan> m_overlaps;
};
