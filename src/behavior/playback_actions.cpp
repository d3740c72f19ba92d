/*
 * Starts, stops, pauses and resumes animations, movies and sounds. The animation action passes its
 * parameters on to its driver and runs it through m_play. The movie action works through a
 * renderer that is made at the first start and that the framework activates and deactivates. The
 * sound action controls the sound directly and records in m_wanted what was last asked of it, so
 * that it can halt and continue with the clock and share the sound with other actions. Link and
 * SetMedia undo the old connection before they make a new one, and the readers of references use
 * them as well.
 */
#include "behavior/playback_actions.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "animation/ks_anim_drivers.h"
#include "core/persist_context.h"
#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "material/movie.h"
#include "material/sound.h"
#include "material/sound_device.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_lookup.h"

// ---- Animations

namespace {

// Maps a parameter of the action to that of the driver; other ids stay as they are.
int MapDriverParam(int id) {
    // The order must match the ids of the action, which count up from kZParamPlayAnimInterp,
    // because the position in this list is the distance from that id.
    constexpr std::array kDriverParams = {kZParamAnimInterp, kZParamAnimEndMode,   kZParamAnimAdditive,
                                          kZParamAnimSpeed,  kZParamMixableWeight, kZParamAnimRelative};
    // An id below the first one wraps round to a huge index, so the single comparison below turns
    // down ids on both sides of the range. The first id plus 3 gives kZParamAnimSpeed.
    const size_t index = size_t(id) - kZParamPlayAnimInterp;
    return index < kDriverParams.size() ? kDriverParams[index] : id;
}

bool IsDriverParam(int id) {
    // Works as long as no id in the table is the same for the action and the driver.
    return MapDriverParam(id) != id;
}

}  // namespace

void CZPlayAnimAction::SetDriver(CZAnimDriver* driver) {
    // Reset and ReadRefs call Link directly and so leave this step out.
    BeginSetUp();
    Link(driver);
}

void CZPlayAnimAction::Link(CZAnimDriver* driver) {
    // The old driver must be unlinked before m_play takes the new one, since GetDriver would no
    // longer find it afterwards.
    if (GetDriver()) UnlinkSource(GetDriver());
    m_play.SetDriver(driver);
    if (driver) LinkSource(driver);
    // What the driver drives is also the target of the action. Without a driver, both links are
    // cleared.
    SetTarget(&m_target, driver ? driver->GetTarget() : nullptr);
}

void CZPlayAnimAction::Reset() {
    // The play has to stop while the driver is still linked, as the next line takes the driver
    // away.
    m_play.Stop();
    Link(nullptr);
    m_before.Clear();
    CZLinkedAction::Reset();
}

void CZPlayAnimAction::Start(float late) {
    int paramId = kZNoParam;
    CZEntity* driven = GetDrivenParam(&paramId);
    // The old value is needed only on a timeline, and it has to be saved before the driver writes
    // its first value. In other modes m_before is left alone.
    if (driven && GetFramework()->IsTimelineMode()) m_before.Save(driven, paramId, 0);
    m_play.Start(true, late);
}

void CZPlayAnimAction::ResumeTowards(bool forward) {
    CZAnimDriver* driver = GetDriver();
    if (!driver) return;
    // Nothing is under way that could be continued, so this is a fresh start in the direction
    // asked for.
    if (!m_play.IsRunning() || driver->IsOver()) return m_play.Start(forward, 0);
    if (!driver->IsPaused()) {
        // A driver that already moves the right way is left alone. One that moves the other way is
        // paused first and then turned: halfway through a forward play, a call with false makes it
        // run back from the halfway point.
        if (driver->IsForward() == forward) return;
        driver->Pause();
    }
    // In this order, the driver continues from its present position.
    driver->SetForward(forward);
    driver->Resume(true);
    // Stop takes the driver out of the framework's processing, and resuming alone does not put it
    // back.
    if (!driver->IsActive()) GetFramework()->ActivateProcessor(driver);
}

