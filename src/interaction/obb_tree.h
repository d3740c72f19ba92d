// An object as a tree of oriented boxes, for tests whether objects that are moved run into each other.
//
// The root is the object's own box. A group that holds obstacles has a node for each of its children too: it
// can be entered where it is empty. A tree is built from the object's pose and can then be placed elsewhere,
// as often as needed.
//
// Boxes may run into each other by less than the tolerance, so that objects can touch. When their centres are
// nearer than the tolerance along the only direction that would part them, they overlap all the same.
#pragma once

#include <vector>

#include "core/matrix3.h"
#include "core/vectors.h"

class CZObject;

// The lengths from low to high.
struct CZSpan {
    double low = 0;
    double high = 0;
};

class CZOBBNode {
public:
    // Empty when the object is missing, hidden, or a macro object that is no obstacle.
    explicit CZOBBNode(CZObject* object);

    bool HasBox() const { return m_half.x >= 0; }
    // Of the box where it was placed last, and of the sphere around it.
    const CZVector3& GetCentre() const { return m_centre; }
    float GetRadius() const { return m_radius; }
    const CZMatrix3& GetAxes() const { return m_axes; }  // in columns
    const CZVector3& GetHalfExtents() const { return m_half; }
    const std::vector<CZOBBNode>& GetChildren() const { return m_children; }

    // Moves the object's origin to a position and turns the object.
    void Place(const CZVector3& position, const CZMatrix3& orientation);

private:
    CZOBBNode() = default;
    void Build(CZObject* object, const CZVector3& position, const CZMatrix3& orientation);

    CZVector3 m_centre;
    float m_radius = 0;
    CZVector3 m_half{-1, 0, 0};  // without a box x is -1
    CZMatrix3 m_axes;
    // From the frame of the parent node, or for the root from the object's own.
    CZVector3 m_offset;
    CZMatrix3 m_relative;
    std::vector<CZOBBNode> m_children;
};

// Whether two trees overlap as they are placed.
bool ZTreesOverlap(const CZOBBNode& a, const CZOBBNode& b, float tolerance);
// How far the points of one tree may move in any direction before it can overlap the other; 0 or less when
// it does already. The real distance may be longer.
double ZGetTreeClearance(const CZOBBNode& a, const CZOBBNode& b, float tolerance);
// Appends at which lengths the first tree overlaps the second when it moves along a unit direction, between 0
// and a greatest length. The spans may overlap each other.
void ZSweepTree(const CZOBBNode& moving, const CZOBBNode& obstacle, float tolerance,
                const double direction[3], double length, std::vector<CZSpan>* overlaps);
