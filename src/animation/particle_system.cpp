/*
 * Shows a cloud of particles as the geometry of a shape: it keeps their settings, draws them, and
 * lets other code edit them as vertices. The linked simulator owns the particles and calls
 * MarkParticlesMoved after a change, which only sets a stale flag; the next BeginAccess that
 * touches vertices copies the particles into them. EndAccess reports edited positions to the
 * simulator, which can take them back through CopyVerticesToParticles. Drawing skips the vertices
 * and reads the simulator's particles directly, with one small mesh that is built on demand and
 * dropped whenever the shape may have changed.
 */
#include "animation/particle_system.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>

#include "animation/particle_simulator.h"
#include "core/matrix4.h"
#include "core/persist_context.h"
#include "core/plane_and_lines.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "entity/universe_mgr.h"
#include "material/material.h"
#include "render_gl/glsl_library.h"
#include "render_gl/graph_port.h"
#include "render_gl/shader_program.h"
#include "scene/camera.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

namespace {

// The rate, lifetime and multiplier are limited together, to stay below this number.
constexpr float kMaxParticles = 5000;
// These three limits hold where the other two factors multiply to zero, so that the shared limit
// gives no bound.
constexpr float kMaxRateAlone = 1000;
constexpr float kMaxLifetimeAlone = 50;
constexpr int kMaxMultiplierAlone = 10;

constexpr unsigned kTemplateBound = 7;  // for the shape's number in streams

// Returns how large one factor may be when the other two multiply to product. With a multiplier of
// 4 and a lifetime of 5 the product is 20, so the rate may reach 5000 / 20 = 250. A product of
// zero would divide by zero and takes the fixed limit instead.
float ShareOfParticles(float product, float limitAlone) {
    return product == 0 ? limitAlone : kMaxParticles / product;
}

enum TextureUnit { kPictureUnit = 0, kSphereMapUnit = 1, kEnvironmentUnit = 2 };

}  // namespace

CZParticleSystem::~CZParticleSystem() {
    // The simulator must let go of this object before it is destroyed, or it would keep a dangling
    // pointer.
    SetSimulator(nullptr);
}

void CZParticleSystem::Reset() {
    SetSimulator(nullptr);
    m_template = {};
    CZGeometry::Reset();
}

// The link to the simulator isn't copied, so the copy shows no particles until it gets a simulator
// of its own. The source must be a particle system, as the cast isn't checked.
void CZParticleSystem::CopyEntityDataFrom(CZEntity* source) {
    CZGeometry::CopyEntityDataFrom(source);
    m_settings = static_cast<CZParticleSystem*>(source)->m_settings;
    m_template.clear();
}

void CZParticleSystem::CopyFrom(CZEntity* source) {
    // This also empties the template, so the shape copied below gets a new mesh at the next Draw.
    ClearCustomParams();
    CopyGeometryFrom(static_cast<CZParticleSystem*>(source));
    m_settings = static_cast<CZParticleSystem*>(source)->m_settings;
}

void CZParticleSystem::ClearCustomParams() {
    m_template.clear();
    CZGeometry::ClearCustomParams();
}

// ---- The record. Values are stored as read, without the limits of the setters

bool CZParticleSystem::IsInSimulator(const CZPersistContext& stream) {
    return stream.IsVersionAtMost(1, 0, 835);
}

// Old systems had an on switch, like processors, and their own colour, which is now that of the shape's
// material.
CZEntity* CZParticleSystem::FindParamOfOldStream(const CZIStream& stream, int* id) {
    // This number lies in the gap between the ids for the maximum lifetime and the minimum speed.
    // A new parameter must not take it, as old streams would still redirect it to the material.
    constexpr int kOldColor = 40301003;
    if (!IsInSimulator(stream)) return this;
    // The caller gets its answer in two parts: the id is rewritten in place, and the returned
    // entity is the one that has that parameter.
    if (*id == kZParamProcessorActive) *id = kZParamParticleActive;
    const CZEntity* owner = GetFirstOwner();
    CZMaterial* material = *id == kOldColor && owner ? owner->GetMaterial() : nullptr;
    if (!material) return this;
    *id = kZParamMaterialColor;
    return material;
}

