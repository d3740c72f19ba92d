/*
 * Estimates indirect light by following photons and adding up what they carry in a grid. Begin
 * sizes m_coarse around the scene and its lights, repeated TraceLight calls add power to it
 * through Bounce and BounceOffBox, and Finish interpolates it into m_fine, the grid that Lookup
 * reads. Each step needs the state that the one before it left, so the order is fixed. The bounce
 * methods also add to m_ambient, a plain sum until Finish divides it by the area of the box.
 */
#include "raytracer/light_cache.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/hit_differentials.h"
#include "core/light_color.h"
#include "core/rt_ray.h"
#include "core/scalar.h"
#include "geometry/kd_tree.h"
#include "geometry/mesh_surface.h"
#include "raytracer/rt_light.h"
#include "raytracer/rt_settings.h"
#include "raytracer/rt_shape.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

namespace {

constexpr int kMostSamples = 100;  // of a grid along one axis
constexpr int kPhotonsAtOnce = 1000;

// The weight of each axis for a direction, by the angle between them: 1 when parallel, 0 when perpendicular.
void GetAxisWeights(const CZVector3& direction, float weights[3]) {
    float sum = 0;
    for (int a = 0; a < 3; a++) {
        // The min keeps rounding from passing more than 1 to acos, which would give NaN. For (0.6,
        // 0.8, 0) the angles are 53.1 and 36.9 degrees, so the weights come to 0.41, 0.59 and 0.
        weights[a] = 1 - std::acos(std::min(std::abs(direction[a]), 1.0f)) / (kZPi / 2);
        sum += weights[a];
    }
    for (int a = 0; a < 3; a++) weights[a] = sum > 0 ? weights[a] / sum : 0;
}

// Up to four coarse cells along an axis, with their weights in a fine one.
struct Taps {
    int index[4];
    float weight[4];
};

void AddInterpolated(const CZRTLightCacheGrid& coarse, const Taps& tx, const Taps& ty, const Taps& tz,
                     int axis, CZRTLightCacheCell* cell) {
    for (int k = 0; k < 64; k++) {
        const int i = k & 3, j = k >> 2 & 3, l = k >> 4;
        const float weight = tx.weight[i] * ty.weight[j] * tz.weight[l];
        if (weight == 0) continue;
        const CZRTLightCacheCell& from = coarse.cells[coarse.GetIndex(tx.index[i], ty.index[j], tz.index[l])];
        cell->light[2 * axis] += from.light[2 * axis] * weight;
        cell->light[2 * axis + 1] += from.light[2 * axis + 1] * weight;
    }
}

}  // namespace

// ---- The grids

void CZRTLightCacheGrid::Resize(const int newCounts[3]) {
    std::copy_n(newCounts, 3, counts);
    cells.assign(size_t(counts[0]) * counts[1] * counts[2], {});
}

// The index stops at counts - 2, so that index + 1 is a valid cell too; this needs at least two
// samples on each axis. Outside the grid the share leaves the range 0 to 1: with 5 samples, a
// place of 6 gives index 3 and share 3.
void CZRTLightCacheGrid::Locate(const CZVector3& point, int index[3], float share[3]) const {
    for (int a = 0; a < 3; a++) {
        // Far-away points can exceed the range of an int.
        const float place = std::clamp((point[a] - origin[a]) / cellSize, -1e6f, 1e6f);
        index[a] = std::clamp(int(std::floor(place)), 0, counts[a] - 2);
        share[a] = place - float(index[a]);
    }
}