void CZPlayAnimAction::Stop() {
    m_play.Stop();
    CZAnimDriver* driver = GetDriver();
    if (!driver || !driver->IsActive()) return;
    // Paused first and then deactivated; ResumeTowards undoes this by resuming and then
    // activating.
    driver->Pause();
    GetFramework()->DeactivateProcessor(driver);
}

void CZPlayAnimAction::Pause() {
    // A second pause, or one while nothing runs, has no effect.
    if (IsRunning() && !IsPaused() && GetDriver()) GetDriver()->Pause();
}

bool CZPlayAnimAction::IsPaused() const {
    return IsRunning() && GetDriver() && GetDriver()->IsPaused();
}

void CZPlayAnimAction::GoToStart() {
    ApplyInGroup(&CZAnimDriver::ApplyAtStart);
}

void CZPlayAnimAction::GoToEnd() {
    ApplyInGroup(&CZAnimDriver::ApplyAtEnd);
}

// Applies a value, at which the group then holds the object.
void CZPlayAnimAction::ApplyInGroup(void (CZAnimDriver::*apply)()) {
    CZAnimDriver* driver = GetDriver();
    // Without a driver there is no value to apply, so both jumps do nothing.
    if (!driver) return;
    int paramId = kZNoParam;
    auto* state = driver->IsAdditive() ? nullptr : ZCastTo<CZFullKS>(GetDrivenParam(&paramId));
    CZGroupCns* constraint = state ? ZGetGroupCns(state) : nullptr;
    // The value is simply applied if the driver is additive, if it does not drive a CZFullKS, or
    // if no group constraint is found for the state.
    if (!constraint) return (driver->*apply)();

    // The next update places the object in the world, and only then the group takes it over: the same click
    // may also move the group.
    const auto* poseDriver = ZCastTo<CZBaseKSAnimDriver>(driver);
    if (poseDriver && !poseDriver->IsRelative()) {
        (driver->*apply)();
        return constraint->TakeFreeParts();
    }

    // The steps for relative poses and other drivers depend on their order: settle the object in
    // its groups, apply the value, then hold the object at the result. Holding it earlier would
    // keep the old value.
    ZSettleInGroups(state->GetFirstObject());
    (driver->*apply)();
    // A driver with a mixer as its target writes to the mixer and not to the state. The update
    // carries the value over, so that the group holds the state at the new value.
    if (auto* mixer = ZCastTo<CZPoseMixer>(driver->GetTarget())) mixer->Update();
    ZHoldInGroup(state, paramId);
}

float CZPlayAnimAction::GetDuration() const {
    return GetDriver() ? GetDriver()->GetPlayDuration() : 0;
}

CZIOEntity* CZPlayAnimAction::GetInput(int index) const {
    return GetDriver();
}

bool CZPlayAnimAction::DependsOn(const CZEntity* entity, int paramId) const {
    const CZAnimDriver* driver = GetDriver();
    if (!driver) return false;
    // Of the driver, only the loss of the whole entity matters. Of its target, the loss of the
    // driven parameter matters too.
    if (entity == driver) return paramId == kZWholeEntity;
    return entity == driver->GetTarget() && entity->MatchParamId(paramId, driver->GetTargetParamId());
}

CZEntity* CZPlayAnimAction::GetDrivenParam(int* paramId) const {
    const CZAnimDriver* driver = GetDriver();
    CZIOEntity* target = driver ? driver->GetTarget() : nullptr;
    // Leaves paramId untouched, so callers set it to kZNoParam beforehand.
    if (!target) return nullptr;
    *paramId = driver->GetTargetParamId();
    // A mixer stands between the driver and the state, so the answer is the parameter of the state
    // behind it. Start and RestoreInitialState thus save and restore the pose itself:
    // kZMixPosition becomes kZParamKSPosition, for example. Other ids pass through unchanged.
    if (!target->IsKindOf(kZClassPoseMixer)) return target;

    if (*paramId == kZMixPosition) *paramId = kZParamKSPosition;
    if (*paramId == kZMixOrientation) *paramId = kZParamKSOrientation;
    if (*paramId == kZMixScale) *paramId = kZParamKSScale;
    return static_cast<CZPoseMixer*>(target)->GetKS();
}

