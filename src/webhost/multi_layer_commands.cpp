// Lets the ray tracer render the scene in layers, independently of the viewer: colour, transparency, shadows
// and reflections, each as a separate picture for the page.
#include <algorithm>
#include <climits>
#include <cstring>

#include "core/number_text.h"
#include "framework/framework.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "image/image_buffer.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/world.h"
#include "webhost/option_text.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"

namespace {

constexpr unsigned kNoLimit = UINT_MAX;

// The layers are bits that ReadLayers combines. None may be 0, which FindLayer returns for an
// unknown name. No name may begin another one, or the shorter could be found in place of the
// longer.
constexpr struct {
    const char* name;
    int layer;
} kLayers[] = {
    {"Base", kZRTLayerBase},
    {"Alpha", kZRTLayerAlpha},
    {"Shadow", kZRTLayerShadow},
    {"Reflection", kZRTLayerReflection},
    {"ReflectAlpha", kZRTLayerReflectAlpha},
    {"Reflectance", kZRTLayerReflectance},
};

// The layer whose name the text begins with; 0 when there is none.
int FindLayer(const char* text) {
    for (const auto& known : kLayers)
        if (ZFindOptionValue(text, known.name)) return known.layer;
    return 0;
}

// Fills in the result only if every name is known. An empty list succeeds with 0, which
// StartRender tells apart from a missing list by its initial -1.
bool ReadLayers(const char* text, int* layers) {
    int found = 0;
    for (const std::string& word : ZSplitWords(text)) {
        const int layer = FindLayer(word.c_str());
        if (!layer) return false;
        found |= layer;
    }
    *layers = found;
    return true;
}

// A budget of 0 is invalid, and so is an option with another key. The budget may have been
// overwritten by then, so callers must not use it after a failure.
bool ReadTime(const std::string& option, unsigned* budget) {
    const char* time = ZFindOptionValue(option, "Time=");
    return time && ZScanULong(time, budget) && *budget > 0;
}

// Reads the time budget, the only option of these commands. Without it, there is no limit.
bool ReadBudget(const std::string& value, unsigned* budget) {
    const std::vector<std::string> options = ZSplitOptions(value);
    return std::all_of(options.begin(), options.end(),
                       [budget](const std::string& option) { return ReadTime(option, budget); });
}

// ---- The rendered objects

// Includes all shapes of an object, except those of other macro objects in it.
void Include(CZObject* object) {
    if (object->IsShape()) object->SetExcludedFromLayers(false);
    if (!object->IsCompositeObject()) return;
    // Only the children are tested, so a macro object that is listed itself is entered. If macro
    // object 5 lies within 3, "3" leaves it out and "3 5" includes both.
    for (CZObject* child : static_cast<CZCompositeObject*>(object)->GetChildren())
        if (!child->IsMacroObject()) Include(child);
}

// The flags stay on the shapes, so a render without "MOIDs=" keeps the selection that is already
// set. An empty list excludes every shape, and numbers without a macro object are skipped.
void IncludeOnly(const char* moids, const CZWorld* world) {
    if (!world) return;
    for (CZObject* object : world->GetObjects())
        if (object->IsShape()) object->SetExcludedFromLayers(true);
    for (CZObject* object : ZReadMacroObjects(moids, world).objects) Include(object);
}

// ---- Commands

int SetView(CZRTController* controller, const std::string& value, const CZViewerSet& viewers) {
    // Sides of 0 mean that no size was given. The page can't ask for that explicitly, since
    // "Size=0 0" fails.
    int sides[2] = {0, 0};
    CZCamera* source = nullptr;
    for (const std::string& option : ZSplitOptions(value)) {
        if (const char* size = ZFindOptionValue(option, "Size=")) {
            if (ZScanLongs(size, sides, 2) < 2 || !ZIsPictureSide(sides[0]) || !ZIsPictureSide(sides[1]))
                return kZFailed;
        } else if (const char* name = ZFindOptionValue(option, "Camera=")) {
            source = *name ? viewers.FindCameraByName(name) : nullptr;
            if (!source) return kZFailed;
        }
    }

    // A camera named by the page comes first, then that of the active viewer, then the first one
    // in the scene. Nothing has been changed yet, so a failure here leaves the previous view in
    // place.
    const CZViewer3D* viewer = viewers.GetActiveViewer();
    if (!source && viewer) source = viewer->GetCamera();
    if (!source) source = viewers.GetFirstCamera();
    CZCamera* camera = controller->GetCamera();
    if (!source || !camera) return kZFailed;
    // The controller's camera takes over the pose and settings, and the source stays as it is.
    // Both can be the same camera, which then needs no copy.
    if (source != camera) {
        if (source->GetKS() && camera->GetKS()) camera->GetKS()->CopyFrom(source->GetKS());
        camera->CopySettingsFrom(*source);
    }
    // A size from the page is already within the limits, but that of the viewer's port may not be.
    // Without a viewer, the limits turn 0 by 0 into 1 by 1.
    if (sides[0] == 0 && viewer) viewer->GetPortSize(&sides[0], &sides[1]);
    controller->SetViewProperties(std::clamp(sides[0], 1, kZLargestPictureSide),
                                  std::clamp(sides[1], 1, kZLargestPictureSide), camera);
    return kZNothingToDo;  // pages expect this answer when the view is set
}

int StartRender(CZRTController* controller, const std::string& value, const CZWorld* world) {
    // The list of MOIDs is kept as a pointer into one of these strings, so they must exist until
    // IncludeOnly has read it.
    const std::vector<std::string> options = ZSplitOptions(value);
    unsigned budget = kNoLimit;
    bool isPremultiplied = true;
    const char* moids = nullptr;
    int layers = -1;
    for (const std::string& option : options) {
        if (const char* list = ZFindOptionValue(option, "MOIDs=")) {
            moids = list;
        } else if (const char* names = ZFindOptionValue(option, "Buffers=")) {
            if (!ReadLayers(names, &layers)) return kZFailed;
        } else if (const char* flag = ZFindOptionValue(option, "PremultBaseAlpha=")) {
            // An empty value needs its own test, because strchr also finds the terminating zero
            // and would make it true.
            isPremultiplied = *flag && strchr("1TtYy", *flag);
        } else if (!ReadTime(option, &budget)) {
            return kZFailed;
        }
    }
    // An invalid option has returned by now, so it can't leave the scene or the controller half
    // changed.
    if (moids) IncludeOnly(moids, world);
    if (layers >= 0) controller->SetLayerRequest(layers);

    // Whether the synchronization discards the picture doesn't matter here, since a restart is
    // requested in any case.
    bool isDiscarded = false;
    controller->SyncWithScene(&isDiscarded);
    controller->SetQualityMode(true, 1);
    controller->RefreshLayerExclusion();
    controller->SetPremultBaseAlpha(isPremultiplied);
    controller->RequestRestart();
    return controller->StartRender(budget, nullptr);
}

}  // namespace

