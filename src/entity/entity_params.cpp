// The parameters of entities: the end of the chain, which handles all ids unknown to derived classes.

#include <bit>

#include "core/param_value.h"
#include "core/status.h"
#include "entity/custom_param_set.h"
#include "entity/entity.h"

namespace {

// In a value, bools, integers and floats share their storage, and scenes read one type as another.
unsigned GetScalarBits(const CZParamValue& value) {
    // Gives the raw 32 bits, not a converted number: a float 1.0 yields 0x3F800000, a long -1
    // yields 0xFFFFFFFF and a bool yields 0 or 1. Other types count as 0.
    switch (value.GetType()) {
        case kZParamTypeBool:
            return value.GetBool();
        case kZParamTypeLong:
            return std::bit_cast<unsigned>(value.GetLong());
        case kZParamTypeFloat:
            return std::bit_cast<unsigned>(value.GetFloat());
        default:
            return 0;
    }
}

// Fetches a value from the user-defined parameters; false when there is none of the wanted type.
bool FetchValue(CZEntity* entity, int id, int qualifier, int type, CZParamValue* value) {
    // The qualifier travels inside the value, since GetParamValue has no argument for it, so it
    // must be set before the call. The wanted type isn't passed in; the result is tested for it,
    // and a value of another type counts as a miss instead of being converted.
    value->SetQualifier(qualifier);
    return !ZFailed(entity->GetParamValue(id, value)) && value->GetType() == type;
}

// Unlike FetchValue, this accepts whichever scalar type is stored and leaves the reading of the
// bits to the caller. A failed lookup gives 0, which the getters turn into false, 0 or 0.0.
unsigned FetchScalar(CZEntity* entity, int id, int qualifier) {
    CZParamValue value;
    value.SetQualifier(qualifier);
    return ZFailed(entity->GetParamValue(id, &value)) ? 0 : GetScalarBits(value);
}

// Calls a getter, which may leave the present content of the value unchanged.
template <class T, class TGetter>
void Fetch(CZParamValue* value, T current, void (CZParamValue::*store)(const T&), const TGetter& getter) {
    // The getter works on a copy of the present content. If it finds nothing it leaves the copy
    // alone, and the same content is stored again.
    getter(&current);
    (value->*store)(current);
}

// A list that owns its records.
struct CZRecordList {
    // These are plain pointers, deleted one by one in the destructor. Whoever receives the list
    // may use its records only until the enclosing block ends.
    CZPtrArray<CZVector3*> records;
    ~CZRecordList() {
        for (CZVector3* record : records) delete record;
    }
};

}  // namespace

// ---- Properties of parameters

bool CZEntity::MatchParamId(int a, int b) const {
    // kZWholeEntity on either side matches every id: -2 and 7 match, while 3 and 7 don't.
    // kZNoParam, which is -1, is no wildcard.
    return a == b || a == kZWholeEntity || b == kZWholeEntity;
}

// At this level only user-defined parameters have a type. GetParamAt and GetParam ask for it when
// the value they are to fill has none.
int CZEntity::GetParamType(int id) const {
    return m_customParams ? m_customParams->GetValueKind(id) : kZParamTypeNone;
}

// Without user-defined parameters the value stays as the caller passed it. The fetch helpers above
// therefore look at its type as well as at the status.
int CZEntity::GetParamValue(int id, CZParamValue* value) {
    return m_customParams ? m_customParams->GetValue(id, value) : 0;
}

// Setting a value doesn't create the set of user-defined parameters; without one, the value is
// dropped.
int CZEntity::SetParamValue(int id, const CZParamValue& value) {
    return m_customParams ? m_customParams->SetValue(id, value) : 0;
}

// ---- Values of any type

