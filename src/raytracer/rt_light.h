// One light source of the ray tracer: a light of the scene, an emissive shape, or the sun or the sky behind a
// portal.
//
// The scene's thread sets lights up and emits photons; workers only read them, for light and shadow rays.
#pragma once

#include <cstdint>
#include <vector>

#include "core/box.h"
#include "core/hit_differentials.h"
#include "core/random.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "scene/light_source_info.h"

class CZCamera;
class CZHalton;
class CZKdTreeTraversalState;
class CZObject;
class CZRTShape;
class CZRTSunSky;
class CZRTThreadContext;
struct CZRTRay;
struct CZRTSettings;

// Distances derived from the size of the scene's box and its distance from the origin.
struct CZRTSceneExtent {
    float smallMargin = 1e-6f;   // offset at which reflected and transmitted rays start
    float shadowMargin = 1e-4f;  // distance from the point at which its shadow rays end
    float reach = 100;           // farther than anything
    float startMargin = 1e-6f;   // offset at which photons and rays for ambient occlusion start
};

// The number of light bits in pixel records.
constexpr int kZMaxRTLights = 29;
// A window to the sky uses several of these bits, if free: one for each of its parts, which gives soft
// shadows.
constexpr int kZMostSkyParts = 12;

class CZRTLight {
public:
    // For a light of the scene, for an emissive shape, and for a portal to the sun or the sky.
    explicit CZRTLight(CZObject* light);
    explicit CZRTLight(CZRTShape* emitter);
    CZRTLight(CZRTShape* portal, const CZRTSunSky* sunSky, bool isSun);

    CZObject* GetSource() const;  // null if deleted
    bool IsEmitter() const { return m_kind == kEmitter; }
    bool IsSky() const { return m_kind == kSky; }
    bool CastsShadow() const;

    // The bits in pixel records that tell whether the light, or each of its parts, reaches the pixel.
    void SetBits(int first, int count);
    int GetPartCount() const { return m_partCount; }
    uint32_t GetBits() const { return ((1u << m_partCount) - 1) << m_firstBit; }
    uint32_t GetBit(int part) const { return 1u << (m_firstBit + part); }

    // Before each render that rebuilds the lights: set up all of them, then distribute the light paths by
    // their power.
    void Setup(const CZRTSettings& settings, CZCamera* camera, const CZRTSceneExtent& extent);
    float GetAveragePower() const { return m_averagePower; }
    void SetPathShare(float totalPower, int paths);
    int GetPathBudget() const { return m_pathBudget; }

    // Whether the source has changed since Setup: HasMoved checks its place, shape, size, cone and shadow,
    // HasChanged its colour and power.
    bool HasMoved() const;
    bool HasChanged() const;

    // ---- Light tracing

    int photonsEmitted = 0;  // reset it before each pass
    void EmitPhoton(CZHalton* sequence, float nearLimit, CZRTRay* ray);

    // ---- Shading

    // The light that a point receives from the light's centre, a unit vector towards it, and the part of the
    // hemisphere that the light covers (1 for a point). Returns false when there is no light.
    bool Illuminate(const CZVector3& point, CZVector3* radiance, CZVector3* direction, float* weight) const;
    // Makes a ray from the light, or from one of its parts, to the point; false when no light can reach it.
    // cull skips lights behind the surface.
    bool MakeShadowRay(const CZHitAttributes& hit, bool cull, int part, CZRTRay* ray,
                       CZKdTreeTraversalState* state) const;
    // Makes rays from sampled points of the light, in the context's batch. Returns their number.
    int MakeLightSampleRays(const CZHitAttributes& hit, bool cull, int round, int samplerIndex,
                            CZRTThreadContext* context, CZKdTreeTraversalState* state) const;
    // Sets the colour and weight of a ray that reaches its point.
    void IlluminateRay(CZRTRay* ray) const;

private:
    enum EKind { kPoint, kSpot, kDirectional, kEmitter, kSun, kSky };

    // The state of the source at Setup.
    struct Seen {
        int pose = -1;
        int geometry = -1;
        int look = -1;
        float cone = -1;
        float size = -1;
        bool castsShadow = false;
        CZVector3 direction;
        bool operator==(const Seen& other) const;
    };
    Seen Look() const;

    void SetupLight(const CZRTSettings& settings, CZCamera* camera);
    void SetupEmitter(CZCamera* camera);
    void SetupPortal(CZCamera* camera);
    // Sets the light's intensity, defined at a distance, and its apparent size.
    void SetAppearance(float distance, float distanceFactor, float area);

    // The fraction of a hemisphere that the light covers at a distance.
    float GetCover(float distance) const;
    // The factor from the base power to the light at a distance. weight is the same as in Illuminate.
    float GetScale(float distance, float* weight) const;
    // Applies a spot's falloff, by the cosine of the angle to its axis. Returns false outside of the cone.
    bool ApplyCone(float cosine, float* scale, float* weight) const;
    float GetConeShare(float cosine) const;
    bool IsInCone(const CZRTRay& ray) const;

    // Makes a shadow ray from a point of the light.
    bool AimAtSurface(const CZVector3& from, const CZHitAttributes& hit, bool cull, float nearLimit,
                      CZRTRay* ray) const;
    bool MakeEmitterRay(const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                        CZKdTreeTraversalState* state) const;
    bool MakeSunRay(const CZVector3& direction, const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                    CZKdTreeTraversalState* state) const;
    bool MakeSkyRay(const CZHitAttributes& from, const CZHitAttributes& hit, bool cull, CZRTRay* ray) const;
    // Makes one of the rays of MakeLightSampleRays, from random numbers in [0, 1].
    bool MakeSampleRay(const CZHitAttributes& hit, bool cull, float a, float b, CZRandom* random,
                       CZRTRay* ray, CZKdTreeTraversalState* state) const;
    // Intersects a ray from a point with the light's own shape. Returns whether it hits the front.
    bool HitShape(const CZVector3& from, const CZVector3& direction, CZKdTreeTraversalState* state,
                  float* distance) const;
    // A direction within the disc of the sun, for random numbers in [0, 1].
    CZVector3 GetSunDirection(float u, float v) const;
    void Emit(const CZVector3& from, const CZVector3& direction, float nearLimit, const CZVector3& power,
              CZRTRay* ray);
    void EmitFromShape(CZHalton* sequence, float nearLimit, CZRTRay* ray);

    CZEntityAddr m_source;
    EKind m_kind;
    CZLightSourceInfo m_info;
    CZRTShape* m_shape = nullptr;
    const CZRTSunSky* m_sunSky = nullptr;
    Seen m_seen;

    int m_firstBit = 0;
    int m_partCount = 1;
    std::vector<CZHitAttributes> m_skyPoints;  // one in each part of the window

    float m_radiusSquared = 1;  // of the scene
    float m_reach = 100;
    float m_margin = 1e-4f;
    float m_size = 0;
    float m_innerCosine = 1;
    bool m_isFlat = false;
    bool m_glowsOnBothSides = false;
    float m_sidesFactor = 1;   // a shape's surface divided by its average visible area
    float m_apparentArea = 0;  // 0 for a point
    float m_innerRadius = 0;   // of a ball around the bulb in a lampshade
    CZBox3D m_surroundings;    // of a shape, in its own frame
    float m_normalizer = 1;
    CZVector3 m_basePower;

    // The power of the photons. For the sky it depends on the region: zenith, horizon or ground.
    CZVector3 m_power;
    float m_averagePower = 0;
    CZVector3 m_pathPower;
    CZVector3 m_skyPathPower[3];
    int m_pathBudget = 0;
    CZRandom m_random;
};
