// A small scene and its frames, drawn as a viewer does it.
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

    // Placed at the origin; the shape has a material of its own.
    CZShape* AddShape(CZMeshSurface* mesh, const CZVector3& position = {});
    void AddLight(CZLight* light, const CZVector3& position, const CZVector3& towards);
    // From the position at the origin.
    void LookFrom(const CZVector3& position);

    // Before the port that they were made for goes.
    void ReleaseShaders();

    // Draws a frame with all passes and answers it.
    CZPicture Draw(CZTestPort& port, int viewMode);

    CZFrameworkStub framework;
    CZCamera* camera;
    CZMaterial* defaultMaterial;
    CZColor background{0, 0, 0};
    CZLight* onlyLight = nullptr;  // leaves the others out

private:
    std::vector<CZShape*> m_shapes;
    std::vector<CZLight*> m_lights;
};
