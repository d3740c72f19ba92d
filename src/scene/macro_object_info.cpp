/*
 * Manages how an object may be snapped, dragged and turned, and exposes this as parameters.
 * Definitions live in two lists, sources and targets, but are numbered as one run of elements with
 * the sources first. Because those numbers shift when definitions come and go, m_slots maps a
 * fixed slot to the present element, and parameter ids are built from the slot. An access by id
 * goes from id to slot to element to definition, and falls back to CZProperty when there is none.
 * Code that adds or removes a definition must therefore keep the lists and the slots in step. The
 * free functions at the end use the definitions to decide whether two objects fit together.
 */
#include "scene/macro_object_info.h"

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "scene/composite_object.h"
#include "scene/drag_modes.h"
#include "scene/full_ks.h"
#include "scene/object.h"

// Codes and names are parallel tables: ParseModeList finds a name and takes the code at the same
// index. A new mode needs an entry at the same place in both.
const int kZTranslationModeCodes[kZModeCount] = {
    kZTranslateHorizontal, kZTranslateVertical, kZTranslateFrontBack, kZTranslateBackFront,
    kZTranslateX,          kZTranslateY,        kZTranslateZ,         kZTranslateFree};
const char* const kZTranslationModeNames[kZModeCount] = {"Horizontal", "Vertical", "Front/Back", "Back/Front",
                                                         "X-Axis",     "Y-Axis",   "Z-Axis",     "Free"};
const int kZRotationModeCodes[kZModeCount] = {kZTrackballViewZ,        kZTrackballViewX,  kZTrackballViewY,
                                              kZTrackballViewXOrViewY, kZTrackballLocalX, kZTrackballLocalY,
                                              kZTrackballLocalZ,       kZTrackballFree};
const char* const kZRotationModeNames[kZModeCount] = {"Roll", "Tilt", "Turn", "Tilt or Turn",
                                                      "X",    "Y",    "Z",    "Free"};

// The distance between the first ids of two neighbouring slots. The settings of one definition
// must fit below it, or their ids would run into the next slot.
constexpr int kParamsPerSlot = 100;
// The smallest record holds a byte of flags, an empty text and a nature.
constexpr int kSmallestSnapRecord = 3;

static bool IsSnapParam(int id) {
    return id >= kZFirstSnapParam && id <= kZLastSnapParam;
}

CZMacroObjectInfo::CZMacroObjectInfo() = default;
CZMacroObjectInfo::~CZMacroObjectInfo() = default;

// ---- Emptying and copying

void CZMacroObjectInfo::DeleteSnapDefinitions() {
    // Detach the definitions while the lists are still whole; clearing the lists then destroys
    // them.
    ForEachDefinition([](CZSnapDefinition* definition) { definition->DetachOwner(); });
    m_sources.clear();
    m_targets.clear();
    // With the slots gone too, the next definition added starts again at slot 0.
    m_slots.clear();
}

void CZMacroObjectInfo::Reset() {
    DeleteSnapDefinitions();
    CZProperty::Reset();
}

// Unlike Reset, this announces the removal. The notices and ForgetSlotParams come first because
// they need the definitions and slots that DeleteSnapDefinitions drops. The flags stay as they
// are.
void CZMacroObjectInfo::ClearCustomParams() {
    NotifyParamRemoved(kZParamMOSnapDefinitions);
    for (int i = 0; i < GetSnapDefinitionCount(); i++) ForgetSlotParams(i);
    DeleteSnapDefinitions();
    SetSnapTypes("");
    SetTranslationModes("");
    SetRotationModes("");
    CZProperty::ClearCustomParams();
}

void CZMacroObjectInfo::CopyEntityDataFrom(CZEntity* source) {
    // Copying from itself would add to the very lists that CopyInfo is walking through.
    if (source == this) return;
    CZProperty::CopyEntityDataFrom(source);
    CopyInfo(static_cast<CZMacroObjectInfo*>(source));
}

void CZMacroObjectInfo::CopyFrom(CZEntity* source) {
    // Without this test, ClearCustomParams would empty the source before it is copied.
    if (source == this) return;
    ClearCustomParams();
    CopyBaseDataFrom(source);
    CopyInfo(static_cast<CZMacroObjectInfo*>(source));
}

