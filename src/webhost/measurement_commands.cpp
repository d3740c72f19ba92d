// Dimensioned prints: the page sets their style, the measured objects and the viewpoint.
#include <algorithm>
#include <cstdio>

#include "core/engine_string.h"
#include "core/number_text.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "scene/box_helpers.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "webhost/measurement_info.h"
#include "webhost/option_text.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"

namespace {

// ---- Values: invalid numbers count as 0

float ReadReal(const char* text) {
    float value = 0;
    ZScanFloats(text, &value, 1);
    return value;
}

int ReadInteger(const char* text) {
    int value = 0;
    ZScanLongs(text, &value, 1);
    return value;
}

// Every word yields one entry, and one that isn't a number yields 0, so the later values keep
// their places: "1 x 3" gives 1, 0, 3. Callers judge completeness by the count alone.
std::vector<float> ReadReals(const char* text) {
    std::vector<float> values;
    for (const std::string& word : ZSplitWords(text)) values.push_back(ReadReal(word.c_str()));
    return values;
}

// With fewer than three numbers the colour stays as it is, which for a style is its default.
// Further numbers are ignored, and a colour that is set is opaque. "300 51 0" is limited to 255,
// 51, 0 and gives 1, 0.2, 0.
void ReadColor(const char* text, CZColor* color) {
    const std::vector<float> values = ReadReals(text);
    if (values.size() < 3) return;
    const auto channel = [&](size_t i) { return std::clamp(values[i], 0.f, 255.f) / 255; };
    *color = {channel(0), channel(1), channel(2), 1};
}

void ReadVector(const char* text, CZVector3* vector) {
    const std::vector<float> values = ReadReals(text);
    if (values.size() >= 3) *vector = {values[0], values[1], values[2]};
}

// ---- Settings

// Defaults for values that a call doesn't give.
struct Style {
    int width = 1440;
    int height = 1080;
    float resolution = 144;
    int antialias = 0;
    std::string fontName;
    CZColor fontColor{0, 0, 0, 1};
    int fontHeight = 8;
    std::string fractionStyle;
    float formatScale = 800;
    std::string unitSuffix;
    float stringSpace = 24;
    float stringHeight = 20;
    CZColor lineColor{0, 0, 0, 1};
    CZColor tickColor{0, 0, 0, 1};
    CZColor backColor{0.95f, 0.95f, 0.95f, 1};
};

// Each key includes its "=", so the text after the key is the bare value. Numbers out of range are
// limited, not rejected: "antialias=7" becomes 3, and "width=-5" becomes 0. A new option needs a
// field with a default in Style and an entry here.
constexpr struct {
    const char* key;
    void (*read)(const char* value, Style* style);
} kStyleOptions[] = {
    {"width=", [](const char* value, Style* style) { style->width = std::max(ReadInteger(value), 0); }},
    {"height=", [](const char* value, Style* style) { style->height = std::max(ReadInteger(value), 0); }},
    {"resolution=",
     [](const char* value, Style* style) { style->resolution = std::max(ReadReal(value), 1.f); }},
    {"antialias=",
     [](const char* value, Style* style) { style->antialias = std::clamp(ReadInteger(value), 0, 3); }},
    {"fontname=", [](const char* value, Style* style) { style->fontName = value; }},
    {"fontcolor=", [](const char* value, Style* style) { ReadColor(value, &style->fontColor); }},
    {"fontheight=",
     [](const char* value, Style* style) { style->fontHeight = std::max(ReadInteger(value), 4); }},
    {"fractionstyle=", [](const char* value, Style* style) { style->fractionStyle = value; }},
    {"formatscale=",
     [](const char* value, Style* style) { style->formatScale = std::max(ReadReal(value), 1.f); }},
    {"unitsuffix=", [](const char* value, Style* style) { style->unitSuffix = value; }},
    {"stringspace=",
     [](const char* value, Style* style) { style->stringSpace = std::max(ReadReal(value), 4.f); }},
    {"stringheight=",
     [](const char* value, Style* style) { style->stringHeight = std::max(ReadReal(value), 3.f); }},
    {"linecolor=", [](const char* value, Style* style) { ReadColor(value, &style->lineColor); }},
    {"tickcolor=", [](const char* value, Style* style) { ReadColor(value, &style->tickColor); }},
    {"backcolor=", [](const char* value, Style* style) { ReadColor(value, &style->backColor); }},
};

// Tells the viewers that a text is missing or empty. The pointer belongs to the string, so it is
// valid only while that string exists unchanged.
const char* TextOrNull(const std::string& text) {
    return text.empty() ? nullptr : text.c_str();
}

// Starts from the defaults on every call, so an option that is left out returns to its default and
// doesn't keep the value of an earlier call. Unknown options are skipped without an error.
void SetStyle(const std::string& value, CZViewerSet* viewers) {
    Style style;
    for (const std::string& option : ZSplitOptions(value))
        for (const auto& known : kStyleOptions)
            if (const char* text = ZFindOptionValue(option, known.key)) known.read(text, &style);
    viewers->SetMeasurementTextSettings(TextOrNull(style.fontName), style.fontHeight, style.fontColor,
                                        TextOrNull(style.fractionStyle), style.formatScale,
                                        TextOrNull(style.unitSuffix));
    viewers->SetMeasurementPrintSize(style.width, style.height, style.resolution, style.antialias);
    viewers->SetMeasurementLayout(style.stringSpace, style.stringHeight, style.lineColor, style.tickColor,
                                  style.backColor);
}

// Without "dir=" and "upv=" the view looks along negative z with y up. The axes are derived after
// all options are read, so the order of the options doesn't matter.
void SetViewpoint(const std::string& value, CZViewerSet* viewers) {
    CZVector3 position, direction{0, 0, -1}, up{0, 1, 0};
    std::vector<CZVector3> points;
    float clip = 0;
    bool isDoubleSided = false;
    for (const std::string& option : ZSplitOptions(value)) {
        if (const char* eye = ZFindOptionValue(option, "pos=")) {
            ReadVector(eye, &position);
        } else if (const char* ahead = ZFindOptionValue(option, "dir=")) {
            ReadVector(ahead, &direction);
            direction.Normalize();
        } else if (const char* upwards = ZFindOptionValue(option, "upv=")) {
            ReadVector(upwards, &up);
            up.Normalize();
        } else if (const char* box = ZFindOptionValue(option, "bbox=")) {
            // A single point can't be framed.
            const std::vector<float> values = ReadReals(box);
            // A later box replaces an earlier one, even if it is incomplete. Points are taken in
            // threes and a remainder is dropped: eight numbers give two points.
            points.clear();
            if (values.size() >= 6)
                for (size_t i = 0; i + 3 <= values.size(); i += 3)
                    points.emplace_back(values[i], values[i + 1], values[i + 2]);
        } else if (const char* distance = ZFindOptionValue(option, "clip=")) {
            clip = ReadReal(distance);
        } else if (const char* flag = ZFindOptionValue(option, "dblsided=")) {
            isDoubleSided = ReadInteger(flag) != 0;
        }
    }

    // The axes of a view are perpendicular. If the page's up is along the direction, z is up, or y in plans.
    CZVector3 axes[3];
    // The direction goes in first, so the up vector adapts to it and not the reverse. The first
    // candidate that can be added becomes axes[1]. With direction 0 0 -1 and up 0 0 1, both z
    // candidates lie along the direction, so y is taken.
    int count = 0;
    ZAddToOrthonormalBasis(direction, axes, &count);
    for (const CZVector3& candidate : {up, CZVector3(0, 0, 1), CZVector3(0, 1, 0)})
        if (ZAddToOrthonormalBasis(candidate, axes, &count)) break;

    viewers->SetPrintViewpoint(position, direction, axes[1], int(points.size()),
                               points.empty() ? nullptr : points.data(), clip, isDoubleSided);
}

}  // namespace

