// Helpers to build the sample scenes.
//
// Places and sizes are given with y up, and converted to the world, where z is up.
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

// Returns the colour of a picture at (u, v), with v up.
using CZPainter = std::function<CZColor(float u, float v)>;
// Paints a square picture and stores it as a JPEG file.
void SaveTexture(const char* name, int size, const CZPainter& paint);
// The side of a crate: upright planks in a frame of boards.
CZColor PaintCrate(float u, float v);

constexpr CZVector3 kSunDirection{0.55f, 1.25f, 0.7f};  // towards the sun
// The darkness, from 0 to 1, of the soft shadow that a ball casts on a floor at height 0.
float GetShade(const CZVector3& floorPoint, const CZVector3& ball, float radius, float softness);

class SampleScene {
public:
    // The scale is the number of scene units in one unit of the lengths given below.
    explicit SampleScene(CZFramework* framework, float scale = 1);

    // Smooths a mesh except at edges sharper than 40 degrees.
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
    // A soft round shadow, for a thin sheet on the floor. Views that draw outlines don't outline the sheet.
    CZMaterial* AddShadeMaterial();

    CZFullKS* MakePlace(const CZVector3& position, float angle = 0);
    // The angle turns the shape about the vertical.
    CZShape* AddShape(const char* name, CZGeometry* geometry, CZMaterial* material, const CZVector3& position,
                      float angle = 0);

    // Adds an object without a shape.
    template <class T>
    T* AddObject(int classId, const CZVector3& position) {
        auto* object = static_cast<T*>(m_framework->CreateObject(classId));
        object->SetKS(MakePlace(position));
        Place(object);
        return object;
    }

    // A group reacts to the mouse as one object. Its members are still placed in the world.
    CZCompositeObject* AddGroup(const char* name, const CZVector3& position);
    void MoveInto(CZCompositeObject* group, CZObject* object);

    // Cameras and lights point along their negative z axis.
    template <class T>
    T* AddPointing(const char* name, int classId, const CZVector3& position, const CZVector3& target) {
        auto* object = static_cast<T*>(m_framework->CreateObject(classId));
        object->SetName(name);
        object->SetKS(MakePointingPlace(position, target));
        Place(object);
        return object;
    }
    // Adds the sun, and a lamp on the other side.
    void AddLights();
    // The right mouse button turns the view about the target, and the middle one moves it closer.
    CZCamera* AddCamera(const CZVector3& position, const CZVector3& target);

    // Lets the clock run for a day. Then the page reloads the scene.
    void SetLongClock();
    template <class T>
    T* MakeProcessor() {
        return static_cast<T*>(m_framework->CreateProcessor(T().GetTypeId()));
    }
    // Lets an object follow another one, in their present relation.
    CZPoseCns* Follow(const CZObject* object, const CZObject* target);
    CZPoseCns* Follow(const CZObject* object, CZFullKS* target);

    // All sensors and actions belong to one behaviour.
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
    void LetUserMoveView();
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
    bool m_viewMoves = false;
};

// Each function builds one scene. It can write its pictures into the working folder.
void BuildChairScene(CZFramework* framework);
void BuildClockworkScene(CZFramework* framework);
void BuildFirstScene(CZFramework* framework);
void BuildForcesScene(CZFramework* framework);
void BuildMotionScene(CZFramework* framework);
void BuildPointerScene(CZFramework* framework);
void BuildRoomScene(CZFramework* framework);
void BuildTouchScene(CZFramework* framework);
void BuildTracedScene(CZFramework* framework);
