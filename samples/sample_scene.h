// What the sample scenes are built with.
//
// Everything is laid out with y up; the world's own up is z.
#pragma once

#include <functional>

#include "core/color.h"
#include "core/orientation.h"
#include "core/vectors.h"
#include "framework/framework.h"

class CZBehavior;
class CZCamera;
class CZCompositeObject;
class CZFullKS;
class CZGeometry;
class CZMaterial;
class CZPoseCns;
class CZShape;
class CZWorld;

// The colour of a picture at (u, v), v up.
using CZPainter = std::function<CZColor(float u, float v)>;
// Paints a square picture and stores it as a JPEG file.
void SaveTexture(const char* name, int size, const CZPainter& paint);
// A side of a crate: upright planks in a frame of boards.
CZColor PaintCrate(float u, float v);

constexpr CZVector3 kSunDirection{0.55f, 1.25f, 0.7f};  // towards the sun
// The shade of a ball on a floor at height 0: from 0 to 1, soft at its edge.
float GetShade(const CZVector3& floorPoint, const CZVector3& ball, float radius, float softness);

// The same as a picture to lay on the floor: dark in the middle and clear at its edge.
void SaveShade(const char* name);

class SampleScene {
public:
    // All lengths are given in the same unit; this many units of the scene make one.
    explicit SampleScene(CZFramework* framework, float scale = 1);

    // Edges sharper than 40 degrees stay edges.
    static void SetCreased(CZGeometry* mesh);
    static CZVector3 ToWorld(const CZVector3& v) { return {v.x, -v.z, v.y}; }

    template <class T>
    T* AddGeometry(int classId) {
        auto* geometry = static_cast<T*>(m_framework->CreateDataMap(classId));
        Place(geometry);
        return geometry;
    }
    CZGeometry* AddBall(float radius, int segments = 64);
    CZGeometry* AddBox(const CZVector3& size);
    CZGeometry* AddCylinder(float diameter, float height);
    CZMaterial* AddMaterial(const CZColor& color, float roughness, const char* textureFile = nullptr);

    CZFullKS* MakePlace(const CZVector3& position, float angle = 0);
    // The angle turns it about the vertical.
    CZShape* AddShape(const char* name, CZGeometry* geometry, CZMaterial* material, const CZVector3& position,
                      float angle = 0);

    // One that isn't seen itself.
    template <class T>
    T* AddObject(int classId, const CZVector3& position) {
        auto* object = static_cast<T*>(m_framework->CreateObject(classId));
        object->SetKS(MakePlace(position));
        Place(object);
        return object;
    }

    // Objects that are touched as one. What belongs to it is placed in the world as before.
    CZCompositeObject* AddGroup(const char* name, const CZVector3& position);
    void MoveInto(CZCompositeObject* group, CZObject* object);

    // Cameras and lights point against their z axis.
    template <class T>
    T* AddPointing(const char* name, int classId, const CZVector3& position, const CZVector3& target) {
        auto* object = static_cast<T*>(m_framework->CreateObject(classId));
        object->SetName(name);
        object->SetKS(MakePointingPlace(position, target));
        Place(object);
        return object;
    }
    // The sun, and a lamp from the other side.
    void AddLights();
    CZCamera* AddCamera(const CZVector3& position, const CZVector3& target);

    // What moves. The clock runs for a day; then the page loads the scene anew.
    void SetLongClock();
    template <class T>
    T* MakeProcessor() {
        return static_cast<T*>(m_framework->CreateProcessor(T().GetTypeId()));
    }
    // The object goes along with another one, as it stands to it now.
    CZPoseCns* Follow(const CZObject* object, const CZObject* target);
    CZPoseCns* Follow(const CZObject* object, CZFullKS* target);

    // What watches and what acts; all of it belongs together.
    template <class T>
    T* AddSensor() {
        auto* sensor = static_cast<T*>(m_framework->CreateSensor(T().GetTypeId()));
        Place(sensor);
        return sensor;
    }
    template <class T>
    T* AddAction() {
        auto* action = static_cast<T*>(m_framework->CreateAction(T().GetTypeId()));
        Place(action);
        return action;
    }

private:
    CZFullKS* MakeTurnedPlace(const CZVector3& position, const CZOrientation& orientation);
    CZFullKS* MakePointingPlace(const CZVector3& position, const CZVector3& target);
    void Place(CZObject* object);
    void Place(CZDataMap* dataMap);
    CZBehavior* GetBehavior();
    void Place(CZSensor* sensor);
    void Place(CZAction* action);

    CZFramework* m_framework;
    CZWorld* m_world;
    float m_scale;
    CZBehavior* m_behavior = nullptr;
};

// The scenes. The working folder is theirs for pictures.
void BuildChairScene(CZFramework* framework);
void BuildClockworkScene(CZFramework* framework);
void BuildFirstScene(CZFramework* framework);
void BuildForcesScene(CZFramework* framework);
void BuildMotionScene(CZFramework* framework);
void BuildPointerScene(CZFramework* framework);
void BuildRoomScene(CZFramework* framework);
void BuildTouchScene(CZFramework* framework);
void BuildTracedScene(CZFramework* framework);