// The source must be a CZMacroObjectInfo, as both callers cast without a check. The texts go
// through the setters so that the parsed lists are rebuilt. Slots aren't copied: a definition in
// slot 1 of the source lands in slot 0 of an empty copy. The moid isn't copied here either.
void CZMacroObjectInfo::CopyInfo(CZMacroObjectInfo* source) {
    SetSnapTypes(source->GetSnapTypeText());
    SetTranslationModes(source->GetTranslationModeText());
    SetRotationModes(source->GetRotationModeText());
    // The selected and colliding flags describe the object itself and aren't copied.
    constexpr uint8_t kOwnFlags = kZMOSelected | kZMOColliding;
    // For example, a source that is selectable and selected, copied to an object that is
    // colliding, gives selectable and colliding.
    m_flags = (source->m_flags & ~kOwnFlags) | (m_flags & kOwnFlags);
    source->ForEachDefinition([this](CZSnapDefinition* definition) { AddSnapDefinitionCopy(*definition); });
}

// ---- Types and modes

void CZMacroObjectInfo::SetSnapTypes(const char* text) {
    // The text is kept as given, for the string parameter and the stream; the split list serves
    // the matching. Null counts as empty.
    m_snapTypeText = text ? text : "";
    ZSplitNames(m_snapTypeText.c_str(), &m_snapTypes);
}

void CZMacroObjectInfo::SetTranslationModes(const char* text) {
    m_translationModeText = text ? text : "";
    ParseModeList(m_translationModeText.c_str(), kZTranslationModeCodes, kZTranslationModeNames, kZModeCount,
                  &m_translationModes);
}

void CZMacroObjectInfo::SetRotationModes(const char* text) {
    m_rotationModeText = text ? text : "";
    ParseModeList(m_rotationModeText.c_str(), kZRotationModeCodes, kZRotationModeNames, kZModeCount,
                  &m_rotationModes);
}

// One common name is enough. This compares the types of the whole objects, while ZCanSnapTo
// compares single definitions.
bool CZMacroObjectInfo::SharesSnapType(const CZMacroObjectInfo& other) const {
    return ZHaveCommonName(m_snapTypes, other.m_snapTypes);
}

// Keeps the order of the text and drops unknown words and repeats. The words Roll, Tilt and Roll,
// for instance, give kZTrackballViewZ and kZTrackballViewX.
void CZMacroObjectInfo::ParseModeList(const char* text, const int* codes, const char* const* names, int count,
                                      CZIntFArray* modes) {
    modes->RemoveAll();
    CZStringPtrFArray words;
    ZSplitNames(text, &words);
    for (const CZString* word : words) {
        // A mode is given by its code or by its name.
        int code = 0;
        bool known = false;
        // A word that reads as a number is taken as a code and isn't tried as a name, so a number
        // outside the table is dropped.
        if (word->ToLong(&code)) {
            known = ZIndexOfInt(code, codes, count) >= 0;
        } else if (const int index = ZIndexOfString(word->c_str(), names, count); index >= 0) {
            code = codes[index];
            known = true;
        }
        // Comparing codes, not words, also catches a mode given once by name and once by code.
        if (known && modes->IndexOf(code) < 0) modes->Add(code);
    }
}

int ZIndexOfInt(int value, const int* table, int count) {
    for (int i = 0; i < count; i++)
        if (table[i] == value) return i;
    return -1;
}

int ZIndexOfString(const char* text, const char* const* table, int count) {
    for (int i = 0; i < count; i++)
        if (ZCompareStrings(text, table[i]) == 0) return i;
    return -1;
}

// ---- Snap definitions

CZSnapDefinition* CZMacroObjectInfo::GetSnapDefinition(int element) const {
    // The test for negative values matters for free slots too: they hold -1, and GetSnapItem
    // passes that on unchecked.
    if (element < 0 || element >= GetSnapDefinitionCount()) return nullptr;
    const int sources = GetSourceCount();
    // With 2 sources and 3 targets, element 3 is m_targets[1].
    return element < sources ? m_sources[element].get() : m_targets[element - sources].get();
}

