/*
 * Sensors that look at some state in Test and fire an event when it differs from what they
 * remember from earlier tests. They watch the distance of two poses, a single pose, the loading of
 * an entity, the frame rate, the clock, or a parameter of an entity. SetUp adds the event names in
 * the order of their numbers. Watch replaces the links to the watched entities, and is also how
 * Reset drops them and ReadRefs restores them. The state present at the start is mostly recorded
 * without an event, so that only later changes are reported.
 */
#include "behavior/state_sensors.h"

#include <algorithm>
#include <cmath>

#include "core/time_stamp.h"
#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/object.h"

namespace {

// Sensors that use ReportCrossing must add their event for entering first and the one for leaving
// second.
constexpr int kEnterEvent = 0;
constexpr int kLeaveEvent = 1;

// Events of the pulse sensor.
constexpr int kPulseEvent = 0;
constexpr int kFirstPulseEvent = 1;
constexpr int kInterPulseEvent = 2;
constexpr int kLastPulseEvent = 3;
constexpr float kSmallestPeriod = 0.1f;
constexpr float kPulseEndMargin = 0.01f;  // keeps a period from ending together with the interval
constexpr double kMostPulses = 10000;     // in one test

constexpr float kFrameRateMargin = 1;  // beyond the target, to avoid toggling

// Fires only when the state flips. The new state is stored before the event, because the actions
// it sets off may delete the sensor that wasInside points into.
void ReportCrossing(CZSensor* sensor, bool inside, bool* wasInside) {
    if (inside == *wasInside) return;
    *wasInside = inside;
    sensor->FireEvent(inside ? kEnterEvent : kLeaveEvent, true, 0);
}

void AddEvents(CZSensor* sensor, std::initializer_list<const char*> names) {
    for (const char* name : names) sensor->AddEvent(name);
}

// The object that a pose belongs to, or the pose itself.
CZIOEntity* GetPlaced(CZFullKS* state) {
    CZEntity* owner = state ? state->GetFirstOwner() : nullptr;
    auto* behaving = ZCastTo<CZIOEntity>(owner);
    // An owner that isn't a CZIOEntity can't be a target, so the pose stands in for it.
    return behaving ? behaving : state;
}

float NotNegative(float value) {
    // The comparison is also false for NaN, which therefore becomes 0 just as -2 does.
    return value > 0 ? value : 0;
}

// CZParamValue never finds boxes or lists of points equal, so they are compared here.
bool HasChanged(const CZParamValue& before, const CZParamValue& now, float tolerance) {
    // From here on both values have the same type, so the cases below can read them alike.
    if (before.GetType() != now.GetType()) return true;
    switch (now.GetType()) {
        case kZParamTypeNone:
            return false;
        case kZParamTypeBox:
            return !before.GetBox().min.Equals(now.GetBox().min) ||
                   !before.GetBox().max.Equals(now.GetBox().max);
        case kZParamTypeEntityList:
            // With both ends given, std::equal also finds lists of different lengths unequal.
            return !std::equal(before.GetList().begin(), before.GetList().end(), now.GetList().begin(),
                               now.GetList().end(),
                               [](const CZVector3& a, const CZVector3& b) { return a.Equals(b); });
        default:
            return !before.NearlyEquals(now, tolerance);
    }
}

}  // namespace

// ---- Proximity

const CZParamRow* CZProximitySensor::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZProximitySensor::m_distance,
               [](CZProximitySensor& self, float distance) { self.m_distance = NotNegative(distance); }>(
            kZParamProximityDistance),
    };
    return ZFindParam<kRows>(id);
}

void CZProximitySensor::Watch(CZFullKS* first, CZFullKS* second) {
    // The old poses are unlinked before the members are overwritten. Either pose may be null,
    // which is how Reset lets go of both.
    for (CZFullKS* state : {m_first, m_second})
        if (state) UnlinkFrom(state);
    m_first = first;
    m_second = second;
    for (CZFullKS* state : {m_first, m_second})
        if (state) LinkTo(state);
}

void CZProximitySensor::SetUp(CZFullKS* first, CZFullKS* second, float distance) {
    BeginSetUp();
    AddEvents(this, {"OnEnterProximity", "OnExitProximity"});
    Watch(first, second);
    m_distance = NotNegative(distance);
    // Records the present state, so that poses which start close together don't fire an event for
    // entering.
    m_isInside = IsInside();
}

