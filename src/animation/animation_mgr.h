// The framework's list of animation maps and the drivers that play them.
#pragma once

#include <vector>

#include "entity/growing_list.h"

class CZDataMap;
class CZProcessor;

// Holds plain pointers and owns nothing: maps and drivers must be removed before they are deleted,
// or the lists keep dangling pointers.
class CZAnimationMgr {
public:
    void Init() {}
    // Forgets the entries, but deletes neither the maps nor the drivers.
    void Clear() {
        m_animationMaps.clear();
        m_drivers.clear();
    }

    void AddAnimationMap(CZDataMap* map) { m_animationMaps.push_back(map); }
    void RemoveAnimationMap(CZDataMap* map) { ZEraseFromEnd(&m_animationMaps, map); }
    void AddDriver(CZProcessor* driver) { m_drivers.push_back(driver); }
    void RemoveDriver(CZProcessor* driver) { ZEraseFromEnd(&m_drivers, driver); }

private:
    std::vector<CZDataMap*> m_animationMaps;
    std::vector<CZProcessor*> m_drivers;
};
