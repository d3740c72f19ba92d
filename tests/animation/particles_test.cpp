// Particles: how they are emitted, move and are drawn.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <gtest/gtest.h>

#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "animation/rigid_body_simulator.h"
#include "animation/spring_damper.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "entity/clock.h"
#include "framework/viewer3d.h"
#include "geometry/mesh_primitives.h"
#include "material/image.h"
#include "material/material.h"
#include "persist/stream_reader.h"
#include "platform/system_info.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"
#include "support/records.h"
#include "support/stream_builder.h"
#include "support/viewer_scene.h"

namespace {

// A particle system that is only updated by the test.
class Particles : public testing::Test {
protected:
    // The test plays the part of the running framework: it sets the clock and calls the simulator
    // itself. The end lies far away, since one test steps through more than 100 seconds.
    Particles() {
        framework.clock = framework.Make<CZClock>();
        framework.clock->SetEnd(1000);
        framework.clock->Run();
        shape->SetKSAndGeometry(framework.Make<CZFullKS>(), system);
        shape->SetMaterial(framework.Make<CZMaterial>());
        simulator->Attach(system);
        // Activation takes the emitter's present place as its starting point. Tests that move the
        // shape beforehand activate again, so that the jump does not count as motion.
        simulator->OnActivated();
    }
    // The clock must move before the update, because the simulator works out the elapsed time from
    // it. The status of the update is passed on for tests that expect no work.
    int Step(float seconds) {
        framework.clock->SetTime(framework.clock->GetTime() + seconds);
        return simulator->Update();
    }
    // Returns copies of the living particles, closed up without gaps. An index here equals the one
    // in GetParticles just as long as no dead slot comes before it.
    std::vector<CZParticle> GetLive() {
        std::vector<CZParticle> live;
        for (const CZParticle& particle : simulator->GetParticles())
            if (particle.alive) live.push_back(particle);
        return live;
    }
    void Set(int id, float value) { system->SetParamFloat(id, 0, value); }
    // Emits a single particle without an initial speed.
    void EmitOne() {
        Set(kZParamParticleMinSpeed, 0);
        Set(kZParamParticleMaxSpeed, 0);
        // A rate of 10 over 0.1 seconds makes exactly one particle. The rate then goes back to 0,
        // so later steps move this one without adding more.
        Set(kZParamParticleRate, 10);
        Step(0.1f);
        Set(kZParamParticleRate, 0);
        // A failed assertion leaves just this helper, and the test that called it goes on.
        ASSERT_EQ(GetLive().size(), 1u);
    }
    // The ball is not known to the simulator until a test adds it as a force field.
    CZShape* AddBall(float radius, const CZVector3& position) {
        auto* mesh = framework.Make<CZMeshSphere>();
        mesh->SetParamFloat(kZParamSphereRadius, 0, radius);
        auto* ball = framework.Make<CZShape>();
        ball->SetKSAndGeometry(framework.Make<CZFullKS>(), mesh);
        ball->GetKS()->SetPosition(position);
        return ball;
    }

    // Declared first, since the initializers below create their entities with it.
    CZFrameworkStub framework;
    CZShape* shape = framework.Make<CZShape>();
    CZParticleSystem* system = framework.Make<CZParticleSystem>();
    CZParticleSimulator* simulator = framework.Make<CZParticleSimulator>();
};

}  // namespace

