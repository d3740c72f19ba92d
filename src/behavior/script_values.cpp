/*
 * Converts expression values among ten supported types, formats them as text and chooses the types
 * in which operands meet. Choosing and converting are separate steps: the functions for
 * arithmetic, comparison and sign take and return only type numbers, and ZScriptConvert then
 * changes a value in place. Single numbers come from ZScriptGetFloat and groups of three from
 * GetTriple, each passing to the other the types it doesn't unpack itself. ZScriptConvert doesn't
 * consult ZScriptCanConvert, so a caller that must refuse a conversion has to ask first. No state
 * is kept between calls.
 */
#include "behavior/script_values.h"

#include <cfloat>
#include <climits>
#include <cmath>

#include "animation/keyed_anim_map.h"
#include "core/number_text.h"

namespace {

// Abbreviations for the tables below.
constexpr uint8_t none = kZParamTypeNone;
constexpr uint8_t B = kZParamTypeBool;
constexpr uint8_t F = kZParamTypeFloat;
constexpr uint8_t L = kZParamTypeLong;
constexpr uint8_t V2 = kZParamTypeVct2;
constexpr uint8_t V3 = kZParamTypeVct3;
constexpr uint8_t V4 = kZParamTypeVct4;
constexpr uint8_t Q = kZParamTypeQuat;
constexpr uint8_t O = kZParamTypeOri;
constexpr uint8_t C = kZParamTypeColor;
constexpr uint8_t S = kZParamTypeString;

// The index of a type in the tables; -1 for types that expressions don't support.
constexpr int GetPlace(int type) {
    // The order must match the rows and columns of both tables. Compound types come first, so that
    // comparing a place with kCompoundCount tells them from single values.
    switch (type) {
        case V2:
            return 0;
        case V3:
            return 1;
        case V4:
            return 2;
        case Q:
            return 3;
        case O:
            return 4;
        case C:
            return 5;
        case B:
            return 6;
        case F:
            return 7;
        case L:
            return 8;
        case S:
            return 9;
        default:
            return -1;
    }
}
constexpr int kCompoundCount = 6;

// For two compound operands.
constexpr uint8_t kArithmeticTypes[kCompoundCount][kCompoundCount] = {
    // V2 V3  V4   Q     O     C
    {V2, V3, V4, none, V3, V3},      // V2
    {V3, V3, V4, none, V3, V3},      // V3
    {V4, V4, V4, none, V4, V4},      // V4
    {none, none, none, Q, Q, none},  // Q
    {V3, V3, V4, Q, O, V3},          // O
    {V3, V3, V4, none, V3, C},       // C
};

// Rows are the left operand, columns the right. Unlike arithmetic, which widens, comparison
// narrows vectors to the components both sides have: a V2 and a V4 meet as V2 here but as V4 in
// kArithmeticTypes. A compound and a single value meet as one float.
constexpr uint8_t kCompareTypes[][10] = {
    // V2 V3  V4   Q     O   C   B  F  L  S
    {V2, V2, V2, none, V2, V2, F, F, F, F},      // V2
    {V2, V3, V3, none, V3, V3, F, F, F, F},      // V3
    {V2, V3, V4, none, V3, V3, F, F, F, F},      // V4
    {none, none, none, Q, Q, none, F, F, F, F},  // Q
    {V2, V3, V4, Q, O, V3, F, F, F, F},          // O
    {V2, V3, V3, none, V3, C, F, F, F, F},       // C
    {F, F, F, F, F, F, B, F, L, F},              // B
    {F, F, F, F, F, F, F, F, F, F},              // F
    {F, F, F, F, F, F, L, F, L, F},              // L
    {F, F, F, F, F, F, F, F, F, S},              // S
};

float ScanFloat(const CZParamValue& value) {
    // Stays 0 if the scan stores no number.
    float number = 0;
    ZScanFloats(value.GetString(), &number, 1);
    return number;
}

int RoundColorChannel(float channel) {
    // Rounding comes first because truncation alone would lose the fraction: 0.5 * 255 is 127.5,
    // which becomes 128 rather than 127 in the default rounding mode.
    return ZTruncateToLong(std::nearbyint(channel * 255));
}

// The value as three numbers. A quaternion gives its Euler angles.
CZVector3 GetTriple(const CZParamValue& value) {
    switch (value.GetType()) {
        case V2:
            return {value.GetVector2().x, value.GetVector2().y, 0};
        case V3:
            return value.GetVector3();
        case V4:
            return {value.GetVector4().x, value.GetVector4().y, value.GetVector4().z};
        case Q:
            return CZOrientation::FromQuat(value.GetQuat()).GetAngles();
        case O:
            return value.GetOrientation().GetAngles();
        case C:
            return {value.GetColor().r, value.GetColor().g, value.GetColor().b};
        default:
            // Single values fill only the first component, so 5 becomes {5, 0, 0}. This doesn't
            // recurse endlessly, because ZScriptGetFloat calls back only for types that have a
            // case above.
            return {ZScriptGetFloat(value), 0, 0};
    }
}

void ToVector2(CZParamValue* value) {
    // ZScriptCanConvert refuses quaternions here; if one is converted regardless, it gives zeros
    // instead of its Euler angles.
    const CZVector3 v = value->GetType() == Q ? CZVector3(0, 0, 0) : GetTriple(*value);
    value->SetVector2({v.x, v.y});
}

void ToVector4(CZParamValue* value) {
    const CZVector3 v = value->GetType() == Q ? CZVector3(0, 0, 0) : GetTriple(*value);
    value->SetVector4({v.x, v.y, v.z, 0});
}

void ToQuat(CZParamValue* value) {
    if (value->GetType() == O) {
        // The value keeps its type: arithmetic with quaternions accepts it.
        value->GetOrientation().UpdateQuat();
        return;
    }
    CZOrientation orientation;
    // Only a V3 is read as angles. Other types that get this far leave the orientation as
    // constructed, and its quaternion is the result.
    if (value->GetType() == V3) orientation.SetFromAngles(value->GetVector3());
    value->SetQuat(orientation.GetQuat());
}

void ToOrientation(CZParamValue* value) {
    // A quaternion is handed over directly instead of going through the Euler angles that
    // GetTriple would compute.
    value->SetOrientation(value->GetType() == Q ? CZOrientation::FromQuat(value->GetQuat())
                                                : CZOrientation::FromAngles(GetTriple(*value)));
}

void ToColor(CZParamValue* value) {
    CZColor color(0, 0, 0, 1);
    // Only a V4 supplies its own alpha, from w. All other sources become opaque, and a quaternion,
    // which ZScriptCanConvert refuses, becomes opaque black.
    if (value->GetType() == V4) {
        const CZVector4& v = value->GetVector4();
        color = {v.x, v.y, v.z, v.w};
    } else if (value->GetType() != Q) {
        const CZVector3 v = GetTriple(*value);
        color = {v.x, v.y, v.z, 1};
    }
    color.Clamp();
    value->SetColor(color);
}

// Reads count floats in a row from the address of the first, so the members of the types passed in
// must be adjacent and in the order to print. Two spaces separate them: 1 and 0.5 give "[1  0.5]"
// in the short form.
void FormatNumbers(const float* numbers, int count, CZString* text, bool longForm) {
    CZString number;
    text->AssignCStr("[");
    for (int i = 0; i < count; i++) {
        if (i > 0) text->Append("  ");
        ZScriptFormatFloat(numbers[i], &number, longForm);
        text->AppendString(number);
    }
    text->Append("]");
}

}  // namespace