int CZParticleSystem::WriteData(CZOStream& stream) {
    const int status = CZGeometry::WriteData(stream);
    if (ZFailed(status)) return status;
    const CZParticleSettings& s = m_settings;
    // The order here and in ReadData must stay the same. ReadData takes these six one by one,
    // because old streams have a colour between the third and the fourth.
    const float first[] = {s.rate,     s.minLifetime, s.maxLifetime,
                           s.minSpeed, s.maxSpeed,    s.velocityInheritance};
    stream.WriteFloats(first, int(std::size(first)));
    stream.WriteBool(s.isCone);
    stream.WriteFloat(s.coneAngle);
    stream.WriteInt(s.countMultiplier);
    stream.WriteFloat(s.size);
    stream.WriteFloat(s.spinSpeed);
    s.gravity.Write(stream);
    stream.WriteBoundedValue(kTemplateBound, unsigned(s.shape));
    return stream.GetStatus();
}

int CZParticleSystem::ReadData(CZIStream& stream) {
    const bool isOld = IsInSimulator(stream);
    // Old streams hold these settings within the simulator's record, so there is no geometry part
    // to read first.
    const int status = isOld ? int(kZDone) : CZGeometry::ReadData(stream);
    if (ZFailed(status)) return status;

    // Read into a local copy, so that a failed stream leaves the current settings as they were.
    CZParticleSettings s;
    for (float* value : {&s.rate, &s.minLifetime, &s.maxLifetime}) stream.ReadFloat(value);
    if (isOld) {
        // Apply the particles' old colour to the shape's material.
        CZColor color;
        // The colour is read even if there is no material to receive it; otherwise the values
        // after it would be read from the wrong place.
        const bool hasColor = !ZFailed(color.Read(stream));
        const CZEntity* owner = GetFirstOwner();
        CZMaterial* material =
            owner && owner->IsObject() ? static_cast<const CZObject*>(owner)->GetMaterial() : nullptr;
        if (hasColor && material) material->SetActiveColor(color);
    }
    for (float* value : {&s.minSpeed, &s.maxSpeed, &s.velocityInheritance}) stream.ReadFloat(value);
    stream.ReadBool(&s.isCone);
    stream.ReadFloat(&s.coneAngle);
    stream.ReadInt(&s.countMultiplier);
    stream.ReadFloat(&s.size);
    stream.ReadFloat(&s.spinSpeed);
    s.gravity.Read(stream);
    unsigned shape = 0;
    stream.ReadBoundedValue(kTemplateBound, &shape);
    if (ZFailed(stream.GetStatus())) return stream.GetStatus();
    // Limits the number to the last shape, 6, since it is later used to choose a mesh.
    s.shape = int(std::min(shape, unsigned(kZParticleShapeCount - 1)));
    m_settings = s;
    m_template.clear();
    return kZDone;
}

// ---- The simulator

int CZParticleSystem::GetPoolSize() const {
    // The defaults give 100 * 5 = 500 particles, and a cone with multiplier 3 gives 1500. The
    // product is a double and is cut to 5000 before the conversion, because settings from a stream
    // haven't passed the setters and could overflow an int. A fraction rounds up, so a rate of 0.5
    // for one second still has room for one particle. Negative and NaN products give 0.
    double count = double(m_settings.rate) * m_settings.maxLifetime;
    if (m_settings.isCone) count *= m_settings.countMultiplier;
    return count > 0 ? int(std::min(std::ceil(count), double(kMaxParticles))) : 0;
}

CZFullKS* CZParticleSystem::GetEmitterKS() const {
    // Only the first owner counts. If several shapes share the system, its vertices are relative
    // to the first one.
    const CZEntity* owner = GetFirstOwner();
    const auto* shape = ZCastTo<CZShape>(owner);
    return shape ? shape->GetKS() : nullptr;
}