void CZPlayAnimAction::RestoreInitialState() {
    int paramId = kZNoParam;
    CZEntity* driven = GetDrivenParam(&paramId);
    // The address is worked out anew from the present driver and is not stored, so the saved value
    // fits only while the driver still drives what it drove at the start.
    m_before.Restore(driven, paramId, 0);
}

// ---- Parameters, which are those of the driver

int CZPlayAnimAction::GetParamType(int id) const {
    // This flag is handled apart from the mapped ids, because the driver has no parameter for it:
    // it is set through SetExcluded and read through IsPoseContributor.
    if (id == kZParamPlayAnimExcluded) return kZParamTypeBool;
    if (!IsDriverParam(id)) return CZLinkedAction::GetParamType(id);
    return GetDriver() ? GetDriver()->GetParamType(MapDriverParam(id)) : kZParamTypeNone;
}

bool CZPlayAnimAction::IsParamAnimatable(int id) const {
    if (!IsDriverParam(id)) return CZLinkedAction::IsParamAnimatable(id);
    return GetDriver() && GetDriver()->IsParamAnimatable(MapDriverParam(id));
}

bool CZPlayAnimAction::GetParamBool(int id) {
    CZAnimDriver* driver = GetDriver();
    // The flag is the reverse of what the driver reports: a driver that contributes to the pose is
    // not excluded. Without a driver the answer is false.
    if (id == kZParamPlayAnimExcluded) return driver && !driver->IsPoseContributor();
    if (!IsDriverParam(id)) return CZLinkedAction::GetParamBool(id);
    return driver && driver->GetParamBool(MapDriverParam(id));
}

void CZPlayAnimAction::SetParamBool(int id, bool value) {
    CZAnimDriver* driver = GetDriver();
    // Both the flag and the mapped ids need the driver. Any other id belongs to the base class and
    // must work without one, so this test comes before the check for null.
    if (id != kZParamPlayAnimExcluded && !IsDriverParam(id)) return CZLinkedAction::SetParamBool(id, value);
    if (!driver) return;
    if (id == kZParamPlayAnimExcluded)
        driver->SetExcluded(value);
    else
        driver->SetParamBool(MapDriverParam(id), value);
}

int CZPlayAnimAction::GetParamLong(int id, int qualifier) {
    if (!IsDriverParam(id)) return CZLinkedAction::GetParamLong(id, qualifier);
    // Without a driver, reading gives 0, and SetParamLong drops the value. The methods for floats
    // do the same.
    return GetDriver() ? GetDriver()->GetParamLong(MapDriverParam(id), qualifier) : 0;
}

void CZPlayAnimAction::SetParamLong(int id, int qualifier, int value) {
    if (!IsDriverParam(id)) return CZLinkedAction::SetParamLong(id, qualifier, value);
    if (GetDriver()) GetDriver()->SetParamLong(MapDriverParam(id), qualifier, value);
}

float CZPlayAnimAction::GetParamFloat(int id, int qualifier) {
    if (!IsDriverParam(id)) return CZLinkedAction::GetParamFloat(id, qualifier);
    return GetDriver() ? GetDriver()->GetParamFloat(MapDriverParam(id), qualifier) : 0;
}

void CZPlayAnimAction::SetParamFloat(int id, int qualifier, float value) {
    if (!IsDriverParam(id)) return CZLinkedAction::SetParamFloat(id, qualifier, value);
    if (GetDriver()) GetDriver()->SetParamFloat(MapDriverParam(id), qualifier, value);
}

