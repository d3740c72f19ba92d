/*
 * Writes a material as JSON and applies such JSON to a material, with the same short keys and
 * units both ways: shares as percentages, angles in degrees, colors as whole numbers.
 * ZApplyMaterialJson reads the members through a JsonReader, and those of the texture through a
 * second one for the same material. Floats, vectors and colors are compared with the present ones
 * as the page sees them, and set only if they differ, so sending back what was read costs no
 * precision. Malformed members are skipped and show up in the status, while the others still take
 * effect.
 */
#include "webhost/material_json.h"

#include <algorithm>
#include <charconv>

#include "core/engine_string.h"
#include "core/number_text.h"
#include "core/param_value.h"
#include "core/scalar.h"
#include "core/status.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/universe.h"
#include "webhost/json_object.h"
#include "webhost/web_integration_mgr.h"

namespace {

constexpr float kToDegrees = 180 / kZPi;
constexpr float kMostDegrees = 360;

// One struct type serves both tables, so GetKindName can take either. The first entry also names
// kinds that aren't listed. Reading compares only the beginnings of names, so a new name must not
// begin like another in its table.
constexpr struct {
    const char* name;
    int kind;
} kKinds[] = {{"other", kZMaterialOther}, {"metal", kZMaterialMetal}, {"dielectric", kZMaterialDielectric}},
  kEmitters[] = {{"inert", kZEmitterInert}, {"emitter", kZEmitterLight}, {"portal", kZEmitterPortal}};

// ---- Values as texts

const char* GetKindName(const auto& kinds, int kind) {
    for (const auto& entry : kinds)
        if (entry.kind == kind) return entry.name;
    return kinds[0].name;
}

std::string ToText(float value) {
    CZString text;
    text.Printf("%.2f", double(value));
    return text.c_str();
}

// A value rounded as the page reads it.
float ToShown(float value) {
    // Goes through the text on purpose: 33.3333 is written as "33.33" and comes back as 33.33,
    // which is the number to compare with the page's.
    float shown = value;
    ZScanFloats(ToText(value).c_str(), &shown, 1);
    return shown;
}

std::string ToText(const CZVector2& value) {
    return "[" + ToText(value.x) + ", " + ToText(value.y) + "]";
}

// Truncates, but a channel set from a whole number gives the same number again.
int ToByte(float channel) {
    // A channel made from 128 / 255 may come out slightly below 128 when multiplied again, and the
    // 0.001 lifts it over. Other values are still cut off: 0.5 gives 127.501 and so 127.
    return int(channel * 255 + 0.001f);
}

std::string ToText(const CZColor& color) {
    return "[" + std::to_string(ToByte(color.r)) + ", " + std::to_string(ToByte(color.g)) + ", " +
           std::to_string(ToByte(color.b)) + "]";
}

std::string Quote(const char* text) {
    return std::string("\"") + text + "\"";
}

// The address of a picture or, if it wasn't loaded from one, its file name.
const char* GetSourceText(const CZImageMap& map) {
    const auto* image = ZCastTo<CZImage>(&map);
    return image && image->IsBySource() ? image->GetSource() : map.GetFileName();
}

class JsonWriter {
public:
    // An empty text marks the first member, which also brings the opening brace, so End needs at
    // least one Add before it.
    void Add(const char* key, const std::string& value) {
        m_text += m_text.empty() ? "{ \"" : ", \"";
        m_text.append(key).append("\":").append(value);
    }
    // The conversion to std::string selects the overload above. A bare literal would rather turn
    // into a bool, and this function would call itself without end.
    void Add(const char* key, bool value) { Add(key, std::string(value ? "true" : "false")); }
    void Add(const char* key, float value) { Add(key, ToText(value)); }
    std::string End() { return m_text + " }"; }

private:
    std::string m_text;
};

// ---- Reading

// Writes a value as the page reads it, but with more digits if needed.
std::string Spell(float value) {
    // 12.5 is written as "12.50", but 0.123 would shrink to "0.12" and therefore takes the longer
    // way below.
    if (value == ToShown(value)) return ToText(value);
    char digits[32];
    // to_chars writes no terminator, so the string ends at the pointer that it returns. The
    // shortest form of a float fits well into 32 characters.
    return {digits, std::to_chars(digits, digits + sizeof digits, value).ptr};
}

// Reads the members of an object. Skips malformed ones, and remembers that there were any.
class JsonReader {
public:
    JsonReader(const char* json, CZMaterial* material, CZFramework* framework)
        : m_material(material), m_replaced(CZWebIntegrationMgr::Get(framework)->GetReplacedValues()) {
        // Any other JSON, such as an array, counts as having no members. The callers ask
        // HasMembers before they read.
        m_valid = m_object.Parse(json) == kZJsonObject;
    }
    bool HasMembers() const { return m_valid && m_object.GetCount() > 0; }
    const CZJsonObject& GetObject() const { return m_object; }
    int GetStatus() const { return m_malformed ? kZBadArguments : kZDone; }
    void MarkMalformed() { m_malformed = true; }

