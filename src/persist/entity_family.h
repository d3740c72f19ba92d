// The loader's functions for each kind of entity: creation from a class tag, and freeing entities that were
// never added to a world.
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
