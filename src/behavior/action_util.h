// What several actions do in the same way: they write a parameter of another entity, and they play an
// animation driver until it comes to its end.
#pragma once

#include "core/param_value.h"
#include "entity/entity_addr.h"
#include "entity/universe_event_handler.h"

class CZAction;
class CZAnimDriver;
class CZPersistContext;

// Write one element of a parameter, or add to it. An object that this moves stays there: the constraint to
// its group takes the new pose as its own. The write can reach the page, so the entity, and the action that
// asked for it, may be gone afterwards.
void ZApplyParam(CZEntity* entity, int paramId, int element, const CZParamValue& value);
void ZApplyParamOffset(CZEntity* entity, int paramId, int element, const CZParamValue& offset);

// The value that a parameter had before an action changed it.
class CZSavedParam {
public:
    void Save(CZEntity* entity, int paramId, int element);
    // Writes the value back, once. The action may be gone afterwards.
    void Restore(CZEntity* entity, int paramId, int element);
    void Clear() { m_saved = false; }
    const CZParamValue& GetValue() const { return m_value; }

    // Streams of names hold it; stream files and old streams don't. A value without a stream form is lost.
    int Write(CZOStream& stream) const;
    int Read(CZIStream& stream);

private:
    CZParamValue m_value;
    bool m_saved = false;
};

// Whether a stream holds what actions put back.
bool ZHasSavedState(const CZPersistContext& stream);

// An animation driver that an action plays. When the driver reports its end, the action's Stop is called,
// which calls Stop here. Call Stop in the action's Reset, too. The driver may go at any time.
class CZDriverPlay : public IZUniverseEventHandler {
public:
    explicit CZDriverPlay(CZAction* action) : m_action(action) {}

    // Ends the play of the old one. The driver is deactivated and rests until it is played.
    void SetDriver(CZAnimDriver* driver);
    CZAnimDriver* GetDriver() const;  // null when it has gone

    // late tells by how many seconds the start comes after its moment. Does nothing without a driver.
    void Start(bool forward, float late);
    void Stop();  // what the driver applied last stays
    bool IsRunning() const { return m_running; }

    void OnUniverseEvent(CZEntity* entity) override;

protected:
    CZAction* m_action;

private:
    CZEntityAddr m_driver;
    bool m_running = false;
};

// Takes a value to a goal over a time: a driver whose keyed map has exactly two keys, which are set anew for
// each play.
class CZGoalPlay : public CZDriverPlay {
public:
    using CZDriverPlay::CZDriverPlay;

    // False for a driver with any other map, which is left alone; then there is none.
    bool SetDriver(CZAnimDriver* driver);
    // Values without a type leave those of the keys. interp is an EZAnimInterp.
    void Start(const CZParamValue& from, const CZParamValue& to, float duration, int interp, float late);
};
