// Told of the entities that a scene reports: animations and deformations that have come to their end.
//
// An entity reports itself with IZUniverseMgr::AddUniverseEventInfo; whoever was added as a handler hears of
// it after the processors have run.
#pragma once

class CZEntity;

class IZUniverseEventHandler {
public:
    // The entity is null when the pending ones were dropped or the input changed hands. A handler may leave
    // the list inside the call.
    virtual void OnUniverseEvent(CZEntity* entity) = 0;

protected:
    ~IZUniverseEventHandler() = default;
};
