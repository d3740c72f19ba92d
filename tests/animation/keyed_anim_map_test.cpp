/*
 * Checks keyed animation maps, which hold values at points in time and work out a value for other
 * times. The tests build maps through the shared fixture, or fill them from handmade record bytes,
 * and compare the results with numbers worked out by hand. One half covers evaluation: numbers,
 * integers, orientations, colours, bools and morphed vertices. The other covers the keys
 * themselves: lookup, moving, adding, removing, access as parameters and the stored record.
 * Several tests lean on each other's rules, such as the rounding of key times and the shifting of
 * indices when keys change order.
 */
#include "animation/keyed_anim_map.h"

#include <climits>
#include <gtest/gtest.h>

#include "core/byte_streams.h"
#include "core/param_value.h"
#include "core/polygon_math.h"
#include "core/status.h"
#include "entity/entity_addr.h"
#include "geometry/mesh_primitives.h"
#include "support/allocation_counter.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/records.h"

namespace {

// These go into the third and fourth arguments of GetValueAt, for the time before the first key
// and after the last. They also shape a Bezier curve between the keys, because they decide the
// tangents at its two ends.
constexpr int kHold = kZAnimHold, kLoop = kZAnimLoop;

// The framework makes the maps and the tests hold plain pointers to them. The fuzz test alone
// deletes its maps itself, as it makes a new one for each damaged record.
struct KeyedMaps : testing::Test {
    CZFrameworkStub framework;

    // CreateKeyAt returns the index of the new key, which goes straight into SetKeyValue, so the
    // pairs may come in any time order. It rounds times (0.96 becomes 1) and returns -1 for a time
    // that is taken, so the times given here have to be distinct after rounding.
    template <class TMap>
    TMap* Make(const std::vector<std::pair<float, typename TMap::Value>>& keys) {
        TMap* map = framework.Make<TMap>();
        for (const auto& [time, value] : keys) map->SetKeyValue(map->CreateKeyAt(time, false), value);
        return map;
    }

    static std::vector<float> GetTimes(const CZKeyedAnimMap& map) {
        std::vector<float> times;
        for (int i = 0; i < map.GetKeyCount(); i++) times.push_back(map.GetKeyTime(i));
        return times;
    }
};

// An orientation made from angles keeps whole turns, so Turn(3 * kZTwoPi) is not the same key
// value as Turn(0), although both point the same way.
CZOrientation Turn(float z) {
    return CZOrientation::FromAngles({0, 0, z});
}

}  // namespace

TEST_F(KeyedMaps, ValuesOfNumbersBetweenKeys) {
    // The values are symmetric about time 1, so the Bezier results at 0.5 and 1.5 mirror each
    // other. With hold at the outer end the curve passes above the linear 5, and with loop it
    // gives exactly 5.
    const auto* map = Make<CZKeyedAnimMap_Float>({{0, 0}, {1, 10}, {2, 0}});
    // Mode 4 gives the same as linear, 0.25 * 10 = 2.5, while mode 7 stays at the earlier key's 0.
    // Times outside the keys, such as 9 and -1, give the value of the nearest key under hold.
    const struct {
        float time;
        int interp, before, after;
        float expected;
    } cases[] = {
        {0.5f, kZInterpStep, kHold, kHold, 0},
        {0.5f, kZInterpLinear, kHold, kHold, 5},
        {0.25f, 4, kHold, kHold, 2.5f},
        {0.25f, 7, kHold, kHold, 0},
        {0.25f, kZInterpEased, kHold, kHold, 10 * ZEaseInOut(0.25f)},
        {0.5f, kZInterpBezier, kHold, kHold, 5.9375f},
        {0.5f, kZInterpBezier, kLoop, kHold, 5},  // the tangent at the start matches the end of the loop
        {1.5f, kZInterpBezier, kHold, kHold, 5.9375f},
        {1.5f, kZInterpBezier, kHold, kLoop, 5},
        {1, kZInterpBezier, kHold, kHold, 10},
        {2, kZInterpLinear, kHold, kHold, 0},
        {9, kZInterpLinear, kHold, kHold, 0},
        {-1, kZInterpLinear, kHold, kHold, 0},
    };
    for (const auto& c : cases)
        EXPECT_FLOAT_EQ(map->GetValueAt(c.time, c.interp, c.before, c.after), c.expected)
            << c.time << ' ' << c.interp << ' ' << c.before << ' ' << c.after;
}

