// Objects that follow the pointer.
//
// A 3D cursor lies under the mouse on the near plane of the view. Attached kinematic states follow the mouse
// too, each at its own depth, and constraints can tie objects to them. The updater is the processor that
// moves them all; it takes the depth of each attached state from a source state.
//
//     cursor->AttachState(attached);
//     updater->Attach(cursor, camera, {source});
//     framework->AddProcessor(updater, true);
#pragma once

#include <memory>
#include <vector>

#include "entity/param_table.h"
#include "entity/processor.h"
#include "scene/camera_follower.h"
#include "scene/null_object.h"

class CZFullKS;

constexpr int kZParamCursorDepthFactor = 30300000;  // one element for each attached state
constexpr int kZParamCursorPosition = 30300001;     // in the viewport, from 0 to 1, y up

class CZ3DCursor : public CZTabledClass<CZ3DCursor, CZNullObject, kZClass3DCursor, kZTag3DCursor> {
public:
    static const CZParamRow* FindParam(int id);

    void Reset() override;
    bool IsCopyable() const override { return false; }
    void CopyFrom(CZEntity* source) override {}
    bool HasName() const override { return false; }

    int GetParamElementCount(int id) const override;
    float GetParamFloatAt(int id, int element, int qualifier) override;
    void SetParamFloatAt(int id, int element, int qualifier, float value) override;
    void SelectParam(int id, int element = 0) override;
    void UnselectParam(int id, int element = 0) override;
    bool IsParamSelected(int id, int element = 0) const override;
    bool HasSelectedParams() const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool Is3DCursor() const override { return true; }
    bool CanMove() const override { return false; }
    bool CanRotate() const override { return false; }
    bool CanScale() const override { return false; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override {}

    // The cursor takes ownership of the state. The factor sets its depth: 0 is the near plane, 1 the depth of
    // its source.
    void AttachState(CZFullKS* state, float factor = 1);
    // Deletes the state too, unless something else uses it.
    void DetachObject(int index);
    int GetAttachedCount() const { return int(m_attached.size()); }
    CZFullKS* GetAttachedState(int index) const;  // null if out of range or deleted
    float GetFactor(int index) const;
    void SetFactor(int index, float factor);

private:
    struct Attached {
        CZEntityAddr state;
        float factor = 1;
        bool selected = false;
    };
    Attached* FindAttached(int index) const;
    void ReleaseState(int index);
    CZVector2 GetMousePosition() const;

    std::vector<std::unique_ptr<Attached>> m_attached;
};

class CZ3DCursorUpdater : public CZClassOf<CZProcessor, kZClass3DCursorUpdater, kZTag3DCursorUpdater>,
                          public IZCameraFollower {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override;
    int GetOutputCount() const override;
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetSlotPriority(int slot) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    int Update() override;

    // The sources correspond to the cursor's attached states, in their order.
    void Attach(CZ3DCursor* cursor, CZCamera* camera, const std::vector<CZFullKS*>& sources);

    // IZCameraFollower. The cursor doesn't move while the user looks through another camera.
    CZCamera* GetFollowedCamera() const override;
    void FollowCamera(CZCamera* camera) override;

private:
    CZFullKS* GetCameraState() const;
    CZFullKS* GetSource(int index) const;
    // The number of attached states that have a source.
    int GetFollowerCount() const;
    void Link();
    void Unlink();
    void TellSlotsChanged();

    CZ3DCursor* m_cursor = nullptr;
    CZEntityAddr m_camera;  // a program may delete its own camera directly
    CZEntityAddr m_cameraState;
    std::vector<std::unique_ptr<CZEntityAddr>> m_sources;
};