void CZProximitySensor::Reset() {
    Watch(nullptr, nullptr);
    m_distance = 0;
    m_isInside = false;
    CZUniverseSensor::Reset();
}

CZIOEntity* CZProximitySensor::GetTarget(int index) const {
    return index == 0 ? GetPlaced(m_first) : index == 1 ? GetPlaced(m_second) : nullptr;
}

// Both poses must be set; Test checks that. The limit itself counts as outside, so with a distance
// of 0 the sensor is never inside.
bool CZProximitySensor::IsInside() const {
    return CZVector3::Distance(m_first->GetPosition(), m_second->GetPosition()) < m_distance;
}

void CZProximitySensor::Test() {
    if (m_first && m_second) ReportCrossing(this, IsInside(), &m_isInside);
}

int CZProximitySensor::WriteData(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_distance);
    // The state is stored too, so a restored sensor compares its next test with the state at the
    // time of writing.
    return stream.WriteBool(m_isInside);
}

int CZProximitySensor::ReadData(CZIStream& stream) {
    const int status = CZUniverseSensor::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadFloat(&m_distance);
    return stream.ReadBool(&m_isInside);
}

int CZProximitySensor::WriteRefs(CZOStream& stream) {
    int status = CZUniverseSensor::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_first);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_second);
}

int CZProximitySensor::ReadRefs(CZIStream& stream) {
    int status = CZUniverseSensor::ReadRefs(stream);
    CZFullKS *first = nullptr, *second = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &first);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &second);
    // Nothing is linked until both references have been read, so a failure leaves the former pair
    // in place.
    if (!ZFailed(status)) Watch(first, second);
    return status;
}

// ---- Poses

void CZPoseSensor::Watch(CZFullKS* state) {
    if (m_state) UnlinkFrom(m_state);
    m_state = state;
    if (m_state) LinkTo(m_state);
}

void CZPoseSensor::Reset() {
    Watch(nullptr);
    m_isInside = false;
    CZUniverseSensor::Reset();
}

CZIOEntity* CZPoseSensor::GetTarget(int index) const {
    return index == 0 ? GetPlaced(m_state) : nullptr;
}

void CZPoseSensor::Test() {
    // IsInside comes from the derived class, which compares the pose with its own target and
    // tolerance.
    if (m_state) ReportCrossing(this, IsInside(*m_state), &m_isInside);
}

int CZPoseSensor::WriteRefs(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteRefs(stream);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_state);
}

int CZPoseSensor::ReadRefs(CZIStream& stream) {
    int status = CZUniverseSensor::ReadRefs(stream);
    CZFullKS* state = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &state);
    if (!ZFailed(status)) Watch(state);
    return status;
}

const CZParamRow* CZPositionSensor::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZPositionSensor::m_position>(kZParamPositionTarget),
        ZParam<&CZPositionSensor::m_tolerance,
               [](CZPositionSensor& self, float tolerance) { self.m_tolerance = NotNegative(tolerance); }>(
            kZParamPositionTolerance),
    };
    return ZFindParam<kRows>(id);
}

void CZPositionSensor::SetUp(CZFullKS* state) {
    BeginSetUp();
    AddEvents(this, {"OnEnterPos", "OnExitPos"});
    Watch(state);
    // The present position becomes the target, so a sensor with a tolerance above zero starts
    // inside, and its first event is the one for leaving.
    m_position = state->GetPosition();
    m_isInside = IsInside(*state);
}

void CZPositionSensor::Reset() {
    m_position = {0, 0, 0};
    m_tolerance = 0.01f;
    CZPoseSensor::Reset();
}

bool CZPositionSensor::IsInside(const CZFullKS& state) const {
    return CZVector3::Distance(state.GetPosition(), m_position) < m_tolerance;
}

int CZPositionSensor::WriteData(CZOStream& stream) {
    const int status = CZPoseSensor::WriteData(stream);
    if (ZFailed(status)) return status;
    m_position.Write(stream);
    stream.WriteFloat(m_tolerance);
    return stream.WriteBool(m_isInside);
}

int CZPositionSensor::ReadData(CZIStream& stream) {
    const int status = CZPoseSensor::ReadData(stream);
    if (ZFailed(status)) return status;
    m_position.Read(stream);
    stream.ReadFloat(&m_tolerance);
    return stream.ReadBool(&m_isInside);
}