int ZRenderLayers(CZWebIntegrationMgr* web, const std::string& name, const std::string& value) {
    CZViewerSet* viewers = web->GetFramework()->GetViewerSet();
    CZRTController* controller = viewers->GetMultiLayerRTController();
    if (!controller) return kZNothingToDo;
    if (name == "SetViewProperties") return SetView(controller, value, *viewers);
    if (name == "StartRender") return StartRender(controller, value, web->GetFramework()->GetCurrentWorld());

    // The budget is read in advance for the three commands below, but judged only within them: an
    // unknown name gives kZNothingToDo even if its options are invalid.
    unsigned budget = kNoLimit;
    const bool isTimed = ReadBudget(value, &budget);
    if (name == "ComputeAndLockToneMapper") {
        if (!isTimed) return kZFailed;
        bool isDiscarded = false;
        controller->SyncWithScene(&isDiscarded);
        return controller->ComputeAndLockToneMapper(budget);
    }
    if (name == "ContinueComputeAndLockToneMapper")
        return isTimed ? controller->ContinueComputeAndLockToneMapper(budget) : int(kZFailed);
    if (name == "ContinueRender") return isTimed ? controller->ContinueRender(budget) : int(kZFailed);
    return kZNothingToDo;
}

int ZGetLayerImage(CZWebIntegrationMgr* web, const std::string& name, std::string* answer) {
    const CZRTController* controller = web->GetFramework()->GetViewerSet()->GetMultiLayerRTController();
    // "GetLayerImage_Shadow" leaves "Shadow" for FindLayer. A known layer isn't enough: until the
    // render has finished, there is no picture to hand out.
    const char* layerName = ZFindOptionValue(name, "GetLayerImage_");
    const int layer = layerName ? FindLayer(layerName) : 0;
    if (!controller || controller->GetState() != kZRTStateFinished || !layer)
        return web->SetLastError(kZFailed);

    // From here on, the last status isn't changed.
    CZImageBuffer image;
    const int status = controller->GetLayerImage(&image, layer);
    return ZFailed(status) ? status : ZWriteImageText(image, web->GetPictures().quality, answer);
}
