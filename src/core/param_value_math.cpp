// The arithmetic of parameter values.
#include <climits>
#include <cmath>

#include "core/param_value.h"

namespace {

// Longs wrap; scripts rely on it.
int WrappedSum(int a, int b) {
    // Unsigned arithmetic wraps modulo 2^32, whereas signed overflow is undefined in C++. INT_MAX
    // + 1 gives INT_MIN here.
    return int(unsigned(a) + unsigned(b));
}
int WrappedDifference(int a, int b) {
    return int(unsigned(a) - unsigned(b));
}
int WrappedProduct(int a, int b) {
    return int(unsigned(a) * unsigned(b));
}

int Quotient(int a, int b) {
    // Division by zero saturates by the sign of the dividend: 5 / 0 and 0 / 0 give INT_MAX, -5 / 0
    // gives INT_MIN.
    if (b == 0) return a >= 0 ? INT_MAX : INT_MIN;
    // INT_MIN / -1 would be 2^31, one more than an int holds, so it is caught before the division.
    return a == INT_MIN && b == -1 ? INT_MAX : a / b;
}

int Remainder(int a, int b) {
    // INT_MIN % -1 is undefined because its quotient overflows, and the remainder by -1 is 0 for
    // any number. The divisor must not be zero; Modulo() checks that before it calls.
    return b == -1 ? 0 : a % b;
}

int AbsoluteLong(int value) {
    // INT_MIN has no positive counterpart in an int, so it saturates to INT_MAX.
    return value == INT_MIN ? INT_MAX : std::abs(value);
}

// Rounds to the nearest integer. The small amount makes halves round up, and needs double precision.
int RoundToLong(double value) {
    // By default nearbyint() rounds halves to the even neighbour, so 2.5 alone would give 2. With
    // the addition 2.5 gives 3 and -2.5 gives -2.
    const double rounded = std::nearbyint(value + 1e-11);
    // The comparison is negated so that NaN, for which every comparison is false, enters this
    // branch too and becomes 0. The limits must be tested before the cast, because converting an
    // out-of-range double to int is undefined.
    if (!(rounded > INT_MIN)) return std::isnan(rounded) ? 0 : INT_MIN;
    return rounded >= INT_MAX ? INT_MAX : int(rounded);
}

CZColor OpaqueGrey(float level) {
    // Stands in for a plain number where Add() and Subtract() need a colour. A level of 1.5 acts
    // like 1.
    ZClampFloat(&level, 0, 1);
    return {level, level, level, 1};
}

}  // namespace

// Gives access to the components of a vector as an array, which relies on x, y, z and w lying next
// to each other. For other types the count is 0, so a loop over the components does nothing even
// though the pointer is null.
float* CZParamValue::EditVector(int* count) {
    switch (m_type) {
        case kZParamTypeVct2:
            *count = 2;
            return &Edit<CZVector2>().x;
        case kZParamTypeVct3:
            *count = 3;
            return &Edit<CZVector3>().x;
        case kZParamTypeVct4:
            *count = 4;
            return &Edit<CZVector4>().x;
        default:
            *count = 0;
            return nullptr;
    }
}

// Returns whether this value is a vector, not whether something changed: callers stop on true and
// leave the other types to their own switch. A float operand applies to each component, so (1, 2,
// 3) + 2 gives (3, 4, 5). A vector of another size, or any other type, leaves the value as it is.
template <class TOperation>
bool CZParamValue::CombineVector(const CZParamValue& other, const TOperation& operation) {
    int count, otherCount;
    float* components = EditVector(&count);
    const float* others = other.GetVector(&otherCount);
    if (!components) return false;
    if (other.m_type == kZParamTypeFloat) {
        const float number = other.GetFloat();
        for (int i = 0; i < count; ++i) components[i] = operation(components[i], number);
    } else if (otherCount == count) {
        for (int i = 0; i < count; ++i) components[i] = operation(components[i], others[i]);
    }
    return true;
}

// Applies the operation to vectors, floats and colours. Longs, bools, strings, boxes and rotations
// stay unchanged, so callers that want to change those handle them separately.
template <class TOperation>
void CZParamValue::ChangeEach(const TOperation& operation) {
    int count;
    float* components = EditVector(&count);
    for (int i = 0; i < count; ++i) components[i] = operation(components[i]);
    if (m_type == kZParamTypeFloat) Edit<float>() = operation(GetFloat());
    if (m_type == kZParamTypeColor) {
        CZColor& color = Edit<CZColor>();
        // All four channels change, the last one included. Clamp() follows because an operation
        // may leave the range of a colour, as a scale by 3 does.
        for (int i = 0; i < 4; ++i) color[i] = operation(color[i]);
        color.Clamp();
    }
}

