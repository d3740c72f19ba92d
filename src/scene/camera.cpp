/*
 * Keeps a camera's projection and drawing settings consistent, and copies, streams and exposes
 * them as numbered parameters. In perspective, near distance, view height and field of view depend
 * on each other, so changing one recomputes another. The projection setters don't compute
 * matrices; they mark the cached ones stale, and where needed the local box too. Copying and
 * loading write the fields directly, so they refresh the effective aspect and the stale marks
 * themselves.
 */
#include "scene/camera.h"

#include <algorithm>
#include <cmath>

#include "entity/entity_address.h"
#include "entity/entity_refs.h"
#include "scene/clip_box.h"
#include "scene/full_ks.h"

namespace {

// Pages number the view modes in their own way.
constexpr int kModeOfPageNumber[] = {kZViewShaded,    kZViewToon,       kZViewDefault,
                                     kZViewWireframe, kZViewByMaterial, kZViewFlat,
                                     kZViewRayTraced, kZViewHiddenLine, kZViewHiddenLine};
// The reverse table, indexed by mode. Page number 7 never comes out of it, though the other table
// accepts 7 and treats it like 8.
constexpr int kPageNumberOfMode[] = {4, 3, 0, 1, 2, 5, 6, 8, 8};

// The tangents of half the smallest and half the largest field of view. Multiplied by twice the
// near distance, they give the limits of the view height in perspective.
const float kTanHalfDegree = std::tan(kZCameraMinFieldOfView / 2);
const float kTan85Degrees = std::tan(kZCameraMaxFieldOfView / 2);

}  // namespace

// This relies on the view height and near distance being declared before the field of view, so
// that they are already initialised. Their defaults of 10 and 1 give 2 * atan(5), about 157
// degrees.
CZCamera::CZCamera() : m_fieldOfView(2 * std::atan2(m_viewHeight / 2, m_near)) {
    SetFlag(kZObjectVisible, false);
    m_options.camera = this;
    // When the view can't be computed, the matrices map no point at all.
    for (CZMatrix4* matrix :
         {&m_projection, &m_inverseProjection, &m_viewProjection, &m_inverseViewProjection})
        matrix->SetZero();
}

CZCamera::~CZCamera() = default;

void CZCamera::Reset() {
    m_clipBox.Detach();
    CZUnitObject::Reset();
}

// The source must be a camera. Its clip box isn't taken over here, whereas DuplicateFrom does pass
// it on.
void CZCamera::CopyFrom(CZEntity* source) {
    // Copying a camera onto itself would otherwise clear its own custom parameters.
    if (source == this) return;
    auto* camera = static_cast<CZCamera*>(source);
    ClearCustomParams();
    CopyObjectFrom(camera);
    CopySettingsFrom(*camera);
}

void CZCamera::DuplicateFrom(CZObject* source, CZFullKS* state) {
    auto* camera = static_cast<CZCamera*>(source);
    CZUnitObject::DuplicateFrom(source, state);
    CopySettingsFrom(*camera);
    if (camera->GetClipBox()) SetClipBox(camera->GetClipBox());
}

// The aspect and the pixel offset aren't copied. The effective aspect is therefore worked out
// again from this camera's own aspect and the copied field of view.
void CZCamera::CopySettingsFrom(const CZCamera& source) {
    m_viewMode = source.m_viewMode;
    m_fadeTime = source.m_fadeTime;
    m_antialiasing = source.m_antialiasing;
    m_accumulation = source.m_accumulation;
    m_near = source.m_near;
    m_far = source.m_far;
    m_focus = source.m_focus;
    m_viewHeight = source.m_viewHeight;
    m_fieldOfView = source.m_fieldOfView;
    m_lensTilt = source.m_lensTilt;
    m_lensShift = source.m_lensShift;
    m_lensScale = source.m_lensScale;
    m_twoPoint = source.m_twoPoint;
    m_orthographic = source.m_orthographic;
    m_standardView = source.m_standardView;
    m_doubleSided = source.m_doubleSided;
    m_flag30200001 = source.m_flag30200001;
    m_options = source.m_options;
    // The assignment above also copied the pointer to the source camera.
    m_options.camera = this;
    m_background = source.m_background;
    m_clipOn = source.m_clipOn;
    // A copy doesn't inherit the exclusion from merges.
    m_stateFlag = false;
    UpdateEffectiveAspect();
    MarkMatricesStale();
    m_localBoxStale = true;
}