// These names must match exactly, including case, unlike the option keys within the value. Only an
// unknown name gives kZFailed; kZDone doesn't prove that the whole value was understood.
int ZSetMeasurements(CZWebIntegrationMgr* web, const std::string& name, const std::string& value) {
    CZViewerSet* viewers = web->GetFramework()->GetViewerSet();
    if (name == "SetProperties")
        SetStyle(value, viewers);
    else if (name == "SetMacroObjectList")
        viewers->SetMeasuredMacroObjects(value.c_str());
    else if (name == "SetMeasurements")
        viewers->SetMeasurements(value.c_str());
    else if (name == "SetPrintViewpoint")
        SetViewpoint(value, viewers);
    else
        return kZFailed;
    return kZDone;
}

// ---- The dimensions of one object

// Reads one option: the parts that the box leaves out, or the object in whose frame it is measured.
static bool ReadInfoOption(const std::string& option, const CZWorld* world, int* mode, CZObject** reference) {
    // The last option still carries the closing parenthesis, so the names are compared as
    // beginnings: "Children)" must match too.
    if (const char* excluded = ZFindOptionValue(option, "Exclude=")) {
        const bool isChildren = ZFindOptionValue(excluded, "Children");
        *mode = isChildren ? kZBoxWithoutMacroObjects : kZBoxObstacles;
        return isChildren || ZFindOptionValue(excluded, "NonObstacles");
    }
    // Only the number at the start counts, so "3)" reads as 3. If no macro object has it, the
    // reference becomes null and the option is invalid.
    const char* moid = ZFindOptionValue(option, "RefMOID=");
    int number = 0;
    if (moid && ZScanLongs(moid, &number, 1) == 1) *reference = ZReadMacroObject(moid, world);
    return moid && *reference;
}

