// The objects that OpenGL draws along with a traced picture: stand-ins for those not traced yet, those that
// the user is moving, and those that the ray tracer leaves out, such as curves, pictures and texts.
#pragma once

#include "core/flex_array.h"

class CZCameraOptions;
class CZObjectPasses;
class CZProcessor;
class CZWorld;
class IZGraphPort3D;

class CZTracedSurroundings {
public:
    // The objects drawn first: stand-ins, or those that the user is moving.
    CZObjectPtrFArray& GetFirst() { return m_first; }
    // These sort the objects by the marks of ZMarkObjectsForRayTracing.
    void AddTraced(const CZWorld& world);
    void AddOthers(const CZCameraOptions& options, const CZWorld& world);

    bool IsEmpty() const;

    void DrawFirst(const CZCameraOptions& options, IZGraphPort3D* port, CZObjectPasses* passes) const;
    // pending is the processor with which the user moves something, or null.
    void DrawOthers(const CZCameraOptions& options, IZGraphPort3D* port, CZObjectPasses* passes,
                    CZProcessor* pending) const;

private:
    struct Sorted {
        CZObjectPtrFArray opaque;
        CZObjectPtrFArray transparent;  // from back to front
        CZObjectPtrFArray texts;        // on the screen, drawn last

        void Add(const CZCameraOptions& options, CZObject* object);
    };

    CZObjectPtrFArray m_first;
    Sorted m_others;
};

// Draws only the depth of the traced objects, so that they hide objects behind them.
void ZDrawDepthOnly(const CZCameraOptions& options, IZGraphPort3D* port, const CZWorld& world);
