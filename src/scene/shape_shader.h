// Draws the mesh of one shape in the shape's display mode.
//
// A shape owns one shader: CZShaderOGL2 for a port that draws with GLSL programs, CZShaderOGL1 for the
// fixed pipeline. It sets the mode, then renders once for every pass of a frame.
#pragma once

#include "entity/identified_class.h"

class CZCameraOptions;
class CZShape;
class IZGraphPort3D;
class IZUniverseMgr;

// What camera view modes, materials and shaders call a way of drawing. Shaders draw nothing in any other.
enum EZDisplayMode : int {
    kZDisplayWireframe = 1,
    kZDisplayShaded = 2,
    kZDisplayToon = 3,
    kZDisplayFlatOutlined = 5,
    kZDisplayHiddenLine = 8,
};

class CZShader : public CZKindOf<CZIdentifiedClass, kZClassShader> {
public:
    CZShader() = default;
    CZShader(const CZShader&) = delete;

    // Hands all buffers to the framework, which releases them later on the context that made them.
    virtual void ReleaseResources(IZUniverseMgr* framework) {}
    virtual void ReleaseBuffers(IZUniverseMgr* framework) {}
    // Something that the outlines depend on has changed: bit 0 the camera, bits 2 and 3 the lights.
    virtual void SetOutlineFlag(int bit) {}
    virtual void Prepare(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) = 0;
    virtual void Draw(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) = 0;
    virtual void SetMode(int mode) { m_mode = mode; }

    int GetMode() const { return m_mode; }
    void Render(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) {
        Prepare(shape, options, port);
        Draw(shape, options, port);
    }

protected:
    int m_mode = kZDisplayShaded;
};

// The display mode in which a shape is drawn, from the view modes of the camera and of the world and the
// lighting model of its material.
int ZResolveDrawStyle(int viewMode, int worldViewMode, int materialStyle);