// The value keeps its type, and a pair of types without a case leaves it unchanged. Adding
// rotations composes them.
void CZParamValue::Add(const CZParamValue& other) {
    if (CombineVector(other, [](float a, float b) { return a + b; })) return;
    const int with = other.m_type;
    switch (m_type) {
        case kZParamTypeBool:
            // Bools are taken over, not combined: true plus false gives false.
            if (with == m_type) SetBool(other.GetBool());
            break;
        case kZParamTypeFloat:
            if (with == m_type) SetFloat(GetFloat() + other.GetFloat());
            break;
        case kZParamTypeLong:
            if (with == m_type) SetLong(WrappedSum(GetLong(), other.GetLong()));
            break;
        case kZParamTypeQuat:
            // The operand is copied first, because other may be the very value that is being
            // edited.
            if (with == kZParamTypeQuat) ZQuatPreMultiplyBy(&Edit<CZQuat>(), CZQuat(other.GetQuat()));
            if (with == kZParamTypeOri) ZQuatPreMultiplyBy(&Edit<CZQuat>(), other.GetOrientation().GetQuat());
            break;
        case kZParamTypeOri: {
            CZOrientation& orientation = Edit<CZOrientation>();
            // A number is added to all three Euler angles: (0, 1, 2) plus 0.5 gives (0.5, 1.5,
            // 2.5).
            if (with == kZParamTypeFloat) {
                const CZVector3 angles = orientation.GetAngles();
                const float angle = other.GetFloat();
                orientation.SetEulerAngles(angles.x + angle, angles.y + angle, angles.z + angle);
            }
            if (with == kZParamTypeQuat) orientation.PreMultiplyByQuat(other.GetQuat());
            if (with == kZParamTypeOri) orientation.PreMultiplyBy(CZOrientation(other.GetOrientation()));
            break;
        }
        case kZParamTypeColor:
            if (with == kZParamTypeFloat) Edit<CZColor>().Add(OpaqueGrey(other.GetFloat()));
            if (with == kZParamTypeColor) Edit<CZColor>().Add(other.GetColor());
            break;
        case kZParamTypeString:
            if (with == m_type) Edit<CZString>().Append(other.GetString());
            break;
    }
}

// Bools and strings have no difference and stay as they are.
void CZParamValue::Subtract(const CZParamValue& other) {
    if (CombineVector(other, [](float a, float b) { return a - b; })) return;
    const int with = other.m_type;
    switch (m_type) {
        case kZParamTypeFloat:
            if (with == m_type) SetFloat(GetFloat() - other.GetFloat());
            break;
        case kZParamTypeLong:
            if (with == m_type) SetLong(WrappedDifference(GetLong(), other.GetLong()));
            break;
        case kZParamTypeOri:
            if (with == kZParamTypeFloat) {
                const CZVector3 angles = GetOrientation().GetAngles();
                const float angle = other.GetFloat();
                Edit<CZOrientation>().SetEulerAngles(angles.x - angle, angles.y - angle, angles.z - angle);
                break;
            }
            // An orientation minus anything but a float is treated like a quaternion.
            // MultiplyByInverse() ignores operands that are not rotations.
            [[fallthrough]];
        case kZParamTypeQuat:
            MultiplyByInverse(other);
            break;
        case kZParamTypeColor:
            if (with == kZParamTypeFloat) Edit<CZColor>().Subtract(OpaqueGrey(other.GetFloat()));
            if (with == kZParamTypeColor) Edit<CZColor>().Subtract(other.GetColor());
            break;
    }
}

// A rotation times the inverse of another one.
void CZParamValue::MultiplyByInverse(const CZParamValue& other) {
    // This tests the operand alone. The caller must make sure that this value is a quaternion or
    // an orientation, since whatever is not a quaternion is edited as an orientation below.
    if (other.m_type != kZParamTypeQuat && other.m_type != kZParamTypeOri) return;
    const bool byQuat = other.m_type == kZParamTypeQuat;
    if (m_type == kZParamTypeQuat)
        ZQuatMultiplyByInverse(&Edit<CZQuat>(),
                               CZQuat(byQuat ? other.GetQuat() : other.GetOrientation().GetQuat()));
    else if (byQuat)
        Edit<CZOrientation>().MultiplyByInverseQuat(other.GetQuat());
    else
        Edit<CZOrientation>().MultiplyByInverse(CZOrientation(other.GetOrientation()));
}

