/*
 * Holds the list of selected macro objects, marks them as selected, and derives texts, a common
 * box and the drawn outlines from the list. Changes go through Select, Unselect and Clear, which
 * keep the ordered list, the map of numbers and the objects' flags in step. They also add to the
 * change lists at once, but may just mark the other texts as old, to be rebuilt when a getter
 * asks. The free functions at the end turn a clicked entity into the object to select by walking
 * up its parents.
 */
#include "scene/selection_info.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "entity/camera_options.h"
#include "entity/entity_refs.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/bbox_updater.h"
#include "scene/box_helpers.h"
#include "scene/composite_object.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"

// Adds a word to a list with blanks between its words.
static void AppendWord(CZString* text, const char* word) {
    if (text->HasText()) text->AddChar(' ');
    text->Append(word);
}

static void AppendMoid(CZString* text, const CZObject* object) {
    CZString number;
    // An object without macro object info is written as -1.
    number.Printf("%ld", object->GetMacroObjectInfo() ? object->GetMacroObjectInfo()->GetMoid() : -1);
    AppendWord(text, number.c_str());
}

static void SetSelectedFlag(CZObject* object, bool on) {
    if (object->GetMacroObjectInfo()) object->GetMacroObjectInfo()->SetFlag(kZMOSelected, on);
}

CZSelectionInfo::CZSelectionInfo() : m_color(1, 0, 0, 1) {}
CZSelectionInfo::~CZSelectionInfo() = default;

void CZSelectionInfo::Reset() {
    m_selection.clear();
    m_numbers.clear();
    SetHighlightMaterial(nullptr);
    CZUnitObject::Reset();
}

void CZSelectionInfo::SetKS(CZFullKS* state) {
    CZUnitObject::SetKS(state);
    SetFlag(kZObjectPickable, false);
}

// Setting the same material again returns early, so the owner entry isn't added twice. With
// keepOldLink the old material's owner list is left alone, as DropMaterial asks.
void CZSelectionInfo::SetHighlightMaterial(CZMaterial* material, bool keepOldLink) {
    if (material == m_material) return;
    if (m_material && !keepOldLink) m_material->RemoveOwner(m_material->FindOwner(this));
    m_material = material;
    if (material) material->AddOwner(this);
}

// ---- Selecting

CZObject* CZSelectionInfo::GetObject(int index) const {
    // The index must lie between 0 and GetCount() - 1, as the deque doesn't check it.
    return static_cast<CZObject*>(m_selection[size_t(index)]->object.GetEntity());
}

// The map gives the object's number and a binary search gives its place. After number 1 is removed
// from 0, 1, 2, 3, the entries are 0, 2, 3, and number 3 is found at index 2. This needs ascending
// numbers: new entries go to the end with a higher number, and erasing keeps the order.
int CZSelectionInfo::IndexOf(const CZObject* object) const {
    const auto found = m_numbers.find(object);
    if (found == m_numbers.end()) return -1;
    const auto place =
        std::lower_bound(m_selection.begin(), m_selection.end(), found->second,
                         [](const auto& entry, int64_t number) { return entry->number < number; });
    // A deleted object leaves its number behind, and a new object may have its address.
    const bool isThere = place != m_selection.end() && (*place)->object.GetEntity() == object;
    return isThere ? int(place - m_selection.begin()) : -1;
}

// An object that is already selected keeps its place and adds nothing to the texts. Its flag is
// set again all the same.
void CZSelectionInfo::Select(CZObject* object) {
    if (!object->IsMacroObject()) return;
    if (IndexOf(object) < 0) {
        // Overwrites a number left by a deleted object at the same address. Map and entry must get
        // the same number, so the counter moves on after the second use.
        m_numbers[object] = m_nextNumber;
        m_selection.push_back(std::make_unique<Selected>(object, m_nextNumber++));
        // A current text can simply grow at its end, as in 5 7 becoming 5 7 9, since new objects
        // come last. An old text is left for the rebuild, which will include this object.
        if (!m_moidsAreOld) AppendMoid(&m_currentMoids, object);
        AppendMoid(&m_selectedMoids, object);
        // One more object can remove modes from the common set, so that text can't be extended in
        // the same way.
        m_modesAreOld = true;
        if (object->IsCompositeObject()) FollowBox(object);
    }
    SetSelectedFlag(object, true);
}

// Keeps the box of a group up to date while it is selected.
void CZSelectionInfo::FollowBox(CZObject* composite) {
    // A group that already has such an updater as its driver doesn't get a second one, for
    // instance when it is selected again.
    if (!GetFramework() || composite->FindDriver(kZClassBBoxUpdater, kZNoParam)) return;
    auto* updater = static_cast<CZBBoxUpdater*>(GetFramework()->CreateProcessor(kZClassBBoxUpdater));
    if (!updater) return;
    updater->SetComposite(static_cast<CZCompositeObject*>(composite));
    GetFramework()->AddProcessor(updater, true);
}

