// Every element of a scene is an entity: objects, their places and materials, geometries, sounds,
// processors, sensors, actions, behaviours and worlds.
//
// An entity has a name, belongs to a world and to a framework, has typed parameters by number, reads and
// writes its own record in a stream, and updates the references that point at it. Only the framework creates
// and deletes entities; it resets each one before deleting it.
//
// Parameters: a class handles its own ids and passes every other id to its direct base. The chain ends here,
// with the user-defined parameters (ids 10500000 to 10599999). In the typed accessors, element is the element
// of an array parameter (0 otherwise), and qualifier is 3 for a value in world coordinates (0 otherwise). For
// unknown parameters, getters return false, 0, an empty text or an empty list, and leave outputs unchanged.
#pragma once

#include <cstdint>
#include <memory>

#include "core/engine_string.h"
#include "core/flex_array.h"
#include "entity/entity_addr.h"
#include "entity/identified_class.h"

struct CZColor;
class CZCustomParamSet;
class CZIStream;
class CZMaterial;
class CZOStream;
class CZOrientation;
class CZParamValue;
struct CZQuat;
struct CZVector2;
struct CZVector3;
struct CZVector4;
class IZUniverseMgr;

constexpr int kZFirstCustomParam = 10500000;
constexpr int kZLastCustomParam = 10599999;
constexpr int kZWorldCoordinates = 3;   // a parameter qualifier
constexpr int kZNoStreamAddress = -1;   // not written yet, or no entity
constexpr int kZMainStreamMode = 1;     // the record in the interface block
constexpr int kZUpdateStreamMode = 2;   // content that follows in a data block
constexpr int kZContentStreamMode = 3;  // likewise

// The families of entities, which worlds, streams and the factory keep apart.
enum EZFamily : uint8_t {
    kZFamilyNone,  // part of another entity, such as an action's trigger
    kZFamilySensor,
    kZFamilyAction,
    kZFamilyProcessor,
    kZFamilyObject,
    kZFamilyProperty,
    kZFamilyDataMap,
    kZFamilyBehavior,
};

// The values of GetParamUnit.
enum EZParamUnit : int {
    kZParamUnitNone = 0,
    kZParamUnitLength = 1,
    kZParamUnitScale = 8,
    kZParamUnitAngle = 9,
    kZParamUnitBuildAngle = 10,  // from which a mesh is built
};

// The values that a new entity gets from its creator and its world.
class IZEntityInit {
public:
    virtual void SetFramework(IZUniverseMgr* framework) = 0;
    virtual void SetWorldIndex(int index) = 0;
    virtual void SetName(const char* name) = 0;  // null empties the name

protected:
    ~IZEntityInit() = default;
};

// The references that point at an entity. Only CZEntityAddr and the entity itself call it.
class IZEntityAddrList {
public:
    virtual void AddAddress(CZEntityAddr* reference, int* index = nullptr) = 0;
    virtual void SetAddressAt(int index, CZEntityAddr* reference) = 0;
    virtual void RemoveAddressAt(int index) = 0;
    virtual void DetachAllAddresses() = 0;

protected:
    ~IZEntityAddrList() = default;
};

