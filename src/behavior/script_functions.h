// The functions that expressions can call: for numbers and vectors, the date, the clock, and texts.
//
// For arguments without a result, such as the root of a negative number, a function has no value.
#pragma once

#include "behavior/script_nodes.h"

enum EZPredefFunc : int {
    kZFuncLength = 0,     // also of texts; for a rotation, its angle
    kZFuncSetLength = 1,  // value, length
    kZFuncDistance = 2,
    kZFuncDot = 3,  // of two vectors with three components
    kZFuncCross = 4,
    kZFuncRandomRange = 5,  // low, high
    kZFuncYear = 6,         // the local date and time
    kZFuncMonth = 7,        // 1 to 12
    kZFuncDay = 8,
    kZFuncHours = 9,
    kZFuncMinutes = 10,
    kZFuncSeconds = 11,
    kZFuncClockTime = 12,  // the scene's time
    kZFuncAbs = 13,
    kZFuncAcos = 14,
    kZFuncAsin = 15,
    kZFuncAtan = 16,
    kZFuncAtan2 = 17,  // y, x
    kZFuncCeil = 18,
    kZFuncCos = 19,
    kZFuncExp = 20,
    kZFuncFloor = 21,
    kZFuncLog = 22,
    kZFuncMax = 23,  // one argument list
    kZFuncMin = 24,
    kZFuncPow = 25,
    kZFuncRound = 26,
    kZFuncSin = 27,
    kZFuncSqrt = 28,
    kZFuncTan = 29,
    kZFuncToBool = 30,
    kZFuncToLong = 31,
    kZFuncToNumber = 32,
    kZFuncToString = 33,
    kZFuncIndexOf = 34,  // text, text to find, start
    kZFuncLastIndexOf = 35,
    kZFuncReplace = 36,    // text, old, new
    kZFuncSubstring = 37,  // text, start, end
    kZFuncSubstr = 38,     // text, start, length
    kZFuncToLowerCase = 39,
    kZFuncToUpperCase = 40,
    kZFuncMakeOrientation = 41,  // an axis and an angle, or three Euler angles
    kZFuncDegToRad = 42,
    kZFuncRadToDeg = 43,
};

class CZJSNode_PredefFunc
    : public CZOperatorJSNode<EZPredefFunc, kZClassJSNode_PredefFunc, kZTagJSNode_PredefFunc, 1> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
    // The time is an input, like a parameter.
    void CollectInputs(std::vector<const CZJSNode*>* inputs) const override;
    CZSlot GetInput(IZUniverseMgr* framework) const override;
    int WriteRecord(CZOStream& stream) const override;
    int ReadRecord(CZIStream& stream, int* childCount) override;

private:
    bool EvaluateUnary(const CZScriptContext& context, CZParamValue* value);
    bool EvaluateBinary(const CZScriptContext& context, CZParamValue* value);
    bool EvaluateTernary(const CZScriptContext& context, CZParamValue* value);
    bool EvaluateExtreme(const CZScriptContext& context, CZParamValue* value);
    bool EvaluateOrientation(const CZScriptContext& context, CZParamValue* value);
};

// The number of nodes that follow a function in a stream; -1 if the stream tells it.
int ZScriptGetArgumentCount(int function);
