// What a dragged object has snapped to: the pose that it takes when it is let go, and the constraint that is
// to hold it there.
//
// Position, orientation and sticky information stand apart: a result can have any of them. A drag that is to
// be undone has the position where it began, and asks to give the old sticky constraints back.
#pragma once

#include "core/orientation.h"
#include "core/vectors.h"

class CZObject;
class IZUniverseMgr;

// The constraint that holds a snapped object: none, a pose constraint for a point (kZClassPoseCns), a contour
// constraint for a face (kZClassContourCns).
struct CZStickyInfo {
    int kind = 0;
    CZObject* target = nullptr;
    int face = 7;  // of the target's box
    float snapDistance = 0;
    float unsnapDistance = 0;
};

class CZSnapResult {
public:
    void Clear() { *this = {}; }

    bool HasPosition() const { return m_hasPosition; }
    const CZVector3& GetPosition() const { return m_position; }
    void SetPosition(const CZVector3& position) {
        m_hasPosition = true;
        m_position = position;
    }
    bool HasOrientation() const { return m_hasOrientation; }
    const CZOrientation& GetOrientation() const { return m_orientation; }
    void SetOrientation(const CZOrientation& orientation) {
        m_hasOrientation = true;
        m_orientation = orientation;
    }

    // The first one that is set stays.
    bool HasStickyInfo() const { return m_sticky.kind != 0; }
    const CZStickyInfo& GetStickyInfo() const { return m_sticky; }
    void SetStickyInfo(const CZStickyInfo& info) {
        if (m_sticky.kind == 0) m_sticky = info;
    }

    // Whether the drag is undone.
    bool IsRevert() const { return m_revert; }
    void SetRevert(bool on) { m_revert = on; }

private:
    bool m_hasPosition = false;
    bool m_hasOrientation = false;
    bool m_revert = false;
    CZVector3 m_position;
    CZOrientation m_orientation;
    CZStickyInfo m_sticky;
};

// After a drag: replaces the object's sticky constraints by what it has snapped to. Without such a match, and
// with keep, an undone drag gives the old ones back, and any other drops them.
void ZApplyStickyConstraints(IZUniverseMgr* framework, CZObject* object, const CZSnapResult& result,
                             bool keep);
