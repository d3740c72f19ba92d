// Texture coordinates that are projected onto a mesh: they belong to the mesh, but the material says how.
#pragma once

class CZMaterial;
class CZObject;

// Does nothing for other objects, and for materials that take the mesh's own coordinates. Whoever draws the
// object calls it before the mesh is read.
void ZApplyAutoProjection(CZObject* object, const CZMaterial* material);
