// The surface colours of a material: a picture, or a single colour.
//
// Materials that show the same picture share its texture. Prepare and ReleaseSource are for the scene's
// thread; workers only call Lookup.
#pragma once

#include <memory>

#include "core/ref_counted.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"

class CZImage;
class CZMaterial;
class CZRTMipMap;
class CZTextureBuffer;
class CZTexturePlacement;
class IZRTSceneSource;
struct CZHitAttributes;

class CZRTTexture : public CZRefCounted {
public:
    virtual bool HasSource() const = 0;
    virtual void ReleaseSource(IZRTSceneSource* scene) = 0;
    virtual bool MatchesImage(const CZImage* image) const { return false; }
    virtual bool MatchesMaterial(const CZMaterial* material) const { return false; }
    virtual bool IsImageTexture() const = 0;
    virtual bool IsReady() const = 0;  // whether it has a picture with pixels

    virtual void Prepare() {}  // before a render
    // Looks up linear red, green, blue and alpha. Returns true when the texture has alpha.
    virtual bool Lookup(const CZHitAttributes& hit, const CZTexturePlacement& placement,
                        CZVector4* color) const = 0;
};

// The colour of a material without a picture.
class CZRTConstantTexture : public CZRTTexture {
public:
    explicit CZRTConstantTexture(CZMaterial* material);

    bool HasSource() const override { return m_material.GetEntity() != nullptr; }
    void ReleaseSource(IZRTSceneSource* scene) override { m_material.Detach(); }
    bool MatchesMaterial(const CZMaterial* material) const override;
    bool IsImageTexture() const override { return false; }
    bool IsReady() const override { return false; }
    bool Lookup(const CZHitAttributes& hit, const CZTexturePlacement& placement,
                CZVector4* color) const override;

private:
    CZEntityAddr m_material;
};

class CZRTImageTexture : public CZRTTexture {
public:
    // Holds a reference to the buffer until ReleaseSource.
    explicit CZRTImageTexture(CZTextureBuffer* buffer);

    bool HasSource() const override { return m_buffer != nullptr; }
    void ReleaseSource(IZRTSceneSource* scene) override;
    bool MatchesImage(const CZImage* image) const override;
    bool IsImageTexture() const override { return true; }
    bool IsReady() const override;
    void Prepare() override;
    bool Lookup(const CZHitAttributes& hit, const CZTexturePlacement& placement,
                CZVector4* color) const override;

protected:
    ~CZRTImageTexture() override;

private:
    CZTextureBuffer* m_buffer;
    std::unique_ptr<CZRTMipMap> m_mipMap;
    CZVector4 m_averageColor{0, 0, 0, 1};
};
