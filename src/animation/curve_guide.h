// Where an object belongs on a curve that lies in the scene, and how it stands there.
//
// Places on the curve are told in one of two ways: as a part of its length, or by counting control points.
#pragma once

#include "core/vectors.h"
#include "geometry/curve.h"

class CZFullKS;
class CZOrientation;

class CZCurveGuide {
public:
    struct Settings {
        float tolerance = 0;  // how far from the curve an object may be
        bool orient = false;
        CZVector3 axis{1, 0, 0};  // this and the up axis in the object's frame
        int cornerTangent = kZTangentAverage;
        CZVector3 upAxis{0, 1, 0};
        int upMode = 0;  // an EZCurveUpMode
        CZVector3 upPoint{0, 0, 0};
        CZVector3 upVector{0, 1, 0};
    };

    // Whether there is a curve with its points.
    bool HasCurve() const;
    float FindNearest(const CZVector3& worldPoint, bool byLength) const;
    CZVector3 GetTangent(float place, bool byLength) const;
    // False, with no orientation, when the object isn't to turn or can't.
    bool GetPose(CZFullKS* object, float place, bool byLength, CZVector3* position,
                 CZOrientation* orientation) const;

    Settings settings;
    CZCurve* curve = nullptr;
    CZFullKS* state = nullptr;  // of the curve

private:
    CZVector3 KeepNear(const CZVector3& curvePoint, const CZVector3& position) const;
};
