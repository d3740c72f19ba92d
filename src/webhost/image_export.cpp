// Exports pictures for the page: the current view, that of a named camera, or the measurement viewer's print.
// They are delivered as Base64 text, as a reference to bytes in memory, or as a file.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/base64.h"
#include "core/number_text.h"
#include "framework/framework.h"
#include "framework/measurement_viewer.h"
#include "framework/offscreen_viewer.h"
#include "framework/update_scheduler.h"
#include "framework/viewer_set.h"
#include "image/image_buffer.h"
#include "platform/files.h"
#include "platform/shell.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/world.h"
#include "scene/world_settings.h"
#include "webhost/option_text.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"

namespace {

constexpr float kImageServerTick = 5;  // seconds

// ---- The requested picture

struct Wanted {
    int width = 1;
    int height = 1;
    int sampling = 1;  // the factor by which the picture is drawn larger
    CZCamera* camera = nullptr;
};

// A size like "(800,600)". Without numbers the size doesn't change; a single number is an error.
bool ReadSizePair(const char* text, Wanted* wanted) {
    int width = 0, height = 0;
    if (ZScanLongs(++text, &width, 1) == 0) return true;
    text += strcspn(text, ",)");
    if (*text != ',' || ZScanLongs(text + 1, &height, 1) == 0) return false;
    wanted->width = width;
    wanted->height = height;
    return true;
}

bool ReadOption(const std::string& option, const CZViewerSet* viewers, Wanted* wanted) {
    if (const char* size = ZFindOptionValue(option, "Size=")) {
        int sides[2];
        if (ZScanLongs(size, sides, 2) < 2 || !ZIsPictureSide(sides[0]) || !ZIsPictureSide(sides[1]))
            return false;
        wanted->width = sides[0];
        wanted->height = sides[1];
    } else if (const char* sampling = ZFindOptionValue(option, "Sampling=")) {
        return ZScanLongs(sampling, &wanted->sampling, 1) == 1 && wanted->sampling >= 1;
    } else if (const char* name = ZFindOptionValue(option, "Camera=")) {
        wanted->camera = viewers->FindCameraByName(name);
    } else if (const char* offscreen = ZFindOptionValue(option, "OffscreenRender=")) {
        // Older pages give this option. It has no effect: the viewer decides whether to draw offscreen.
        return *offscreen && strchr("01NYny", *offscreen);
    }
    return true;
}

bool ReadWanted(const char* text, const CZViewerSet* viewers, Wanted* wanted) {
    const size_t length = text ? strlen(text) : 0;
    if (length < 2 || text[0] != '(' || text[length - 1] != ')') return true;
    const std::vector<std::string> options = ZSplitOptions({text + 1, length - 2});
    // A comma stands for a size, except in the name of a camera.
    const bool isSizePair = std::any_of(options.begin(), options.end(), [](const std::string& option) {
        return option.find(',') != option.npos && !ZFindOptionValue(option, "Camera=");
    });
    if (isSizePair) return ReadSizePair(text, wanted);
    return std::all_of(options.begin(), options.end(),
                       [&](const std::string& option) { return ReadOption(option, viewers, wanted); });
}

// ---- Drawing

// The largest picture is a plan on A0 at 300 pixels per inch. Drawing it takes 1.4 GB, ray tracing it 13. The
// graph port limits the length of a side.
bool IsPictureSize(int width, int height) {
    constexpr int64_t kMostPixels = 9933 * 14043;
    return width >= 1 && height >= 1 && int64_t(width) * height <= kMostPixels;
}

// Reduces the sampling factor until no side of the drawn picture is longer than the longest one possible.
int LimitSampling(const Wanted& wanted) {
    int sampling = wanted.sampling;
    for (const int side : {wanted.width, wanted.height}) {
        const int64_t drawn = std::min<int64_t>(int64_t(sampling) * side, kZLargestPictureSide);
        sampling = std::max(1, std::min(sampling, int(drawn / side)));
    }
    return sampling;
}

// Lets an offscreen viewer draw what a camera sees, and cleans up at the end.
class TemporaryView {
public:
    TemporaryView(CZFramework* framework, CZCamera* source)
        : m_framework(framework), m_viewer(framework->GetViewerSet()->GetOffscreenViewer()) {
        CZViewerSet* viewers = framework->GetViewerSet();
        CZCamera* camera = viewers->CreateOwnCamera(&m_camera, source);
        if (camera) viewers->SetViewerCamera(m_viewer, camera);
    }
    ~TemporaryView() {
        CZViewerSet* viewers = m_framework->GetViewerSet();
        viewers->ReleaseRTController(m_viewer);
        // Detach the camera first: deleting it would give the viewer another one.
        viewers->DetachViewerCamera(m_viewer);
        if (m_camera.GetEntity())
            m_framework->DeleteObject(static_cast<CZObject*>(m_camera.GetEntity()), true);
    }
    TemporaryView(const TemporaryView&) = delete;
    TemporaryView& operator=(const TemporaryView&) = delete;

