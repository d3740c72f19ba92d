/*
 * Checks objects and groups inside a world of the stub framework: their parameters and flags, who
 * belongs to whom, macro object numbers, stored records, the order by camera distance, and
 * tooltips. Groups pass transparency, visibility and stream settings down, and refuse members that
 * would close a ring. References in a record are addresses, so AssignAddress has to name the
 * entities before ReadRefs or WriteRefs uses them. Hex strings give the bytes of a record, with
 * little-endian numbers and ffffffff in place of an address for no entity.
 */
#include "scene/object.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "core/box.h"
#include "core/param_value.h"
#include "core/status.h"
#include "image/fallback_decoder.h"
#include "scene/box_helpers.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/world.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/recording_port.h"

namespace {

class ObjectTest : public testing::Test {
protected:
    CZFrameworkStub m_framework;
    int m_world = m_framework.AddWorld();

    template <class T = CZNullObject>
    T* Add(CZCompositeObject* group = nullptr) {
        T* object = m_framework.Make<T>();
        object->SetKS(m_framework.Make<CZFullKS>());
        m_framework.AddObjectToWorld(object, m_world);
        if (group) group->AddChild(object);
        return object;
    }
};

}  // namespace

TEST_F(ObjectTest, AnswersItsParameters) {
    // What can be set can't always be animated: 30000015 is settable only. 30000003 has no type
    // and still answers yes to both questions, while kZWholeEntity answers no to both.
    struct {
        int id, type;
        bool settable, animatable;
    } const cases[] = {
        {30000002, kZParamTypeBool, true, true},   {30000004, kZParamTypeBool, true, true},
        {30000005, kZParamTypeBool, false, false}, {30000006, kZParamTypeBool, true, true},
        {30000007, kZParamTypeVct3, false, false}, {30000008, kZParamTypeBool, true, true},
        {30000009, kZParamTypeBool, true, true},   {30000010, kZParamTypeVct3, false, false},
        {30000011, kZParamTypeVct3, false, false}, {30000012, kZParamTypeVct3, false, false},
        {30000013, kZParamTypeVct3, false, false}, {30000015, kZParamTypeBool, true, false},
        {30000016, kZParamTypeFloat, true, true},  {30000017, kZParamTypeFloat, false, false},
        {30000003, kZParamTypeNone, true, true},   {kZWholeEntity, kZParamTypeNone, false, false},
    };
    auto* object = Add();
    for (const auto& test : cases) {
        EXPECT_EQ(object->GetParamType(test.id), test.type) << test.id;
        EXPECT_EQ(object->IsParamSettable(test.id), test.settable) << test.id;
        EXPECT_EQ(object->IsParamAnimatable(test.id), test.animatable) << test.id;
    }

    object->SetUnitBox();
    object->GetKS()->SetPosition({1, 2, 3});
    // The negative scale mirrors the object, but its size stays positive: the unit box times 2, 1
    // and 4. The centre equals the position because the unit box lies around the origin.
    object->GetKS()->SetScale({-2, 1, 4});
    CZVector3 value;
    object->GetParamVct3(kZParamObjectSize, 0, &value);
    EXPECT_TRUE(value.Equals({2, 1, 4}));
    object->GetParamVct3(kZParamObjectWorldCenter, 0, &value);
    EXPECT_TRUE(value.Equals({1, 2, 3}));
    object->SetParamFloat(kZParamObjectTransparency, 0, 1.7f);
    EXPECT_EQ(object->GetParamFloat(kZParamObjectTransparency, 0), 1);
}

TEST_F(ObjectTest, ReadsFlagsOfAllVersions) {
    // In the last two cases the second byte is the flags themselves, so 35 gives 0x35; in the
    // first two, single bools are translated. 5.0.104 also stores the transparency as a float,
    // where 0000003f is 0x3f000000, or 0.5.
    struct {
        CZStreamVersion version;
        const char* bytes;  // after the name
        int flags;
        float transparency;
    } const cases[] = {
        {{3, 0, 14, 0}, "00 01", 0x33, 0},  // three bools, the third of them inverted
        {{3, 0, 17, 0}, "00 0d", 0x11, 0},  // five bools
        {{3, 0, 39, 0}, "00 35", 0x35, 0},
        {{5, 0, 104, 0}, "00 21 0000003f", 0x21, 0.5f},
    };
    for (const auto& test : cases) {
        CZNullObject object;
        const std::string bytes = BytesFromHex("00") + BytesFromHex(test.bytes);
        CZIMemoryStream in;
        in.SetView(bytes.data(), int64_t(bytes.size()));
        in.SetStreamVersion(&test.version);
        ASSERT_FALSE(ZFailed(object.ReadData(in)));
        EXPECT_TRUE(in.IsAtEnd());
        EXPECT_EQ(object.GetFlags(), test.flags) << test.bytes;
        EXPECT_EQ(object.GetOwnTransparency(), test.transparency);
        EXPECT_EQ(object.GetInheritedTransparency(), 0);
    }
}