// Picks cubic cells by the longest side, with 2% of room added. At a resolution of 0.5 and a box
// 50 long, the step is 51 / 50 = 1.02, and a side of 5.5 gets ceil(5.61 / 1.02) = 6 cells, which
// take 7 samples.
void CZRTLightCache::BuildGrid(float resolution) {
    const int cells = std::clamp(int(resolution * 100), 1, kMostSamples);
    const CZVector3 size = m_box.GetSize();
    CZVector3 room = size * 1.02f;
    float step = std::max({room.x, room.y, room.z}) / float(cells);
    if (!(step > 0) || !std::isfinite(step)) step = 1;

    int counts[3];
    for (int a = 0; a < 3; a++) {
        // A flat side still gets one whole cell, so each axis has the two samples that Locate
        // needs.
        room[a] = std::max(room[a], step);
        counts[a] = std::clamp(int(std::ceil(room[a] / step)), 1, kMostSamples) + 1;
    }
    m_coarse.Resize(counts);
    m_coarse.cellSize = step;
    m_coarse.origin = m_box.min - (room - size) * 0.5f;
    // The area of a disc with the scene's radius over the area of a cell's face. Smaller cells
    // catch fewer photons, and the larger factor makes up for that.
    m_splatScale = kZPi * m_sceneRadius * m_sceneRadius / (step * step);
}

// ---- Light tracing

void CZRTLightCache::Begin(const CZRTSettings& settings,
                           const std::vector<std::unique_ptr<CZRTShape>>& shapes,
                           const std::vector<std::unique_ptr<CZRTLight>>& lights, const CZKdTree& sceneTree,
                           CZKdTreeTraversalState* state, float startDistance) {
    m_shapes = &shapes;
    m_sceneTree = &sceneTree;
    m_state = state;
    m_startDistance = startDistance;
    m_bounces = settings.lightBounces;
    m_colorShare = settings.lightColorShare;
    m_sceneRadius = settings.sceneRadius;

    m_box = sceneTree.GetBounds();
    const CZVector3 center = m_box.GetCenter();
    for (const auto& light : lights)
        m_box.Extend(center + (light->GetSource()->GetKS()->GetPosition() - center) * 1.01f);
    BuildGrid(settings.lightResolution);
    m_ambient = {};
    m_random.Restart();
}

// Adds light that travels in a direction to the cells around a point.
void CZRTLightCache::Splat(const CZVector3& point, const CZVector3& direction, const CZVector3& power) {
    int index[3];
    float share[3], axes[3];
    // The eight samples around the point share the power. Inside the grid the shares add up to all
    // of it; half a cell outside, half of it is lost, and from a whole cell on nothing is stored.
    m_coarse.Locate(point, index, share);
    GetAxisWeights(direction, axes);
    for (int corner = 0; corner < 8; corner++) {
        float weight = 1;
        int at[3];
        for (int a = 0; a < 3; a++) {
            const int upper = corner >> a & 1;
            at[a] = index[a] + upper;
            weight *= std::max(0.0f, 1 - std::abs(share[a] - float(upper)));
        }
        if (weight == 0) continue;
        CZRTLightCacheCell& cell = m_coarse.cells[m_coarse.GetIndex(at[0], at[1], at[2])];
        // The sign picks one of the axis's two directions: (-0.6, 0.8, 0) adds 0.41 of the power
        // to light[1] and 0.59 to light[2].
        for (int a = 0; a < 3; a++) cell.light[2 * a + (direction[a] < 0)] += power * (axes[a] * weight);
    }
}

// Works in batches. With a budget of 2500 the calls end at 1000, 2000 and 2500 photons, and the
// third returns true. The sequence starts anew with a light's first batch, so finish one light
// before starting the next.
bool CZRTLightCache::TraceLight(CZRTLight* light) {
    if (light->photonsEmitted == 0) m_sequence.Init();
    const int end = std::min(light->photonsEmitted + kPhotonsAtOnce, light->GetPathBudget());
    while (light->photonsEmitted < end) {
        CZRTRay ray;
        light->EmitPhoton(&m_sequence, m_startDistance, &ray);
        for (int bounce = 0; bounce <= m_bounces; bounce++) {
            CZRTPixelHit hit;
            const bool goesOn = m_sceneTree->IntersectObjects(&ray, false, m_state, &hit)
                                    ? Bounce(&ray, hit, bounce)
                                    : BounceOffBox(&ray, bounce);
            if (!goesOn) break;
        }
    }
    return end == light->GetPathBudget();
}

