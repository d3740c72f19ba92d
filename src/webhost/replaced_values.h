// What a page's settings have replaced, to the last digit.
//
// Pages read numbers with two decimals. One that changes a value for a while sets the text back that it had
// read before, and means what was there: an object scaled by 0.0254 must not come back a fifth larger.
#pragma once

#include <map>
#include <tuple>

#include "core/engine_string.h"
#include "core/param_value.h"
#include "entity/entity_addr.h"

class CZReplacedValues {
public:
    // The number of the entity, the parameter and its element.
    using Place = std::tuple<unsigned, int, int>;

    // Reads a page's text into a value, which has the type of the present one. False for a text that doesn't
    // fit. The text that stood for a replaced value gives that one again.
    bool Read(const Place& place, const CZParamValue& present, const char* text, CZParamValue* value);
    // The picture that a page replaced last in a material of that number. Others can have its name.
    CZEntityAddr& GetPicture(unsigned material) { return m_pictures[material]; }
    void Clear() {
        m_notes.clear();
        m_pictures.clear();
    }

private:
    struct Note {
        CZString text;       // as the page has read it
        CZParamValue value;  // more than that tells
        CZParamValue set;    // by the page since then
    };
    std::map<Place, Note> m_notes;
    std::map<unsigned, CZEntityAddr> m_pictures;
};
