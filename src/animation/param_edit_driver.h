// Sets parameters in the next update, for code that can't do it immediately.
//
// The framework deletes the driver afterwards, unless it is kept alive to wait for further values.
//
//     auto* driver = static_cast<CZParamEditDriver*>(framework->CreateProcessor(kZClassParamEditDriver));
//     driver->SetEntryCount(1);
//     driver->SetEntry(0, CZEntityAddr(light, kZParamLightIntensity), value);
//     framework->AddProcessor(driver, true);
#pragma once

#include <memory>
#include <vector>

#include "core/param_value.h"
#include "entity/processor.h"

class CZParamEditDriver : public CZKindOf<CZProcessor, kZClassParamEditDriver> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    bool IsPersistent() const override { return false; }

    // A driver that is kept runs in the order of the graph. As an interactive one, it would block all
    // dragging.
    bool IsInteractive() const override { return !m_kept; }
    bool IsIdle() const override { return !m_kept; }
    int GetOutputCount() const override { return int(m_entries.size()); }
    CZSlot GetOutput(int slot) const override;
    // It survives the deletion of its targets.
    bool DrivesParam(CZEntity* entity, int paramId) const override { return false; }
    int Update() override;

    // Replaces all entries by empty ones. The other functions ignore indices out of range.
    void SetEntryCount(int count);
    void SetEntry(int index, const CZEntityAddr& target, const CZParamValue& value);
    void SetValue(int index, const CZParamValue& value);
    // Sets the entries in reverse order.
    void SetReversed(bool on) { m_reversed = on; }
    // Call before adding the driver.
    void KeepAlive() { m_kept = true; }

private:
    struct Entry {
        CZEntityAddr target;
        CZParamValue value;  // typeless once it has been applied
    };
    Entry* FindEntry(int index) const;

    std::vector<std::unique_ptr<Entry>> m_entries;
    bool m_reversed = false;
    bool m_kept = false;
};