    CZOffscreenViewer* GetViewer() const { return m_viewer; }

private:
    CZFramework* m_framework;
    CZOffscreenViewer* m_viewer;
    CZEntityAddr m_camera;
};

// The picture is drawn larger by the sampling factor. beside is the viewer that shows the scene on the
// screen, or null.
int RenderOffscreen(CZOffscreenViewer* viewer, const CZViewer3D* beside, int width, int height, int sampling,
                    int quality, CZImageBuffer* image) {
    int status =
        viewer->AttachBeside(beside ? beside->GetPort() : nullptr, sampling * width, sampling * height);
    if (!ZFailed(status)) {
        viewer->GetPort()->SetSampling(sampling);
        status = viewer->RenderRegionToImage(quality, image);
    }
    viewer->Detach();
    return status;
}

// An image server can wait for its pictures, so edges are smoothed as the camera asks.
int GetServerQuality(const CZCamera* camera) {
    return camera->GetAntialiasingMode() == kZCameraSmoothStill ? 2 : 0;
}

int RenderPrint(CZFramework* framework, bool isServer, CZImageBuffer* image) {
    auto* viewer = static_cast<CZMeasurementViewer*>(
        framework->GetViewerSet()->FindViewerByType(kZClassMeasurementViewer));
    const CZCamera* camera = viewer ? viewer->GetCamera() : nullptr;
    if (!camera) return kZFailed;
    int width = 0, height = 0;
    viewer->GetPrintSize(&width, &height);
    if (!IsPictureSize(width, height)) return kZFailed;
    const int quality = isServer ? GetServerQuality(camera)
                        : camera->GetAntialiasingMode() == kZCameraSmoothNothing
                            ? 0
                            : camera->GetAccumulationLevel();
    return RenderOffscreen(viewer, nullptr, width, height, 1, quality, image);
}

int RenderView(CZFramework* framework, const char* options, bool isServer, CZImageBuffer* image) {
    const CZViewerSet* viewers = framework->GetViewerSet();
    CZViewer3D* viewer = viewers->FindViewerByType(kZClassViewer3D);
    Wanted wanted;
    if (viewer) {
        viewer->GetPortSize(&wanted.width, &wanted.height);
        wanted.camera = viewer->GetCamera();
    }
    CZWorld* world = framework->GetCurrentWorld();
    if (!ReadWanted(options, viewers, &wanted) || !world || !wanted.camera ||
        !IsPictureSize(wanted.width, wanted.height))
        return kZFailed;

    // In multi-pass mode, the ray tracer already takes enough samples.
    const CZCamera* camera = wanted.camera;
    const bool isTraced = camera->GetViewMode() == kZViewRayTraced;
    if (isTraced && world->GetParamBool(kZParamWorldMultiPass)) wanted.sampling = 1;

    // Use the traced picture on the screen if it is large enough.
    int portWidth = 0, portHeight = 0;
    if (viewer) viewer->GetPortSize(&portWidth, &portHeight);
    const bool isOnScreen = isTraced && viewer && camera->IsInWorld() && camera == viewer->GetCamera() &&
                            portWidth >= int64_t(wanted.sampling) * wanted.width &&
                            portHeight >= int64_t(wanted.sampling) * wanted.height;
    int status = kZFailed;
    if (isOnScreen) {
        const bool isStill = camera->GetAntialiasingMode() == kZCameraSmoothStill;
        const int quality = isServer                          ? GetServerQuality(camera)
                            : wanted.sampling == 1 && isStill ? camera->GetAccumulationLevel()
                                                              : 0;
        status = viewer->RenderRegionToImage(quality, image);
    } else {
        const int sampling = LimitSampling(wanted);
        const int quality = isServer ? GetServerQuality(camera) : sampling > 1 ? 0 : 3;
        const TemporaryView view(framework, wanted.camera);
        status =
            RenderOffscreen(view.GetViewer(), viewer, wanted.width, wanted.height, sampling, quality, image);
    }
    return ZFailed(status) ? status : image->Resize(wanted.width, wanted.height);
}

// ---- Files

// The path of a picture without a name: in the first temporary folder that exists.
bool FindTemporaryFile(CZString* path) {
    char cache[MAX_PATH] = "";
    if (!SHGetSpecialFolderPathA(cache, CSIDL_INTERNET_CACHE)) *cache = '\0';
    const char* const folders[] = {cache, getenv("TMP"), getenv("TEMP")};
    for (const char* folder : folders) {
        if (!folder || !*folder || !PathExists(folder)) continue;
        CZString trimmed;
        trimmed.SetPathTrimmed(folder, false);
        path->JoinPath(trimmed, "VrelRP_TempGeneratedImage", ".jpg");
        return true;
    }
    return false;
}

int RenderImage(CZWebIntegrationMgr* web, const std::string& options, bool isPrint, CZImageBuffer* image) {
    CZFramework* framework = web->GetFramework();
    const bool isServer = web->GetPictures().isServerMode;
    if (isServer) {
        CZUpdateScheduler* scheduler = framework->GetUpdateScheduler();
        scheduler->RequestUpdate();
        scheduler->OnTimerTick(kImageServerTick, false);
    }
    return isPrint ? RenderPrint(framework, isServer, image)
                   : RenderView(framework, options.c_str(), isServer, image);
}

int GetImageText(CZWebIntegrationMgr* web, const std::string& options, bool isPrint, std::string* answer) {
    CZImageBuffer image;
    const int status = RenderImage(web, options, isPrint, &image);
    return ZFailed(status) ? status : ZWriteImageText(image, web->GetPictures().quality, answer);
}

}  // namespace

