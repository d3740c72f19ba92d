// Plays the timed actions of a scene like a film, on a clock that can be moved freely.
//
// In timeline mode, input and sensors are off. Instead, the actions bound to times of the time sensor are put
// on the clock as points at which they start and stop. Each tick fires the points that the clock has passed.
// If the clock went back, all started actions are undone, and the scene is replayed from the start.
#pragma once

#include <memory>
#include <vector>

#include "entity/entity_addr.h"

class CZAction;
class CZActionTrigger;
class CZClock;
class CZEventDispatcher;
class IZProcessorRunner;

// One point of the timeline.
class CZActionItem {
public:
    CZActionItem(CZAction* action, float time, bool start);

    CZAction* GetAction() const;  // null if deleted
    float GetTime() const { return m_time; }
    bool IsStart() const { return m_start; }
    bool Equals(const CZActionItem& other) const;

private:
    CZEntityAddr m_action;
    float m_time;
    bool m_start;
};

class CZActionTimeline {
public:
    CZActionTimeline();
    ~CZActionTimeline();
    CZActionTimeline(const CZActionTimeline&) = delete;
    CZActionTimeline& operator=(const CZActionTimeline&) = delete;

    void Init(CZEventDispatcher* dispatcher, IZProcessorRunner* processors, CZClock* clock);
    void Tick();
    // Makes the next tick rebuild the points. If they have changed, the scene is replayed from the start.
    void RequestRebuild() { m_rebuildPending = true; }
    void ClearItems();

    int GetItemCount() const { return int(m_items.size()); }
    const CZActionItem& GetItem(int index) const { return *m_items[size_t(index)]; }

private:
    using ItemList = std::vector<std::unique_ptr<CZActionItem>>;

    void BuildItems();
    void AddTriggerItems(const CZActionTrigger* trigger, float time);
    void AddActionItems(CZAction* action, float time);
    void InsertItem(CZAction* action, float time, bool start);
    bool NeedsRebuild() const;
    bool Rebuild();
    void ApplyItem(const CZActionItem& item, bool* ranProcessors);
    void FireItemsBetween(float from, float to);
    static void RestoreItems(const ItemList& items, float from, float to);

    CZEventDispatcher* m_dispatcher = nullptr;
    IZProcessorRunner* m_processors = nullptr;
    CZClock* m_clock = nullptr;
    ItemList m_items;  // sorted by time
    ItemList m_previousItems;
    float m_lastTime;
    bool m_rebuildPending = false;
};
