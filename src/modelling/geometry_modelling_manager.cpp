#include "modelling/geometry_modelling_manager.h"

#include <algorithm>
#include <cstring>

#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/geometry_modifier.h"

void CZGeomModelingMgr::RemoveGeometry(CZGeometry* geometry) {
    m_geometries.RemoveAt(m_geometries.Find(geometry));
}

CZGeometry* CZGeomModelingMgr::FindByName(const char* name) const {
    if (!name || !*name) return nullptr;
    for (CZGeometry* geometry : m_geometries)
        if (geometry->HasName() && strcmp(geometry->GetName(), name) == 0) return geometry;
    return nullptr;
}

namespace {

// The geometry for which a processor competes with others; null for processors that don't.
CZGeometry* GetContestedGeometry(const CZProcessor* processor) {
    if (processor->IsKindOf(kZClassGeomAnimDriver))
        return ZCastTo<CZGeometry>(processor->GetOutput(0).entity);
    const auto* modifier = ZCastTo<CZGeomModifier>(processor);
    return modifier && modifier->IsDeformer() ? modifier->GetTargetGeometry() : nullptr;
}

struct ActiveDrivers {
    int deformers = 0;
    int animations = 0;  // in front of the first deformer

    explicit ActiveDrivers(const CZGeometry& geometry) {
        for (const CZProcessor* driver : geometry.GetDrivers()) {
            if (!driver->IsActive()) continue;
            if (driver->IsDeformer())
                deformers++;
            else if (deformers == 0 && driver->IsKindOf(kZClassGeomAnimDriver))
                animations++;
        }
    }
};

// Activating a processor may change the list of drivers, so walk over a copy.
std::vector<CZProcessor*> CopyDrivers(const CZGeometry& geometry) {
    return {geometry.GetDrivers().begin(), geometry.GetDrivers().end()};
}

}  // namespace

void CZGeomModelingMgr::OnProcessorActivated(CZProcessor* processor) {
    const CZGeometry* geometry = GetContestedGeometry(processor);
    if (!geometry) return;
    const ActiveDrivers active(*geometry);
    if (active.deformers == 0 || active.animations == 0) return;

    // The animation sets a new shape in every update: the deformers always follow it, and the rest shape
    // isn't restored in between.
    for (CZProcessor* driver : CopyDrivers(*geometry)) {
        if (!driver->IsActive()) continue;
        if (driver->IsDeformer())
            driver->SetAlwaysUpdate(true);
        else if (driver->IsKindOf(kZClassCopyGeometry) && m_framework)
            m_framework->DeactivateProcessor(driver);
    }
}

void CZGeomModelingMgr::OnProcessorDeactivated(CZProcessor* processor) {
    const CZGeometry* geometry = GetContestedGeometry(processor);
    if (!geometry) return;
    const ActiveDrivers active(*geometry);
    for (CZProcessor* driver : CopyDrivers(*geometry)) {
        if (driver->IsDeformer()) {
            if (!driver->IsActive()) continue;
            if (active.animations == 0) driver->SetAlwaysUpdate(false);
            driver->SetUpdateRequested(true);
        } else if (driver->IsKindOf(kZClassCopyGeometry)) {
            // The rest shape is needed for the remaining deformers, or one last time after the last of them.
            if (active.deformers > 0) {
                if (active.animations == 0 && !driver->IsActive() && m_framework)
                    m_framework->ActivateProcessor(driver);
            } else if (driver->IsActive() && processor->IsDeformer()) {
                driver->SetUpdateRequested(true);
            }
        }
    }
}

void CZGeomModelingMgr::MarkLinkedProcessorsDirty(CZIOEntity* entity) {
    for (CZProcessor* driver : entity->GetDrivers()) driver->SetUpdateRequested(true);
    for (CZProcessor* user : entity->GetInputUsers()) user->SetUpdateRequested(true);
    if (m_framework) m_framework->RequestUpdate();
}
