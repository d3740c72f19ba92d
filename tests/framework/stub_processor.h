// A processor for tests, which set its slots. It logs its updates and notifications.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "core/status.h"
#include "entity/processor.h"

// Plays the part of a processor whose answers a test sets through public fields, while Read and
// Write link it to entities as input user or driver. Update first appends the name to a log string
// and then calls onUpdate, so a test sees the order of updates and can act in the middle of one.
// The string belongs to the test and must outlive the processor; a null pointer turns logging off.
class StubProcessor : public CZMixableProcessor {
public:
    StubProcessor(std::string name, std::string* log) : m_name(std::move(name)), m_log(log) {}
    ~StubProcessor() override { UnlinkSlots(); }

    int GetTypeId() const override { return typeId; }
    // The flag only adds a class to those the base class reports.
    bool IsKindOf(int classId) const override {
        return (animDriver && classId == kZClassAnimDriver) || CZMixableProcessor::IsKindOf(classId);
    }
    bool IsInteractive() const override { return interactive; }
    bool IsIdle() const override { return idle; }
    bool IsDeformer() const override { return deformer; }
    bool IsPoseOwner() const override { return poseOwner; }
    bool IsPoseContributor() const override { return groupConstraint; }
    bool IsGroupConstraint() const override { return groupConstraint; }
    // A positive step makes it a simulation, which then also counts as time dependent, whatever
    // that flag says.
    bool IsSimulation() const override { return timeStep > 0; }
    float GetMaxTimeStep() const override { return timeStep; }
    bool IsTimeDependent() const override { return timeDependent || IsSimulation(); }
    bool NeedsUpdate() override { return needsUpdate; }

    int GetInputCount() const override { return int(m_inputs.size()); }
    int GetOutputCount() const override { return int(m_outputs.size()); }
    // The copy is cut down to the base CZSlot; the priority is returned separately.
    CZSlot GetInput(int slot) const override { return m_inputs[size_t(slot)]; }
    CZSlot GetOutput(int slot) const override { return m_outputs[size_t(slot)]; }
    int GetSlotPriority(int slot) const override { return m_inputs[size_t(slot)].priority; }
    int GetPriorityFor(int slot) const override { return m_outputs[size_t(slot)].priority; }

    void OnActivated() override { Log("+"); }
    void OnDeactivated() override { Log("-"); }
    void ResetState() override { Log("!"); }
    bool RecaptureOffsets(int, int) override { return Log("?"), true; }
    // Logging before the callback puts updates that the callback starts behind this one in the
    // log.
    int Update() override {
        Log("");
        onUpdate();
        return kZDone;
    }
    void Reset() override {
        UnlinkSlots();
        CZMixableProcessor::Reset();
    }

    void Read(CZIOEntity* entity, int paramId = 1, int priority = 1000000) {
        m_inputs.push_back({{entity, paramId}, priority});
        entity->AddInputUser(this);
    }
    void Write(CZIOEntity* entity, int paramId = 1, int priority = 2000) {
        m_outputs.push_back({{entity, paramId}, priority});
        entity->AddDriver(this);
    }

    int typeId = kZClassCustomRelation;
    bool animDriver = false;
    bool interactive = false;
    bool idle = false;
    bool deformer = false;
    bool poseOwner = false;
    bool groupConstraint = false;
    bool timeDependent = false;
    bool needsUpdate = true;
    float timeStep = 0;
    std::function<void()> onUpdate = [] {};

private:
    struct Slot : CZSlot {
        int priority;
    };

    // The mark precedes the name, so activating "p" adds "+p " and updating it "p ".
    void Log(const char* mark) {
        if (m_log) *m_log += mark + m_name + " ";
    }
    void UnlinkSlots() {
        // std::exchange empties the list before the loop, so the destructor unlinks nothing twice
        // after Reset.
        for (const Slot& input : std::exchange(m_inputs, {})) input.entity->RemoveInputUser(this);
        for (const Slot& output : std::exchange(m_outputs, {})) output.entity->RemoveDriver(this);
    }

    std::string m_name;
    std::string* m_log;
    std::vector<Slot> m_inputs;
    std::vector<Slot> m_outputs;
};
