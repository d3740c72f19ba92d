// Blends what several processors want of one object's pose, and writes it once.
//
// Constraints, drivers and manipulators never write a kinematic state themselves. In their own update they
// add weighted wishes to the pose mixer that belongs to it; the mixer, which runs after them, blends the
// wishes of each channel. A state can have several mixers; the one of the highest priority writes last
// and settles whether the pose really changed.
#pragma once

#include "core/orientation.h"
#include "core/vectors.h"
#include "scene/pose_owner.h"

// The priorities in use.
constexpr int kZMixerPriorityGroup = 1000;  // group constraints and one-shot edits
constexpr int kZMixerPriorityNormal = kZNormalPriority;
constexpr int kZMixerPriorityBounds = 4000;
constexpr int kZMixerPriorityTurn = 5000;    // what animates orientations
constexpr int kZMixerPriorityOrient = 6000;  // constraints that turn their object
constexpr int kZMixerPriorityPhysics = 8000;
constexpr int kZPriorityChain = 9000;  // what solves kinematic chains: it writes joints, and no mixer
constexpr int kZMixerPriorityJoint = 10000;

// What feeders name as their outputs. The offset forms never match the absolute ones.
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
    // What others add to the pose, such as animations, belongs to its move.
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