// Handles a photon's hit. The first hit is direct light, which is computed for each pixel and so isn't stored
// here.
bool CZRTLightCache::Bounce(CZRTRay* ray, const CZRTPixelHit& hit, int bounce) {
    const CZRTShape& shape = *(*m_shapes)[hit.shape];
    CZHitAttributes at;
    shape.GetHitAttributes(hit, ray, false, &at);
    const CZVector3 power = ray->color;
    if (bounce > 0) Splat(at.position, ray->direction, power * m_splatScale);
    m_ambient += power;
    if (bounce == m_bounces || !shape.GetMaterial()) return false;

    CZVector3 albedo;
    shape.GetSurfaceColor(at, &albedo);
    albedo = ZGetAlbedo(albedo);
    float u, v;
    m_sequence.Next2D(&u, &v);
    CZVector3 direction, weight;
    if (!shape.GetMaterial()->SampleDirection(at, ray->direction, ZNextUniform(&m_random), u, v, albedo,
                                              &direction, &weight))
        return false;

    // Only part of the surface's colour is applied at each bounce.
    const float gray = ZGetMean(weight) * (1 - m_colorShare);
    ray->Aim(at.position, direction);
    // The mean of the weight is kept while its colour fades: with a share of 0.5, a weight of
    // (0.8, 0.4, 0) becomes (0.6, 0.4, 0.2).
    ray->color = ZMultiplyEach(power, weight * m_colorShare + CZVector3(gray, gray, gray));
    ray->originObject = hit.shape;
    ray->originPrimitive = hit.primitive;
    ray->nearLimit = m_startDistance;
    ray->farLimit = ray->hitDistance = FLT_MAX;
    // A single NaN or infinite power would spoil the cells it reaches and the ambient sum, so such
    // a path ends here.
    return std::isfinite(ray->color.x + ray->color.y + ray->color.z);
}

// Photons that leave the scene hit a box around it, which reflects half of them.
bool CZRTLightCache::BounceOffBox(CZRTRay* ray, int bounce) {
    float enter, exit;
    int face;
    if (!m_box.IntersectRay(*ray, &enter, &exit, &face) || face > 5) return false;
    const CZVector3 point = ray->origin + ray->direction * exit, power = ray->color;
    if (bounce > 0) Splat(point, ray->direction, power * m_splatScale);
    m_ambient += power;
    if (bounce == m_bounces) return false;
    float u, v;
    m_sequence.Next2D(&u, &v);
    ZNextUniform(&m_random);
    // Half of the photons stop here. The others keep their full power, so on average half of the
    // light is reflected.
    if (ZNextUniform(&m_random) > 0.5f) return false;

    // Taking z evenly from 0 to 1 spreads the directions evenly over the half sphere. For u = 0.4,
    // z is 0.6 and r is 0.8, which makes a vector of length 1.
    const float z = 1 - u, r = std::sqrt(std::max(0.0f, 1 - z * z)), phi = kZTwoPi * v;
    const int axis = face % 3;
    CZVector3 direction;
    direction[axis] = face < 3 ? -z : z;
    direction[axis == 0 ? 1 : 0] = r * (axis == 0 ? std::sin(phi) : std::cos(phi));
    direction[axis == 2 ? 1 : 2] = r * (axis == 0 ? std::cos(phi) : std::sin(phi));
    ray->Aim(point, direction);
    ray->color = power;
    ray->nearLimit = 0;
    ray->farLimit = ray->hitDistance = FLT_MAX;
    return true;
}

void CZRTLightCache::Finish(const CZRTSettings& settings) {
    m_shapes = nullptr;
    m_sceneTree = nullptr;
    m_state = nullptr;
    // Measures the box in scene radii. surface is half of its area, so 0.5 / surface divides the
    // sum by the whole area: a box of 2 x 2 x 2 gives 12 and a factor of 1 / 24.
    const CZVector3 size = m_box.GetSize() * (1 / m_sceneRadius);
    const float surface = size.x * size.y + size.y * size.z + size.x * size.z;
    m_ambient = surface > 0 ? m_ambient * (0.5f / surface) : CZVector3();
    Refine(settings.lightCacheFilter ? 3 : 1);
}

