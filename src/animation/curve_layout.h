// Places the children of a group along a curve, each through a pose mixer of its own, and can keep them
// apart.
//
// What overlaps another is pushed aside, goes back to where it was, or to the nearest free place. The list of
// the children is brought up to date by each update; until then it is only read, and those that have gone
// leave empty records, since the framework asks for inputs and outputs while it deletes some of them.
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
    // A place on the curve, and what the object looks like there.
    struct Place {
        float param = 0;  // counts control points
        CZVector3 position;
        CZOrientation orientation;
        CZBox3D box;  // in the world
    };

    CZCurveCnsedObjInfo(CZObject* newObject, CZPoseMixer* newMixer);

    // Each is null once that has gone.
    CZObject* GetObject() const;
    CZFullKS* GetKS() const;
    CZPoseMixer* GetMixer() const;
    bool IsAlive() const { return object.GetEntity() && state.GetEntity() && mixer.GetEntity(); }

    CZEntityAddr object;
    CZEntityAddr state;
    CZEntityAddr mixer;
    Place place;
    float lastFreeParam = -1;    // where it stood last without meeting another; negative for none
    CZBox3D localBox;            // the object's own, as last taken
    int boxesTaken = 0;          // since all of the object has come
    CZMatrix4 inversePlacement;  // of the pose in which it was placed last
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

    // The constraint sits on the group, and joins the lists of all that the records name.
    CZCurveLayout(CZCurveCns& constraint, const CZCurveGuide& guide)
        : m_constraint(constraint), m_guide(guide) {}

    CZCompositeObject* GetGroup() const;  // null when the constraint sits on something else
    int GetCount() const { return int(m_objects.size()); }
    const Info* GetInfo(int index) const;  // null for one that has lost a part

    // Takes the children as they are now; answers whether the list changed, as the update does.
    bool Sync();
    bool Update();
    void Clear(bool dropMixers);
    void SetKeepApart(bool on);
    // Takes each child to be where its pose is.
    void FindPlaces();

    // Give up a pose or a mixer that goes, or move on to another; false when no record has it.
    bool DropState(const CZEntity* state);
    bool ReplaceMixer(const CZEntity* oldMixer, CZPoseMixer* newMixer);

    // How far an object can go while they are kept apart: up to the end of the straight stretch of the curve
    // on which it stands, or to its neighbour.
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
