/*
 * Plays a keyed map onto a parameter of a target, following a time source that is the framework's
 * clock by default. Init or ReadRefs sets the links and Connect registers them. On each update the
 * source time becomes local time through start time, speed, direction and pause offset, then
 * WrapTime loops it, and the value at that time is applied. The time of the last step is kept to
 * notice when play passes an end of the range, which is reported to the framework as an event.
 */
#include "animation/anim_driver.h"

#include <cfloat>
#include <cmath>

#include "entity/clock.h"
#include "entity/entity_refs.h"

namespace {

// SetSpeed raises lower values to this, because LocalToSource divides by the speed.
constexpr float kSmallestSpeed = 0.01f;
constexpr float kEndTolerance = 0.0001f;

// The largest values that the record's bytes can hold.
constexpr unsigned kInterpBound = 5;
// Both bounds belong to the stream format: ReadData must pass the same ones as WriteData.
constexpr unsigned kModeBound = 6;

}  // namespace

void CZAnimDriver::Reset() {
    // This has to come first, as it needs the pointers that are cleared below.
    Disconnect();
    m_timeSource = nullptr;
    m_timeParamId = kZNoParam;
    m_map = nullptr;
    m_target = nullptr;
    m_forward = true;
    m_paused = false;
    m_speed = 1;
    m_startTime = m_pausedTime = m_pauseOffset = m_lastTime = 0;
    m_interp = kZInterpLinear;
    m_beforeMode = m_afterMode = kZAnimIgnore;
    CZMixableProcessor::Reset();
}

// ---- Links

void CZAnimDriver::Init(CZIOEntity* timeSource, int timeParamId, CZKeyedAnimMap* map, CZIOEntity* target) {
    // Expects a driver without links, since Connect just adds new ones. A source whose parameter
    // isn't a float is replaced by the clock.
    MarkLoaded();
    const bool isTime = timeSource && timeSource->GetParamType(timeParamId) == kZParamTypeFloat;
    m_timeSource = isTime ? timeSource : GetFramework()->GetClock();
    m_timeParamId = isTime ? timeParamId : kZParamClockTime;
    m_map = map;
    m_target = target;
    Connect();
}

void CZAnimDriver::Connect() {
    if (m_timeSource) m_timeSource->AddInputUser(this);
    // The target is linked before the map is checked, so a driver without a map is still known to
    // its target. Disconnect follows the same order.
    LinkTarget();
    if (!m_map) return;
    m_map->AddInputUser(this);
    m_map->AddOwner(this);
}

void CZAnimDriver::Disconnect() {
    if (m_timeSource) m_timeSource->RemoveInputUser(this);
    UnlinkTarget();
    if (!m_map) return;
    m_map->RemoveInputUser(this);
    m_map->RemoveOwner(m_map->FindOwner(this));
}

// An additive driver reads its target's parameter too, so it runs after the processors that write it.
void CZAnimDriver::LinkTarget() {
    if (!m_target) return;
    m_target->AddDriver(this);
    if (m_additive) m_target->AddInputUser(this);
}

void CZAnimDriver::UnlinkTarget() {
    if (!m_target) return;
    m_target->RemoveDriver(this);
    m_target->RemoveInputUser(this);
}

CZSlot CZAnimDriver::GetInput(int slot) const {
    if (slot == 0) return {m_timeSource, m_timeParamId};
    if (slot == 1) return {m_map, kZWholeEntity};
    if (slot == 2) return {m_target, GetTargetParamId()};
    return {};
}

CZSlot CZAnimDriver::GetOutput(int slot) const {
    if (slot != 0) return {};
    return {m_target, GetTargetParamId()};
}

bool CZAnimDriver::DrivesParam(CZEntity* entity, int paramId) const {
    // The second test matters when both pointers are null: they compare equal, but there is no
    // target to ask.
    return entity == m_target && m_target && m_target->MatchParamId(paramId, GetTargetParamId());
}

