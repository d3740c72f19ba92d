/*
 * Checks the information of a macro object: mode and type lists read from text, the order and
 * slots of snap definitions, copying, and the stored record. A definition has an index, which
 * shifts when others are added or removed, and a slot, which fixes the ids of its parameters. The
 * tests therefore compare addresses and slots before and after such changes. Records are written
 * to memory and read back, or given as hex bytes in older layouts, with the stream version set
 * before reading.
 */
#include "scene/macro_object_info.h"

#include <gtest/gtest.h>
#include <vector>

#include "core/param_value.h"
#include "core/status.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

std::vector<int> ToVector(const CZIntFArray& list) {
    return {list.begin(), list.end()};
}

// Returns the slot of each definition.
std::vector<int> GetSlots(const CZMacroObjectInfo& info) {
    std::vector<int> slots;
    for (int i = 0; i < info.GetSnapDefinitionCount(); i++) {
        int firstId = 0, lastId = 0;
        EXPECT_TRUE(info.FindSnapSlot(i, &firstId, &lastId));
        // The ids of neighbouring slots are 100 apart, so with a first id of 20100100 the division
        // gives slot 1.
        slots.push_back((firstId - kZFirstSnapParam) / 100);
    }
    return slots;
}

}  // namespace

TEST(MacroObjectInfo, ReadsModeLists) {
    CZMacroObjectInfo info;
    // Repeated words, extra spaces and the number 7, which isn't accepted here, add nothing: from
    // six entries only 9, 10 and 5 stay, in the order of the text.
    info.SetTranslationModes("Horizontal Vertical  Horizontal 5 7 free");
    EXPECT_EQ(ToVector(info.GetTranslationModes()), (std::vector<int>{9, 10, 5}));
    info.SetRotationModes("Tilt or Turn 13");
    EXPECT_EQ(ToVector(info.GetRotationModes()), (std::vector<int>{9, 10, 13}));

    CZMacroObjectInfo other;
    EXPECT_TRUE(info.SharesSnapType(other));
    info.SetParamString(kZParamMOSnapTypes, 0, "wall door");
    EXPECT_FALSE(info.SharesSnapType(other));
    other.SetSnapTypes("Door door");
    EXPECT_TRUE(info.SharesSnapType(other));
}

TEST(MacroObjectInfo, KeepsParametersOfDefinitionsInPlace) {
    CZFrameworkStub framework;
    auto* info = framework.Make<CZMacroObjectInfo>();
    int element = -1;
    info->AddSnapDefinition(false);
    info->AddSnapDefinition(false);
    info->AddSnapDefinition(true, &element);
    EXPECT_EQ(element, 2);

    // Key 23 of the definition in slot 1.
    info->SetParamFloat(20100123, 0, 7);
    EXPECT_EQ(info->GetSource(1)->GetDistance(kZParamSnapDist), 7);
    CZEntityAddr toDistance(info, 20100123), toFirst(info, 20100001),
        toTarget(info, kZParamMOSnapDefinitions, 2);

    // A new source moves the target to the next index. The target keeps its slot and its references.
    info->AddSnapDefinition(false, &element);
    EXPECT_EQ(element, 2);
    // The source goes behind the other sources to index 2 and takes the free slot 3; the target,
    // now at index 3, stays in slot 2.
    EXPECT_EQ(GetSlots(*info), (std::vector<int>{0, 1, 3, 2}));
    EXPECT_EQ(toTarget.GetElement(), 3);

    info->RemoveItem(0);
    EXPECT_EQ(GetSlots(*info), (std::vector<int>{1, 3, 2}));
    EXPECT_EQ(toFirst.GetEntity(), nullptr);
    EXPECT_EQ(toDistance.GetEntity(), info);
    EXPECT_EQ(framework.calls.back(), "OnParamsRemoved(20100000, 20100025)");
    EXPECT_EQ(info->GetParamFloat(20100123, 0), 7);
    info->AddSnapDefinition(true);
    // The new target goes to the end of the list but reuses slot 0, which the removal has freed.
    EXPECT_EQ(GetSlots(*info), (std::vector<int>{1, 3, 2, 0}));

    info->SelectParam(kZParamMOSnapDefinitions, 1);
    EXPECT_TRUE(info->HasSelectedParams());
    EXPECT_TRUE(info->IsParamSelected(kZParamMOSnapDefinitions, 1));

    info->SetFlag(kZMOObstacle, true);
    info->SetFlag(kZMOSelected, true);
    auto* copy = framework.Make<CZMacroObjectInfo>();
    copy->CopyFrom(info);
    // Copying an object to itself must not empty it first, or the four definitions would be lost.
    copy->CopyFrom(copy);
    EXPECT_EQ(copy->GetSnapDefinitionCount(), 4);
    EXPECT_TRUE(copy->HasFlag(kZMOObstacle));
    EXPECT_FALSE(copy->HasFlag(kZMOSelected)) << "the copy of a selected object isn't selected";
    while (info->AddSnapDefinition(false)) continue;
    // The loop above ends because AddSnapDefinition returns null once the limit is reached.
    EXPECT_EQ(info->GetParamElementCount(kZParamMOSnapDefinitions), kZMaxSnapDefinitions);
}

