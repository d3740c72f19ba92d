// Remembers values and pictures that the page has replaced.
//
// Pages read numbers with two decimals. A page that changes a value for a while restores it by writing back
// the text that it had read. That must restore the exact value: an object scaled by 0.0254 must not come back
// a fifth larger. Likewise, the name of a picture restores the original one, even if others have the same
// name.
#pragma once

#include <map>
#include <utility>

#include "core/engine_string.h"
#include "core/param_value.h"
#include "entity/entity_addr.h"

class CZDataMap;
class CZFramework;
class CZImageMap;
class CZMaterial;

class CZReplacedValues {
public:
    struct Place {
        CZEntity* entity;
        int paramId;
        int element;
    };

    // Converts a page's text into a value of the same type as the present one; false for invalid texts. The
    // text that the page had read for a replaced value gives the original one.
    bool Read(const Place& place, const CZParamValue& present, const char* text, CZParamValue* value);

    // The picture that a material had before the page replaced it, or its present one; null for none.
    CZImageMap* GetFirstPicture(const CZMaterial& material) const;
    // Call before the page replaces the material's picture.
    void KeepPicture(CZMaterial* material);

    // Whether the page has replaced this picture in a material. It must then be kept, even if nothing shows
    // it.
    bool HasPicture(const CZDataMap* picture) const;

    // Forgets the values of deleted entities, and deletes pictures that were only kept for them.
    void Prune(CZFramework* framework);
    void Clear() { m_notes.clear(); }

private:
    struct Value {
        CZString text;       // the value as the page has read it
        CZParamValue value;  // the exact value
        CZParamValue set;    // the page's replacement
    };
    struct Notes {
        CZEntityAddr entity;
        CZEntityAddr picture;  // null if the material had none
        bool isPictureKept = false;
        std::map<std::pair<int, int>, Value> values;  // by parameter and element
    };
    Notes& GetNotes(CZEntity* entity);

    std::map<unsigned, Notes> m_notes;  // by the entity's serial number
};
