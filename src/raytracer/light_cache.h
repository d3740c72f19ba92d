// An estimate of the light that reaches surfaces after its first bounce.
//
// Photons are traced from every light through the scene. They leave their power in a coarse grid, which is
// then refined and smoothed. Shading looks up the light at a point in the fine grid. The grid is built on the
// scene's thread; afterwards any number of workers may call Lookup.
#pragma once

#include <memory>
#include <vector>

#include "core/box.h"
#include "core/random.h"
#include "core/vectors.h"
#include "raytracer/samplers.h"

class CZKdTree;
class CZKdTreeTraversalState;
class CZRTLight;
class CZRTShape;
struct CZRTPixelHit;
struct CZRTRay;
struct CZRTSettings;

// Six directions of light in each cell: towards +X, -X, +Y, -Y, +Z and -Z.
struct CZRTLightCacheCell {
    CZVector3 light[6];
};

struct CZRTLightCacheGrid {
    std::vector<CZRTLightCacheCell> cells;
    int counts[3] = {0, 0, 0};
    float cellSize = 1;
    CZVector3 origin;  // position of the first cell

    void Resize(const int newCounts[3]);
    int GetIndex(int x, int y, int z) const { return (z * counts[1] + y) * counts[0] + x; }
    // Finds the cell below a point on each axis, and the point's distance from it, in cells.
    void Locate(const CZVector3& point, int index[3], float share[3]) const;
};

class CZRTLightCache {
public:
    // Call Begin, then TraceLight for each light, then Finish. The shapes, lights and tree must not change
    // meanwhile.
    void Begin(const CZRTSettings& settings, const std::vector<std::unique_ptr<CZRTShape>>& shapes,
               const std::vector<std::unique_ptr<CZRTLight>>& lights, const CZKdTree& sceneTree,
               CZKdTreeTraversalState* state, float startDistance);
    // Traces some of the light's photons; returns false while there are more.
    bool TraceLight(CZRTLight* light);
    void Finish(const CZRTSettings& settings);  // also refines the grid

    // The indirect light that a surface with this normal receives at a point; black while there is no grid.
    CZVector3 Lookup(const CZVector3& point, const CZVector3& normal) const;
    void SetBrightness(float brightness);  // a factor; 0 counts as 1
    const CZVector3& GetAmbient() const { return m_ambient; }
    void Release();

private:
    void BuildGrid(float resolution);
    void Splat(const CZVector3& point, const CZVector3& direction, const CZVector3& power);
    bool Bounce(CZRTRay* ray, const CZRTPixelHit& hit, int bounce);
    bool BounceOffBox(CZRTRay* ray, int bounce);
    void Refine(int level);

    const std::vector<std::unique_ptr<CZRTShape>>* m_shapes = nullptr;
    const CZKdTree* m_sceneTree = nullptr;
    CZKdTreeTraversalState* m_state = nullptr;
    float m_startDistance = 0;
    int m_bounces = 4;
    float m_colorShare = 0.5f;
    float m_sceneRadius = 1;
    CZBox3D m_box;
    CZRTLightCacheGrid m_coarse;
    CZRTLightCacheGrid m_fine;
    CZVector3 m_ambient;
    float m_lookupFactor = 1;
    float m_splatScale = 1;
    CZRandom m_random;
    CZHalton m_sequence;
};