TEST_F(ObjectTest, KeepsHierarchiesWhole) {
    auto* outer = Add<CZCompositeObject>();
    auto* inner = Add<CZCompositeObject>(outer);
    auto* a = Add(inner);
    auto* b = Add(inner);
    auto* c = Add(inner);
    // Either call would close a ring, since outer already contains inner; walks up or down the
    // hierarchy would then never end.
    EXPECT_EQ(inner->AddChild(inner), kZFailed);
    EXPECT_EQ(inner->AddChild(outer), kZFailed);
    EXPECT_EQ(outer->GetParamLong(kZParamCompositeDescendantCount, 0), 4);

    // An object that moves within its group still has only one entry.
    inner->InsertChild(a, 2);
    // The index 2 counts a's old entry: in a, b, c it means the place before c, and once the old
    // entry is gone the order is b, a, c.
    EXPECT_EQ(inner->GetChildCount(), 3);
    EXPECT_EQ(inner->IndexOfChild(a), 1);
    EXPECT_EQ(a->GetParentCount(), 1);
    inner->InsertChild(c, -3);
    EXPECT_EQ(inner->IndexOfChild(c), 0);

    // An object has one exclusive group, which it leaves for another, but can also be in shared groups.
    outer->AddChild(b);
    EXPECT_EQ(inner->IndexOfChild(b), -1);
    EXPECT_EQ(b->GetParent(), outer);
    auto* shared = Add<CZCompositeObject>();
    // The mode has to be set before AddChild, because an exclusive group would take b away from
    // outer.
    shared->SetMembershipMode(kZMembershipShared);
    shared->AddChild(b);
    EXPECT_EQ(b->GetParent(), outer);
    EXPECT_EQ(b->GetParentCount(), 2);
    EXPECT_TRUE(b->HasAncestor(shared));

    // Deletion removes the object from shared groups as well as from its exclusive one; otherwise
    // they would keep a pointer to a deleted object. Only inner is left in outer.
    m_framework.Delete(b);
    EXPECT_EQ(shared->GetChildCount(), 0);
    EXPECT_EQ(outer->GetChildCount(), 1);
}

// The outermost group with a transparency determines that of all its members; otherwise, the object's own
// counts.
TEST_F(ObjectTest, PassesTransparencyDown) {
    std::mt19937 random(7);
    std::vector<CZObject*> objects;
    std::vector<CZCompositeObject*> groups;
    for (int i = 0; i < 6; i++) {
        groups.push_back(Add<CZCompositeObject>());
        // Groups are also in the general list, so that groups land in groups; AddChild refuses the
        // attempts that would close a ring.
        objects.push_back(groups.back());
    }
    for (int i = 0; i < 8; i++) objects.push_back(Add());

    for (int step = 0; step < 3000; step++) {
        CZObject* object = objects[random() % objects.size()];
        CZCompositeObject* group = groups[random() % groups.size()];
        switch (random() % 4) {
            case 0:
                ZSetObjectTransparency(object, float(random() % 4) / 4);
                break;
            case 1:
                ZSetObjectTransparency(object, 0);
                break;
            case 2:
                group->AddChild(object);
                break;
            case 3:
                // The index can lie behind the last child, and the group can be empty;
                // RemoveChildAt has to bear both.
                group->RemoveChildAt(int(random() % 4));
                break;
        }
        for (const CZObject* checked : objects) {
            float expected = 0;
            int depth = 0, level = 0;
            // The walk goes up to the outermost group and lets later finds replace earlier ones.
            // With 0.5 on the object, 0 on its group and 0.25 on the group above, it expects 0.25
            // at depth 2; without any transparency both stay 0.
            for (const CZObject* o = checked; o; o = o->GetParent(), level++) {
                if (o->GetOwnTransparency() <= 0) continue;
                expected = o->GetOwnTransparency();
                depth = level;
            }
            ASSERT_EQ(checked->GetInheritedTransparency(), expected) << step;
            ASSERT_EQ(checked->GetInheritedDepth(), depth) << step;
        }
    }
}

