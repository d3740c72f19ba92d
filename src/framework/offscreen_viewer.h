// A 3D viewer that draws into memory, for exported pictures. The frame loop ignores it: to get a picture,
// give it a camera, attach it, render, and detach it again.
#pragma once

#include "framework/viewer3d.h"

class CZOffscreenViewer : public CZKindOf<CZViewer3D, kZClassOffscreenViewer> {
public:
    bool IsOffscreen() const override { return true; }

    int Init(bool createAxisLabels, CZFramework* framework);
    // Makes a memory port. besidePort is the port of the viewer that shows the scene, or null; it must exist
    // until Detach.
    int AttachBeside(IZGraphPort3D* besidePort, int width, int height);
    void Detach();

private:
    IZGraphPort3D* m_besidePort = nullptr;
    int m_savedAntialiasMode = 0;  // of besidePort
};