// ---- Its record

int CZPlayAnimAction::WriteData(CZOStream& stream) {
    const int status = CZLinkedAction::WriteData(stream);
    return ZFailed(status) ? status : m_before.Write(stream);
}

int CZPlayAnimAction::ReadData(CZIStream& stream) {
    const int status = CZLinkedAction::ReadData(stream);
    return ZFailed(status) ? status : m_before.Read(stream);
}

int CZPlayAnimAction::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, GetDriver());
}

int CZPlayAnimAction::ReadRefs(CZIStream& stream) {
    CZAnimDriver* driver = nullptr;
    const int status = ZReadRef(*this, stream, kZClassAnimDriver, &driver);
    if (ZFailed(status)) return status;

    // In streams of these versions, hold has the meaning of ignore.
    if (stream.IsVersionAtMost(1, 0, 831)) {
        // The two ends are tested separately, since a driver can hold before its range and not
        // after it, or the other way round.
        if (driver->GetBeforeMode() == kZAnimHold) driver->SetBeforeMode(kZAnimIgnore);
        if (driver->GetAfterMode() == kZAnimHold) driver->SetAfterMode(kZAnimIgnore);
    }
    // A driver can come out of the stream active. It is paused here, so that it doesn't run on
    // before the action is started.
    if (driver->IsActive()) driver->Pause();
    Link(driver);
    return status;
}

// ---- Movies and sounds

void CZMediaAction::SetMedia(CZDataMap* media) {
    // The old media must give up this action as an owner before SetSource replaces the link,
    // because afterwards it could no longer be reached from here.
    if (auto* old = ZGetLinked<CZDataMap>(m_media)) old->RemoveOwner(old->FindOwner(this));
    SetSource(&m_media, media);
    if (media) media->AddOwner(this);
}

void CZMediaAction::Reset() {
    SetMedia(nullptr);
    m_paused = false;
    CZLinkedAction::Reset();
}

// Movies and sounds can't play backwards or jump to their end.
bool CZMediaAction::AcceptsStopMode(int stopMode) const {
    return stopMode != kZStopNone && stopMode != kZStopPauseReverse && stopMode != kZStopGoToEnd;
}

int CZMediaAction::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_media.GetEntity());
}

// ---- Movies

const CZParamRow* CZPlayMovieAction::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZPlayMovieAction::m_loop>(kZParamPlayMovieLoop),
        ZParam<&CZPlayMovieAction::m_bufferValue>(kZParamPlayMovieBufferValue),
    };
    return ZFindParam<kRows>(id);
}

CZMovie* CZPlayMovieAction::GetMovie() const {
    return ZGetLinked<CZMovie>(m_media);
}

void CZPlayMovieAction::SetUp(CZMovie* movie) {
    BeginSetUp();
    SetMovie(movie);
}

void CZPlayMovieAction::SetMovie(CZMovie* movie) {
    SetMedia(movie);
    // An existing renderer has to follow the change, or it would stay with the earlier movie.
    if (GetRenderer()) GetRenderer()->SetTarget(movie);
}

void CZPlayMovieAction::Reset() {
    // The base class clears the movie through SetMedia, which knows nothing of a renderer, so the
    // renderer has to go first.
    if (GetRenderer()) GetFramework()->DeleteProcessor(GetRenderer());
    CZTabledParams::Reset();
}

CZMovieRenderer* CZPlayMovieAction::NeedRenderer() {
    // One renderer is made on demand and then used again for every later start. Start calls this
    // only after it has made sure that there is a movie.
    if (GetRenderer()) return GetRenderer();
    auto* renderer = static_cast<CZMovieRenderer*>(GetFramework()->CreateProcessor(kZClassMovieRenderer));
    renderer->SetMovie(this, GetMovie());
    m_renderer.SetEntity(renderer);
    GetFramework()->AddProcessor(renderer, true);
    return renderer;
}

