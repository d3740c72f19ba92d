// The state of a shape while a shader draws it. For shaders only.
#pragma once

#include "core/color.h"

class CZCamera;
class CZCameraOptions;
class CZFullKS;
class CZMaterial;
class CZMeshSurface;
class CZShape;
class IZGraphPort3D;
struct CZIndexBufferView;
struct CZMeshView;

constexpr float kZMinLineWidth = 0.1f;  // materials with thinner outlines have none

struct CZShapeDrawing {
    CZShapeDrawing(CZShape* newShape, const CZCameraOptions& newOptions, IZGraphPort3D* newPort);

    // A colour with the alpha of the shape.
    CZColor WithAlpha(const CZColor& color) const { return {color.r, color.g, color.b, alpha}; }

    CZShape* shape;
    const CZCameraOptions& options;
    IZGraphPort3D* port;
    CZCamera* camera;
    CZMeshSurface* mesh;   // null when there is nothing to draw
    CZMaterial* material;  // the shape's, or the default one
    CZFullKS* state;
    float transparency;  // of the whole shape
    float alpha;
    bool isPicking;
    bool canBePicked;  // false when it is all but invisible
    bool culls;        // back faces are hidden
    bool isMirrored;   // front faces run clockwise
    float outlineWidth;
    bool hasLines;        // the outlines are wide enough to see
    bool hasSilhouettes;  // and are drawn around the silhouette, too
};

// The camera's position and axis in the frame of a state.
CZMeshView ZGetMeshView(const CZCamera& camera, const CZFullKS* state);

// Sets the port up for the shape's faces. The state is left that way, since the next shape usually needs the
// same.
void ZBeginFaces(const CZShapeDrawing& d);

// Asks the mesh for its creases; if back faces are hidden, only for those between two front faces.
void ZGetCreases(const CZShapeDrawing& d, CZIndexBufferView* creases);
