// Helpers that several actions share: writing a parameter of another entity, and playing an animation driver
// to its end.
#pragma once

#include "core/param_value.h"
#include "entity/entity_addr.h"
#include "entity/universe_event_handler.h"

class CZAction;
class CZAnimDriver;
class CZFullKS;
class CZPersistContext;

// Set an element of a parameter, or add to it. If this moves an object, the constraint to its group adopts
// the new pose. The write can call the page, so the entity and the calling action may be deleted afterwards.
void ZApplyParam(CZEntity* entity, int paramId, int element, const CZParamValue& value);
void ZApplyParamOffset(CZEntity* entity, int paramId, int element, const CZParamValue& offset);

// Lets the group of a moved object hold it in its new pose. paramId names the part that has changed.
void ZHoldInGroup(CZFullKS* state, int paramId);

// The value of a parameter before an action changed it.
class CZSavedParam {
public:
    void Save(CZEntity* entity, int paramId, int element);
    // Restores the value, once. The action may be deleted afterwards.
    void Restore(CZEntity* entity, int paramId, int element);
    void Clear() { m_saved = false; }
    const CZParamValue& GetValue() const { return m_value; }

    // Only streams of names store the value; stream files and old streams don't. Types that can't be written
    // to a stream are lost.
    int Write(CZOStream& stream) const;
    int Read(CZIStream& stream);

private:
    CZParamValue m_value;
    bool m_saved = false;
};

// Whether a stream holds the values that actions restore.
bool ZHasSavedState(const CZPersistContext& stream);

// Plays an animation driver for an action. When the driver reports its end, the action's Stop is called,
// which must call Stop here. Also call Stop in the action's Reset. The driver may be deleted at any time.
class CZDriverPlay : public IZUniverseEventHandler {
public:
    explicit CZDriverPlay(CZAction* action) : m_action(action) {}

    // Stops the old driver. The new one is deactivated until it is played.
    void SetDriver(CZAnimDriver* driver);
    CZAnimDriver* GetDriver() const;  // null if deleted

    // late is how many seconds after its due time the play starts. Does nothing without a driver.
    void Start(bool forward, float late);
    void Stop();  // keeps the last values that the driver applied
    bool IsRunning() const { return m_running; }

    void OnUniverseEvent(CZEntity* entity) override;

protected:
    CZAction* m_action;

private:
    CZEntityAddr m_driver;
    bool m_running = false;
};

// Animates a value to a goal in a given time. The driver's map has exactly two keys, which are set for each
// play.
class CZGoalPlay : public CZDriverPlay {
public:
    using CZDriverPlay::CZDriverPlay;

    // Drivers whose map doesn't have two keys are refused: the result is false, and there is no driver.
    bool SetDriver(CZAnimDriver* driver);
    // A value without a type leaves its key unchanged. interp is an EZAnimInterp.
    void Start(const CZParamValue& from, const CZParamValue& to, float duration, int interp, float late);
};