bool CZAnimDriver::DependsOnParam(CZEntity* entity, int paramId) const {
    return (entity == m_timeSource || entity == m_map) && paramId == kZWholeEntity;
}

// ---- Streams

int CZAnimDriver::WriteData(CZOStream& stream) {
    const int status = CZMixableProcessor::WriteData(stream);
    if (ZFailed(status)) return status;
    const bool isClock = m_timeSource && m_timeSource->IsKindOf(kZClassClock);
    stream.WriteFloat(m_speed);
    stream.WriteFloat(m_startTime);
    stream.WriteBools3(m_forward, m_additive, m_excluded);
    // kZNoParam marks the clock. ReadRefs then takes the clock of its own framework, and expects
    // no reference to a source.
    stream.WriteLong(isClock ? kZNoParam : m_timeParamId);
    stream.WriteBoundedValue(kInterpBound, unsigned(m_interp));
    stream.WriteBoundedValue(kModeBound, unsigned(m_afterMode));
    return stream.WriteBoundedValue(kModeBound, unsigned(m_beforeMode));
}

int CZAnimDriver::ReadData(CZIStream& stream) {
    const int status = CZMixableProcessor::ReadData(stream);
    if (ZFailed(status)) return status;
    // The fields must be read in the order in which WriteData writes them, with the after mode
    // ahead of the before mode.
    stream.ReadFloat(&m_speed);
    stream.ReadFloat(&m_startTime);
    stream.ReadBools3(&m_forward, &m_additive, &m_excluded);
    stream.ReadLong(&m_timeParamId);
    stream.ReadBoundedValue(kInterpBound, &m_interp);
    stream.ReadBoundedValue(kModeBound, &m_afterMode);
    stream.ReadBoundedValue(kModeBound, &m_beforeMode);
    return stream.GetStatus();
}

int CZAnimDriver::WriteRefs(CZOStream& stream) {
    // The clock isn't referenced in streams.
    const int status = CZMixableProcessor::WriteRefs(stream);
    if (ZFailed(status) || !m_timeSource || m_timeSource->IsKindOf(kZClassClock)) return status;
    return ZWriteRef(*this, stream, m_timeSource);
}

int CZAnimDriver::ReadRefs(CZIStream& stream) {
    int status = CZMixableProcessor::ReadRefs(stream);
    CZIOEntity* timeSource = nullptr;
    if (ZFailed(status)) return status;
    // The parameter id comes from ReadData, which therefore has to run first.
    if (m_timeParamId == kZNoParam) {
        timeSource = GetFramework()->GetClock();
        m_timeParamId = kZParamClockTime;
    } else {
        status = ZReadRef(*this, stream, kZClassIOEntity, &timeSource);
    }
    if (!ZFailed(status)) status = ReadLinks(stream);
    if (ZFailed(status)) return status;
    // The source is stored after the links have been read without failure, and Connect comes last
    // because it registers with the source, the map and the target together.
    m_timeSource = timeSource;
    Connect();
    return status;
}

// ---- Time

float CZAnimDriver::GetSourceTime() const {
    return m_timeSource ? m_timeSource->GetParamFloatAt(m_timeParamId, 0, 0) : 0;
}

float CZAnimDriver::SourceToLocal(float sourceTime) const {
    // With start time 10, speed 2 and source time 11, 2 units have been played. Forwards the local
    // time is 2; backwards, in a map from 0 to 5, it is 3.
    const float played = (sourceTime - m_startTime) * m_speed;
    return m_forward ? played : GetEndTime() - GetStartTime() - played;
}

// When playing backwards, this isn't the exact inverse: only differences between two such times are used.
float CZAnimDriver::LocalToSource(float localTime) const {
    if (m_forward) return localTime / m_speed + m_startTime;
    // For a map from 0 to 5 with speed 2 and start time 10, the two ends give -12.5 and -10. Their
    // difference of 2.5 is the right length of play, though neither is a real source time.
    return (localTime - (GetEndTime() - GetStartTime())) / m_speed - m_startTime;
}