// The hundreds of the offset give the slot: kZFirstSnapParam + 205 belongs to slot 2. Null for ids
// outside the snap range, slots past the end and free slots, which sends the parameter methods
// below on to CZProperty.
CZSnapDefinition* CZMacroObjectInfo::GetSnapItem(int paramId) const {
    if (!IsSnapParam(paramId)) return nullptr;
    const size_t slot = size_t(paramId - kZFirstSnapParam) / kParamsPerSlot;
    return slot < m_slots.size() ? GetSnapDefinition(m_slots[slot]) : nullptr;
}

// The way back from an element to its ids. The last id is that of the last setting in use, not the
// end of the block of 100. Both ids are -1 when nothing is found.
bool CZMacroObjectInfo::FindSnapSlot(int element, int* firstId, int* lastId) const {
    *firstId = *lastId = -1;
    // An element of -1 would otherwise match the first free slot.
    if (element < 0) return false;
    for (size_t slot = 0; slot < m_slots.size(); slot++) {
        if (m_slots[slot] != element) continue;
        *firstId = kZFirstSnapParam + kParamsPerSlot * int(slot);
        *lastId = *firstId + kZParamSnapUnsnapDist - kZFirstSnapParam;
        return true;
    }
    return false;
}

// Returns null when the number of definitions is at its limit, as does AddSnapDefinitionCopy.
CZSnapDefinition* CZMacroObjectInfo::AddSnapDefinition(bool target, int* element) {
    auto definition = std::make_unique<CZSnapDefinition>(target);
    definition->SetNature(kZSnapPointAllCorners);
    return AddToList(std::move(definition), element);
}

CZSnapDefinition* CZMacroObjectInfo::AddSnapDefinitionCopy(const CZSnapDefinition& source, int* element) {
    auto definition = std::make_unique<CZSnapDefinition>(source.IsTarget());
    definition->CopyFrom(source);
    return AddToList(std::move(definition), element);
}

CZSnapDefinition* CZMacroObjectInfo::AddToList(std::unique_ptr<CZSnapDefinition> definition, int* element) {
    // Set first, so that a caller also gets -1 when the limit refuses the definition, which is
    // then destroyed with the parameter.
    if (element) *element = -1;
    if (GetSnapDefinitionCount() >= kZMaxSnapDefinitions) return nullptr;
    CZEntity* owner = GetFirstOwner();
    // A definition added before there is an owning object gets it later through SetSnapOwner.
    if (owner && owner->IsObject()) definition->SetOwnerObject(static_cast<CZObject*>(owner));

    const bool target = definition->IsTarget();
    // Taken before the list grows. With 2 sources and 3 targets, a new source becomes element 2
    // and moves the targets up, while a new target becomes element 5.
    const int index = target ? GetSnapDefinitionCount() : GetSourceCount();
    CZSnapList& list = target ? m_targets : m_sources;
    list.push_back(std::move(definition));
    AssignSlot(index);
    if (element) *element = index;
    // The caller doesn't own the definition. The pointer outlasts growth of the list, which moves
    // the unique_ptr but not the definition.
    return list.back().get();
}

// Renumbers the elements in the slots, then gives the new one the first free slot or appends one.
// Adding element 1 to {0, -1, 1} first gives {0, -1, 2} and then {0, 1, 2}: the definition that
// moved up keeps slot 2 and so its parameter ids.
void CZMacroObjectInfo::AssignSlot(int element) {
    // The elements behind the new one move up.
    InsertParamElementRefs(kZParamMOSnapDefinitions, element);
    // Pointing into m_slots holds because the vector grows only when no free slot was found.
    int* freeSlot = nullptr;
    for (int& slot : m_slots) {
        if (slot >= element) slot++;
        if (slot < 0 && !freeSlot) freeSlot = &slot;
    }
    if (freeSlot)
        *freeSlot = element;
    else
        m_slots.push_back(element);
}

// Drops what is tied to the ids of one definition, here and in the framework. It has to run while
// the slot still names the element. Since AssignSlot reuses free slots, anything left behind would
// pass to the next definition that gets these ids.
void CZMacroObjectInfo::ForgetSlotParams(int element) {
    int firstId, lastId;
    if (!FindSnapSlot(element, &firstId, &lastId)) return;
    if (GetFramework()) GetFramework()->OnParamsRemoved(this, firstId, lastId);
    for (int id = firstId; id <= lastId; id++) ForgetParam(id);
}

