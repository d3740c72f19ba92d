/*
 * Carries out the actions that open links or run scripts, show tooltips, set and run the clock,
 * download streams and delete entities. Start has the effect, using settings that came from
 * parameters, a SetUp call or a stream. Linked entities can vanish between setup and Start, so the
 * links are looked up and tested for null at the time of use. When a stream is loaded, ReadData
 * must run before ReadRefs, since the download action decides from its mode whether a reference
 * follows. Downloads outlive Start and report back through OnStatus and OnAttached.
 */
#include "behavior/page_actions.h"

#include <cstring>

#include "core/persist_context.h"
#include "core/time_stamp.h"
#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "scene/object.h"

// ---- Pages

const CZParamRow* CZHyperlinkAction::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZHyperlinkAction::m_text>(kZParamHyperlinkText),
        ZParam<&CZHyperlinkAction::m_newWindow>(kZParamHyperlinkNewWindow),
        ZParam<&CZHyperlinkAction::m_callsFunction>(kZParamHyperlinkFunction),
    };
    return ZFindParam<kRows>(id);
}

void CZHyperlinkAction::Reset() {
    m_text = {};
    CZTabledParams::Reset();
}

// No member is touched after the framework call, since the action may be gone by then; both flags
// are read before it.
void CZHyperlinkAction::Start(float late) {
    // The page can delete this action, so copy the text.
    const CZString text = m_text;
    if (!text.HasText()) return;
    // Matched as a prefix, so a call with arguments after the name is held back too. The test
    // applies to scripts, not to addresses.
    constexpr char kOwnNotice[] = "OnItemLoaded";  // sent by the viewer itself, not by scenes
    if (!m_callsFunction)
        GetFramework()->OpenURL(text.c_str(), m_newWindow, this);
    else if (strncmp(text.c_str(), kOwnNotice, strlen(kOwnNotice)) != 0)
        GetFramework()->RunScript(text.c_str());
}

int CZHyperlinkAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    m_text.Write(stream);
    return stream.WriteBools2(m_newWindow, m_callsFunction);
}

// Must read in the order that WriteData writes: base data, text, then the two flags together.
int CZHyperlinkAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    m_text.Read(stream);
    return stream.ReadBools2(&m_newWindow, &m_callsFunction);
}

// ---- Tooltips

const CZParamRow* CZTooltipTextAction::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZTooltipTextAction::m_text>(kZParamTooltipText),
        ZParam<&CZTooltipTextAction::m_textColor>(kZParamTooltipTextColor),
        ZParam<&CZTooltipTextAction::m_backColor>(kZParamTooltipBackColor),
    };
    return ZFindParam<kRows>(id);
}

void CZTooltipTextAction::SetUp(CZObject* object) {
    BeginSetUp();
    SetTarget(&m_object, object);
}

void CZTooltipTextAction::Reset() {
    m_text = {};
    SetTarget(&m_object, nullptr);
    CZTabledParams::Reset();
}

// Without text the object's present tooltip and colours are left as they are.
void CZTooltipTextAction::Start(float late) {
    auto* object = ZGetLinked<CZObject>(m_object);
    if (!object || !m_text.HasText()) return;
    object->SetTooltip(m_text.c_str());
    object->SetTooltipColors(m_textColor, m_backColor);
}

// Passes null instead of putting back a tooltip that the object had before Start.
void CZTooltipTextAction::Stop() {
    if (auto* object = ZGetLinked<CZObject>(m_object)) object->SetTooltip(nullptr);
}

int CZTooltipTextAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    m_text.Write(stream);
    m_textColor.Write(stream);
    return m_backColor.Write(stream);
}

int CZTooltipTextAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    m_text.Read(stream);
    m_textColor.Read(stream);
    return m_backColor.Read(stream);
}

int CZTooltipTextAction::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_object.GetEntity());
}

// A failed read keeps the former target. A successful one that yields no object clears it, as the
// local pointer starts out null.
int CZTooltipTextAction::ReadRefs(CZIStream& stream) {
    CZObject* object = nullptr;
    const int status = ZReadRef(*this, stream, kZClassObject, &object);
    if (!ZFailed(status)) SetTarget(&m_object, object);
    return status;
}

// ---- Time

const CZParamRow* CZGotoTimeAction::FindParam(int id) {
    // The setter is named here so that a time set as a parameter is rounded by SetTime, while
    // reads take the member directly.
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZGotoTimeAction::m_time, &CZGotoTimeAction::SetTime>(kZParamGotoTime),
    };
    return ZFindParam<kRows>(id);
}