TEST_F(ObjectTest, SetsFlagsOfWholeGroups) {
    auto* group = Add<CZCompositeObject>();
    auto* object = Add(Add<CZCompositeObject>(group));
    group->SetParamBool(kZParamObjectVisible, false);
    group->SetParamBool(kZParamObjectRenderFlag, false);
    EXPECT_FALSE(object->IsVisible());
    EXPECT_FALSE(object->HasFlag(kZObjectRenderFlag));
    group->SetParamBool(kZParamCompositeUpdateStreamable, true);
    group->SetParamLong(kZParamCompositeStreamGroup, 0, 2);
    EXPECT_EQ(group->GetParent(), nullptr);
    EXPECT_TRUE(group->GetChildAt(0)->SupportsStreamMode(2));
    EXPECT_EQ(group->GetChildAt(0)->GetStreamGroup(), 2);
}

TEST_F(ObjectTest, NumbersMacroObjectsForLife) {
    CZWorld* world = m_framework.GetWorld();
    CZNullObject* objects[4];
    for (auto*& object : objects) {
        object = Add();
        object->SetMacroObject(true);
    }
    for (int i = 0; i < 4; i++) EXPECT_EQ(objects[i]->GetMacroObjectInfo()->GetMoid(), i);

    // Macro objects can only be changed back in timeline mode.
    objects[1]->SetParamBool(kZParamObjectIsMacroObject, false);
    EXPECT_TRUE(objects[1]->IsMacroObject());
    m_framework.timelineMode = true;
    objects[1]->SetParamBool(kZParamObjectIsMacroObject, false);
    EXPECT_FALSE(objects[1]->IsMacroObject());
    EXPECT_EQ(world->GetMacroObject(1), nullptr);
    EXPECT_EQ(world->GetMacroObjects().GetCount(), 3);

    m_framework.Delete(objects[0]);
    objects[1]->SetMacroObject(true);
    // Numbers 0 and 1 are free at this point but aren't given out again, so old references to them
    // can't reach a different object.
    EXPECT_EQ(objects[1]->GetMacroObjectInfo()->GetMoid(), 4);
    EXPECT_EQ(world->GetMacroObject(2), objects[2]);
    EXPECT_EQ(objects[3]->GetMacroObjectInfo()->GetMoid(), 3);
    EXPECT_EQ(world->GetMacroObject(-1), nullptr);
    EXPECT_EQ(world->GetMacroObject(5), nullptr);

    // The information of an object that becomes a macro object before it is added is added with it.
    auto* early = m_framework.Make<CZNullObject>();
    early->SetMacroObject(true);
    m_framework.AddObjectToWorld(early, m_world);
    EXPECT_GE(world->GetProperties().IndexOf(early->GetMacroObjectInfo()), 0);
    EXPECT_EQ(early->GetMacroObjectInfo()->GetWorldIndex(), m_world);
}

// Snap definitions belong to a single object, so a stream in which two objects share them is refused.
TEST_F(ObjectTest, SharesNoMacroObjectInformation) {
    m_framework.AssignAddress(m_framework.Make<CZFullKS>(), 1);
    m_framework.AssignAddress(m_framework.Make<CZMacroObjectInfo>(), 2);
    for (const bool isFirst : {true, false}) {
        CZNullObject* object = Add();
        object->SetFlag(kZObjectMacro, true);
        const std::string bytes = BytesFromHex("01000000 02000000");
        CZIMemoryStream in;
        in.SetView(bytes.data(), int64_t(bytes.size()));
        // Both objects name state 1 and information 2; the first one takes the information, and
        // the second is refused and left without any.
        EXPECT_EQ(ZFailed(object->ReadRefs(in)), !isFirst);
        EXPECT_EQ(object->GetMacroObjectInfo() != nullptr, isFirst);
    }
}

