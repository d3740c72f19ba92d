// Parses expressions for tests, samples and benchmarks. The engine itself only reads them as trees.
//
//     map->SetTree(ParseScript("max(1, x * 2) + 'm'", {{"x", {object, kSizeParam}}}));
//
// Expressions can contain operators and literals of JavaScript, vectors from [x, y] to [x, y, z, w], the
// functions of EZPredefFunc (sin, toString), and previous, delta, speed and velocity for the value caches.
// ";" separates expressions. Names that aren't in the list have no value.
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

// Throws std::invalid_argument for an invalid text, with the name or the part that can't be parsed.
CZJSNode::Ptr ParseScript(const std::string& text, const ScriptNames& names = {});