TEST_F(Particles, HaveSettingsWithinLimits) {
    // 500 is what 100 particles per second need when they live for up to 5 seconds.
    EXPECT_EQ(system->GetPoolSize(), 500);
    // The cases build on each other, so their order matters. A rate of 2000 is cut to 1000, but -1
    // is ignored and leaves the 1000. A longest lifetime of 1 is ignored too, being below the
    // shortest of 3, and a shortest lifetime of 6 is ignored because the longest is 5 by then. The
    // speeds guard each other in the same way.
    const struct {
        int id;
        float written, read;
    } cases[] = {
        {kZParamParticleRate, 2000, 1000},         {kZParamParticleRate, -1, 1000},
        {kZParamParticleRate, 100, 100},           {kZParamParticleMaxLifetime, 100, 50},
        {kZParamParticleMaxLifetime, 1, 50},       {kZParamParticleMaxLifetime, 5, 5},
        {kZParamParticleMinLifetime, 6, 3},        {kZParamParticleMinSpeed, 4, 2.5f},
        {kZParamParticleMaxSpeed, 1, 3},           {kZParamParticleConeAngle, -1, 0},
        {kZParamParticleConeAngle, 7, 6.2831853f}, {kZParamParticleSize, -2, 0},
    };
    for (const auto& c : cases) {
        Set(c.id, c.written);
        EXPECT_NEAR(system->GetParamFloat(c.id, 0), c.read, 1e-5f) << c.id << " = " << c.written;
    }
    // Whole numbers are moved to the nearer limit instead: 0 becomes 1 and 50 becomes 10 for the
    // multiplier, 9 becomes 6 and -1 becomes 0 for the shape.
    const struct {
        int id, written, read;
    } counts[] = {{kZParamParticleMultiplier, 0, 1},
                  {kZParamParticleMultiplier, 50, 10},
                  {kZParamParticleShape, 9, 6},
                  {kZParamParticleShape, -1, 0}};
    for (const auto& c : counts) {
        system->SetParamLong(c.id, 0, c.written);
        EXPECT_EQ(system->GetParamLong(c.id, 0), c.read) << c.id << " = " << c.written;
    }
}

TEST_F(Particles, ComeAtTheirRate) {
    // At 100 per second, 0.05 seconds give 5 particles.
    Step(0.05f);
    EXPECT_EQ(GetLive().size(), 5u);
    system->SetParamLong(kZParamParticleMultiplier, 0, 3);
    Step(0.05f);
    // The same 5 are now multiplied by 3, which adds 15 to the first 5.
    EXPECT_EQ(GetLive().size(), 20u);
    // A step of 0.9 seconds still emits in another test, but a whole second is taken as a jump:
    // nothing is emitted and nothing moves.
    EXPECT_EQ(Step(1), kZNothingToDo) << "a jump of the clock is no motion";
    EXPECT_EQ(GetLive().size(), 20u);

    // Without a cone, all particles fly in one direction, and the multiplier is ignored.
    system->SetParamBool(kZParamParticleCone, false);
    Set(kZParamParticleRate, 10);
    // This is worth half a particle, so none appears. The half is kept, and with the next step the
    // sum is 1.01, which gives one.
    Step(0.05f);
    EXPECT_EQ(GetLive().size(), 20u);
    Step(0.051f);
    EXPECT_EQ(GetLive().size(), 21u);
}

TEST_F(Particles, EndSoonAfterTheirRateDoes) {
    // The shortest lifetime has to go first. A longest one of 1 would be ignored while the
    // shortest is still 3.
    Set(kZParamParticleMinLifetime, 1);
    Set(kZParamParticleMaxLifetime, 1);
    Set(kZParamParticleRate, 100);
    // These are 100 seconds, or about a hundred lifetimes, so slots must be reused many times
    // over.
    for (int i = 0; i < 2000; i++) Step(0.05f);
    // With 100 new ones per second that live for one second, about 100 are alive at a time.
    EXPECT_GT(GetLive().size(), 90u);
    Set(kZParamParticleRate, 0);
    // 1.2 seconds are a little more than the lifetime of the last particle.
    for (int i = 0; i < 24; i++) Step(0.05f);
    EXPECT_EQ(GetLive().size(), 0u);
}

TEST_F(Particles, ComeFromAShapeThatGetsThemLater) {
    auto* late = framework.Make<CZParticleSystem>();
    // This takes the place of the fixture's simulator, so that Step and GetLive work on the new
    // one.
    simulator = framework.Make<CZParticleSimulator>();
    simulator->Attach(late);
    simulator->OnActivated();
    // No shape shows the system yet, so there is no place to emit from.
    Step(0.05f);
    EXPECT_EQ(GetLive().size(), 0u);
    // The shape gives up the fixture's system for this one. The simulator has to find the emitter
    // without being attached or activated again.
    shape->SetGeometry(late);
    Step(0.05f);
    EXPECT_GT(GetLive().size(), 0u);
}

