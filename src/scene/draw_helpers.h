// Functions that draw marks, symbols and labels through a graph port.
//
// They use only the port's immediate primitives, in its current state. The colour they set stays current;
// matrices and the line width are restored.
#pragma once

#include "platform/types.h"

struct CZBox3D;
struct CZColor;
struct CZRect;
class CZTextImage;
struct CZVector3;
class IZGraphPort3D;

// Symbols, in the current model-view space.
void ZDrawLine(IZGraphPort3D* port, const CZVector3& a, const CZVector3& b);
void ZDrawCross3D(IZGraphPort3D* port);  // three lines of length 1 through the origin
void ZDrawWireCube(IZGraphPort3D* port, float edge);
void ZDrawSolidCube(IZGraphPort3D* port);                           // of edge 1
void ZDrawArrowHead(IZGraphPort3D* port, float size);               // a wire pyramid that points along +Y
void ZDrawCircle(IZGraphPort3D* port, float radius, int segments);  // in the XY plane
// Angles in radians. With 0 segments, a full circle has 48.
void ZDrawArc(IZGraphPort3D* port, float radius, float startAngle, float endAngle, int segments);
// One turn about the Z axis that rises from z = 0 to z = 1: scaled turns make a spring.
void ZDrawHelixTurn(IZGraphPort3D* port, float radius, int segments);
void ZDrawCone(IZGraphPort3D* port, float radius, float height, bool fourLinesOnly);
void ZDrawWireSphere(IZGraphPort3D* port, float radius);
// Axes in red, green and blue; grey (0 to 1) is the level of the other two channels of each colour.
void ZDrawAxisTripod(IZGraphPort3D* port, float length, float grey, bool arrows);
void ZDrawArrowHead(IZGraphPort3D* port, const CZVector3& position, const CZVector3& direction, float width,
                    float length);
// Brackets at the corners of the box scaled about its centre; their length is a fraction of the edges.
void ZDrawBoxCornersScaled(IZGraphPort3D* port, const CZBox3D& box, float fraction, float scale);
void ZDrawSelectionBox(IZGraphPort3D* port, const CZBox3D* box, bool highlighted);

// Overlays: positions in normalised device coordinates, layers 0 (behind the scene) to 3 (in front).
float ZOverlayDepth(int layer);
// Between these calls both matrices are identities, so points are in normalised device coordinates.
void ZBeginScreen(IZGraphPort3D* port);
void ZEndScreen(IZGraphPort3D* port);
void ZDrawImageRecord(IZGraphPort3D* port, const CZTextImage* image, float x, float y, float z,
                      bool anchorAtBaseline);
void ZDrawTextAt3DPoint(IZGraphPort3D* port, const CZTextImage* image, float x, float y, int layer,
                        bool anchorAtBaseline);
void ZDrawScreenLine(IZGraphPort3D* port, float x0, float y0, float x1, float y1, int layer,
                     const CZColor& color);
void ZDrawScreenRect(IZGraphPort3D* port, float x0, float y0, float x1, float y1, int layer, bool drawFrame,
                     bool drawFill, const CZColor& frameColor, const CZColor& fillColor);

// A placeholder for a window that has no picture yet. Null colours stand for the system's text and window
// colours.
void ZDrawPlaceholder(HDC hdc, const CZRect& rect, const CZColor* lineColor, const CZColor* fillColor);
void ZDrawFramedRect(HDC hdc, const CZRect& rect, const CZColor* lineColor, const CZColor* fillColor);
