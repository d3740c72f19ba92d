// The macro objects that are selected in a world.
//
// It is an object of the world itself, which draws boxes around the selected ones. It keeps texts for the
// page: the selected MOIDs, those selected and unselected since the page last asked, and the translation and
// rotation modes that all selected objects allow.
#pragma once

#include <deque>
#include <memory>
#include <unordered_map>

#include "core/box.h"
#include "core/color.h"
#include "core/engine_string.h"
#include "entity/entity_addr.h"
#include "scene/object.h"

constexpr int kZParamSelectionCount = 30004000;
constexpr int kZParamSelectionMoids = 30004001;
constexpr int kZParamSelectionSelected = 30004002;
constexpr int kZParamSelectionUnselected = 30004003;
constexpr int kZParamSelectionDrawBox = 30004100;
constexpr int kZParamSelectionDrawObjectBoxes = 30004101;
constexpr int kZParamSelectionTranslationModes = 30004200;
constexpr int kZParamSelectionRotationModes = 30004201;
constexpr int kZParamSelectionColor = 30004202;

// How selecting objects changes the present selection.
enum EZSelectMode : int {
    kZSelectReplace = 0,
    kZSelectToggle = 1,
    kZSelectAdd = 2,
};

class CZSelectionInfo
    : public CZTabledClass<CZSelectionInfo, CZUnitObject, kZClassSelectionInfo, kZTagSelectionInfo> {
public:
    CZSelectionInfo();
    ~CZSelectionInfo() override;
    void Reset() override;
    void CopyEntityDataFrom(CZEntity* source) override {}
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void DuplicateFrom(CZObject* source, CZFullKS* state) override {}
    bool IsSelectionInfo() const override { return true; }
    const CZBox3D* GetLocalBBoxRef() override;
    bool CanMove() const override { return false; }
    bool CanRotate() const override { return false; }
    bool CanScale() const override { return false; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;

    // Also takes the selection itself out of picking.
    void SetKS(CZFullKS* state);

    // Ignores objects that aren't macro objects.
    void Select(CZObject* object);
    void SelectList(const CZObjectPtrFArray& objects);
    void Unselect(CZObject* object);
    void Clear();
    // By an EZSelectMode; another mode returns mode - 2 and changes nothing.
    int SelectObject(CZObject* object, int mode);
    int SelectObjects(const CZObjectPtrFArray& objects, int mode);

    int GetCount() const { return int(m_selection.size()); }
    CZObject* GetObject(int index) const;  // null if deleted since
    int IndexOf(const CZObject* object) const;

    // MOIDs and names with one blank between them.
    const char* GetCurrentMoids() const {
        UpdateCurrentMoids();
        return m_currentMoids.c_str();
    }
    const char* GetSelectedMoids() const { return m_selectedMoids.c_str(); }
    const char* GetUnselectedMoids() const { return m_unselectedMoids.c_str(); }
    void ClearChangeLists();
    const char* GetTranslationModes() const {
        UpdateCommonModes();
        return m_translationModes.c_str();
    }
    const char* GetRotationModes() const {
        UpdateCommonModes();
        return m_rotationModes.c_str();
    }

    CZMaterial* GetHighlightMaterial() const { return m_material; }
    void DropMaterial() override { SetHighlightMaterial(nullptr, true); }
    void SetHighlightMaterial(CZMaterial* material, bool keepOldLink = false);

private:
    void UpdateCurrentMoids() const;
    void UpdateCommonModes() const;
    void FollowBox(CZObject* composite);
    void DrawObjectBox(CZObject* object, bool cornersOnly, const CZMaterial* material, IZGraphPort3D* port);

    // Numbered in ascending order, so that a binary search finds an object among thousands.
    struct Selected {
        Selected(CZObject* object, int64_t number) : object(object), number(number) {}
        CZEntityAddr object;
        int64_t number;
    };
    std::deque<std::unique_ptr<Selected>> m_selection;
    std::unordered_map<const CZObject*, int64_t> m_numbers;
    int64_t m_nextNumber = 0;
    // The texts for the page. Those marked old are rebuilt on request.
    mutable CZString m_currentMoids;
    mutable bool m_moidsAreOld = false;
    mutable bool m_modesAreOld = false;
    CZString m_selectedMoids;
    CZString m_unselectedMoids;
    mutable CZString m_translationModes;
    mutable CZString m_rotationModes;
    CZColor m_color;
    bool m_drawBox = true;
    bool m_drawObjectBoxes = true;
    CZMaterial* m_material = nullptr;
    CZBox3D m_box;
    bool m_isMeasuring = false;
};

// The first selectable macro object, and the first selected one, on the way up from an entity through first
// parents. Null when there is none.
CZObject* ZFindSelectableMacroObject(CZEntity* entity);
bool ZFindSelectedMacroObject(CZObject* object, CZObject** found);
// The selectable macro object of an entity. If that or an object above it is selected, returns the next one
// above all selected objects, as far as there is one.
CZObject* ZFindNextSelectableMacroObject(CZEntity* entity);
// Maps entities to their selectable macro objects, without duplicates and without those inside another one.
// False when some entity has none.
bool ZResolveSelectableObjects(const CZEntityPtrFArray& entities, bool next, CZObjectPtrFArray* objects);