void CZPlayMovieAction::Start(float late) {
    if (!GetMovie()) return;
    m_paused = false;
    CZMovieRenderer* renderer = NeedRenderer();
    // Clears what an earlier play left behind. It has to come before RequestPlay, as it would
    // otherwise wipe out the new request.
    renderer->ClearPlayState();
    renderer->RequestPlay();
    // Dates the start back by the delay: at a clock time of 12 and 0.25 late, the movie counts as
    // started at 11.75.
    renderer->SetStartTime(GetFramework()->GetClock()->GetTime() - late);
    GetFramework()->ActivateProcessor(renderer);
}

void CZPlayMovieAction::Resume() {
    if (!GetMovie()) return;
    // After a stop, or before any start, there is nothing to continue, so the movie starts afresh.
    if (!GetRenderer() || (!m_paused && !IsRunning())) return Start(0);
    if (m_paused) {
        // Pause halts the renderer and the buffer separately, so both have to be continued.
        GetRenderer()->EndPause();
        GetMovie()->ResumeBuffer();
    }
    m_paused = false;
    GetFramework()->ActivateProcessor(GetRenderer());
}

void CZPlayMovieAction::Pause() {
    if (GetMovie()) {
        GetMovie()->PauseBuffer();
        // The renderer is deactivated below, so IsRunning is false both after a pause and after a
        // stop. This flag is what lets Resume tell them apart.
        m_paused = true;
    }
    if (!GetRenderer()) return;
    GetRenderer()->BeginPause();
    GetFramework()->DeactivateProcessor(GetRenderer());
}

void CZPlayMovieAction::Stop() {
    if (GetMovie()) GetMovie()->StopBuffer();
    // With the flag cleared and the renderer inactive, a later Resume starts the movie anew.
    m_paused = false;
    if (!GetRenderer()) return;
    GetRenderer()->ClearPlayState();
    GetFramework()->DeactivateProcessor(GetRenderer());
}

float CZPlayMovieAction::GetDuration() const {
    if (!GetMovie()) return 0;
    // A loop has no end of its own, so it counts as lasting until the end of the clock: a clip of
    // 4 seconds on a clock that ends at 60 reports 60.
    if (m_loop) return GetFramework()->GetClock()->GetEnd();
    return GetMovie()->GetBuffer() ? GetMovie()->GetBuffer()->GetDuration() : 0;
}

bool CZPlayMovieAction::IsRunning() const {
    return GetRenderer() && GetRenderer()->IsActive();
}

void CZPlayMovieAction::OnClockStarted() {
    // The renderer itself knows whether the clock paused it, so m_paused plays no part here or in
    // OnClockStopped.
    if (GetRenderer()) GetRenderer()->ResumeIfPausedByClock();
}

void CZPlayMovieAction::OnClockStopped() {
    if (GetRenderer()) GetRenderer()->PauseIfPlaying();
}

int CZPlayMovieAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBool(m_loop);
    return stream.WriteFloat(m_bufferValue);
}

int CZPlayMovieAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBool(&m_loop);
    // Streams up to 1.0.834 have no such value, and the field then stays as it is.
    if (stream.IsVersionAfter(1, 0, 834)) stream.ReadFloat(&m_bufferValue);
    // Asks the stream, because the last read may have been skipped and the results of the single
    // reads are not kept.
    return stream.GetStatus();
}

int CZPlayMovieAction::ReadRefs(CZIStream& stream) {
    CZMovie* movie = nullptr;
    const int status = ZReadRef(*this, stream, kZClassMovie, &movie);
    if (!ZFailed(status)) SetMovie(movie);
    return status;
}

// ---- Sounds

