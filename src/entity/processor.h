// The base of everything that computes outputs from inputs once per update: animation drivers, mixers,
// constraints, simulations, deformers, camera controllers, the clock.
//
// The framework activates processors and puts them in order by the slots that they name; while one is
// active, Update runs whenever it is needed. A slot names an entity and one of its parameters, or
// kZWholeEntity for all of them.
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
// Of an input that all its writers come before.
constexpr int kZAfterAllWriters = 1000000;

// What takes an edit of a pose over: the values that place the object, such as the angle of a joint, or the
// offsets at which it is kept.
enum EZRecapture : int { kZRecaptureValues = 1, kZRecaptureOffsets = 2 };

// What a slot names; no entity when it is empty.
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

    // What kind of processor it is.
    virtual bool IsInteractive() const { return false; }  // follows the user: controllers, manipulators
    virtual bool IsPoseContributor() const { return false; }
    virtual bool IsGroupConstraint() const { return false; }
    virtual bool IsIdle() const { return false; }  // runs in one pass and is deleted after it
    virtual bool IsPoseOwner() const { return false; }
    virtual bool IsConstraint() const { return false; }
    virtual void ResetState() {}
    virtual void RequestRefresh() {}
    virtual bool IsDeformer() const { return false; }
    virtual bool NeedsUpdate() { return true; }
    virtual bool IsParamShown(int id) const { return true; }
    virtual bool CanProcess() { return true; }
    // A parameter (or one element of it) of a linked entity has gone.
    virtual void OnLinkedParamRemoved(const CZEntityAddr& reference, bool wholeParam) {}
    virtual void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {}
    virtual bool ShowsGizmo() const { return m_showsGizmo; }

    // The slots.
    virtual int GetInputCount() const { return 0; }
    virtual int GetOutputCount() const { return 0; }
    virtual CZSlot GetInput(int slot) const { return {}; }
    virtual CZSlot GetOutput(int slot) const { return {}; }
    virtual int GetPriority() const { return kZNormalPriority; }
    // The priority up to which the writers of an input must have run.
    virtual int GetSlotPriority(int slot) const { return kZAfterAllWriters; }
    virtual int GetPriorityFor(int slot) const { return GetPriority(); }
    // Whether the processor can't live without the parameter: true has it deleted when that goes, false
    // has it asked to drop the link.
    virtual bool DrivesParam(CZEntity* entity, int paramId) const { return paramId == kZWholeEntity; }
    virtual bool DependsOnParam(CZEntity* entity, int paramId) const { return paramId == kZWholeEntity; }
    virtual void UnlinkOutput(CZEntity* entity, int paramId) {}
    virtual void UnlinkInput(CZEntity* entity, int paramId) {}
    virtual bool AcceptsEntity(int slot) const { return true; }

    virtual bool IsSimulation() const { return false; }
    virtual float GetMaxTimeStep() const { return 3.4028235e38f; }
    // Whether time alone changes the result. The clock may rest while no active processor says so.
    virtual bool IsTimeDependent() const { return IsSimulation(); }
    virtual void OnActivated() {}
    // kZDone when outputs changed, kZNothingToDo when not.
    virtual int Update() = 0;
    // Once a frame, after the updates of all processors.
    virtual void OnAllUpdated() {}
    virtual void OnDeactivated() {}

    // Editing: take the current relation as the processor's own; the parameter through which an edit of a
    // pose goes, -1 for none. The flags are of EZRecapture.
    virtual bool RecaptureOffsets(int flags, int paramId) { return false; }
    virtual int GetEditParamFor(int flags, int paramId) const { return -1; }

    // Animation of a pose: the frame that it is relative to; null for the world's.
    virtual void SetReferenceKS(CZFullKS* state) {}

    // The first slot that touches the parameter of the entity; -1 when there is none.
    int FindInputIndex(const CZEntity* entity, int paramId) const;
    int FindOutputIndex(const CZEntity* entity, int paramId) const;

    // Kept by the framework and its scheduler.
    CZPDGNode* GetGraphNode() const { return m_graphNode; }
    void SetGraphNode(CZPDGNode* node) { m_graphNode = node; }
    bool IsActive() const { return m_active; }
    void SetActive(bool on) { m_active = on; }
    bool IsUpdateRequested() const { return m_updateRequested; }  // until the next pass has run it
    void SetUpdateRequested(bool on) { m_updateRequested = on; }
    bool IsAlwaysUpdated() const { return m_alwaysUpdate; }  // until it is deactivated
    void SetAlwaysUpdate(bool on) { m_alwaysUpdate = on; }

    // An interactive processor that takes over what it drives; set by controllers as they are set up.
    bool IsController() const { return m_controller; }
    void SetController(bool on) { m_controller = on; }
    // Rests while the framework isn't interactive.
    bool IsInteractiveOnly() const { return m_interactiveOnly; }
    void SetInteractiveOnly(bool on) { m_interactiveOnly = on; }

protected:
    // Joins the lists of all that the slots name, and leaves them. The slots have to answer the same both
    // times.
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

// A processor whose result a pose mixer blends with others.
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
    // Whether an interactive one takes part in the scheduler's graph.
    bool IsScheduled() const { return m_scheduled; }
    void SetScheduled(bool on) { m_scheduled = on; }

private:
    float m_weight = 1;
    bool m_scheduled = true;
};