// ---- Conversions

bool ZScriptCanConvert(int fromType, int toType) {
    // An unsupported source is refused even when both types are the same, although ZScriptConvert
    // would then simply return.
    if (GetPlace(fromType) < 0) return false;
    switch (toType) {
        case B:
        case F:
        case L:
        case V3:
        case O:
        case S:
            return true;
        case V2:
        case V4:
        case C:
            return fromType != Q;
        case Q:
            return fromType == V3 || fromType == Q || fromType == O;
        default:
            return false;
    }
}

// A target type without a case leaves the value unchanged. After converting an orientation to a
// quaternion the type is still that of an orientation, so callers can't rely on GetType() matching
// the request.
void ZScriptConvert(CZParamValue* value, int type) {
    if (value->GetType() == type) return;
    switch (type) {
        case B:
            return value->SetBool(ZScriptIsTrue(*value));
        case F:
            return value->SetFloat(ZScriptGetFloat(*value));
        case L:
            return value->SetLong(ZScriptGetLong(*value));
        case V2:
            return ToVector2(value);
        case V3:
            return value->SetVector3(GetTriple(*value));
        case V4:
            return ToVector4(value);
        case Q:
            return ToQuat(value);
        case O:
            return ToOrientation(value);
        case C:
            return ToColor(value);
        case S: {
            CZString text;
            ZScriptFormatValue(*value, &text, false);
            return value->SetString(text.c_str());
        }
    }
}