// Wraps the time into the map's range where the driver loops.
float CZAnimDriver::WrapTime(float t) const {
    const float start = GetStartTime(), end = GetEndTime();
    if (t < start) {
        if (m_beforeMode != kZAnimLoop) return t;
        // In a range from 0 to 4, -1 becomes 4 - 1 = 3. An empty range is handled apart, as the
        // remainder would divide by zero.
        return start == end ? start : end - ZFmodF((m_forward ? start : end) - t, end - start);
    }
    if (t > end) {
        if (m_afterMode != kZAnimLoop) return t;
        // In a range from 0 to 4, 9 becomes 0 + 5 mod 4 = 1. Backwards the sum starts from 9
        // instead of 5 and gives the same result.
        return start == end ? end : start + ZFmodF(t - (m_forward ? end : start), end - start);
    }
    return t;
}

float CZAnimDriver::GetPlayStartTime() const {
    return LocalToSource(m_beforeMode == kZAnimIgnore ? GetStartTime() : 0);
}

float CZAnimDriver::GetPlayEndTime() const {
    // Pauses delay the end, so their offset is added. In the other modes the play lasts as long as
    // the clock.
    if (m_afterMode == kZAnimIgnore) return LocalToSource(GetEndTime() + m_pauseOffset);
    return GetFramework()->GetClock()->GetEnd();
}

void CZAnimDriver::Pause() {
    m_paused = true;
    // Taking off the earlier offset gives the time actually shown, so that several pauses add up
    // correctly.
    m_pausedTime = SourceToLocal(GetSourceTime()) - m_pauseOffset;
}

void CZAnimDriver::Resume(bool keepTime) {
    m_paused = false;
    // If play was paused at 2 and the running time is now 5, the offset becomes 3 and play goes on
    // from 2. Without keepTime it jumps to where it would be had there been no pause.
    m_pauseOffset = keepTime ? SourceToLocal(GetSourceTime()) - m_pausedTime : 0;
}

float CZAnimDriver::GetLocalTime() const {
    return m_paused ? m_pausedTime : SourceToLocal(GetSourceTime()) - m_pauseOffset;
}

bool CZAnimDriver::IsOver() const {
    const float t = GetLocalTime();
    // Play can be over just at the end it moves towards, and a looping end doesn't count.
    return m_forward ? m_afterMode != kZAnimLoop && t > GetEndTime()
                     : m_beforeMode != kZAnimLoop && t < GetStartTime();
}

void CZAnimDriver::SetPaused(bool on) {
    // Pausing twice would replace the kept time, and resuming a running driver would use an old
    // one.
    if (on == m_paused) return;
    if (on)
        Pause();
    else
        Resume(true);
}

void CZAnimDriver::SetSpeed(float speed) {
    m_speed = speed < kSmallestSpeed ? kSmallestSpeed : speed;
}