void CZEntity::GetParamAt(int id, int element, CZParamValue* value) {
    // A type already set in the value is the one the caller wants; an untyped value takes the
    // parameter's own. If neither has a type, the value stays as it is. From here a call goes down
    // one level at a time, for example GetParamFloatAt, GetParamFloat, FetchScalar and
    // GetParamValue, so a derived class can answer at the level that suits it.
    switch (value->GetType() ? value->GetType() : GetParamType(id)) {
        case kZParamTypeBool:
            // Bools have no qualifier argument. The other types are asked with qualifier 0,
            // whatever qualifier the value carries.
            value->SetBool(GetParamBoolAt(id, element));
            break;
        case kZParamTypeLong:
            value->SetLong(GetParamLongAt(id, element, 0));
            break;
        case kZParamTypeFloat:
            value->SetFloat(GetParamFloatAt(id, element, 0));
            break;
        case kZParamTypeVct2:
            Fetch(value, value->GetVector2(), &CZParamValue::SetVector2,
                  [=, this](CZVector2* v) { GetParamVct2At(id, element, 0, v); });
            break;
        case kZParamTypeVct3:
            Fetch(value, value->GetVector3(), &CZParamValue::SetVector3,
                  [=, this](CZVector3* v) { GetParamVct3At(id, element, 0, v); });
            break;
        case kZParamTypeVct4:
            Fetch(value, value->GetVector4(), &CZParamValue::SetVector4,
                  [=, this](CZVector4* v) { GetParamVct4At(id, element, 0, v); });
            break;
        case kZParamTypeQuat:
            Fetch(value, value->GetQuat(), &CZParamValue::SetQuat,
                  [=, this](CZQuat* v) { GetParamQuatAt(id, element, 0, v); });
            break;
        case kZParamTypeOri:
            Fetch(value, value->GetOrientation(), &CZParamValue::SetOrientation,
                  [=, this](CZOrientation* v) { GetParamOriAt(id, element, 0, v); });
            break;
        case kZParamTypeColor:
            Fetch(value, value->GetColor(), &CZParamValue::SetColor,
                  [=, this](CZColor* v) { GetParamColorAt(id, element, 0, v); });
            break;
        case kZParamTypeString:
            // The text may lie in m_scratchText, which the next string query on this entity
            // overwrites, so it goes into the value at once.
            value->SetString(GetParamStringAt(id, element, 0));
            break;
        case kZParamTypeEntityList: {
            CZRecordList list;
            GetParamEntitiesAt(id, element, 0, &list.records);
            // The present qualifier is passed along with the type, so that setting the type
            // doesn't lose it.
            value->SetType(kZParamTypeEntityList, value->GetQualifier());
            value->SetEntityList(list.records);
            break;
        }
        default:
            break;
    }
}

// Chooses the type as GetParamAt does, but calls the getters of whole parameters directly. What a
// class does in its element getters has no effect here.
void CZEntity::GetParam(int id, CZParamValue* value) {
    switch (value->GetType() ? value->GetType() : GetParamType(id)) {
        case kZParamTypeBool:
            value->SetBool(GetParamBool(id));
            break;
        case kZParamTypeLong:
            value->SetLong(GetParamLong(id, 0));
            break;
        case kZParamTypeFloat:
            value->SetFloat(GetParamFloat(id, 0));
            break;
        case kZParamTypeVct2:
            Fetch(value, value->GetVector2(), &CZParamValue::SetVector2,
                  [=, this](CZVector2* v) { GetParamVct2(id, 0, v); });
            break;
        case kZParamTypeVct3:
            Fetch(value, value->GetVector3(), &CZParamValue::SetVector3,
                  [=, this](CZVector3* v) { GetParamVct3(id, 0, v); });
            break;
        case kZParamTypeVct4:
            Fetch(value, value->GetVector4(), &CZParamValue::SetVector4,
                  [=, this](CZVector4* v) { GetParamVct4(id, 0, v); });
            break;
        case kZParamTypeQuat:
            Fetch(value, value->GetQuat(), &CZParamValue::SetQuat,
                  [=, this](CZQuat* v) { GetParamQuat(id, 0, v); });
            break;
        case kZParamTypeOri:
            Fetch(value, value->GetOrientation(), &CZParamValue::SetOrientation,
                  [=, this](CZOrientation* v) { GetParamOri(id, 0, v); });
            break;
        case kZParamTypeColor:
            Fetch(value, value->GetColor(), &CZParamValue::SetColor,
                  [=, this](CZColor* v) { GetParamColor(id, 0, v); });
            break;
        case kZParamTypeString:
            value->SetString(GetParamString(id, 0));
            break;
        case kZParamTypeEntityList: {
            CZRecordList list;
            GetParamEntities(id, 0, &list.records);
            value->SetType(kZParamTypeEntityList, value->GetQualifier());
            value->SetEntityList(list.records);
            break;
        }
        default:
            break;
    }
}

