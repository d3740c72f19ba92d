// What kinds of action have in common, for the classes of actions to build on.
//
//     class CZMakeNoiseAction : public CZStoppableAction<kZClassMakeNoiseAction, kZTagMakeNoiseAction> {
//
// Stop ends a CZStoppableAction, nothing can end a CZOneShotAction.
#pragma once

#include "entity/action.h"
#include "entity/action_trigger.h"

// An action that keeps its links in references, which are emptied when their entities go.
class CZLinkedAction : public CZAction {
public:
    bool AcceptsCondition(int condition) const override { return true; }

protected:
    // Replaces what the action reads, or what it changes; null only lets go of the old entity.
    void SetSource(CZEntityAddr* link, CZIOEntity* entity);
    void SetTarget(CZEntityAddr* link, CZIOEntity* entity);
};

template <EZClassId kClassId, EZStreamTag kTag, class Base = CZLinkedAction>
class CZStoppableAction : public CZClassOf<Base, kClassId, kTag> {
public:
    bool AcceptsStopMode(int stopMode) const override { return stopMode == kZStopStop; }
    int DefaultStopMode() const override { return kZStopStop; }
};

template <EZClassId kClassId, EZStreamTag kTag>
class CZOneShotAction : public CZClassOf<CZLinkedAction, kClassId, kTag> {
public:
    bool AcceptsCondition(int condition) const override { return condition != kZConditionRisingEdge; }
    bool AcceptsStopMode(int stopMode) const override { return stopMode == kZStopNotStoppable; }
    int DefaultStopMode() const override { return kZStopNotStoppable; }
};

// The entity behind a link of such an action.
template <class T>
T* ZGetLinked(const CZEntityAddr& link) {
    return static_cast<T*>(link.GetEntity());
}
