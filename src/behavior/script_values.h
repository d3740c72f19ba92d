// Conversions between the types of values in expressions, and the types that operators work in.
//
// Conversions never fail: a value that the other type can't express becomes zero, and so does a text that
// isn't a number. ZScriptCanConvert tells which conversions make sense.
//
// Where other vectors use their first component, vectors with four components use their second.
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

// True are non-zero numbers and vectors, non-empty texts, rotations by any angle, and all colours except
// opaque black.
bool ZScriptIsTrue(const CZParamValue& value);
float ZScriptGetFloat(const CZParamValue& value);
int ZScriptGetLong(const CZParamValue& value);
// Converts bools, longs and texts to numbers; other values stay. Texts become floats, the others longs if
// preferLong is set and floats otherwise.
void ZScriptToNumber(CZParamValue* value, bool preferLong);

// Texts. The long form groups thousands, writes six decimals, and calls the largest number "Infinity".
void ZScriptFormatValue(const CZParamValue& value, CZString* text, bool longForm);
void ZScriptFormatFloat(float value, CZString* text, bool longForm);
void ZScriptFormatLong(int value, CZString* text, bool longForm);

// Whether the type has several components.
bool ZScriptIsCompound(int type);

// The types to which the operands of an operator are converted, and the type of the result; none for invalid
// operands.
int ZScriptArithmeticTypes(EZScriptOperation operation, int left, int right, int* leftTarget,
                           int* rightTarget);
// The type in which two values are compared, and the type on which a sign works; none if there is none.
int ZScriptCompareType(int left, int right);
int ZScriptSignType(int type);
