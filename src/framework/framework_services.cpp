// The framework's services for entities: the clock, viewers, settings, input and the page.
#include <string>

#include "behavior/event_dispatcher.h"
#include "core/engine_string.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/clock.h"
#include "entity/page_host.h"
#include "framework/entity_snapshot.h"
#include "framework/framework.h"
#include "framework/input_handler.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "persist/interface_persister.h"
#include "platform/url.h"
#include "scene/camera.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

// Whether an address means a file on this machine, as plain paths do.
bool IsFile(const char* address) {
    const std::string scheme = GetScheme(address);
    return scheme.empty() || scheme == "file";
}

// A page from the network must not read this machine's pictures. It could do so by showing them in a scene
// and taking a picture of that.
bool IsOnPageFromNetwork(CZFramework* framework) {
    // The address "." stands for where the page is. If it cannot be resolved, as with no host and
    // no browser, the page does not count as one from the network.
    CZString page;
    return !ZFailed(framework->ResolveURL(".", &page)) && IsNetworkAddress(page.c_str());
}

// Browsers strip control characters, which could turn an address into another one after all checks.
bool HasControlCharacters(const std::string& address) {
    // The cast matters where char is signed: the byte 0xC3 of a UTF-8 letter would be -61, less
    // than a space, and be refused. As uint8_t it is 195 and passes.
    for (const char c : address)
        if (uint8_t(c) < ' ' || c == 0x7F) return true;
    return false;
}

}  // namespace

CZWorld* CZFramework::GetCurrentWorld() const {
    return m_universe ? m_universe->GetCurrentWorld() : nullptr;
}

const CZObjectPtrFArray* CZFramework::GetMacroObjects() {
    // Needs a universe, unlike GetCurrentWorld, which returns null without one.
    return m_universe->GetMacroObjects(m_universe->GetCurrentWorldIndex());
}

// ---- The clock

CZClock* CZFramework::GetClock() {
    return m_universe ? m_universe->GetClock() : nullptr;
}

void CZFramework::StartClock() {
    if (m_clock->IsRunning()) return;
    // Read before Run, which ends the pause. A start from a state that is not paused is reported
    // to the scheduler but not to the actions.
    const bool wasPaused = m_clock->IsPaused();
    m_clock->Run();
    m_scheduler->OnClockStarted();
    if (wasPaused) NotifyClockSwitched(true);
}

void CZFramework::StopClock() {
    if (m_clock->IsPaused()) return;
    m_clock->Halt();
    NotifyClockSwitched(false);
}

void CZFramework::RequestUpdate() {
    m_scheduler->RequestUpdate();
}

void CZFramework::NotifyClockSwitched(bool started) {
    const CZWorld* world = GetCurrentWorld();
    if (!world) return;
    // Walks a snapshot because an action's reaction may add or remove actions, which would upset a
    // walk over the world's own list.
    CZEntitySnapshot(world->GetActions()).ForEach([started](CZAction* action) {
        if (started)
            action->OnClockStarted();
        else
            action->OnClockStopped();
    });
}

// ---- OpenGL objects and texture buffers, kept by the viewer set

void CZFramework::ReleaseTextureLater(int textureId) {
    // Only queues the id. OpenGL can delete an object only while a context that owns it is
    // current, which the caller cannot count on. The buffers below are queued for the same reason.
    m_viewerSet->QueueTextureRelease(textureId);
}

void CZFramework::ReleaseOffscreenTextureLater(int textureId) {
    m_viewerSet->QueueSoftwareTextureRelease(textureId);
}

void CZFramework::ReleaseVertexBufferLater(unsigned* bufferId) {
    m_viewerSet->QueueVertexBufferRelease(bufferId);
}

void CZFramework::ReleaseIndexBufferLater(unsigned* bufferId) {
    m_viewerSet->QueueIndexBufferRelease(bufferId);
}

CZTextureBuffer* CZFramework::FindTextureBuffer(const char* name) {
    return m_viewerSet->FindTextureBuffer(name);
}

