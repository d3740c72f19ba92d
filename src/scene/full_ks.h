// The kinematic state of an object: where its local frame lies in the frame around it.
//
// It holds position, orientation and scale as parameters. Two counters tell observers that the pose moved:
// compare them for inequality with the values seen last. CZLocalFrame converts points and directions between
// frames.
#pragma once

#include <memory>

#include "core/local_frame.h"
#include "entity/param_table.h"
#include "entity/property.h"

class IZGraphPort3D;

constexpr int kZParamKSPosition = 20002000;
constexpr int kZParamKSPositionX = 20002001;
constexpr int kZParamKSPositionY = 20002002;
constexpr int kZParamKSPositionZ = 20002003;
constexpr int kZParamKSOrientation = 20002004;
constexpr int kZParamKSScale = 20002005;
constexpr int kZParamKSScaleX = 20002006;
constexpr int kZParamKSScaleY = 20002007;
constexpr int kZParamKSScaleZ = 20002008;
constexpr int kZParamKSOrientation2 = 20002009;  // has no value of its own
// Parameters for processors that read or write several parts of the pose; they hold no value.
constexpr int kZParamKSPositionOrientation = 20002010;
constexpr int kZParamKSPositionScale = 20002011;
constexpr int kZParamKSOrientationScale = 20002012;
constexpr int kZParamKSAll = 20002013;

// Scale components never get smaller than this magnitude. ZLimitKSScale enforces it and keeps the sign; 0
// counts as positive.
constexpr float kZMinKSScale = 0.01f;
CZVector3 ZLimitKSScale(const CZVector3& scale);

class CZFullKS : public CZTabledClass<CZFullKS, CZProperty, kZClassFullKS, kZTagFullKS>, public CZLocalFrame {
public:
    CZFullKS();
    ~CZFullKS() override;
    bool IsCopyable() const override { return true; }
    void CopyEntityDataFrom(CZEntity* source) override;  // source is a CZFullKS, as in CopyFrom
    void CopyFrom(CZEntity* source) override;
    bool HasName() const override { return false; }
    bool MatchParamId(int a, int b) const override;
    static const CZParamRow* FindParam(int id);
    bool IsParamSettable(int id) const override;
    bool IsParamAnimatable(int id) const override;
    void GetParamPivot(int id, int qualifier, CZVector3* pivot) override;
    void SetParamPivot(int id, int qualifier, const CZVector3& pivot) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // The object that the state places, or the first of several; null when there is none.
    CZObject* GetFirstObject() const;

    // The orientation with its Euler angles up to date. GetRotation doesn't update them.
    const CZOrientation& GetOrientation() const;
    const CZOrientation& GetRotation() const { return m_orientation; }
    const CZQuat& GetQuaternion() const;
    float GetScaleX() const { return m_scale.x; }
    float GetScaleY() const { return m_scale.y; }
    float GetScaleZ() const { return m_scale.z; }

    // The first changes with every change of the pose, the second only with the scale.
    int GetChangeCount() const { return m_changeCount; }
    int GetScaleChangeCount() const { return m_scaleChangeCount; }
    // For a pose owner that undoes a change, and for an object that switches to this state.
    void RestoreChangeCounts(int changeCount, int scaleChangeCount);

    // Setting an equal value changes nothing.
    void SetIdentity();  // leaves the change counters alone
    void SetPosition(const CZVector3& position);
    void SetPositionX(float x);
    void SetPositionY(float y);
    void SetPositionZ(float z);
    void SetOrientation(const CZOrientation& orientation);
    void SetScale(const CZVector3& scale);
    void SetScaleX(float x);
    void SetScaleY(float y);
    void SetScaleZ(float z);
    void ScaleBy(const CZVector3& factors);
    void MarkChanged();
    void MarkScaleChanged();
    void CopyPose(const CZFullKS& source);  // without the motion

    // Velocity and acceleration of the position and of the rotation, while a simulation moves the object.
    // Both records exist or none.
    CZVector3Pair* GetLinearMotion() const { return m_linearMotion.get(); }
    CZVector3Pair* GetAngularMotion() const { return m_angularMotion.get(); }
    CZVector3Pair* CreateLinearMotion();
    CZVector3Pair* CreateAngularMotion();
    void DeleteLinearMotion() { m_linearMotion.reset(); }
    void DeleteAngularMotion() { m_angularMotion.reset(); }
    void DeleteMotion();
    CZVector3 GetLinearVelocity() const;
    CZVector3 GetAngularVelocity() const;
    CZVector3 GetPointVelocity(const CZVector3& parentPoint) const;

    // New poses from products of old ones; the right factor applies first.
    void SetProduct(const CZFullKS& a, const CZFullKS& b);   // a b
    void SetRelative(const CZFullKS& a, const CZFullKS& b);  // a b^-1
    void MultiplyBy(const CZFullKS& b);                      // this b
    void MultiplyByInverse(const CZFullKS& b);               // this b^-1
    void PreMultiplyBy(const CZFullKS& b);                   // b this
    void SetProductWithInverse(const CZFullKS& b);           // b this^-1
    // A matrix doesn't tell which axes are mirrored; the signs of signHint's components do.
    void PreMultiplyByMatrix(const CZMatrix4& m, const CZVector3* signHint = nullptr);  // m this
    void SetProductWithMatrix(const CZFullKS& b, const CZMatrix4& m,
                              const CZVector3* signHint = nullptr);  // b m
    void SetFromMatrix(const CZMatrix4& m);

    // Turn the object about a point of the parent frame, of another state's frame, or of its own.
    void RotateAbout(const CZOrientation& rotation, const CZVector3& pivot);
    void RotateAboutPointOf(const CZOrientation& rotation, const CZVector3& point, const CZFullKS& other);
    void RotateAboutLocalPoint(const CZOrientation& rotation, const CZVector3& localPoint);
    // Scales by dragging the grabbed point while the fixed one stays in place. All points are in the parent
    // frame.
    void ScaleByDrag(const CZVector3& grabbed, const CZVector3& dragged, const CZVector3& fixedPoint);

    // Call these around drawing in the local frame.
    void PushTransform(IZGraphPort3D* port) const;
    void PopTransform(IZGraphPort3D* port) const;
    void DrawAxes(IZGraphPort3D* port) const;

private:
    bool AskOwner(int id, bool* allowed) const;
    bool IsIdentity() const;
    void TakePoseFromMatrix(const CZVector3& signHint);

    std::unique_ptr<CZVector3Pair> m_linearMotion;
    std::unique_ptr<CZVector3Pair> m_angularMotion;
    int m_changeCount = 0;
    int m_scaleChangeCount = 0;
    // The highest counts so far. The counts can be put back, but a number is never reused: an observer may
    // have noted the pose that had it.
    int m_lastChangeCount = 0;
    int m_lastScaleChangeCount = 0;
};

// The pose as last reported, by which its owner tells real moves from the noise of solving.
struct CZKSSnapshot {
    CZVector3 position{0, 0, 0};
    CZQuat quaternion;
    CZVector3 scale{1, 1, 1};
    int changeCount = 0;
    int scaleChangeCount = 0;

    void Capture(const CZFullKS& state);
    // Whether the counter has moved, but the pose hardly has.
    bool IsNegligibleChange(const CZFullKS& state) const;
};
