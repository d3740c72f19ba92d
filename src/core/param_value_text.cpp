// Parameter values as texts and in the units that people see.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "core/number_text.h"
#include "core/param_value.h"

namespace {

// About 1/255, so that byte 255 becomes 1 up to rounding.
constexpr float kPerByte = 0.003921569f;

// Accepts 0, 1, and texts that begin with the first letter of "yes" or "no".
bool ParseBool(const char* text, bool* value) {
    int number = 0;
    // Numbers are tried first. "2" is refused although *value has been set to false, so callers
    // must look at the result before they use the value.
    if (ZScanLongs(text, &number, 1) == 1) {
        *value = number == 1;
        return number == 0 || number == 1;
    }
    *value = *text == 'Y' || *text == 'y';
    return *value || *text == 'N' || *text == 'n';
}

bool ParseColor(const char* text, CZColor* color) {
    // Whole numbers are bytes, numbers with a point are fractions: "1 0 0" is nearly black.
    int bytes[3];
    // The fourth channel stays 1 when the text has three fractions.
    float channels[4] = {0, 0, 0, 1};
    if (ZScanLongs(text, bytes, 3) == 3) {
        *color = {float(bytes[0]) * kPerByte, float(bytes[1]) * kPerByte, float(bytes[2]) * kPerByte};
    } else if (ZScanFloats(text, channels, 4) >= 3) {
        *color = {channels[0], channels[1], channels[2], channels[3]};
    } else {
        // Six hexadecimal digits.
        if (*text == '#') ++text;
        char* end = nullptr;
        // "FF8000" gives 0xFF8000, whose bytes from the top are 255, 128 and 0.
        const unsigned long word = strtoul(text, &end, 16);
        // end equals text when strtoul() found no digit at all.
        if (strlen(text) != 6 || end == text) return false;
        *color = {float(word >> 16 & 255) * kPerByte, float(word >> 8 & 255) * kPerByte,
                  float(word & 255) * kPerByte};
    }
    color->Clamp();
    return true;
}

// Tells whether two decimals lose something: 0.5 gives 50 and is exact, 0.125 gives 12.5 and is
// not. A float 0.1 counts as inexact too, since it really holds about 0.1000000015.
bool HasMoreDecimals(float value) {
    double whole;
    return std::modf(double(value) * 100, &whole) != 0;
}

void PrintFloats(const float* values, int count, bool markInexact, CZString* text) {
    text->Clear();
    CZString number;
    for (int i = 0; i < count; ++i) {
        const bool last = i == count - 1;
        // An exact number gets a blank in place of the "+", so that columns keep their width; the
        // last one needs none. With marks, 0.5 and 0.375 print as "0.50  0.38+".
        const char* mark = !markInexact ? "" : HasMoreDecimals(values[i]) ? "+" : last ? "" : " ";
        number.Printf("%.2f%s%s", values[i], mark, last ? "" : " ");
        text->AppendString(number);
    }
}

}  // namespace

// The current type decides how the text is read and does not change. Numbers are parsed into
// locals first, so a text that is refused leaves the value untouched.
bool CZParamValue::FromText(const char* text) {
    // Strings are handled before the null check, so a null text reaches SetString() rather than
    // failing.
    if (m_type == kZParamTypeString) {
        SetString(text);
        return true;
    }
    if (!text) return false;

    // Room for a box, the longest type read here: three numbers for each corner.
    float n[6];
    // Fails when there are too few numbers or when one of them is infinite or NaN.
    const auto scan = [&](int count) {
        return ZScanFloats(text, n, count) == count &&
               std::all_of(n, n + count, [](float value) { return std::isfinite(value); });
    };
    switch (m_type) {
        case kZParamTypeBool: {
            bool value;
            if (!ParseBool(text, &value)) return false;
            SetBool(value);
            return true;
        }
        case kZParamTypeLong: {
            int value;
            if (ZScanLongs(text, &value, 1) != 1) return false;
            SetLong(value);
            return true;
        }
        case kZParamTypeColor: {
            CZColor value;
            if (!ParseColor(text, &value)) return false;
            SetColor(value);
            return true;
        }
        case kZParamTypeFloat:
            if (!scan(1)) return false;
            SetFloat(n[0]);
            return true;
        case kZParamTypeVct2:
            if (!scan(2)) return false;
            SetVector2({n[0], n[1]});
            return true;
        case kZParamTypeVct3:
            if (!scan(3)) return false;
            SetVector3({n[0], n[1], n[2]});
            return true;
        case kZParamTypeVct4:
            if (!scan(4)) return false;
            SetVector4({n[0], n[1], n[2], n[3]});
            return true;
        case kZParamTypeOri:
            if (!scan(3)) return false;
            Edit<CZOrientation>().SetFromAngles({n[0], n[1], n[2]});
            return true;
        case kZParamTypeBox:
            if (!scan(6)) return false;
            SetBox({{n[0], n[1], n[2]}, {n[3], n[4], n[5]}});
            return true;
        default:
            return false;
    }
}

