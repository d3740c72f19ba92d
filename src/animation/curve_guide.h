// Computes the place and orientation of an object on a curve in the scene.
//
// A place on the curve is either a fraction of its length or a number of control points.
#pragma once

#include "core/vectors.h"
#include "geometry/curve.h"

class CZFullKS;
class CZOrientation;

class CZCurveGuide {
public:
    struct Settings {
        float tolerance = 0;  // the distance that an object may have from the curve
        bool orient = false;
        CZVector3 axis{1, 0, 0};  // this and the up axis in the object's frame
        int cornerTangent = kZTangentAverage;
        CZVector3 upAxis{0, 1, 0};
        int upMode = 0;  // an EZCurveUpMode
        CZVector3 upPoint{0, 0, 0};
        CZVector3 upVector{0, 1, 0};
    };

    // Whether there is a curve that has points.
    bool HasCurve() const;
    float FindNearest(const CZVector3& worldPoint, bool byLength) const;
    CZVector3 GetTangent(float place, bool byLength) const;
    // Returns false, without an orientation, if the object isn't to be turned or can't be.
    bool GetPose(CZFullKS* object, float place, bool byLength, CZVector3* position,
                 CZOrientation* orientation) const;

    Settings settings;
    CZCurve* curve = nullptr;
    CZFullKS* state = nullptr;  // of the curve

private:
    CZVector3 KeepNear(const CZVector3& curvePoint, const CZVector3& position) const;
};
