// Projects texture coordinates onto a mesh, in the way that its material asks for.
#pragma once

class CZMaterial;
class CZObject;

// Does nothing for other objects, and for materials that take the mesh's own coordinates. Call it before
// reading the mesh to draw it.
void ZApplyAutoProjection(CZObject* object, const CZMaterial* material);
