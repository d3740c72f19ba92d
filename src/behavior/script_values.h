// How expressions turn values of one type into another, and which types their operators meet in.
//
// Every conversion gives something: what a type can't express becomes the zero of the other one, and a text
// that is no number becomes 0. A conversion that makes sense is one that ZScriptCanConvert allows.
//
// Wherever other vectors give their first number, a vector of four gives its second.
#pragma once

#include "core/param_value.h"

enum EZScriptOperation : int {
    kZScriptAdd = 0,
    kZScriptSubtract = 1,
    kZScriptMultiply = 2,
    kZScriptDivide = 3,
    kZScriptModulo = 4,
};

bool ZScriptCanConvert(int fromType, int toType);
void ZScriptConvert(CZParamValue* value, int type);

// What counts as true: numbers and vectors other than 0, texts that aren't empty, rotations that turn, and
// colours other than opaque black.
bool ZScriptIsTrue(const CZParamValue& value);
float ZScriptGetFloat(const CZParamValue& value);
int ZScriptGetLong(const CZParamValue& value);
// A bool, a long or a text becomes a number; other values stay. Texts become floats, the others longs or
// floats as preferred.
void ZScriptToNumber(CZParamValue* value, bool preferLong);

// Texts. The long form groups thousands, gives six decimals, and calls the largest number "Infinity".
void ZScriptFormatValue(const CZParamValue& value, CZString* text, bool longForm);
void ZScriptFormatFloat(float value, CZString* text, bool longForm);
void ZScriptFormatLong(int value, CZString* text, bool longForm);

// More than one number, or a rotation.
bool ZScriptIsCompound(int type);

// The types to which the two sides of an operator are converted, and the type of the result: none when it
// doesn't work on them.
int ZScriptArithmeticTypes(EZScriptOperation operation, int left, int right, int* leftTarget,
                           int* rightTarget);
// The type in which two values are compared, and the one that a sign works on; none when there is none.
int ZScriptCompareType(int left, int right);
int ZScriptSignType(int type);
