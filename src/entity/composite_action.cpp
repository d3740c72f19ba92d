/*
 * Runs a list of owned triggers, each leading to one sub-action, and picks which of them to fire
 * by the run mode. Every link has two sides: a trigger here and an entry in the sub-action that
 * names this composite, so adding, removing and reading must handle both. Additions that would
 * close a cycle are refused by searching the sub-action for this object. Recursive searches, sums
 * and runs each open a scope on shared counters, which stops them on structures that are too deep
 * or too large. Firing can delete triggers or even this object, which shapes the order of steps in
 * Run.
 */
#include "entity/composite_action.h"

#include <algorithm>

#include "core/persist_context.h"
#include "core/random.h"
#include "entity/action_trigger.h"

namespace {

constexpr int kMaxDepth = 64;
constexpr int kMaxComposites = 10000;  // followed from one outermost call

// All scopes share these counters, so recursion through different composite actions, or from one
// of these functions into another, counts against the same limits.
int s_depth = 0;
int s_composites = 0;

}  // namespace

// The limits are tested before this scope is counted, so 64 nested scopes pass and the next one is
// too deep. A refused scope is counted as well, because the destructor always takes one off.
CZCompositeScope::CZCompositeScope() : m_tooDeep(s_depth >= kMaxDepth || s_composites >= kMaxComposites) {
    s_depth++;
    s_composites++;
}

CZCompositeScope::~CZCompositeScope() {
    // The total is cleared only when the outermost scope ends. It therefore also bounds wide
    // structures, where the same composite actions are reached again by many routes at little
    // depth.
    if (--s_depth == 0) s_composites = 0;
}

CZCompositeAction::CZCompositeAction() = default;

CZCompositeAction::~CZCompositeAction() {
    // Sub-actions aren't owned and may outlive this object, so their links back to it have to go.
    RemoveAllSubActions();
}

void CZCompositeAction::Reset() {
    RemoveAllSubActions();
    CZAction::Reset();
}

const CZParamRow* CZCompositeAction::FindParam(int id) {
    using T = CZCompositeAction;
    static constexpr CZParamRow kRows[] = {ZParam<&T::m_runMode, &T::SetRunMode>(kZParamCompositeRunMode)};
    return ZFindParam<kRows>(id);
}

void CZCompositeAction::SetRunMode(int runMode) {
    // The range test relies on the run modes being consecutive, from 1 to 4.
    if (runMode >= kZRunAll && runMode <= kZRunNextCyclic) m_runMode = runMode;
}

bool CZCompositeAction::AcceptsStopMode(int stopMode) const {
    return stopMode == kZStopStop;
}

int CZCompositeAction::DefaultStopMode() const {
    return kZStopStop;
}

// ---- Sub-actions

int CZCompositeAction::AddSubAction(CZAction* action, float delay) {
    // Both tests come before anything is changed. Contains looks at every depth, so an action that
    // already runs through a nested composite action is refused too.
    if (ClosesRing(action) || Contains(action)) return kZFailed;
    auto trigger = std::make_unique<CZActionTrigger>();
    trigger->SetFramework(GetFramework());
    trigger->Attach(action, this);
    trigger->SetDelay(delay);
    m_subTriggers.push_back(std::move(trigger));
    action->AddComposite(this);
    return kZDone;
}

bool CZCompositeAction::ClosesRing(const CZAction* action) const {
    // This case needs its own test, as Contains looks only at what lies below an action.
    if (action == this) return true;
    return action->IsComposite() && static_cast<const CZCompositeAction*>(action)->Contains(this);
}

void CZCompositeAction::RemoveSubTrigger(int index) {
    if (index < 0 || index >= GetSubTriggerCount()) return;
    // The trigger leaves the list before the sub-action is told, so code reached from there finds
    // the list already without it. The local pointer keeps it alive until Reset is done.
    const std::unique_ptr<CZActionTrigger> removed = std::move(m_subTriggers[size_t(index)]);
    m_subTriggers.erase(m_subTriggers.begin() + index);
    if (CZAction* action = removed->GetAction()) action->RemoveComposite(this);
    removed->Reset();
}

void CZCompositeAction::RemoveAllSubActions() {
    while (!m_subTriggers.empty()) RemoveSubTrigger(0);
}

CZActionTrigger* CZCompositeAction::GetSubTrigger(int index) const {
    return index >= 0 && index < GetSubTriggerCount() ? m_subTriggers[size_t(index)].get() : nullptr;
}

CZAction* CZCompositeAction::GetSubAction(int index) const {
    const CZActionTrigger* trigger = GetSubTrigger(index);
    return trigger ? trigger->GetAction() : nullptr;
}

int CZCompositeAction::FindSubTrigger(const CZAction* action) const {
    for (int i = 0; i < GetSubTriggerCount(); i++)
        if (m_subTriggers[size_t(i)]->GetAction() == action) return i;
    return -1;
}

int CZCompositeAction::FindTrigger(const CZActionTrigger* trigger) const {
    for (int i = 0; i < GetSubTriggerCount(); i++)
        if (m_subTriggers[size_t(i)].get() == trigger) return i;
    return -1;
}

void CZCompositeAction::RemoveTrigger(CZActionTrigger* trigger) {
    // For a trigger that isn't in the list, FindTrigger returns -1, which RemoveSubTrigger
    // ignores.
    RemoveSubTrigger(FindTrigger(trigger));
}

bool CZCompositeAction::Contains(const CZAction* action) const {
    const CZCompositeScope scope;
    // At the limit, the answer is false, so a result of false means that nothing was found within
    // the limits.
    if (scope.IsTooDeep()) return false;
    for (const auto& trigger : m_subTriggers) {
        const CZAction* sub = trigger->GetAction();
        if (sub == action) return true;
        if (sub && sub->IsComposite() && static_cast<const CZCompositeAction*>(sub)->Contains(action))
            return true;
    }
    return false;
}

