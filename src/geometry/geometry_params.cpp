// The parameters of geometries.
#include <algorithm>

#include "core/param_value.h"
#include "geometry/geometry.h"

bool CZGeometry::MatchParamId(int a, int b) const {
    if (a == b || a == kZWholeEntity || b == kZWholeEntity) return true;
    if (a > b) std::swap(a, b);

    // All vertex data, and the arrays of one kind with their elements.
    if (a == kZParamGeomVertices)
        return b <= kZParamGeomVertices + 9 && b != kZParamGeomVertices + 3 && b != kZParamGeomVertices + 7;
    if (a == kZParamGeomPosition || a == kZParamGeomVertexColor || a == kZParamGeomUV) return b == a + 4;
    return CZDataMap::MatchParamId(a, b);
}

int CZGeometry::GetParamType(int id) const {
    switch (id) {
        case kZParamGeomVertices:
            return kZParamTypeNone;
        case kZParamGeomVertexCount:
        case kZParamGeomStreamGroup:
            return kZParamTypeLong;
        case kZParamGeomPosition:
            return kZParamTypeVct3;
        case kZParamGeomVertexColor:
            return kZParamTypeColor;
        case kZParamGeomPositions:
            return kZParamTypeEntityList;
        case kZParamGeomStreamMode2:
        case kZParamGeomFrozen:
            return kZParamTypeBool;
        default:
            return CZDataMap::GetParamType(id);
    }
}

bool CZGeometry::IsParamSettable(int id) const {
    return id != kZParamGeomVertexCount && CZDataMap::IsParamSettable(id);
}

bool CZGeometry::IsParamAnimatable(int id) const {
    return id != kZParamGeomVertexCount && id != kZParamGeomStreamMode2 && id != kZParamGeomStreamGroup &&
           id != kZParamGeomFrozen && CZDataMap::IsParamAnimatable(id);
}

int CZGeometry::GetParamElementCount(int id) const {
    if (id != kZParamGeomPosition && id != kZParamGeomVertexColor) return CZDataMap::GetParamElementCount(id);

    // Counting may have to build the geometry first.
    CZGeometryAccess access(const_cast<CZGeometry*>(this), kZGeomReadTopology);
    return GetVertexCount();
}

bool CZGeometry::GetParamBool(int id) {
    if (id == kZParamGeomStreamMode2) return SupportsStreamMode(kZUpdateStreamMode);
    if (id == kZParamGeomFrozen) return m_frozen;
    return CZDataMap::GetParamBool(id);
}

void CZGeometry::SetParamBool(int id, bool value) {
    if (id == kZParamGeomStreamMode2) {
        SetStreamMode(kZUpdateStreamMode, value);
    } else if (id == kZParamGeomFrozen) {
        // Nothing could rebuild a sweep without its generator.
        if (value || !IsSwept() || HasGenerator()) SetFrozen(value);
    } else {
        CZDataMap::SetParamBool(id, value);
    }
}

int CZGeometry::GetParamLong(int id, int qualifier) {
    if (id == kZParamGeomVertexCount) {
        CZGeometryAccess access(this, kZGeomReadTopology);
        return GetVertexCount();
    }
    if (id == kZParamGeomStreamGroup) return GetStreamGroup();
    return CZDataMap::GetParamLong(id, qualifier);
}

void CZGeometry::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamGeomVertexCount) return;
    if (id == kZParamGeomStreamGroup)
        SetOwnStreamGroup(value);
    else
        CZDataMap::SetParamLong(id, qualifier, value);
}

void CZGeometry::GetParamVct3At(int id, int element, int qualifier, CZVector3* value) {
    if (id != kZParamGeomPosition) return CZDataMap::GetParamVct3At(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomReadPositions);
    *value = element >= 0 && element < GetVertexCount() ? m_positions[element] : CZVector3();
}

void CZGeometry::SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) {
    if (id != kZParamGeomPosition) return CZDataMap::SetParamVct3At(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomWritePositions);
    FreezeIfGenerated();
    SetVertexPosition(element, value);
}

void CZGeometry::GetParamColorAt(int id, int element, int qualifier, CZColor* value) {
    if (id != kZParamGeomVertexColor) return CZDataMap::GetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomReadVertexColors);
    GetVertexColor(element, value);
}

void CZGeometry::SetParamColorAt(int id, int element, int qualifier, const CZColor& value) {
    if (id != kZParamGeomVertexColor) return CZDataMap::SetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomWriteVertexColors);
    FreezeIfGenerated();
    SetVertexColor(element, value);
}

void CZGeometry::GetParamEntities(int id, int qualifier, CZPtrArray<CZVector3*>* list) {
    if (id != kZParamGeomPositions) return CZDataMap::GetParamEntities(id, qualifier, list);

    // The caller's records go, and it gets one for every vertex.
    for (CZVector3* record : *list) delete record;
    list->Free();
    CZGeometryAccess access(this, kZGeomReadPositions);
    list->InsertAt(GetVertexCount(), 0);
    for (int i = 0; i < GetVertexCount(); i++) (*list)[i] = new CZVector3(m_positions[i]);
}

void CZGeometry::SetParamEntities(int id, int qualifier, const CZPtrArray<CZVector3*>& list) {
    if (id != kZParamGeomPositions) return CZDataMap::SetParamEntities(id, qualifier, list);
    CZGeometryAccess access(this, kZGeomWritePositions);
    for (int i = 0; i < std::min(GetVertexCount(), list.GetCount()); i++) m_positions[i] = *list[i];
}

void CZGeometry::ClearCustomParams() {
    FreeVertexData();
    CZDataMap::ClearCustomParams();
}
