// Decides which objects of a scene are visible in ray-tracing mode, and which of them are traced. OpenGL
// draws the others (curves, pictures, transparent shapes) over the traced picture.
#pragma once

class CZMaterial;
class CZObject;
class CZWorld;

// defaultMaterial is used for objects without a material of their own, and may be null. With selectedOnly,
// only selected objects and the contents of selected groups are visible.
bool ZIsRayTraceVisible(CZObject* object, CZMaterial* defaultMaterial, bool selectedOnly);
bool ZIsRayTracedShape(CZObject* object, CZMaterial* defaultMaterial, bool visible);

// Stores both results as marks of the object, kZMarkRayTraced and kZMarkInShapeList. Returns the second.
bool ZMarkForRayTracing(CZObject* object, CZMaterial* defaultMaterial);
void ZMarkObjectsForRayTracing(CZWorld* world, CZMaterial* defaultMaterial);
