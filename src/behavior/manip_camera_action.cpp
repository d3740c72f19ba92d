/*
 * Moves the active camera by a temporary controller that exists for one drag. Start picks the
 * controller class from the kind of drag, gives it the stored settings and a pose mixer of the
 * camera, adds it to the framework and begins the drag; Stop deletes it and clears up the mixers.
 * The action keeps the addresses of controller and camera between the two calls. As Start copies
 * the modes and the weight, a change to them during a drag takes effect at the next start.
 */
#include "behavior/manip_camera_action.h"

#include "core/persist_context.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "scene/camera.h"
#include "scene/full_ks.h"

const CZParamRow* CZManipCameraAction::FindParam(int id) {
    using Action = CZManipCameraAction;
    static constexpr CZParamRow kRows[] = {
        ZParam<&Action::m_orbitMode>(kZParamManipOrbitMode),
        ZParam<&Action::m_panMode>(kZParamManipPanMode),
        ZParam<&Action::m_controller, &Action::SetController>(kZParamManipCameraController),
        ZParam<&Action::m_scheduled, &Action::SetScheduled>(kZParamManipCameraScheduled),
        ZParam<&Action::m_weight>(kZParamManipCameraWeight),
    };
    return ZFindParam<kRows>(id);
}

void CZManipCameraAction::Reset() {
    Stop();
    CZAction::Reset();
}

void CZManipCameraAction::SetUp(int kind, bool rotatesInPlace) {
    BeginSetUp();
    m_kind = kind;
    m_rotatesInPlace = rotatesInPlace;
}

// ---- The drag

template <class T>
T* CZManipCameraAction::CreateController(int classId) const {
    // The cast is unchecked, so the class id must be that of T.
    return static_cast<T*>(GetFramework()->CreateProcessor(classId));
}

// The mixer is looked up by the controller's priority, so call this after the controller's Setup,
// as each branch of Start does.
CZPoseMixer* CZManipCameraAction::GetMixer(CZCamera* camera, const CZProcessor* controller) const {
    return GetFramework()->GetPoseMixer(camera->GetKS(), controller->GetPriority(), true);
}

void CZManipCameraAction::Start(float) {
    // Ends a drag still in progress, so that its controller isn't left behind when the address is
    // overwritten. This also happens if there turns out to be no camera to move.
    Stop();

    // Cameras outside of all worlds belong to the program that shows the scene.
    IZUniverseMgr* framework = GetFramework();
    CZCamera* camera = framework->GetActiveCamera();
    if (!camera || !camera->GetKS() || camera->GetWorldIndex() >= kZUniverseWorld) return;
    IZGraphPort3D* port = framework->GetActiveGraphPort();

    // Shared by the three kinds. The controller is in the framework, and its address known to
    // Stop, before its own drag begins.
    const auto begin = [&](CZCameraController* controller) {
        controller->SetWeight(m_weight);
        framework->AddProcessor(controller, true);
        m_controllerInUse.SetEntity(controller);
        m_camera.SetEntity(camera);
    };
    if (m_kind == kZDragPan) {
        auto* pan = CreateController<CZPanCamera>(kZClassPanCamera);
        pan->Setup(m_controller, m_scheduled);
        pan->SetTargets(camera, GetMixer(camera, pan), port);
        pan->SetMode(m_panMode);
        begin(pan);
        pan->BeginPan();
    } else if (m_kind == kZDragZoom) {
        auto* zoom = CreateController<CZZoomCamera>(kZClassZoomCamera);
        zoom->Setup(m_controller, m_scheduled, 1);
        zoom->SetTargets(camera, GetMixer(camera, zoom));
        begin(zoom);
        zoom->BeginZoom();
    } else if (m_kind == kZDragOrbit) {
        auto* orbit = CreateController<CZOrbitCamera>(kZClassOrbitCamera);
        orbit->Setup(m_controller, m_scheduled);
        orbit->SetTargets(camera, GetMixer(camera, orbit), port);
        orbit->SetMode(m_orbitMode);
        orbit->SetRotateInPlace(m_rotatesInPlace);
        begin(orbit);
        orbit->BeginOrbit();
    }
}

// Deleting the controller ends its drag.
void CZManipCameraAction::Stop() {
    // The address yields null if no drag was started, so calling Stop twice does no harm.
    if (auto* controller = static_cast<CZProcessor*>(m_controllerInUse.GetEntity()))
        GetFramework()->DeleteProcessor(controller);
    m_controllerInUse.Detach();
    const auto* camera = static_cast<const CZCamera*>(m_camera.GetEntity());
    // Comes after the controller's deletion, as its mixer counts as used until then.
    if (camera && camera->GetKS()) GetFramework()->DeleteUnusedPoseMixers(camera->GetKS());
    m_camera.Detach();
}

// ---- Record

int CZManipCameraAction::WriteData(CZOStream& stream) {
    const int status = CZAction::WriteData(stream);
    if (ZFailed(status)) return status;
    // ReadData must use the same bounds and the same order. The kinds reach from 0 to 4, below the
    // bound of 5.
    stream.WriteBoundedValue(5, unsigned(m_kind));
    stream.WriteBoundedValue(15, unsigned(m_panMode));
    stream.WriteBoundedValue(17, unsigned(m_orbitMode));
    stream.WriteBools3(m_rotatesInPlace, m_controller, m_scheduled);
    return stream.WriteFloat(m_weight);
}

int CZManipCameraAction::ReadData(CZIStream& stream) {
    const int status = CZAction::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBoundedValue(5, &m_kind);
    stream.ReadBoundedValue(15, &m_panMode);
    stream.ReadBoundedValue(17, &m_orbitMode);
    stream.ReadBools3(&m_rotatesInPlace, &m_controller, &m_scheduled);
    return stream.ReadFloat(&m_weight);
}
