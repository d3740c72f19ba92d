// The base of everything that has a place in a scene: shapes, pictures, lights, cameras, groups and worlds.
//
// An object is placed by its kinematic state in the frame of the world, lies in one or more composite
// objects, and can be a macro object, which pages select, move and address by number. The transparency of a
// group is pushed down to everything in it.
#pragma once

#include <cstdint>
#include <memory>

#include "core/color.h"
#include "core/engine_string.h"
#include "entity/io_entity.h"
#include "entity/param_table.h"

struct CZBox3D;
class CZCamera;
class CZCameraOptions;
class CZCompositeObject;
class CZDataMap;
class CZFullKS;
class CZMacroObjectInfo;
class CZTextImage;
class IZGraphPort3D;
struct CZBoundingSphere;

constexpr int kZParamObjectVisible = 30000002;
constexpr int kZParamObjectSmoothEdges = 30000004;
constexpr int kZParamObjectDrawn = 30000005;
constexpr int kZParamObjectPickable = 30000006;
constexpr int kZParamObjectSize = 30000007;
constexpr int kZParamObjectRayTraced = 30000008;
constexpr int kZParamObjectRenderFlag = 30000009;
constexpr int kZParamObjectCenterOffset = 30000010;
constexpr int kZParamObjectWorldCenter = 30000011;
constexpr int kZParamObjectFreeSpaceMax = 30000012;
constexpr int kZParamObjectFreeSpaceMin = 30000013;
constexpr int kZParamObjectIsMacroObject = 30000015;
constexpr int kZParamObjectTransparency = 30000016;
constexpr int kZParamObjectEffectiveTransparency = 30000017;

// Flags stored in streams.
enum EZObjectFlag : uint8_t {
    kZObjectVisible = 1 << 0,
    kZObjectPickable = 1 << 1,     // and drawn in secondary passes
    kZObjectSmoothEdges = 1 << 2,  // edges are smoothed by cameras with kZCameraSmoothMarkedEdges
    kZObjectMacro = 1 << 3,
    kZObjectRayTraced = 1 << 4,   // takes part in ray tracing
    kZObjectRenderFlag = 1 << 5,  // casts shadows
};

// Working marks of viewers, the ray tracer and tools.
enum EZObjectMark : uint8_t {
    kZMarkDrawn = 1 << 0,        // in the last frame
    kZMarkInShapeList = 1 << 2,  // in the ray tracer's shape list
    kZMarkRayTraced = 1 << 3,    // shown by the ray tracer
    kZMarkHierarchy = 1 << 4,
};

// The objects that count when a box is computed from children.
enum EZBoxMode : int {
    kZBoxAll = 0,
    kZBoxWithoutMacroObjects = 1,
    kZBoxObstacles = 2,  // macro objects count only if they are obstacles
    kZBoxBare = 3,       // and only if they can't snap to their group
};

// The composite objects that an object lies in; the first is its primary parent.
class IZObjectSupraList {
public:
    virtual void AddOwner(CZCompositeObject* owner, int* index = nullptr) = 0;
    virtual void InsertOwner(CZCompositeObject* owner, int index) = 0;
    virtual void SetOwner(int index, CZCompositeObject* owner) = 0;
    virtual void RemoveOwner(int index) = 0;

protected:
    ~IZObjectSupraList() = default;
};

