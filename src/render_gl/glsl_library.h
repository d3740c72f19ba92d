// The texts of the GLSL programs that the shader pipeline draws with.
#pragma once

#include <span>
#include <string>

enum EZProgramId : int {
    kZProgramNone = 0,
    kZProgramFlat = 1,  // one colour, also for picking
    kZProgramFlatPoints = 2,
    kZProgramColorPoints = 3,  // a colour for each vertex
    kZProgramColor = 4,
    kZProgramDecal = 5,  // lit, with the texture over the lit colour
    kZProgramDecalCube = 6,
    kZProgramDecalSphere = 7,
    kZProgramModulate = 8,  // lit, with the lit colour times the texture
    kZProgramModulateVertexColor = 9,
    kZProgramModulateCube = 10,
    kZProgramModulateVertexColorCube = 11,
    kZProgramReplace = 12,  // like the modulating ones, but with a white material
    kZProgramModulateSphere = 13,
    kZProgramReplaceCube = 14,
    kZProgramReplaceSphere = 15,
    kZProgramLit = 16,  // lit, without a texture
    kZProgramLitCube = 17,
    kZProgramLitSphere = 18,
    kZProgramLitVertexColor = 19,
    kZProgramToon = 20,
    kZProgramImage = 21,
    kZProgramStipple = 22,
    kZProgramEdges = 23,  // silhouettes as a perspective camera sees them
    kZProgramEdgesOrtho = 24,
    kZProgramEdgePoints = 25,
    kZProgramEdgePointsOrtho = 26,
};

struct CZProgramText {
    int id;
    int attributeSet;
    int lightingMode;
    std::string vertex;
    std::string fragment;
};

// All programs, in the order in which they are created.
std::span<const CZProgramText> ZGetProgramLibrary();
