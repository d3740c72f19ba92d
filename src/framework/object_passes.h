// Decides which objects a view shows and with which material, and draws them in passes.
//
// Most view modes use the immediate passes: opaque objects, smooth edges, then transparent objects from back
// to front. The flat modes with outlines sort the objects first, and draw all surfaces before any edge. Texts
// on the screen never hide objects drawn later, so back texts are drawn after all opaque objects, and front
// texts last. Nothing hides tooltips, not even the guides of a drag.
#pragma once

#include "core/flex_array.h"

class CZCamera;
class CZCameraOptions;
class CZMaterial;
class CZObject;
class CZViewerSet;
class IZGraphPort3D;
enum EZObjectClass : int;  // how an object takes part

// The view mode that OpenGL uses: the camera's, or the world's while the camera is ray tracing.
int ZGetDrawnViewMode(const CZCameraOptions& options);

// Whether the object or its state is selected in an editor.
bool ZIsObjectSelected(const CZObject* object);
bool ZIsObjectVisible(const CZCameraOptions& options, CZObject* object, bool selected, bool internalView);
CZMaterial* ZGetObjectMaterial(const CZCameraOptions& options, CZObject* object);

// For its lifetime, the port draws in the object's own frame, or on the screen for billboards.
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

// Saves these states of the port and restores them at the end.
class CZPortStates {
public:
    explicit CZPortStates(IZGraphPort3D* port);
    CZPortStates(const CZPortStates&) = delete;
    ~CZPortStates();

private:
    IZGraphPort3D* m_port;
    bool m_lighting, m_colorMaterial, m_transparency, m_depthWrite;
};

// The objects of a frame, sorted by how they are drawn. The lists are kept between frames to reuse their
// memory.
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

    // Run all passes. ZIsBatchedMode tells which of the two a view mode needs.
    void DrawImmediate(const CZObjectPtrFArray& objects);
    void DrawBatched(const CZObjectPtrFArray& objects);

    // Draw a list in its order. The first lights each object as its material asks; the second leaves lighting
    // to the caller, and draws only objects with the drawn mark.
    void DrawObjectList(const CZObjectPtrFArray& list);
    void DrawListSolid(const CZObjectPtrFArray& list) { DrawListSolid(list, kWhole); }
    // Draws the tooltips of what the frame shows, over everything else.
    void DrawTooltips();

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
    void DrawOpaquePoints(CZObject* object, CZMaterial* material);
    void AddTooltip(CZObject* object);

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
    CZObjectPtrFArray m_tooltips;  // objects with a tooltip to draw
    bool m_internalView;
};
