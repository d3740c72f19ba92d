// Resolves names by which the page can reach any parameter of the scene, such as "Table.Lamp[2].Position".
//
// Every part except the last names an entity within the previous one, beginning with the world: a child, a
// material, a geometry, a picture, or a linked processor, action or sensor. The number in brackets selects
// among entities of the same name, counted from 0. The last part is a parameter: "Position", "Orientation",
// "Scale", "Visible", or "ZPID_" with a parameter number.
#pragma once

#include <memory>
#include <string_view>

class CZWebParam;
class CZWorld;

// Returns a web parameter bound to the path's parameter; null when there is none. Angles are in degrees.
std::unique_ptr<CZWebParam> ZFindParamByPath(CZWorld* world, std::string_view path);

// Removes the index from "Name[3]" and returns it; 0 when there is none.
int ZCutIndex(std::string_view* name);
