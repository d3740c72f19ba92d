/*
 * Evaluates calls of built-in functions in script expressions. Evaluate chooses a path by
 * operator: date fields, the clock, extremes and orientations have their own code, and the rest go
 * by argument count to the unary, binary or ternary method. These evaluate the child nodes,
 * convert the values as the function needs and leave the result in the caller's value object,
 * which also serves as the first operand. A false return means there is no result, and the value
 * may then hold leftovers. The argument counts also shape the stream format, since ReadRecord
 * takes the number of children from them.
 */
#include "behavior/script_functions.h"

#include <cfloat>
#include <cmath>
#include <cstring>
#include <ctime>
#include <numbers>
#include <optional>
#include <string_view>

#include "behavior/script_values.h"
#include "core/random.h"
#include "entity/clock.h"
#include "entity/universe_mgr.h"

namespace {

// Kept in double, so that the angle conversions round to float just once, at the end.
constexpr double kPi = std::numbers::pi;

// Converts a value to the text that functions work on.
CZString ToText(const CZParamValue& value) {
    CZString text;
    ZScriptFormatValue(value, &text, true);
    return text;
}

// Reads the system time anew on each call, so two date functions in one expression can fall on
// different sides of a second or of midnight. The result is empty if the local time can't be
// determined.
std::optional<int> GetDateField(int function) {
    const time_t now = time(nullptr);
    tm local;
    if (!localtime_r(&now, &local)) return std::nullopt;
    switch (function) {
        case kZFuncYear:
            // The C library counts years from 1900 and months from 0, so 124 becomes 2024 and
            // month 0 becomes 1.
            return local.tm_year + 1900;
        case kZFuncMonth:
            return local.tm_mon + 1;
        case kZFuncDay:
            return local.tm_mday;
        case kZFuncHours:
            return local.tm_hour;
        case kZFuncMinutes:
            return local.tm_min;
        // Stands for kZFuncSeconds; Evaluate passes no operator outside the range from year to
        // seconds.
        default:
            return local.tm_sec;
    }
}

// Functions of one number; false where they are undefined.
bool ComputeFloat(int function, float x, float* result) {
    // The result is stored before the range check, so it can be NaN when the return value is
    // false, as for the arc cosine of 1.5. A NaN argument fails the range checks too, but passes
    // through the functions that have none.
    switch (function) {
        case kZFuncAcos:
            *result = std::acos(x);
            return x >= -1 && x <= 1;
        case kZFuncAsin:
            *result = std::asin(x);
            return x >= -1 && x <= 1;
        case kZFuncAtan:
            *result = std::atan(x);
            return true;
        case kZFuncCos:
            *result = std::cos(x);
            return true;
        case kZFuncExp:
            *result = std::exp(x);
            return true;
        // Zero counts as defined and gives the lowest finite float instead of minus infinity.
        case kZFuncLog:
            *result = x == 0 ? -FLT_MAX : std::log(x);
            return x >= 0;
        case kZFuncSin:
            *result = std::sin(x);
            return true;
        case kZFuncSqrt:
            *result = std::sqrt(x);
            return x >= 0;
        case kZFuncTan:
            *result = std::tan(x);
            return true;
        case kZFuncDegToRad:
            *result = float(x * kPi / 180);
            return true;
        case kZFuncRadToDeg:
            *result = float(x * 180 / kPi);
            return true;
        default:
            return false;
    }
}

bool ComputePower(float base, float exponent, float* result) {
    // A negative base has a real power only for whole exponents: -2 to the 3 is -8, but -2 to the
    // 0.5 has no value. Zero to a negative exponent would be infinite and becomes FLT_MAX below.
    if (base < 0 && exponent != std::trunc(exponent)) return false;
    *result = base == 0 && exponent < 0 ? FLT_MAX : std::pow(base, exponent);
    return true;
}

// The type in which functions that take any number or vector expect a value; none if they don't accept it.
int GetArgumentType(int function, int type) {
    // The length accepts whatever can become text and leaves its type alone, except that a
    // quaternion becomes an orientation, whose magnitude is the angle.
    if (function == kZFuncLength) {
        if (type == kZParamTypeQuat) return kZParamTypeOri;
        return ZScriptCanConvert(type, kZParamTypeString) ? type : int(kZParamTypeNone);
    }
    // The remaining functions work on separate components, so rotations are handled as three
    // numbers.
    if (type == kZParamTypeQuat || type == kZParamTypeOri) return kZParamTypeVct3;
    return ZScriptSignType(type);
}

// Whether the text stays within the size limit when all occurrences are replaced.
bool CanReplace(const CZString& text, const char* find, const char* replacement) {
    const int growth = ZStrLen(replacement) - ZStrLen(find);
    // A replacement that is no longer than the old text can't lengthen the result. An empty search
    // text has to leave here as well, because the loop below would find it at the same position
    // forever.
    if (growth <= 0 || !*find) return true;
    const std::string_view all(text.c_str(), size_t(text.GetLength())), old(find);
    // Counted in 64 bits, since many matches times a large growth can exceed an int.
    int64_t length = text.GetLength();
    // The search goes on behind each match, so matches don't overlap. Replacing "aa" by "bbb" in
    // "aaaa" grows by 1 at positions 0 and 2, from 4 to 6.
    for (size_t at = all.find(old); at != all.npos; at = all.find(old, at + old.size())) length += growth;
    return length <= kZLongestScriptText;
}

}  // namespace