void CZEntity::SetParamAt(int id, int element, const CZParamValue& value) {
    // The type of the value decides which setter runs, not that of the parameter, and an untyped
    // value sets nothing. The setter has to cope with a type that differs from the stored one.
    switch (value.GetType()) {
        case kZParamTypeBool:
            SetParamBoolAt(id, element, value.GetBool());
            break;
        case kZParamTypeLong:
            SetParamLongAt(id, element, 0, value.GetLong());
            break;
        case kZParamTypeFloat:
            SetParamFloatAt(id, element, 0, value.GetFloat());
            break;
        case kZParamTypeVct2:
            SetParamVct2At(id, element, 0, value.GetVector2());
            break;
        case kZParamTypeVct3:
            SetParamVct3At(id, element, 0, value.GetVector3());
            break;
        case kZParamTypeVct4:
            SetParamVct4At(id, element, 0, value.GetVector4());
            break;
        case kZParamTypeQuat:
            SetParamQuatAt(id, element, 0, value.GetQuat());
            break;
        case kZParamTypeOri:
            SetParamOriAt(id, element, 0, value.GetOrientation());
            break;
        case kZParamTypeColor:
            SetParamColorAt(id, element, 0, value.GetColor());
            break;
        case kZParamTypeString:
            SetParamStringAt(id, element, 0, value.GetString());
            break;
        case kZParamTypeEntityList: {
            CZRecordList list;
            // The list owns the records it receives here and deletes them once the setter has
            // returned, so a setter must not keep pointers to them.
            value.GetEntityList(&list.records);
            SetParamEntitiesAt(id, element, 0, list.records);
            break;
        }
        default:
            break;
    }
}

void CZEntity::SetParam(int id, const CZParamValue& value) {
    // As in SetParamAt, the value's own qualifier isn't passed on: the setters that take one get
    // 0.
    switch (value.GetType()) {
        case kZParamTypeBool:
            SetParamBool(id, value.GetBool());
            break;
        case kZParamTypeLong:
            SetParamLong(id, 0, value.GetLong());
            break;
        case kZParamTypeFloat:
            SetParamFloat(id, 0, value.GetFloat());
            break;
        case kZParamTypeVct2:
            SetParamVct2(id, 0, value.GetVector2());
            break;
        case kZParamTypeVct3:
            SetParamVct3(id, 0, value.GetVector3());
            break;
        case kZParamTypeVct4:
            SetParamVct4(id, 0, value.GetVector4());
            break;
        case kZParamTypeQuat:
            SetParamQuat(id, 0, value.GetQuat());
            break;
        case kZParamTypeOri:
            SetParamOri(id, 0, value.GetOrientation());
            break;
        case kZParamTypeColor:
            SetParamColor(id, 0, value.GetColor());
            break;
        case kZParamTypeString:
            SetParamString(id, 0, value.GetString());
            break;
        case kZParamTypeEntityList: {
            CZRecordList list;
            value.GetEntityList(&list.records);
            SetParamEntities(id, 0, list.records);
            break;
        }
        default:
            break;
    }
}

