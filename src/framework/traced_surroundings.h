// What OpenGL draws around a traced picture: stand-ins for what isn't traced yet, what the user moves, and
// what the ray tracer leaves to it, such as curves, pictures and texts.
#pragma once

#include "core/flex_array.h"

class CZCameraOptions;
class CZObjectPasses;
class CZProcessor;
class CZWorld;
class IZGraphPort3D;

class CZTracedSurroundings {
public:
    // Drawn first: stand-ins, or what the user moves.
    CZObjectPtrFArray& GetFirst() { return m_first; }
    // By the marks of ZMarkObjectsForRayTracing.
    void AddTraced(const CZWorld& world);
    void AddOthers(const CZCameraOptions& options, const CZWorld& world);

    bool IsEmpty() const;

    void DrawFirst(const CZCameraOptions& options, IZGraphPort3D* port, CZObjectPasses* passes) const;
    // pending is the processor by which the user moves something, or null.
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

// Lays down the depth of what a traced picture shows: it hides what lies behind it.
void ZDrawDepthOnly(const CZCameraOptions& options, IZGraphPort3D* port, const CZWorld& world);
