// Starts and shuts down a framework. Managers are created in the order in which they depend on each other,
// and destroyed so that each can still clean up.
#include "framework/framework.h"

#include <algorithm>
#include <exception>
#include <thread>

#include "animation/animation_mgr.h"
#include "animation/register_classes.h"
#include "behavior/event_dispatcher.h"
#include "behavior/register_classes.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/entity_factory.h"
#include "entity/mouse_state.h"
#include "entity/page_host.h"
#include "framework/active_event_view.h"
#include "framework/framework_mgr.h"
#include "framework/input_handler.h"
#include "framework/register_classes.h"
#include "framework/update_scheduler.h"
#include "framework/viewer_set.h"
#include "geometry/register_classes.h"
#include "interaction/register_classes.h"
#include "material/media_registry.h"
#include "material/register_classes.h"
#include "modelling/geometry_modelling_manager.h"
#include "modelling/register_classes.h"
#include "persist/interface_persister.h"
#include "platform/gdiplus.h"
#include "scene/register_classes.h"
#include "scene/universe.h"

namespace {

constexpr int kBlockAlignment = 64;  // a cache line for each thread
constexpr int kSecondAlignment = 16;

}  // namespace

// A framework with a timeline is never passive, whatever is passed. No manager exists before Init.
CZFramework::CZFramework(bool hasTimeline, bool passive) {
    m_threading.hasTimeline = hasTimeline;
    m_threading.passive = passive && !hasTimeline;

    // hardware_concurrency() returns 0 when it can't tell.
    m_threading.hardwareThreads = std::max(1, int(std::thread::hardware_concurrency()));
    // All hardware threads are used until SetCoreLoad sets another share.
    m_threading.workerThreads = m_threading.hardwareThreads;
    m_threading.multiCore = m_threading.hardwareThreads > 1;
}

// Defined here because destroying a unique_ptr needs the complete class of what it holds, which
// the includes above provide. It doesn't call Shutdown.
CZFramework::~CZFramework() = default;

void CZFramework::Init(HINSTANCE module, IZInputHost* inputHost, IZViewerHook* viewerHook,
                       IZFrameworkHost* host) {
    // Started before anything else and shut down after everything else, so that GDI+ is there for
    // as long as any manager.
    GdiplusStartup(1, &m_gdiplusToken);
    m_host = host;
    // -1 means that no alignment has been chosen. A value that was set before Init is kept.
    if (m_threading.allocationAlignment == -1)
        m_threading.allocationAlignment = m_threading.multiCore ? kBlockAlignment : 0;
    if (m_threading.secondAlignment == -1) m_threading.secondAlignment = kSecondAlignment;

    // The factory must know the classes before the first entity, the clock, can be created.
    m_entityFactory = std::make_unique<CZEntityFactory>();
    RegisterClasses();
    // The clock is made before the universe, which is given a pointer to it, and is freed by
    // Shutdown after the universe is gone.
    m_clock = static_cast<CZClock*>(CreateProcessor(kZClassClock));
    m_clock->MarkLoaded();
    m_mouseState = std::make_unique<CZMouseState>();
    m_mouseState->SetModuleInstance(module);
    m_keyboardState = std::make_unique<CZKeyboardState>();

    m_universe = std::make_unique<CZUniverse>();
    m_universe->SetClock(m_clock);
    m_geomModelingMgr = std::make_unique<CZGeomModelingMgr>();
    m_geomModelingMgr->SetFramework(this);
    m_animationMgr = std::make_unique<CZAnimationMgr>();
    m_animationMgr->Init();
    m_viewerSet = std::make_unique<CZViewerSet>();
    m_viewerSet->Init(this, viewerHook);
    m_mediaRegistry = std::make_unique<CZMediaRegistry>();
    m_mediaRegistry->Init();

    m_eventDispatcher = std::make_unique<CZEventDispatcher>();
    m_eventDispatcher->SetScene(this, ZMakeEventView(this));
    m_inputHandler = std::make_unique<CZInputHandler>();
    m_inputHandler->Init(this, inputHost);
    m_scheduler = std::make_unique<CZUpdateScheduler>();
    m_scheduler->Init(this);
    // The update rate is adapted only if there is a host.
    m_scheduler->SetRateAdaptation(host != nullptr);
    m_persister = std::make_unique<CZInterfacePersister>();
    m_persister->SetFramework(this);
}

// Takes ownership, and destroys any integration that was set before.
void CZFramework::SetWebIntegration(std::unique_ptr<IZWebIntegration> web) {
    m_webIntegration = std::move(web);
}

// Every room registers its own classes.
void CZFramework::RegisterClasses() {
    RegisterMaterialClasses(*m_entityFactory);
    RegisterGeometryClasses(*m_entityFactory);
    RegisterSceneClasses(*m_entityFactory);
    RegisterModellingClasses(*m_entityFactory);
    RegisterAnimationClasses(*m_entityFactory);
    RegisterBehaviorClasses(*m_entityFactory);
    RegisterInteractionClasses(*m_entityFactory);
    RegisterFrameworkClasses(*m_entityFactory);
}

