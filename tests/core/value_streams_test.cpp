// The stored form of the value types.
#include <functional>
#include <gtest/gtest.h>

#include "core/box.h"
#include "core/color.h"
#include "core/matrix4.h"
#include "core/orientation.h"
#include "core/plane_and_lines.h"
#include "core/quaternion.h"
#include "core/status.h"
#include "core/vectors.h"
#include "support/memory_ostream.h"

namespace {

// Writes a value, compares its bytes, reads them into a new value and writes that again. Without the last
// byte, reading must fail.
template <class T>
void CheckForm(const T& value, const char* hex) {
    auto write = [](const T& v, CZOStream& stream) {
        if constexpr (std::is_same_v<T, CZQuat>)
            return ZQuatWrite(v, stream);
        else
            return v.Write(stream);
    };
    auto read = [](T* v, CZIStream& stream) {
        if constexpr (std::is_same_v<T, CZQuat>)
            return ZQuatRead(v, stream);
        else
            return v->Read(stream);
    };
    std::string bytes = BytesFromHex(hex);
    MemoryOStream out;
    ASSERT_EQ(write(value, out), kZDone);
    EXPECT_EQ(out.GetHex(), HexFromBytes(bytes));

    CZIMemoryStream in;
    out.OpenInput(&in);
    T copy;
    ASSERT_EQ(read(&copy, in), kZDone);
    EXPECT_TRUE(in.IsAtEnd());
    MemoryOStream again;
    write(copy, again);
    EXPECT_EQ(again.GetHex(), HexFromBytes(bytes));

    MemoryOStream shorter;
    shorter.WriteBytes(bytes.data(), int64_t(bytes.size()) - 1);
    CZIMemoryStream shorterIn;
    shorter.OpenInput(&shorterIn);
    T ignored;
    EXPECT_EQ(read(&ignored, shorterIn), kZBadStream);
}

}  // namespace

TEST(ValueStreams, EachTypeHasItsForm) {
    CheckForm(CZVector2(1, -2), "0000803f 000000c0");
    CheckForm(CZVector3(1, 2, 3), "0000803f 00000040 00004040");
    CheckForm(CZVector4(1, 2, 3, 4), "0000803f 00000040 00004040 00008040");
    CheckForm(CZVector3Pair{{1, 2, 3}, {3, 2, 1}}, "0000803f 00000040 00004040 00004040 00000040 0000803f");
    CheckForm(CZColor(1, 0.5f, 0.25f, 0), "0000803f 0000003f 0000803e 00000000");
    CheckForm(CZQuat(1, 2, 3, 4), "0000803f 00000040 00004040 00008040");
    CheckForm(CZBox3D({1, 2, 3}, {4, 3, 4}), "0000803f 00000040 00004040 00008040 00004040 00008040");
    CheckForm(CZMatrix4(),
              "0000803f 00000000 00000000 00000000 00000000 0000803f 00000000 00000000"
              "00000000 00000000 0000803f 00000000 00000000 00000000 00000000 0000803f");
    CZBoundingSphere sphere;
    sphere.Set({1, 2, 3}, 4);
    CheckForm(sphere, "0000803f 00000040 00004040 00008040");
}

TEST(ValueStreams, OrientationsStoreTheAnglesWhileTheyAreValid) {
    CZPosOri pose;
    pose.position = {1, 2, 3};
    pose.orientation.SetEulerAngles(0.5f, 1, 2);
    CheckForm(pose, "0000803f 00000040 00004040 01 0000003f 0000803f 00000040");

    CheckForm(CZOrientation::FromQuat({0, 0, 0, 1}), "02 00000000 00000000 00000000 0000803f");

    // If the stream contains neither form, the orientation keeps its angles.
    MemoryOStream out;
    out.WriteByte(0);
    CZIMemoryStream in;
    out.OpenInput(&in);
    EXPECT_EQ(pose.orientation.Read(in), kZDone);
    EXPECT_FALSE(pose.orientation.IsIdentity());
    EXPECT_TRUE(pose.orientation.GetAngles().Equals({0.5f, 1, 2}));
}

TEST(ValueStreams, ColoursHaveAByteForm) {
    MemoryOStream out;
    CZColor::WriteBytes({1, 2, 3, 4}, out);
    EXPECT_EQ(out.GetHex(), "01020304");
    CZIMemoryStream in;
    out.OpenInput(&in);
    CZColorBytes bytes;
    EXPECT_EQ(CZColor::ReadBytes(&bytes, in), kZDone);
    EXPECT_EQ(bytes.b, 3);
}
