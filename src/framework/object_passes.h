// Which objects a view shows, with which material, and the passes in which a frame draws them.
//
// Most view modes use the immediate passes: opaque objects, smooth edges, transparent objects from the back.
// The flat modes with outlines sort the objects first, and draw all surfaces before any edge. Texts on the
// screen hide nothing that comes after them, so those at the back wait for all opaque objects, and those in
// front for everything.
#pragma once

#include "core/flex_array.h"

class CZCamera;
class CZCameraOptions;
class CZMaterial;
class CZObject;
class CZViewerSet;
class IZGraphPort3D;
enum EZObjectClass : int;  // how an object takes part

// The view mode in which OpenGL draws: that of the camera, or of the world while the camera ray traces.
int ZGetDrawnViewMode(const CZCameraOptions& options);

// Whether an editor has selected it or its place.
bool ZIsObjectSelected(const CZObject* object);
bool ZIsObjectVisible(const CZCameraOptions& options, CZObject* object, bool selected, bool internalView);
CZMaterial* ZGetObjectMaterial(const CZCameraOptions& options, CZObject* object);

// While one lives, the port draws in the object's own frame, or on the screen for an object that lies there.
class CZObjectPlace {
public:
    CZObjectPlace(const CZCameraOptions& options, CZObject* object, IZGraphPort3D* port);
    CZObjectPlace(const CZObjectPlace&) = delete;
    ~CZObjectPlace();

private:
    const CZCameraOptions& m_options;
    CZObject* m_object;
    IZGraphPort3D* m_port;
};

// Shows or hides the shape of the camera's clip box.
void ZShowClipBox(CZCamera* camera, bool on);

// While one lives, these states of the port may change: they come back as they were.
class CZPortStates {
public:
    explicit CZPortStates(IZGraphPort3D* port);
    CZPortStates(const CZPortStates&) = delete;
    ~CZPortStates();

private:
    IZGraphPort3D* m_port;
    bool m_lighting, m_colorMaterial, m_transparency, m_depthWrite;
};

// The objects of one frame by the way they are drawn. The lists outlive the frame to keep their memory.
struct CZObjectLists {
    CZObjectPtrFArray opaqueMeshes;
    CZObjectPtrFArray transparent;
    CZObjectPtrFArray invisible;
    CZObjectPtrFArray others;
    CZObjectPtrFArray backTexts;
    CZObjectPtrFArray frontTexts;
};

// Whether a view mode sorts its objects first.
bool ZIsBatchedMode(int viewMode);

class CZObjectPasses {
public:
    CZObjectPasses(const CZViewerSet& viewerSet, const CZCameraOptions& options, IZGraphPort3D* port,
                   CZObjectLists* lists);

    // All passes. The view mode tells which.
    void DrawImmediate(const CZObjectPtrFArray& objects);
    void DrawBatched(const CZObjectPtrFArray& objects);

    // Lists in their order. The first lights each object as its material asks; the second leaves that to the
    // caller, and draws only what carries the drawn mark.
    void DrawObjectList(const CZObjectPtrFArray& list);
    void DrawListSolid(const CZObjectPtrFArray& list) { DrawListSolid(list, kWhole); }

private:
    enum EZListMode : int { kWhole = 0, kTooltipsOnly = 1, kSurfacesOnly = 2, kEdgesOnly = 3 };

    // One object.
    CZMaterial* ChooseMaterial(CZObject* object) const;
    EZObjectClass ClassifyObject(CZObject* object, const CZMaterial* material) const;
    bool UsesLighting(CZObject* object, const CZMaterial* material) const;
    bool WantsSmoothEdges(const CZObject* object) const;
    bool UsesEdgeSmoothing(CZObject* object, EZListMode mode) const;
    bool HasLinePass(CZObject* object, const CZMaterial* material) const;
    bool IsInEdgePass(CZObject* object, const CZMaterial* material) const;
    bool TestVisibility(CZObject* object);
    void DrawObject(const CZCameraOptions& options, CZObject* object, CZMaterial* material,
                    float transparency);
    void DrawTooltip(CZObject* object);

    // Passes.
    bool DrawOpaque(const CZObjectPtrFArray& objects);
    void DrawEdges(const CZObjectPtrFArray& objects);
    void DrawTransparent(const CZObjectPtrFArray& objects);
    void SortObjects(const CZObjectPtrFArray& objects);
    void DrawSortedObjects();
    void DrawListSolid(const CZObjectPtrFArray& list, EZListMode mode);
    void DrawListSurfacesAndEdges(const CZObjectPtrFArray& list, EZListMode mode);

    const CZViewerSet& m_viewerSet;
    const CZCameraOptions& m_options;
    CZCamera* m_camera;
    IZGraphPort3D* m_port;
    CZObjectLists& m_lists;
    bool m_internalView;
};
