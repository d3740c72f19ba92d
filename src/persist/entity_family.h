// What the loader must know of each kind of entity: how one is created from its class tag, and how one
// that was never placed in a world is freed.
#pragma once

#include "entity/load_host.h"

class CZEntity;

struct CZEntityFamily {
    int (*create)(IZLoadHost* framework, int tag, CZEntity** entity);
    void (*free)(IZLoadHost* framework, CZEntity* entity);
    bool checksTag;  // refuses the tags that no class can have

    static const CZEntityFamily kObjects;
    static const CZEntityFamily kProperties;
    static const CZEntityFamily kDataMaps;
    static const CZEntityFamily kProcessors;
    static const CZEntityFamily kActions;
    static const CZEntityFamily kSensors;
    static const CZEntityFamily kBehaviors;
};