void CZSelectionInfo::SelectList(const CZObjectPtrFArray& objects) {
    for (CZObject* object : objects) Select(object);
}

void CZSelectionInfo::Unselect(CZObject* object) {
    const int index = IndexOf(object);
    if (index >= 0) {
        m_selection.erase(m_selection.begin() + index);
        m_numbers.erase(object);
        // The object's word may stand anywhere in the current text, so that text is marked for a
        // rebuild instead of being edited.
        AppendMoid(&m_unselectedMoids, object);
        m_moidsAreOld = m_modesAreOld = true;
    }
    // Runs even if the object wasn't in the list, so its flag is off afterwards in either case.
    SetSelectedFlag(object, false);
}

// Flags and words need the objects, so the lists are emptied after the loop. It runs from the end,
// so a selection of 5 7 9 adds 9 7 5 to the unselected MOIDs. Deleted objects add nothing.
void CZSelectionInfo::Clear() {
    for (int i = GetCount() - 1; i >= 0; i--) {
        CZObject* object = GetObject(i);
        if (!object) continue;
        SetSelectedFlag(object, false);
        AppendMoid(&m_unselectedMoids, object);
    }
    m_selection.clear();
    m_numbers.clear();
    m_moidsAreOld = m_modesAreOld = true;
}

int CZSelectionInfo::SelectObject(CZObject* object, int mode) {
    // The qualified call reads the object's own state in CZObject, past any override in a derived
    // class.
    const bool selected = object->IsMacroObject() && object->CZObject::IsSelected();
    switch (mode) {
        case kZSelectReplace:
            // Replacing with an object that is already selected leaves the whole selection as it
            // is, including the other objects in it.
            if (selected) break;
            Clear();
            Select(object);
            break;
        case kZSelectToggle:
            if (selected)
                Unselect(object);
            else
                Select(object);
            break;
        case kZSelectAdd:
            Select(object);
            break;
        default:
            return mode - kZSelectAdd;
    }
    return kZDone;
}

int CZSelectionInfo::SelectObjects(const CZObjectPtrFArray& objects, int mode) {
    // Tested before Clear, so that an unknown mode changes nothing. Mode 5 returns 3, and mode -1
    // returns -3.
    if (mode < kZSelectReplace || mode > kZSelectAdd) return mode - kZSelectAdd;
    if (mode == kZSelectReplace) Clear();
    // Replace has cleared the selection once and goes on as add. Passed through as replace, each
    // object would clear the ones before it. Toggle works object by object, so an object listed
    // twice ends as it began.
    for (CZObject* object : objects) SelectObject(object, mode == kZSelectToggle ? mode : int(kZSelectAdd));
    return kZDone;
}

// Both lists grow until this call. An object selected and then unselected in between stands in
// both.
void CZSelectionInfo::ClearChangeLists() {
    m_selectedMoids.Clear();
    m_unselectedMoids.Clear();
}

// ---- Modes common to all selected objects

// Lists the names of the modes that all selected objects share.
static void GetCommonModes(const std::vector<const CZIntFArray*>& lists, const int* codes,
                           const char* const* names, CZString* text) {
    text->Clear();
    if (lists.empty()) return;
    // The first list sets the order of the words. With codes a, b, c in one list and c, a in
    // another, the text names a and then c. A code that isn't in the table is left out.
    for (int code : *lists[0]) {
        const bool common = std::all_of(lists.begin(), lists.end(),
                                        [code](const CZIntFArray* list) { return list->IndexOf(code) >= 0; });
        const int index = ZIndexOfInt(code, codes, kZModeCount);
        if (common && index >= 0) AppendWord(text, names[index]);
    }
}

void CZSelectionInfo::UpdateCurrentMoids() const {
    // Takes the mark and clears it in one step, so a second request returns the stored text
    // without a rebuild.
    if (!std::exchange(m_moidsAreOld, false)) return;
    m_currentMoids.Clear();
    for (int i = 0; i < GetCount(); i++)
        if (GetObject(i)) AppendMoid(&m_currentMoids, GetObject(i));
}

