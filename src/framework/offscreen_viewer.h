// A 3D viewer that draws out of sight, for exported pictures. The frame loop never draws it: whoever wants
// a picture gives it a camera, attaches it, renders, and detaches it again.
#pragma once

#include "framework/viewer3d.h"

class CZOffscreenViewer : public CZKindOf<CZViewer3D, kZClassOffscreenViewer> {
public:
    bool IsOffscreen() const override { return true; }

    int Init(bool createAxisLabels, CZFramework* framework);
    // Makes a memory port. besidePort, which may be null, is that of the viewer whose scene is drawn;
    // it has to last until Detach.
    int AttachBeside(IZGraphPort3D* besidePort, HWND besideWindow, int width, int height, int minSamples,
                     int maxSamples);
    void Detach();

private:
    IZGraphPort3D* m_besidePort = nullptr;
    int m_savedAntialiasMode = 0;  // of that port
};
