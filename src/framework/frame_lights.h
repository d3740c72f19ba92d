// The lights of one frame: lights, shapes that shine, and those that let the sky in.
#pragma once

#include <vector>

class CZCameraOptions;
class CZLightSourceInfo;
class CZViewerSet;
class IZGraphPort3D;

// The lights that one frame can use.
constexpr int kZMaxViewerLights = 64;

class CZFrameLights {
public:
    CZFrameLights();
    ~CZFrameLights();

    // Finds them and enters them into the options, for all that is drawn with these.
    void CollectLights(const CZViewerSet& viewerSet, CZCameraOptions* options);
    // Gives the port as many as it can use.
    void SendLights(IZGraphPort3D* port) const;

private:
    std::vector<CZLightSourceInfo> m_lights;  // kZMaxViewerLights records
    int m_count = 0;
};

// Whether the mode in which a view is drawn lights its objects.
bool ZViewModeUsesLights(const CZCameraOptions& options);