// Reads, adds and writes back. The fresh value has no type, so GetParamAt picks the parameter's
// own and not that of delta. Where a class doesn't tell elements apart, this offsets the whole
// parameter.
void CZEntity::OffsetParamAt(int id, int element, const CZParamValue& delta) {
    CZParamValue value;
    GetParamAt(id, element, &value);
    value.Add(delta);
    SetParamAt(id, element, value);
}

// ---- Elements: by default, every parameter has a single one

bool CZEntity::GetParamBoolAt(int id, int element) {
    // The element is ignored here and in the functions below: element 3 reads the same value as
    // element 0. A class with array parameters has to handle their ids in its own At functions
    // before it falls back to these.
    return GetParamBool(id);
}
void CZEntity::SetParamBoolAt(int id, int element, bool value) {
    // Writing any element therefore replaces the whole parameter.
    SetParamBool(id, value);
}
int CZEntity::GetParamLongAt(int id, int element, int qualifier) {
    return GetParamLong(id, qualifier);
}
void CZEntity::SetParamLongAt(int id, int element, int qualifier, int value) {
    SetParamLong(id, qualifier, value);
}
float CZEntity::GetParamFloatAt(int id, int element, int qualifier) {
    return GetParamFloat(id, qualifier);
}
void CZEntity::SetParamFloatAt(int id, int element, int qualifier, float value) {
    SetParamFloat(id, qualifier, value);
}
// The Ex functions drop only the extra index and go on to the At function, not straight to the
// whole parameter. A class that handles elements there thus serves both calls.
void CZEntity::GetParamVct2AtEx(int id, int element, int extra, int qualifier, CZVector2* value) {
    GetParamVct2At(id, element, qualifier, value);
}
void CZEntity::GetParamVct2At(int id, int element, int qualifier, CZVector2* value) {
    GetParamVct2(id, qualifier, value);
}
void CZEntity::SetParamVct2AtEx(int id, int element, int extra, int qualifier, const CZVector2& value) {
    SetParamVct2At(id, element, qualifier, value);
}
void CZEntity::SetParamVct2At(int id, int element, int qualifier, const CZVector2& value) {
    SetParamVct2(id, qualifier, value);
}
void CZEntity::GetParamVct3At(int id, int element, int qualifier, CZVector3* value) {
    GetParamVct3(id, qualifier, value);
}
void CZEntity::SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) {
    SetParamVct3(id, qualifier, value);
}
void CZEntity::GetParamVct4At(int id, int element, int qualifier, CZVector4* value) {
    GetParamVct4(id, qualifier, value);
}
void CZEntity::SetParamVct4At(int id, int element, int qualifier, const CZVector4& value) {
    SetParamVct4(id, qualifier, value);
}
void CZEntity::GetParamQuatAt(int id, int element, int qualifier, CZQuat* value) {
    GetParamQuat(id, qualifier, value);
}
void CZEntity::SetParamQuatAt(int id, int element, int qualifier, const CZQuat& value) {
    SetParamQuat(id, qualifier, value);
}
void CZEntity::GetParamOriAt(int id, int element, int qualifier, CZOrientation* value) {
    GetParamOri(id, qualifier, value);
}
void CZEntity::SetParamOriAt(int id, int element, int qualifier, const CZOrientation& value) {
    SetParamOri(id, qualifier, value);
}
void CZEntity::GetParamColorAt(int id, int element, int qualifier, CZColor* value) {
    GetParamColor(id, qualifier, value);
}
void CZEntity::SetParamColorAt(int id, int element, int qualifier, const CZColor& value) {
    SetParamColor(id, qualifier, value);
}
// This passes on the pointer from GetParamString, with the same short lifetime.
const char* CZEntity::GetParamStringAt(int id, int element, int qualifier) {
    return GetParamString(id, qualifier);
}
void CZEntity::SetParamStringAt(int id, int element, int qualifier, const char* value) {
    SetParamString(id, qualifier, value);
}
// The content of the list is replaced, not extended, because GetParamEntities empties it first.
void CZEntity::GetParamEntitiesAt(int id, int element, int qualifier, CZPtrArray<CZVector3*>* list) {
    GetParamEntities(id, qualifier, list);
}
void CZEntity::SetParamEntitiesAt(int id, int element, int qualifier, const CZPtrArray<CZVector3*>& list) {
    SetParamEntities(id, qualifier, list);
}
// Pivots have no case in GetParamAt and SetParamAt, so a caller asks for them by name.
void CZEntity::GetParamPivotAt(int id, int element, int qualifier, CZVector3* pivot) {
    GetParamPivot(id, qualifier, pivot);
}
void CZEntity::SetParamPivotAt(int id, int element, int qualifier, const CZVector3& pivot) {
    SetParamPivot(id, qualifier, pivot);
}