int CZCompositeAction::CountSubActions() const {
    const CZCompositeScope scope;
    if (scope.IsTooDeep()) return 0;
    // A nested composite action counts itself and its content: two sub-actions, one of which has
    // three of its own, give 2 + 3 = 5.
    int count = GetSubTriggerCount();
    for (const auto& trigger : m_subTriggers) {
        const CZAction* sub = trigger->GetAction();
        if (sub && sub->IsComposite()) count += static_cast<const CZCompositeAction*>(sub)->CountSubActions();
    }
    return count;
}

// ---- Running

float CZCompositeAction::GetDuration() const {
    const CZCompositeScope scope;
    float duration = 0;
    if (scope.IsTooDeep()) return duration;
    // The sub-actions overlap in time, so the latest end counts, not the sum: a delay of 1 with a
    // duration of 2, beside a delay of 0 with a duration of 2.5, gives 3. The run mode has no
    // influence.
    for (const auto& trigger : m_subTriggers)
        if (const CZAction* action = trigger->GetAction())
            duration = std::max(duration, trigger->GetDelay() + action->GetDuration());
    return duration;
}

bool CZCompositeAction::IsRunning() const {
    const CZCompositeScope scope;
    if (scope.IsTooDeep()) return false;
    for (const auto& trigger : m_subTriggers)
        if (trigger->GetAction() && trigger->GetAction()->IsRunning()) return true;
    return false;
}

// Starting and stopping work alike: even a stop advances to the next sub-action.
void CZCompositeAction::Run(bool activate, float late) {
    const CZCompositeScope scope;
    const int count = GetSubTriggerCount();
    if (scope.IsTooDeep() || count == 0) return;

    switch (m_runMode) {
        case kZRunAll: {
            // Sub-actions can call the page, which can delete any of them.
            const CZEntityAddr self(this);
            for (int i = 0; i < GetSubTriggerCount();) {
                // The pointer is kept only for comparison, since firing may destroy the trigger.
                const CZActionTrigger* trigger = m_subTriggers[size_t(i)].get();
                FireSubTrigger(i, activate, late);
                // Once this object is gone, no member may be touched, not even to test the loop
                // condition.
                if (!self.GetEntity()) return;
                // If the fired trigger was removed, its successor has moved to index i and still
                // has to run. When trigger 1 of 0 to 2 removes itself, the former 2 is now at 1,
                // so i stays.
                if (GetSubTrigger(i) == trigger) i++;
            }
            break;
        }
        case kZRunRandom:
            // The random fraction is scaled to the last index and rounded: with three sub-actions,
            // 0.5 gives int(1.0 + 0.5) = 1, and 1.0 gives 2. The index is stored before firing, as
            // this object may not exist afterwards.
            m_currentIndex = int(float(ZRand()) / kZRandMax * float(count - 1) + 0.5f);
            FireSubTrigger(m_currentIndex, activate, late);
            break;
        case kZRunNextStopAtLast:
            // After the last sub-action nothing more is fired. Setting the index again matters
            // when the list has shrunk below it.
            if (m_currentIndex >= count - 1) {
                m_currentIndex = count - 1;
                break;
            }
            // The initial -1 leads to 0, and the maximum also covers lower values, which a stream
            // could contain.
            m_currentIndex = std::max(m_currentIndex + 1, 0);
            FireSubTrigger(m_currentIndex, activate, late);
            break;
        case kZRunNextCyclic:
            // With three sub-actions the index goes from -1 to 0, 1, 2 and back to 0. An index
            // beyond a shortened list also starts again at 0.
            m_currentIndex = m_currentIndex < 0 || m_currentIndex >= count - 1 ? 0 : m_currentIndex + 1;
            FireSubTrigger(m_currentIndex, activate, late);
            break;
        // ReadData stores the mode without SetRunMode, so a value outside the enumeration can
        // arrive here, and then nothing runs.
        default:
            break;
    }
}

void CZCompositeAction::FireSubTrigger(int index, bool activate, float late) {
    m_subTriggers[size_t(index)]->FireDelayed(activate, late, GetFramework());
}

// ---- Record

int CZCompositeAction::WriteData(CZOStream& stream) {
    const int status = CZAction::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBoundedValue(6, unsigned(m_runMode));
    return stream.WriteInt(m_currentIndex);
}

int CZCompositeAction::ReadData(CZIStream& stream) {
    const int status = CZAction::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBoundedValue(6, &m_runMode);
    return stream.ReadInt(&m_currentIndex);
}

int CZCompositeAction::WriteRefs(CZOStream& stream) {
    int status = stream.WriteInt(GetSubTriggerCount());
    for (size_t i = 0; i < m_subTriggers.size() && !ZFailed(status); i++)
        status = m_subTriggers[i]->WriteRecord(stream, GetFramework());
    return status;
}

int CZCompositeAction::ReadRefs(CZIStream& stream) {
    int count = 0;
    int status = stream.ReadCount(CZActionTrigger::kRecordSize, &count);
    for (int i = 0; i < count && !ZFailed(status); i++) {
        auto trigger = std::make_unique<CZActionTrigger>();
        status = trigger->ReadRecord(stream, this, GetFramework());
        if (ZFailed(status)) break;

        // Composite actions are read one after the other, so a cycle is detected at its last one.
        CZAction* action = trigger->GetAction();
        // The record has been read completely, so skipping it leaves the stream at the next one.
        // The trigger is destroyed with its local pointer, and the sub-action gets no link to this
        // object.
        if (ClosesRing(action)) continue;
        m_subTriggers.push_back(std::move(trigger));
        action->AddComposite(this);
    }
    return status;
}