const CZParamRow* CZOrientationSensor::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZOrientationSensor::m_orientation>(kZParamOrientationTarget),
        ZParam<&CZOrientationSensor::m_tolerance,
               [](CZOrientationSensor& self, float tolerance) {
                   // Two orientations are never more than half a turn apart, so larger angles add
                   // nothing: 4 becomes pi, and -1 becomes 0.
                   self.m_tolerance = std::min(NotNegative(tolerance), kZPi);
               }>(kZParamOrientationTolerance),
    };
    return ZFindParam<kRows>(id);
}

void CZOrientationSensor::SetUp(CZFullKS* state) {
    BeginSetUp();
    AddEvents(this, {"OnEnterOri", "OnExitOri"});
    Watch(state);
    m_orientation.Set(state->GetOrientation());
    // This must follow the setting of the target, since it compares the pose with it.
    m_isInside = IsInside(*state);
}

void CZOrientationSensor::Reset() {
    m_orientation.SetIdentity();
    // One degree, in radians.
    m_tolerance = kZPi / 180;
    CZPoseSensor::Reset();
}

bool CZOrientationSensor::IsInside(const CZFullKS& state) const {
    return state.GetOrientation().IsNear(m_orientation, m_tolerance);
}

int CZOrientationSensor::WriteData(CZOStream& stream) {
    const int status = CZPoseSensor::WriteData(stream);
    if (ZFailed(status)) return status;
    m_orientation.Write(stream);
    stream.WriteFloat(m_tolerance);
    return stream.WriteBool(m_isInside);
}

int CZOrientationSensor::ReadData(CZIStream& stream) {
    const int status = CZPoseSensor::ReadData(stream);
    if (ZFailed(status)) return status;
    m_orientation.Read(stream);
    stream.ReadFloat(&m_tolerance);
    return stream.ReadBool(&m_isInside);
}

// ---- Downloads

// Only downloads that complete from now on count.
void CZDownloadSensor::Watch(CZIOEntity* entity) {
    if (m_entity) UnlinkFrom(m_entity);
    m_entity = entity;
    if (m_entity) LinkTo(m_entity);
    // An entity that is already loaded counts as reported; no entity counts as not loaded.
    m_wasLoaded = m_entity && m_entity->IsLoaded();
}

void CZDownloadSensor::SetUp(CZIOEntity* entity) {
    BeginSetUp();
    AddEvents(this, {"OnDownloadComplete"});
    Watch(entity);
}

void CZDownloadSensor::Reset() {
    Watch(nullptr);
    CZUniverseSensor::Reset();
}

void CZDownloadSensor::Test() {
    // The memory follows the entity in both directions, but only loading fires. An entity that is
    // unloaded and then loaded again is therefore reported a second time.
    if (!m_entity || m_entity->IsLoaded() == m_wasLoaded) return;
    m_wasLoaded = !m_wasLoaded;
    if (m_wasLoaded) FireEvent(0, true, 0);
}

int CZDownloadSensor::WriteRefs(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteRefs(stream);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_entity);
}

int CZDownloadSensor::ReadRefs(CZIStream& stream) {
    int status = CZUniverseSensor::ReadRefs(stream);
    CZIOEntity* entity = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassIOEntity, &entity);
    // Watch takes the loaded state anew, which is why the sensor doesn't write it.
    if (!ZFailed(status)) Watch(entity);
    return status;
}

// ---- Frame rate

const CZParamRow* CZFrameRateSensor::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZFrameRateSensor::m_target,
               [](CZFrameRateSensor& self, float target) {
                   // Negative targets and NaN are ignored, and the former target stays.
                   if (target >= 0) self.m_target = target;
               }>(kZParamFrameRateTarget),
    };
    return ZFindParam<kRows>(id);
}

void CZFrameRateSensor::SetUp() {
    BeginSetUp();
    // Above is event 0 and below is event 1, as ReportCrossing expects for entering and leaving.
    AddEvents(this, {"OnAboveTarget", "OnBelowTarget"});
}