void CZSelectionInfo::UpdateCommonModes() const {
    if (!std::exchange(m_modesAreOld, false)) return;
    std::vector<const CZIntFArray*> translations, rotations;
    for (int i = 0; i < GetCount(); i++) {
        // Deleted objects, and those without info, put no limit on the common modes. If none is
        // left, both texts become empty.
        const CZMacroObjectInfo* info = GetObject(i) ? GetObject(i)->GetMacroObjectInfo() : nullptr;
        if (!info) continue;
        translations.push_back(&info->GetTranslationModes());
        rotations.push_back(&info->GetRotationModes());
    }
    GetCommonModes(translations, kZTranslationModeCodes, kZTranslationModeNames, &m_translationModes);
    GetCommonModes(rotations, kZRotationModeCodes, kZRotationModeNames, &m_rotationModes);
}

// ---- The boxes around the selected objects

const CZBox3D* CZSelectionInfo::GetLocalBBoxRef() {
    // A selected group that contains the selection itself asks for this box again.
    if (std::exchange(m_isMeasuring, true)) return &m_box;
    // Measured anew on each outer call. The result points to m_box, so the next call changes what
    // an earlier caller still holds.
    m_box.Clear();
    for (int i = 0; i < GetCount(); i++) {
        CZObject* object = GetObject(i);
        // The box of an object is in its own coordinates and needs the object's state to be placed
        // among the others.
        if (object && object->GetKS())
            ZExtendBoxByTransformedBox(object->GetLocalBBoxRef(), *object->GetKS(), &m_box);
    }
    // Left set, this would make every later call return the old box.
    m_isMeasuring = false;
    return &m_box;
}

static void DrawWireBox(const CZBox3D& box, IZGraphPort3D* port) {
    if (box.IsEmpty()) return;
    // A unit cube is moved to the center and scaled to the size. A box from 2 to 6 along an axis
    // has center 4 and size 4.
    port->PushMatrix();
    port->TranslateV(box.GetCenter());
    port->ScaleV(box.GetSize());
    ZDrawWireCube(port, 1);
    port->PopMatrix();
}

void CZSelectionInfo::DrawObjectBox(CZObject* object, bool cornersOnly, const CZMaterial* material,
                                    IZGraphPort3D* port) {
    // Both reasons to draw nothing are settled before the transform is pushed, so push and pop
    // stay paired.
    const CZBox3D* box = object->GetKS() ? object->GetLocalBBoxRef() : nullptr;
    if (!box || box->IsEmpty()) return;
    object->GetKS()->PushTransform(port);
    const CZMacroObjectInfo* info = object->GetMacroObjectInfo();
    const bool colliding = info && info->HasFlag(kZMOColliding);
    // A colliding object takes the selection's own color, even when there is a material. Without a
    // material all take that color.
    port->SetColor(colliding || !material ? m_color : material->GetActiveColor());
    if (cornersOnly)
        ZDrawBoxCornersScaled(port, *box, 0.2f, 1.02f);
    else
        DrawWireBox(*box, port);
    object->GetKS()->PopTransform(port);
}

void CZSelectionInfo::Draw(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (GetCount() == 0) return;
    const CZMaterial* material = m_material ? m_material : options.defaultMaterial;
    const float oldWidth = port->GetLineWidth();
    // The line is at least 1 wide, also without a material. Drawing edges only widens it by 1.3,
    // so 2 becomes 2.6.
    const float width = std::max(material ? material->GetOutlineWidth() : 1, 1.0f);
    port->SetLineWidth(options.edgeOnly ? width * 1.3f : width);

    // A single object gets a full box under its own transform. Several get one box around them all
    // and, below, corners for each. The count includes deleted objects, hence the tests for null.
    if (m_drawBox && GetCount() == 1) {
        if (GetObject(0)) DrawObjectBox(GetObject(0), false, material, port);
    } else if (m_drawBox) {
        port->SetColor(material ? material->GetActiveColor() : m_color);
        DrawWireBox(*GetLocalBBoxRef(), port);
    }
    if (m_drawObjectBoxes && GetCount() > 1) {
        for (int i = 0; i < GetCount(); i++)
            if (GetObject(i)) DrawObjectBox(GetObject(i), true, material, port);
    }
    // The width belongs to the port and would carry over into whatever is drawn next.
    port->SetLineWidth(oldWidth);
}

// ---- Parameters

const CZParamRow* CZSelectionInfo::FindParam(int id) {
    using T = CZSelectionInfo;
    // The lists of MOIDs and modes are read through their getters, so a text marked old is rebuilt
    // before it is handed out.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetCount>(kZParamSelectionCount).ReadOnly(),
        ZParam<&T::GetCurrentMoids>(kZParamSelectionMoids).ReadOnly(),
        ZParam<&T::GetSelectedMoids>(kZParamSelectionSelected).ReadOnly(),
        ZParam<&T::GetUnselectedMoids>(kZParamSelectionUnselected).ReadOnly(),
        ZParam<&T::m_drawBox>(kZParamSelectionDrawBox),
        ZParam<&T::m_drawObjectBoxes>(kZParamSelectionDrawObjectBoxes),
        ZParam<&T::GetTranslationModes>(kZParamSelectionTranslationModes).ReadOnly(),
        ZParam<&T::GetRotationModes>(kZParamSelectionRotationModes).ReadOnly(),
        ZParam<&T::m_color>(kZParamSelectionColor),
    };
    return ZFindParam<kRows>(id);
}

