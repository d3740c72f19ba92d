// What a viewer draws over its scene: the statistics line, the axes of editors' views, the loading line, the
// ray tracer's progress, and the marks of what the user holds.
#pragma once

#include <memory>

class CZCamera;
class CZCameraOptions;
class CZProcessor;
class CZRTController;
class CZTextImage;
class CZViewer;
class CZWorld;
class IZGraphPort3D;

// What the statistics line tells.
struct CZViewStatistics {
    const CZViewer* viewer;            // its clock and its frame rate
    bool isActive;                     // the framework's active viewer
    const CZRTController* controller;  // null while nothing is traced
    CZWorld* world;                    // may be null
    int itemCount;                     // groups of web parameters: one for each part that was loaded
};

class CZViewOverlay {
public:
    CZViewOverlay();
    ~CZViewOverlay();

    void Init(bool createAxisLabels);
    void Release();

    void DrawStatistics(const CZCameraOptions& options, IZGraphPort3D* port,
                        const CZViewStatistics& statistics);
    void DrawAxisTripod(const CZCamera& camera, IZGraphPort3D* port) const;
    // The part of the stream that has come, 0 to 1.
    void DrawLoadingLine(const CZCamera& camera, IZGraphPort3D* port, float fraction);

private:
    int CountTriangles(const CZViewStatistics& statistics);

    std::unique_ptr<CZTextImage> m_axisLabels[3];
    std::unique_ptr<CZTextImage> m_statisticsText;
    std::unique_ptr<CZTextImage> m_loadingText;
    int m_countedItems = -1;
    int m_triangleCount = 0;
};

void ZDrawRTProgressBar(IZGraphPort3D* port, float progress);
void ZDrawInteractiveFeedback(const CZCameraOptions& options, IZGraphPort3D* port, CZProcessor* processor);
