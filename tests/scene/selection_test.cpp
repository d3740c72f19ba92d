/*
 * Checks how a selection records, reports, draws and bounds its objects, and how a click is turned
 * into an object that can be selected. Each test starts with a fresh framework stub, one world and
 * an empty selection, and fills the scene mostly through a helper that gives an object a state,
 * adds it to the world and marks it as selectable. Results are read back as strings of object
 * numbers, recorded drawing calls or counts kept by the stub. The numbers follow the order in
 * which objects are added, so that order matters to the expected strings.
 */
#include <gtest/gtest.h>

#include "core/status.h"
#include "entity/camera_options.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/selection_bbox_updater.h"
#include "scene/selection_info.h"
#include "support/framework_stub.h"
#include "support/near.h"
#include "support/recording_port.h"

namespace {

class SelectionTest : public testing::Test {
protected:
    // Must be declared first: the initialisers of the next two members call it, and members are
    // built in the order of their declaration.
    CZFrameworkStub m_framework;
    int m_world = m_framework.AddWorld();
    CZSelectionInfo* m_selection = m_framework.Make<CZSelectionInfo>();

    template <class T = CZNullObject>
    T* Add(const CZVector3& position = {0, 0, 0}, CZCompositeObject* group = nullptr) {
        T* object = m_framework.Make<T>();
        object->SetKS(m_framework.Make<CZFullKS>());
        object->GetKS()->SetPosition(position);
        m_framework.AddObjectToWorld(object, m_world);
        // An object made without this step and the flag below, like the part in the click test, is
        // passed over in favour of a group above it.
        object->SetMacroObject(true);
        object->GetMacroObjectInfo()->SetFlag(kZMOSelectable, true);
        if (group) group->AddChild(object);
        return object;
    }
};

}  // namespace

TEST_F(SelectionTest, TellsThePageWhatHasChanged) {
    CZNullObject* objects[8];
    for (auto*& object : objects) object = Add();
    m_selection->Select(objects[3]);
    m_selection->Select(objects[7]);
    // Selecting an object twice neither repeats nor moves its entry, so the lists stay "3 7".
    m_selection->Select(objects[3]);
    EXPECT_STREQ(m_selection->GetParamString(kZParamSelectionMoids, 0), "3 7");
    EXPECT_STREQ(m_selection->GetSelectedMoids(), "3 7");
    m_selection->Unselect(objects[3]);
    EXPECT_STREQ(m_selection->GetCurrentMoids(), "7");
    EXPECT_STREQ(m_selection->GetUnselectedMoids(), "3");
    EXPECT_FALSE(objects[3]->IsSelected());

    m_selection->ClearChangeLists();
    m_selection->SelectObject(objects[1], kZSelectAdd);
    m_selection->SelectObject(objects[7], kZSelectReplace);  // already selected
    EXPECT_STREQ(m_selection->GetCurrentMoids(), "7 1");
    // Toggling works both ways: "7 1" loses the 7, then gains the 2 at its end.
    m_selection->SelectObject(objects[7], kZSelectToggle);
    m_selection->SelectObject(objects[2], kZSelectToggle);
    EXPECT_STREQ(m_selection->GetCurrentMoids(), "1 2");
    EXPECT_EQ(m_selection->SelectObject(objects[0], 5), 3);

    // A deleted object leaves an empty entry until the selection is cleared. Clearing reports the objects in
    // reverse order.
    m_selection->Select(objects[4]);
    m_framework.Delete(objects[2]);
    // The entries are 1, the deleted 2 and 4. A count of 3 also shows that the call with mode 5
    // didn't add objects[0].
    EXPECT_EQ(m_selection->GetCount(), 3);
    EXPECT_EQ(m_selection->GetObject(1), nullptr);
    // Without this, the unselected list would still hold changes made before Clear.
    m_selection->ClearChangeLists();
    m_selection->Clear();
    EXPECT_STREQ(m_selection->GetUnselectedMoids(), "4 1");
    EXPECT_EQ(m_selection->GetParamLong(kZParamSelectionCount, 0), 0);
}

TEST_F(SelectionTest, OffersWhatAllObjectsAllow) {
    auto* a = Add();
    auto* b = Add();
    a->GetMacroObjectInfo()->SetTranslationModes("Horizontal Vertical Free");
    b->GetMacroObjectInfo()->SetTranslationModes("Free Vertical");
    a->GetMacroObjectInfo()->SetRotationModes("Turn");
    m_selection->Select(a);
    EXPECT_STREQ(m_selection->GetRotationModes(), "Turn");
    m_selection->Select(b);
    // The common modes keep the order of the first selected object, not the "Free Vertical" of the
    // second. An object without any modes, like b for rotation, leaves none in common.
    EXPECT_STREQ(m_selection->GetTranslationModes(), "Vertical Free");
    EXPECT_STREQ(m_selection->GetRotationModes(), "");
}