TEST_F(Particles, FlyIntoTheConeOfTheirEmitter) {
    // The emitter's y axis points along the world's x axis.
    shape->GetKS()->SetOrientation(CZOrientation::FromAngles({0, 0, -1.5707964f}));
    shape->GetKS()->SetPosition({1, 2, 3});
    // Without this, the move to the new place would add to the speeds that are checked below.
    simulator->OnActivated();
    Set(kZParamParticleConeAngle, 1);
    Step(0.9f);
    ASSERT_EQ(GetLive().size(), 90u);
    // The widest angle between a velocity and the emitter's axis. The cone angle of 1 is measured
    // from side to side, so half of it is the limit, and 90 particles should come close to that.
    float widest = 0;
    for (const CZParticle& particle : GetLive()) {
        EXPECT_TRUE(Near(particle.position, {1, 2, 3}));
        const float speed = particle.velocity.Length();
        EXPECT_TRUE(speed >= 2.499f && speed <= 3.001f) << speed;
        EXPECT_TRUE(particle.lifetime >= 3 && particle.lifetime <= 5);
        // Rounding can bring the quotient slightly above 1, for which acos gives no number.
        widest = std::max(widest, std::acos(std::min(particle.velocity.x / speed, 1.0f)));
    }
    EXPECT_LT(widest, 0.501f);
    EXPECT_GT(widest, 0.4f);
}

TEST_F(Particles, FallAndDie) {
    EmitOne();
    Step(0.1f);
    // The position changes by the velocity from before the step, which was 0. The fall shows one
    // step later: 0.1 seconds at a speed of 0.1 make 0.01.
    EXPECT_TRUE(Near(GetLive()[0].position, {0, 0, 0}));
    EXPECT_TRUE(Near(GetLive()[0].velocity, {0, -0.1f, 0}));
    EXPECT_NEAR(GetLive()[0].angle, 15 + 36, 1e-3f);
    Step(0.1f);
    EXPECT_TRUE(Near(GetLive()[0].position, {0, -0.01f, 0}));
    const float lifetime = GetLive()[0].lifetime;
    int steps = 2;
    // The limit ends the loop if the particle never dies. A lifetime of at most 5 seconds needs
    // about 50 steps.
    for (; !GetLive().empty() && steps < 100; ++steps) Step(0.1f);
    // The particle died during the last step, so it lived through one step less than were counted.
    // The tolerance is a little more than one step.
    EXPECT_NEAR(float(steps - 1) * 0.1f, lifetime, 0.11f);

    // The next particle reuses the slot of the dead one.
    Set(kZParamParticleRate, 10);
    // Slightly more than the 0.1 seconds a particle takes, so that rounding cannot hold it back.
    Step(0.11f);
    EXPECT_TRUE(simulator->GetParticles()[0].alive);
}

TEST_F(Particles, TakeSomeOfTheirEmittersVelocity) {
    shape->GetKS()->SetPosition({100, 0, 0});
    // The place is taken anew, so the jump from 0 to 100 gives the first particles no velocity.
    simulator->OnActivated();
    Set(kZParamParticleMinSpeed, 0);
    Set(kZParamParticleMaxSpeed, 0);
    Step(0.2f);
    for (const CZParticle& particle : GetLive())
        EXPECT_TRUE(Near(particle.velocity, {0, 0, 0})) << "the emitter has been there before";
    // None dies this early, so the slots are filled in order and the old count is the index of the
    // first new particle.
    const size_t old = GetLive().size();
    shape->GetKS()->SetPosition({101, 0, 0});
    Step(0.2f);
    ASSERT_GT(GetLive().size(), old);
    // The emitter moved by 1 in 0.2 seconds, a speed of 5, and particles take half of it.
    EXPECT_TRUE(Near(simulator->GetParticles()[old].velocity, {2.5f, 0, 0}, 1e-3f));
}

