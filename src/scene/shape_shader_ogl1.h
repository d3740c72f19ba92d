// Draws a shape's mesh with the fixed pipeline, from temporary buffers.
#pragma once

#include <memory>

#include "scene/shape_shader.h"

class CZToonShader;

class CZShaderOGL1 : public CZKindOf<CZShader, kZClassShaderOGL1> {
public:
    CZShaderOGL1();
    ~CZShaderOGL1() override;

    void ReleaseResources(IZUniverseMgr* framework) override;
    void Prepare(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) override;
    void Draw(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) override;
    void SetMode(int mode) override;

private:
    std::unique_ptr<CZToonShader> m_toon;  // made by the first toon drawing
};