// Unlike Add(), this can change the type: an orientation times a vector leaves the rotated vector
// in this value.
void CZParamValue::Multiply(const CZParamValue& other) {
    const int with = other.m_type;

    // Multiplying a rotation and a vector rotates the vector: by the inverse if the vector is the first
    // operand.
    if (with == kZParamTypeOri && (m_type == kZParamTypeVct2 || m_type == kZParamTypeVct3)) {
        // A flat vector is rotated with z = 0, and the z of the result is dropped.
        CZVector3 v = m_type == kZParamTypeVct3 ? GetVector3() : CZVector3(GetVector2().x, GetVector2().y, 0);
        // The transpose of a rotation matrix is its inverse, so no inversion is needed.
        v.MultiplyByTransposedMatrix3(other.GetOrientation().GetMatrix());
        return m_type == kZParamTypeVct3 ? SetVector3(v) : SetVector2({v.x, v.y});
    }
    if (m_type == kZParamTypeOri && with == kZParamTypeVct3)
        return SetVector3(GetOrientation().RotateVector(other.GetVector3()));
    if (m_type == kZParamTypeOri && with == kZParamTypeVct2) {
        const CZVector3 v = GetOrientation().RotateVector({other.GetVector2().x, other.GetVector2().y, 0});
        return SetVector2({v.x, v.y});
    }

    // This must come after the rotations above: CombineVector() returns true for any vector on the
    // left, so a vector times an orientation would end here unchanged.
    if (CombineVector(other, [](float a, float b) { return a * b; })) return;
    switch (m_type) {
        case kZParamTypeFloat:
            if (with == m_type) SetFloat(GetFloat() * other.GetFloat());
            break;
        case kZParamTypeLong:
            if (with == m_type) SetLong(WrappedProduct(GetLong(), other.GetLong()));
            break;
        case kZParamTypeQuat:
        case kZParamTypeOri:
            // The float has to be caught before Add(), which would shift the Euler angles by it
            // instead of scaling the rotation.
            if (with == kZParamTypeFloat)
                Scale(other.GetFloat());
            else
                Add(other);
            break;
        case kZParamTypeColor:
            if (with == kZParamTypeFloat) Edit<CZColor>().ScaleRGBA(other.GetFloat());
            if (with == kZParamTypeColor) Edit<CZColor>().Multiply(other.GetColor());
            break;
    }
}

void CZParamValue::Divide(const CZParamValue& other) {
    // ZDivideFloat() decides what a zero divisor gives, for vector components as well as for the
    // floats below.
    if (CombineVector(other, ZDivideFloat)) return;
    const int with = other.m_type;
    switch (m_type) {
        case kZParamTypeFloat:
            if (with == m_type) SetFloat(ZDivideFloat(GetFloat(), other.GetFloat()));
            break;
        case kZParamTypeLong:
            if (with == m_type) SetLong(Quotient(GetLong(), other.GetLong()));
            break;
        case kZParamTypeQuat:
        case kZParamTypeOri:
            // Dividing by 2 takes half the rotation, and dividing by 0 leaves it alone. The next
            // call has no effect for a float, so at most one of the two changes the value.
            if (with == kZParamTypeFloat && other.GetFloat() != 0) Scale(1 / other.GetFloat());
            MultiplyByInverse(other);
            break;
        case kZParamTypeColor: {
            const float number = other.GetFloat();
            if (with == kZParamTypeFloat) Edit<CZColor>().Divide({number, number, number, number});
            if (with == kZParamTypeColor) Edit<CZColor>().Divide(other.GetColor());
            break;
        }
    }
}

// Works on longs and floats in any mix; other types stay unchanged. A zero divisor turns the value
// into type None, so the type can differ afterwards.
void CZParamValue::Modulo(const CZParamValue& other) {
    const auto isNumber = [](int type) { return type == kZParamTypeFloat || type == kZParamTypeLong; };
    const auto asDouble = [](const CZParamValue& value) {
        return value.m_type == kZParamTypeLong ? double(value.GetLong()) : double(value.GetFloat());
    };
    if (!isNumber(m_type) || !isNumber(other.m_type)) return;

    const double divisor = asDouble(other);
    if (divisor == 0) return SetType(kZParamTypeNone);
    // Two longs stay in integer arithmetic and give a long. A mix gives a float: long 7 modulo 2.5
    // is 2.0.
    if (m_type == kZParamTypeLong && other.m_type == kZParamTypeLong)
        return SetLong(Remainder(GetLong(), other.GetLong()));
    // Doubles hold every long exactly, which floats do not. The sign follows the dividend: -5.5
    // modulo 2 is -1.5.
    const double remainder = std::fmod(asDouble(*this), divisor);
    // The type may change only now, because asDouble(*this) had to read the old value.
    if (m_type != kZParamTypeFloat) SetType(kZParamTypeFloat);
    SetFloat(float(remainder));
}