int ZScriptGetArgumentCount(int function) {
    // The bounds are the first and the last function of the enum. A function added after the last
    // one needs a new upper bound here, or it counts as having no arguments.
    if (function < kZFuncLength || function > kZFuncRadToDeg) return 0;
    switch (function) {
        case kZFuncSetLength:
        case kZFuncDistance:
        case kZFuncDot:
        case kZFuncCross:
        case kZFuncRandomRange:
        case kZFuncAtan2:
        case kZFuncPow:
            return 2;
        case kZFuncYear:
        case kZFuncMonth:
        case kZFuncDay:
        case kZFuncHours:
        case kZFuncMinutes:
        case kZFuncSeconds:
        case kZFuncClockTime:
            return 0;
        case kZFuncIndexOf:
        case kZFuncLastIndexOf:
        case kZFuncReplace:
        case kZFuncSubstring:
        case kZFuncSubstr:
            return 3;
        // Takes two or three arguments, so the stream has to carry the number.
        case kZFuncMakeOrientation:
            return -1;
        // This includes the maximum and minimum, whose one child is a list that holds the real
        // arguments.
        default:
            return 1;
    }
}

// ---- Streams

int CZJSNode_PredefFunc::WriteRecord(CZOStream& stream) const {
    // Just the orientation function adds its child count. For the others the operator implies it,
    // and ReadRecord would take an extra number for the start of the next data.
    const int status = CZOperatorJSNode::WriteRecord(stream);
    return m_operator == kZFuncMakeOrientation ? stream.WriteLong(GetChildCount()) : status;
}

int CZJSNode_PredefFunc::ReadRecord(CZIStream& stream, int* childCount) {
    // The base class goes first, because the lookup of the count depends on m_operator.
    const int status = CZOperatorJSNode::ReadRecord(stream, childCount);
    *childCount = ZScriptGetArgumentCount(m_operator);
    return *childCount < 0 ? ReadChildCount(stream, childCount) : status;
}

// ---- Evaluation

void CZJSNode_PredefFunc::CollectInputs(std::vector<const CZJSNode*>* inputs) const {
    // The clock function reports itself as an input, and GetInput then names the clock's time as
    // the slot. CZCustomRelation::ReadsTime looks for that parameter id.
    if (m_operator == kZFuncClockTime) inputs->push_back(this);
    CZJSNode::CollectInputs(inputs);
}

CZSlot CZJSNode_PredefFunc::GetInput(IZUniverseMgr* framework) const {
    // Without a framework the slot has no entity but keeps the parameter id.
    return {framework ? framework->GetClock() : nullptr, kZParamClockTime};
}

bool CZJSNode_PredefFunc::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    // Relies on the date functions having consecutive enum values from year to seconds.
    if (m_operator >= kZFuncYear && m_operator <= kZFuncSeconds) {
        const auto field = GetDateField(m_operator);
        if (field) value->SetLong(*field);
        return field.has_value();
    }
    // These have to be picked out before the dispatch by count: the extremes count as having one
    // argument and would end up in EvaluateUnary, and the other two have no count that it handles.
    switch (m_operator) {
        case kZFuncClockTime:
            value->SetFloat(context.framework->GetClock()->GetTime());
            return true;
        case kZFuncMax:
        case kZFuncMin:
            return EvaluateExtreme(context, value);
        case kZFuncMakeOrientation:
            return EvaluateOrientation(context, value);
    }
    switch (ZScriptGetArgumentCount(m_operator)) {
        case 1:
            return EvaluateUnary(context, value);
        case 2:
            return EvaluateBinary(context, value);
        case 3:
            return EvaluateTernary(context, value);
        default:
            return false;
    }
}