void CZParticleSystem::SetSimulator(CZParticleSimulator* simulator) {
    if (simulator == m_simulator) return;
    // The member changes before the old simulator is told, so if that call leads back here, the
    // new link is already in place. The new simulator isn't notified; whoever links it must set
    // its side.
    CZParticleSimulator* old = std::exchange(m_simulator, simulator);
    if (old) old->SetParticleSystem(nullptr);
}

// The change counters move at once, so that observers notice the new picture; the vertices are only updated
// when they are accessed.
void CZParticleSystem::MarkParticlesMoved() {
    // Stays set through any number of simulation steps, so that they cost one refresh at most,
    // when somebody looks.
    m_verticesStale = true;
    m_positionCount++;
    ForceRegeneration();
}

// ---- The particles as vertices, in the frame of the shape

void CZParticleSystem::BeginAccess(unsigned mode) {
    CZGeometry::BeginAccess(mode);

    // Even code that only writes some vertices relies on the others.
    constexpr unsigned kTouchesVertices = kZGeomReadMask | kZGeomWritePositions | kZGeomWriteVertexColors;
    // RefreshVertices opens an access of its own, and m_refreshing keeps that one from starting
    // another refresh. An access that touches neither positions nor colours leaves the vertices
    // stale for a later one.
    if (m_simulator && m_verticesStale && !m_refreshing && (mode & kTouchesVertices)) RefreshVertices();
}

void CZParticleSystem::EndAccess() {
    // Tells the simulator that other code has moved the vertices. Writes by RefreshVertices don't
    // count, as they come from the particles themselves. The mode is looked up before the base
    // class ends the access.
    if (m_simulator && !m_refreshing && (GetAccessMode() & kZGeomWritePositions))
        m_simulator->SetPositionsEdited(true);
    CZGeometry::EndAccess();
}

void CZParticleSystem::RefreshVertices() {
    // Needs a simulator, which BeginAccess has checked.
    m_refreshing = true;
    const std::vector<CZParticle>& particles = m_simulator->GetParticles();
    // The vertices only grow in number: with 500 particles and 300 vertices, 200 are added at the
    // end. Surplus vertices are kept and not updated. Topology access is requested only when some
    // are missing.
    const int missing = int(particles.size()) - GetVertexCount();
    {
        CZGeometryAccess access(this, kZGeomWritePositions | (missing > 0 ? kZGeomWriteTopology : 0u) |
                                          (HasVertexColors() ? kZGeomWriteVertexColors : 0u));
        if (missing > 0) InsertVertices(missing, GetVertexCount());

        // Dead particles are placed at the first live one.
        const CZFullKS* emitter = GetEmitterKS();
        // Particles live in the frame that contains the emitter, vertices in the emitter's own.
        // Without an emitter the positions are used unchanged.
        const auto toLocal = [emitter](CZVector3 position) {
            if (emitter) emitter->InverseTransformPointInPlace(&position);
            return position;
        };
        const auto live = std::find_if(particles.begin(), particles.end(),
                                       [](const CZParticle& particle) { return particle.alive; });
        // At that place the unused vertices don't enlarge the extent of the cloud. If no particle
        // is alive, they all go to the origin.
        const CZVector3 rest = live != particles.end() ? toLocal(live->position) : CZVector3();
        const size_t count = std::min(particles.size(), m_positions.size());
        for (size_t i = 0; i < count; ++i)
            m_positions[i] = particles[i].alive ? toLocal(particles[i].position) : rest;
        for (size_t i = 0; i < std::min(count, m_colors.size()); ++i)
            m_colors[i] = ZColorToBytes(particles[i].color);
    }
    // The flags change only after the access above has closed. Its EndAccess must still see
    // m_refreshing, or the simulator would take the refresh for an edit.
    m_verticesStale = m_refreshing = false;
    m_simulator->SetPositionsEdited(false);
}