class CZEntity : public CZKindOf<CZIdentifiedClass, kZClassEntity>,
                 public IZEntityInit,
                 public IZEntityAddrList {
public:
    CZEntity();
    ~CZEntity() override;

    // Clears references, the name and user-defined parameters, before the entity is deleted or filled again.
    virtual void Reset();
    virtual bool IsCopyable() const { return false; }
    virtual void CopyEntityDataFrom(CZEntity* source);
    // Replaces the whole content; does nothing in classes that can't be copied.
    virtual void CopyFrom(CZEntity* source) {}

    // Defined once in the base class of each family.
    virtual EZFamily GetFamily() const = 0;
    bool IsSensor() const { return GetFamily() == kZFamilySensor; }
    bool IsAction() const { return GetFamily() == kZFamilyAction; }
    bool IsProcessor() const { return GetFamily() == kZFamilyProcessor; }
    bool IsObject() const { return GetFamily() == kZFamilyObject; }
    bool IsProperty() const { return GetFamily() == kZFamilyProperty; }
    bool IsDataMap() const { return GetFamily() == kZFamilyDataMap; }
    bool IsBehavior() const { return GetFamily() == kZFamilyBehavior; }

    virtual bool HasName() const { return true; }
    virtual int GetChunkBeginTag() const { return 0; }
    virtual int GetChunkEndTag() const { return 0; }
    virtual bool SupportsStreamMode(int mode) const { return (m_streamModes >> mode & 1) != 0; }

    // Properties of parameters. Two ids match when they refer to overlapping data; kZWholeEntity matches
    // every id.
    virtual bool MatchParamId(int a, int b) const;
    virtual int GetParamType(int id) const;  // an EZParamType
    virtual bool IsParamSettable(int id) const { return id != kZWholeEntity; }
    virtual bool IsParamAnimatable(int id) const { return id != kZWholeEntity; }
    // For references in old streams to a parameter that has moved since: returns the entity that has it now,
    // and its present id.
    virtual CZEntity* FindParamOfOldStream(const CZIStream& stream, int* id) { return this; }
    virtual int GetParamElementCountAt(int id, int element) const { return GetParamElementCount(id); }
    virtual int GetParamElementCount(int id) const { return 1; }

    // Values of any type. A getter whose value has no type yet uses the parameter's own; setters use the type
    // of the value.
    virtual void GetParamAt(int id, int element, CZParamValue* value);
    virtual void GetParam(int id, CZParamValue* value);
    virtual void SetParamAt(int id, int element, const CZParamValue& value);
    virtual void SetParam(int id, const CZParamValue& value);

    virtual bool GetParamBoolAt(int id, int element);
    virtual bool GetParamBool(int id);
    virtual void SetParamBoolAt(int id, int element, bool value);
    virtual void SetParamBool(int id, bool value);
    virtual int GetParamLongAt(int id, int element, int qualifier);
    virtual int GetParamLong(int id, int qualifier);
    virtual void SetParamLongAt(int id, int element, int qualifier, int value);
    virtual void SetParamLong(int id, int qualifier, int value);
    virtual float GetParamFloatAt(int id, int element, int qualifier);
    virtual float GetParamFloat(int id, int qualifier);
    virtual void SetParamFloatAt(int id, int element, int qualifier, float value);
    virtual void SetParamFloat(int id, int qualifier, float value);
    // The extended functions take one more number, which no class uses.
    virtual void GetParamVct2AtEx(int id, int element, int extra, int qualifier, CZVector2* value);
    virtual void GetParamVct2At(int id, int element, int qualifier, CZVector2* value);
    virtual void GetParamVct2(int id, int qualifier, CZVector2* value);
    virtual void SetParamVct2AtEx(int id, int element, int extra, int qualifier, const CZVector2& value);
    virtual void SetParamVct2At(int id, int element, int qualifier, const CZVector2& value);
    virtual void SetParamVct2(int id, int qualifier, const CZVector2& value);
    virtual void GetParamVct3At(int id, int element, int qualifier, CZVector3* value);
    virtual void GetParamVct3(int id, int qualifier, CZVector3* value);
    virtual void SetParamVct3At(int id, int element, int qualifier, const CZVector3& value);
    virtual void SetParamVct3(int id, int qualifier, const CZVector3& value);
    virtual void GetParamVct4At(int id, int element, int qualifier, CZVector4* value);
    virtual void GetParamVct4(int id, int qualifier, CZVector4* value);
    virtual void SetParamVct4At(int id, int element, int qualifier, const CZVector4& value);
    virtual void SetParamVct4(int id, int qualifier, const CZVector4& value);
    virtual void GetParamQuatAt(int id, int element, int qualifier, CZQuat* value);
    virtual void GetParamQuat(int id, int qualifier, CZQuat* value) {}
    virtual void SetParamQuatAt(int id, int element, int qualifier, const CZQuat& value);
    virtual void SetParamQuat(int id, int qualifier, const CZQuat& value) {}
    virtual void GetParamOriAt(int id, int element, int qualifier, CZOrientation* value);
    virtual void GetParamOri(int id, int qualifier, CZOrientation* value);
    virtual void SetParamOriAt(int id, int element, int qualifier, const CZOrientation& value);
    virtual void SetParamOri(int id, int qualifier, const CZOrientation& value);
    virtual void GetParamColorAt(int id, int element, int qualifier, CZColor* value);
    virtual void GetParamColor(int id, int qualifier, CZColor* value);
    virtual void SetParamColorAt(int id, int element, int qualifier, const CZColor& value);
    virtual void SetParamColor(int id, int qualifier, const CZColor& value);
    // Never null. The text is valid until another text is requested from the same entity.
    virtual const char* GetParamStringAt(int id, int element, int qualifier);
    virtual const char* GetParamString(int id, int qualifier);
    virtual void SetParamStringAt(int id, int element, int qualifier, const char* value);
    virtual void SetParamString(int id, int qualifier, const char* value);
    // Lists of records of three numbers (type kZParamTypeEntityList), in practice vertex positions. The
    // caller owns the records of the list it is given.
    virtual void GetParamEntitiesAt(int id, int element, int qualifier, CZPtrArray<CZVector3*>* list);
    virtual void GetParamEntities(int id, int qualifier, CZPtrArray<CZVector3*>* list);
    virtual void SetParamEntitiesAt(int id, int element, int qualifier, const CZPtrArray<CZVector3*>& list);
    virtual void SetParamEntities(int id, int qualifier, const CZPtrArray<CZVector3*>& list);

    // The unit in which the value is shown: an EZParamUnit.
    virtual int GetParamUnit(int id) const { return 0; }
    // The point about which a parameter turns.
    virtual void GetParamPivotAt(int id, int element, int qualifier, CZVector3* pivot);
    virtual void GetParamPivot(int id, int qualifier, CZVector3* pivot) {}
    virtual void SetParamPivotAt(int id, int element, int qualifier, const CZVector3& pivot);
    virtual void SetParamPivot(int id, int qualifier, const CZVector3& pivot) {}

    virtual bool IsPickable() const { return false; }

    // Called by the materials and geometries that an entity uses. Implemented by shapes.
    virtual CZMaterial* GetMaterial() const { return nullptr; }
    virtual void DropMaterial() {}  // called when it is being deleted
    virtual void OnVertexCountChanged(int difference) {}

    // Selected parameters are those being edited; kZWholeEntity selects the entity as a whole.
    virtual void SelectParam(int id, int element = 0);
    virtual void UnselectParam(int id, int element = 0);
    virtual bool IsParamSelected(int id, int element = 0) const;
    virtual bool HasSelectedParams() const;

    // Deletes the user-defined parameters.
    virtual void ClearCustomParams();

    // Called by the owner of an array parameter or a user-defined one when all or part of it is removed.
    virtual void NotifyParamElementRemoved(int id, int element);
    virtual void NotifyParamRemoved(int id);
    // Redirects all references to this entity to another one that replaces it.
    void HandOverAddresses(CZEntity* successor);

    // The user-defined parameters. Both functions return 0 if there are none, and -1 for an unknown id.
    // Setting returns kZNothingToDo for a value of another type.
    virtual int GetParamValue(int id, CZParamValue* value);
    virtual int SetParamValue(int id, const CZParamValue& value);

    // The class's record in the main chunk: its own data, then its references to other entities. Overrides
    // call their base first.
    virtual int WriteData(CZOStream& stream);
    virtual int ReadData(CZIStream& stream);
    virtual int WriteRefs(CZOStream& stream);
    virtual int ReadRefs(CZIStream& stream);

    virtual bool IsPersistent() const { return true; }

    // Content streamed in separate blocks. WriteModeData sets keepUncompressed if the content is compressed
    // already, so that its block isn't compressed again.
    virtual int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed);
    virtual int WriteModeRefs(CZOStream& stream, int mode);
    virtual int ReadModeData(CZIStream& stream, int mode);
    virtual int ReadModeRefs(CZIStream& stream, int mode);

    // IZEntityInit
    void SetFramework(IZUniverseMgr* framework) override { m_framework = framework; }
    void SetWorldIndex(int index) override { m_worldIndex = index; }
    void SetName(const char* name) override;
    // IZEntityAddrList
    void AddAddress(CZEntityAddr* reference, int* index = nullptr) override;
    void SetAddressAt(int index, CZEntityAddr* reference) override;
    void RemoveAddressAt(int index) override;
    void DetachAllAddresses() override;

    IZUniverseMgr* GetFramework() const { return m_framework; }
    int GetWorldIndex() const { return m_worldIndex; }  // kZNoWorld when it is in none
    const char* GetName() const;                        // never null
    // Never used again for another entity, unlike memory addresses.
    unsigned GetSerialNumber() const { return m_serialNumber; }
    bool IsNamed() const { return HasName() && m_name.HasText(); }
    int GetAddressCount() const { return m_addresses.GetCount(); }
    CZEntityAddr* GetAddressAt(int index) const { return m_addresses.GetAt(index); }

    // Loaded: the content is complete. Code that builds an entity marks it itself.
    bool IsLoaded() const { return m_loaded; }
    void MarkLoaded() { m_loaded = true; }
    void SetLoaded(bool on) { m_loaded = on; }

    // Settings for stream writers: the address in the stream, the modes in which it has content, the group (0
    // to 3) by which writers select and order, and whether the entity is written at all.
    int GetStreamAddress() const { return m_streamAddress; }
    void SetStreamAddress(int address) { m_streamAddress = address; }
    uint8_t GetStreamModes() const { return m_streamModes; }
    void SetStreamMode(int mode, bool on);
    int GetStreamGroup() const { return m_streamGroup; }
    void SetOwnStreamGroup(int group) { m_streamGroup = group; }
    bool GetPersistentFlag() const { return m_persistent; }
    void SetPersistentFlag(bool on) { m_persistent = on; }

    // The part of CopyEntityDataFrom that is the same for all classes: stream modes, group and user-defined
    // parameters, but not the name.
    void CopyBaseDataFrom(CZEntity* source);

    // User-defined parameters. The set is created with the first one and deleted with the last.
    const CZCustomParamSet* GetCustomParams() const { return m_customParams.get(); }
    int GetCustomParamCount() const;
    int GetCustomParamId(int index) const;  // kZNoParam when out of range
    bool HasCustomParam(int id) const;
    const char* GetCustomParamName(int id) const;        // "<Parameter>" for an unknown one
    const char* GetCustomParamIdentifier(int id) const;  // the name as scripts write it
    int GetCustomParamFlags(int id) const;               // 2 for an orientation, otherwise 0
    int AddCustomParam(const char* name, int type);      // returns the id, -1 when there are too many
    int SetCustomParamName(int id, const char* name);
    void RemoveCustomParam(int id);

    // Called when a parameter is removed: clears references to it, and unselects it.
    void ForgetParam(int id);
    // Correct the references to an array parameter when its elements move.
    void InsertParamElementRefs(int id, int index) { ShiftParamElementRefs(id, index, 1); }
    void ShiftParamElementRefs(int id, int index, int count);
    void MoveParamElementRefs(int id, int from, int to);
    // Adds to the value of one element.
    void OffsetParamAt(int id, int element, const CZParamValue& delta);

    // The chunk in a stream. The reader has read the opening tag already, by which it created the entity.
    int WriteChunk(CZOStream& stream);
    int ReadChunk(CZIStream& stream);
    int ReadChunkAndMarkLoaded(CZIStream& stream);
    // The chunk for any mode; kZNothingToDo when the entity has none. Except in the main mode, the opening
    // tag is read here too.
    int WriteChunkForMode(CZOStream& stream, int mode, bool* keepUncompressed);
    int ReadChunkForMode(CZIStream& stream, int mode);

private:
    CZCustomParamSet& NeedCustomParams();

    const unsigned m_serialNumber;
    int m_worldIndex;
    IZUniverseMgr* m_framework = nullptr;
    CZEntityAddrPtrFArray m_addresses;
    CZString m_name;
    std::unique_ptr<CZCustomParamSet> m_customParams;
    CZParamIDFArray m_selectedParams;
    bool m_wholeSelected = false;
    int m_streamAddress = kZNoStreamAddress;
    uint8_t m_streamModes = 1 << kZMainStreamMode;
    int m_streamGroup = 0;
    bool m_persistent = true;
    bool m_loaded = false;
    CZString m_scratchText;
};

// Replaces everything but ASCII letters and digits by "_", in place.
void ZSanitizeParamName(CZString* name);