bool ZScriptIsTrue(const CZParamValue& value) {
    switch (value.GetType()) {
        case B:
            return value.GetBool();
        case F:
            return value.GetFloat() != 0;
        case L:
            return value.GetLong() != 0;
        case V2:
            return !value.GetVector2().Equals({0, 0});
        case V3:
            return !value.GetVector3().Equals({0, 0, 0});
        case V4:
            return !value.GetVector4().Equals({0, 0, 0, 0});
        case Q:
            return !ZQuatIsIdentity(value.GetQuat());
        case O:
            return !value.GetOrientation().IsIdentity();
        case C:
            // Opaque black is the false color; black with another alpha counts as true.
            return !value.GetColor().Equals({0, 0, 0, 1});
        case S:
            // Any text that isn't empty is true, even "0" or "false", though ZScriptGetFloat reads
            // the former as 0.
            return ZStrLen(value.GetString()) > 0;
        default:
            return false;
    }
}

float ZScriptGetFloat(const CZParamValue& value) {
    switch (value.GetType()) {
        case B:
            return value.GetBool() ? 1 : 0;
        case F:
            return value.GetFloat();
        case L:
            return float(value.GetLong());
        case V4:
            return value.GetVector4().y;
        case Q:
            return value.GetQuat().w;
        case V2:
        case V3:
        case O:
        case C:
            return GetTriple(value).x;
        case S:
            return ScanFloat(value);
        default:
            return 0;
    }
}

int ZScriptGetLong(const CZParamValue& value) {
    int number = 0;
    switch (value.GetType()) {
        case L:
            return value.GetLong();
        case C:
            // Whole numbers use the scale 0 to 255, while ZScriptGetFloat returns the channel as
            // stored: a red of 1 gives 255 here and 1 there.
            return RoundColorChannel(value.GetColor().r);
        case S:
            // Scanning a whole number directly keeps digits that a float would lose, such as the
            // last one of 16777217.
            ZScanLongs(value.GetString(), &number, 1);
            return number;
        default:
            return ZTruncateToLong(ZScriptGetFloat(value));
    }
}

// Floats and compound values pass unchanged. Text becomes a float even with preferLong, since it
// may hold a fraction; preferLong matters only for bools and longs.
void ZScriptToNumber(CZParamValue* value, bool preferLong) {
    const int type = value->GetType();
    if (type == B)
        ZScriptConvert(value, preferLong ? L : F);
    else if (type == S || (type == L && !preferLong))
        ZScriptConvert(value, F);
}

// ---- Texts

void ZScriptFormatFloat(float value, CZString* text, bool longForm) {
    // FLT_MAX itself already counts as infinite in the long form. The short form keeps four
    // significant digits, so 1234.56 gives "1235"; the long form falls back to it when
    // ZFormatFixed fails.
    if (longForm && value >= FLT_MAX)
        text->AssignCStr("Infinity");
    else if (longForm && value <= -FLT_MAX)
        text->AssignCStr("-Infinity");
    else if (!longForm || !ZFormatFixed(value, 6, text))
        text->Printf("%.4g", value);
}

void ZScriptFormatLong(int value, CZString* text, bool longForm) {
    if (!longForm)
        text->Printf("%ld", value);
    else if (value == INT_MAX)
        text->AssignCStr("Infinity");
    else if (value == INT_MIN)
        text->AssignCStr("-Infinity");
    else
        ZFormatGroupedInt64(value, text);
}