void CZFrameRateSensor::Test() {
    const float rate = GetFramework()->GetFrameRate();
    if (rate == 0) return;  // not measured yet
    // The first measured rate only tells on which side the sensor starts, without the margin and
    // without an event.
    if (m_isFirstTest) {
        m_isFirstTest = false;
        m_isAbove = rate >= m_target;
    } else if (m_isAbove ? rate < m_target - kFrameRateMargin : rate >= m_target + kFrameRateMargin) {
        ReportCrossing(this, !m_isAbove, &m_isAbove);
    }
}

int CZFrameRateSensor::WriteData(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteFloat(m_target);
}

int CZFrameRateSensor::ReadData(CZIStream& stream) {
    const int status = CZUniverseSensor::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadFloat(&m_target);
}

// ---- Pulses

const CZParamRow* CZTimePulseSensor::FindParam(int id) {
    // The setters for start, end and period work together: they round or limit the new value, then
    // cut the interval to whole periods. Changing one of them can therefore move m_end as well.
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZTimePulseSensor::m_start, &CZTimePulseSensor::SetStart>(kZParamPulseStart),
        ZParam<&CZTimePulseSensor::m_end, &CZTimePulseSensor::SetEnd>(kZParamPulseEnd),
        ZParam<&CZTimePulseSensor::m_period, &CZTimePulseSensor::SetPeriod>(kZParamPulsePeriod),
        ZParam<&CZTimePulseSensor::m_isSingle>(kZParamPulseSingle),
    };
    return ZFindParam<kRows>(id);
}

void CZTimePulseSensor::SetUp() {
    BeginSetUp();
    AddEvents(this, {"OnPulse", "OnFirstPulse", "OnInterPulse", "OnLastPulse"});
}

float CZTimePulseSensor::GetWholePeriods(float length) const {
    // Drops the part of a period that is left over: a length of 5.5 with a period of 2 gives 4.
    return std::trunc(length / m_period) * m_period;
}

void CZTimePulseSensor::SetStart(float start) {
    start = ZRoundToTenth(start);
    // A start that isn't before the present end is ignored, and so is NaN.
    if (!(start < m_end)) return;
    // The end moves along, so the interval keeps its length: from 0 to 9 with a period of 3, a
    // start of 2 gives an end of 11. This line needs the old m_start, so it comes before the
    // assignment.
    m_end = start + GetWholePeriods(m_end - m_start);
    m_start = start;
}

void CZTimePulseSensor::SetEnd(float end) {
    end = ZRoundToTenth(end);
    // With a start of 0 and a period of 3, an end of 10 becomes 9. An end less than one period
    // after the start leaves an empty interval, in which no pulse fires.
    if (end > m_start) m_end = m_start + GetWholePeriods(end - m_start);
}

void CZTimePulseSensor::SetPeriod(float period) {
    // Smaller periods, zero and NaN become the smallest one, which keeps the divisions by m_period
    // valid.
    if (period >= kSmallestPeriod) {
        m_period = period;
        m_end = m_start + GetWholePeriods(m_end - m_start);
    } else {
        m_period = kSmallestPeriod;
    }
}

// Fires the pulses that fell due since the last test. Entering the interval fires the first pulse,
// each whole period inside it an inter pulse, and leaving it the last pulse; OnPulse accompanies
// each of them. An interval that starts and ends between two tests fires nothing.
void CZTimePulseSensor::Test() {
    const CZClock* clock = GetFramework()->GetClock();
    const float now = clock->GetTime();
    // The start belongs to the interval and the end doesn't.
    const bool isInside = m_start <= now && now < m_end;
    // While the clock stands still or runs backwards, the sensor only follows the time and fires
    // nothing. The count survives inside the interval and starts again from 0 outside it.
    if (!clock->IsRunning() || !clock->IsForward()) {
        m_isInside = isInside;
        if (!isInside) m_count = 0;
        return;
    }
    if (!m_isInside && !isInside) return;

    // The sensor's actions can call the page, which can delete this sensor.
    const CZEntityAddr self(this);
    // Returns false once the sensor is gone. The caller must then return at once, without touching
    // a member.
    const auto fire = [&](int first, int second) {
        FireEvent(first, true, 0);
        if (self.GetEntity()) FireEvent(second, true, 0);
        return self.GetEntity() != nullptr;
    };
    // The copy keeps the whole test in one mode, even if an action changes the parameter.
    const bool isSingle = m_isSingle;
    if (!m_isInside) {
        m_isInside = true;
        m_count = 0;
        // In single mode the first pulse is all that this test fires. Otherwise the periods that
        // have already passed follow at once: with a start of 0, a period of 1 and a first test at
        // 2.5, two more pulses fire below.
        if (!fire(kFirstPulseEvent, kPulseEvent) || isSingle) return;
    }

    // Count the periods from the start of the interval to the present time, or to its end if that has passed.
    double elapsed = double(now) - m_start;
    // From 0 to 10 with a period of 2, the elapsed time is 9.99 and gives 4 periods, because the
    // fifth ends with the interval and is the last pulse. In single mode the 0 leaves only the
    // last pulse to fire.
    if (!isInside) elapsed = isSingle ? 0 : double(m_end) - kPulseEndMargin - m_start;
    const double count = std::trunc(elapsed / m_period);
    // Single mode fires at most one inter pulse in a test, however many periods have passed. The
    // result is negative if the time went back, and then the loop doesn't run.
    const double passed = isSingle ? std::min(count - m_count, 1.0) : std::min(count - m_count, kMostPulses);
    // Both members are updated before any event, since the sensor may not exist afterwards. Pulses
    // beyond the limit are dropped rather than made up for later, because the count already
    // includes them.
    m_count = isInside ? count : 0;
    m_isInside = isInside;
    for (int i = 0; i < passed; i++)
        if (!fire(kPulseEvent, kInterPulseEvent)) return;
    if (!isInside) fire(kPulseEvent, kLastPulseEvent);
}