bool CZJSNode_PredefFunc::EvaluateUnary(const CZScriptContext& context, CZParamValue* value) {
    // The argument is evaluated into the result object and then transformed in place.
    if (!EvaluateChild(0, context, value)) return false;
    switch (m_operator) {
        case kZFuncLength:
        case kZFuncAbs:
        case kZFuncCeil:
        case kZFuncFloor:
        case kZFuncRound: {
            const int type = GetArgumentType(m_operator, value->GetType());
            if (!type) return false;
            ZScriptConvert(value, type);
            CZParamValue argument;
            // Moves the operand out, so that the value is free to receive a result computed from
            // it.
            std::swap(argument, *value);
            if (m_operator == kZFuncLength)
                value->AssignMagnitude(argument);
            else if (m_operator == kZFuncAbs)
                value->AssignAbs(argument);
            else if (m_operator == kZFuncCeil)
                value->AssignCeil(argument);
            else if (m_operator == kZFuncFloor)
                value->AssignFloor(argument);
            else
                value->AssignRound(argument);
            return true;
        }
        case kZFuncToBool:
            ZScriptConvert(value, kZParamTypeBool);
            return true;
        case kZFuncToLong:
            ZScriptConvert(value, kZParamTypeLong);
            return true;
        case kZFuncToNumber:
            ZScriptToNumber(value, true);
            return true;
        case kZFuncToString:
            value->SetString(ToText(*value).c_str());
            return true;
        case kZFuncToLowerCase:
        case kZFuncToUpperCase: {
            CZString text = ToText(*value);
            if (m_operator == kZFuncToLowerCase)
                text.ToLower();
            else
                text.ToUpper();
            value->SetString(text.c_str());
            return true;
        }
        // The functions of one float. The result is stored even where it is undefined, so callers
        // must go by the return value.
        default: {
            float result = 0;
            const bool isDefined = ComputeFloat(m_operator, ZScriptGetFloat(*value), &result);
            value->SetFloat(result);
            return isDefined;
        }
    }
}

bool CZJSNode_PredefFunc::EvaluateBinary(const CZScriptContext& context, CZParamValue* value) {
    CZParamValue second;
    // The second argument is evaluated even if the first one failed; the failure is acted on
    // afterwards.
    const bool hasFirst = EvaluateChild(0, context, value);
    if (!EvaluateChild(1, context, &second) || !hasFirst) return false;
    switch (m_operator) {
        case kZFuncSetLength:
            value->SetMagnitude(ZScriptGetFloat(second));
            return true;
        case kZFuncDistance: {
            int leftType = 0, rightType = 0;
            if (!ZScriptArithmeticTypes(kZScriptSubtract, value->GetType(), second.GetType(), &leftType,
                                        &rightType))
                return false;
            ZScriptConvert(value, leftType);
            ZScriptConvert(&second, rightType);
            // With a single number on the left and a compound value on the right, the operands
            // change places so that the compound one is subtracted from. This can't change the
            // outcome, because the magnitude ignores the sign: 2 and 5 are 3 apart in either
            // order.
            if (!ZScriptIsCompound(leftType) && ZScriptIsCompound(rightType)) std::swap(*value, second);
            value->Subtract(second);
            value->SetFloat(value->Magnitude());
            return true;
        }
        case kZFuncDot:
        case kZFuncCross: {
            // No conversion is tried here: other types, even other vectors, give no result.
            if (value->GetType() != kZParamTypeVct3 || second.GetType() != kZParamTypeVct3) return false;
            CZVector3 vector = value->GetVector3();
            if (m_operator == kZFuncDot) {
                value->SetFloat(vector.Dot(second.GetVector3()));
            } else {
                // Cross leaves its result in the local vector, which is why that is what gets
                // stored.
                vector.Cross(second.GetVector3());
                value->SetVector3(vector);
            }
            return true;
        }
    }

    // What remains works on two plain floats.
    const float a = ZScriptGetFloat(*value), b = ZScriptGetFloat(second);
    float result = 0;
    // A random fraction from 0 to 1 is stretched over the range: for 2 and 6, a fraction of 0.5
    // gives 2 + 0.5 * 4 = 4. The limits may come in reverse order, since b - a is then negative.
    if (m_operator == kZFuncRandomRange)
        result = a + float(ZRand()) / kZRandMax * (b - a);
    else if (m_operator == kZFuncAtan2)
        result = std::atan2(a, b);
    else if (!ComputePower(a, b, &result))
        return false;
    value->SetFloat(result);
    return true;
}