    // ReadFloat, ReadColor and ReadVector call the function with the member's value, unless it reads the same
    // as the present one: the material then keeps its more precise value.
    template <class F>
    void ReadFloat(const char* key, float present, const F& set) {
        float value = present;
        // A roughness of 0.333333 is shown as 33.33. If the page sends 33.33 back, that equals the
        // shown value, and the material keeps 0.333333.
        if (!Takes(m_object.GetFloat(key, &value)) || value == ToShown(present)) return;
        CZParamValue now, wanted(kZParamTypeFloat);
        now.SetFloat(present);
        // Read takes text, as it does for the properties of an object, so the number is spelled
        // out again with the digits it needs.
        m_replaced.Read(GetPlace(key), now, Spell(value).c_str(), &wanted);
        set(wanted.GetFloat());
    }
    template <class F>
    void ReadColor(const char* key, const CZColor& present, const F& set) {
        CZColor value = present;
        // Compared as whole numbers: a channel of 0.5 is shown as 127 and stays 0.5 when 127 comes
        // back.
        if (Takes(m_object.GetColor(key, &value)) && ToText(value) != ToText(present)) set(value);
    }
    template <class F>
    void ReadVector(const char* key, const CZVector2& present, const F& set) {
        CZVector2 value = present;
        // The vector is left alone only if both components read the same. A change in one of them
        // sets both.
        if (!Takes(m_object.GetVector2(key, &value, false)) ||
            (value.x == ToShown(present.x) && value.y == ToShown(present.y)))
            return;
        CZParamValue now, wanted(kZParamTypeVct2);
        now.SetVector2(present);
        m_replaced.Read(GetPlace(key), now, (Spell(value.x) + " " + Spell(value.y)).c_str(), &wanted);
        set(wanted.GetVector2());
    }
    template <class F>
    void ReadBool(const char* key, const F& set) {
        bool value = false;
        if (Takes(m_object.GetBool(key, &value))) set(value);
    }
    bool ReadText(const char* key, CZString* text) { return Takes(m_object.GetString(key, text)); }
    bool ReadLong(const char* key, int* value) { return Takes(m_object.GetLong(key, value)); }

private:
    bool Takes(EZJsonAnswer answer) {
        // A missing member is no error and leaves the material as it is; only an unusable one
        // affects the status.
        if (answer == kZJsonUnusable) m_malformed = true;
        return answer == kZJsonFound;
    }

    // Encodes the key, which has at most four letters.
    CZReplacedValues::Place GetPlace(const char* key) const {
        // "Rgh" becomes 0x526768, with eight bits for each letter; a fifth letter would push out
        // the first. The texture's reader uses the same material in its places, so a key must not
        // occur both there and among the material's own members.
        int number = 0;
        while (*key) number = number << 8 | *key++;
        return {m_material, number, 0};
    }

