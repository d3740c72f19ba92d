// The properties of a macro object, which pages and users handle as a unit.
//
// It holds the number by which pages address the object (its MOID), whether it can be selected, how it may be
// moved and turned, and how it snaps to other macro objects. Each snap definition shows its own parameters
// here: key k of the definition in slot s is parameter 20100000 + 100 s + k. A definition keeps its slot
// while others come and go; its element index counts sources first, then targets.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/engine_string.h"
#include "core/string_array.h"
#include "entity/property.h"
#include "scene/snap_definition.h"

constexpr int kZParamMOSnapTypes = 20003000;
constexpr int kZParamMOSelectable = 20003001;
constexpr int kZParamMOSelected = 20003002;
constexpr int kZParamMOTranslationModes = 20003003;
constexpr int kZParamMORotationModes = 20003004;
constexpr int kZParamMOObstacle = 20003005;
constexpr int kZParamMOSnapDefinitions = 20003006;
constexpr int kZParamMOMoid = 20003007;
constexpr int kZParamMOColliding = 20003008;
constexpr int kZFirstSnapParam = 20100000;
constexpr int kZLastSnapParam = 20199999;
constexpr int kZMaxSnapDefinitions = 1000;

enum EZMacroObjectFlag : uint8_t {
    kZMOSelectable = 1 << 0,
    kZMOSelected = 1 << 1,   // set by the selection
    kZMOColliding = 1 << 2,  // with something being dragged
    kZMOObstacle = 1 << 4,
};

// The names and codes of the translation and rotation modes.
constexpr int kZModeCount = 8;
extern const int kZTranslationModeCodes[kZModeCount];
extern const char* const kZTranslationModeNames[kZModeCount];
extern const int kZRotationModeCodes[kZModeCount];
extern const char* const kZRotationModeNames[kZModeCount];

