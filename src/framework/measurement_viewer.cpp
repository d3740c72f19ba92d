/*
 * Prints a parallel view of chosen objects with their dimensions drawn over it. The setters store
 * their values and pass the camera's share on at once if there is a camera. A print gathers the
 * objects unless the list is already complete, drops those that are gone, fits the camera around
 * the rest, renders through the base class and then empties the list. Framing and overlay work
 * together through m_settings: the first stores the scale and origin of the drawing there, and the
 * second draws with these settings.
 */
#include "framework/measurement_viewer.h"

#include <algorithm>
#include <cmath>

#include "core/box.h"
#include "core/status.h"
#include "scene/box_helpers.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/world.h"

// The layout, text and size settings aren't touched, so they outlast a release.
void CZMeasurementViewer::Release() {
    ClearMeasuredObjects();
    m_boxPoints.clear();
    CZOffscreenViewer::Release();
}

// ---- Settings. Each print applies them to its camera again, which may be a new one

void CZMeasurementViewer::SetLayout(float stringSpacing, float stringHeight, const CZColor& lineColor,
                                    const CZColor& tickColor, const CZColor& backgroundColor) {
    m_settings.SetSpacing(stringSpacing, stringHeight, lineColor, tickColor);
    m_background = backgroundColor;
    ApplyPrintOptions();
}

void CZMeasurementViewer::SetTextSettings(const char* fontName, int fontHeight, const CZColor& fontColor,
                                          const char* fractionStyle, float formatScale,
                                          const char* unitSuffix) {
    m_settings.SetText(fontName, fontHeight, fontColor, fractionStyle, formatScale, unitSuffix);
}

void CZMeasurementViewer::SetPrintSize(int width, int height, float resolution, int antialias) {
    m_antialias = antialias;
    m_settings.SetImageSize(width, height, resolution);
    ApplyPrintOptions();
}

void CZMeasurementViewer::GetPrintSize(int* width, int* height) const {
    *width = m_settings.width;
    *height = m_settings.height;
}

void CZMeasurementViewer::SetPrintViewpoint(const CZVector3& eye, const CZVector3& direction,
                                            const CZVector3& up, int pointCount, const CZVector3* points,
                                            float clip, bool doubleSided) {
    m_eye = eye;
    m_direction = direction;
    m_up = up;
    m_boxPoints.clear();
    // The points are copied, so the caller's array is needed only during the call. Without points,
    // the box is taken from the measured objects.
    if (pointCount > 0) m_boxPoints.assign(points, points + pointCount);
    m_clip = clip;
    m_doubleSided = doubleSided;
    ApplyPrintOptions();
}

void CZMeasurementViewer::ApplyPrintOptions() {
    CZCamera* camera = GetCamera();
    // Without a camera the values just wait in the members; FrameMeasuredObjects applies them
    // before the print.
    if (!camera) return;
    camera->SetBackgroundColor(m_background);
    if (camera->IsDoubleSided() != m_doubleSided)
        camera->SetParamBool(kZParamCameraDoubleSided, m_doubleSided);
    int mode = m_antialias ? kZCameraSmoothStill : kZCameraSmoothNothing;
    if (camera->GetAntialiasingMode() != mode) camera->SetAntialiasingMode(mode);
    // Any value but 0 switches smoothing on, but only 1 to 3 choose a level: 5 smooths with the
    // level that the camera already has.
    if (m_antialias >= 1 && m_antialias <= 3 && camera->GetAccumulationLevel() != m_antialias)
        camera->SetAccumulationLevel(m_antialias);
}

// ---- The measured objects

void CZMeasurementViewer::ClearMeasuredObjects() {
    m_measured.clear();
    // While this is false, the next print collects the objects itself and discards what was added
    // before.
    m_listComplete = false;
}

void CZMeasurementViewer::Measure(CZObject* object) {
    // Keeps an address instead of a pointer, because the object may be gone by the time of the
    // print; GetEntity then gives null.
    m_measured.push_back(std::make_unique<CZEntityAddr>(object));
}

// Visibility is tested on unit objects only, so a hidden composite object still adds its visible
// children. Collecting from the world differs: there a hidden group is left out whole.
void CZMeasurementViewer::AddMeasuredObject(CZObject* object) {
    if (object->IsUnitObject()) {
        if (object->IsVisible()) Measure(object);
    } else if (object->IsCompositeObject()) {
        for (CZObject* child : static_cast<CZCompositeObject*>(object)->GetChildren())
            AddMeasuredObject(child);
    }
}

// Null means either an index out of range or an object that no longer exists. The cast holds
// because Measure accepts nothing but objects.
CZObject* CZMeasurementViewer::GetObject(int index) const {
    if (index < 0 || index >= GetObjectCount()) return nullptr;
    return static_cast<CZObject*>(m_measured[index]->GetEntity());
}

void CZMeasurementViewer::CollectMeasuredObjects() {
    ClearMeasuredObjects();
    CZWorld* world = GetCurrentWorld();
    if (!world) return;
    for (CZObject* object : world->GetMacroObjects()) {
        if (!object->IsVisible()) continue;
        if (object->IsCompositeObject()) {
            CollectFromGroup(static_cast<CZCompositeObject*>(object));
        } else {
            Measure(object);
        }
    }
}

