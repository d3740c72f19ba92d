// Values as functions of time, with which drivers animate the scene.
//
// A keyed map holds keys in order of time and interpolates between them: in steps, linearly, eased or along a
// curve. There is one class for each type of value. Several drivers can play the same map.
//
//     const CZVector3 position = map->GetValueAt(1.5f, kZInterpLinear, kZAnimHold, kZAnimHold);
//
// The shape of the curves depends on the values of neighbouring keys and the map's tension, but not on their
// times.
#pragma once

#include <memory>
#include <vector>

#include "animation/anim_key.h"
#include "animation/palette.h"
#include "entity/data_map.h"

class CZGeometry;
class CZParamValue;

// Interpolation between two keys. 4 is linear, too; all other numbers step.
enum EZAnimInterp : int {
    kZInterpStep = 0,
    kZInterpLinear = 1,
    kZInterpBezier = 2,  // orientations use a spherical curve; colours and geometries step
    kZInterpEased = 3,
    kZInterpLast = 4,
};

// The behaviour before the first key and after the last one. Like 5, the values 1, 3 and 4 apply nothing.
enum EZAnimEndMode : int {
    kZAnimHold = 0,
    kZAnimLoop = 2,
    kZAnimIgnore = 5,  // the animation ends there
};

// Parameters of keyed maps. Those of keys have one element per key.
constexpr int kZParamAnimMapReserved = 10100000;
constexpr int kZParamAnimKey = 10100001;  // the time, followed by the components of the value
constexpr int kZParamAnimKeyTime = 10100002;
constexpr int kZParamAnimKeyValue = 10100003;
constexpr int kZParamAnimMapTension = 10100004;

class CZAnimMap : public CZKindOf<CZDataMap, kZClassAnimMap> {
public:
    virtual float GetStartTime() const { return 0; }
    virtual float GetEndTime() const { return 0; }
    virtual float GetDuration() const { return 0; }
};

class CZKeyedAnimMap : public CZKindOf<CZAnimMap, kZClassKeyedAnimMap> {
public:
    void Reset() override;

    int GetParamType(int id) const override;
    bool IsParamAnimatable(int id) const override { return false; }
    int GetParamElementCount(int id) const override;
    bool GetParamBoolAt(int id, int element) override;
    void SetParamBoolAt(int id, int element, bool value) override;
    int GetParamLongAt(int id, int element, int qualifier) override;
    void SetParamLongAt(int id, int element, int qualifier, int value) override;
    float GetParamFloatAt(int id, int element, int qualifier) override;
    void SetParamFloatAt(int id, int element, int qualifier, float value) override;
    void GetParamVct2At(int id, int element, int qualifier, CZVector2* value) override;
    void SetParamVct2At(int id, int element, int qualifier, const CZVector2& value) override;
    void GetParamVct3At(int id, int element, int qualifier, CZVector3* value) override;
    void SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) override;
    void GetParamVct4At(int id, int element, int qualifier, CZVector4* value) override;
    void SetParamVct4At(int id, int element, int qualifier, const CZVector4& value) override;
    void GetParamOriAt(int id, int element, int qualifier, CZOrientation* value) override;
    void SetParamOriAt(int id, int element, int qualifier, const CZOrientation& value) override;
    void GetParamColorAt(int id, int element, int qualifier, CZColor* value) override;
    void SetParamColorAt(int id, int element, int qualifier, const CZColor& value) override;
    void SelectParam(int id, int element = 0) override;
    void UnselectParam(int id, int element = 0) override;
    bool IsParamSelected(int id, int element = 0) const override;

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // The times of the first and the last key, and the duration between them; 0 without keys.
    float GetStartTime() const override;
    float GetEndTime() const override;
    float GetDuration() const override;

    int GetKeyCount() const { return int(m_keys.size()); }
    float GetKeyTime(int index) const { return m_keys[size_t(index)]->time; }
    bool IsKeyIndexValid(int paramId, int index) const;
    // Moves a key in time, which may change its index; references to it are updated. round is to a tenth of a
    // second. Returns false, without any change, when another key has that time.
    bool SetKeyTime(int index, float time, bool round);
    // Adds a key with value 0 at a time rounded to a tenth of a second. If there is already a key, returns
    // its index or -1.
    int CreateKeyAt(float time, bool returnExisting);
    void RemoveKey(int index);
    void ClearKeys();

    // Gives each key with a palette index the present value of that entry. Only maps of numbers and of
    // three-component vectors use palettes.
    void SetPalette(std::shared_ptr<const CZPalette> palette);
    const CZPalette* GetPalette() const { return m_palette.get(); }

    // The last key at or before a time; -1 before the first one. The search starts at the key found last.
    int FindKey(float time) const;

    // How far the curves deviate from straight lines, 0 to 1.
    float GetTension() const { return m_tension; }
    void SetTension(float tension);

