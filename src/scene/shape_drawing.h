// What a shape shader knows of the shape while it draws it. For the shaders only.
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

    // A colour with the alpha of the whole shape.
    CZColor WithAlpha(const CZColor& color) const { return {color.r, color.g, color.b, alpha}; }

    CZShape* shape;
    const CZCameraOptions& options;
    IZGraphPort3D* port;
    CZCamera* camera;
    CZMeshSurface* mesh;   // null when the shape has none: nothing is drawn
    CZMaterial* material;  // the shape's, or the default one
    CZFullKS* state;
    float transparency;  // of the whole shape
    float alpha;
    bool isPicking;
    bool canBePicked;  // not all but invisible
    bool culls;        // back faces don't show
    bool isMirrored;   // front faces run clockwise
    float outlineWidth;
    bool hasLines;        // the outlines are wide enough to see
    bool hasSilhouettes;  // and go around the shape, too
};

// From where the camera sees what lies in a state's frame.
CZMeshView ZGetMeshView(const CZCamera& camera, const CZFullKS* state);

// Sets the port up for the shape's faces. It stays so, since the next shape mostly wants the same.
void ZBeginFaces(const CZShapeDrawing& d);

// Asks the mesh for its creases; where back faces don't show, for those between two front faces.
void ZGetCreases(const CZShapeDrawing& d, CZIndexBufferView* creases);
