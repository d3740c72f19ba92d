// The base of everything that computes outputs from inputs once per update: animation drivers, mixers,
// constraints, simulations, deformers, camera controllers, the clock.
//
// The framework activates processors and orders them by their slots; while one is active, Update runs
// whenever it is needed. A slot names an entity and one of its parameters, or kZWholeEntity for all of them.
#pragma once

#include "entity/io_entity.h"
#include "entity/param_table.h"

class CZCameraOptions;
class CZFullKS;
class CZPDGNode;
class CZPoseMixer;
class IZGraphPort3D;

constexpr int kZParamProcessorActive = 40000001;
constexpr int kZParamProcessorShowGizmo = 40000003;
constexpr int kZParamMixableWeight = 40001000;

constexpr int kZNormalPriority = 2000;
// For inputs that need all of their writers to run first.
constexpr int kZAfterAllWriters = 1000000;

// The settings of a constraint that an edit of a pose changes: the values that place the object, such as the
// angle of a joint, or the offsets at which it is kept.
enum EZRecapture : int { kZRecaptureValues = 1, kZRecaptureOffsets = 2 };

// An input or output; without an entity when it is empty.
struct CZSlot {
    CZIOEntity* entity = nullptr;
    int paramId = kZNoParam;

    bool Matches(const CZSlot& other) const {
        return entity && entity == other.entity && entity->MatchParamId(paramId, other.paramId);
    }
};

class CZProcessor : public CZTabledParams<CZProcessor, CZKindOf<CZIOEntity, kZClassProcessor>> {
public:
    EZFamily GetFamily() const override { return kZFamilyProcessor; }

    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // Kinds of processors.
    virtual bool IsInteractive() const { return false; }  // follows the user: controllers, manipulators
    virtual bool IsPoseContributor() const { return false; }
    virtual bool IsGroupConstraint() const { return false; }
    virtual bool IsIdle() const { return false; }  // runs in a single update, and is deleted afterwards
    virtual bool IsPoseOwner() const { return false; }
    virtual bool IsConstraint() const { return false; }
    virtual void ResetState() {}
    virtual void RequestRefresh() {}
    virtual bool IsDeformer() const { return false; }
    virtual bool NeedsUpdate() { return true; }
    virtual bool IsParamShown(int id) const { return true; }
    virtual bool CanProcess() { return true; }
    // A parameter of a linked entity, or one element of it, was removed.
    virtual void OnLinkedParamRemoved(const CZEntityAddr& reference, bool wholeParam) {}
    virtual void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {}
    virtual bool ShowsGizmo() const { return m_showsGizmo; }

    // The slots.
    virtual int GetInputCount() const { return 0; }
    virtual int GetOutputCount() const { return 0; }
    virtual CZSlot GetInput(int slot) const { return {}; }
    virtual CZSlot GetOutput(int slot) const { return {}; }
    virtual int GetPriority() const { return kZNormalPriority; }
    // The writers of an input up to this priority run first.
    virtual int GetSlotPriority(int slot) const { return kZAfterAllWriters; }
    virtual int GetPriorityFor(int slot) const { return GetPriority(); }
    // Whether the processor is deleted together with a parameter that it writes or reads. Otherwise it is
    // asked to drop the link.
    virtual bool DrivesParam(CZEntity* entity, int paramId) const { return paramId == kZWholeEntity; }
    virtual bool DependsOnParam(CZEntity* entity, int paramId) const { return paramId == kZWholeEntity; }
    virtual void UnlinkOutput(CZEntity* entity, int paramId) {}
    virtual void UnlinkInput(CZEntity* entity, int paramId) {}
    virtual bool AcceptsEntity(int slot) const { return true; }

    virtual bool IsSimulation() const { return false; }
    virtual float GetMaxTimeStep() const { return 3.4028235e38f; }
    // Whether the result changes with time alone. The clock may stop while no active processor says so.
    virtual bool IsTimeDependent() const { return IsSimulation(); }
    virtual void OnActivated() {}
    // kZDone when outputs changed, kZNothingToDo when not.
    virtual int Update() = 0;
    // Once a frame, after the updates of all processors.
    virtual void OnAllUpdated() {}
    virtual void OnDeactivated() {}

    // Editing. RecaptureOffsets adopts the current relation as the processor's own; GetEditParamFor returns
    // the parameter that an edit of a pose changes, -1 for none. The flags are of EZRecapture.
    virtual bool RecaptureOffsets(int flags, int paramId) { return false; }
    virtual int GetEditParamFor(int flags, int paramId) const { return -1; }

    // Animation of a pose: the frame that it is relative to; null for the world's.
    virtual void SetReferenceKS(CZFullKS* state) {}

    // The first slot that concerns the parameter of the entity; -1 when there is none.
    int FindInputIndex(const CZEntity* entity, int paramId) const;
    int FindOutputIndex(const CZEntity* entity, int paramId) const;

    // Kept by the framework and its scheduler.
    CZPDGNode* GetGraphNode() const { return m_graphNode; }
    void SetGraphNode(CZPDGNode* node) { m_graphNode = node; }
    bool IsActive() const { return m_active; }
    void SetActive(bool on) { m_active = on; }
    bool IsUpdateRequested() const { return m_updateRequested; }  // cleared by the next update
    void SetUpdateRequested(bool on) { m_updateRequested = on; }
    bool IsAlwaysUpdated() const { return m_alwaysUpdate; }  // until it is deactivated
    void SetAlwaysUpdate(bool on) { m_alwaysUpdate = on; }

    // A controller is an interactive processor that suspends others which write the same outputs.
    bool IsController() const { return m_controller; }
    void SetController(bool on) { m_controller = on; }
    // Doesn't run while the framework isn't interactive.
    bool IsInteractiveOnly() const { return m_interactiveOnly; }
    void SetInteractiveOnly(bool on) { m_interactiveOnly = on; }

protected:
    // Add the processor to the lists of all entities in its slots, and remove it from them. The slots must be
    // the same both times.
    void LinkSlots();
    void UnlinkSlots();

private:
    CZPDGNode* m_graphNode = nullptr;
    bool m_active = false;
    bool m_controller = false;
    bool m_interactiveOnly = false;
    bool m_showsGizmo = false;
    bool m_updateRequested = false;
    bool m_alwaysUpdate = false;
};

// A processor that feeds a pose mixer, which blends its result with others.
class CZMixableProcessor
    : public CZTabledParams<CZMixableProcessor, CZKindOf<CZProcessor, kZClassMixableProcessor>> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // Moves the processor from one mixer to another; false when it doesn't write to the old one.
    virtual bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) { return false; }

    float GetWeight() const { return m_weight; }
    void SetWeight(float weight) { m_weight = weight; }
    // Whether an interactive processor runs in the order of the graph.
    bool IsScheduled() const { return m_scheduled; }
    void SetScheduled(bool on) { m_scheduled = on; }

private:
    float m_weight = 1;
    bool m_scheduled = true;
};