void CZFramework::Shutdown() {
    // Without a universe there is nothing to shut down: either Init has not run, or this has
    // already been done.
    if (!m_universe) return;

    // Stop everything that is running.
    m_deferredDeletions.clear();
    // Timer and viewers stop first, so that no update starts while the scene is taken apart.
    Suspend();
    m_scheduler->ReleaseGraphContents();
    m_inputHandler->ClearUniverseEvents();
    m_eventDispatcher->Reset();
    m_viewerSet->PrepareShutdown();

    // Delete the scene while all managers that refer to it still exist.
    while (m_universe->GetUniverseProcessors().GetCount() > 0)
        DeleteProcessor(m_universe->GetUniverseProcessors()[0]);
    while (m_universe->GetWorldCount() > 0) DeleteWorld(0);

    // The scene is gone by now. Each manager first lets go of what it refers to and is then
    // destroyed, while those that follow still exist.
    m_persister->DetachFramework();
    m_persister.reset();
    m_scheduler->Shutdown();
    m_scheduler.reset();
    m_inputHandler->Reset();
    m_inputHandler.reset();
    m_mouseState->Reset();
    m_mouseState.reset();
    m_keyboardState.reset();
    m_webIntegration->Detach();
    m_webIntegration.reset();
    m_eventDispatcher->DetachFramework();
    m_eventDispatcher.reset();
    m_viewerSet->Shutdown();
    m_viewerSet.reset();
    m_mediaRegistry->Shutdown();
    m_mediaRegistry.reset();
    m_animationMgr->Clear();
    m_animationMgr.reset();
    m_host = nullptr;
    m_geomModelingMgr->ClearFramework();
    m_geomModelingMgr.reset();
    // The universe goes before the clock, to which it was given a pointer.
    m_universe.reset();
    m_clock->Reset();
    // The factory is still there when the last entity is freed.
    FreeProcessor(m_clock);
    m_clock = nullptr;
    m_entityFactory.reset();

    GdiplusShutdown(m_gdiplusToken);
    m_gdiplusToken = 0;
}

// Does nothing before Init or after Shutdown, when there is no scheduler. The timer stops before
// the viewers, and Resume starts them in the opposite order, so the timer never runs while this
// has the viewers paused.
void CZFramework::Suspend() {
    if (!m_scheduler) return;
    m_scheduler->PauseTimer();
    m_scheduler->PauseViewers();
}

void CZFramework::Resume() {
    if (!m_scheduler) return;
    m_scheduler->ResumeViewers();
    m_scheduler->ResumeTimer();
}

int CZFramework::SetCoreLoad(int percent) {
    if (m_threading.multiCore) {
        // Rounds down and then keeps at least one thread: 50 percent of 8 gives 4, 10 percent of 4
        // gives 0 and so 1, and 150 percent of 8 is cut to 8. The product is taken in 64 bits so
        // that a huge percentage can't overflow.
        const int64_t threads = int64_t(percent) * m_threading.hardwareThreads / 100;
        m_threading.workerThreads = int(std::clamp<int64_t>(threads, 1, m_threading.hardwareThreads));
    }
    // Also returned on a single core, where the percentage is ignored.
    return kZDone;
}

// Gives the share in use, not the one asked for: 30 percent of 8 threads makes 2, which reads back
// as 25.
int CZFramework::GetCoreLoad() const {
    return m_threading.workerThreads * 100 / m_threading.hardwareThreads;
}

bool CZFramework::HasTimelineFrameworks() {
    return CZFrameworkMgr::Get()->HasTimelineFrameworks();
}

// ---- Actions that wait for the end of a call

CZFramework::CallScope::CallScope(CZFramework* framework) : m_framework(framework) {
    // Calls can be nested. Only the end of the outermost one, when the depth is back to 0, runs
    // the waiting actions.
    ++m_framework->m_callDepth;
}

CZFramework::CallScope::~CallScope() {
    // While an exception unwinds, leave the actions to the next call: none may throw on top of it.
    if (--m_framework->m_callDepth > 0 || std::uncaught_exceptions() > 0) return;

    // Any of these may destroy the framework. Each lets go of what it holds before the next one runs.
    auto actions = std::exchange(m_framework->m_pendingActions, {});
    // The loop touches only the local list, never the framework, which may be gone after any
    // action. The depth is already 0, so an action that calls RunAfterCall outside a new scope has
    // its own action run at once.
    for (auto& action : actions) std::exchange(action, nullptr)();
}

void CZFramework::RunAfterCall(std::function<void()> action) {
    // Outside any call there is nothing to wait for, and the action has run by the time this
    // returns.
    if (IsInCall())
        m_pendingActions.push_back(std::move(action));
    else
        action();
}
