// The dimensions of a macro object, for the page.
#pragma once

#include <string>

class CZObject;
class CZWorld;

// Writes "Width=...&Depth=...&Height=..." and the positions of four corners in the world. The options stand
// in parentheses: "(Exclude=Children&RefMOID=3)" leaves out the children, and measures along the axes of
// macro object 3. Any invalid option gives kZFailed and no answer.
int ZGetMeasurementInfo(CZObject* object, const char* options, const CZWorld* world, std::string* answer);
