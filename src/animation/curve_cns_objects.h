// One of the objects that a curve constraint places along its curve.
#pragma once

#include "core/box.h"
#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"

class CZFullKS;
class CZObject;
class CZPoseMixer;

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