void CZGotoTimeAction::SetUp(CZClock* clock) {
    BeginSetUp();
    SetTarget(&m_clock, clock);
}

void CZGotoTimeAction::SetTime(float seconds) {
    m_time = ZRoundToTenth(seconds);
}

void CZGotoTimeAction::Reset() {
    SetTarget(&m_clock, nullptr);
    m_time = 0;
    CZTabledParams::Reset();
}

// Moves the clock forward only: with m_time at 5, a clock at 3 jumps to 5 and a clock at 8 stays.
// The time is rounded again because ReadData stores it without going through SetTime.
void CZGotoTimeAction::Start(float late) {
    auto* clock = ZGetLinked<CZClock>(m_clock);
    if (clock && m_time > clock->GetTime()) clock->SetTime(ZRoundToTenth(m_time));
}

int CZGotoTimeAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteFloat(m_time);
}

int CZGotoTimeAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadFloat(&m_time);
}

// Reads nothing from the stream; the action is linked to the framework's own clock instead.
int CZGotoTimeAction::ReadRefs(CZIStream& stream) {
    SetTarget(&m_clock, GetFramework()->GetClock());
    return kZNothingToDo;
}

void CZControlTimeAction::Start(float late) {
    GetFramework()->StartClock();
}

void CZControlTimeAction::Stop() {
    GetFramework()->StopClock();
}

// ---- Downloads

const CZParamRow* CZDownloadZWSAction::FindParam(int id) {
    using Action = CZDownloadZWSAction;
    // Progress and state are results of the request, so scenes can read them but neither set nor
    // animate them.
    static constexpr auto getProgress = [](const Action& action) { return action.m_progress; };
    static constexpr auto getState = [](const Action& action) { return action.m_state; };
    static constexpr CZParamRow kRows[] = {
        ZParam<&Action::m_address>(kZParamDownloadURL),
        ZParam<&Action::m_mode, &Action::SetMode>(kZParamDownloadMode),
        ZParam<getProgress>(kZParamDownloadProgress).NotSettable().NotAnimatable(),
        ZParam<&Action::m_option>(kZParamDownloadFlag),
        ZParam<getState>(kZParamDownloadState).NotSettable().NotAnimatable(),
    };
    return ZFindParam<kRows>(id);
}

// Only a stream can set the mode that replaces an object, as only it names the object.
void CZDownloadZWSAction::SetMode(int mode) {
    const bool known = mode >= kZReaderModeReplace && mode <= kZReaderModeNone;
    // kZReaderModeAttach can be neither chosen nor left through this setter, and unknown values
    // are ignored without an error. ReadData writes m_mode directly, which is how a stream sets
    // that mode.
    if (known && mode != kZReaderModeAttach && m_mode != kZReaderModeAttach) m_mode = mode;
}

void CZDownloadZWSAction::Reset() {
    if (m_state == kZDownloadRunning) {
        // Tests the mode the request was started with, as m_mode may have been set since. An
        // attaching download is cancelled; another kind is merely detached from this action.
        // EndRequest clears m_requestMode, so it has to come afterwards.
        if (m_requestMode == kZReaderModeAttach)
            GetFramework()->CancelDownloadsOf(this);
        else
            GetFramework()->DetachRequester(this);
        EndRequest(kZDownloadIdle);
    }
    SetTarget(&m_parent, nullptr);
    m_address = {};
    CZTabledParams::Reset();
}

// Does nothing while a request is running, so there is at most one per action.
void CZDownloadZWSAction::Start(float late) {
    if (!m_address.HasText() || !IsValid() || m_state == kZDownloadRunning) return;
    m_requestMode = m_mode;
    m_progress = 0;
    // Set before the call, so that a status reported during DownloadStream isn't overwritten with
    // the running state afterwards.
    m_state = kZDownloadRunning;
    // The action may be deleted during the call. The address then yields null, and the members
    // must not be touched.
    const CZEntityAddr self(this);
    const int status = GetFramework()->DownloadStream(m_address.c_str(), m_mode, m_option, this);
    if (self.GetEntity() && ZFailed(status)) EndRequest(kZDownloadFailed);
}

void CZDownloadZWSAction::EndRequest(EZState state) {
    m_state = state;
    m_requestMode = kZReaderModeNone;
}

