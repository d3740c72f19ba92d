// Services of the framework for the loader and the writers of streams, beyond those for entities.
#include "animation/ks_anim_drivers.h"
#include "behavior/event_dispatcher.h"
#include "behavior/input_sensors.h"
#include "behavior/selection_sensor.h"
#include "behavior/time_sensor.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/data_map.h"
#include "entity/page_host.h"
#include "entity/property.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer_set.h"
#include "material/image.h"
#include "material/media_registry.h"
#include "material/movie.h"
#include "material/sound.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"

// ---- Freeing entities that were never added to a world

void CZFramework::FreeAction(CZAction* action) {
    // Nothing here takes the action out of a world, so it must not be in one. Null does nothing,
    // as with any delete. The other Free methods follow the same rule.
    delete action;
}

void CZFramework::FreeBehavior(CZBehavior* behavior) {
    delete behavior;
}

void CZFramework::FreeDataMap(CZDataMap* dataMap) {
    delete dataMap;
}

void CZFramework::FreeObject(CZObject* object) {
    delete object;
}

void CZFramework::FreeProcessor(CZProcessor* processor) {
    delete processor;
}

void CZFramework::FreeProperty(CZProperty* property) {
    delete property;
}

void CZFramework::FreeSensor(CZSensor* sensor) {
    delete sensor;
}

// ---- The present contents of the scene

CZDataMap* CZFramework::FindImageByAddress(const char* address) {
    // The address is compared with the names of images, not with their map names as in
    // FindImageByFileName, so one lookup can succeed where the other returns null.
    return m_viewerSet->FindImageByName(address);
}

CZDataMap* CZFramework::FindImageByFileName(const char* fileName) {
    return m_viewerSet->FindImageByMapName(fileName);
}

CZDataMap* CZFramework::FindMovieByAddress(const char* address) {
    // Movies and sounds are looked up in the media registry, images in the viewer set, so each
    // manager must exist before its lookups are used.
    return m_mediaRegistry->FindMovieByURL(address);
}

CZDataMap* CZFramework::FindMovieByFileName(const char* fileName) {
    return m_mediaRegistry->FindMovieByFileName(fileName);
}

CZDataMap* CZFramework::FindSoundBySource(const char* sourceName) {
    return m_mediaRegistry->FindSound(sourceName);
}

CZSensor* CZFramework::GetTimeSensor() {
    return m_eventDispatcher->GetTimeSensor();
}

CZSensor* CZFramework::GetBrowserSensor() {
    return m_eventDispatcher->GetBrowserSensor();
}

CZSensor* CZFramework::GetSelectionSensor() {
    return m_eventDispatcher->GetSelectionSensor();
}

// Called when an object moves into another group: its animations then play in the group's frame. Animations
// relative to another object keep their reference.
void CZFramework::RetargetKSAnimDrivers(CZObject* object, CZObject* reference) {
    // The composite test comes first because the static_cast is valid only for a composite object.
    // An object without a KS has no mixers to search. If the membership of the group is not
    // exclusive, the animations stay as they are.
    if (!reference->IsCompositeObject() || !object->GetKS() ||
        static_cast<const CZCompositeObject*>(reference)->GetMembershipMode() != kZMembershipExclusive)
        return;
    for (const int priority : {kZMixerPriorityNormal, kZMixerPriorityTurn}) {
        // Passing false lets a missing mixer come back as null; there is then nothing of this
        // priority to retarget.
        const CZPoseMixer* mixer = GetPoseMixer(object->GetKS(), priority, false);
        if (!mixer) continue;

        // Setting a new reference sorts the driver again, which may change the mixer's list: walk over a
        // copy.
        std::vector<CZProcessor*> drivers;
        for (CZProcessor* driver : mixer->GetDrivers()) {
            const auto* animation = ZCastTo<CZBaseKSAnimDriver>(driver);
            if (!animation) continue;
            // The object that the reference KS belongs to tells what the animation follows. No KS,
            // a KS without an object, or the KS of the world all mean that it plays in the world's
            // frame, so it is collected. If the KS belongs to, say, a door, the driver keeps it.
            const CZFullKS* frame = animation->GetReferenceKS();
            const CZObject* followed = frame ? frame->GetFirstObject() : nullptr;
            if (!followed || followed->IsWorld()) drivers.push_back(driver);
        }
        for (CZProcessor* driver : drivers) driver->SetReferenceKS(reference->GetKS());
    }
}

// ---- The managers' parts of a stream

int CZFramework::ReadViewerSetState(CZIStream& stream) {
    return m_viewerSet->ReadData(stream);
}

int CZFramework::WriteViewerSetState(CZOStream& stream) {
    return m_viewerSet->WriteData(stream);
}

int CZFramework::ReadWebState(CZIStream& stream, int loadMode, CZDownloadRequest* request) {
    // The web integration is used without a test here and in the two methods below, so they may be
    // called only once it exists.
    return GetWebIntegration()->ReadState(stream, this, loadMode, request);
}

int CZFramework::WriteWebState(CZOStream& stream) {
    return GetWebIntegration()->WriteState(stream, this);
}

void CZFramework::PruneWebParams() {
    GetWebIntegration()->PruneWebParams();
}

// ---- The processor graph and the frame loop

void CZFramework::SetGraphFrozen(bool frozen) {
    // The scheduler makes the switch first and returns a list of processors; only then is
    // OnProcessorJoined called for each, so it runs with the scheduler already in its new state.
    for (CZProcessor* processor : m_scheduler->SetGraphFrozen(frozen)) OnProcessorJoined(processor);
}

bool CZFramework::CanTakeGraphOrder() {
    // Tells whether the order can be written to a file, while WantsGraphOrderStored tells whether
    // it is to be kept. The scheduler answers the two separately.
    return m_scheduler->CanWriteOrder(kZStreamFile);
}

bool CZFramework::WantsGraphOrderStored() {
    return m_scheduler->GetKeepStreamOrder();
}

int CZFramework::ReadGraph(CZIStream& stream) {
    return m_scheduler->ReadGraph(stream);
}

int CZFramework::WriteGraph(CZOStream& stream) {
    return m_scheduler->WriteGraph(stream);
}

void CZFramework::ForceUpdate() {
    m_scheduler->ForceUpdate(false);
}

void CZFramework::FinishUpdate() {
    m_scheduler->FinishUpdate();
}

void CZFramework::PauseViewers() {
    m_scheduler->PauseViewers();
}

void CZFramework::ResumeViewers() {
    m_scheduler->ResumeViewers();
}

void CZFramework::PauseTimer() {
    m_scheduler->PauseTimer();
}

void CZFramework::ResumeTimer() {
    m_scheduler->ResumeTimer();
}

void CZFramework::RestartFrameTiming() {
    // The old measurement is dropped before the timer starts anew, so that both begin together.
    m_scheduler->ResetRateMeasurement();
    m_scheduler->RestartTimer();
}