void ZScriptFormatValue(const CZParamValue& value, CZString* text, bool longForm) {
    switch (value.GetType()) {
        case B:
            text->AssignCStr(value.GetBool() ? "true" : "false");
            break;
        case F:
            ZScriptFormatFloat(value.GetFloat(), text, longForm);
            break;
        case L:
            ZScriptFormatLong(value.GetLong(), text, longForm);
            break;
        case V2:
            FormatNumbers(&value.GetVector2().x, 2, text, longForm);
            break;
        case V3:
            FormatNumbers(&value.GetVector3().x, 3, text, longForm);
            break;
        case V4:
            FormatNumbers(&value.GetVector4().x, 4, text, longForm);
            break;
        case Q:
            // Starts at w, so the text lists w before the other three components.
            FormatNumbers(&value.GetQuat().w, 4, text, longForm);
            break;
        case O:
            FormatNumbers(&value.GetOrientation().GetAngles().x, 3, text, longForm);
            break;
        case C: {
            // Colors appear as whole channels without alpha: opaque white gives "[255  255  255]".
            const CZColor& color = value.GetColor();
            CZString channels[3];
            for (int i = 0; i < 3; i++)
                ZScriptFormatLong(RoundColorChannel(color[i]), &channels[i], longForm);
            text->Printf("[%s  %s  %s]", channels[0].c_str(), channels[1].c_str(), channels[2].c_str());
            break;
        }
        case S:
            text->AssignCStr(value.GetString());
            break;
        default:
            value.ToText(text);
            break;
    }
}

// ---- Types

bool ZScriptIsCompound(int type) {
    const int place = GetPlace(type);
    return place >= 0 && place < kCompoundCount;
}

// Returns the type of the result and stores the type each operand must be converted to first. When
// the result is none, the targets may be unset or meaningless and must not be used.
int ZScriptArithmeticTypes(EZScriptOperation operation, int left, int right, int* leftTarget,
                           int* rightTarget) {
    const auto both = [=](int type) { return *leftTarget = *rightTarget = type; };
    // Comes before the check for supported types, so adding text to an unsupported type also
    // yields text. With other operators, text counts as a single number and leads to floats.
    if (operation == kZScriptAdd && (left == S || right == S)) return both(S);
    const int leftPlace = GetPlace(left), rightPlace = GetPlace(right);
    if (leftPlace < 0 || rightPlace < 0) return none;

    const bool isLeftCompound = leftPlace < kCompoundCount, isRightCompound = rightPlace < kCompoundCount;
    if (!isLeftCompound && !isRightCompound) {
        const auto isWhole = [](int type) { return type == B || type == L; };
        // Two bools meet as longs, so true + true can be 2.
        return both(isWhole(left) && isWhole(right) ? L : F);
    }
    if (operation == kZScriptModulo) return none;
    *leftTarget = left;
    *rightTarget = right;
    if (!isRightCompound) {
        *rightTarget = F;
        // A single value applies to a compound one as a float, and the compound side keeps its
        // type.
        return left;
    }
    if (!isLeftCompound) {
        *leftTarget = F;
        return operation == kZScriptDivide ? int(none) : right;
    }

    // Multiplying a rotation by a vector rotates the vector.
    if (operation == kZScriptMultiply) {
        // Both operands keep their own types, as set above. A V4 doesn't qualify and goes to the
        // table, where an orientation times a V4 is computed as V4.
        if (left == O && (right == V2 || right == V3)) return right;
        if (right == O && (left == V2 || left == V3)) return left;
    }
    // For an orientation and a quaternion this gives Q; converting the orientation then only
    // updates the quaternion inside it.
    return both(kArithmeticTypes[leftPlace][rightPlace]);
}

int ZScriptCompareType(int left, int right) {
    const int leftPlace = GetPlace(left), rightPlace = GetPlace(right);
    return leftPlace < 0 || rightPlace < 0 ? none : kCompareTypes[leftPlace][rightPlace];
}

int ZScriptSignType(int type) {
    // A bool can't hold -1, so it takes a sign as a long. Text becomes a float, and other
    // supported types stay as they are.
    if (type == B) return L;
    if (type == S) return F;
    return GetPlace(type) < 0 ? none : type;
}