const CZParamRow* CZPlaySoundAction::FindParam(int id) {
    // Volume and pan go through setters, which limit them and pass them on to a sound that already
    // has a buffer. The loop flag is only stored and counts from the next play.
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZPlaySoundAction::m_loop>(kZParamPlaySoundLoop),
        ZParam<&CZPlaySoundAction::m_volume, &CZPlaySoundAction::SetVolume>(kZParamPlaySoundVolume),
        ZParam<&CZPlaySoundAction::m_pan, &CZPlaySoundAction::SetPan>(kZParamPlaySoundPan),
    };
    return ZFindParam<kRows>(id);
}

CZSound* CZPlaySoundAction::GetSound() const {
    return ZGetLinked<CZSound>(m_media);
}

void CZPlaySoundAction::SetUp(CZSound* sound) {
    BeginSetUp();
    SetSound(sound);
}

void CZPlaySoundAction::SetSound(CZSound* sound) {
    SetMedia(sound);
}

void CZPlaySoundAction::Reset() {
    // Nothing else could stop the sound later.
    EndPlay();
    // Must follow EndPlay, since the base class drops the sound that EndPlay still needs.
    CZTabledParams::Reset();
}

void CZPlaySoundAction::EndPlay() {
    const bool started = m_wanted == kZSoundStarted;
    // Changed before the loop below, so that this action no longer counts as one that plays the
    // sound when its turn comes in the list.
    m_wanted = kZSoundStopped;
    m_startPending = false;
    // The sound is left alone if this action did not start it, or if it no longer plays.
    if (!started || !IsRunning()) return;

    // The loop goes on if another action repeats the sound, too. One that plays it once only hears its end.
    bool isPlayedOnce = false;
    for (const CZAction* action : GetSound()->GetSourceActions()) {
        if (action->GetTypeId() != kZClassPlaySoundAction) continue;
        const auto* other = static_cast<const CZPlaySoundAction*>(action);
        if (other->m_wanted != kZSoundStarted) continue;
        // Leads to one of three results: if another action loops the sound, it goes on untouched;
        // if others only play it once, it is stopped and played on without repeating; if no other
        // action plays it, it is stopped.
        if (other->m_loop) return;
        isPlayedOnce = true;
    }
    GetSound()->Stop();
    if (isPlayedOnce) GetSound()->Play(false);
}

void CZPlaySoundAction::SetVolume(float volume) {
    // A volume of 1.5 is kept as 1. Without a buffer the value is only stored, and ApplyLevels
    // hands it over when the sound starts or resumes.
    m_volume = std::clamp(volume, 0.0f, 1.0f);
    if (GetSound() && GetSound()->GetBuffer()) GetSound()->GetBuffer()->SetVolume(m_volume);
}

void CZPlaySoundAction::SetPan(float pan) {
    m_pan = std::clamp(pan, -1.0f, 1.0f);
    if (GetSound() && GetSound()->GetBuffer()) GetSound()->GetBuffer()->SetPan(m_pan);
}

CZSound* CZPlaySoundAction::GetAudible() const {
    // Null means that nothing may be done to the sound now, either because there is none or
    // because the clock stands still. Start, Resume, Pause and Stop then only record what is
    // wanted.
    return GetFramework()->GetClock()->IsPaused() ? nullptr : GetSound();
}

void CZPlaySoundAction::ApplyLevels(CZSound* sound) const {
    if (!sound->GetBuffer()) return;
    // The levels are those of the buffer, and actions that share the sound share it too. Each
    // therefore sets its own levels again before it plays.
    sound->GetBuffer()->SetVolume(m_volume);
    sound->GetBuffer()->SetPan(m_pan);
}