CZTextureBuffer* CZFramework::GetTextureBufferFromMemory(const char* name, const uint8_t* bytes, size_t size,
                                                         bool keepBytes) {
    return m_viewerSet->GetTextureBufferFromMemory(name, bytes, size, keepBytes);
}

CZTextureBuffer* CZFramework::GetTextureBufferFromFile(const char* name, const char* path) {
    return m_viewerSet->GetTextureBufferFromFile(name, path);
}

CZTextureBuffer* CZFramework::CreateTextureBuffer(const char* name, CZBufferPtr pixels, int width, int height,
                                                  int pixelType, float minAlpha, float maxAlpha) {
    return m_viewerSet->CreateTextureBuffer(name, std::move(pixels), width, height, pixelType, minAlpha,
                                            maxAlpha);
}

int CZFramework::ReleaseTextureBuffer(CZTextureBuffer* buffer) {
    return m_viewerSet->ReleaseTextureBuffer(buffer);
}

// ---- References in streams

int CZFramework::WriteEntityRef(CZOStream& stream, const CZEntity* entity) {
    return CZInterfacePersister::WriteEntityRef(stream, entity);
}

int CZFramework::ReadEntityRef(CZIStream& stream, int typeId, CZEntity** entity) {
    // Reading goes through this framework's persister, so m_persister must be set; writing is
    // static and needs none.
    return m_persister->ReadEntityRef(stream, typeId, entity);
}

// ---- Viewers

CZCamera* CZFramework::GetActiveCamera() {
    const CZViewer3D* viewer = m_viewerSet->GetActiveViewer();
    return viewer ? viewer->GetCamera() : nullptr;
}

float CZFramework::GetActiveCameraFactor() {
    CZCamera* camera = GetActiveCamera();
    return camera ? camera->GetParamFloat(kZParamCameraProgress, 0) : 0;
}

CZCamera* CZFramework::GetRenderingCamera() {
    // The viewer that is drawing need not be the active one, so this can differ from
    // GetActiveCamera.
    const CZViewer3D* viewer = m_viewerSet->GetRenderingViewer();
    return viewer ? viewer->GetCamera() : nullptr;
}

IZGraphPort3D* CZFramework::GetActiveGraphPort() {
    const CZViewer3D* viewer = m_viewerSet->GetActiveViewer();
    return viewer ? viewer->GetPort() : nullptr;
}

float CZFramework::GetFrameRate() {
    const CZViewer3D* viewer = m_viewerSet->GetActiveViewer();
    return viewer ? viewer->GetMeasuredFrameRate() : 0;
}

// Without an active viewer both sizes are 0, so callers must not divide by them untested.
void CZFramework::GetViewportSize(int* width, int* height) {
    *width = *height = 0;
    const CZViewer3D* viewer = m_viewerSet->GetActiveViewer();
    if (viewer) viewer->GetPortSize(width, height);
}

bool CZFramework::IsCameraShown(CZCamera* camera) {
    return m_viewerSet->IsCameraShown(camera);
}

void CZFramework::SwitchCamera(CZCamera* camera) {
    CZViewer3D* viewer = m_viewerSet->GetActiveViewer();
    if (!viewer) return;
    m_viewerSet->SwitchViewerCamera(viewer, camera);
    // The pointer may rest over another entity now although it has not moved, so the input handler
    // has to know of the switch.
    m_inputHandler->NoteCameraSwitched();
}

CZMaterial* CZFramework::GetDefaultMaterial() {
    return m_viewerSet->GetDefaultMaterial();
}

int CZFramework::OnShapeMaterialChanged(CZShape* shape, CZMaterial* material) {
    // Without a viewer set there is nothing to bring up to date, and the result is kZNothingToDo.
    // The two methods below do the same.
    return m_viewerSet ? m_viewerSet->OnShapeMaterialChanged(shape, material) : int(kZNothingToDo);
}