int ZGetMeasurementInfo(CZObject* object, const char* options, const CZWorld* world, std::string* answer) {
    int mode = kZBoxAll;
    CZObject* reference = nullptr;
    // Options that don't open with a parenthesis are ignored, and the whole object is measured
    // along its own axes. The text itself must not be null.
    if (*options == '(') {
        for (const std::string& option : ZSplitOptions(options + 1))
            if (!ReadInfoOption(option, world, &mode, &reference)) return kZFailed;
    }

    // Compute the box in the frame along whose axes it is measured.
    const CZFullKS* place = object->GetKS();
    // Both frames are checked before anything is written, so a failure leaves the answer
    // untouched.
    if (!place || (reference && !reference->GetKS())) return kZFailed;
    CZBox3D box;
    object->GetLocalBBox(mode, &box);
    // The box and its frame must change together, because the sizes and corners below are computed
    // from both. The new box encloses the old one: at equal scales, 10 by 10 turned by 45 degrees
    // about z measures 14 by 14.
    if (reference) {
        CZBox3D inReference;
        ZExtendBoxByTransformedBox(&box, *place, &inReference, reference->GetKS());
        box = inReference;
        place = reference->GetKS();
    }

    // The box is in the units of its frame, and the scale converts them: a width of 20 at scale
    // 0.5 gives "Width=10".
    CZVector3 size = box.GetSize();
    size = {size.x * place->GetScale().x, size.y * place->GetScale().y, size.z * place->GetScale().z};
    char text[64];
    snprintf(text, sizeof text, "Width=%.0f", size.x);
    *answer = text;
    snprintf(text, sizeof text, "&Depth=%.0f", size.y);
    *answer += text;
    snprintf(text, sizeof text, "&Height=%.0f", size.z);
    *answer += text;

    // From LeftBackBottom, one edge leads to each of the other three corners, so they describe a
    // rotated box completely. In the corner numbers, 1 stands for right, 2 for back and 4 for top:
    // RightBackBottom is 1 + 2 = 3.
    constexpr struct {
        const char* name;
        int corner;
    } kCorners[] = {
        {"LeftBackBottom", 2}, {"RightBackBottom", 3}, {"LeftBackTop", 6}, {"LeftFrontBottom", 0}};
    for (const auto& known : kCorners) {
        CZVector3 point;
        place->TransformPoint(box.GetCorner(known.corner), &point);
        *answer += std::string("&Pos") + known.name + "=";
        for (int axis = 0; axis < 3; ++axis) {
            snprintf(text, sizeof text, axis > 0 ? " %.0f" : "%.0f", (&point.x)[axis]);
            *answer += text;
        }
    }
    return kZDone;
}