    CZJsonObject m_object;
    CZMaterial* m_material;
    CZReplacedValues& m_replaced;
    bool m_valid = false;
    bool m_malformed = false;
};

// Finds a picture by its address or name: the material's original one, one of the scene, or a new one that is
// loaded from the address.
CZImageMap* GetPicture(const char* source, CZImageMap* first, CZFramework* framework) {
    const CZViewerSet* viewers = framework->GetViewerSet();
    // The material's first picture is tried before the scene's, so its address leads back to it
    // even if another image could be found under the same text.
    CZImageMap* picture = first && ZCompareStrings(source, GetSourceText(*first)) == 0 ? first : nullptr;
    if (!picture) picture = viewers->FindImageByName(source);
    if (!picture) picture = viewers->FindImageByMapName(source);
    if (picture) {
        auto* image = ZCastTo<CZImage>(picture);
        // An image may be known by name and still have no picture. It is loaded now that a
        // material is going to show it.
        if (image && image->GetLoadState() == kZNoPicture) image->Reload();
        return picture;
    }

    // Mark it as loaded from an address first: setting the address then starts the download.
    auto* image = static_cast<CZImage*>(framework->CreateDataMap(kZClassImage));
    image->SetNameFromSource(true);
    framework->AddDataMapToWorld(image, framework->GetUniverse()->GetCurrentWorldIndex());
    image->SetSource(source);
    return image;
}

void ReadTexture(JsonReader* json, CZMaterial* material, CZFramework* framework) {
    CZTexturePlacement& placement = material->GetPlacement();
    CZString source;
    CZImageMap* map = material->GetImageMap();
    if (json->ReadText("Img", &source) && !(map && source.EqualsText(GetSourceText(*map)))) {
        CZReplacedValues& replaced = CZWebIntegrationMgr::Get(framework)->GetReplacedValues();
        // Has to come before SetImageMap: the first picture is needed in the next line, and later
        // by ForEachMaterial in macro_object_items.cpp to find the materials of an item.
        replaced.KeepPicture(material);
        CZImageMap* picture = GetPicture(source.c_str(), replaced.GetFirstPicture(*material), framework);
        // The search may end at the present map if the page names it in another way. Then there is
        // nothing to swap.
        if (picture != map) {
            if (map) material->DetachImageMap(map, false);
            material->SetImageMap(picture);
            // An image that stood for no picture can't be found again.
            if (map && map->IsKindOf(kZClassImage) && !*GetSourceText(*map) && map->GetOwnerCount() == 0 &&
                map->GetAddressCount() == 0)
                framework->DeleteEntityLater(map);
        }
    }
    // The limit is applied in degrees, before the conversion back: 400 becomes 360 and is stored
    // as 2 pi.
    json->ReadFloat("Ori", placement.GetOrientation() * kToDegrees, [&](float degrees) {
        placement.SetOrientation(std::clamp(degrees, -kMostDegrees, kMostDegrees) / kToDegrees);
    });
    json->ReadVector("Scl", placement.GetScale(), [&](const CZVector2& scale) { placement.SetScale(scale); });
    json->ReadVector("Pos", placement.GetPosition(),
                     [&](const CZVector2& position) { placement.SetPosition(position); });
    json->ReadBool("TilH", [&](bool on) { placement.SetTileHorizontally(on); });
    json->ReadBool("TilV", [&](bool on) { placement.SetTileVertically(on); });
}

}  // namespace

std::string ZMaterialToJson(const CZMaterial& material) {
    JsonWriter json;
    json.Add("Typ", Quote(GetKindName(kKinds, material.GetKind())));
    // A roughness of 0.25 is written as "25.00". ZApplyMaterialJson scales it back through
    // readShare, so the two have to agree on which members are percentages.
    json.Add("Rgh", material.GetRoughness() * 100);
    json.Add("RflL", std::to_string(material.GetReflectionLevel()));
    json.Add("Trm", material.GetTransmission() * 100);
    json.Add("Dbl", material.IsDoubleLayer());
    json.Add("TopW", material.GetTopWeight() * 100);
    json.Add("TopC", ToText(material.GetTopColor()));
    json.Add("Col", ToText(material.GetActiveColor()));
    json.Add("BRgh", material.GetBaseRoughness() * 100);
    json.Add("ETyp", Quote(GetKindName(kEmitters, material.GetEmitterType())));
    json.Add("EInt", material.GetEmitterIntensity());
    json.Add("EHRg", material.GetEmitterRange());
    json.Add("ESOf", material.GetEmitterSoftness());
    json.Add("EOn", material.IsEmitterOn());
    // Without a map there is no "Tex" member, although ZApplyMaterialJson accepts one for such a
    // material and gives it a map.
    if (const CZImageMap* map = material.GetImageMap()) {
        const CZTexturePlacement& placement = material.GetPlacement();
        JsonWriter texture;
        texture.Add("Img", Quote(GetSourceText(*map)));
        texture.Add("Ori", placement.GetOrientation() * kToDegrees);
        texture.Add("Scl", ToText(placement.GetScale()));
        texture.Add("Pos", ToText(placement.GetPosition()));
        texture.Add("TilH", placement.IsTiledHorizontally());
        texture.Add("TilV", placement.IsTiledVertically());
        // Added without quotes, so that it nests as an object, which is what the second reader
        // expects.
        json.Add("Tex", texture.End());
    }
    return json.End();
}

