// Finds the objects that are visible in a rectangle of a view.
//
// It redraws the world with a unique colour for every object, and counts the pixels of each colour. The hits
// are kept until the next pick.
#pragma once

#include <vector>

#include "core/flex_array.h"
#include "render_gl/graph_port.h"

class CZCameraOptions;
class CZFramework;
class CZViewer3D;
class CZViewerSet;

class CZPicker {
public:
    CZPicker() = default;
    CZPicker(const CZPicker&) = delete;
    CZPicker& operator=(const CZPicker&) = delete;

    void Bind(CZFramework* framework, CZViewerSet* viewerSet);
    void Unbind();

    // (x, y) is the centre of the rectangle, with y counted from the top. The pass index of the options is
    // the pick mode.
    void Pick(CZViewer3D* viewer, CZCameraOptions* options, int x, int y, int width, int height);
    void Reset();

    CZObject* GetObjectWithMostPixels() const;  // the first one in a tie, null without hits
    CZEntityPtrFArray* GetEntityList();         // each object that was hit, in the order of drawing

private:
    IZGraphPort3D* ChoosePort(CZViewer3D* viewer, int* clearKind);
    void DrawPickables(const CZCameraOptions& options, IZGraphPort3D* port);

    CZFramework* m_framework = nullptr;
    CZViewerSet* m_viewerSet = nullptr;
    IZGraphPort3D* m_memoryPort = nullptr;  // for viewers whose own port can't draw offscreen
    std::vector<CZPickHit> m_hits;
    CZEntityPtrFArray m_entities;
    bool m_entitiesValid = false;
};