void CZMacroObjectInfo::RemoveItem(int element) {
    if (!GetSnapDefinition(element)) return;
    // Both steps look the element up by its present number, so they come before the slots and
    // lists change.
    NotifyParamElementRemoved(kZParamMOSnapDefinitions, element);
    ForgetSlotParams(element);

    // Free its slot; the others keep theirs.
    for (int& slot : m_slots) {
        // Removing element 1 from {0, 2, 1} gives {0, 1, -1}, and the free slot at the end is then
        // dropped.
        if (slot == element)
            slot = -1;
        else if (slot > element)
            slot--;
    }
    // Free slots in the middle must stay, since dropping them would change the ids of the slots
    // behind.
    if (!m_slots.empty() && m_slots.back() < 0) m_slots.pop_back();

    // The definition is still in its list here, so the count of sources still fits the old element
    // number.
    const int sources = GetSourceCount();
    CZSnapList& list = element < sources ? m_sources : m_targets;
    const auto place = list.begin() + (element < sources ? element : element - sources);
    (*place)->DetachOwner();
    list.erase(place);
}

// Despite the name it takes no callback: it has each definition build its geometry from the box.
void CZMacroObjectInfo::ForEachSnapItem(const CZBox3D* box) {
    ForEachDefinition([box](CZSnapDefinition* definition) { definition->BuildSnapGeometry(box); });
}

void CZMacroObjectInfo::SetSnapOwner(CZObject* object) {
    ForEachDefinition([object](CZSnapDefinition* definition) { definition->SetOwnerObject(object); });
}

// The keys are ids as in slot 0, so the offset of the slot is added: in slot 3, each key moves up
// by 300. A definition has one slot, hence the return after the first match.
void CZMacroObjectInfo::OnSnapParamsRemoved(const CZSnapDefinition* definition, int firstKey, int lastKey) {
    for (size_t slot = 0; slot < m_slots.size(); slot++) {
        if (GetSnapDefinition(m_slots[slot]) != definition) continue;
        const int offset = kParamsPerSlot * int(slot);
        for (int key = firstKey; key <= lastKey; key++) ForgetParam(key + offset);
        return;
    }
}

// ---- Parameters

int CZMacroObjectInfo::GetParamType(int id) const {
    // The parameter methods share one order: ids of this class, then those of a snap definition,
    // then CZProperty. SnapParamKey turns an id into the key that a definition understands,
    // whatever its slot.
    switch (id) {
        case kZParamMOSnapTypes:
        case kZParamMOTranslationModes:
        case kZParamMORotationModes:
            return kZParamTypeString;
        case kZParamMOSelectable:
        case kZParamMOSelected:
        case kZParamMOObstacle:
        case kZParamMOColliding:
            return kZParamTypeBool;
        case kZParamMOMoid:
            return kZParamTypeLong;
        default:
            break;
    }
    const CZSnapDefinition* definition = GetSnapItem(id);
    return definition ? definition->GetParamType(SnapParamKey(id)) : CZProperty::GetParamType(id);
}

// Parameters that can be read but neither set nor animated. The setters below ignore them without
// an error.
static bool IsReadOnly(int id) {
    return id == kZParamMOSelected || id == kZParamMOMoid || id == kZParamMOColliding;
}

bool CZMacroObjectInfo::IsParamSettable(int id) const {
    if (IsReadOnly(id)) return false;
    const CZSnapDefinition* definition = GetSnapItem(id);
    return definition ? definition->IsParamSettable(SnapParamKey(id)) : CZProperty::IsParamSettable(id);
}

bool CZMacroObjectInfo::IsParamAnimatable(int id) const {
    if (IsReadOnly(id)) return false;
    const CZSnapDefinition* definition = GetSnapItem(id);
    return definition ? definition->IsParamAnimatable(SnapParamKey(id)) : CZProperty::IsParamAnimatable(id);
}

// Counts sources and targets together, to match the element numbers that SelectParam and
// RemoveItem take.
int CZMacroObjectInfo::GetParamElementCount(int id) const {
    return id == kZParamMOSnapDefinitions ? GetSnapDefinitionCount() : CZProperty::GetParamElementCount(id);
}