// ---- Whole parameters: ids unknown to all classes are user-defined ones

bool CZEntity::GetParamBool(int id) {
    // Only the low byte counts. A long 5 reads as true, but a long 256 is 0x100 and reads as
    // false, and so does a float 1.0, whose bits 0x3F800000 end in a zero byte.
    return (FetchScalar(this, id, 0) & 0xFF) != 0;
}

void CZEntity::SetParamBool(int id, bool value) {
    CZParamValue boxed;
    boxed.SetBool(value);
    SetParamValue(id, boxed);
}

int CZEntity::GetParamLong(int id, int qualifier) {
    // The bits are reinterpreted, not converted: a stored float 1.0 reads as 1065353216. A missing
    // parameter gives 0, just like a stored 0; HasCustomParam tells the two apart for user-defined
    // ids.
    return std::bit_cast<int>(FetchScalar(this, id, qualifier));
}

void CZEntity::SetParamLong(int id, int qualifier, int value) {
    // The qualifier goes into the value on construction, since SetParamValue has no argument for
    // it. The setters below do the same.
    CZParamValue boxed(kZParamTypeLong, qualifier);
    boxed.SetLong(value);
    SetParamValue(id, boxed);
}

float CZEntity::GetParamFloat(int id, int qualifier) {
    // This mirrors GetParamLong: a stored long 1065353216 reads as 1.0, but a long 1 reads as
    // about 1.4e-45.
    return std::bit_cast<float>(FetchScalar(this, id, qualifier));
}

void CZEntity::SetParamFloat(int id, int qualifier, float value) {
    CZParamValue boxed(kZParamTypeFloat, qualifier);
    boxed.SetFloat(value);
    SetParamValue(id, boxed);
}

// If the parameter is missing or has another type, the caller's variable stays unchanged, so the
// caller must fill in its default first. The other vector getters and those for orientations and
// colors work the same way, and Fetch relies on it to keep the present content.
void CZEntity::GetParamVct2(int id, int qualifier, CZVector2* value) {
    CZParamValue boxed;
    if (FetchValue(this, id, qualifier, kZParamTypeVct2, &boxed)) *value = boxed.GetVector2();
}

void CZEntity::SetParamVct2(int id, int qualifier, const CZVector2& value) {
    CZParamValue boxed(kZParamTypeVct2, qualifier);
    boxed.SetVector2(value);
    SetParamValue(id, boxed);
}

void CZEntity::GetParamVct3(int id, int qualifier, CZVector3* value) {
    CZParamValue boxed;
    if (FetchValue(this, id, qualifier, kZParamTypeVct3, &boxed)) *value = boxed.GetVector3();
}

void CZEntity::SetParamVct3(int id, int qualifier, const CZVector3& value) {
    CZParamValue boxed(kZParamTypeVct3, qualifier);
    boxed.SetVector3(value);
    SetParamValue(id, boxed);
}

