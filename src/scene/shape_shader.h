// Draws the mesh of one shape in the way that the camera and the material ask for.
//
// A shape owns one shader: CZShaderOGL2 for a port that draws with GLSL programs, CZShaderOGL1 for the
// fixed pipeline. It sets the mode, then renders once for every pass of a frame.
#pragma once

#include "entity/camera_options.h"
#include "entity/identified_class.h"

class CZShape;
class IZGraphPort3D;
class IZUniverseMgr;

class CZShader : public CZKindOf<CZIdentifiedClass, kZClassShader> {
public:
    CZShader() = default;
    CZShader(const CZShader&) = delete;

    // Hands all buffers to the framework, which releases them later on the context that made them.
    virtual void ReleaseResources(IZUniverseMgr* framework) {}
    virtual void ReleaseBuffers(IZUniverseMgr* framework) {}
    virtual void Prepare(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) = 0;
    virtual void Draw(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) = 0;
    // Takes view modes that are drawing styles themselves; in others, such as kZViewNothing, nothing is
    // drawn.
    virtual void SetMode(int mode) { m_mode = mode; }

    void Render(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) {
        Prepare(shape, options, port);
        Draw(shape, options, port);
    }

protected:
    int m_mode = kZViewShaded;
};

// The view mode in which a shape is drawn, from the view modes of the camera and of the world and the
// lighting model of its material.
int ZResolveDrawStyle(int viewMode, int worldViewMode, int materialStyle);