// Halfway from 0 to -3 is -1.5, which is cut towards zero to -1. INT_MAX - INT_MIN doesn't fit in
// an int, so the two extreme cases fail if the difference of the keys is taken in that type.
TEST_F(KeyedMaps, IntegersCutOffFractionsAndDontOverflow) {
    const struct {
        int from, to;
        float time;
        int expected;
    } cases[] = {
        {0, 3, 0.5f, 1}, {0, -3, 0.5f, -1}, {INT_MIN, INT_MAX, 0.5f, 0}, {INT_MAX, INT_MIN, 0.5f, 0}};
    for (const auto& c : cases) {
        auto* map = Make<CZKeyedAnimMap_Long>({{0, c.from}, {1, c.to}});
        // The tolerance of 1 leaves room for the rounding of a float at the ends of the int range,
        // where the exact middle is -0.5. It would also accept -2 for -1.5, which the last check
        // of this test rules out.
        EXPECT_NEAR(map->GetValueAt(c.time, kZInterpLinear, kHold, kHold), c.expected, 1) << c.from;
        map->SetTension(1);
        // The result isn't compared. The call takes the curve code through the extreme values,
        // with looping neighbours and a changed tension.
        map->GetValueAt(0.9f, kZInterpBezier, kLoop, kLoop);
    }
    EXPECT_EQ(Make<CZKeyedAnimMap_Long>({{0, 0}, {1, -3}})->GetValueAt(0.5f, kZInterpLinear, 0, 0), -1);
}

TEST_F(KeyedMaps, OrientationsTurnThroughWholeTurnsAndAlongCurves) {
    // A quarter of three turns is 270 degrees, which takes the x axis to (0, -1, 0). Interpolation
    // along the shortest arc would see two equal orientations and leave the axis at (1, 0, 0).
    const auto* turns = Make<CZKeyedAnimMap_Ori>({{0, Turn(0)}, {1, Turn(3 * kZTwoPi)}});
    EXPECT_TRUE(Near(turns->GetValueAt(0.25f, kZInterpLinear, kHold, kHold).GetXAxis(), {0, -1, 0}, 1e-4f));

    // Equal steps about one axis give a uniform rotation. Unequal steps bend the curve between the keys.
    const auto* even =
        Make<CZKeyedAnimMap_Ori>({{0, Turn(0)}, {1, Turn(0.4f)}, {2, Turn(0.8f)}, {3, Turn(1.2f)}});
    EXPECT_NEAR(even->GetValueAt(1.5f, kZInterpBezier, kHold, kHold).GetAngles().z, 0.6f, 1e-4f);
    // The first step is 1 and the second is 0.2, so the curve enters the second step faster than
    // it would on a straight line. At time 1.5 it is therefore beyond the linear 1.1, yet it still
    // has to arrive at 1.2.
    const auto* uneven = Make<CZKeyedAnimMap_Ori>({{0, Turn(0)}, {1, Turn(1)}, {2, Turn(1.2f)}});
    EXPECT_GT(uneven->GetValueAt(1.5f, kZInterpBezier, kHold, kHold).GetAngles().z, 1.11f);
    EXPECT_NEAR(uneven->GetValueAt(1.999f, kZInterpBezier, kHold, kHold).GetAngles().z, 1.2f, 1e-2f);
}

