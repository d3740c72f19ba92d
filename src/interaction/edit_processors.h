// Editing with the mouse what isn't an object: a parameter that is a place or a turn, the control points of a
// curve, a curve that is drawn freehand.
//
// Pages can ask for these processors by their classes. The viewer has nothing for them to work on, so they
// rest: they have no outputs, and an update does nothing.
#pragma once

#include "core/status.h"
#include "entity/processor.h"

// What they have in common.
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