TEST_F(Particles, ArePushedOutOfBallsAndPushBack) {
    // The origin, where the particle appears, lies inside the ball: 0.5 from the centre with a
    // radius of 1, so 0.5 deep.
    CZShape* ball = AddBall(1, {0.5f, 0, 0});
    auto* body = framework.Make<CZRigidBodySimulator>();
    simulator->AddForceField(ball);
    EXPECT_EQ(simulator->GetOutputCount(), 1);

    // The body is added after the force field, as can happen in a stream.
    body->Attach(ball);
    body->OnActivated();
    simulator->OnActivated();
    // Activation finds the body through the ball, and the body becomes a second output beside the
    // particles.
    EXPECT_EQ(simulator->GetOutputCount(), 2);
    EXPECT_EQ(simulator->GetMaxTimeStep(), 0.02f);

    // Without gravity, the push of the ball is all that can change the velocity.
    system->SetParamVct3(kZParamParticleGravity, 0, {0, 0, 0});
    EmitOne();
    body->Update();
    const float push = 350 * 0.5f;
    Step(0.01f);
    // The expected speed is 175 * 0.5 * 0.01 = 0.875, away from the ball's centre and so along
    // negative x.
    EXPECT_TRUE(Near(GetLive()[0].velocity, {-push * 0.5f * 0.01f, 0, 0}, 0.02f));
    // The ball is pushed the opposite way.
    EXPECT_GT(ball->GetKS()->GetLinearVelocity().x, 0);

    // Replace the geometry of the shape and unlink the old one, then unlink the shape itself.
    CZGeometry* old = ball->GetGeometry();
    ball->SetGeometry(AddBall(2, {})->GetGeometry());
    // The step lets the simulator notice the new geometry, so that it stops using the old one and
    // uses the new one once.
    Step(0.01f);
    EXPECT_EQ(old->GetInputUsers().GetCount(), 0);
    EXPECT_EQ(ball->GetGeometry()->GetInputUsers().GetCount(), 1);
    // The old geometry is no longer an input, so unlinking it must leave the force field in place.
    // Unlinking the shape removes the field, and with it the simulator's hold on the body.
    simulator->UnlinkInput(old, kZWholeEntity);
    EXPECT_EQ(simulator->GetForceFields().size(), 1u);
    simulator->UnlinkInput(ball, kZWholeEntity);
    EXPECT_EQ(simulator->GetForceFields().size(), 0u);
    EXPECT_EQ(body->GetDrivers().GetCount(), 0);
}

TEST_F(Particles, AreVerticesForOthers) {
    shape->GetKS()->SetPosition({10, 0, 0});
    simulator->OnActivated();
    EmitOne();
    Step(0.1f);
    Step(0.1f);
    {
        // Positions are read through this access, and the block closes it before a vertex is
        // written below. They are relative to the emitter: x is 0 although the shape stands at 10.
        CZGeometryAccess access(system, kZGeomReadPositions);
        // EmitOne set a rate of 10, which with lifetimes of up to 5 seconds makes 50 places.
        // Setting the rate back to 0 did not shrink them.
        ASSERT_EQ(system->GetVertexCount(), 50);
        EXPECT_TRUE(Near(system->GetPosition(0), {0, -0.01f, 0}));
        EXPECT_TRUE(Near(system->GetPosition(49), {0, -0.01f, 0})) << "dead ones stand with the first";
    }

    // Moving a vertex moves its particle, and no other.
    Set(kZParamParticleRate, 10);
    Step(0.11f);
    const CZVector3 other = simulator->GetParticles()[1].position;
    // The new position is given in the emitter's frame, so (0, 5, 0) becomes (10, 5, 0) in the
    // world.
    system->SetParamVct3At(kZParamGeomPosition, 0, 0, {0, 5, 0});
    Set(kZParamParticleRate, 0);
    // A step this short applies the change while the motion stays within the tolerance.
    Step(0.001f);
    EXPECT_TRUE(Near(simulator->GetParticles()[0].position, {10, 5, 0}, 0.01f));
    EXPECT_TRUE(Near(simulator->GetParticles()[1].position, other, 0.01f));
}

TEST_F(Particles, AreSmallClosedMeshes) {
    // One count for each shape. All are multiples of three, as every three vertices form a
    // triangle of their own.
    constexpr size_t kVertices[] = {3, 6, 6, 24, 36, 108, 48};
    for (int i = 0; i < kZParticleShapeCount; ++i) {
        const std::vector<CZParticleVertex> vertices = ZMakeParticleTemplate(i);
        EXPECT_EQ(vertices.size(), kVertices[i]) << i;
        for (const CZParticleVertex& vertex : vertices) {
            EXPECT_LT(vertex.position.Length(), 0.1f);
            EXPECT_TRUE(vertex.uv.x > -1e-3f && vertex.uv.x < 1.001f && vertex.uv.y > -1e-3f &&
                        vertex.uv.y < 1.001f);
        }
        if (i != 4 && i != 5) continue;
        for (size_t t = 0; t < vertices.size(); t += 3) {
            CZVector3 normal;
            // The normal of a triangle that faces outward points away from the centre, so its
            // product with any corner is positive.
            normal.SetCross(vertices[t + 1].position - vertices[t].position,
                            vertices[t + 2].position - vertices[t].position);
            EXPECT_GT(normal.Dot(vertices[t].position), 0) << "shape " << i << " is inside out at " << t;
        }
    }
}

