// Compares vectors, colours and matrices with a tolerance: EXPECT_TRUE(Near(point, {1, 2, 3})). A failure
// prints both values.
#pragma once

#include <cmath>
#include <gtest/gtest.h>

#include "core/color.h"
#include "core/matrix3.h"
#include "core/matrix4.h"
#include "core/quaternion.h"
#include "core/vectors.h"

// Compares two runs of floats and builds the message for a failed expectation; the overloads only
// choose the first float and the count. A difference equal to the tolerance still passes, and a
// NaN on either side fails, because its comparison is false. The tolerance is absolute and applies
// to each component separately, not to a length or a sum.
inline testing::AssertionResult NearFloats(const float* actual, const float* expected, int count,
                                           float tolerance) {
    bool near = true;
    for (int i = 0; i < count; i++) near = near && std::abs(actual[i] - expected[i]) <= tolerance;
    if (near) return testing::AssertionSuccess();
    auto failure = testing::AssertionFailure() << "got (";
    for (int i = 0; i < count; i++) failure << (i ? ", " : "") << actual[i];
    failure << "), expected (";
    for (int i = 0; i < count; i++) failure << (i ? ", " : "") << expected[i];
    return failure << ")";
}

// Reads y through the address of x, so the components must lie next to each other in this order,
// as in the overloads below.
inline testing::AssertionResult Near(const CZVector2& a, const CZVector2& b, float tolerance = 1e-5f) {
    return NearFloats(&a.x, &b.x, 2, tolerance);
}
inline testing::AssertionResult Near(const CZVector3& a, const CZVector3& b, float tolerance = 1e-5f) {
    return NearFloats(&a.x, &b.x, 3, tolerance);
}
inline testing::AssertionResult Near(const CZVector4& a, const CZVector4& b, float tolerance = 1e-5f) {
    return NearFloats(&a.x, &b.x, 4, tolerance);
}
// Starts at w, which must be the first of the four floats. A quaternion and its negation count as
// different, although they describe the same rotation.
inline testing::AssertionResult Near(const CZQuat& a, const CZQuat& b, float tolerance = 1e-5f) {
    return NearFloats(&a.w, &b.w, 4, tolerance);
}
inline testing::AssertionResult Near(const CZColor& a, const CZColor& b, float tolerance = 1e-5f) {
    return NearFloats(&a.r, &b.r, 4, tolerance);
}
inline testing::AssertionResult Near(const CZMatrix3& a, const CZMatrix3& b, float tolerance = 1e-5f) {
    return NearFloats(a.m, b.m, 9, tolerance);
}
inline testing::AssertionResult Near(const CZMatrix4& a, const CZMatrix4& b, float tolerance = 1e-5f) {
    return NearFloats(a.e, b.e, 16, tolerance);
}
