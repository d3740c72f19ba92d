// What a page's settings have replaced.
//
// Pages read numbers with two decimals. One that changes a value for a while sets the text back that it had
// read before, and means what was there, to the last digit: an object scaled by 0.0254 must not come back a
// fifth larger. The name of a picture means the one that was there, too, though others can have it.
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

    // Reads a page's text into a value, which has the type of the present one. False for a text that doesn't
    // fit. The text that stood for a replaced value gives that one again.
    bool Read(const Place& place, const CZParamValue& present, const char* text, CZParamValue* value);

    // The picture that a material had before the page replaced it, else the one that it has; null for none.
    CZImageMap* GetFirstPicture(const CZMaterial& material) const;
    // Called before the page gives it another one.
    void KeepPicture(CZMaterial* material);

    // Whether a material had it before. It must not go then, though nobody shows it.
    bool HasPicture(const CZDataMap* picture) const;

    // Forgets the values of entities that have gone, and deletes pictures that were kept for these alone.
    void Prune(CZFramework* framework);
    void Clear() { m_notes.clear(); }

private:
    struct Value {
        CZString text;       // as the page has read it
        CZParamValue value;  // for which that stood, to the last digit
        CZParamValue set;    // what the page has set since then
    };
    struct Notes {
        CZEntityAddr entity;
        CZEntityAddr picture;  // none when the material had none
        bool isPictureKept = false;
        std::map<std::pair<int, int>, Value> values;  // by parameter and element
    };
    Notes& GetNotes(CZEntity* entity);

    std::map<unsigned, Notes> m_notes;  // by the number of the entity
};