TEST_F(KeyedMaps, ColoursAndBoolsStep) {
    // Both keys have an alpha of 0.5, but a linear blend between them comes out with an alpha of
    // 1. The stored alpha appears at a key itself, and in Bezier mode, which holds the earlier
    // colour. A map without keys gives opaque black.
    const auto* colors = Make<CZKeyedAnimMap_Color>({{0, {1, 0, 0, 0.5f}}, {1, {0, 1, 0, 0.5f}}});
    EXPECT_TRUE(Near(colors->GetValueAt(0.5f, kZInterpLinear, kHold, kHold), CZColor(0.5f, 0.5f, 0, 1)));
    EXPECT_TRUE(Near(colors->GetValueAt(0.5f, kZInterpBezier, kHold, kHold), CZColor(1, 0, 0, 0.5f)));
    EXPECT_TRUE(Near(colors->GetValueAt(1, kZInterpLinear, kHold, kHold), CZColor(0, 1, 0, 0.5f)));
    EXPECT_TRUE(Near(framework.Make<CZKeyedAnimMap_Color>()->GetValueAt(0, 1, 0, 0), CZColor(0, 0, 0, 1)));

    // A bool holds the value of the latest key that has been reached. Before the first key the
    // result is false, even though that key is true, unlike the numbers, which hold their first
    // value.
    const auto* bools = Make<CZKeyedAnimMap_Bool>({{0, true}, {1, false}});
    EXPECT_TRUE(bools->GetValueAt(0.9f));
    EXPECT_FALSE(bools->GetValueAt(1));
    EXPECT_FALSE(bools->GetValueAt(-1));
}

TEST_F(KeyedMaps, MorphWritesTheVerticesThatAllHave) {
    auto* mesh = framework.Make<CZMeshGrid>();
    mesh->GetBoundingBox();
    const int count = mesh->GetVertexCount();
    ASSERT_GT(count, 3);
    auto* map = framework.Make<CZKeyedAnimMap_Geom>();
    // Both keys start with the same full set of positions. The second is then swapped for a
    // shorter one in the record, because a capture takes all vertices of the mesh.
    for (const float time : {0.0f, 1.0f}) map->CaptureKeyFromGeometry(map->CreateKeyAt(time, false), mesh);

    // The second key contains only two vertices, which are lifted.
    MemoryOStream stream;
    stream.WriteFloat(1);
    stream.WriteLong(kZKeyOwnValue);
    stream.WriteLong(2);
    for (int i = 0; i < 2; i++) (mesh->GetPosition(i) + CZVector3(0, 4, 0)).Write(stream);
    FileOStream record;
    map->WriteData(record);
    std::string bytes = record.GetBytes();
    // The last key ends the record and takes 12 bytes for its time, its marker and its vertex
    // count, then 12 bytes for each position. Cutting exactly that much leaves the first key
    // whole, and the new key of 12 + 24 bytes takes its place.
    bytes.replace(bytes.size() - 12 - size_t(count) * 12, std::string::npos, stream.GetBytes());
    auto* read = framework.Make<CZKeyedAnimMap_Geom>();
    ASSERT_EQ(ReadDataOf(read, bytes, kZWriterVersion), kZDone);

    // ApplyAt writes into the mesh, so the original positions have to be copied first.
    const std::vector<CZVector3> before(mesh->GetPositions(), mesh->GetPositions() + count);
    const int changes = mesh->GetPositionChangeCount();
    // With false the result replaces the positions. The first two vertices end halfway between a
    // lift of 0 and 4, at 2, and the others stay put because the second key has no value for them.
    read->ApplyAt(0.5f, kZInterpLinear, false, mesh);
    EXPECT_NE(mesh->GetPositionChangeCount(), changes);
    for (int i = 0; i < count; i++)
        EXPECT_TRUE(Near(mesh->GetPosition(i), before[size_t(i)] + CZVector3(0, i < 2 ? 2 : 0, 0))) << i;
    // With true the last key is added to what the mesh holds now. Vertex 0 is at before + 2 and
    // the key holds before + 4, which makes twice before, plus 6.
    read->ApplyLast(true, mesh);
    EXPECT_TRUE(Near(mesh->GetPosition(0), before[0] * 2 + CZVector3(0, 6, 0)));
}

TEST_F(KeyedMaps, FindsKeysFromWhereItWas) {
    // All lookups use one map and jump back and forth, so a position remembered from one lookup
    // must not spoil the next, not even after -1 or NAN. The result is the last key that isn't
    // later than the time, so 0.999 gives key 0 and 1 gives key 1.
    auto* map = Make<CZKeyedAnimMap_Float>({{0, 0}, {1, 1}, {2, 2}, {3, 3}});
    const std::pair<float, int> cases[] = {{1, 1}, {0.999f, 0}, {5, 3},    {-1, -1}, {0, 0},
                                           {3, 3}, {1.5f, 1},   {NAN, -1}, {2, 2}};
    for (const auto& [time, key] : cases) EXPECT_EQ(map->FindKey(time), key) << time;
}