int CZTimePulseSensor::WriteData(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_start);
    stream.WriteFloat(m_end);
    stream.WriteFloat(m_period);
    // Only the settings are stored, not the count or whether the time is inside the interval.
    return stream.WriteBool(m_isSingle);
}

int CZTimePulseSensor::ReadData(CZIStream& stream) {
    const int status = CZUniverseSensor::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadFloat(&m_start);
    stream.ReadFloat(&m_end);
    stream.ReadFloat(&m_period);
    // A stored period skips SetPeriod, so the same lower limit is applied here; the negated
    // comparison also catches NaN.
    if (!(m_period >= kSmallestPeriod)) m_period = kSmallestPeriod;
    return stream.ReadBool(&m_isSingle);
}

// ---- Parameters

void CZParamSensor::Watch(CZIOEntity* entity, int paramId, int element) {
    // GetTarget reads m_watched, so the old entity must be unlinked before the new one is set.
    if (CZIOEntity* old = GetTarget(0)) UnlinkFrom(old);
    m_watched.Set(entity, paramId, element);
    if (entity) LinkTo(entity);
}

void CZParamSensor::Reset() {
    Watch(nullptr, kZNoParam, 0);
    m_isFirstTest = true;
    CZUniverseSensor::Reset();
}

CZIOEntity* CZParamSensor::GetTarget(int index) const {
    // The cast relies on Watch, which accepts nothing but a CZIOEntity or null. The index is
    // ignored, as there is just one target.
    return static_cast<CZIOEntity*>(m_watched.GetEntity());
}

void CZParamSensor::OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) {
    // Removing a whole parameter concerns the sensor whichever element it watches. Removing one
    // element concerns it only if that very element is watched: a sensor on element 2 ignores the
    // removal of element 1.
    const bool isWatched = wholeParam ? reference.HasSameParam(m_watched) : reference.Equals(m_watched);
    if (isWatched) UnlinkFrom(GetTarget(0));
}

bool CZParamSensor::DependsOn(const CZEntity* entity, int paramId) const {
    return entity && entity == m_watched.GetEntity() && entity->MatchParamId(paramId, m_watched.GetParamId());
}

bool CZParamSensor::ReadParam(CZParamValue* value) const {
    // This is null if nothing is watched or the entity has been deleted. The result is then false
    // and value stays untouched, so the tests end without an event.
    CZEntity* entity = m_watched.GetEntity();
    if (entity) entity->GetParamAt(m_watched.GetParamId(), m_watched.GetElement(), value);
    return entity;
}

int CZParamSensor::WriteRefs(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteRefs(stream);
    return ZFailed(status) ? status : m_watched.Write(stream, GetFramework());
}

