// A cloud of particles as the geometry of a shape: a fountain, smoke, sparks.
//
// It holds the settings of the particles, and draws each one as a small mesh in the material of the shape.
// The particles themselves belong to the linked simulator; without one, there are none. To other code they
// appear as vertices, one for each possible particle, which can be moved.
#pragma once

#include <algorithm>
#include <vector>

#include "animation/particle_template.h"
#include "core/scalar.h"
#include "entity/param_table.h"
#include "geometry/geometry.h"

class CZParticleSimulator;
class CZPersistContext;
struct CZParticle;

constexpr int kZParamParticleRate = 40301000;
constexpr int kZParamParticleMinLifetime = 40301001;
constexpr int kZParamParticleMaxLifetime = 40301002;
constexpr int kZParamParticleMinSpeed = 40301004;
constexpr int kZParamParticleMaxSpeed = 40301005;
constexpr int kZParamParticleCone = 40301006;
constexpr int kZParamParticleConeAngle = 40301007;
constexpr int kZParamParticleMultiplier = 40301008;
constexpr int kZParamParticleSize = 40301009;
constexpr int kZParamParticleSpinSpeed = 40301010;
constexpr int kZParamParticleGravity = 40301011;
constexpr int kZParamParticleInheritance = 40301012;
constexpr int kZParamParticleShape = 40301013;
constexpr int kZParamParticleActive = 40301015;  // switches the simulator

struct CZParticleSettings {
    float rate = 100;  // per second
    float minLifetime = 3;
    float maxLifetime = 5;
    float minSpeed = 2.5f;
    float maxSpeed = 3;
    bool isCone = true;  // in a cone about the emitter's Y axis, not just along it
    float coneAngle = kZPi / 4;
    int countMultiplier = 1;  // only for cones
    float size = 1;
    float spinSpeed = 360;  // degrees per second
    CZVector3 gravity{0, -1, 0};
    float velocityInheritance = 0.5f;  // fraction of the emitter's velocity
    int shape = 0;                     // for ZMakeParticleTemplate
};

class CZParticleSystem
    : public CZTabledClass<CZParticleSystem, CZGeometry, kZClassParticleSystem, kZTagParticleSystem> {
public:
    static const CZParamRow* FindParam(int id);
    ~CZParticleSystem() override;
    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    void ClearCustomParams() override;
    // Whether the stream is so old that the simulator stores the settings of its particles.
    static bool IsInSimulator(const CZPersistContext& stream);
    CZEntity* FindParamOfOldStream(const CZIStream& stream, int* id) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) override;
    void BeginAccess(unsigned mode) override;
    void EndAccess() override;
    bool IsGenerated() const override { return true; }
    void SetFrozen(bool on) override {}

    const CZParticleSettings& GetSettings() const { return m_settings; }
    // The greatest number of live particles.
    int GetPoolSize() const;
    // The pose of the shape that shows the system; null when there is none.
    CZFullKS* GetEmitterKS() const;

    // For the simulator.
    CZParticleSimulator* GetSimulator() const { return m_simulator; }
    void SetSimulator(CZParticleSimulator* simulator);
    void CopyVerticesToParticles(std::vector<CZParticle>* particles) const;
    void MarkParticlesMoved();

private:
    void RefreshVertices();
    bool BindTexture(const CZCameraOptions& options, CZMaterial* material, IZGraphPort3D* port) const;
    void DrawParticles(CZMaterial* material, bool isTextured, IZGraphPort3D* port) const;
    void DrawForceFields(IZGraphPort3D* port) const;

    template <auto value>
    const auto& Get() const {
        return m_settings.*value;
    }
    template <auto value, class T = std::remove_cvref_t<decltype(CZParticleSettings().*value)>>
    void Store(const T& given) {
        m_settings.*value = given;
    }
    void SetRate(float rate);
    void SetMinLifetime(float seconds);
    void SetMaxLifetime(float seconds);
    void SetMinSpeed(float speed);
    void SetMaxSpeed(float speed);
    void SetCountMultiplier(int multiplier);
    void SetConeAngle(float radians) { m_settings.coneAngle = std::clamp(radians, 0.0f, 2 * kZPi); }
    void SetSize(float size) { m_settings.size = std::max(size, 0.0f); }
    void SetShape(int shape);
    bool IsSimulating() const;
    void SetSimulating(bool on);

    CZParticleSettings m_settings;
    std::vector<CZParticleVertex> m_template;  // created on first use
    CZParticleSimulator* m_simulator = nullptr;
    bool m_verticesStale = false;
    bool m_refreshing = false;
};
