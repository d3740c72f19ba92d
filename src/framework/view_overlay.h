// Draws over a viewer's scene: the statistics line, the axes of editors' views, the loading line, the ray
// tracer's progress, and marks on what the user is moving.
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

// The values in the statistics line.
struct CZViewStatistics {
    const CZViewer* viewer;            // for its clock and frame rate
    bool isActive;                     // the framework's active viewer
    const CZRTController* controller;  // null when not ray tracing
    CZWorld* world;                    // may be null
    int itemCount;                     // groups of web parameters: one for each loaded part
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
    // fraction is the loaded part of the stream, 0 to 1.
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
