// An object as a tree of oriented boxes, to test whether moving objects collide.
//
// The root is the object's own box. If the object is a group that contains obstacles, each child gets a node,
// too, so that the empty parts of the group can be entered. A tree is built from the object's pose and can
// then be placed elsewhere, as often as needed.
//
// Overlaps smaller than the tolerance don't count, so that objects can touch. Boxes thinner than that still
// collide: an axis along which their centres are closer than the tolerance doesn't separate them.
#pragma once

#include <vector>

#include "core/matrix3.h"
#include "core/vectors.h"

class CZObject;

// A range of lengths.
struct CZSpan {
    double low = 0;
    double high = 0;
};

class CZOBBNode {
public:
    // Empty when the object is missing, hidden, or a macro object that is no obstacle.
    explicit CZOBBNode(CZObject* object);

    bool HasBox() const { return m_half.x >= 0; }
    // The centre of the box as last placed, and the radius of the sphere around it.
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
    // Relative to the parent node or, for the root, to the object's own frame.
    CZVector3 m_offset;
    CZMatrix3 m_relative;
    std::vector<CZOBBNode> m_children;
};

// Whether two trees overlap at their present places.
bool ZTreesOverlap(const CZOBBNode& a, const CZOBBNode& b, float tolerance);
// A distance that the points of one tree can move in any direction without overlapping the other; 0 or less
// when the trees already overlap. The actual distance may be larger.
double ZGetTreeClearance(const CZOBBNode& a, const CZOBBNode& b, float tolerance);
// Appends the lengths, from 0 to the given one, at which the first tree overlaps the second when it moves
// along a unit direction. The spans may overlap each other.
void ZSweepTree(const CZOBBNode& moving, const CZOBBNode& obstacle, float tolerance,
                const double direction[3], double length, std::vector<CZSpan>* overlaps);
