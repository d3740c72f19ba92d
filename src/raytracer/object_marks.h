// Decides which objects of a scene are visible in ray-tracing mode, and which of them are traced. OpenGL
// draws the others (curves, pictures, transparent shapes) over the traced picture.
#pragma once

class CZMaterial;
class CZObject;
class CZWorld;

// Marks an object as kZMarkRayTraced if it is visible, and also as kZMarkInShapeList if it is traced, which
// this returns. defaultMaterial is used for objects without a material of their own, and may be null.
bool ZMarkForRayTracing(CZObject* object, CZMaterial* defaultMaterial);
void ZMarkObjectsForRayTracing(CZWorld* world, CZMaterial* defaultMaterial);