void CZParticleSystem::CopyVerticesToParticles(std::vector<CZParticle>* particles) const {
    const CZFullKS* emitter = GetEmitterKS();
    // The reverse of RefreshVertices, for positions alone: colours and the alive flags stay as
    // they are. Without an emitter nothing is copied.
    if (!emitter) return;
    const size_t count = std::min(particles->size(), m_positions.size());
    for (size_t i = 0; i < count; ++i) emitter->TransformPoint(m_positions[i], &(*particles)[i].position);
}

// ---- Drawing

void CZParticleSystem::Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!port || !m_simulator || !owner->GetKS()) return;
    // May still be null if the options have no default either; BindTexture then chooses plain
    // drawing.
    CZMaterial* material = owner->GetMaterial() ? owner->GetMaterial() : options.defaultMaterial;
    if (m_template.empty()) m_template = ZMakeParticleTemplate(m_settings.shape);

    // Particles are placed in the frame that contains their emitter.
    const bool isTextured = BindTexture(options, material, port);
    // The shape's transform is in effect when Draw is called. It is taken off for the particles
    // and force fields and must be put back for the caller. The texture is bound before this, as
    // DrawParticles asks the port for its unit and matrix.
    owner->GetKS()->PopTransform(port);
    DrawParticles(material, isTextured, port);
    if (options.HasDisplayFlag(kZDisplayGuides)) DrawForceFields(port);
    owner->GetKS()->PushTransform(port);
}

// Binds the texture. Returns whether there is one.
bool CZParticleSystem::BindTexture(const CZCameraOptions& options, CZMaterial* material,
                                   IZGraphPort3D* port) const {
    const int viewMode = options.camera ? options.camera->GetViewMode() : int(kZViewDefault);
    // The material's null check comes first because the last condition uses it. Without a camera
    // the mode is kZViewDefault, which is drawn plain too.
    const bool isPlain = !material || options.passIndex != 0 || viewMode == kZViewWireframe ||
                         viewMode == kZViewDefault ||
                         (viewMode == kZViewByMaterial && material->GetLightingModel() == kZModelWireframe);
    if (isPlain) {
        port->UnbindAllTextures();
        return false;
    }
    material->DisableTextureUnit(kSphereMapUnit, options, port);
    material->DisableTextureUnit(kEnvironmentUnit, options, port);
    if (material->IsTextureUnitReady(kPictureUnit, options) &&
        material->BindTextureUnit(kPictureUnit, options, port))
        return true;
    // Binding may have failed halfway, so the unit is switched off before the particles are drawn
    // in plain colour.
    material->DisableTextureUnit(kPictureUnit, options, port);
    return false;
}

