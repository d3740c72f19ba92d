// Lets the page read and edit materials as small JSON objects with short keys.
//
//     { "Typ":"other", "Rgh":50.00, ..., "Col":[255, 200, 0], ..., "Tex":{ "Img":"wood.jpg", ... } }
//
// Fractions are percentages, colours range from 0 to 255, and angles are in degrees. Texts aren't escaped.
#pragma once

#include <string>

class CZFramework;
class CZMaterial;

std::string ZMaterialToJson(const CZMaterial& material);

// Applies all keys that are present and well formed. Returns kZBadArguments when one is malformed or "Typ" is
// missing, and kZUnknownParam, without any change, when the text isn't an object with members. Writing back a
// value that was read changes nothing.
int ZApplyMaterialJson(CZMaterial* material, const char* json, CZFramework* framework);
