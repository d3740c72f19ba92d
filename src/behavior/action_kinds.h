// Base classes for the kinds of actions.
//
//     class CZMakeNoiseAction : public CZStoppableAction<kZClassMakeNoiseAction, kZTagMakeNoiseAction> {
//
// A CZStoppableAction ends with Stop, a CZOneShotAction can't be stopped.
#pragma once

#include "entity/action.h"
#include "entity/action_trigger.h"

// An action that holds its links as references, which are emptied when their entities are deleted.
class CZLinkedAction : public CZAction {
public:
    bool AcceptsCondition(int condition) const override { return true; }

protected:
    // Replace the entity that the action reads or changes. Null only removes the old link.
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

// The entity behind a link of a CZLinkedAction.
template <class T>
T* ZGetLinked(const CZEntityAddr& link) {
    return static_cast<T*>(link.GetEntity());
}