int CZFramework::OnShapeGeometryChanged(CZShape* shape, CZGeometry* geometry) {
    return m_viewerSet ? m_viewerSet->OnShapeGeometryChanged(shape, geometry) : int(kZNothingToDo);
}

int CZFramework::OnMaterialEmitterChanged(CZMaterial* material) {
    return m_viewerSet ? m_viewerSet->OnMaterialEmitterChanged(material) : int(kZNothingToDo);
}

void CZFramework::SetEmitterTracking(bool emitters, bool portals) {
    m_viewerSet->SetEmitterTracking(emitters, portals);
}

// Each mesh has a limit of its own, but a small stream can ask for any number of meshes. Real scenes stay far
// below this one.
bool CZFramework::CountGeneratedTriangles(int64_t change) {
    constexpr int64_t kMost = 16'000'000;
    // Only growth is limited. At 15,999,000 a change of 1,000 gives exactly 16,000,000 and is
    // accepted; 1,001 is refused and leaves the count as it was, so the caller must not build the
    // mesh. Negative changes pass, so a freed mesh must give back the number it was counted with.
    if (change > 0 && m_generatedTriangles + change > kMost) return false;
    m_generatedTriangles += change;
    return true;
}

// ---- Settings of the current world

float CZFramework::GetLengthTolerance() {
    // Without a universe or a current world, this and the next three getters return a fixed
    // fallback.
    const CZWorld* world = GetCurrentWorld();
    return world ? world->GetLengthTolerance() : 0.01f;
}

float CZFramework::GetTextureScale() {
    const CZWorld* world = GetCurrentWorld();
    return world ? world->GetTextureScale() : 0;
}

int CZFramework::GetOrientationMode() {
    const CZWorld* world = GetCurrentWorld();
    return world ? world->GetOrientationMode() : 5;
}

float CZFramework::GetMergeTolerance() {
    const CZWorld* world = GetCurrentWorld();
    return world ? world->GetMergeTolerance() : -0.01f;
}

// ---- Events and input

CZObject* CZFramework::Get3DCursor() {
    // There may be no dispatcher or input handler yet; queries in this section then answer null or
    // false, and registrations are ignored. AddDelayedTrigger and the two Enter methods are the
    // exceptions and need them.
    return m_eventDispatcher ? m_eventDispatcher->Get3DCursor() : nullptr;
}

CZBehavior* CZFramework::GetDefaultBehavior() {
    return m_eventDispatcher ? m_eventDispatcher->GetDefaultBehavior() : nullptr;
}

bool CZFramework::WasMovedByManipulator(CZEntity* entity) {
    return m_eventDispatcher && m_eventDispatcher->WasMovedByManipulator(entity);
}

CZTriggerInfo* CZFramework::AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay) {
    return m_eventDispatcher->AddDelayedTrigger(trigger, activate, delay);
}

void CZFramework::AddUniverseEventHandler(IZUniverseEventHandler* handler, const CZEntity* entity) {
    if (m_inputHandler) m_inputHandler->AddUniverseEventHandler(handler, entity);
}

void CZFramework::RemoveUniverseEventHandler(IZUniverseEventHandler* handler) {
    if (m_inputHandler) m_inputHandler->RemoveUniverseEventHandler(handler);
}

void CZFramework::AddUniverseEventInfo(CZEntity* entity) {
    // Only queues the entity, which must not be null; handlers hear of it when
    // DeliverUniverseEvents runs.
    if (m_inputHandler) m_inputHandler->AddUniverseEventInfo(entity);
}

bool CZFramework::IsTimelineMode() {
    return m_inputHandler && m_inputHandler->IsTimelineMode();
}

bool CZFramework::IsInteractive() {
    return m_inputHandler && m_inputHandler->IsInteractive();
}

void CZFramework::EnterTimelineMode() {
    // The input handler delivers its waiting universe events while it changes mode, so the RT
    // controllers go only after that. They are released even if the mode was already set.
    m_inputHandler->EnterTimelineMode();
    m_viewerSet->ReleaseAllRTControllers();
}

