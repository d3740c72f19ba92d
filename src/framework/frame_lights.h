// The lights of one frame: light objects, emissive shapes, and openings to the sky.
#pragma once

#include <vector>

class CZCameraOptions;
class CZLightSourceInfo;
class CZViewerSet;
class IZGraphPort3D;

// The most lights that one frame can use.
constexpr int kZMaxViewerLights = 64;

class CZFrameLights {
public:
    CZFrameLights();
    ~CZFrameLights();

    // Collects the lights and enters them into the options that the frame is drawn with.
    void CollectLights(const CZViewerSet& viewerSet, CZCameraOptions* options);
    // Sets as many lights on the port as it supports.
    void SendLights(IZGraphPort3D* port) const;

private:
    std::vector<CZLightSourceInfo> m_lights;  // kZMaxViewerLights entries
    int m_count = 0;
};

// Whether objects are lit in the view mode.
bool ZViewModeUsesLights(const CZCameraOptions& options);
