// Blends the poses that several processors want for one object, and writes the result once.
//
// Constraints, drivers and manipulators never write a kinematic state themselves. In their own update they
// add weighted wishes to the state's pose mixer, which runs after them and blends the wishes of each channel.
// A state can have several mixers; the one of the highest priority writes last and settles whether the pose
// really changed.
#pragma once

#include "core/orientation.h"
#include "core/vectors.h"
#include "scene/pose_owner.h"

// Priorities of pose mixers.
constexpr int kZMixerPriorityGroup = 1000;  // group constraints and one-shot edits
constexpr int kZMixerPriorityNormal = kZNormalPriority;
constexpr int kZMixerPriorityBounds = 4000;
constexpr int kZMixerPriorityTurn = 5000;    // animated orientations
constexpr int kZMixerPriorityOrient = 6000;  // constraints that turn their object
constexpr int kZMixerPriorityPhysics = 8000;
constexpr int kZPriorityChain = 9000;  // solvers of kinematic chains, which write joints and no mixer
constexpr int kZMixerPriorityJoint = 10000;

// The channels that feeders name as their outputs. Offset channels never match absolute ones.
enum EZMixChannel : int {
    kZMixPosition = 40400000,
    kZMixPositionOffset = 40400001,
    kZMixOrientation = 40400002,
    kZMixOrientationOffset = 40400003,
    kZMixScale = 40400004,
    kZMixScaleFactor = 40400005,
    kZMixPosOri = 40400006,
    kZMixPosScale = 40400007,
    kZMixOriScale = 40400008,
    kZMixPosOriOffset = 40400009,
    kZMixPosScaleOffset = 40400010,
    kZMixOriScaleOffset = 40400011,
    kZMixAll = 40400012,
    kZMixAllOffset = 40400013,
};

class CZPoseMixer : public CZClassOf<CZPoseOwner, kZClassPoseMixer, kZTagPoseMixer> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    bool MatchParamId(int a, int b) const override;
    int GetParamType(int id) const override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override { return m_priority <= kZMixerPriorityGroup ? 1 : 2; }
    int GetOutputCount() const override { return 1; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override { return m_priority; }
    int GetSlotPriority(int slot) const override;
    int Update() override;
    // Settles the snapshot only now if others, such as animations, also write the pose.
    void OnAllUpdated() override;

    // Wishes, added by the feeders in their own update. A weight of 0 or less is ignored.
    void AddPosition(const CZVector3& position, float weight);
    void AddPositionOffset(const CZVector3& offset, float weight);
    void AddOrientation(const CZOrientation& orientation, float weight);
    void AddOrientationQuat(const CZQuat& quat, float weight);
    void AddOrientationEuler(float x, float y, float z, float weight);
    void AddOrientationAxisAngle(const CZVector3& axis, float angle, float weight);
    void AddOrientationOffset(const CZOrientation& rotation, float weight);
    void AddOrientationOffsetQuat(const CZQuat& quat, float weight);
    void AddScale(const CZVector3& scale, float weight);
    void AddScaleFactor(const CZVector3& factor, float weight);

    void Attach(CZFullKS* state, int priority);
    void Link();
    void Unlink();
    void GetDrivenChannels(bool skipChainJoints, bool* position, bool* orientation,
                           bool* scale) const override;

private:
    bool HasLateWriters() const;

    int m_priority = -1;
    CZVector3 m_position{0.0f, 0.0f, 0.0f};
    CZVector3 m_positionOffset{0.0f, 0.0f, 0.0f};
    float m_positionWeight = 0.0f;
    float m_positionOffsetWeight = 0.0f;
    CZOrientation m_orientation;
    CZOrientation m_orientationOffset;
    float m_orientationWeight = 0.0f;
    float m_orientationOffsetWeight = 0.0f;
    CZVector3 m_scale{1.0f, 1.0f, 1.0f};
    CZVector3 m_scaleFactor{1.0f, 1.0f, 1.0f};
    float m_scaleWeight = 0.0f;
    float m_scaleFactorWeight = 0.0f;
};
