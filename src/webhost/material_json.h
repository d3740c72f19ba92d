// Materials as the page reads and edits them: a small JSON object with short keys.
//
//     { "Typ":"other", "Rgh":50.00, ..., "Col":[255, 200, 0], ..., "Tex":{ "Img":"wood.jpg", ... } }
//
// Shares are percentages, colours go from 0 to 255, and angles are in degrees. Texts aren't escaped.
#pragma once

#include <string>

class CZFramework;
class CZMaterial;

std::string ZMaterialToJson(const CZMaterial& material);

// Applies every key that is there and well formed. kZBadArguments when one is malformed or "Typ" is missing;
// kZUnknownParam, with nothing changed, for a text that isn't an object with members. A value that is written
// back as it was read changes nothing.
int ZApplyMaterialJson(CZMaterial* material, const char* json, CZFramework* framework);