TEST_F(ObjectTest, LeavesOldStates) {
    auto* object = Add();
    CZFullKS* old = object->GetKS();
    // Setting the same state again must not count the owner twice, nor release the state in
    // between.
    object->SetKS(old);
    EXPECT_EQ(old->GetOwnerCount(), 1);
    object->SetKS(m_framework.Make<CZFullKS>());
    EXPECT_EQ(old->GetOwnerCount(), 0);
    object->SetKS(nullptr);
    EXPECT_TRUE(object->GetKS()) << "there is nothing to take its place";

    // An object without a framework can be reset, too.
    CZNullObject alone;
    alone.SetMacroObject(true);
    alone.Reset();
    EXPECT_FALSE(alone.IsMacroObject());
}

TEST_F(ObjectTest, ReadsGroupsWithoutRings) {
    auto* outer = Add<CZCompositeObject>();
    auto* inner = Add<CZCompositeObject>(outer);
    auto* object = Add();
    m_framework.AssignAddress(inner->GetKS(), 1);
    m_framework.AssignAddress(outer, 2);
    m_framework.AssignAddress(inner, 3);
    m_framework.AssignAddress(object, 4);

    // The children in the record: the group's ancestor, the group itself, an unknown address, and an object
    // twice.
    const std::string bytes =
        BytesFromHex("01000000 ffffffff 05000000 02000000 03000000 63000000 04000000 04000000");
    CZIMemoryStream in;
    in.SetView(bytes.data(), int64_t(bytes.size()));
    ASSERT_FALSE(ZFailed(inner->ReadRefs(in)));
    EXPECT_TRUE(in.IsAtEnd());
    // The ancestor, the group itself, the unknown address 99 and the second 4 are skipped, though
    // their bytes are read, which leaves object as the single child.
    EXPECT_EQ(inner->GetChildCount(), 1);
    EXPECT_EQ(object->GetParent(), inner);

    // The counts are -1 and 0x40000000. The latter times 4 bytes is 2^32, which is 0 in 32 bits,
    // so a size computed that way would look small enough.
    for (const char* count : {"ffffffff", "00000040"}) {
        const std::string bad =
            BytesFromHex("01000000 ffffffff") + BytesFromHex(count) + BytesFromHex("04000000");
        in.SetView(bad.data(), int64_t(bad.size()));
        EXPECT_EQ(inner->ReadRefs(in), kZBadStream);
    }
}

TEST_F(ObjectTest, RefusesGroupsWithoutEnd) {
    // Builds levels of groups, where each group contains all groups of the next level, and reads them from
    // the top or from the bottom. Too many levels or paths must be refused.
    const auto readsAll = [this](int levels, int width, bool fromTop) {
        m_framework.ForgetAddresses();
        std::vector<CZCompositeObject*> groups;
        for (int i = 0; i < levels * width; i++) {
            // Shared membership lets a group lie in all groups of the level above; with exclusive
            // groups the last one read would take it.
            groups.push_back(m_framework.Make<CZCompositeObject>(kZMembershipShared));
            m_framework.AssignAddress(groups[i], i);
        }
        CZFullKS* state = m_framework.Make<CZFullKS>();
        m_framework.AssignAddress(state, levels * width);
        for (int i = 0; i < levels * width; i++) {
            const int group = fromTop ? i : levels * width - 1 - i;
            // This is the first group of the next level: with a width of 2, groups 4 and 5 both
            // get 6. The last level gets a number past the end and so no children.
            const int below = (group / width + 1) * width;
            const int count = below < levels * width ? width : 0;
            MemoryOStream out;
            for (int value : {levels * width, -1, count}) out.WriteLong(value);
            for (int child = 0; child < count; child++) out.WriteLong(below + child);
            CZIMemoryStream in;
            out.OpenInput(&in);
            if (ZFailed(groups[group]->ReadRefs(in))) return false;
        }
        return true;
    };
    // Reading from the bottom joins chains that are already deep, so the levels below count as
    // well as those above. 60 levels are fewer than the 100 accepted, but with a width of 2 there
    // are 2^59 paths from a top group to the bottom; 8 levels have 2^7 = 128.
    for (bool fromTop : {true, false}) {
        EXPECT_TRUE(readsAll(100, 1, fromTop));
        EXPECT_FALSE(readsAll(1000, 1, fromTop));
        EXPECT_TRUE(readsAll(8, 2, fromTop));
        EXPECT_FALSE(readsAll(60, 2, fromTop));
    }
}