int CZParamSensor::ReadRefs(CZIStream& stream) {
    int status = CZUniverseSensor::ReadRefs(stream);
    CZEntityAddr watched;
    if (!ZFailed(status)) status = watched.Read(stream, GetFramework());
    CZEntity* entity = watched.GetEntity();
    // A reference to anything other than a CZIOEntity isn't an error: the status stays as it is
    // and nothing new is watched.
    if (auto* ioEntity = ZCastTo<CZIOEntity>(entity); ioEntity && !ZFailed(status))
        Watch(ioEntity, watched.GetParamId(), watched.GetElement());
    return status;
}

const CZParamRow* CZParamChangeSensor::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZParamChangeSensor::m_tolerance,
               [](CZParamChangeSensor& self, float tolerance) { self.m_tolerance = NotNegative(tolerance); }>(
            kZParamChangeTolerance),
    };
    return ZFindParam<kRows>(id);
}

void CZParamChangeSensor::SetUp(CZIOEntity* entity, int paramId, int element) {
    BeginSetUp();
    AddEvents(this, {"OnParamChange"});
    Watch(entity, paramId, element);
}

void CZParamChangeSensor::Test() {
    CZParamValue value;
    if (!ReadParam(&value)) return;
    // The comparison is with the value last reported, not the one last seen, so slow changes add
    // up. With a tolerance of 0.5 and a last value of 1, 1.3 fires nothing, but a later 1.6 does.
    if (!m_isFirstTest && !HasChanged(m_last, value, m_tolerance)) return;
    // Stored before the event, so a test started by an action already compares with the new value.
    // The first test gets here too, but only to record its value.
    m_last = std::move(value);
    if (!m_isFirstTest)
        FireEvent(0, true, 0);
    else
        m_isFirstTest = false;
}

int CZParamChangeSensor::WriteData(CZOStream& stream) {
    const int status = CZParamSensor::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteFloat(m_tolerance);
}

int CZParamChangeSensor::ReadData(CZIStream& stream) {
    const int status = CZParamSensor::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadFloat(&m_tolerance);
}

void CZParamRangeSensor::SetUp(CZIOEntity* entity, int paramId, int element) {
    BeginSetUp();
    AddEvents(this, {"OnParamInRange", "OnParamOutOfRange"});
    Watch(entity, paramId, element);
    // Both limits begin as the present value, which also gives them the type of the watched
    // parameter. The range holds just that value until a limit is set.
    ReadParam(&m_minimum);
    m_maximum = m_minimum;
}

int CZParamRangeSensor::GetParamType(int id) const {
    // The limits have whatever type their value has, so they are handled in these three overrides;
    // all other ids go to the base class.
    const bool isLimit = id == kZParamRangeMinimum || id == kZParamRangeMaximum;
    return isLimit ? m_minimum.GetType() : CZParamSensor::GetParamType(id);
}

int CZParamRangeSensor::GetParamValue(int id, CZParamValue* value) {
    if (id != kZParamRangeMinimum && id != kZParamRangeMaximum)
        return CZParamSensor::GetParamValue(id, value);
    *value = id == kZParamRangeMinimum ? m_minimum : m_maximum;
    return 0;
}

int CZParamRangeSensor::SetParamValue(int id, const CZParamValue& value) {
    if (id != kZParamRangeMinimum && id != kZParamRangeMaximum)
        return CZParamSensor::SetParamValue(id, value);
    (id == kZParamRangeMinimum ? m_minimum : m_maximum) = value;
    return 0;
}

void CZParamRangeSensor::Test() {
    CZParamValue value;
    if (!ReadParam(&value)) return;
    const bool isInside = value.IsBetween(m_minimum, m_maximum);
    // The first result is taken over as the remembered one, so ReportCrossing finds no difference
    // and stays silent.
    if (m_isFirstTest) m_isInside = isInside;
    m_isFirstTest = false;
    ReportCrossing(this, isInside, &m_isInside);
}

int CZParamRangeSensor::WriteData(CZOStream& stream) {
    int status = CZParamSensor::WriteData(stream);
    // ReadData reads the limits in the same order, minimum first; after a failure neither method
    // goes on to the next limit.
    if (!ZFailed(status)) status = m_minimum.Write(stream);
    return ZFailed(status) ? status : m_maximum.Write(stream);
}

int CZParamRangeSensor::ReadData(CZIStream& stream) {
    int status = CZParamSensor::ReadData(stream);
    if (!ZFailed(status)) status = m_minimum.Read(stream);
    return ZFailed(status) ? status : m_maximum.Read(stream);
}