// ---- Delivery to the page

int ZWriteImageText(const CZImageBuffer& image, int quality, std::string* answer) {
    CZBufferPtr jpeg;
    int size = 0;
    int status = image.EncodeJPEG(quality, &jpeg, &size);
    if (ZFailed(status)) return status;

    CZByteBuffer holder;
    const char* encoded = nullptr;
    int length = 0;
    status = ZBase64Encode(&holder, jpeg.get(), size, &encoded, &length);
    if (ZFailed(status)) return status;
    answer->assign(encoded, size_t(length)).push_back('\0');
    return kZDone;
}

int ZGetImageStream(CZWebIntegrationMgr* web, const std::string& options, std::string* answer) {
    return GetImageText(web, options, false, answer);
}

int ZGetMeasurementPrint(CZWebIntegrationMgr* web, const std::string& name, std::string* answer) {
    return name == "GetPrintImage" ? GetImageText(web, "", true, answer) : int(kZFailed);
}

int ZGetImageDataByRef(CZWebIntegrationMgr* web, const std::string& options, std::string* answer) {
    CZImageBuffer image;
    int status = RenderImage(web, options, false, &image);
    if (ZFailed(status)) return status;
    CZBufferPtr jpeg;
    int size = 0;
    status = image.EncodeJPEG(web->GetPictures().quality, &jpeg, &size);
    if (ZFailed(status)) return status;

    // The page reads the bytes by their address, so keep them until its next picture.
    char reference[48];
    snprintf(reference, sizeof reference, "0x%llx %d",
             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(jpeg.get())), size);
    web->GetPictures().referenced = std::move(jpeg);
    *answer = reference;
    return kZDone;
}

int ZGenerateImageFile(CZWebIntegrationMgr* web, const std::string& options, const std::string& path) {
    CZImageBuffer image;
    int status = RenderImage(web, options, false, &image);
    if (ZFailed(status)) return status;

    CZString target;
    if (!path.empty() && path != "_temp")
        target.SetPathTrimmed(path.c_str(), false);
    else if (!FindTemporaryFile(&target))
        return kZFailed;
    status = image.SaveFile(target.c_str(), web->GetPictures().quality);
    if (!ZFailed(status)) web->GetPictures().lastFile = target;
    return status;
}