bool CZMacroObjectInfo::GetParamBool(int id) {
    switch (id) {
        case kZParamMOSelectable:
            return HasFlag(kZMOSelectable);
        case kZParamMOSelected:
            return HasFlag(kZMOSelected);
        case kZParamMOObstacle:
            return HasFlag(kZMOObstacle);
        case kZParamMOColliding:
            return HasFlag(kZMOColliding);
        default:
            break;
    }
    const CZSnapDefinition* definition = GetSnapItem(id);
    return definition ? definition->GetFlag(SnapParamKey(id)) : CZProperty::GetParamBool(id);
}

// Writing the selected or colliding flag does nothing here: the last test keeps it from reaching
// CZProperty.
void CZMacroObjectInfo::SetParamBool(int id, bool value) {
    if (id == kZParamMOSelectable)
        SetFlag(kZMOSelectable, value);
    else if (id == kZParamMOObstacle)
        SetFlag(kZMOObstacle, value);
    else if (CZSnapDefinition* definition = GetSnapItem(id))
        definition->SetFlag(SnapParamKey(id), value);
    else if (!IsReadOnly(id))
        CZProperty::SetParamBool(id, value);
}

int CZMacroObjectInfo::GetParamLong(int id, int qualifier) {
    if (id == kZParamMOMoid) return m_moid;
    const CZSnapDefinition* definition = GetSnapItem(id);
    return definition ? definition->GetEnumParam(SnapParamKey(id)) : CZProperty::GetParamLong(id, qualifier);
}

// The moid is left unchanged by the same test.
void CZMacroObjectInfo::SetParamLong(int id, int qualifier, int value) {
    if (CZSnapDefinition* definition = GetSnapItem(id))
        definition->SetEnumParam(SnapParamKey(id), value);
    else if (!IsReadOnly(id))
        CZProperty::SetParamLong(id, qualifier, value);
}

float CZMacroObjectInfo::GetParamFloat(int id, int qualifier) {
    const CZSnapDefinition* definition = GetSnapItem(id);
    return definition ? definition->GetDistance(SnapParamKey(id)) : CZProperty::GetParamFloat(id, qualifier);
}

void CZMacroObjectInfo::SetParamFloat(int id, int qualifier, float value) {
    if (CZSnapDefinition* definition = GetSnapItem(id))
        definition->SetDistance(SnapParamKey(id), value);
    else
        CZProperty::SetParamFloat(id, qualifier, value);
}

void CZMacroObjectInfo::GetParamVct3(int id, int qualifier, CZVector3* value) {
    if (const CZSnapDefinition* definition = GetSnapItem(id))
        definition->GetPointPos(SnapParamKey(id), value);
    else
        CZProperty::GetParamVct3(id, qualifier, value);
}

void CZMacroObjectInfo::SetParamVct3(int id, int qualifier, const CZVector3& value) {
    if (CZSnapDefinition* definition = GetSnapItem(id))
        definition->SetPointPos(SnapParamKey(id), value);
    else
        CZProperty::SetParamVct3(id, qualifier, value);
}

void CZMacroObjectInfo::GetParamOri(int id, int qualifier, CZOrientation* value) {
    if (const CZSnapDefinition* definition = GetSnapItem(id))
        definition->GetPointOri(SnapParamKey(id), value);
    else
        CZProperty::GetParamOri(id, qualifier, value);
}

void CZMacroObjectInfo::SetParamOri(int id, int qualifier, const CZOrientation& value) {
    if (CZSnapDefinition* definition = GetSnapItem(id))
        definition->SetPointOri(SnapParamKey(id), value);
    else
        CZProperty::SetParamOri(id, qualifier, value);
}

// For the mode lists this is the text as it was set, including words that ParseModeList dropped.
const char* CZMacroObjectInfo::GetParamString(int id, int qualifier) {
    switch (id) {
        case kZParamMOSnapTypes:
            return GetSnapTypeText();
        case kZParamMOTranslationModes:
            return GetTranslationModeText();
        case kZParamMORotationModes:
            return GetRotationModeText();
        default:
            break;
    }
    const CZSnapDefinition* definition = GetSnapItem(id);
    return definition ? definition->GetSnapType(SnapParamKey(id)) : CZProperty::GetParamString(id, qualifier);
}