// Interpolates a finer grid from the coarse one: linearly along the axis of a light's direction, with a
// smooth curve across it.
void CZRTLightCache::Refine(int level) {
    // Splits each coarse cell into as many steps as fit within kMostSamples and the level. With 21
    // samples and level 3, (100 - 21) / 20 = 3 gives 4 steps and 20 * 4 + 1 = 81 fine samples.
    // From 51 samples on there is one step, and the grid is just smoothed.
    const int most = std::max({m_coarse.counts[0], m_coarse.counts[1], m_coarse.counts[2]});
    const int steps = std::clamp((kMostSamples - most) / (most - 1), 0, level) + 1;
    int counts[3];
    for (int a = 0; a < 3; a++) counts[a] = (m_coarse.counts[a] - 1) * steps + 1;
    m_fine.Resize(counts);
    m_fine.cellSize = m_coarse.cellSize / float(steps);
    m_fine.origin = m_coarse.origin;

    std::vector<Taps> straight[3], smooth[3];
    for (int a = 0; a < 3; a++) {
        const int last = m_coarse.counts[a] - 1;
        for (int i = 0; i < counts[a]; i++) {
            const int base = std::min(i / steps, last - 1);
            const float t = float(i - base * steps) / float(steps), s = 1 - t;
            // These are the weights of a cubic B-spline: 1/6, 4/6, 1/6 and 0 at t = 0, and 1/48,
            // 23/48, 23/48 and 1/48 halfway. The third is what remains, so they add up to 1.
            const float w0 = s * s * s / 6, w1 = (3 * t * t * t - 6 * t * t + 4) / 6, w3 = t * t * t / 6;
            Taps taps{{}, {w0, w1, 1 - (w0 + w1 + w3), w3}};
            for (int k = 0; k < 4; k++) taps.index[k] = std::clamp(base - 1 + k, 0, last);
            smooth[a].push_back(taps);
            straight[a].push_back({{base, base + 1, base, base}, {s, t, 0, 0}});
        }
    }

    for (int z = 0; z < counts[2]; z++) {
        for (int y = 0; y < counts[1]; y++) {
            for (int x = 0; x < counts[0]; x++) {
                CZRTLightCacheCell& cell = m_fine.cells[m_fine.GetIndex(x, y, z)];
                AddInterpolated(m_coarse, straight[0][x], smooth[1][y], smooth[2][z], 0, &cell);
                AddInterpolated(m_coarse, smooth[0][x], straight[1][y], smooth[2][z], 1, &cell);
                AddInterpolated(m_coarse, smooth[0][x], smooth[1][y], straight[2][z], 2, &cell);
            }
        }
    }
}

// ---- Lookups

CZVector3 CZRTLightCache::Lookup(const CZVector3& point, const CZVector3& normal) const {
    if (m_fine.cells.empty()) return {};
    int index[3];
    float share[3], axes[3];
    m_fine.Locate(point, index, share);
    // A normal of (0, 1, 0) puts all weight on the Y axis and reads light[3], the light that
    // travels towards -Y.
    GetAxisWeights(normal, axes);
    CZVector3 sum;
    for (int corner = 0; corner < 8; corner++) {
        float weight = 1;
        int at[3];
        for (int a = 0; a < 3; a++) {
            const int upper = corner >> a & 1;
            at[a] = index[a] + upper;
            weight *= upper ? share[a] : 1 - share[a];
        }
        const CZRTLightCacheCell& cell = m_fine.cells[m_fine.GetIndex(at[0], at[1], at[2])];
        // A surface receives the light that travels against its normal.
        for (int a = 0; a < 3; a++) sum += cell.light[2 * a + (normal[a] >= 0)] * (axes[a] * weight);
    }
    return sum * m_lookupFactor;
}

void CZRTLightCache::SetBrightness(float brightness) {
    // Lookup applies the factor, so a change needs no new tracing. Negative values and NaN count
    // as 1 too.
    m_lookupFactor = brightness > 0 ? brightness : 1;
}

void CZRTLightCache::Release() {
    m_coarse = m_fine = {};
}
