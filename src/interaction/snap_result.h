// The result of snapping a dragged object: the pose that it takes when released, and the constraint that will
// hold it there.
//
// Position, orientation and sticky information are independent: a result can have any of them. To undo a
// drag, the result holds the original position, and asks to restore the old sticky constraints.
#pragma once

#include "core/orientation.h"
#include "core/vectors.h"

class CZObject;
class IZUniverseMgr;

// The constraint for a snapped object: none, a pose constraint for a point (kZClassPoseCns), a contour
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

    // Only the first one set is kept.
    bool HasStickyInfo() const { return m_sticky.kind != 0; }
    const CZStickyInfo& GetStickyInfo() const { return m_sticky; }
    void SetStickyInfo(const CZStickyInfo& info) {
        if (m_sticky.kind == 0) m_sticky = info;
    }

    // Whether to undo the drag.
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

// Called after a drag: replaces the object's sticky constraints by one for the match that it snapped to. If
// there is none, keep decides: when set, an undone drag restores the old ones, and any other deletes them.
void ZApplyStickyConstraints(IZUniverseMgr* framework, CZObject* object, const CZSnapResult& result,
                             bool keep);