void CZEntity::GetParamVct4(int id, int qualifier, CZVector4* value) {
    CZParamValue boxed;
    if (FetchValue(this, id, qualifier, kZParamTypeVct4, &boxed)) *value = boxed.GetVector4();
}

void CZEntity::SetParamVct4(int id, int qualifier, const CZVector4& value) {
    CZParamValue boxed(kZParamTypeVct4, qualifier);
    boxed.SetVector4(value);
    SetParamValue(id, boxed);
}

// The type must match exactly: a parameter stored as kZParamTypeQuat isn't converted and counts as
// missing.
void CZEntity::GetParamOri(int id, int qualifier, CZOrientation* value) {
    CZParamValue boxed;
    if (FetchValue(this, id, qualifier, kZParamTypeOri, &boxed)) *value = boxed.GetOrientation();
}

void CZEntity::SetParamOri(int id, int qualifier, const CZOrientation& value) {
    CZParamValue boxed(kZParamTypeOri, qualifier);
    boxed.SetOrientation(value);
    SetParamValue(id, boxed);
}

void CZEntity::GetParamColor(int id, int qualifier, CZColor* value) {
    CZParamValue boxed;
    if (FetchValue(this, id, qualifier, kZParamTypeColor, &boxed)) *value = boxed.GetColor();
}

void CZEntity::SetParamColor(int id, int qualifier, const CZColor& value) {
    CZParamValue boxed(kZParamTypeColor, qualifier);
    boxed.SetColor(value);
    SetParamValue(id, boxed);
}

const char* CZEntity::GetParamString(int id, int qualifier) {
    CZParamValue boxed;
    const bool found = FetchValue(this, id, qualifier, kZParamTypeString, &boxed);
    // The boxed value ends with this function, so its text is copied into a member that outlives
    // the call. The pointer is good only until m_scratchText changes again: a caller that needs
    // two texts at once must copy the first. A missing parameter, another type and a null string
    // all give an empty text, never null.
    m_scratchText = found && boxed.GetString() ? boxed.GetString() : "";
    return m_scratchText.c_str();
}

void CZEntity::SetParamString(int id, int qualifier, const char* value) {
    CZParamValue boxed(kZParamTypeString, qualifier);
    boxed.SetString(value);
    SetParamValue(id, boxed);
}

void CZEntity::GetParamEntities(int id, int qualifier, CZPtrArray<CZVector3*>* list) {
    // Emptying the list first makes a missing parameter give an empty list. The vector getters
    // differ: they keep the old content.
    list->Free();
    CZParamValue boxed;
    // The records handed out belong to the caller, which has to delete them, as CZRecordList does.
    if (FetchValue(this, id, qualifier, kZParamTypeEntityList, &boxed)) boxed.GetEntityList(list);
}

// The records stay with the caller: SetParamAt and SetParam delete theirs right after this call.
void CZEntity::SetParamEntities(int id, int qualifier, const CZPtrArray<CZVector3*>& list) {
    CZParamValue boxed(kZParamTypeEntityList, qualifier);
    boxed.SetEntityList(list);
    SetParamValue(id, boxed);
}

// ---- Selected parameters

void CZEntity::SelectParam(int id, int element) {
    // The element is ignored, since selection works by whole parameters. kZWholeEntity has a flag
    // of its own and doesn't enter the list. An id enters the list only once, because
    // UnselectParam takes out a single entry.
    if (id == kZWholeEntity)
        m_wholeSelected = true;
    else if (m_selectedParams.IndexOf(id) < 0)
        m_selectedParams.Add(id);
}

void CZEntity::UnselectParam(int id, int element) {
    // The flag and the list are independent: after selecting 3 and kZWholeEntity, unselecting
    // kZWholeEntity leaves 3 selected.
    if (id == kZWholeEntity)
        m_wholeSelected = false;
    else
        m_selectedParams.RemoveAt(m_selectedParams.IndexOf(id));
}