TEST_F(KeyedMaps, MovedKeysKeepTheirReferencesAndCurves) {
    // The element array tells where the keys that began at 0, 1 and 2 end up. Moving key 0 to 1.5
    // puts it behind the key at 1, giving {1, 0, 2}. A move to a time that is taken or negative is
    // refused and changes nothing.
    const struct {
        int index;
        float time;
        bool round, moved;
        std::vector<float> times;
        int element[3];
    } cases[] = {
        {0, 1.5f, false, true, {1, 1.5f, 2}, {1, 0, 2}}, {2, 0.5f, false, true, {0, 0.5f, 1}, {0, 2, 1}},
        {1, 1.25f, true, true, {0, 1.3f, 2}, {0, 1, 2}}, {1, 9, false, true, {0, 2, 9}, {0, 2, 1}},
        {2, 1, false, false, {0, 1, 2}, {0, 1, 2}},      {1, -3, false, false, {0, 1, 2}, {0, 1, 2}},
    };
    for (const auto& c : cases) {
        auto* map = Make<CZKeyedAnimMap_Float>({{0, 5}, {1, -7}, {2, 11}});
        const CZEntityAddr references[] = {CZEntityAddr(map, kZParamAnimKeyValue, 0),
                                           CZEntityAddr(map, kZParamAnimKeyValue, 1),
                                           CZEntityAddr(map, kZParamAnimKeyValue, 2)};
        EXPECT_EQ(map->SetKeyTime(c.index, c.time, c.round), c.moved);
        for (size_t i = 0; i < 3; i++) {
            EXPECT_FLOAT_EQ(GetTimes(*map)[i], c.times[i]);
            EXPECT_EQ(references[i].GetElement(), c.element[i]);
        }

        // The curves are the same as those of a new map with these keys.
        auto* fresh = framework.Make<CZKeyedAnimMap_Float>();
        // The keys start far behind the wanted times, so moving them in ascending order never
        // makes one pass or hit another, and index i stays valid. The values are set last, once
        // the order is final.
        for (int i = 0; i < 3; i++) fresh->CreateKeyAt(float(100 + i), false);
        for (int i = 0; i < 3; i++) fresh->SetKeyTime(i, c.times[size_t(i)], false);
        for (int i = 0; i < 3; i++) fresh->SetKeyValue(i, map->GetKeyValue(i));
        for (float t = 0; t < 3; t += 0.2f)
            for (const int mode : {kHold, kLoop})
                EXPECT_NEAR(map->GetValueAt(t, kZInterpBezier, mode, mode),
                            fresh->GetValueAt(t, kZInterpBezier, mode, mode), 1e-4f);
    }
}

TEST_F(KeyedMaps, AddsAndRemovesKeys) {
    auto* map = framework.Make<CZKeyedAnimMap_Vct3>();
    EXPECT_EQ(map->GetDuration(), 0);
    EXPECT_EQ(map->CreateKeyAt(0.96f, false), 0);
    EXPECT_FLOAT_EQ(map->GetKeyTime(0), 1);
    // 1.04 is rounded to 1, where a key exists already. With false that is a failure, and with
    // true the index of the existing key is returned.
    EXPECT_EQ(map->CreateKeyAt(1.04f, false), -1);
    EXPECT_EQ(map->CreateKeyAt(1.04f, true), 0);
    EXPECT_EQ(map->CreateKeyAt(0, false), 0);

    // An address follows its key, not its index. Once key 0 is gone, its address is empty and the
    // other address moves down to element 0.
    const CZEntityAddr first(map, kZParamAnimKeyTime, 0), second(map, kZParamAnimKeyTime, 1);
    map->RemoveKey(0);
    EXPECT_EQ(first.GetEntity(), nullptr);
    EXPECT_EQ(second.GetElement(), 0);
    map->ClearKeys();
    EXPECT_EQ(second.GetEntity(), nullptr);
}