// ---- The record in a stream. The selected objects aren't stored.

int CZSelectionInfo::WriteData(CZOStream& stream) {
    const int status = CZUnitObject::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBools2(m_drawBox, m_drawObjectBoxes);
    return m_color.Write(stream);
}

int CZSelectionInfo::ReadData(CZIStream& stream) {
    int status = CZUnitObject::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBools2(&m_drawBox, &m_drawObjectBoxes);
    // Streams before 3.0.46 hold no color, and the present one stays.
    if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 46)) status = m_color.Read(stream);
    return status;
}

int CZSelectionInfo::WriteRefs(CZOStream& stream) {
    int status = CZUnitObject::WriteRefs(stream);
    // Tells the reader whether a reference follows. ReadRefs must consume the same fields in the
    // same order, including the unused number.
    if (!ZFailed(status)) status = stream.WriteBool(m_material != nullptr);
    if (!ZFailed(status)) status = stream.WriteLong(0);  // not used
    if (!ZFailed(status) && m_material) status = ZWriteRef(*this, stream, m_material);
    return status;
}

int CZSelectionInfo::ReadRefs(CZIStream& stream) {
    bool hasMaterial = false;
    int unused = 0;
    CZMaterial* material = nullptr;
    int status = CZUnitObject::ReadRefs(stream);
    if (!ZFailed(status)) status = stream.ReadBool(&hasMaterial);
    if (!ZFailed(status)) status = stream.ReadLong(&unused);
    if (!ZFailed(status) && hasMaterial) status = ZReadOptionalRef(*this, stream, kZClassMaterial, &material);
    // Without a material in the stream, the present one stays.
    if (!ZFailed(status) && material) SetHighlightMaterial(material);
    return status;
}

// ---- The object that a click selects

CZObject* ZFindSelectableMacroObject(CZEntity* entity) {
    // The walk starts with the entity's own object, so that is returned if it is selectable
    // itself.
    CZObject* object = ZAsObject(entity);
    while (object && !(object->GetMacroObjectInfo() && object->GetMacroObjectInfo()->HasFlag(kZMOSelectable)))
        object = object->GetParent();
    return object;
}

bool ZFindSelectedMacroObject(CZObject* object, CZObject** found) {
    while (object && !object->CZObject::IsSelected()) object = object->GetParent();
    *found = object;
    return object != nullptr;
}

// Take A inside B inside C, all selectable. With nothing selected the result is A, and with A
// selected it is B. With C selected nothing is left above it, so the result falls back to A.
// Repeated clicks can thus climb through the groups and start over.
CZObject* ZFindNextSelectableMacroObject(CZEntity* entity) {
    CZObject* nearest = ZFindSelectableMacroObject(entity);
    CZObject *candidate = nearest, *selected = nullptr;
    while (candidate && ZFindSelectedMacroObject(candidate, &selected))
        candidate = ZFindSelectableMacroObject(selected->GetParent());
    return candidate ? candidate : nearest;
}

bool ZResolveSelectableObjects(const CZEntityPtrFArray& entities, bool next, CZObjectPtrFArray* objects) {
    // An entity without a selectable object turns the result to false but doesn't stop the others
    // from being resolved.
    bool allFound = true;
    for (CZEntity* entity : entities) {
        CZObject* candidate =
            next ? ZFindNextSelectableMacroObject(entity) : ZFindSelectableMacroObject(entity);
        if (!candidate) {
            allFound = false;
            continue;
        }

        // Of nested objects, keep only the outermost.
        const auto holdsCandidate = [candidate](const CZObject* object) {
            return object == candidate || candidate->HasAncestor(object);
        };
        // Objects already in the list on entry take part in this test too, as the list isn't
        // cleared first.
        if (std::any_of(objects->begin(), objects->end(), holdsCandidate)) continue;
        // With A in the list and its ancestor C as candidate, A is removed and C added. Going
        // backward keeps RemoveAt from shifting entries not yet visited.
        for (int i = objects->GetCount() - 1; i >= 0; i--)
            if ((*objects)[i]->HasAncestor(candidate)) objects->RemoveAt(i);
        objects->Add(candidate);
    }
    return allFound;
}
