// How far an object can be moved along its axes before it meets an obstacle.
#pragma once

class CZFullKS;
class CZObject;
class CZObjectPtrFArray;
struct CZBox3D;
struct CZVector3;

// Narrows the limits lower and upper by one obstacle, in the frame of the reference state.
void ZCollectObstacleBounds(const CZFullKS& reference, const CZFullKS& obstacle, const CZBox3D& obstacleBox,
                            const CZVector3& referenceMin, const CZVector3& referenceMax,
                            const CZVector3& margin, CZVector3* lower, CZVector3* upper);

// The free way of an object, and of everything that moves with it, among the obstacles of a list; the
// largest float where nothing is in the way. False for an object that isn't an obstacle itself.
bool ZComputeFreeSpace(CZObject* object, const CZObjectPtrFArray& objects, float margin, CZVector3* minFree,
                       CZVector3* maxFree);

// What the object's parameters answer: the way that is free on each side, or -1 for an object that has no
// answer.
void ZGetObjectFreeSpace(CZObject* object, CZVector3* minFree, CZVector3* maxFree);