protected:
    virtual std::unique_ptr<CZAnimKey> CreateKey() const = 0;
    virtual void ComputeKeyTangents(int index) {}
    virtual void ComputeStartTangent() {}
    virtual void ComputeEndTangent() {}
    virtual void TakePaletteValues() {}

    // The value of a key as a parameter.
    virtual int GetValueType() const = 0;
    virtual void GetKeyParam(int index, CZParamValue* value) const {}
    virtual void SetKeyParam(int index, const CZParamValue& value) {}

    CZAnimKey* GetBaseKey(int index) const { return m_keys[size_t(index)].get(); }
    int GetPrevKeyIndex(int index, bool wrapped) const;
    int GetNextKeyIndex(int index, bool wrapped) const;
    void RefreshAfterValueChange(int index);

    // A position between keys: the key before the time, and the fraction of the way to the next one, eased on
    // request. A part of 0 means the key's own value. There is no key before the first one.
    struct Place {
        int key;
        float part;
    };
    Place FindPlace(float time, int interp) const;

private:
    bool IsInKeyInterval(int index, float time) const;
    bool IsFreeBehind(int index, float time) const;
    void RefreshAfterInsert(int index);
    void RefreshAfterRemove(int index);
    void RecomputeAllTangents();

    // Return false unless the id and element refer to a value of that type, or a key with count numbers.
    template <class T>
    bool GetKeyValueOf(int id, int element, T* value) const;
    template <class T>
    bool SetKeyValueOf(int id, int element, const T& value);
    bool GetKeyNumbers(int id, int element, int count, float* numbers) const;
    bool SetKeyNumbers(int id, int element, int count, const float* numbers);

    std::vector<std::unique_ptr<CZAnimKey>> m_keys;
    std::shared_ptr<const CZPalette> m_palette;  // never set by streams
    int m_reserved = 0;                          // 0 to 10; only stored
    float m_tension = 0.25f;
    mutable int m_lastFound = 0;
};

// The base of maps for one type of value.
template <class TKey>
class CZTypedKeyedAnimMap : public CZKeyedAnimMap {
public:
    using Value = typename TKey::Value;

    // Without keys, the zero of the type.
    Value GetFirstValue() const { return GetKeyCount() > 0 ? GetKeyValue(0) : Value(); }
    Value GetLastValue() const { return GetKeyCount() > 0 ? GetKeyValue(GetKeyCount() - 1) : Value(); }
    const Value& GetKeyValue(int index) const { return GetKey(index).value; }
    // Returns false for keys that use a palette, and for missing keys.
    bool SetKeyValue(int index, const Value& value);

protected:
    std::unique_ptr<CZAnimKey> CreateKey() const override { return std::make_unique<TKey>(); }
    void TakePaletteValues() override;
    int GetValueType() const override;
    void GetKeyParam(int index, CZParamValue* value) const override;
    void SetKeyParam(int index, const CZParamValue& value) override;
    TKey& GetKey(int index) const { return static_cast<TKey&>(*GetBaseKey(index)); }
};

