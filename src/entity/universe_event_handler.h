// Receives reports from entities of a scene: animations and deformations that have ended.
//
// An entity reports itself with IZUniverseMgr::AddUniverseEventInfo. Handlers are notified after the
// processors have run.
#pragma once

class CZEntity;

class IZUniverseEventHandler {
public:
    // The entity is null when pending reports were dropped, or the input mode has changed. A handler may
    // unregister itself during the call.
    virtual void OnUniverseEvent(CZEntity* entity) = 0;

protected:
    ~IZUniverseEventHandler() = default;
};
