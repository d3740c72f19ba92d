// Writes expressions as text for tests, samples and benchmarks: the engine itself gets them as trees.
//
//     map->SetTree(ParseScript("max(1, x * 2) + 'm'", {{"x", {object, kSizeParam}}}));
//
// There are the operators and literals of JavaScript, vectors as [x, y], [x, y, z] and [x, y, z, w], the
// functions by the names of EZPredefFunc (sin, toString), and previous, delta, speed and velocity for the
// value caches. Two expressions can stand side by side behind ";". A name that isn't given has no value.
#pragma once

#include <map>
#include <string>

#include "behavior/script_nodes.h"

struct ScriptParam {
    CZEntity* entity = nullptr;
    int paramId = kZNoParam;
    int element = 0;
    EZComponentSelector component = kZComponentAll;
    EZUnitKind unit = kZUnitNone;
};
using ScriptNames = std::map<std::string, ScriptParam>;

// Throws std::invalid_argument with the rest of a text that it doesn't understand.
CZJSNode::Ptr ParseScript(const std::string& text, const ScriptNames& names = {});