bool CZEntity::IsParamSelected(int id, int element) const {
    // The flag doesn't extend to single ids: with just kZWholeEntity selected, id 3 counts as
    // unselected.
    return id == kZWholeEntity ? m_wholeSelected : m_selectedParams.IndexOf(id) >= 0;
}

bool CZEntity::HasSelectedParams() const {
    return m_wholeSelected || m_selectedParams.GetCount() > 0;
}

// ---- User-defined parameters

CZCustomParamSet& CZEntity::NeedCustomParams() {
    // The set is created on first need. Until then a null pointer stands for an empty set, and the
    // functions below test for it. The owner is set before a caller can add anything.
    if (!m_customParams) {
        m_customParams = std::make_unique<CZCustomParamSet>();
        m_customParams->SetOwner(this);
    }
    return *m_customParams;
}

void CZEntity::ClearCustomParams() {
    // This empties the set but keeps it, whereas RemoveCustomParam deletes it along with its last
    // parameter. GetCustomParamCount treats both alike.
    if (m_customParams) m_customParams->RemoveAll();
}

int CZEntity::GetCustomParamCount() const {
    return m_customParams ? m_customParams->GetCount() : 0;
}

int CZEntity::GetCustomParamId(int index) const {
    // The range test also covers the null pointer: without a set the count is 0, so no index
    // passes and m_customParams isn't used.
    return index >= 0 && index < GetCustomParamCount() ? m_customParams->GetAt(index)->id : kZNoParam;
}

bool CZEntity::HasCustomParam(int id) const {
    return m_customParams && m_customParams->IndexOf(id) >= 0;
}

// The result is a fixed text instead of null when the entity has no set, so it is no proof that
// the id exists.
const char* CZEntity::GetCustomParamName(int id) const {
    return m_customParams ? m_customParams->GetName(id) : kZUnknownParamName;
}

const char* CZEntity::GetCustomParamIdentifier(int id) const {
    return m_customParams ? m_customParams->GetIdentifier(id) : kZUnknownParamName;
}

int CZEntity::GetCustomParamFlags(int id) const {
    return m_customParams ? m_customParams->GetValueFlags(id) : 0;
}

int CZEntity::AddCustomParam(const char* name, int type) {
    // The first parameter of an entity has to create the set, hence NeedCustomParams instead of a
    // null test.
    return NeedCustomParams().Add(name, type);
}

int CZEntity::SetCustomParamName(int id, const char* name) {
    return m_customParams ? m_customParams->SetName(id, name) : kZFailed;
}

void CZEntity::RemoveCustomParam(int id) {
    if (!m_customParams) return;
    m_customParams->Remove(id);
    // The set goes with its last parameter, so a reference obtained from NeedCustomParams must not
    // be kept across this call.
    if (m_customParams->GetCount() == 0) m_customParams.reset();
}

// Reduces a name in place to ASCII letters, digits and underscores: "Max speed-2" becomes
// "Max_speed_2". Different names can become equal, as "a b" and "a-b" both give "a_b", so
// uniqueness has to be checked afterwards. A leading digit stays, and an empty name stays empty.
void ZSanitizeParamName(CZString* name) {
    CZString clean;
    // Each character gives exactly one in the result, so the final length is known here.
    clean.Reserve(name->GetLength());
    for (const char* c = name->c_str(); *c; c++) {
        // Comparing ranges instead of calling isalnum keeps the locale out of it. The bytes of a
        // non-ASCII character fail all three ranges, so a two-byte UTF-8 letter becomes two
        // underscores.
        const bool plain = (*c >= '0' && *c <= '9') || (*c >= 'A' && *c <= 'Z') || (*c >= 'a' && *c <= 'z');
        clean.AddChar(plain ? *c : '_');
    }
    // The swap comes last because the loop reads from the buffer of name, which must stay
    // unchanged until then.
    name->Swap(&clean);
}