class CZObject : public CZTabledParams<CZObject, CZKindOf<CZIOEntity, kZClassObject>>,
                 public IZObjectSupraList {
public:
    CZObject();
    ~CZObject() override;
    void Reset() override;
    EZFamily GetFamily() const override { return kZFamilyObject; }
    static const CZParamRow* FindParam(int id);
    void ClearCustomParams() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    // Copies the source, but takes the given state.
    virtual void DuplicateFrom(CZObject* source, CZFullKS* state);

    // The kind of object.
    virtual bool IsCamera() const { return false; }
    virtual bool IsLight() const { return false; }
    virtual bool IsShape() const { return false; }
    virtual bool IsBone() const { return false; }
    virtual bool IsEndBone() const { return false; }  // the last one of a kinematic chain
    virtual bool IsUnitObject() const { return false; }
    virtual bool IsCompositeObject() const { return false; }
    virtual bool IsWorld() const { return false; }
    virtual bool Is3DCursor() const { return false; }
    virtual bool IsImageObject() const { return false; }
    virtual bool IsSelectionInfo() const { return false; }
    virtual bool IsTextShape() const { return false; }

    // Bounds: the box in the object's own frame (mode is an EZBoxMode), the spheres in the world. The quick
    // sphere may be looser than the other. Null for objects without bounds.
    virtual void GetLocalBBox(int mode, CZBox3D* box);
    virtual const CZBox3D* GetLocalBBoxRef() = 0;
    virtual const CZBoundingSphere* GetBoundingSphere() { return nullptr; }
    virtual const CZBoundingSphere* GetQuickBoundingSphere() { return GetBoundingSphere(); }

    virtual bool CanMove() const { return true; }
    virtual bool CanRotate() const { return true; }
    virtual bool CanScale() const { return true; }
    virtual bool IsSelected() const;
    virtual void SetHierarchyMark(bool on);
    virtual void Draw(const CZCameraOptions& options, IZGraphPort3D* port) {}
    virtual void SetRenderFlag(bool on);
    virtual bool IsBillboard() const { return false; }
    virtual float GetEffectiveTransparency() const { return 0; }
    virtual float GetDistanceToCamera(CZCamera* camera);
    // Depth 0 is the object's own transparency, n that of the ancestor n levels up.
    virtual void SetInheritedTransparency(float value, int depth);
    virtual void ClearInheritedTransparency();

    // IZObjectSupraList
    void AddOwner(CZCompositeObject* owner, int* index = nullptr) override;
    void InsertOwner(CZCompositeObject* owner, int index) override;
    void SetOwner(int index, CZCompositeObject* owner) override;
    void RemoveOwner(int index) override;

    int GetParentCount() const { return m_parents.GetCount(); }
    CZCompositeObject* GetParentAt(int index) const { return m_parents.GetAt(index); }
    CZCompositeObject* GetParent() const { return m_parents.GetCount() > 0 ? m_parents.GetAt(0) : nullptr; }
    int FindParent(const CZCompositeObject* parent) const;
    bool HasAncestor(const CZObject* other) const;

    CZFullKS* GetKS() const { return m_ks; }
    void SetKS(CZFullKS* state);  // null changes nothing

    // Null unless the object is a macro object.
    CZMacroObjectInfo* GetMacroObjectInfo() const { return m_macroInfo; }
    bool IsMacroObject() const { return HasFlag(kZObjectMacro); }
    void SetMacroObject(bool on);

    uint8_t GetFlags() const { return m_flags; }
    bool HasFlag(EZObjectFlag flag) const { return (m_flags & flag) != 0; }
    void SetFlag(EZObjectFlag flag, bool on) { m_flags = on ? m_flags | flag : m_flags & ~flag; }
    bool IsVisible() const { return HasFlag(kZObjectVisible); }
    bool HasMark(EZObjectMark mark) const { return (m_marks & mark) != 0; }
    void SetMark(EZObjectMark mark, bool on) { m_marks = on ? m_marks | mark : m_marks & ~mark; }

    float GetOwnTransparency() const { return m_ownTransparency; }
    float GetInheritedTransparency() const { return m_inheritedTransparency; }  // the one used for drawing
    int GetInheritedDepth() const { return m_inheritedDepth; }
    // Reapplies the transparency of the groups around the object or, when they have none, its own.
    void RestoreTransparency();

    // A text beside the object, drawn over the scene; null or empty removes it.
    void SetTooltip(const char* text);
    const char* GetTooltip() const;
    void SetTooltipColors(const CZColor& text, const CZColor& background);
    const CZColor& GetTooltipTextColor() const { return m_tooltipTextColor; }
    const CZColor& GetTooltipBackgroundColor() const { return m_tooltipBackgroundColor; }
    void DrawTooltip(const CZCameraOptions& options, IZGraphPort3D* port);

    // Copy the object's own data, without and with that of the entity.
    void CopyObjectData(CZObject* source);
    void CopyObjectFrom(CZObject* source);

    // Whether it is left out of the layers that the ray tracer renders.
    bool IsExcludedFromLayers() const { return m_excludedFromLayers; }
    void SetExcludedFromLayers(bool on) { m_excludedFromLayers = on; }

    // The last measured distance from the camera, used for sorting; negative before the first measurement.
    float GetStoredCameraDistance() const { return m_cameraDistance; }

protected:
    // For objects with a distance measure of their own.
    float StoreCameraDistance(float distance) { return m_cameraDistance = distance; }

private:
    friend void ZSetObjectTransparency(CZObject* object, float value);
    int ReadOldFlags(CZIStream& stream);
    bool GetTooltipAnchor(const CZCameraOptions& options, const IZGraphPort3D* port, float* x, float* y);

    float m_cameraDistance = -1;  // negative: not measured yet
    CZCompositePtrFArray m_parents;
    CZFullKS* m_ks = nullptr;
    CZMacroObjectInfo* m_macroInfo = nullptr;
    unsigned m_modeValue = 0;  // 0 to 4; only copied and stored
    uint8_t m_flags = kZObjectVisible | kZObjectPickable | kZObjectRayTraced | kZObjectRenderFlag;
    uint8_t m_marks = 0;
    bool m_excludedFromLayers = false;
    float m_ownTransparency = 0;
    float m_inheritedTransparency = 0;
    int m_inheritedDepth = 0;
    CZString m_tooltip;
    std::unique_ptr<CZTextImage> m_tooltipImage;
    CZColor m_tooltipTextColor;
    CZColor m_tooltipBackgroundColor;
};

// The entity as an object; null when it is none.
inline CZObject* ZAsObject(CZEntity* entity) {
    return entity && entity->IsObject() ? static_cast<CZObject*>(entity) : nullptr;
}

// The pose of the data's primary owner, in whose frame the data is shown; null when the owner is no object.
CZFullKS* ZGetOwnerKS(const CZDataMap& data);

// Anything less transparent than this is drawn as opaque.
constexpr float kZBarelyTransparent = 0.01f;

// Sets an object's own transparency, from 0 (opaque) to 1 (invisible). An inherited one stays in force.
void ZSetObjectTransparency(CZObject* object, float value);

// An object without children.
class CZUnitObject : public CZKindOf<CZObject, kZClassUnitObject> {
public:
    bool IsUnitObject() const override { return true; }
};
