// Editing with the mouse what isn't an object: a parameter that is a place or a turn, the control points of a
// curve, a curve that is drawn freehand.
//
// Pages can ask for these processors by their classes. The viewer has nothing for them to work on, so they
// rest: they have no outputs, and an update does nothing.
#pragma once

#include "core/status.h"
#include "entity/processor.h"

// Gives a processor its class id, and the behaviour that all of them share.
template <int classId, class Base = CZProcessor>
class CZEditProcessor : public Base {
public:
    bool IsKindOf(int id) const override { return id == classId || Base::IsKindOf(id); }
    int GetTypeId() const override { return classId; }
    bool HasName() const override { return false; }
    bool IsPersistent() const override { return false; }
    int GetChunkBeginTag() const override { return 1; }
    int GetChunkEndTag() const override { return 1; }
    bool IsInteractive() const override { return true; }
    int Update() override { return kZNothingToDo; }
};

class CZPosParamManipulator : public CZEditProcessor<kZClassPosParamManipulator> {};
class CZOriParamManipulator : public CZEditProcessor<kZClassOriParamManipulator> {};

class CZBaseCtrlPntManipulator : public CZEditProcessor<kZClassBaseCtrlPntManipulator> {
public:
    int GetTypeId() const override = 0;
};
class CZTranslateCtrlPnt : public CZEditProcessor<kZClassTranslateCtrlPnt, CZBaseCtrlPntManipulator> {};
class CZRotateCtrlPnt : public CZEditProcessor<kZClassRotateCtrlPnt, CZBaseCtrlPntManipulator> {};
class CZScaleCtrlPnt : public CZEditProcessor<kZClassScaleCtrlPnt, CZBaseCtrlPntManipulator> {};

class CZSketching : public CZEditProcessor<kZClassSketching> {};
