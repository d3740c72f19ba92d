// One source of light as the ray tracer uses it: a light of the scene, a shape that shines, or the sun or the
// sky behind a portal.
//
// The thread of the scene sets lights up and emits photons; workers ask for light and shadow rays, and only
// read.
#pragma once

#include <cstdint>
#include <vector>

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

// Lengths that follow from the largest side of the scene's box.
struct CZRTSceneExtent {
    float smallMargin = 1e-6f;   // where secondary rays start
    float shadowMargin = 1e-4f;  // how far before a point its shadow rays end
    float reach = 100;           // beyond everything
};

// Pixel records have a bit for each light.
constexpr int kZMaxRTLights = 29;
// A window of the sky takes several of them where they are free, one for each of its parts: that makes its
// shadows soft.
constexpr int kZMostSkyParts = 12;

class CZRTLight {
public:
    // A light of the scene; a shape that shines; a portal that lets the sun or the sky in.
    explicit CZRTLight(CZObject* light);
    explicit CZRTLight(CZRTShape* emitter);
    CZRTLight(CZRTShape* portal, const CZRTSunSky* sunSky, bool isSun);

    CZObject* GetSource() const;  // null once it is gone
    CZRTShape* GetShape() const { return m_shape; }
    bool IsEmitter() const { return m_kind == kEmitter; }
    bool IsSky() const { return m_kind == kSky; }
    bool CastsShadow() const;

    // The bits of pixel records that tell whether the light, or each of its parts, reaches them.
    void SetBits(int first, int count);
    int GetPartCount() const { return m_partCount; }
    uint32_t GetBits() const { return ((1u << m_partCount) - 1) << m_firstBit; }
    uint32_t GetBit(int part) const { return 1u << (m_firstBit + part); }

    // Before each render that rebuilds the lights: set all up, then share the light paths by their power.
    void Setup(const CZRTSettings& settings, CZCamera* camera, const CZRTSceneExtent& extent);
    float GetAveragePower() const { return m_averagePower; }
    void SetPathShare(float totalPower, int paths);
    int GetPathBudget() const { return m_pathBudget; }

    // Whether the source has changed since Setup: its place, shape, size, cone or shadow; its colour or
    // power.
    bool HasMoved() const;
    bool HasChanged() const;

    // ---- Light tracing

    int photonsEmitted = 0;  // reset before each
    void EmitPhoton(CZHalton* sequence, float nearLimit, CZRTRay* ray);

    // ---- Shading

    // What arrives at a point from the light's centre, from where (a unit vector towards the light) and how
    // large the light appears there. False for nothing.
    bool Illuminate(const CZVector3& point, CZVector3* radiance, CZVector3* direction, float* weight) const;
    // A ray from the light, or from a part of it, to the point; false when the point can't get any light.
    // cull leaves out lights behind the surface.
    bool MakeShadowRay(const CZHitAttributes& hit, bool cull, int part, CZRTRay* ray,
                       CZKdTreeTraversalState* state) const;
    // The same from sampled points of the light, into the context's batch. Answers their number.
    int MakeLightSampleRays(const CZHitAttributes& hit, bool cull, int round, int samplerIndex,
                            CZRTThreadContext* context, CZKdTreeTraversalState* state) const;
    // The colour and the weight of such a ray that reaches its point.
    void IlluminateRay(CZRTRay* ray) const;

private:
    enum EKind { kPoint, kSpot, kDirectional, kEmitter, kSun, kSky };

    // What the change counters were at Setup.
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
    // How much the light gives at a distance from which it was described, and how large it looks.
    void SetAppearance(float distance, float distanceFactor, float area);

    // The share of a half sphere that the light covers at a distance.
    float GetCover(float distance) const;
    // How much of the base power arrives at a distance, and the weight that goes with it.
    float GetScale(float distance, float* weight) const;
    // The same for a spot, by the cosine of the direction from its axis. False outside of its cone.
    bool ApplyCone(float cosine, float* scale, float* weight) const;
    float GetConeShare(float cosine) const;
    bool IsInCone(const CZRTRay& ray) const;

    // A shadow ray from a point of the light.
    bool AimAtSurface(const CZVector3& from, const CZHitAttributes& hit, bool cull, float nearLimit,
                      CZRTRay* ray) const;
    bool MakeEmitterRay(const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                        CZKdTreeTraversalState* state) const;
    bool MakeSunRay(const CZVector3& direction, const CZHitAttributes& hit, bool cull, CZRTRay* ray,
                    CZKdTreeTraversalState* state) const;
    bool MakeSkyRay(const CZHitAttributes& from, const CZHitAttributes& hit, bool cull, CZRTRay* ray) const;
    // One ray of MakeLightSampleRays, for random numbers in [0, 1].
    bool MakeSampleRay(const CZHitAttributes& hit, bool cull, float a, float b, CZRandom* random,
                       CZRTRay* ray, CZKdTreeTraversalState* state) const;
    // Where a ray from a point meets the front of the light's own shape; false when it doesn't.
    bool HitShape(const CZVector3& from, const CZVector3& direction, CZKdTreeTraversalState* state,
                  float* distance) const;
    // Within the disc of the sun, for random numbers in [0, 1].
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
    float m_sidesFactor = 1;   // a shape's surface against what is seen of it on average
    float m_apparentArea = 0;  // 0 for a point
    float m_normalizer = 1;
    CZVector3 m_basePower;

    // Photons. The sky's power depends on where they come from: zenith, horizon or ground.
    CZVector3 m_power;
    float m_averagePower = 0;
    CZVector3 m_pathPower;
    CZVector3 m_skyPathPower[3];
    int m_pathBudget = 0;
    CZRandom m_random;
};