TEST_F(ObjectTest, WritesOnlyChildrenThatAreStored) {
    auto* group = Add<CZCompositeObject>();
    auto* stored = Add(group);
    // This child gets no address, so it must be missing from the list and from the count, which is
    // 1.
    Add(group);
    m_framework.AssignAddress(group->GetKS(), 1);
    m_framework.AssignAddress(stored, 2);
    MemoryOStream out;
    ASSERT_FALSE(ZFailed(group->WriteRefs(out)));
    EXPECT_EQ(out.GetBytes(), BytesFromHex("01000000 ffffffff 01000000 02000000"));
}

TEST_F(ObjectTest, SortsByDistanceFromTheCamera) {
    auto* near = Add();
    auto* far = Add();
    auto* camera = Add<CZCamera>();
    far->GetKS()->SetPosition({0, 0, -9});
    EXPECT_EQ(far->GetDistanceToCamera(camera), 9);
    camera->GetKS()->SetPosition({0, 0, -7});
    EXPECT_EQ(far->GetDistanceToCamera(camera), 2);
    near->GetKS()->SetPosition({3, 4, -7});
    CZObjectPtrFArray objects;
    objects.Add(far);
    objects.Add(near);
    ZSortObjectsByCameraDistance(&objects, camera);
    // The farthest object comes first: near is 5 away from the moved camera and far just 2.
    EXPECT_EQ(objects[0], near);
    EXPECT_EQ(near->GetDistanceToCamera(camera), 5);

    // Parts with the same origin keep their order among others.
    std::vector<CZObject*> parts;
    // Seen from z = -7 the four parts are each 7 away, between objects at 8 to 11 and at 2 and 5.
    // After sorting they must stand together in the order in which they were added.
    for (const float z : {1, 0, 2, 0, 4, 0, 3, 0}) {
        auto* object = Add();
        object->GetKS()->SetPosition({0, 0, z});
        objects.Add(object);
        if (z == 0) parts.push_back(object);
    }
    ZSortObjectsByCameraDistance(&objects, camera);
    EXPECT_TRUE(std::equal(parts.begin(), parts.end(), std::find(objects.begin(), objects.end(), parts[0])));

    // Each picture for the page uses a temporary camera, which can have the same address as the previous one.
    std::optional<CZCamera> temporary;
    for (const float z : {10, 20}) {
        // emplace destroys the old camera and builds the new one in the same memory, so a distance
        // remembered by the camera's address alone would still be 19 instead of 29 in the second
        // round.
        temporary.emplace();
        temporary->SetKS(m_framework.Make<CZFullKS>());
        temporary->GetKS()->SetPosition({0, 0, z});
        EXPECT_EQ(far->GetDistanceToCamera(&*temporary), z + 9);
    }
}

TEST_F(ObjectTest, DrawsItsTooltipWhereItIs) {
    auto* object = Add();
    auto* camera = Add<CZCamera>();
    // GDI+ must be running before text is drawn, and the token is needed to shut it down at the
    // end.
    const uintptr_t textDrawing = ZGdiplusStartup();
    object->SetTooltip("Door");
    CZRecordingPort port;
    CZCameraOptions options;
    // Without a camera in the options there is no view to place the text in, so nothing is drawn.
    object->DrawTooltip(options, &port);
    EXPECT_TRUE(port.primitives.empty());

    // The frame surrounds the text, which starts in the middle of the view.
    options.camera = camera;
    object->DrawTooltip(options, &port);
    ASSERT_FALSE(port.primitives.empty());
    CZBox3D frame;
    for (const CZVector3& p : port.primitives[0].placed) frame.Extend(p);
    EXPECT_LT(frame.min.x, 0);
    EXPECT_GT(frame.min.x, -0.2f);
    EXPECT_GT(frame.max.x, 0.1f);
    EXPECT_NEAR(frame.min.y, -0.02f, 1e-5f);
    EXPECT_EQ(port.CountCalls("DrawImage") + port.CountCalls("DrawPixels"), 1);

    port.Forget();
    object->SetTooltip("");
    object->DrawTooltip(options, &port);
    EXPECT_TRUE(port.primitives.empty());
    ZGdiplusShutdown(textDrawing);
}