// Parameters.

const CZParamRow* CZCamera::FindParam(int id) {
    using T = CZCamera;
    // Rows with a setter apply its limits, while rows that name just a field store the value as it
    // is. The by-material and view mode rows write the same field, so switching by-material off
    // selects the default mode, whatever was set before.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::IsOrthographic, &T::SetOrthographic>(kZParamCameraOrthographic),
        ZParam<&T::m_flag30200001>(kZParamCameraFlag30200001),
        ZParam<&T::GetNearDistance, &T::SetNearDistance>(kZParamCameraNearDistance),
        ZParam<&T::GetFarDistance, &T::SetFarDistance>(kZParamCameraFarDistance),
        ZParam<&T::GetFocusDistance, &T::SetFocusDistance>(kZParamCameraFocusDistance),
        ZParam<&T::GetViewHeight, &T::SetViewHeight>(kZParamCameraViewHeight),
        ZParam<&T::GetFieldOfView, &T::SetFieldOfView>(kZParamCameraFieldOfView),
        ZParam<&T::m_background>(kZParamCameraBackgroundColor),
        ZParam<[](const T& self) { return self.m_viewMode == kZViewByMaterial; },
               [](T& self, bool on) { self.SetViewMode(on ? kZViewByMaterial : kZViewDefault); }>(
            kZParamCameraByMaterial),
        ZParam<[](const T& self) { return kPageNumberOfMode[std::clamp(self.m_viewMode, 0, 8)]; },
               [](T& self, int number) { self.SetViewMode(kModeOfPageNumber[std::clamp(number, 0, 8)]); }>(
            kZParamCameraViewMode),
        ZParam<&T::GetAntialiasingMode, &T::SetAntialiasingMode>(kZParamCameraAntialiasing),
        ZParam<&T::m_fadeTime, [](T& self, float time) { self.m_fadeTime = std::max(0.0f, time); }>(
            kZParamCameraFadeTime),
        ZParam<[](T& self) { return self.GetFramework() && self.GetFramework()->IsCameraShown(&self); },
               [](T& self, bool on) {
                   // Only switching on has an effect. To hide this camera, another one has to be
                   // shown.
                   if (on && self.GetFramework()) self.GetFramework()->SwitchCamera(&self);
               }>(kZParamCameraShown),
        ZParam<&T::GetAccumulationLevel, &T::SetAccumulationLevel>(kZParamCameraAccumulation),
        ZParam<&T::GetRayTracingProgress>(kZParamCameraProgress).ReadOnly(),
        ZParam<[](const T& self) { return self.m_options.HasDisplayFlag(kZDisplayStatistics); },
               [](T& self, bool on) { self.SetDisplayFlag(kZDisplayStatistics, on); }>(
            kZParamCameraStatistics),
        ZParam<&T::m_doubleSided>(kZParamCameraDoubleSided),
        ZParam<&T::GetLensTilt, &T::SetLensTilt>(kZParamCameraLensTilt),
        ZParam<&T::IsTwoPointPerspective, &T::SetTwoPointPerspective>(kZParamCameraTwoPoint),
    };
    return ZFindParam<kRows>(id);
}

// The stream record. Values are taken as stored, without the limits of the setters.

int CZCamera::WriteData(CZOStream& stream) {
    // The order and the bounds of these values must match the newest branches of ReadSettings. A
    // changed layout needs a new version check there, or older streams are misread.
    const int status = CZUnitObject::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBoundedValue(9, m_viewMode);
    stream.WriteFloat(m_fadeTime);
    stream.WriteBoundedValue(5, m_antialiasing);
    stream.WriteBoundedValue(4, m_accumulation);
    for (float value : {m_near, m_far, m_focus, m_viewHeight, m_fieldOfView}) stream.WriteFloat(value);
    stream.WriteBools6(m_orthographic, m_doubleSided, m_flag30200001, m_clipOn, m_stateFlag, m_twoPoint);
    stream.WriteBoundedValue(5, m_standardView);
    m_options.Write(stream);
    m_background.Write(stream);
    m_lensTilt.Write(stream);
    return stream.GetStatus();
}