void CZParticleSystem::DrawParticles(CZMaterial* material, bool isTextured, IZGraphPort3D* port) const {
    // A copy, since the texture coordinates may be changed below and m_template has to stay valid
    // for other materials.
    std::vector<CZParticleVertex> vertices = m_template;
    IZShaderProgram* program = nullptr;
    bool isPictureOnly = false;
    if (port->UsesShaderPipeline()) {
        program = port->SelectProgram(isTextured ? kZProgramImage : kZProgramFlat);
        if (!program) return;
    }
    if (program && isTextured) {
        // The program only multiplies, and doesn't transform coordinates; the fixed pipeline handles both
        // itself.
        program->SetInt(kZUniformColorTexture, port->GetTextureUnit(kZTextureColor));
        // Where the picture should replace the colour, the particles are drawn white, so that
        // multiplying leaves the picture as it is. Their alpha is kept, so they can still fade.
        // The material can't be null here, as BindTexture returns false without one.
        isPictureOnly = material->GetPlacement().GetTextureMode() != kZPictureMultiplies;
        const CZMatrix4 placement = port->GetTextureMatrix(kZTextureColor);
        for (CZParticleVertex& vertex : vertices) {
            CZVector3 uv(vertex.uv.x, vertex.uv.y, 0);
            uv.TransformPoint(placement);
            vertex.uv = {uv.x, uv.y};
        }
    }

    constexpr int kStride = sizeof(CZParticleVertex), kTexCoord = offsetof(CZParticleVertex, uv);
    // The port gets raw offsets, so the layout must be exactly three floats of position and then
    // two of texture coordinates, without padding.
    static_assert(kStride == 20 && kTexCoord == 12);
    unsigned buffer = 0;
    port->CreateVertexBuffer(vertices.data(), vertices.size() * kStride, &buffer);
    // An offset of -1 means that there is no such array; plain particles go without texture
    // coordinates.
    port->SetVertexArrays(buffer, kStride, 0, -1, isTextured ? kTexCoord : -1, -1);

    const unsigned triangles = unsigned(vertices.size() / 3);
    CZMatrix4 place;
    // The mesh is uploaded once, and each live particle is one draw call with its own colour and
    // matrix.
    for (const CZParticle& particle : m_simulator->GetParticles()) {
        if (!particle.alive) continue;
        CZColor color = particle.color;
        if (isPictureOnly) color = {1, 1, 1, color.a};
        program ? program->SetColor(kZUniformFlatColor, color) : port->SetColor(color);

        // Reuse one matrix, as there can be thousands of particles.
        CZMatrix3 turned =
            ZMatrix3FromQuat(ZQuatFromAxisAngleVector(particle.spinAxis, particle.angle * kZPi / 180));
        // Size and rotation share the upper 3x3 part, and the position goes in the last column.
        // Both are overwritten for each particle, so nothing carries over from the one before.
        turned.Scale(particle.size);
        place.SetRotation(turned);
        place.SetColumn(3, particle.position);
        port->PushMatrix();
        port->MultMatrix(place);
        port->DrawArrays(kZPrimTriangles, triangles);
        port->PopMatrix();
    }
    port->EndVertexArrays();
    port->DeleteVertexBuffer(&buffer);
}

void CZParticleSystem::DrawForceFields(IZGraphPort3D* port) const {
    port->SetColor4f(0.5f, 1, 1, 1);
    for (const CZParticleSimulator::ForceField& field : m_simulator->GetForceFields()) {
        const CZBoundingSphere* sphere = CZParticleSimulator::GetFieldSphere(field);
        // Fields without a sphere have no extent that could be shown.
        if (!sphere) continue;
        port->PushMatrix();
        port->TranslateV(sphere->centre);
        ZDrawWireSphere(port, sphere->radius);
        port->PopMatrix();
    }
}

// ---- Parameters. Setters ignore impossible values

const CZParamRow* CZParticleSystem::FindParam(int id) {
    using System = CZParticleSystem;
    using Of = CZParticleSettings;
    // Rows with Store take any value; the others go through a setter that checks it. The active
    // switch isn't in the settings but is passed on to the simulator, so WriteData doesn't save it
    // here.
    static constexpr CZParamRow kRows[] = {
        ZParam<&System::Get<&Of::rate>, &System::SetRate>(kZParamParticleRate),
        ZParam<&System::Get<&Of::minLifetime>, &System::SetMinLifetime>(kZParamParticleMinLifetime),
        ZParam<&System::Get<&Of::maxLifetime>, &System::SetMaxLifetime>(kZParamParticleMaxLifetime),
        ZParam<&System::Get<&Of::minSpeed>, &System::SetMinSpeed>(kZParamParticleMinSpeed),
        ZParam<&System::Get<&Of::maxSpeed>, &System::SetMaxSpeed>(kZParamParticleMaxSpeed),
        ZParam<&System::Get<&Of::isCone>, &System::Store<&Of::isCone>>(kZParamParticleCone),
        ZParam<&System::Get<&Of::coneAngle>, &System::SetConeAngle>(kZParamParticleConeAngle),
        ZParam<&System::Get<&Of::countMultiplier>, &System::SetCountMultiplier>(kZParamParticleMultiplier),
        ZParam<&System::Get<&Of::size>, &System::SetSize>(kZParamParticleSize),
        ZParam<&System::Get<&Of::spinSpeed>, &System::Store<&Of::spinSpeed>>(kZParamParticleSpinSpeed),
        ZParam<&System::Get<&Of::gravity>, &System::Store<&Of::gravity>>(kZParamParticleGravity),
        ZParam<&System::Get<&Of::velocityInheritance>, &System::Store<&Of::velocityInheritance>>(
            kZParamParticleInheritance),
        ZParam<&System::Get<&Of::shape>, &System::SetShape>(kZParamParticleShape),
        ZParam<&System::IsSimulating, &System::SetSimulating>(kZParamParticleActive),
    };
    return ZFindParam<kRows>(id);
}

