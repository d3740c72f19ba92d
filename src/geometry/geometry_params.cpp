// The parameters of geometries.
#include <algorithm>

#include "geometry/geometry.h"

bool CZGeometry::MatchParamId(int a, int b) const {
    if (a == b || a == kZWholeEntity || b == kZWholeEntity) return true;
    // With the smaller id in front, each test below covers both argument orders. Given 10300006
    // and 10300002, a becomes 10300002 and b is a + 4, so they match. The id 10300000 matches
    // 10300005 but not 10300010, which is past the end of its range.
    if (a > b) std::swap(a, b);

    // The id of all vertex data matches that of each kind, and the id of an array matches that of its
    // elements.
    if (a == kZParamGeomVertices)
        return b <= kZParamGeomVertices + 9 && b != kZParamGeomVertices + 3 && b != kZParamGeomVertices + 7;
    // An element id that reaches this line is decided here, without asking the base class.
    if (a == kZParamGeomPosition || a == kZParamGeomVertexColor || a == kZParamGeomUV) return b == a + 4;
    return CZDataMap::MatchParamId(a, b);
}

const CZParamRow* CZGeometry::FindParam(int id) {
    using T = CZGeometry;
    constexpr auto getVertexCount = [](T& self) {
        CZGeometryAccess access(&self, kZGeomReadTopology);
        return self.GetVertexCount();
    };
    // A sweep without its generator can't be rebuilt, so it stays frozen.
    constexpr auto setFrozen = [](T& self, bool on) {
        // A refused thaw is silent: the geometry stays frozen and the caller gets no error.
        if (on || !self.IsSwept() || self.HasGenerator()) self.SetFrozen(on);
    };
    // Rows without a value only declare the type. Their data goes through the methods below, which
    // take an element index or a list.
    static constexpr CZParamRow kRows[] = {
        ZParam<getVertexCount>(kZParamGeomVertexCount).ReadOnly(),
        ZParamWithoutValue(kZParamGeomPosition, kZParamTypeVct3),
        ZParamWithoutValue(kZParamGeomVertexColor, kZParamTypeColor),
        ZParamWithoutValue(kZParamGeomPositions, kZParamTypeEntityList),
        ZParam<[](const T& self) { return self.SupportsStreamMode(kZUpdateStreamMode); },
               [](T& self, bool on) { self.SetStreamMode(kZUpdateStreamMode, on); }>(kZParamGeomStreamMode2)
            .NotAnimatable(),
        ZParam<&T::GetStreamGroup, &T::SetOwnStreamGroup>(kZParamGeomStreamGroup).NotAnimatable(),
        ZParam<&T::m_frozen, setFrozen>(kZParamGeomFrozen).NotAnimatable(),
    };
    return ZFindParam<kRows>(id);
}

int CZGeometry::GetParamElementCount(int id) const {
    if (id != kZParamGeomPosition && id != kZParamGeomVertexColor) return CZDataMap::GetParamElementCount(id);

    // The geometry may have to be built before its vertices are counted.
    CZGeometryAccess access(const_cast<CZGeometry*>(this), kZGeomReadTopology);
    return GetVertexCount();
}

void CZGeometry::GetParamVct3At(int id, int element, int qualifier, CZVector3* value) {
    if (id != kZParamGeomPosition) return CZDataMap::GetParamVct3At(id, element, qualifier, value);
    // Opened before the range check, since a pending rebuild can change the number of vertices. An
    // index out of range gives a default vector.
    CZGeometryAccess access(this, kZGeomReadPositions);
    *value = element >= 0 && element < GetVertexCount() ? m_positions[element] : CZVector3();
}

void CZGeometry::SetParamVct3At(int id, int element, int qualifier, const CZVector3& value) {
    if (id != kZParamGeomPosition) return CZDataMap::SetParamVct3At(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomWritePositions);
    // Without this, the next rebuild of a generated geometry would overwrite the edited position.
    FreezeIfGenerated();
    SetVertexPosition(element, value);
}

void CZGeometry::GetParamColorAt(int id, int element, int qualifier, CZColor* value) {
    if (id != kZParamGeomVertexColor) return CZDataMap::GetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomReadVertexColors);
    // An index out of range, or a geometry without colours, gives opaque black.
    GetVertexColor(element, value);
}

void CZGeometry::SetParamColorAt(int id, int element, int qualifier, const CZColor& value) {
    if (id != kZParamGeomVertexColor) return CZDataMap::SetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomWriteVertexColors);
    // Colours are vertex data too, so a rebuild would undo this edit just as it would a moved
    // vertex.
    FreezeIfGenerated();
    SetVertexColor(element, value);
}

// The list owns nothing by itself: the old vectors are deleted here, and the caller must delete
// the new ones or pass them in again.
void CZGeometry::GetParamEntities(int id, int qualifier, CZPtrArray<CZVector3*>* list) {
    if (id != kZParamGeomPositions) return CZDataMap::GetParamEntities(id, qualifier, list);

    // Replace the caller's vectors by one for every vertex.
    for (CZVector3* record : *list) delete record;
    list->Free();
    // The access comes before the count, so the list is sized for the rebuilt geometry.
    CZGeometryAccess access(this, kZGeomReadPositions);
    list->InsertAt(GetVertexCount(), 0);
    for (int i = 0; i < GetVertexCount(); i++) (*list)[i] = new CZVector3(m_positions[i]);
}

void CZGeometry::SetParamEntities(int id, int qualifier, const CZPtrArray<CZVector3*>& list) {
    if (id != kZParamGeomPositions) return CZDataMap::SetParamEntities(id, qualifier, list);
    CZGeometryAccess access(this, kZGeomWritePositions);
    // The shorter side sets the limit. With 5 vertices and 3 vectors, the last 2 vertices keep
    // their positions; surplus vectors are ignored. The number of vertices never changes here.
    for (int i = 0; i < std::min(GetVertexCount(), list.GetCount()); i++) m_positions[i] = *list[i];
}

void CZGeometry::ClearCustomParams() {
    FreeVertexData();
    CZDataMap::ClearCustomParams();
}
