// Processors that move the camera while the user drags the mouse: forward and back, sideways, or in a circle.
//
// A controller lives for one drag. Each update computes the camera's pose from its pose at the start of the
// drag, and hands it to the camera's pose mixer. So errors don't add up, and the influence of other
// processors isn't counted twice.
//
//     auto* pan = static_cast<CZPanCamera*>(framework->CreateProcessor(kZClassPanCamera));
//     pan->Setup(false, false);
//     pan->SetTargets(camera, framework->GetPoseMixer(camera->GetKS(), pan->GetPriority(), true), port);
//     framework->AddProcessor(pan, true);
//     pan->BeginPan();
//     ...
//     pan->EndPan();
//     framework->DeleteProcessor(pan);
#pragma once

#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/plane_and_lines.h"
#include "core/rect.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "entity/processor.h"
#include "interaction/trackball.h"

class CZCamera;
class CZMouseState;

class CZCameraController : public CZMixableProcessor {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    bool IsPersistent() const override { return false; }
    bool IsInteractive() const override { return true; }
    int GetOutputCount() const override { return 1; }
    int GetPriority() const override;

    // controller: suspends other processors that move the camera. scheduled: runs in the order of the
    // processor graph.
    void Setup(bool controller, bool scheduled);

protected:
    void SetCameraAndMixer(CZCamera* camera, CZPoseMixer* mixer);
    CZCamera* GetCamera() const;  // null if deleted
    const CZMouseState* GetMouse() const;

    CZPoseMixer* m_mixer = nullptr;
    bool m_dragging = false;

private:
    CZEntityAddr m_camera;
};

// A controller that interprets the whole drag in the view as it was at the start.
class CZViewDragController : public CZCameraController {
public:
    void SetTargets(CZCamera* camera, CZPoseMixer* mixer, IZGraphPort3D* port);

protected:
    // Stores the view at the start of the drag; false when there is none.
    bool TakeView();
    // The point under the mouse on the near plane.
    bool GetMousePoint(CZVector3* point) const;

    CZVector3 m_startPosition;

private:
    IZGraphPort3D* m_port = nullptr;  // used only until the drag begins
    CZRect m_viewport;
    CZMatrix4 m_inverseViewProjection;
};

// Dragging up zooms out, dragging down zooms in. The point at the focus distance stays in place.
class CZZoomCamera : public CZClassOf<CZCameraController, kZClassZoomCamera, kZTagUnwritten> {
public:
    void Reset() override;
    int GetOutputCount() const override { return 2; }
    CZSlot GetOutput(int slot) const override;
    int Update() override;

    void Setup(bool controller, bool scheduled, float speed);
    void SetTargets(CZCamera* camera, CZPoseMixer* mixer);
    void BeginZoom();
    void EndZoom();

private:
    float m_speed = 1;
    float m_startViewHeight = 0;
    CZVector3 m_startPosition;
    CZVector3 m_startFocusPoint;
    float m_startFocus = 0;
    float m_startFar = 0;
    float m_farther = 0;  // how much farther away the mouse wants the camera
    int m_startY = 0;
};

enum EZPanMode : int {
    kZPanFree = 1,
    kZPanNone = 2,
    kZPanAlongX = 3,  // the camera's own axes
    kZPanAlongY = 4,
    kZPanAlongZ = 5,
};

// Keeps the grabbed point under the mouse.
class CZPanCamera : public CZClassOf<CZViewDragController, kZClassPanCamera, kZTagUnwritten> {
public:
    CZSlot GetOutput(int slot) const override;
    int Update() override;

    void SetMode(int mode) { m_mode = mode; }
    void BeginPan();
    void EndPan() { m_dragging = false; }

private:
    bool MouseToDragPlane(CZVector3* point) const;

    int m_mode = kZPanFree;
    CZVector3 m_startDirection;
    bool m_perspective = false;
    CZPlane m_dragPlane;  // through the focus point
    CZVector3 m_grabPoint;
};

// Turns the camera about its focus point, or on the spot, opposite to the ball that the mouse drags.
class CZOrbitCamera : public CZClassOf<CZViewDragController, kZClassOrbitCamera, kZTagUnwritten> {
public:
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    int Update() override;

    void SetMode(int mode) { m_mode = mode; }  // an EZTrackballMode
    void SetRotateInPlace(bool on) { m_inPlace = on; }
    void BeginOrbit();
    void EndOrbit();

private:
    int m_mode = kZTrackballFree;
    bool m_inPlace = false;
    CZTrackball m_trackball;
    CZOrientation m_startOrientation;
    int m_startX = 0;
    int m_startY = 0;
};