int CZCamera::ReadData(CZIStream& stream) {
    int status = CZUnitObject::ReadData(stream);
    if (!ZFailed(status)) status = ReadSettings(stream);

    // The oldest streams don't store this flag: it is always on in them.
    if (stream.IsVersionAtMost(1, 0, 800)) m_options.displayFlags |= 1u << 2;
    // These steps run even after a failed read, so the derived values fit whatever fields were
    // filled. The options were read as a whole, so their camera pointer is set again.
    m_options.camera = this;
    UpdateEffectiveAspect();
    MarkMatricesStale();
    m_localBoxStale = true;
    return status;
}

// Each version check selects the layout of its time. A 1.0.820 stream, for instance, holds the
// view mode but no fade time or accumulation level, has three flags, and takes its anti-aliasing
// from the options.
int CZCamera::ReadSettings(CZIStream& stream) {
    const bool current = stream.IsVersionAtLeast(1, 0, 828);

    // How the view is drawn.
    if (stream.IsVersionAtLeast(1, 0, 819)) {
        stream.ReadBoundedValue(9, &m_viewMode);
        if (stream.IsVersionBefore(1, 0, 823) && m_viewMode == kZViewWireframe) m_viewMode = kZViewDefault;
    }
    if (current) {
        // Streams from 1.0.828 on that don't yet hold these two values get the defaults instead of
        // keeping what the object had. A 1.5.122 stream holds the fade time but not the
        // accumulation level.
        m_fadeTime = 0;
        m_accumulation = 1;
        if (stream.IsVersionAtLeast(1, 5, 121)) stream.ReadFloat(&m_fadeTime);
        stream.ReadBoundedValue(5, &m_antialiasing);
        if (stream.IsVersionAtLeast(1, 5, 123)) stream.ReadBoundedValue(4, &m_accumulation);
    }

    // The projection.
    for (float* value : {&m_near, &m_far, &m_focus, &m_viewHeight, &m_fieldOfView}) stream.ReadFloat(value);
    // The double-sided flag was inserted in second place, so the later layouts aren't just longer
    // versions of the earlier ones.
    if (stream.IsVersionBefore(1, 5, 108))
        stream.ReadBools3(&m_orthographic, &m_flag30200001, &m_clipOn);
    else if (stream.IsVersionBefore(5, 0, 102))
        stream.ReadBools4(&m_orthographic, &m_flag30200001, &m_clipOn, &m_stateFlag);
    else if (stream.IsVersionBefore(5, 0, 107))
        stream.ReadBools5(&m_orthographic, &m_doubleSided, &m_flag30200001, &m_clipOn, &m_stateFlag);
    else
        stream.ReadBools6(&m_orthographic, &m_doubleSided, &m_flag30200001, &m_clipOn, &m_stateFlag,
                          &m_twoPoint);
    stream.ReadBoundedValue(5, &m_standardView);

    // Options and colour. Old options carry the anti-aliasing as a flag, the oldest the view mode too.
    bool smooth = false;
    m_options.Read(stream, &smooth);
    if (!current) m_antialiasing = smooth ? kZCameraSmoothMarkedEdges : kZCameraSmoothNothing;
    if (stream.IsVersionBefore(1, 0, 819))
        m_viewMode = m_options.mode == 1 ? kZViewDefault : kZViewByMaterial;
    m_background.Read(stream);
    if (stream.IsVersionAtLeast(5, 0, 107)) m_lensTilt.Read(stream);
    // SetViewMode would ignore an invalid mode and leave it in the field, so it is replaced
    // directly here.
    if (m_viewMode < 0 || m_viewMode > kZViewHiddenLine || m_viewMode == kZViewNothing)
        m_viewMode = kZViewDefault;
    return stream.GetStatus();
}

