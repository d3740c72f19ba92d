// Names by which the page reaches any parameter of the scene: "Table.Lamp[2].Position".
//
// Every part but the last names something inside what the parts before it lead to, first of all inside the
// world: a child, a material, a geometry, a picture, or what drives, acts on and watches it. The number in
// brackets counts those of the same name from 0. The last part is a parameter: "Position", "Orientation",
// "Scale", "Visible", or "ZPID_" with the number of one.
#pragma once

#include <memory>
#include <string_view>

class CZWebParam;
class CZWorld;

// Bound to the parameter; null when the path leads to none. Angles are in degrees.
std::unique_ptr<CZWebParam> ZFindParamByPath(CZWorld* world, std::string_view path);

// Cuts "Name[3]" at the bracket and answers the number, 0 when there is none.
int ZCutIndex(std::string_view* name);