class CZMacroObjectInfo : public CZClassOf<CZProperty, kZClassMacroObjectInfo, kZTagMacroObjectInfo>,
                          public IZMOInfoOwner {
public:
    CZMacroObjectInfo();
    ~CZMacroObjectInfo() override;
    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyEntityDataFrom(CZEntity* source) override;  // source is a CZMacroObjectInfo, as in CopyFrom
    void CopyFrom(CZEntity* source) override;
    bool HasName() const override { return false; }
    int GetParamType(int id) const override;
    bool IsParamSettable(int id) const override;
    bool IsParamAnimatable(int id) const override;
    int GetParamElementCount(int id) const override;
    bool GetParamBool(int id) override;
    void SetParamBool(int id, bool value) override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    void GetParamVct3(int id, int qualifier, CZVector3* value) override;
    void SetParamVct3(int id, int qualifier, const CZVector3& value) override;
    void GetParamOri(int id, int qualifier, CZOrientation* value) override;
    void SetParamOri(int id, int qualifier, const CZOrientation& value) override;
    const char* GetParamString(int id, int qualifier) override;
    void SetParamString(int id, int qualifier, const char* value) override;
    void SelectParam(int id, int element = 0) override;
    void UnselectParam(int id, int element = 0) override;
    bool IsParamSelected(int id, int element = 0) const override;
    bool HasSelectedParams() const override;
    void ClearCustomParams() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // IZMOInfoOwner
    void OnSnapParamsRemoved(const CZSnapDefinition* definition, int firstKey, int lastKey) override;

    int GetMoid() const { return m_moid; }  // -1 while the object is in no world
    void SetMoid(int moid) { m_moid = moid; }
    bool HasFlag(EZMacroObjectFlag flag) const { return (m_flags & flag) != 0; }
    void SetFlag(EZMacroObjectFlag flag, bool on) { m_flags = on ? m_flags | flag : m_flags & ~flag; }
    // The group of web parameters that came with the stream whose root this object is; -1 for none.
    int GetWebParamGroup() const { return m_webParamGroup; }
    void SetWebParamGroup(int group) { m_webParamGroup = group; }

    // Lists of names (or codes) with blanks between them.
    void SetSnapTypes(const char* text);
    void SetTranslationModes(const char* text);
    void SetRotationModes(const char* text);
    const char* GetSnapTypeText() const { return m_snapTypeText.c_str(); }
    const char* GetTranslationModeText() const { return m_translationModeText.c_str(); }
    const char* GetRotationModeText() const { return m_rotationModeText.c_str(); }
    const CZStringPtrFArray& GetSnapTypes() const { return m_snapTypes; }
    const CZIntFArray& GetTranslationModes() const { return m_translationModes; }
    const CZIntFArray& GetRotationModes() const { return m_rotationModes; }
    bool SharesSnapType(const CZMacroObjectInfo& other) const;
    static void ParseModeList(const char* text, const int* codes, const char* const* names, int count,
                              CZIntFArray* modes);

    // Snap definitions. Adding returns null when the list is full.
    CZSnapDefinition* AddSnapDefinition(bool target, int* element = nullptr);
    CZSnapDefinition* AddSnapDefinitionCopy(const CZSnapDefinition& source, int* element = nullptr);
    void RemoveItem(int element);
    int GetSnapDefinitionCount() const { return int(m_sources.size() + m_targets.size()); }
    int GetSourceCount() const { return int(m_sources.size()); }
    int GetTargetCount() const { return int(m_targets.size()); }
    CZSnapDefinition* GetSource(int index) const { return m_sources[index].get(); }
    CZSnapDefinition* GetTarget(int index) const { return m_targets[index].get(); }
    CZSnapDefinition* GetSnapDefinition(int element) const;  // null outside the lists
    // The definition that a parameter id belongs to, and the parameter's key in it.
    CZSnapDefinition* GetSnapItem(int paramId) const;
    static int SnapParamKey(int paramId) { return kZFirstSnapParam + (paramId - kZFirstSnapParam) % 100; }
    // The range of parameter ids under which a definition appears here.
    bool FindSnapSlot(int element, int* firstId, int* lastId) const;
    // Rebuilds the geometry of every definition from the box, sources first.
    void ForEachSnapItem(const CZBox3D* box);
    void SetSnapOwner(CZObject* object);

private:
    using CZSnapList = std::vector<std::unique_ptr<CZSnapDefinition>>;

    template <class TFunction>
    void ForEachDefinition(const TFunction& function) const {
        for (const CZSnapList* list : {&m_sources, &m_targets})
            for (size_t i = 0; i < list->size(); i++) function((*list)[i].get());
    }

    CZSnapDefinition* AddToList(std::unique_ptr<CZSnapDefinition> definition, int* element);
    void AssignSlot(int element);
    void ForgetSlotParams(int element);
    void DeleteSnapDefinitions();
    void CopyInfo(CZMacroObjectInfo* source);
    int ReadSnapList(CZIStream& stream);

    int m_moid = -1;
    uint8_t m_flags = 0;
    CZString m_snapTypeText;
    CZStringPtrFArray m_snapTypes;
    CZString m_translationModeText;
    CZIntFArray m_translationModes;
    CZString m_rotationModeText;
    CZIntFArray m_rotationModes;
    CZSnapList m_sources;
    CZSnapList m_targets;
    std::vector<int> m_slots;  // the element in each slot, -1 for a free one
    int m_webParamGroup = -1;
};

// Whether one of the object's snap sources fits a target of the other one, and faces it. If that has no
// targets, those of the nearest group around it count.
bool ZCanSnapTo(const CZObject& object, const CZObject& other);

// Whether the object is an obstacle: dragged obstacles can't enter others. Null is none.
bool ZIsObstacle(const CZObject* object);

// The index of the first equal entry of a table; -1 when there is none.
int ZIndexOfInt(int value, const int* table, int count);
int ZIndexOfString(const char* text, const char* const* table, int count);
