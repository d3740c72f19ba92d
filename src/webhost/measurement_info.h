// The dimensions of a macro object, as the page asks for them.
#pragma once

#include <string>

class CZObject;
class CZWorld;

// "Width=...&Depth=...&Height=..." and four corners in the world. The options stand in parentheses:
// "(Exclude=Children&RefMOID=3)" leaves out the children, and measures along the axes of macro object 3.
// kZFailed, with no answer, for any option that makes no sense.
int ZGetMeasurementInfo(CZObject* object, const char* options, const CZWorld* world, std::string* answer);