void CZParticleSystem::SetRate(float rate) {
    // The multiplier counts here even when isCone is off, unlike in GetPoolSize, so turning the
    // cone on later can't break the limit. Rates that are too high are cut; negative ones and NaN
    // are ignored.
    const float product = float(m_settings.countMultiplier) * m_settings.maxLifetime;
    if (rate >= 0) m_settings.rate = std::min(rate, ShareOfParticles(product, kMaxRateAlone));
}

void CZParticleSystem::SetMinLifetime(float seconds) {
    // To move the range 3 to 5 up to 6 to 8, set the maximum first: a minimum of 6 is ignored
    // while the maximum is 5. Going down, the minimum comes first.
    if (seconds >= 0 && seconds <= m_settings.maxLifetime) m_settings.minLifetime = seconds;
}

void CZParticleSystem::SetMaxLifetime(float seconds) {
    const float product = float(m_settings.countMultiplier) * m_settings.rate;
    // Cut first, then compared with the minimum. At a rate of 100 and a multiplier of 2, a request
    // for 60 seconds becomes 5000 / 200 = 25.
    seconds = std::min(seconds, ShareOfParticles(product, kMaxLifetimeAlone));
    if (seconds >= 0 && seconds >= m_settings.minLifetime) m_settings.maxLifetime = seconds;
}

void CZParticleSystem::SetMinSpeed(float speed) {
    // The speeds depend on each other like the lifetimes, so the order of the two calls matters
    // here too.
    if (speed >= 0 && speed <= m_settings.maxSpeed) m_settings.minSpeed = speed;
}

void CZParticleSystem::SetMaxSpeed(float speed) {
    if (speed >= 0 && speed >= m_settings.minSpeed) m_settings.maxSpeed = speed;
}

void CZParticleSystem::SetCountMultiplier(int multiplier) {
    // The number of particles with a multiplier of 1. The defaults give 500 and so a limit of 10;
    // 600 would give 8.33, cut to 8. Less than one particle counts as zero and takes the fixed
    // limit.
    const double single = std::trunc(double(m_settings.maxLifetime) * m_settings.rate);
    const double limit = single == 0 ? kMaxMultiplierAlone : double(kMaxParticles) / single;
    // Settings from a stream can exceed the total already, and then no multiplier fits and the old
    // one stays.
    if (!(limit >= 1)) return;
    multiplier = std::min(multiplier, int(std::min(limit, double(kMaxParticles))));
    if (multiplier >= 1) m_settings.countMultiplier = multiplier;
}

void CZParticleSystem::SetShape(int shape) {
    // An impossible shape isn't ignored but moved to the nearest one: -1 becomes 0, and 9 becomes
    // 6.
    m_settings.shape = std::clamp(shape, 0, kZParticleShapeCount - 1);
    m_template.clear();
}

bool CZParticleSystem::IsSimulating() const {
    return m_simulator && m_simulator->IsActive();
}

void CZParticleSystem::SetSimulating(bool on) {
    // The framework does the switching, so without one, or without a simulator, the request has no
    // effect.
    if (!m_simulator || IsSimulating() == on || !GetFramework()) return;
    if (on)
        GetFramework()->ActivateProcessor(m_simulator);
    else
        GetFramework()->DeactivateProcessor(m_simulator);
}
