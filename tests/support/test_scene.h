// A small scene that draws frames like a viewer.
#pragma once

#include <vector>

#include "core/color.h"
#include "core/vectors.h"
#include "support/framework_stub.h"
#include "support/picture.h"
#include "support/test_port.h"

class CZCamera;
class CZLight;
class CZMaterial;
class CZMeshSurface;
class CZShape;

class CZTestScene {
public:
    CZTestScene();

    // Adds a shape with its own material.
    CZShape* AddShape(CZMeshSurface* mesh, const CZVector3& position = {});
    void AddLight(CZLight* light, const CZVector3& position, const CZVector3& towards);
    // Places the camera, and points it at the origin.
    void LookFrom(const CZVector3& position);

    // Call before the port for which they were created is destroyed.
    void ReleaseShaders();

    // Draws a frame with all passes, and returns its picture.
    CZPicture Draw(CZTestPort& port, int viewMode);

    CZFrameworkStub framework;
    CZCamera* camera;
    CZMaterial* defaultMaterial;
    CZColor background{0, 0, 0};
    CZLight* onlyLight = nullptr;  // if set, all other lights are ignored

private:
    std::vector<CZShape*> m_shapes;
    std::vector<CZLight*> m_lights;
};