int CZCamera::WriteRefs(CZOStream& stream) {
    int status = CZUnitObject::WriteRefs(stream);
    if (ZFailed(status)) return status;
    // The flag tells ReadRefs whether a reference follows.
    status = stream.WriteBool(GetClipBox() != nullptr);
    if (ZFailed(status) || !GetClipBox()) return status;
    return ZWriteRef(*this, stream, GetClipBox());
}

int CZCamera::ReadRefs(CZIStream& stream) {
    int status = CZUnitObject::ReadRefs(stream);
    if (ZFailed(status)) return status;
    bool hasClipBox = false;
    status = stream.ReadBool(&hasClipBox);
    if (ZFailed(status) || !hasClipBox) return status;
    CZClipBox* box = nullptr;
    status = ZReadRef(*this, stream, kZClassClipBox, &box);
    // The clip box is set only after its reference was read successfully. A stream without one
    // leaves the current clip box alone.
    if (!ZFailed(status)) SetClipBox(box);
    return status;
}

// The projection's values and their limits.

void CZCamera::MarkMatricesStale() {
    m_projectionStale = m_inverseProjectionStale = true;
    m_viewProjectionStale = m_inverseViewProjectionStale = m_viewSidesStale = true;
}

// For changes to the shape of the view volume. Lens tilt, two-point perspective and pixel offset
// call MarkMatricesStale alone, so the change count and the local box stay as they are for them.
void CZCamera::MarkProjectionChanged() {
    ++m_projectionChangeCount;
    m_localBoxStale = true;
    MarkMatricesStale();
}

// In perspective this keeps the field of view times the aspect within 170 degrees: at 100 degrees
// an aspect of 2 is cut to 1.7. It has to run after each change of aspect, field of view or
// projection type.
void CZCamera::UpdateEffectiveAspect() {
    m_effectiveAspect =
        m_orthographic ? m_aspect : std::min(m_aspect, kZCameraMaxFieldOfView / m_fieldOfView);
}

void CZCamera::SetNearDistance(float distance) {
    // At this distance, about 0.0057, the narrowest field of view gives a view height of 0.0001,
    // which is also the smallest height in orthographic projection.
    const float smallest = m_orthographic ? 0.0f : 5e-5f / kTanHalfDegree;
    // The lower limit is applied last, so it wins if the far plane is too close to satisfy both.
    distance = std::max(std::min(distance, m_far - kZCameraMinDepthGap), smallest);
    if (distance == m_near) return;
    m_near = distance;
    m_focus = std::min(std::max(m_focus, m_near), m_far);
    // The field of view stays and the height follows: at 90 degrees, moving the near plane from 1
    // to 2 raises the height from 2 to 4.
    if (!m_orthographic) m_viewHeight = 2 * m_near * std::tan(m_fieldOfView / 2);
    MarkProjectionChanged();
}

void CZCamera::SetFarDistance(float distance) {
    // Written as a negation so that NaN also ends up at the smallest allowed distance.
    if (!(distance > m_near + kZCameraMinDepthGap)) distance = m_near + kZCameraMinDepthGap;
    if (distance == m_far) return;
    m_far = distance;
    m_focus = std::min(std::max(m_focus, m_near), m_far);
    MarkProjectionChanged();
}

void CZCamera::SetFocusDistance(float distance) {
    // Nothing is marked stale here, unlike in the setters of the two planes.
    m_focus = std::min(std::max(distance, m_near), m_far);
}

void CZCamera::SetViewHeight(float height) {
    // In perspective the limits are the heights at 1 and 170 degrees, about 0.017 and 22.9 for a
    // near distance of 1.
    height = std::max(height, m_orthographic ? 1e-4f : 2 * m_near * kTanHalfDegree);
    if (!m_orthographic) height = std::min(height, 2 * m_near * kTan85Degrees);
    if (height == m_viewHeight) return;
    m_viewHeight = height;
    // The angle is also updated in orthographic projection, where the near distance may be 0.
    // atan2 then yields 90 degrees, so the field of view becomes 180.
    m_fieldOfView = 2 * std::atan2(m_viewHeight / 2, m_near);
    UpdateEffectiveAspect();
    MarkProjectionChanged();
}

