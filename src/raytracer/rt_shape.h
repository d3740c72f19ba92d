// One object in the ray tracer: the object, the copy of its material, and its light if it has one.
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
    // The default material is used for objects without one of their own.
    CZRTShape(CZShape* object, CZRTMaterialList* materials, CZMaterial* defaultMaterial);

    CZShape* GetObject() const;      // null if deleted
    CZMeshSurface* GetMesh() const;  // null if deleted
    CZRTMaterial* GetMaterial() const { return m_material.Get(); }

    // IsMaterialStale tells whether the object has a new material. UpdateMaterial adopts it, but doesn't
    // create its texture.
    bool IsMaterialStale(CZMaterial* defaultMaterial) const;
    void UpdateMaterial(CZRTMaterialList* materials, CZMaterial* defaultMaterial);

    // Computes the flags and the emitting area below. Call it on the scene's thread before a render.
    void Prepare();
    bool IsTextured() const { return m_isTextured; }
    bool NeedsTextureCoordinates() const { return m_needsTextureCoordinates; }
    // Whether new texture coordinates of the mesh change its look. Those that the mesh computes for a
    // projection don't count: where shapes share a mesh, OpenGL may compute them again in every frame.
    bool ShowsMeshUVs() const;
    float GetEmittingArea() const { return m_emittingArea; }
    // Whether other objects may be visible through it or reflected in it.
    bool ShowsOthers() const;

    // The attributes of a hit in world coordinates, including the texture coordinates that the material needs
    // and, with derivatives, their change.
    void GetHitAttributes(const CZRTPixelHit& hit, const CZRTRay* ray, bool derivatives,
                          CZHitAttributes* attributes) const;
    // The opacity of the surface at a hit, and its colour. For a nearly invisible surface, returns 0 and
    // leaves the colour alone.
    float GetSurfaceColor(const CZHitAttributes& hit, CZVector3* color) const;

    // The light made from this shape, or null. Owned by the scene copy.
    CZRTLight* light = nullptr;
    bool isExcludedFromLayers = false;
    bool castsShadow = true;
    bool hasHoles = false;  // in its picture

    // The state at the start of the render: the mesh, the pose, and the change counters of the pose, the
    // material and the mesh's texture coordinates.
    const CZMeshSurface* mesh = nullptr;
    const CZFullKS* pose = nullptr;
    int poseCount = -1;
    int materialRevision = -1;
    int uvCount = 0;
    // Whether other shapes project pictures onto the same mesh in other ways. OpenGL then projects them all
    // anew in every frame.
    bool projectsAnew = false;

private:
    // Whether it projects its picture itself, and doesn't take coordinates of the mesh.
    bool Projects(const CZMeshSurface& mesh) const;

    CZEntityAddr m_object;
    CZRefPtr<CZRTMaterial> m_material;
    bool m_isTextured = false;
    bool m_needsTextureCoordinates = false;
    // How the material projects its picture, unless it takes the mesh's own texture coordinates.
    std::optional<CZUVProjection> m_projection;
    int m_projectionKind = 0;
    int m_projectionAxis = 0;
    float m_emittingArea = 0;
};