// Skips macro objects in the group: they are collected separately.
void CZMeasurementViewer::CollectFromGroup(const CZCompositeObject* group) {
    for (CZObject* child : group->GetChildren()) {
        // The walk doesn't enter a hidden group, so whatever lies below it is left out as well.
        if (child->IsMacroObject() || !child->IsVisible()) continue;
        if (child->IsCompositeObject()) {
            CollectFromGroup(static_cast<CZCompositeObject*>(child));
        } else {
            Measure(child);
        }
    }
}

// ---- The print

int CZMeasurementViewer::RenderRegionToImage(int quality, CZImageBuffer* image) {
    // Failing here leaves the list as it is, so the same print can be tried again.
    if (!GetPort() || !GetCamera() || !GetCamera()->GetKS()) return kZFailed;
    if (!m_listComplete) CollectMeasuredObjects();
    // GetMeasuredBox uses each object without a null check, so dead references must go first.
    std::erase_if(m_measured, [](const auto& reference) { return !reference->GetEntity(); });

    FrameMeasuredObjects();
    int status = CZOffscreenViewer::RenderRegionToImage(quality, image);
    // The list serves one print, even one that fails; the next starts from an empty list.
    ClearMeasuredObjects();
    return status;
}

// The box is in camera space, so the state must already be at the viewpoint.
void CZMeasurementViewer::GetMeasuredBox(const CZFullKS& state, CZBox3D* box) const {
    if (m_measured.empty()) {
        *box = {{-208000, -168000, std::max(1000.0f, m_eye.z - 160000)},
                {208000, 168000, std::max(50000.0f, 1.1f * m_eye.z)}};
    } else if (m_boxPoints.empty()) {
        for (int i = 0; i < GetObjectCount(); ++i) {
            CZObject* object = GetObject(i);
            if (object->GetKS())
                ZExtendBoxByTransformedBox(object->GetLocalBBoxRef(), *object->GetKS(), box, &state);
        }
    } else {
        // Loops over copies, because the transform overwrites its argument and m_boxPoints must
        // stay in world space for later prints.
        for (CZVector3 point : m_boxPoints) {
            state.InverseTransformPointInPlace(&point);
            box->Extend(point);
        }
    }
}

void CZMeasurementViewer::FrameMeasuredObjects() {
    CZCamera* camera = GetCamera();
    CZFullKS* state = camera->GetKS();

    // Place the camera at the viewpoint.
    CZVector3 back = -m_direction, side;
    side.SetCross(m_up, back);
    state->SetOrientation(CZOrientation::FromAxes(side, m_up, back));
    state->SetPosition(m_eye);

    // Set the depth range from the nearest to the farthest point. The far distance can't be set below the
    // near one, which is still that of the last print.
    CZBox3D box;
    GetMeasuredBox(*state, &box);
    camera->SetNearDistance(0);
    // Points in front of the camera have negative z, hence the signs. A box from -5000 to -1000
    // gives a far distance of 5500 and a near one of 900, with a tenth to spare at each end. A
    // clip other than 0 replaces the near distance.
    camera->SetFarDistance(-1.1f * box.min.z);
    camera->SetNearDistance(m_clip != 0 ? m_clip : -0.9f * box.max.z);

    // Fit the drawing into the area inside the dimensions.
    int width, height;
    CZVector2 areaOrigin, areaSize;
    m_settings.GetLayout(&width, &height, &areaOrigin, &areaSize);
    CZVector3 size = box.GetSize();
    for (int axis = 0; axis < 3; ++axis) {
        // A flat drawing would lead to a division by zero below. An empty extent takes the larger
        // of the other two, or at least 1: (0, 300, 0) becomes (300, 300, 300).
        if (size[axis] == 0) size[axis] = std::max({1.0f, size[(axis + 1) % 3], size[(axis + 2) % 3]});
    }
    // The tighter direction sets the scale. A drawing of 8000 by 2000 in an area of 800 by 600 is
    // limited by its width, which gives 0.1 pixels to a unit. The view height covers the whole
    // image, not just the area: 750 pixels make 7500 units.
    float scale = size.x / size.y > areaSize.x / areaSize.y ? areaSize.x / size.x : areaSize.y / size.y;
    m_settings.scale = scale;
    camera->SetViewHeight(float(height) / scale);

    // Move the camera so that the drawing is centred in that area.
    CZVector3 worldOrigin(0, 0, 0);
    // Taken before the camera moves, which is why the shift is added again when the origin is
    // stored.
    state->InverseTransformPointInPlace(&worldOrigin);
    // The distance from the middle of the image to the middle of the area: an area from 60 to 996
    // in a width of 1000 gives 28 pixels.
    CZVector2 shift(areaOrigin.x - (float(width) - areaSize.x) / 2,
                    areaOrigin.y - (float(height) - areaSize.y) / 2);
    // The picture moves against the camera, hence the minus signs. The move is in camera axes and
    // must be turned into world axes before it is added to the position.
    CZVector3 move(-shift.x / scale, -shift.y / scale, 0);
    state->TransformVectorInPlace(&move);
    state->SetPosition(state->GetPosition() + move);
    m_settings.origin = {worldOrigin.x * scale + shift.x, worldOrigin.y * scale + shift.y};

    // A single scale fits all depths only in a parallel projection, and the dimensions depend on
    // that.
    camera->SetOrthographic(true);
    ApplyPrintOptions();
}

// Uses the scale and origin from FrameMeasuredObjects, so it belongs after the framing of the same
// print.
void CZMeasurementViewer::DrawOverlay(CZCameraOptions* options) {
    IZGraphPort3D* port = GetPort();
    ZBeginScreen(port);
    m_settings.Draw(port);
    ZEndScreen(port);
}