TEST_F(SelectionTest, FindsTheObjectThatAClickMeans) {
    auto* outer = Add<CZCompositeObject>();
    auto* inner = Add<CZCompositeObject>({0, 0, 0}, outer);
    // The part isn't selectable itself. It lies in inner, which lies in outer beside other.
    auto* part = m_framework.Make<CZNullObject>();
    auto* other = Add({0, 0, 0}, outer);
    inner->AddChild(part);
    EXPECT_EQ(ZFindSelectableMacroObject(part), inner);
    EXPECT_EQ(ZFindNextSelectableMacroObject(part), inner);
    m_selection->Select(inner);
    // Repeated clicks climb the groups: the result is the next one above what is selected, and
    // after the topmost the search starts again at the innermost.
    EXPECT_EQ(ZFindNextSelectableMacroObject(part), outer);
    m_selection->Select(outer);
    EXPECT_EQ(ZFindNextSelectableMacroObject(part), inner);  // no further group above

    CZEntityPtrFArray entities;
    // The casts give the braced list a single element type, which the loop needs to deduce it. The
    // group comes after its own descendants, yet it must replace them in the result.
    for (CZEntity* entity : {static_cast<CZEntity*>(part), static_cast<CZEntity*>(other),
                             static_cast<CZEntity*>(outer), static_cast<CZEntity*>(part->GetKS())})
        entities.Add(entity);
    CZObjectPtrFArray objects;
    EXPECT_FALSE(ZResolveSelectableObjects(entities, false, &objects));
    ASSERT_EQ(objects.GetCount(), 1);
    EXPECT_EQ(objects[0], outer);
}

TEST_F(SelectionTest, DrawsAndUpdatesItsBox) {
    auto* a = Add({10, 0, 0});
    auto* b = Add({0, 20, 0});
    a->SetUnitBox();
    b->SetUnitBox();
    auto* updater = m_framework.Make<CZSelectionBBoxUpdater>();
    updater->SetSelectionInfo(m_selection);
    CZRecordingPort port;
    // An unusual width, so that the check in getDrawnBox notices if Draw fails to restore it.
    port.SetLineWidth(3);
    m_selection->Draw(CZCameraOptions(), &port);
    EXPECT_TRUE(port.primitives.empty());

    const auto getDrawnBox = [&] {
        // Boxes from earlier drawings would otherwise enlarge the new one: the last check expects
        // y to shrink from 20.5 to 0.5.
        port.Forget();
        m_selection->Draw(CZCameraOptions(), &port);
        CZBox3D box;
        for (const auto& primitive : port.primitives)
            for (const CZVector3& p : primitive.placed) box.Extend(p);
        EXPECT_EQ(port.GetLineWidth(), 3);
        EXPECT_EQ(port.GetMatrixDepth(), 1);
        return box;
    };
    m_selection->Select(a);
    EXPECT_TRUE(Near(getDrawnBox().max, {10.5f, 0.5f, 0.5f}));
    m_selection->Select(b);
    // With the boxes of the single objects off, what is drawn must come from the common box.
    m_selection->SetParamBool(kZParamSelectionDrawObjectBoxes, false);
    EXPECT_EQ(updater->Update(), kZDone);
    EXPECT_TRUE(Near(getDrawnBox().max, {10.5f, 20.5f, 0.5f}));
    // Movements after the last update count, too: the parts of a group follow it later.
    b->GetKS()->SetPosition({0, 0, 30});
    EXPECT_TRUE(Near(getDrawnBox().max, {10.5f, 0.5f, 30.5f}));
}

// The selection is a child of the group it contains, so each box depends on the other. The
// calculation has to break this circle and return just the box of the other child, from 9.5 to
// 10.5 in x.
TEST_F(SelectionTest, EndsWhenASelectedGroupHoldsTheSelection) {
    auto* group = Add<CZCompositeObject>();
    group->SetKSAndGeom(group->GetKS(), m_framework.Make<CZCompositeGeom>());
    Add({10, 0, 0}, group)->SetUnitBox();
    m_selection->SetKS(m_framework.Make<CZFullKS>());
    group->AddChild(m_selection);
    m_selection->Select(group);
    EXPECT_TRUE(Near(m_selection->GetLocalBBoxRef()->max, {10.5f, 0.5f, 0.5f}));
}

TEST_F(SelectionTest, RelinksItsUpdaterOnlyWhenNeeded) {
    auto* updater = m_framework.Make<CZSelectionBBoxUpdater>();
    updater->SetSelectionInfo(m_selection);
    auto* group = Add<CZCompositeObject>();
    auto* other = Add<CZCompositeObject>();
    m_selection->Select(group);
    m_selection->Select(other);
    updater->Update();
    updater->Update();
    // Two selections and two updates cause one notification: the first update links both groups,
    // and the second finds nothing to do.
    EXPECT_EQ(m_framework.CountCalls("OnProcessorPriorityChanged"), 1);
    EXPECT_EQ(updater->GetInputCount(), 2);

    m_framework.Delete(group);
    EXPECT_EQ(updater->GetInputCount(), 1);
    // The deletion has already removed the input, and may have added calls of its own. Only calls
    // made by the next update count here.
    const int calls = m_framework.CountCalls("OnProcessorPriorityChanged");
    updater->Update();
    EXPECT_EQ(m_framework.CountCalls("OnProcessorPriorityChanged"), calls);

    // The updater is deleted with its selection.
    const int entities = m_framework.GetEntityCount();
    m_framework.Delete(m_selection);
    EXPECT_EQ(m_framework.GetEntityCount(), entities - 2);
    EXPECT_EQ(other->GetInputUsers().GetCount(), 0);
}