// Replaces whatever the text held. The mark for inexact numbers concerns the types printed as
// floats.
void CZParamValue::ToText(CZString* text, bool markInexact) const {
    int count = 0;
    switch (m_type) {
        case kZParamTypeBool:
            text->AssignCStr(GetBool() ? "Yes" : "No");
            break;
        case kZParamTypeLong:
            text->Printf("%ld", GetLong());
            break;
        case kZParamTypeString:
            text->AssignCStr(Get<CZString>().c_str());
            break;
        case kZParamTypeColor: {
            const CZColorBytes bytes = GetColor().ToBytes();
            // Three whole numbers, which ParseColor() reads back as bytes. The fourth channel is
            // not printed.
            text->Printf("%ld %ld %ld", bytes.r, bytes.g, bytes.b);
            break;
        }
        case kZParamTypeFloat: {
            const float value = GetFloat();
            PrintFloats(&value, 1, markInexact, text);
            break;
        }
        case kZParamTypeOri:
            PrintFloats(&GetOrientation().GetAngles().x, 3, markInexact, text);
            break;
        case kZParamTypeBox:
            // Reads min and max as one run of six floats, so the two must stay adjacent in the
            // box.
            PrintFloats(&GetBox().min.x, 6, markInexact, text);
            break;
        default:
            // The vector types arrive here. A null pointer means that the type has no components
            // to print.
            if (const float* components = GetVector(&count))
                PrintFloats(components, count, markInexact, text);
            else
                text->AssignCStr("<UNKNOWN VALUE TYPE>");
    }
}

namespace {

constexpr double kPi = 3.14159265358979323846;

// Converts one number from or to the user's unit.
float Convert(float value, int unit, bool toUser) {
    switch (unit) {
        case kZUnitDegrees:
            // Computed in double and narrowed once at the end; 180 degrees correspond to pi.
            return toUser ? float(value * 180.0 * (1 / kPi)) : float(value * kPi * (1 / 180.0));
        case kZUnitPercent:
            return toUser ? value * 100.0f : value * 0.01f;
        case kZUnitCubedPercent: {
            // The stored value is the cube of the fraction: 50 percent is stored as 0.5 * 0.5 *
            // 0.5 = 0.125, and the cube root of that leads back to 50.
            const double root = toUser ? std::pow(double(value), double(1.0f / 3.0f)) : value * 0.01;
            return toUser ? float(root * 100) : float(root * root * root);
        }
        case kZUnitBytesAfterFirst:
            // Users see whole bytes, so the way there and back can change a value: 0.5 shows as
            // 128, which returns as about 0.502.
            return toUser ? std::nearbyint(value * 255.0f) : value * kPerByte;
        default:
            return value;
    }
}

void ConvertValue(CZParamValue* value, int kind, bool toUser) {
    // Kinds that exempt the first component convert the others like plain kinds.
    int unit = kind, first = 0;
    // Relies on the order of the unit constants: the kinds that exempt the first component must be
    // consecutive, end with the bytes, and follow the same order as the plain kinds from
    // kZUnitDegrees on. Bytes have no plain kind and keep their own.
    if (kind >= kZUnitDegreesAfterFirst && kind <= kZUnitBytesAfterFirst) {
        first = 1;
        if (kind != kZUnitBytesAfterFirst) unit = kind - kZUnitDegreesAfterFirst + kZUnitDegrees;
    }

    switch (value->GetType()) {
        case kZParamTypeFloat:
            // A float is nothing but a first component, so the kinds that exempt it leave it
            // alone.
            if (!first) value->SetFloat(Convert(value->GetFloat(), unit, toUser));
            break;
        case kZParamTypeVct2:
        case kZParamTypeVct3: {
            // Among the vectors, bytes apply to those with four components.
            if (kind == kZUnitBytesAfterFirst) break;
            const bool two = value->GetType() == kZParamTypeVct2;
            // A flat vector borrows a z of 0, which is converted along with the rest and then
            // dropped.
            CZVector3 v =
                two ? CZVector3(value->GetVector2().x, value->GetVector2().y, 0) : value->GetVector3();
            for (int i = first; i < 3; ++i) v[i] = Convert(v[i], unit, toUser);
            if (two)
                value->SetVector2({v.x, v.y});
            else
                value->SetVector3(v);
            break;
        }
        case kZParamTypeVct4: {
            CZVector4 v = value->GetVector4();
            for (int i = first; i < 4; ++i) v[i] = Convert(v[i], unit, toUser);
            value->SetVector4(v);
            break;
        }
        case kZParamTypeOri: {
            // Users enter angles; other forms of a rotation have no such unit.
            const CZOrientation& orientation = value->GetOrientation();
            // On the way to the user any orientation is turned into angles. On the way back, one
            // that does not hold angles is left as it is.
            if (kind != kZUnitDegrees || (!toUser && !orientation.HasAngles())) break;
            CZVector3 angles = orientation.GetAngles();
            for (int i = 0; i < 3; ++i) angles[i] = Convert(angles[i], unit, toUser);
            value->SetEulerAngles(angles.x, angles.y, angles.z);
            break;
        }
    }
}

}  // namespace

// Changes the value in place, for example from 90 degrees to about 1.5708.
void ZParamValueFromUserUnits(CZParamValue* value, int kind) {
    ConvertValue(value, kind, false);
}

// The value does not record its unit, so calling this twice converts twice.
void ZParamValueToUserUnits(CZParamValue* value, int kind) {
    ConvertValue(value, kind, true);
}