TEST_F(KeyedMaps, KeysAreParameters) {
    // A complete key is a vector that contains its time and its value.
    const auto check = [](CZKeyedAnimMap* map, const CZParamValue& whole, int valueType) {
        EXPECT_EQ(map->GetParamType(kZParamAnimKey), whole.GetType());
        EXPECT_EQ(map->GetParamType(kZParamAnimKeyValue), valueType);
        map->CreateKeyAt(0, false);
        map->CreateKeyAt(5, false);
        map->SetParamAt(kZParamAnimKey, 1, whole);
        CZParamValue value, time;
        map->GetParamAt(kZParamAnimKey, 1, &value);
        EXPECT_TRUE(value.NearlyEquals(whole, 1e-5f)) << map->GetTypeId();
        map->GetParamAt(kZParamAnimKeyTime, 1, &time);
        EXPECT_FLOAT_EQ(time.GetFloat(), 2.5f);

        // The value can also be read and set without the time.
        CZParamValue alone;
        map->GetParamAt(kZParamAnimKeyValue, 1, &alone);
        EXPECT_EQ(alone.GetType(), valueType);
        map->SetParamAt(kZParamAnimKeyValue, 0, alone);
        value = {};
        map->GetParamAt(kZParamAnimKeyValue, 0, &value);
        EXPECT_TRUE(value.Equals(alone));
        // There are two keys, so index 2 is out of range. Setting it must not create a key.
        map->SetParamAt(kZParamAnimKey, 2, whole);
        EXPECT_EQ(map->GetParamElementCount(kZParamAnimKey), 2);
    };
    CZParamValue v2, v3, v4;
    v2.SetVector2({2.5f, 1});
    v3.SetVector3({2.5f, 1, 2});
    v4.SetVector4({2.5f, 0.1f, 0.2f, 0.3f});
    check(framework.Make<CZKeyedAnimMap_Float>(), v2, kZParamTypeFloat);
    check(framework.Make<CZKeyedAnimMap_Long>(), v2, kZParamTypeLong);
    check(framework.Make<CZKeyedAnimMap_Bool>(), v2, kZParamTypeBool);
    check(framework.Make<CZKeyedAnimMap_Vct2>(), v3, kZParamTypeVct2);
    check(framework.Make<CZKeyedAnimMap_Vct3>(), v4, kZParamTypeVct3);
    check(framework.Make<CZKeyedAnimMap_Ori>(), v4, kZParamTypeOri);
    check(framework.Make<CZKeyedAnimMap_Color>(), v4, kZParamTypeColor);
}

TEST_F(KeyedMaps, RecordsComeBackByteForByte) {
    // A failed ASSERT leaves the lambda but not the test, so the remaining map types are still
    // checked.
    const auto check = [this]<class TMap>(TMap* map) {
        map->SetTension(0.5f);
        FileOStream written, again;
        ASSERT_EQ(map->WriteChunk(written), kZDone);
        int status = 0;
        TMap* copy = ReadCopy<TMap>(&framework, written, &status);
        ASSERT_EQ(status, kZDone);
        EXPECT_EQ(copy->GetKeyCount(), map->GetKeyCount());
        copy->WriteChunk(again);
        EXPECT_EQ(again.GetHex(), written.GetHex()) << map->GetTypeId();
    };
    check(Make<CZKeyedAnimMap_Float>({{0, 1}, {1, 2}, {2, -3}}));
    check(Make<CZKeyedAnimMap_Long>({{0, 1}, {1, 2}}));
    check(Make<CZKeyedAnimMap_Bool>({{0, true}, {1, false}}));
    check(Make<CZKeyedAnimMap_Vct2>({{0, {1, 2}}}));
    check(Make<CZKeyedAnimMap_Vct3>({{0, {1, 2, 3}}, {1, {4, 5, 6}}}));
    // Angles of 7 and 20 are more than one turn, so the record has to keep the whole turns too.
    check(Make<CZKeyedAnimMap_Ori>({{0, Turn(7)}, {1, Turn(20)}}));
    check(Make<CZKeyedAnimMap_Color>({{0, {0, 0.5f, 1, 0.5f}}}));
    auto* geometry = framework.Make<CZKeyedAnimMap_Geom>();
    auto* mesh = framework.Make<CZMeshGrid>();
    geometry->CaptureKeyFromGeometry(geometry->CreateKeyAt(0, false), mesh);
    check(geometry);
}