void CZFramework::EnterInteractiveMode() {
    m_inputHandler->EnterInteractiveMode();
    m_viewerSet->ReleaseAllRTControllers();
}

void CZFramework::ReleaseGraphContents() {
    if (m_scheduler) m_scheduler->ReleaseGraphContents();
}

// ---- The host and the page

void CZFramework::GetFolderPath(const char* path, CZString* folder) {
    // A host decides by itself. Without one, a page from the network gets an empty folder, so that
    // it learns nothing of this machine's paths; otherwise the folder is taken from the path.
    if (m_host)
        m_host->GetFolderPath(path, folder);
    else if (IsOnPageFromNetwork(this))
        folder->Clear();
    else
        folder->SetPathTrimmed(path, false);
}

bool CZFramework::HostRequest(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e) {
    return m_host && m_host->Request(a, b, c, d, e);
}

bool CZFramework::AllowsJointEditing() {
    return !m_host || m_host->AllowsJointEditing();
}

bool CZFramework::AllowsScriptEditing() {
    return !m_host || m_host->AllowsScriptEditing();
}

int CZFramework::ResolveURL(const char* address, CZString* resolved) {
    // The host goes first and its answer is final, even a failure. The browser is asked only when
    // there is no host, and with neither the result is kZFailed.
    if (m_host) return m_host->ResolveURL(address, resolved);
    IZWebBrowser* browser = GetWebIntegration() ? GetWebIntegration()->GetHost() : nullptr;
    return browser ? browser->ResolveURL(address, resolved) : int(kZFailed);
}

int CZFramework::RunScript(const char* script) {
    return GetWebIntegration()->RunScript(script);
}

void CZFramework::OpenURL(const char* address, bool newWindow, CZEntity* requester) {
    IZWebBrowser* browser = GetWebIntegration()->GetHost();
    CZString resolved;
    // The checks look at the resolved address, and that same text goes to the browser. Checking
    // the address as given would miss what a relative one turns into.
    if (!browser || ZFailed(ResolveURL(address, &resolved)) || HasControlCharacters(resolved.c_str())) return;

    // A scene may open other pages, but never run scripts or programs. It may open files only if the page is
    // a file itself.
    CZString page;
    const bool isAllowedFile =
        IsFile(resolved.c_str()) && !ZFailed(ResolveURL(".", &page)) && IsFile(page.c_str());
    if (isAllowedFile || IsNetworkAddress(resolved.c_str()) || GetScheme(resolved.c_str()) == "mailto")
        browser->OpenURL(resolved.c_str(), newWindow);
}

int CZFramework::DownloadStream(const char* address, int readerMode, int option,
                                IZDownloadRequester* requester) {
    constexpr int kNoParent = -1;
    return GetWebIntegration()->RequestStreamDownload(address, kNoParent, EZReaderMode(readerMode),
                                                      requester);
}

int CZFramework::DownloadFile(const char* address, int kind, bool blocking, IZDownloadRequester* requester) {
    // Tests the address as given, before any resolving, so on a page from the network a caller
    // must pass a full network address.
    if (!IsNetworkAddress(address) && IsOnPageFromNetwork(this)) return kZFailed;
    return GetWebIntegration()->RequestDownload(address, kind, blocking, requester);
}

int CZFramework::CancelDownloadsOf(IZDownloadRequester* requester) {
    // May be called when there is no web integration, as in the clean-up of a requester: the
    // result is then kZFailed. DetachRequester and IsDownloadInProgress tolerate this too.
    return GetWebIntegration() ? GetWebIntegration()->CancelDownloadsOf(requester) : int(kZFailed);
}

int CZFramework::DetachRequester(IZDownloadRequester* requester) {
    return GetWebIntegration() ? GetWebIntegration()->DetachRequester(requester) : int(kZFailed);
}

bool CZFramework::IsDownloadInProgress() {
    return GetWebIntegration() && GetWebIntegration()->IsDownloadInProgress();
}