void CZCamera::SetFieldOfView(float radians) {
    // An orthographic view has no angle to set, so the call is ignored.
    if (m_orthographic) return;
    radians = std::clamp(radians, kZCameraMinFieldOfView, kZCameraMaxFieldOfView);
    if (radians == m_fieldOfView) return;
    m_fieldOfView = radians;
    m_viewHeight = 2 * m_near * std::tan(m_fieldOfView / 2);
    UpdateEffectiveAspect();
    MarkProjectionChanged();
}

void CZCamera::SetOrthographic(bool on) {
    m_orthographic = on;
    // Orthographic projection can leave an angle beyond the perspective limits, such as 180
    // degrees. It must be clamped before the effective aspect and the view height are derived from
    // it.
    if (!on) m_fieldOfView = std::clamp(m_fieldOfView, kZCameraMinFieldOfView, kZCameraMaxFieldOfView);
    UpdateEffectiveAspect();

    // The near distance has other limits in the new projection: set it again.
    const float distance = m_near;
    // SetNearDistance never arrives at a negative value, so -1 gets past its early return. The
    // projection is thus marked as changed in every case, and in perspective the view height is
    // recomputed.
    m_near = -1;
    SetNearDistance(distance);
}

void CZCamera::SetAspect(float aspect) {
    if (aspect == m_aspect) return;
    m_aspect = aspect;
    UpdateEffectiveAspect();
    MarkProjectionChanged();
}

void CZCamera::SetTwoPointPerspective(bool on) {
    m_twoPoint = on;
    MarkMatricesStale();
}

void CZCamera::SetLensTilt(const CZVector2& tilt) {
    if (tilt.Equals(m_lensTilt)) return;
    m_lensTilt = tilt;
    MarkMatricesStale();
}

void CZCamera::EnablePixelOffset(bool on) {
    if (on == m_pixelOffsetOn) return;
    m_pixelOffsetOn = on;
    MarkMatricesStale();
}

// The offset is stored even while it is switched off, and applies once EnablePixelOffset turns it
// on.
void CZCamera::SetPixelOffset(float x, float y) {
    m_pixelOffset = {x, y};
    MarkMatricesStale();
}

// The view.

void CZCamera::SetViewMode(int mode) {
    // An invalid mode is ignored and the current one stays, whereas the two setters below move a
    // bad value to the nearest limit.
    if (mode >= 0 && mode <= kZViewHiddenLine && mode != kZViewNothing) m_viewMode = mode;
}

void CZCamera::SetAntialiasingMode(int mode) {
    m_antialiasing = std::clamp(mode, int(kZCameraSmoothEdges), int(kZCameraSmoothStill));
}

void CZCamera::SetAccumulationLevel(int level) {
    m_accumulation = std::clamp(level, 1, 3);
}

CZColor CZCamera::GetDrawnBackground() const {
    CZColor color;
    // Going through bytes drops the precision that a byte can't hold, so the result may differ
    // slightly from the stored colour.
    color.SetFromBytesRGB(m_background.ToBytes());
    return color;
}

CZCameraOptions* CZCamera::GetDisplaySettings() {
    // The returned pointer leads to the camera's own options, so changes made through it last.
    m_options.edgeOnly = false;
    m_options.edgeSubPass = 0;
    return &m_options;
}

void CZCamera::SetDisplayFlag(unsigned mask, bool on) {
    // The mask may hold several flags, which are switched together.
    m_options.displayFlags = on ? m_options.displayFlags | mask : m_options.displayFlags & ~mask;
}

CZClipBox* CZCamera::GetClipBox() const {
    // The cast relies on SetClipBox accepting nothing but clip boxes and on ReadRefs asking for
    // that class.
    return static_cast<CZClipBox*>(m_clipBox.GetEntity());
}

void CZCamera::SetClipBox(CZClipBox* box) {
    if (box)
        m_clipBox.SetEntity(box);
    else
        m_clipBox.Detach();
}

void CZCamera::SetKinematicState(CZFullKS* state, bool flag) {
    SetKS(state);
    // The flag is written to streams with the other settings, but CopySettingsFrom clears it.
    m_stateFlag = flag;
}
