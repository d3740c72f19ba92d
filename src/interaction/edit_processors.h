// Processors for editing things other than objects with the mouse: a position or rotation parameter, the
// control points of a curve, or a freehand curve.
//
// Pages can ask for these processors by their classes. The viewer has nothing that they could edit, so they
// have no outputs, and updating them does nothing.
#pragma once

#include "core/status.h"
#include "entity/processor.h"

class CZEditProcessor : public CZProcessor {
public:
    bool HasName() const override { return false; }
    bool IsPersistent() const override { return false; }
    bool IsInteractive() const override { return true; }
    int Update() override { return kZNothingToDo; }
};

template <EZClassId kClassId, class Base = CZEditProcessor>
using CZEditProcessorOf = CZClassOf<Base, kClassId, kZTagUnwritten>;

class CZPosParamManipulator : public CZEditProcessorOf<kZClassPosParamManipulator> {};
class CZOriParamManipulator : public CZEditProcessorOf<kZClassOriParamManipulator> {};

class CZBaseCtrlPntManipulator : public CZEditProcessorOf<kZClassBaseCtrlPntManipulator> {};
class CZTranslateCtrlPnt : public CZEditProcessorOf<kZClassTranslateCtrlPnt, CZBaseCtrlPntManipulator> {};
class CZRotateCtrlPnt : public CZEditProcessorOf<kZClassRotateCtrlPnt, CZBaseCtrlPntManipulator> {};
class CZScaleCtrlPnt : public CZEditProcessorOf<kZClassScaleCtrlPnt, CZBaseCtrlPntManipulator> {};

class CZSketching : public CZEditProcessorOf<kZClassSketching> {};