// Expects a final status, since anything but kZRequestDone ends the request as failed. Success
// returns to idle, so the state alone doesn't tell a finished download from one never started.
void CZDownloadZWSAction::OnStatus(int status) {
    EndRequest(status == kZRequestDone ? kZDownloadIdle : kZDownloadFailed);
}

// The attached root takes the place of the former parent, so in attach mode WriteRefs will write
// the new object.
void CZDownloadZWSAction::OnAttached(CZObject* root) {
    SetTarget(&m_parent, root);
}

// An interactive framework is told of no dependency, not even on the parent; UnlinkEntity drops
// the link in either case. The null test keeps an empty m_parent from matching a null entity.
bool CZDownloadZWSAction::DependsOn(const CZEntity* entity, int paramId) const {
    return !GetFramework()->IsInteractive() && entity && entity == m_parent.GetEntity() &&
           paramId == kZWholeEntity;
}

void CZDownloadZWSAction::UnlinkEntity(CZEntity* entity, int paramId) {
    if (entity == m_parent.GetEntity() && paramId == kZWholeEntity) SetTarget(&m_parent, nullptr);
}

int CZDownloadZWSAction::WriteData(CZOStream& stream) {
    const int status = CZTabledParams::WriteData(stream);
    if (ZFailed(status)) return status;
    m_address.Write(stream);
    // The bound of 6 must be the same in ReadData.
    stream.WriteBoundedValue(6, unsigned(m_mode));
    return stream.WriteBool(m_option);
}

int CZDownloadZWSAction::ReadData(CZIStream& stream) {
    const int status = CZTabledParams::ReadData(stream);
    if (ZFailed(status)) return status;
    m_address.Read(stream);
    stream.ReadBoundedValue(6, &m_mode);

    // Some versions numbered the modes differently.
    if (stream.IsVersionAfter(1, 5, 109) && stream.IsVersionBefore(1, 5, 120)) {
        // Applies to versions 1.5.110 to 1.5.119. The else keeps a mode that was just translated
        // from being translated again. This has to happen before ReadRefs, which looks for a
        // parent only in attach mode: a stored 3 makes it read one.
        if (m_mode == 1)
            m_mode = kZReaderModeMergeAndConnect;
        else if (m_mode == 3)
            m_mode = kZReaderModeAttach;
    }
    // Older streams lack this flag, so m_option keeps the value it had.
    if (stream.IsVersionAtLeast(3, 0, 11)) stream.ReadBool(&m_option);
    return stream.GetStatus();
}

// ReadRefs tests the same mode, so a reference is read exactly when one was written.
int CZDownloadZWSAction::WriteRefs(CZOStream& stream) {
    return m_mode == kZReaderModeAttach ? m_parent.Write(stream, GetFramework()) : int(kZNothingToDo);
}

int CZDownloadZWSAction::ReadRefs(CZIStream& stream) {
    if (m_mode != kZReaderModeAttach) return kZNothingToDo;
    CZEntityAddr parent;
    const int status = parent.Read(stream, GetFramework());
    // The reference is read without a class filter, so the kind is checked before the cast. If it
    // doesn't fit, m_parent stays as it was.
    if (parent.GetEntity() && parent.GetEntity()->IsKindOf(kZClassIOEntity))
        SetTarget(&m_parent, ZGetLinked<CZIOEntity>(parent));
    return status;
}

// ---- Deletion

void CZDeleteAction::SetUp(CZIOEntity* target) {
    BeginSetUp();
    SetTarget(&m_target, target);
}

void CZDeleteAction::Reset() {
    SetTarget(&m_target, nullptr);
    CZOneShotAction::Reset();
}

// The deletion is put off rather than done here, because this action depends on its target and is
// still running.
void CZDeleteAction::Start(float late) {
    if (m_target.GetEntity()) GetFramework()->DeleteEntityLater(m_target.GetEntity());
}

// Unlike the download action, this one depends on its target whether or not the framework is
// interactive, as it has no use without it.
bool CZDeleteAction::DependsOn(const CZEntity* entity, int paramId) const {
    return entity && entity == m_target.GetEntity() && paramId == kZWholeEntity;
}

int CZDeleteAction::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_target.GetEntity());
}

// The target is replaced only if the read succeeds; the class id passed along restricts it to an
// IO entity.
int CZDeleteAction::ReadRefs(CZIStream& stream) {
    CZIOEntity* target = nullptr;
    const int status = ZReadRef(*this, stream, kZClassIOEntity, &target);
    if (!ZFailed(status)) SetTarget(&m_target, target);
    return status;
}
