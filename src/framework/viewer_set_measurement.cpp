// The page's access to the measurement viewer, which is created on first use.
#include "core/engine_string.h"
#include "core/status.h"
#include "core/string_array.h"
#include "framework/measurement_viewer.h"
#include "framework/viewer_set.h"
#include "scene/world.h"

// Passes the page's measurement settings on to the measurement viewer. Each method asks
// GetMeasurementViewer() for it, which creates it when needed, and gives up with kZFailed when
// there is none. The set keeps no copy of the settings; they live in the viewer. Most calls are
// handed over unchanged, while the list of measured objects is parsed here and resolved to objects
// of the current world.
int CZViewerSet::SetMeasurementTextSettings(const char* fontName, int fontHeight, const CZColor& fontColor,
                                            const char* fractionStyle, float formatScale,
                                            const char* unitSuffix) {
    CZMeasurementViewer* viewer = GetMeasurementViewer();
    if (!viewer) return kZFailed;
    viewer->SetTextSettings(fontName, fontHeight, fontColor, fractionStyle, formatScale, unitSuffix);
    return kZDone;
}

int CZViewerSet::SetMeasurementPrintSize(int width, int height, float resolution, int antialias) {
    CZMeasurementViewer* viewer = GetMeasurementViewer();
    if (!viewer) return kZFailed;
    viewer->SetPrintSize(width, height, resolution, antialias);
    return kZDone;
}

int CZViewerSet::SetMeasurementLayout(float stringSpacing, float stringHeight, const CZColor& lineColor,
                                      const CZColor& tickColor, const CZColor& backgroundColor) {
    CZMeasurementViewer* viewer = GetMeasurementViewer();
    if (!viewer) return kZFailed;
    viewer->SetLayout(stringSpacing, stringHeight, lineColor, tickColor, backgroundColor);
    return kZDone;
}

int CZViewerSet::SetPrintViewpoint(const CZVector3& eye, const CZVector3& direction, const CZVector3& up,
                                   int pointCount, const CZVector3* points, float clip, bool doubleSided) {
    CZMeasurementViewer* viewer = GetMeasurementViewer();
    if (!viewer) return kZFailed;
    viewer->SetPrintViewpoint(eye, direction, up, pointCount, points, clip, doubleSided);
    return kZDone;
}

int CZViewerSet::SetMeasurements(const char* text) {
    CZMeasurementViewer* viewer = GetMeasurementViewer();
    if (!viewer) return kZFailed;
    viewer->SetMeasurements(text);
    return kZDone;
}

// The text holds object numbers separated by spaces and replaces the earlier selection; it isn't
// added to it.
int CZViewerSet::SetMeasuredMacroObjects(const char* text) {
    CZMeasurementViewer* viewer = GetMeasurementViewer();
    if (!viewer) return kZFailed;
    viewer->ClearMeasuredObjects();
    CZStringPtrFArray numbers;
    numbers.Split(text, " ");
    for (CZString* number : numbers) {
        int moid;
        // Parts that aren't numbers, and numbers without an object, are skipped. For "12 abc 40",
        // objects 12 and 40 are looked up and "abc" gives null. The world needs no check of its
        // own, because there is no viewer without one.
        CZObject* object = number->ToLong(&moid) ? GetCurrentWorld()->GetMacroObject(moid) : nullptr;
        if (object) viewer->AddMeasuredObject(object);
    }
    // Called once after the last object, even when none was found.
    viewer->CompleteMeasuredObjects();
    return kZDone;
}
