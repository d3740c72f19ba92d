// Sets parameters in the next pass, for whoever may not do it at once.
//
// The framework deletes the driver after that pass, unless it is kept: then it waits for further values.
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

    // One that is kept takes its turn among the others: it would keep the user from dragging anything.
    bool IsInteractive() const override { return !m_kept; }
    bool IsIdle() const override { return !m_kept; }
    int GetOutputCount() const override { return int(m_entries.size()); }
    CZSlot GetOutput(int slot) const override;
    // It lives on without an entity that has gone.
    bool DrivesParam(CZEntity* entity, int paramId) const override { return false; }
    int Update() override;

    // Begins anew, with entries that name nothing. Further on, an index without an entry is ignored.
    void SetEntryCount(int count);
    void SetEntry(int index, const CZEntityAddr& target, const CZParamValue& value);
    void SetValue(int index, const CZParamValue& value);
    // Whether the last entry is set first.
    void SetReversed(bool on) { m_reversed = on; }
    // Before the driver is added.
    void KeepAlive() { m_kept = true; }

private:
    struct Entry {
        CZEntityAddr target;
        CZParamValue value;  // without a type once it has been set
    };
    Entry* FindEntry(int index) const;

    std::vector<std::unique_ptr<Entry>> m_entries;
    bool m_reversed = false;
    bool m_kept = false;
};