// For the three texts of this class, null empties the text and its parsed list.
void CZMacroObjectInfo::SetParamString(int id, int qualifier, const char* value) {
    switch (id) {
        case kZParamMOSnapTypes:
            SetSnapTypes(value);
            return;
        case kZParamMOTranslationModes:
            SetTranslationModes(value);
            return;
        case kZParamMORotationModes:
            SetRotationModes(value);
            return;
        default:
            break;
    }
    if (CZSnapDefinition* definition = GetSnapItem(id))
        definition->SetSnapType(SnapParamKey(id), value);
    else
        CZProperty::SetParamString(id, qualifier, value);
}

// ---- Selected elements

void CZMacroObjectInfo::SelectParam(int id, int element) {
    // The mark is kept in the definition itself, so it stays with it when elements are renumbered.
    // An element out of range is ignored.
    if (id != kZParamMOSnapDefinitions)
        CZProperty::SelectParam(id, element);
    else if (CZSnapDefinition* definition = GetSnapDefinition(element))
        definition->SetSelected(true);
}

void CZMacroObjectInfo::UnselectParam(int id, int element) {
    if (id != kZParamMOSnapDefinitions)
        CZProperty::UnselectParam(id, element);
    else if (CZSnapDefinition* definition = GetSnapDefinition(element))
        definition->SetSelected(false);
}

bool CZMacroObjectInfo::IsParamSelected(int id, int element) const {
    if (id != kZParamMOSnapDefinitions) return CZProperty::IsParamSelected(id, element);
    const CZSnapDefinition* definition = GetSnapDefinition(element);
    return definition && definition->IsSelected();
}

// True for a selected parameter of the base or a selected definition.
bool CZMacroObjectInfo::HasSelectedParams() const {
    bool selected = CZProperty::HasSelectedParams();
    ForEachDefinition([&](const CZSnapDefinition* definition) { selected |= definition->IsSelected(); });
    return selected;
}

// ---- The record in a stream

int CZMacroObjectInfo::WriteData(CZOStream& stream) {
    int status = CZProperty::WriteData(stream);
    // The selected and colliding bits are written along with the rest; ReadData clears them.
    if (!ZFailed(status)) status = stream.WriteByte(m_flags);
    for (const CZString* text : {&m_snapTypeText, &m_translationModeText, &m_rotationModeText})
        if (!ZFailed(status)) status = text->Write(stream);
    // Sources come before targets, each list with its own count, which ReadData matches with two
    // calls of ReadSnapList.
    for (const CZSnapList* list : {&m_sources, &m_targets}) {
        if (!ZFailed(status)) status = stream.WriteLong(int(list->size()));
        for (size_t i = 0; i < list->size() && !ZFailed(status); i++) status = (*list)[i]->Write(stream);
    }
    // Free slots are written as well, as -1, so that the others keep their position and with it
    // their parameter ids.
    if (!ZFailed(status)) status = stream.WriteLong(int(m_slots.size()));
    for (size_t i = 0; i < m_slots.size() && !ZFailed(status); i++) status = stream.WriteLong(m_slots[i]);
    return status;
}

// Reads a count of definitions or slots, and refuses too many.
static int ReadSnapCount(CZIStream& stream, int smallestElementSize, int* count) {
    const int status = stream.ReadCount(smallestElementSize, count);
    // The limit itself is still allowed; one more makes the stream fail.
    return !ZFailed(status) && *count > kZMaxSnapDefinitions ? stream.Fail() : status;
}

// Adds to the lists directly and not through AddToList, because the slots follow in the stream as
// a list of their own. The definitions get no owner here; SetSnapOwner passes it on.
int CZMacroObjectInfo::ReadSnapList(CZIStream& stream) {
    int count = 0;
    int status = ReadSnapCount(stream, kSmallestSnapRecord, &count);
    for (int i = 0; i < count && !ZFailed(status); i++) {
        // The record itself says whether the definition is a source or a target.
        auto definition = std::make_unique<CZSnapDefinition>(false);
        status = definition->Read(stream);
        // The count of each list has been checked alone, but the limit holds for both together:
        // two lists just within it could hold twice as many.
        if (!ZFailed(status) && GetSnapDefinitionCount() >= kZMaxSnapDefinitions) status = stream.Fail();
        if (!ZFailed(status))
            (definition->IsTarget() ? m_targets : m_sources).push_back(std::move(definition));
    }
    return status;
}