// Longs are multiplied in double, then rounded and saturated: 3 times 0.5 gives 2. Rotations are
// raised to a power, so a factor of 0.5 means half the turn. ChangeEach() handles floats and
// vectors and ignores the remaining types.
void CZParamValue::Scale(float factor) {
    if (m_type == kZParamTypeLong)
        SetLong(RoundToLong(double(GetLong()) * double(factor)));
    else if (m_type == kZParamTypeQuat)
        ZQuatPowerInPlace(&Edit<CZQuat>(), factor);
    else if (m_type == kZParamTypeOri)
        Edit<CZOrientation>().SetPower(CZOrientation(GetOrientation()), factor);
    else if (m_type == kZParamTypeColor)
        Edit<CZColor>().ScaleRGBA(factor);
    else
        ChangeEach([factor](float value) { return value * factor; });
}

float CZParamValue::Magnitude() const {
    switch (m_type) {
        case kZParamTypeBool:
            return GetBool() ? 1 : 0;
        case kZParamTypeFloat:
            return std::fabs(GetFloat());
        case kZParamTypeLong:
            // The absolute value is taken in double, where that of INT_MIN fits.
            return float(std::fabs(double(GetLong())));
        case kZParamTypeVct2:
            return GetVector2().Length();
        case kZParamTypeVct3:
            return GetVector3().Length();
        case kZParamTypeVct4:
            return std::sqrt(GetVector4().LengthSquared());
        case kZParamTypeOri:
            return GetOrientation().GetAngle();
        case kZParamTypeColor:
            // The length of a colour leaves out its fourth channel.
            return CZVector3(GetColor().r, GetColor().g, GetColor().b).Length();
        case kZParamTypeString:
            return float(ZStrLen(GetString()));
        default:
            return 0;
    }
}

// The sign of the argument is ignored. Quaternions, strings and the other types without a case
// stay unchanged, although Magnitude() measures strings.
void CZParamValue::SetMagnitude(float magnitude) {
    magnitude = std::fabs(magnitude);
    switch (m_type) {
        case kZParamTypeBool:
            SetBool(magnitude >= 0.5f);
            break;
        case kZParamTypeFloat:
            SetFloat(magnitude);
            break;
        case kZParamTypeLong:
            SetLong(RoundToLong(magnitude));
            break;
        case kZParamTypeOri:
            // The axis is kept and the angle replaced, matching the angle that Magnitude()
            // reports.
            Edit<CZOrientation>().SetAxisAngle(GetOrientation().GetRotationAxis(), magnitude);
            break;
        case kZParamTypeVct2:
        case kZParamTypeVct3:
        case kZParamTypeVct4:
        case kZParamTypeColor:
            // A zero length has no direction to stretch and would divide by zero, so the value
            // stays. Setting (3, 4) to 10 scales it by 10 / 5 and gives (6, 8).
            if (const float length = Magnitude(); length != 0) Scale(magnitude / length);
            break;
    }
}

void CZParamValue::AssignAbs(const CZParamValue& other) {
    Assign(other);
    // ChangeEach() skips longs, so they need their own step. Colours stay as copied.
    if (m_type == kZParamTypeLong)
        SetLong(AbsoluteLong(GetLong()));
    else if (m_type != kZParamTypeColor)
        ChangeEach([](float value) { return std::fabs(value); });
}

void CZParamValue::AssignCeil(const CZParamValue& other) {
    Assign(other);
    ChangeEach([](float value) { return std::ceil(value); });
}

void CZParamValue::AssignFloor(const CZParamValue& other) {
    Assign(other);
    ChangeEach([](float value) { return std::floor(value); });
}

void CZParamValue::AssignRound(const CZParamValue& other) {
    Assign(other);
    // A float becomes a long here, while vectors and colours keep their type and have their
    // components rounded. Halves go up in both: -2.5 gives -2.
    if (m_type == kZParamTypeFloat)
        SetLong(RoundToLong(GetFloat()));
    else
        ChangeEach([](float value) { return std::floor(value + 0.5f); });
}

// Replaces the copy by its size. Bools, longs and strings give a long; a long avoids Magnitude(),
// whose float could not hold 16777217 exactly. None, entity lists and boxes remain plain copies.
void CZParamValue::AssignMagnitude(const CZParamValue& other) {
    Assign(other);
    switch (m_type) {
        case kZParamTypeBool:
            SetLong(GetBool());
            break;
        case kZParamTypeLong:
            SetLong(AbsoluteLong(GetLong()));
            break;
        case kZParamTypeString:
            SetLong(ZStrLen(GetString()));
            break;
        case kZParamTypeNone:
        case kZParamTypeEntityList:
        case kZParamTypeBox:
            break;
        default:
            // Magnitude() is evaluated before the float is stored, while the copy still has its
            // own type. A quaternion gives 0, having no case there.
            SetFloat(Magnitude());
    }
}