// Maps of numbers and vectors. Their curves also depend on the end modes: a looping one continues smoothly
// into itself.
template <class TKey>
class CZCurveKeyedAnimMap : public CZTypedKeyedAnimMap<TKey> {
public:
    using Value = typename TKey::Value;
    Value GetValueAt(float time, int interp, int beforeMode, int afterMode) const;

protected:
    void ComputeKeyTangents(int index) override;
    void ComputeStartTangent() override;
    void ComputeEndTangent() override;

private:
    Value m_startControl{};
    Value m_endControl{};
};

using CZKeyedAnimMap_Float =
    CZClassOf<CZCurveKeyedAnimMap<CZAnimKey_Float>, kZClassKeyedAnimMap_Float, kZTagKeyedAnimMap_Float>;
using CZKeyedAnimMap_Long =
    CZClassOf<CZCurveKeyedAnimMap<CZAnimKey_Long>, kZClassKeyedAnimMap_Long, kZTagKeyedAnimMap_Long>;
using CZKeyedAnimMap_Vct2 =
    CZClassOf<CZCurveKeyedAnimMap<CZAnimKey_Vct2>, kZClassKeyedAnimMap_Vct2, kZTagKeyedAnimMap_Vct2>;
using CZKeyedAnimMap_Vct3 =
    CZClassOf<CZCurveKeyedAnimMap<CZAnimKey_Vct3>, kZClassKeyedAnimMap_Vct3, kZTagKeyedAnimMap_Vct3>;

// Always steps.
class CZKeyedAnimMap_Bool : public CZClassOf<CZTypedKeyedAnimMap<CZAnimKey_Bool>, kZClassKeyedAnimMap_Bool,
                                             kZTagKeyedAnimMap_Bool> {
public:
    bool GetValueAt(float time) const;
};

class CZKeyedAnimMap_Color : public CZClassOf<CZTypedKeyedAnimMap<CZAnimKey_Color>, kZClassKeyedAnimMap_Color,
                                              kZTagKeyedAnimMap_Color> {
public:
    CZColor GetValueAt(float time, int interp, int beforeMode, int afterMode) const;
};

class CZKeyedAnimMap_Ori
    : public CZClassOf<CZTypedKeyedAnimMap<CZAnimKey_Ori>, kZClassKeyedAnimMap_Ori, kZTagKeyedAnimMap_Ori> {
public:
    CZKeyedAnimMap_Ori() { SetTension(1); }
    CZOrientation GetValueAt(float time, int interp, int beforeMode, int afterMode) const;

protected:
    void ComputeKeyTangents(int index) override;
    void ComputeStartTangent() override;
    void ComputeEndTangent() override;

private:
    CZQuat ComputeSquadControl(int previous, int index, int next) const;

    CZQuat m_startControl;
    CZQuat m_endControl;
};

// Vertex positions, which are written into a geometry or added to its own. Vertices without a value in the
// key don't change.
class CZKeyedAnimMap_Geom
    : public CZClassOf<CZKeyedAnimMap, kZClassKeyedAnimMap_Geom, kZTagKeyedAnimMap_Geom> {
public:
    void GetParamEntitiesAt(int id, int element, int qualifier, CZPtrArray<CZVector3*>* list) override;
    // Only sets as many vertices as the key has.
    void SetParamEntitiesAt(int id, int element, int qualifier, const CZPtrArray<CZVector3*>& list) override;

    void ApplyAt(float time, int interp, bool additive, CZGeometry* target) const;
    void ApplyFirst(bool additive, CZGeometry* target) const { ApplyKey(0, additive, target); }
    void ApplyLast(bool additive, CZGeometry* target) const { ApplyKey(GetKeyCount() - 1, additive, target); }
    void ApplyKey(int index, bool additive, CZGeometry* target) const;
    bool CaptureKeyFromGeometry(int index, CZGeometry* geometry);

protected:
    std::unique_ptr<CZAnimKey> CreateKey() const override { return std::make_unique<CZAnimKey_Geom>(); }
    int GetValueType() const override;

private:
    std::vector<CZVector3>& GetPositions(int index) const {
        return static_cast<CZAnimKey_Geom*>(GetBaseKey(index))->value;
    }
};

// Truncates a number; out of range, returns the nearest integer, and 0 for NaN.
int ZTruncateToLong(double value);