// Replaces the definitions and slots. After a failure the remaining steps are skipped, and what
// was read up to then stays.
int CZMacroObjectInfo::ReadData(CZIStream& stream) {
    DeleteSnapDefinitions();
    // Streams before 3.0.39 have no base record here.
    int status = stream.IsVersionAtLeast(3, 0, 39) ? CZProperty::ReadData(stream) : int(kZDone);
    if (!ZFailed(status)) status = stream.ReadByte(&m_flags);
    // Both flags describe a passing state of the object, so a loaded one starts without them.
    m_flags &= ~(kZMOSelected | kZMOColliding);

    CZString text;
    if (!ZFailed(status)) status = text.Read(stream);
    if (!ZFailed(status)) SetSnapTypes(text.c_str());
    // Streams before 3.0.40 hold no modes; the present ones then stay.
    if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 40)) {
        status = text.Read(stream);
        if (!ZFailed(status)) SetTranslationModes(text.c_str());
        if (!ZFailed(status)) status = text.Read(stream);
        if (!ZFailed(status)) SetRotationModes(text.c_str());
    }
    if (!ZFailed(status)) status = ReadSnapList(stream);
    if (!ZFailed(status)) status = ReadSnapList(stream);

    // A slot that names no definition becomes a free one.
    int slotCount = 0;
    if (!ZFailed(status)) status = ReadSnapCount(stream, sizeof(int), &slotCount);
    for (int i = 0; i < slotCount && !ZFailed(status); i++) {
        int element = -1;
        status = stream.ReadLong(&element);
        // This check needs both lists, so the slots are read last. The free entry is kept so that
        // later slots don't move down.
        if (!ZFailed(status)) m_slots.push_back(GetSnapDefinition(element) ? element : -1);
    }
    return status;
}

// Whether two snap entries are of kinds that fit, and look at each other. Entries without a face fit any
// side.
static bool FaceEachOther(const CZSnapDefinition& a, const CZFullKS& stateA, const CZSnapDefinition& b,
                          const CZFullKS& stateB) {
    // A single face fits only another single face.
    if ((a.GetNature() == kZSnapFaceSingleFace) != (b.GetNature() == kZSnapFaceSingleFace)) return false;
    const int faceA = a.GetEnumParam(kZParamSnapFace), faceB = b.GetEnumParam(kZParamSnapFace);
    if (faceA == kZSnapUnknown || faceB == kZSnapUnknown) return true;
    CZVector3 normalA, normalB;
    stateA.TransformNormal(ZGetBoxFaceNormal(faceA), &normalA);
    stateB.TransformNormal(ZGetBoxFaceNormal(faceB), &normalB);
    // The normals must be more than 120 degrees apart. Opposite ones pass, those at a right angle
    // don't. Multiplying by the lengths spares normalizing: for lengths 2 and 1 the limit is -1,
    // so -1.5 passes and -0.9 doesn't. A normal of length zero never passes.
    return normalA.Dot(normalB) < -0.5f * normalA.Length() * normalB.Length();
}

// One fitting pair of a source of the object and a target of the other is enough. The roles aren't
// symmetric, so swapping the arguments can change the answer.
bool ZCanSnapTo(const CZObject& object, const CZObject& other) {
    const CZMacroObjectInfo *info = object.GetMacroObjectInfo(), *otherInfo = other.GetMacroObjectInfo();
    for (int i = 0; info && otherInfo && other.GetKS() && i < info->GetSourceCount(); i++)
        for (int j = 0; j < otherInfo->GetTargetCount(); j++)
            if (info->GetSource(i)->TypesMatch(*otherInfo->GetTarget(j)) &&
                FaceEachOther(*info->GetSource(i), *object.GetKS(), *otherInfo->GetTarget(j), *other.GetKS()))
                return true;
    // The search goes up to the parent only when the other object has no targets of its own, so a
    // part without any stands for the group around it. Targets that don't fit end the search with
    // false.
    const bool hasTargets = otherInfo && otherInfo->GetTargetCount() > 0;
    return !hasTargets && other.GetParent() && ZCanSnapTo(object, *other.GetParent());
}

// A null object, or one without this info, is no obstacle.
bool ZIsObstacle(const CZObject* object) {
    const CZMacroObjectInfo* info = object ? object->GetMacroObjectInfo() : nullptr;
    return info && info->HasFlag(kZMOObstacle);
}
