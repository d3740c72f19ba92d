#include "scene/bbox_updater.h"

#include "core/status.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

void CZBBoxUpdater::SetComposite(CZCompositeObject* composite) {
    MarkLoaded();
    m_composite = composite;
    Link();
}

void CZBBoxUpdater::Link() {
    RebuildLists();
    if (m_composite->GetKS()) m_composite->GetKS()->AddInputUser(this);
    m_composite->AddDriver(this);
}

void CZBBoxUpdater::Reset() {
    if (m_composite) {
        if (m_composite->GetKS()) m_composite->GetKS()->RemoveInputUser(this);
        m_composite->RemoveDriver(this);
    }
    ClearLists();
    m_composite = nullptr;
    CZProcessor::Reset();
}

int CZBBoxUpdater::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_composite);
}

int CZBBoxUpdater::ReadRefs(CZIStream& stream) {
    const int status = ZReadRef(*this, stream, kZClassCompositeObject, &m_composite);
    if (!ZFailed(status)) Link();
    return status;
}

// ---- Slots

int CZBBoxUpdater::GetInputCount() const {
    return 1 + m_states.GetCount() + m_geometries.GetCount();
}

void CZBBoxUpdater::GetInput(int slot, CZIOEntity** entity, int* paramId) const {
    if (slot < 0 || slot >= GetInputCount()) return;
    const int place = slot - 1;
    if (slot == 0)
        *entity = m_composite ? m_composite->GetKS() : nullptr;
    else if (place < m_states.GetCount())
        *entity = m_states[place];
    else
        *entity = m_geometries[place - m_states.GetCount()];
    *paramId = kZWholeEntity;
}

void CZBBoxUpdater::GetOutput(int slot, CZIOEntity** entity, int* paramId) const {
    constexpr int params[3] = {kZParamObjectSize, kZParamObjectWorldCenter, kZParamObjectCenterOffset};
    if (slot < 0 || slot >= GetOutputCount()) return;
    *entity = m_composite;
    *paramId = params[slot];
}

bool CZBBoxUpdater::DependsOnParam(CZEntity* entity, int paramId) const {
    return paramId == kZWholeEntity && m_composite && entity == m_composite->GetKS();
}

void CZBBoxUpdater::UnlinkInput(CZEntity* entity, int paramId) {
    if (paramId != kZWholeEntity) return;

    // Objects may share what goes: it is asked for once and stands here once for each of them.
    const int before = GetInputCount();
    for (int i = m_states.GetCount() - 1; i >= 0; i--)
        if (m_states[i] == entity) RemoveStateAt(i);
    for (int i = m_geometries.GetCount() - 1; i >= 0; i--)
        if (m_geometries[i] == entity) RemoveGeometryAt(i);
    if (GetInputCount() != before) GetFramework()->OnProcessorPriorityChanged(this);
}

// ---- What lies below the composite

void CZBBoxUpdater::RemoveStateAt(int index) {
    CZFullKS* state = m_states[index];
    m_states.RemoveAt(index);
    // Objects may share a state: the link stays until the last entry goes.
    if (m_states.IndexOf(state) < 0) state->RemoveInputUser(this);
}

void CZBBoxUpdater::RemoveGeometryAt(int index) {
    CZGeometry* geometry = m_geometries[index];
    m_geometries.RemoveAt(index);
    if (m_geometries.IndexOf(geometry) < 0) geometry->RemoveInputUser(this);
}

void CZBBoxUpdater::ClearLists() {
    while (m_states.GetCount() > 0) RemoveStateAt(m_states.GetCount() - 1);
    while (m_geometries.GetCount() > 0) RemoveGeometryAt(m_geometries.GetCount() - 1);
}

void CZBBoxUpdater::RebuildLists() {
    ClearLists();
    const int count = m_composite->CountDescendants();
    m_states.Reserve(count);
    m_geometries.Reserve(count);
    AppendDescendants(m_composite);
}

void CZBBoxUpdater::AppendDescendants(CZCompositeObject* composite) {
    for (CZObject* child : composite->GetChildren()) {
        if (child->GetKS()) {
            m_states.Add(child->GetKS());
            child->GetKS()->AddInputUser(this);
        }
        if (child->IsShape()) {
            CZGeometry* geometry = static_cast<CZShape*>(child)->GetGeometry();
            if (!geometry) continue;
            m_geometries.Add(geometry);
            geometry->AddInputUser(this);
        } else if (child->IsCompositeObject()) {
            AppendDescendants(static_cast<CZCompositeObject*>(child));
        }
    }
}

bool CZBBoxUpdater::MatchesDescendants(CZCompositeObject* composite, int* state, int* geometry) const {
    for (CZObject* child : composite->GetChildren()) {
        if (child->GetKS()) {
            if (*state == m_states.GetCount() || m_states[*state] != child->GetKS()) return false;
            (*state)++;
        }
        if (child->IsShape()) {
            const CZGeometry* shown = static_cast<CZShape*>(child)->GetGeometry();
            if (!shown) continue;
            if (*geometry == m_geometries.GetCount() || m_geometries[*geometry] != shown) return false;
            (*geometry)++;
        } else if (child->IsCompositeObject()) {
            if (!MatchesDescendants(static_cast<CZCompositeObject*>(child), state, geometry)) return false;
        }
    }
    return true;
}

int CZBBoxUpdater::Update() {
    if (!m_composite) return kZDone;
    int state = 0, geometry = 0;
    const bool matches = MatchesDescendants(m_composite, &state, &geometry) && state == m_states.GetCount() &&
                         geometry == m_geometries.GetCount();
    if (!matches) {
        // The framework takes the new inputs into its order when this pass is over.
        RebuildLists();
        GetFramework()->OnProcessorPriorityChanged(this);
    }
    return kZDone;
}
