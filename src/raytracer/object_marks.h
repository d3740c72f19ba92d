// Which objects of a scene the ray tracer shows, and which of them it traces itself. What it shows without
// tracing (curves, pictures, transparent shapes) is drawn by OpenGL over the traced picture.
#pragma once

class CZMaterial;
class CZObject;
class CZWorld;

// defaultMaterial stands in for an object without a material of its own and may be null. With selectedOnly
// only selected objects and what lies in selected groups count.
bool ZIsRayTraceVisible(CZObject* object, CZMaterial* defaultMaterial, bool selectedOnly);
bool ZIsRayTracedShape(CZObject* object, CZMaterial* defaultMaterial, bool visible);

// Stores both answers in the marks of every object: kZMarkRayTraced and kZMarkInShapeList.
void ZMarkObjectsForRayTracing(CZWorld* world, CZMaterial* defaultMaterial);