void CZPlaySoundAction::Start(float late) {
    const CZClock* clock = GetFramework()->GetClock();
    if (CZSound* sound = GetAudible()) {
        ApplyLevels(sound);
        // In interactive mode, a loop of 2 seconds that starts 5.5 late begins at 1.5, while a
        // single play is given the full 5.5. In other modes the sound never repeats, and it plays
        // only while the clock runs forward.
        if (GetFramework()->IsInteractive())
            // A short loop may already have repeated.
            sound->PlayFrom(m_loop ? std::fmod(late, sound->GetDuration()) : late, m_loop);
        else if (clock->IsForward())
            sound->PlayFrom(late, false);
        m_paused = false;
    }
    // Recorded even if nothing could be played. With a paused clock the start stays pending along
    // with its delay, and OnClockStarted carries it out.
    m_wanted = kZSoundStarted;
    m_pendingLate = late;
    m_startPending = clock->IsPaused();
}

void CZPlaySoundAction::Resume() {
    if (CZSound* sound = GetAudible()) {
        ApplyLevels(sound);
        // Repeats only in interactive mode, just as Start does.
        sound->Play(GetFramework()->IsInteractive() && m_loop);
        m_paused = false;
    }
    // m_startPending is not touched here, so a start that still waits for the clock is done by
    // OnClockStarted as a start and not as a resume.
    m_wanted = kZSoundStarted;
}

void CZPlaySoundAction::Pause() {
    if (CZSound* sound = GetAudible()) {
        sound->Stop();
        m_paused = true;
    }
    // Set even while the clock is paused, since OnClockStarted derives m_paused from it.
    m_wanted = kZSoundPaused;
}

void CZPlaySoundAction::Stop() {
    if (CZSound* sound = GetAudible()) {
        sound->Pause();
        m_paused = false;
    }
    m_wanted = kZSoundStopped;
}

void CZPlaySoundAction::GoToStart() {
    // Uses GetSound and not GetAudible, so the sound can be rewound while the clock is paused.
    if (GetSound()) GetSound()->Rewind();
}

float CZPlaySoundAction::GetDuration() const {
    if (!GetSound()) return 0;
    return m_loop ? GetFramework()->GetClock()->GetEnd() : GetSound()->GetDuration();
}

bool CZPlaySoundAction::IsRunning() const {
    // Tells whether the sound plays, no matter which action started it. EndPlay and OnClockStopped
    // therefore look at m_wanted as well.
    return GetSound() && GetSound()->IsPlaying();
}

// Several actions can share a sound. Only the one that started it halts and continues it with the clock.

void CZPlaySoundAction::OnClockStarted() {
    m_paused = m_wanted == kZSoundPaused;
    if (m_wanted != kZSoundStarted) return;
    // A start made while the clock stood still has not been heard yet, so it is done now with the
    // delay noted then. Otherwise the sound had been playing and is resumed.
    if (m_startPending)
        Start(m_pendingLate);
    else
        Resume();
}

void CZPlaySoundAction::OnClockStopped() {
    if (m_wanted != kZSoundStarted || !GetSound() || !GetSound()->GetBuffer()) return;
    // A sound that still plays is halted, and m_wanted stays at started so that OnClockStarted
    // continues it. For one that has ended, the change below keeps the clock from playing it
    // again.
    if (IsRunning())
        GetSound()->Stop();
    else
        m_wanted = kZSoundStopped;  // the sound has ended
}

int CZPlaySoundAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBool(m_loop);
    stream.WriteFloat(m_volume);
    return stream.WriteFloat(m_pan);
}

int CZPlaySoundAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBool(&m_loop);
    // The records of these streams end after the loop flag, so volume and pan keep the values they
    // have.
    if (stream.IsVersionAtMost(1, 0, 815)) return stream.GetStatus();
    stream.ReadFloat(&m_volume);
    return stream.ReadFloat(&m_pan);
}

int CZPlaySoundAction::ReadRefs(CZIStream& stream) {
    CZSound* sound = nullptr;
    const int status = ZReadRef(*this, stream, kZClassSound, &sound);
    // Linked only after a successful read, so a failure leaves the present sound in place.
    if (!ZFailed(status)) SetSound(sound);
    return status;
}