bool CZJSNode_PredefFunc::EvaluateTernary(const CZScriptContext& context, CZParamValue* value) {
    CZParamValue second, third;
    // As with two arguments, all three are evaluated before a failure counts.
    const bool hasFirst = EvaluateChild(0, context, value);
    const bool hasSecond = EvaluateChild(1, context, &second);
    if (!EvaluateChild(2, context, &third) || !hasFirst || !hasSecond) return false;
    switch (m_operator) {
        case kZFuncIndexOf:
            value->SetLong(ToText(*value).FindFrom(ToText(second).c_str(), ZScriptGetLong(third)));
            return true;
        case kZFuncLastIndexOf:
            value->SetLong(ToText(*value).ReverseFind(ToText(second).c_str(), ZScriptGetLong(third)));
            return true;
        case kZFuncReplace: {
            CZString text = ToText(*value);
            ZScriptConvert(&second, kZParamTypeString);
            ZScriptConvert(&third, kZParamTypeString);
            const CZString find = second.GetString(), replacement = third.GetString();
            // Checked before the replacement, so that an oversized text is never built. The call
            // then has no value.
            if (!CanReplace(text, find.c_str(), replacement.c_str())) return false;
            text.ReplaceAll(find.c_str(), replacement.c_str());
            value->SetString(text.c_str());
            return true;
        }
        // The two functions for parts of a text. The third argument is an end position for
        // kZFuncSubstring but a length for the other, so they aren't interchangeable.
        default: {
            ZScriptConvert(value, kZParamTypeString);
            CZString part;
            if (m_operator == kZFuncSubstring)
                part.AssignSubstring(value->GetString(), ZScriptGetLong(second), ZScriptGetLong(third));
            else
                part.SetMid(value->GetString(), ZScriptGetLong(second), ZScriptGetLong(third));
            value->SetString(part.c_str());
            return true;
        }
    }
}

bool CZJSNode_PredefFunc::EvaluateExtreme(const CZScriptContext& context, CZParamValue* value) {
    // The arguments aren't direct children but those of a list node, so EvaluateChild is of no use
    // for them.
    if (GetChildCount() == 0 || !GetChild(0)->IsKindOf(kZClassJSNode_ArgumentList)) return false;
    const CZJSNode& arguments = *GetChild(0);
    const bool wantsLarger = m_operator == kZFuncMax;
    // An empty list gives the value that loses against any other finite number: the lowest float
    // for the maximum, the highest for the minimum.
    if (arguments.GetChildCount() == 0) {
        value->SetFloat(wantsLarger ? -FLT_MAX : FLT_MAX);
        return true;
    }
    if (!arguments.GetChild(0)->Evaluate(context, value)) return false;
    // Applied to the first argument only; a list of one returns this converted value.
    ZScriptToNumber(value, true);

    // Each further argument is compared in the common type of both. Without a common type it is ignored.
    CZParamValue other;
    for (int i = 1; i < arguments.GetChildCount(); i++) {
        // One argument without a value leaves the whole call without one.
        if (!arguments.GetChild(i)->Evaluate(context, &other)) return false;
        if (const int type = ZScriptCompareType(value->GetType(), other.GetType())) {
            // The best value so far is converted as well, so the type of the result can change
            // along the list even if that value stays the best.
            ZScriptConvert(value, type);
            ZScriptConvert(&other, type);
        }
        if (value->GetType() != other.GetType()) continue;
        const int order = other.Compare(*value);
        // Equal values keep the earlier one. For the maximum of 3, 7 and 5, the 7 is swapped in
        // and the 5 then changes nothing.
        if (wantsLarger ? order > 0 : order < 0) std::swap(*value, other);
    }
    return true;
}

bool CZJSNode_PredefFunc::EvaluateOrientation(const CZScriptContext& context, CZParamValue* value) {
    const int count = GetChildCount();
    // The count can come from a stream, so this also keeps the loop within the array of three.
    if (count != 2 && count != 3) return false;
    CZParamValue arguments[3];
    for (int i = 0; i < count; i++) {
        // Of two arguments, the first is the axis and the second the angle; three are all angles.
        const int type = i == 0 && count == 2 ? kZParamTypeVct3 : kZParamTypeFloat;
        if (!EvaluateChild(i, context, &arguments[i]) || !ZScriptCanConvert(arguments[i].GetType(), type))
            return false;
        ZScriptConvert(&arguments[i], type);
    }

    const CZParamValue &a = arguments[0], &b = arguments[1], &c = arguments[2];
    value->SetOrientation(count == 2 ? CZOrientation::FromAxisAngle(a.GetVector3(), b.GetFloat())
                                     : CZOrientation::FromAngles({a.GetFloat(), b.GetFloat(), c.GetFloat()}));
    return true;
}
