/*
 * Keeps a note for each entity, found by its serial number, with the exact values behind rounded
 * texts and the first picture of a material. Read fills and uses the value notes while it converts
 * a text, and KeepPicture must run before a picture changes. Prune drops the notes once their
 * entity is gone.
 */
#include "webhost/replaced_values.h"

#include <algorithm>

#include "framework/framework.h"
#include "material/image_map.h"
#include "material/material.h"

bool CZReplacedValues::Read(const Place& place, const CZParamValue& present, const char* text,
                            CZParamValue* value) {
    if (!value->FromText(text)) return false;
    constexpr float kLostByUnits = 1e-4f;
    CZString shown;
    present.ToText(&shown);
    CZParamValue told(present.GetType());
    const bool isWhole = !told.FromText(shown.c_str()) || told.NearlyEquals(present, kLostByUnits);

    auto& values = GetNotes(place.entity).values;
    auto note = values.find({place.paramId, place.element});
    // A present value of 0.0254 that reads "0.03" is noted when the page writes "1.00". Writing
    // "0.03" later finds that text and gives 0.0254. While the present value is still the page's
    // own replacement, the note must stay, or the original would be lost.
    if (!isWhole && (note == values.end() || !present.NearlyEquals(note->second.set, kLostByUnits))) {
        if (note == values.end()) note = values.try_emplace({place.paramId, place.element}).first;
        note->second.text = shown;
        note->second.value = present;
    }
    if (note == values.end()) return true;
    if (note->second.text.EqualsText(text)) *value = note->second.value;
    note->second.set = *value;
    return true;
}

CZImageMap* CZReplacedValues::GetFirstPicture(const CZMaterial& material) const {
    const auto notes = m_notes.find(material.GetSerialNumber());
    if (notes == m_notes.end() || !notes->second.isPictureKept) return material.GetImageMap();
    return static_cast<CZImageMap*>(notes->second.picture.GetEntity());
}

void CZReplacedValues::KeepPicture(CZMaterial* material) {
    Notes& notes = GetNotes(material);
    // Only the first call stores the picture; later ones would store a replacement.
    if (!std::exchange(notes.isPictureKept, true)) notes.picture.SetEntity(material->GetImageMap());
}

bool CZReplacedValues::HasPicture(const CZDataMap* picture) const {
    return std::any_of(m_notes.begin(), m_notes.end(), [picture](const auto& notes) {
        return notes.second.picture.GetEntity() == picture && notes.second.entity.GetEntity();
    });
}

void CZReplacedValues::Prune(CZFramework* framework) {
    for (auto notes = m_notes.begin(); notes != m_notes.end();) {
        if (!notes->second.entity.GetEntity()) {
            framework->DeleteIfUnused(notes->second.picture);
            notes = m_notes.erase(notes);
        } else {
            ++notes;
        }
    }
}

CZReplacedValues::Notes& CZReplacedValues::GetNotes(CZEntity* entity) {
    Notes& notes = m_notes[entity->GetSerialNumber()];
    if (!notes.entity.GetEntity()) notes.entity.SetEntity(entity);
    return notes;
}