// The record contains a reserved value, the tension, and two keys, one of which refers to a palette entry.
TEST_F(KeyedMaps, ReadsKeysThatNamePaletteEntries) {
    auto* map = framework.Make<CZKeyedAnimMap_Float>();
    FileOStream record;
    map->WriteData(record);
    std::string bytes = record.GetBytes();
    // The record of a map without keys ends in 9 bytes: the reserved value, the tension and the
    // key count. They are cut off and written again with two keys behind them.
    bytes.resize(bytes.size() - 9);
    bytes += BytesFromHex(
        "03 0000003f 02000000"
        "00000000 04000000 0000803f 0000803f"
        "0000803f ffffffff 0000803f 0000803f 00004040");
    ASSERT_EQ(ReadDataOf(map, bytes, kZWriterVersion), kZDone);
    // Without a palette the named entry counts as 0, and the other key holds 3, so the middle is
    // 1.5. Once the palette supplies 5, it is (5 + 3) / 2 = 4. The value of such a key can't be
    // set through the map.
    EXPECT_FLOAT_EQ(map->GetValueAt(0.5f, kZInterpLinear, kHold, kHold), 1.5f);
    EXPECT_FALSE(map->SetKeyValue(0, 1));

    // The value of that key is in the palette, which has its own record.
    auto palette = std::make_shared<CZFloatPalette>();
    CZIMemoryStream entries;
    const std::string entryBytes = BytesFromHex("05000000 00000000 00000000 00000000 00000000 0000a040");
    entries.SetView(entryBytes.data(), int64_t(entryBytes.size()));
    ASSERT_EQ(palette->Read(entries), kZDone);
    EXPECT_EQ(palette->Find(5), 4);
    map->SetPalette(palette);
    EXPECT_FLOAT_EQ(map->GetValueAt(0.5f, kZInterpLinear, kHold, kHold), 4);
    FileOStream again;
    map->WriteData(again);
    // The first key must still be written as a reference. With a value of its own it would take 20
    // bytes, like the second key, instead of 16.
    EXPECT_EQ(again.GetBytes().size(), bytes.size());
}

TEST_F(KeyedMaps, DamagedRecordsDoNoHarm) {
    auto* positions = Make<CZKeyedAnimMap_Vct3>({{0, {1, 2, 3}}, {1, {4, 5, 6}}, {2, {7, 8, 9}}});
    auto* numbers = Make<CZKeyedAnimMap_Long>({{0, 1}, {1, 200}, {2, -7}});
    auto* shapes = framework.Make<CZKeyedAnimMap_Geom>();
    auto* mesh = framework.Make<CZMeshGrid>();
    mesh->GetBoundingBox();
    for (const float time : {0.0f, 1.0f})
        shapes->CaptureKeyFromGeometry(shapes->CreateKeyAt(time, false), mesh);
    const auto fuzz = [this]<class TMap>(TMap* map, const auto& use) {
        FileOStream record;
        map->WriteData(record);
        FuzzRecord(record.GetBytes(), [&](const uint8_t* bytes, size_t size) {
            auto* read = framework.Make<TMap>();
            // The status is ignored on purpose: a damaged record may be refused, but the map must
            // stay usable in whatever state the read left it.
            ReadDataOf(read, std::string(reinterpret_cast<const char*>(bytes), size), kZWriterVersion);
            // The times lie before, on, between and far behind the keys that the undamaged records
            // hold.
            for (const float time : {-1.0f, 0.0f, 0.5f, 1.7f, 1e9f}) use(read, time);
            framework.Delete(read);
        });
    };
    const auto evaluate = [](const auto* map, float time) {
        map->GetValueAt(time, kZInterpBezier, kLoop, kLoop);
    };
    fuzz(positions, evaluate);
    fuzz(numbers, evaluate);
    // A damaged key can claim another number of vertices than the mesh has, so this writes to a
    // real mesh, which all rounds share.
    fuzz(shapes, [mesh](const CZKeyedAnimMap_Geom* map, float time) {
        map->ApplyAt(time, kZInterpLinear, false, mesh);
    });
}