int ZApplyMaterialJson(CZMaterial* material, const char* text, CZFramework* framework) {
    JsonReader json(text, material, framework);
    // Nothing has been changed up to here. The later returns leave in place what was set before
    // them.
    if (!json.HasMembers()) return kZUnknownParam;

    CZString name;
    json.ReadText("Typ", &name);
    // Compares as many letters as the table's name has, so "metallic" is taken for "metal" too. A
    // text without "Typ" matches no entry and counts as malformed, unlike one that lacks other
    // members.
    const auto kind = std::find_if(std::begin(kKinds), std::end(kKinds), [&](const auto& entry) {
        return ZStrNCmp(name.c_str(), entry.name, ZStrLen(entry.name)) == 0;
    });
    // An unknown kind doesn't stop the other members from being read. A known one is set before
    // them, so the present values fetched below are those the material has with its new kind.
    if (kind == std::end(kKinds))
        json.MarkMalformed();
    else
        material->SetKind(kind->kind);

    // The present value is scaled as well, so that ReadFloat compares percentages with
    // percentages. The page's 25 reaches the setter as 0.25.
    const auto readShare = [&](const char* key, float present, void (CZMaterial::*set)(float)) {
        json.ReadFloat(key, present * 100, [&](float percent) { (material->*set)(percent * 0.01f); });
    };
    const auto readFloat = [&](const char* key, float present, void (CZMaterial::*set)(float)) {
        json.ReadFloat(key, present, [&](float value) { (material->*set)(value); });
    };
    readShare("Rgh", material->GetRoughness(), &CZMaterial::SetRoughness);
    int level = 0;
    if (json.ReadLong("RflL", &level)) material->SetReflectionLevel(level);
    readShare("Trm", material->GetTransmission(), &CZMaterial::SetTransmission);
    json.ReadBool("Dbl", [&](bool on) { material->SetDoubleLayer(on); });
    readShare("TopW", material->GetTopWeight(), &CZMaterial::SetTopWeight);
    json.ReadColor("TopC", material->GetTopColor(),
                   [&](const CZColor& color) { material->SetTopColor(color); });
    json.ReadColor("Col", material->GetActiveColor(),
                   [&](const CZColor& color) { material->SetActiveColor(color); });
    readShare("BRgh", material->GetBaseRoughness(), &CZMaterial::SetBaseRoughness);

    if (json.ReadText("ETyp", &name)) {
        // Four letters tell the table's names apart, so "emit" is enough for "emitter", but "emi"
        // is malformed.
        constexpr int kTestedLetters = 4;
        const auto emitter = std::find_if(std::begin(kEmitters), std::end(kEmitters), [&](const auto& entry) {
            return ZStrNICmp(name.c_str(), entry.name, kTestedLetters) == 0;
        });
        if (emitter == std::end(kEmitters))
            json.MarkMalformed();
        else
            material->SetEmitterType(emitter->kind);
    }
    readFloat("EInt", material->GetEmitterIntensity(), &CZMaterial::SetEmitterIntensity);
    readFloat("EHRg", material->GetEmitterRange(), &CZMaterial::SetEmitterRange);
    readFloat("ESOf", material->GetEmitterSoftness(), &CZMaterial::SetEmitterSoftness);
    json.ReadBool("EOn", [&](bool on) { material->SetEmitterOn(on); });

    // Comes last because it can return early: an empty "Tex", or one that isn't an object, would
    // otherwise keep the members after it from being read.
    if (const char* raw = json.GetObject().GetRaw("Tex")) {
        JsonReader texture(raw, material, framework);
        if (!texture.HasMembers()) return kZBadArguments;
        ReadTexture(&texture, material, framework);
        // The second reader notes malformed members for itself, so its status has to be looked at
        // separately.
        if (ZFailed(texture.GetStatus())) return kZBadArguments;
    }
    return json.GetStatus();
}