TEST_F(Particles, AreDrawnInTheFrameAroundTheirEmitter) {
    system->SetParamLong(kZParamParticleShape, 0, 4);
    Step(0.05f);
    CZCameraOptions options;
    // The guides include the balls that push, which adds a primitive to those of the particles.
    options.displayFlags = kZDisplayGuides;
    simulator->AddForceField(AddBall(1, {0, 9, 0}));
    for (const bool usesShaders : {false, true}) {
        CZRecordingPort port;
        port.usesShaders = usesShaders;
        shape->GetKS()->SetPosition({3, 0, 0});
        shape->GetKS()->PushTransform(&port);
        const CZMatrix4 before = port.GetModelViewMatrix();
        system->Draw(shape, options, &port);
        EXPECT_TRUE(Near(port.GetModelViewMatrix(), before));
        // One call for each of the 5 particles that 0.05 seconds emitted. Shape 4 has 36 vertices,
        // which are the 12 triangles in the call.
        EXPECT_EQ(port.CountCalls("DrawArrays"), 5);
        EXPECT_TRUE(port.WasCalled("DrawArrays(0, 12)")) << "it counts triangles";
        ASSERT_EQ(port.primitives.size(), 7u) << "the sphere that pushes";
        // The ball has its centre at x 0 and a radius of 1. A first corner at x 1 shows that the
        // emitter's shift by 3 does not move it.
        EXPECT_NEAR(port.primitives[0].placed[0].x, 1, 0.01f);
    }
}

TEST_F(Particles, StandInStreamsAsTheyAre) {
    Set(kZParamParticleRate, 50);
    system->SetParamLong(kZParamParticleShape, 0, 3);
    CZShape* ball = AddBall(1, {});
    simulator->AddForceField(ball);
    // The simulator's record refers to the system and the ball, and these addresses let its copy
    // find them again.
    framework.AssignAddress(system, 1);
    framework.AssignAddress(ball, 2);
    EXPECT_EQ(ExpectSameRecord(&framework, system)->GetParamLong(kZParamParticleShape, 0), 3);
    const CZParticleSimulator* copy = ExpectSameRecord(&framework, simulator);
    // The copy took the system over as it was read, so the original simulator is left without one.
    EXPECT_EQ(system->GetSimulator(), copy);
    EXPECT_EQ(simulator->GetParticleSystem(), nullptr) << "a system has one simulator";

    FileOStream record;
    system->WriteChunk(record);

    // Damaged settings do no harm.
    FuzzRecord(record.GetBytes(), [this](const uint8_t* bytes, size_t size) {
        CZIMemoryStream stream;
        stream.SetView(bytes, int64_t(size));
        // Version, mode and pass have to be set before the chunk is read, and its tag is consumed
        // first.
        stream.SetStreamVersion(&kZWriterVersion);
        stream.SetMode(kZStreamFile);
        stream.SetPass(kZDataAndRefsPass);
        uint16_t tag = 0;
        stream.ReadUShort(&tag);
        system->ReadChunkForMode(stream, kZMainStreamMode);
        // Gives the system back to the fixture's simulator, which lost it to the copy above.
        simulator->SetParticleSystem(system);
        Step(0.1f);
        // Settings at their limits, 1000 per second for 50 seconds, would ask for 50000 particles.
        // The pool must stay far below that.
        EXPECT_LE(simulator->GetParticles().size(), 5000u);
        // The result does not matter, just that the call gets through with damaged settings.
        system->GetBoundingBox();
    });
}

// ---- In a running scene

