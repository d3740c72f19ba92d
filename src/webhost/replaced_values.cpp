#include "webhost/replaced_values.h"

bool CZReplacedValues::Read(const Place& place, const CZParamValue& present, const char* text,
                            CZParamValue* value) {
    if (!value->FromText(text)) return false;
    constexpr float kLostByUnits = 1e-4f;
    CZString shown;
    present.ToText(&shown);
    CZParamValue told(present.GetType());
    const bool isWhole = !told.FromText(shown.c_str()) || told.NearlyEquals(present, kLostByUnits);

    auto note = m_notes.find(place);
    if (!isWhole && (note == m_notes.end() || !present.NearlyEquals(note->second.set, kLostByUnits))) {
        if (note == m_notes.end()) note = m_notes.try_emplace(place).first;
        note->second.text = shown;
        note->second.value = present;
    }
    if (note == m_notes.end()) return true;
    if (note->second.text.EqualsText(text)) *value = note->second.value;
    note->second.set = *value;
    return true;
}
