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

// How far an object, with everything that moves with it, can go each way before it meets an obstacle of the
// list; FLT_MAX where nothing is in the way. Returns false when the object is no obstacle itself.
bool ZComputeFreeSpace(CZObject* object, const CZObjectPtrFArray& objects, float margin, CZVector3* minFree,
                       CZVector3* maxFree);

// The free distances that the object's parameters report; -1 when there is no answer.
void ZGetObjectFreeSpace(CZObject* object, CZVector3* minFree, CZVector3* maxFree);
