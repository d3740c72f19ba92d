// Tracks the geometries of a framework's worlds, and decides which of the processors that write the same
// geometry are active.
//
// Animation drivers replace a geometry, deformers change it starting from its rest shape, and copy processors
// restore the rest shape before the deformers run. While an animation driver is active, the deformers start
// from its result, and the copy processor is inactive.
#pragma once

#include "core/long_list.h"

class CZGeometry;
class CZIOEntity;
class CZProcessor;
class IZUniverseMgr;

class CZGeomModelingMgr {
public:
    CZGeomModelingMgr() = default;
    CZGeomModelingMgr(const CZGeomModelingMgr&) = delete;
    CZGeomModelingMgr& operator=(const CZGeomModelingMgr&) = delete;
    virtual ~CZGeomModelingMgr() = default;

    void SetFramework(IZUniverseMgr* framework) { m_framework = framework; }
    void ClearFramework() { m_framework = nullptr; }

    // Called when a geometry joins or leaves a world.
    void AddGeometry(CZGeometry* geometry) { m_geometries.Append(geometry); }
    void RemoveGeometry(CZGeometry* geometry);
    const CZGeometryPtrFArray& GetGeometries() const { return m_geometries.GetArray(); }
    // The first one of that name; null for none and for an empty name.
    CZGeometry* FindByName(const char* name) const;

    // Called after a processor was activated or deactivated, and when it joins a world.
    void OnProcessorActivated(CZProcessor* processor);
    void OnProcessorDeactivated(CZProcessor* processor);
    // Makes every processor that reads or writes the entity run again.
    void MarkLinkedProcessorsDirty(CZIOEntity* entity);

private:
    IZUniverseMgr* m_framework = nullptr;
    CZLongList<CZGeometryPtrFArray> m_geometries;
};