void CZAnimDriver::SetAdditive(bool on) {
    if (on == m_additive) return;
    m_additive = on;
    LinkTarget();
    // Being additive changes where the driver belongs in the order of processors, so the framework
    // has to sort it anew.
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

// ---- Playing

void CZAnimDriver::OnActivated() {
    // A first step that is already past the end then still counts as the crossing, so the end
    // value gets applied and reported.
    m_lastTime = -FLT_MAX;
}

// Outside of its map's range it leaves the target to others, after one last update that detects the end.
bool CZAnimDriver::NeedsUpdate() {
    const float t = WrapTime(GetLocalTime());
    const float end = GetEndTime() + kEndTolerance, start = GetStartTime() - kEndTolerance;
    // With the end at 4, a step from 3.9 to 4.2 still runs. After it the last time is 4.2, and the
    // driver rests unless it holds its end value.
    if (t > end) return m_afterMode == kZAnimHold || m_lastTime <= end;
    if (t < start) return m_beforeMode == kZAnimHold || m_lastTime >= start;
    return true;
}

int CZAnimDriver::Update() {
    const float t = WrapTime(GetLocalTime());
    ApplyAtTime(t, m_beforeMode, m_afterMode);
    if (!m_paused) CheckEndOfPlay(t);
    // CheckEndOfPlay compares with the previous step, so the last time may change just after it.
    m_lastTime = t;
    return kZDone;
}

void CZAnimDriver::CheckEndOfPlay(float t) {
    // The clock was set back to before the play's start.
    if (m_startTime > GetSourceTime()) return GetFramework()->AddUniverseEventInfo(this);
    if (m_afterMode != kZAnimIgnore) return;

    // The first step past an end of the range is the last one. It usually misses the end, so apply the value
    // there exactly.
    const float end = GetEndTime() + kEndTolerance, start = GetStartTime() - kEndTolerance;
    if (t > end) {
        // The crossing was reported in an earlier step.
        if (m_lastTime > end) return;
        if (GetFramework()->IsInteractive()) ApplyAtEnd();
        GetFramework()->AddUniverseEventInfo(this);
    } else if (t < start && m_lastTime >= start) {
        if (GetFramework()->IsInteractive()) ApplyAtStart();
        GetFramework()->AddUniverseEventInfo(this);
    }
}

// The framework's host may store the edited value in the map.
bool CZAnimDriver::RecaptureOffsets(int flags, int paramId) {
    if (!m_map) return false;
    return GetFramework()->HostRequest(intptr_t(this), intptr_t(m_map), intptr_t(m_target),
                                       GetTargetParamId(), 0);
}

// ---- Parameters

const CZParamRow* CZAnimDriver::FindParam(int id) {
    static constexpr auto setInterpolation = [](CZAnimDriver& driver, int interp) {
        if (driver.AcceptsInterpolation(interp)) driver.m_interp = interp;
    };
    static constexpr auto getTension = [](const CZAnimDriver& driver) {
        return driver.m_map ? driver.m_map->GetTension() : 0.0f;
    };
    // The tension is kept in the map, so a change reaches other drivers that play the same map.
    static constexpr auto setTension = [](CZAnimDriver& driver, float tension) {
        if (driver.m_map) driver.m_map->SetTension(tension);
    };
    static constexpr auto isLooping = [](const CZAnimDriver& driver) {
        return driver.m_afterMode == kZAnimLoop;
    };
    // Turning looping off makes both ends hold, whichever mode they had before.
    static constexpr auto setLooping = [](CZAnimDriver& driver, bool on) {
        driver.SetEndModes(on ? kZAnimLoop : kZAnimHold);
    };
    static constexpr auto setEndMode = [](CZAnimDriver& driver, int mode) {
        // Modes outside of this span are ignored, so the check relies on the order of the mode
        // constants.
        if (mode >= kZAnimHold && mode <= kZAnimIgnore) driver.SetEndModes(mode);
    };
    // Rows that name a setter pass changes through it, so that pausing, for instance, also records
    // the time. The start time and the direction are written straight into their fields.
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZAnimDriver::m_interp, setInterpolation>(kZParamAnimInterp),
        ZParam<getTension, setTension>(kZParamAnimTension),
        ZParam<&CZAnimDriver::m_additive, &CZAnimDriver::SetAdditive>(kZParamAnimAdditive),
        ZParam<isLooping, setLooping>(kZParamAnimLoop),
        ZParam<&CZAnimDriver::m_speed, &CZAnimDriver::SetSpeed>(kZParamAnimSpeed),
        ZParam<&CZAnimDriver::m_startTime>(kZParamAnimStartTime),
        ZParam<&CZAnimDriver::m_forward>(kZParamAnimForward),
        ZParam<&CZAnimDriver::m_paused, &CZAnimDriver::SetPaused>(kZParamAnimPaused),
        ZParam<&CZAnimDriver::m_afterMode, setEndMode>(kZParamAnimEndMode),
    };
    return ZFindParam<kRows>(id);
}
