// Places the children of a group along a curve, each through its own pose mixer, and can keep them apart.
//
// An object that overlaps another is pushed aside, returns to its last place, or moves to the nearest free
// one. Only updates change the list of children. While the framework deletes some of them, it asks for inputs
// and outputs, so deleted children leave empty records until the next update.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "core/box.h"
#include "core/flex_array.h"
#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"

class CZCompositeObject;
class CZCurveCns;
class CZCurveGuide;
class CZFullKS;
class CZObject;
class CZPoseMixer;

// One of the placed objects.
class CZCurveCnsedObjInfo {
public:
    // A place on the curve, with the object's pose and box there.
    struct Place {
        float param = 0;  // in control points
        CZVector3 position;
        CZOrientation orientation;
        CZBox3D box;  // in the world
    };

    CZCurveCnsedObjInfo(CZObject* newObject, CZPoseMixer* newMixer);

    // All return null if the entity was deleted.
    CZObject* GetObject() const;
    CZFullKS* GetKS() const;
    CZPoseMixer* GetMixer() const;
    bool IsAlive() const { return object.GetEntity() && state.GetEntity() && mixer.GetEntity(); }

    CZEntityAddr object;
    CZEntityAddr state;
    CZEntityAddr mixer;
    Place place;
    float lastFreeParam = -1;    // its last place without an overlap; negative for none
    CZBox3D localBox;            // the object's own box when last measured
    int boxesTaken = 0;          // measured since the object was complete
    CZMatrix4 inversePlacement;  // of the last pose given to the object
    bool needsPlacement = true;
    bool visible;
};

class CZCurveLayout {
public:
    using Info = CZCurveCnsedObjInfo;

    struct Settings {
        bool keepApart = false;
        float searchStep = 1;
        float snapBackDistance = 12;
        bool resolveOverlaps = true;
        bool cacheBoxes = true;
    };

    // The constraint belongs to the group. It registers with all entities in the records.
    CZCurveLayout(CZCurveCns& constraint, const CZCurveGuide& guide)
        : m_constraint(constraint), m_guide(guide) {}

    CZCompositeObject* GetGroup() const;  // null when the constraint belongs to something else
    int GetCount() const { return int(m_objects.size()); }
    const Info* GetInfo(int index) const;  // null when any part was deleted

    // Sync updates the list of children. Both return whether it has changed.
    bool Sync();
    bool Update();
    void Clear(bool dropMixers);
    void SetKeepApart(bool on);
    // Computes each child's place on the curve from its pose.
    void FindPlaces();

    // For a deleted pose, and for a mixer that is replaced or deleted; both return false when no record has
    // it.
    bool DropState(const CZEntity* state);
    bool ReplaceMixer(const CZEntity* oldMixer, CZPoseMixer* newMixer);

    // How far an object can move while the objects are kept apart: to the end of the straight part of the
    // curve, or to its neighbour.
    bool GetMoveLimits(CZObject* object, CZVector3* minFree, CZVector3* maxFree) const;

    Settings settings;

private:
    Info* FindInfo(const CZEntity* stateOrMixer) const;
    void InsertInfo(CZObject* child, size_t index);
    void RemoveInfo(size_t index, bool dropMixers);
    bool NoticeCurveChange();
    void NoticeChanges(Info& info, bool curveChanged);
    CZBox3D TakeLocalBox(const Info& info) const;
    void PlaceApart();
    bool PlaceAmong(Info& info, const CZBox3DPtrFArray& boxes);
    Info::Place PlaceAt(const Info& info, float param) const;
    std::optional<Info::Place> FindFreePlace(const Info& info, const CZBox3DPtrFArray& boxes) const;
    std::optional<Info::Place> SearchFreePlace(const Info& info, const CZBox3DPtrFArray& boxes, float step,
                                               bool forward) const;
    void SubmitPlace(Info& info);
    float GetCurveScale() const;
    bool FindStraightStretch(float param, int* first, int* last, CZVector3 ends[2]) const;

    CZCurveCns& m_constraint;
    const CZCurveGuide& m_guide;
    std::vector<std::unique_ptr<Info>> m_objects;
    int m_seenPositions = -1;
    int m_seenTopology = -1;
    int m_seenPose = -1;
};