namespace {

// A fountain in the middle of the view, with a simulated body in it.
struct Fountain {
    explicit Fountain(bool isTextured = false) {
        scene.framework->GetClock()->SetEnd(1000);
        scene.framework->GetClock()->SetLooping(false);
        scene.framework->GetClock()->Run();
        scene.camera->SetBackgroundColor({0, 0, 0.2f, 1});
        system = static_cast<CZParticleSystem*>(scene.framework->CreateDataMap(kZClassParticleSystem));
        system->MarkLoaded();
        system->SetParamFloat(kZParamParticleSize, 0, 30);
        system->SetParamFloat(kZParamParticleSpinSpeed, 0, 0);
        system->SetParamLong(kZParamParticleShape, 0, 2);
        scene.framework->AddDataMapToWorld(system, 0);
        CZMaterial* material = scene.MakeMaterial({1, 0.5f, 0, 1});
        // The colours alternate between white and green, and the orange material tints them: white
        // becomes (255, 128, 0) and green becomes (0, 128, 0).
        if (isTextured)
            material->SetImageMap(
                scene.MakeImage("drop", {{1, 1, 1, 1}, {0, 1, 0, 1}, {1, 1, 1, 1}, {0, 1, 0, 1}}));
        shape = scene.AddShape(system, material, {0, 0, 0});
        ball = scene.AddQuad({0, 2, 0}, 1, 1, {1, 1, 1, 1});

        simulator =
            static_cast<CZParticleSimulator*>(scene.framework->CreateProcessor(kZClassParticleSimulator));
        simulator->Attach(system);
        // The ball becomes a force field before its body exists, so the simulator has to find the
        // body later.
        simulator->AddForceField(ball);
        scene.framework->AddProcessor(simulator, true);
        body =
            static_cast<CZRigidBodySimulator*>(scene.framework->CreateProcessor(kZClassRigidBodySimulator));
        body->Attach(ball);
        scene.framework->AddProcessor(body, true);
        auto* spring = static_cast<CZSpringDamper*>(scene.framework->CreateProcessor(kZClassSpringDamper));
        // The spring connects the ball and its body with the emitter, so a deleted shape or ball
        // takes away something that the spring refers to as well.
        spring->SetUp(ball->GetKS(), body, shape->GetKS(), nullptr, true);
        scene.framework->AddProcessor(spring, true);
    }
    void Run(int ticks) {
        for (int i = 0; i < ticks; ++i) scene.framework.Tick(0.02f);
    }

    ViewerScene scene{12};
    CZParticleSystem* system;
    CZParticleSimulator* simulator;
    CZRigidBodySimulator* body;
    CZShape* shape;
    CZShape* ball;
};

}  // namespace

TEST(Fountain, LooksAlikeWithProgramsAndWithoutThem) {
    Fountain fountain(true);
    fountain.Run(20);
    const CZPicture fixed = fountain.scene.Draw(fountain.scene.AddWindowedViewer(64, 48, true));
    // The adapter decides which way of drawing a viewer picks when it is created, so it is set
    // after the first picture and before the second viewer. It is reset before the assertion,
    // which could leave the test early.
    SetDisplayAdapter("PCI\\VEN_10DE&DEV_1234");
    CZViewer3D* viewer = fountain.scene.AddWindowedViewer(64, 48, true);
    SetDisplayAdapter(nullptr);
    ASSERT_TRUE(viewer->GetPort()->UsesShaderPipeline());
    // No tick passes between the two pictures, so both show the same particles.
    const CZPicture programs = fountain.scene.Draw(viewer);
    EXPECT_LT(programs.Difference(fixed, 6), 0.01);
    EXPECT_GT(fixed.Count({255, 128, 0}, 8), 50) << "the white half of the picture";
    EXPECT_GT(fixed.Count({0, 128, 0}, 8), 50) << "the green half";
}

TEST(Fountain, MovesInAViewThatKeepsStillPictures) {
    Fountain fountain;
    fountain.scene.camera->SetAccumulationLevel(2);
    CZViewer3D* viewer = fountain.scene.AddWindowlessViewer(64, 48);
    fountain.Run(10);
    const CZPicture first = fountain.scene.Draw(viewer, 2);
    // Drawn again without a tick, the picture must be exactly the same.
    EXPECT_EQ(fountain.scene.Draw(viewer, 2).Difference(first), 0);
    fountain.Run(10);
    EXPECT_GT(fountain.scene.Draw(viewer, 2).Difference(first), 0.01);

    // While the clock is stopped, a changed setting still makes the view outdated.
    fountain.scene.framework->GetClock()->Halt();
    fountain.Run(1);
    // Renders until the view has nothing left to do, so that the next change alone can make it
    // outdated.
    for (int i = 0; i < 2; ++i) viewer->RenderFrame(0);
    EXPECT_TRUE(viewer->IsUpToDate());
    fountain.system->SetParamFloat(kZParamParticleSize, 0, 10);
    EXPECT_FALSE(viewer->IsUpToDate());
}

