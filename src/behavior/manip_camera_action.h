// Lets the user move the active camera with the mouse: sideways, forward and back, or around its focus point.
//
// A mouse sensor starts the action when a button goes down, and stops it when the button comes up. The camera
// stays where the drag has left it.
#pragma once

#include "behavior/drag_action.h"
#include "entity/entity_addr.h"
#include "entity/param_table.h"
#include "interaction/camera_controllers.h"

constexpr int kZParamManipOrbitMode = 50005000;  // an EZTrackballMode
constexpr int kZParamManipPanMode = 50005001;    // an EZPanMode
constexpr int kZParamManipCameraController = 50005002;
constexpr int kZParamManipCameraScheduled = 50005003;
constexpr int kZParamManipCameraWeight = 50005004;

enum EZCameraDrag : int {
    kZDragNothing = 0,
    kZDragPan = 1,
    kZDragZoom = 2,
    kZDragOrbit = 4,
};

class CZManipCameraAction
    : public CZTabledParams<CZManipCameraAction, CZStoppableAction<kZClassManipCameraAction,
                                                                   kZTagManipCameraAction, CZDragAction>> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void Start(float late) override;
    void Stop() override;
    bool AcceptsCondition(int condition) const override { return condition == kZConditionRisingEdge; }

    // Initialises a new action.
    void SetUp(int kind, bool rotatesInPlace = false);

private:
    template <class T>
    T* CreateController(int classId) const;
    CZPoseMixer* GetMixer(CZCamera* camera, const CZProcessor* controller) const;

    int m_kind = kZDragNothing;
    int m_panMode = kZPanFree;
    int m_orbitMode = kZTrackballLocalXOrWorldY;
    bool m_rotatesInPlace = false;
    CZEntityAddr m_controllerInUse;
    CZEntityAddr m_camera;
};