TEST(MacroObjectInfo, StoresItsRecord) {
    CZFrameworkStub framework;
    auto* written = framework.Make<CZMacroObjectInfo>();
    written->SetSnapTypes("wall");
    written->SetTranslationModes("Free");
    written->SetFlag(kZMOSelectable, true);
    written->SetFlag(kZMOSelected, true);
    written->AddSnapDefinition(false);
    written->AddSnapDefinition(true)->SetNature(kZSnapPointCustom);
    MemoryOStream out;
    ASSERT_FALSE(ZFailed(written->WriteData(out)));

    auto* read = framework.Make<CZMacroObjectInfo>();
    CZIMemoryStream in;
    out.OpenInput(&in);
    const CZStreamVersion now{6, 1, 0, 32};
    in.SetStreamVersion(&now);
    ASSERT_FALSE(ZFailed(read->ReadData(in)));
    EXPECT_TRUE(in.IsAtEnd());
    EXPECT_TRUE(read->HasFlag(kZMOSelectable));
    EXPECT_FALSE(read->HasFlag(kZMOSelected));
    EXPECT_EQ(read->GetTarget(0)->GetNature(), kZSnapPointCustom);
    // The selection isn't taken over by reading, so it is cleared here to give both objects the
    // same state before their records are compared.
    written->SetFlag(kZMOSelected, false);
    MemoryOStream first, second;
    written->WriteData(first);
    read->WriteData(second);
    EXPECT_EQ(first.GetHex(), second.GetHex());

    // Numbers are little-endian: 63000000 is 99, the invalid slot. The bad records hold ffffffff,
    // which is -1 as a signed number, right after the type text, and a count of 268435455 with a
    // single entry behind it.
    struct {
        CZStreamVersion version;
        const char* bytes;
        bool good;
    } const cases[] = {
        // There are no modes before 3.0.40, and no entity data before 3.0.39. An invalid slot number means a
        // free slot.
        {{3, 0, 39, 0}, "00 01 6100 00000000 00000000 01000000 63000000", true},
        {{3, 0, 37, 0}, "01 6100 00000000 00000000 00000000", true},
        {{3, 0, 39, 0}, "00 01 6100 ffffffff 00000000 00000000", false},
        {{3, 0, 39, 0}, "00 01 6100 00000000 00000000 ffffff0f 63000000", false},
    };
    for (const auto& test : cases) {
        const std::string bytes = BytesFromHex(test.bytes);
        in.SetView(bytes.data(), int64_t(bytes.size()));
        in.SetStreamVersion(&test.version);
        auto* old = framework.Make<CZMacroObjectInfo>();
        EXPECT_EQ(ZFailed(old->ReadData(in)), !test.good) << test.bytes;
        // The type text comes before the bad numbers, so it is kept even when the record is
        // refused.
        EXPECT_STREQ(old->GetSnapTypeText(), "a");
        EXPECT_EQ(old->GetTranslationModes().GetCount(), 0);
        EXPECT_EQ(old->GetParamType(kZFirstSnapParam), kZParamTypeNone);
    }
}