TEST(Fountain, LosesAnythingWithoutHarm) {
    // Functions rather than pointers, because each choice is made in a fountain of its own.
    const std::function<CZEntity*(Fountain&)> choices[] = {
        [](Fountain& f) -> CZEntity* { return f.shape; },
        [](Fountain& f) -> CZEntity* { return f.ball; },
        [](Fountain& f) -> CZEntity* { return f.simulator; },
        [](Fountain& f) -> CZEntity* { return f.body; },
        [](Fountain& f) -> CZEntity* { return f.shape->GetMaterial(); },
        [](Fountain& f) -> CZEntity* { return f.shape->GetKS(); },
        [](Fountain& f) -> CZEntity* { return f.system; },
    };
    for (const auto& choose : choices) {
        Fountain fountain;
        CZViewer3D* viewer = fountain.scene.AddWindowlessViewer(64, 48);
        fountain.Run(10);
        // Particles are already flying when the entity goes. Both the ticks and the drawing
        // afterwards must cope with what is left.
        fountain.scene.framework->DeleteEntity(choose(fountain));
        fountain.Run(3);
        fountain.scene.Draw(viewer);
    }
}

TEST(Fountain, GoesOnFromAnotherShapeThatShowsIt) {
    Fountain fountain;
    // A second shape shows the same system 50 units away, and the simulator should move on to it
    // once the first is gone.
    fountain.scene.AddShape(fountain.system, fountain.shape->GetMaterial(), {50, 0, 0});
    fountain.Run(3);
    fountain.scene.framework->DeleteObject(fountain.shape, true);
    fountain.Run(3);
    ASSERT_TRUE(fountain.system->GetSimulator());
    const auto& particles = fountain.simulator->GetParticles();
    // Particles from the first shape start near 0 and cannot get this far in a few ticks, so one
    // beyond 40 must come from the second.
    EXPECT_TRUE(std::any_of(particles.begin(), particles.end(),
                            [](const CZParticle& particle) { return particle.position.x > 40; }));
}

TEST(Fountain, RunsOnFromAStreamHoweverDamaged) {
    std::string stream;
    {
        Fountain fountain;
        fountain.Run(10);
        // Uncompressed, so that the damage done below reaches the scene's own data.
        stream = StoreUncompressed(WriteSceneStream(fountain.scene.framework));
    }
    const auto play = [](TestFramework& framework, const uint8_t* bytes, size_t size) {
        CZIMemoryStream input;
        input.SetView(bytes, int64_t(size));
        CZStreamVersion version;
        CZReaderZWS reader;
        // The status is returned to the caller, but the scene runs for five ticks even if reading
        // failed halfway.
        const int status = reader.ReadAll(input, framework, false, &version);
        framework->StartClock();
        for (int i = 0; i < 5; ++i) framework.Tick(0.04f);
        return status;
    };

    TestFramework framework;
    ASSERT_EQ(play(framework, reinterpret_cast<const uint8_t*>(stream.data()), stream.size()), kZDone);
    const auto* simulator =
        static_cast<CZParticleSimulator*>(framework->FindProcessorByType(kZClassParticleSimulator));
    ASSERT_TRUE(simulator);
    EXPECT_EQ(simulator->GetOutputCount(), 2) << "the body that is pushed, and the particles";
    // Five ticks of 0.04 seconds at 100 per second emit up to 20 particles.
    EXPECT_GT(std::count_if(simulator->GetParticles().begin(), simulator->GetParticles().end(),
                            [](const CZParticle& particle) { return particle.alive; }),
              10);

    // Each damaged stream gets a framework of its own. Its status is ignored, as reading may well
    // fail; it is enough that reading and running come to an end.
    FuzzRecord(stream, [&play](const uint8_t* bytes, size_t size) {
        TestFramework damaged;
        play(damaged, bytes, size);
    });
}
