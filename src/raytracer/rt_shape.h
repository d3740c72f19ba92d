// One object as the ray tracer draws it: the object, its material's copy and the light that it may be.
#pragma once

#include <optional>

#include "core/ref_counted.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "geometry/mesh_uv_projection.h"
#include "raytracer/rt_material.h"

class CZFullKS;
class CZMeshSurface;
class CZRTLight;
class CZRTMaterialList;
class CZShape;
struct CZHitAttributes;
struct CZRTPixelHit;
struct CZRTRay;

class CZRTShape {
public:
    // The default material serves objects without one of their own.
    CZRTShape(CZShape* object, CZRTMaterialList* materials, CZMaterial* defaultMaterial);

    CZShape* GetObject() const;      // null once it is gone
    CZMeshSurface* GetMesh() const;  // likewise
    CZRTMaterial* GetMaterial() const { return m_material.Get(); }

    // Whether the object has got another material since, and the way to take it over. Answers false when the
    // material still needs a texture that may not be made now.
    bool IsMaterialStale(CZMaterial* defaultMaterial) const;
    bool UpdateMaterial(CZRTMaterialList* materials, CZMaterial* defaultMaterial, bool mayCreateTexture);

    // Works out the flags and the emitting area below. Call it on the scene's thread before a render.
    void Prepare();
    bool IsTextured() const { return m_isTextured; }
    bool NeedsTextureCoordinates() const { return m_needsTextureCoordinates; }
    float GetEmittingArea() const { return m_emittingArea; }
    // Whether something else may be seen in it or through it.
    bool ShowsOthers() const;

    // What a hit looks like in world coordinates, with the texture coordinates that the material wants, and
    // how the place changes with them.
    void GetHitAttributes(const CZRTPixelHit& hit, const CZRTRay* ray, bool derivatives,
                          CZHitAttributes* attributes) const;
    // How opaque the surface is at a hit, and its colour there. A surface that lets nearly everything through
    // is 0 and leaves the colour as it is.
    float GetSurfaceColor(const CZHitAttributes& hit, CZVector3* color) const;

    // The light that was made from this shape; null for none. Owned by the scene copy.
    CZRTLight* light = nullptr;
    bool isExcludedFromLayers = false;
    bool castsShadow = true;

    // What the render took over: the mesh, its place, and the change counters of place and material.
    const CZMeshSurface* mesh = nullptr;
    const CZFullKS* pose = nullptr;
    int poseCount = -1;
    int materialRevision = -1;

private:
    CZEntityAddr m_object;
    CZRefPtr<CZRTMaterial> m_material;
    bool m_isTextured = false;
    bool m_needsTextureCoordinates = false;
    std::optional<CZUVProjection> m_projection;
    float m_emittingArea = 0;
};
