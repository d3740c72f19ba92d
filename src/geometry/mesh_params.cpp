// The parameters of meshes.
#include <algorithm>

#include "geometry/mesh_surface.h"

// Values that are only known once the mesh is built.
template <auto get>
static constexpr CZParamRow BuiltValue(int id) {
    // The getter may be a method or a field, as std::invoke takes both: GetTriangleCount is
    // called, m_edgeCount is just read.
    constexpr auto getBuilt = [](CZMeshSurface& mesh) {
        // Must be opened before the value is read, and stays open until it has been returned. A
        // plain row would read the field without asking for the topology.
        CZGeometryAccess access(&mesh, kZGeomReadTopology);
        return std::invoke(get, mesh);
    };
    return ZParam<getBuilt>(id).ReadOnly();
}

// Parameters with one value for the whole mesh are read and set through these rows. Texture
// coordinates and face colours have a row without a value, as they exist once per element and go
// through the methods below.
const CZParamRow* CZMeshSurface::FindParam(int id) {
    using T = CZMeshSurface;
    // When set on a stand-in, the shading is applied to the mesh that replaces it.
    constexpr auto setSmoothShading = [](T& self, bool on) {
        if (self.IsStandIn()) self.m_wantedShading.smooth = on;
        self.SetSmoothShading(on);
    };
    constexpr auto setUseCreaseAngle = [](T& self, bool on) {
        if (self.IsStandIn()) self.m_wantedShading.useCreaseAngle = on;
        self.SetUseCreaseAngle(on);
    };
    constexpr auto setCreaseAngle = [](T& self, float angle) {
        if (self.IsStandIn()) self.m_wantedShading.creaseAngle = angle;
        self.SetCreaseAngle(angle);
    };
    // Out-of-range modes are limited, not refused as in CheckModes: one above kZColorPerVertex
    // becomes kZColorPerVertex, and one below kZColorNone becomes kZColorNone.
    constexpr auto setColorMode = [](T& self, int mode) {
        self.SetColorMode(std::clamp(mode, int(kZColorNone), int(kZColorPerVertex)));
    };
    static constexpr CZParamRow kRows[] = {
        ZParamWithoutValue(kZParamGeomUV, kZParamTypeVct2),
        BuiltValue<&T::GetTriangleCount>(kZParamMeshTriangleCount),
        ZParam<&T::m_smoothShading, setSmoothShading>(kZParamMeshSmoothShading),
        ZParam<&T::m_useCreaseAngle, setUseCreaseAngle>(kZParamMeshUseCreaseAngle),
        ZParam<&T::m_creaseAngle, setCreaseAngle>(kZParamMeshCreaseAngle),
        ZParam<&T::m_colorMode, setColorMode>(kZParamMeshColorMode).NotAnimatable(),
        ZParamWithoutValue(kZParamMeshFaceColor, kZParamTypeColor),
        ZParam<[](const T& self) { return self.m_uvMode; }>(kZParamMeshUVMode).ReadOnly(),
        ZParamWithoutValue(kZParamMeshUnused, kZParamTypeNone).ReadOnly(),
        BuiltValue<&T::GetVertexCount>(kZParamMeshVertexCount2),
        BuiltValue<&T::GetTriangleCount>(kZParamMeshTriangleCount2),
        ZParam<[](const T&) { return 0; }>(kZParamMeshZero).ReadOnly(),
        BuiltValue<&T::m_edgeCount>(kZParamMeshEdgeCount),
        BuiltValue<&T::GetPartCount>(kZParamMeshPartCount),
        BuiltValue<&T::IsClosed>(kZParamMeshClosed),
        BuiltValue<&T::m_consistent>(kZParamMeshConsistent),
    };
    return ZFindParam<kRows>(id);
}

// Gives the range of the element argument in the accessors below: vertices for texture
// coordinates, triangles for face colours. The cast is needed because the access object takes a
// mesh that isn't const.
int CZMeshSurface::GetParamElementCount(int id) const {
    if (id != kZParamGeomUV && id != kZParamMeshFaceColor) return CZSurface::GetParamElementCount(id);
    CZGeometryAccess access(const_cast<CZMeshSurface*>(this), kZGeomReadTopology);
    return id == kZParamGeomUV ? GetVertexCount() : GetTriangleCount();
}

// Handles only the texture coordinates and leaves other ids to CZSurface. The element is a vertex
// number, passed on without a range check here.
void CZMeshSurface::GetParamVct2At(int id, int element, int qualifier, CZVector2* value) {
    if (id != kZParamGeomUV) return CZSurface::GetParamVct2At(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomReadUVs);
    GetVertexUV(element, value);
}

void CZMeshSurface::SetParamVct2At(int id, int element, int qualifier, const CZVector2& value) {
    if (id != kZParamGeomUV) return CZSurface::SetParamVct2At(id, element, qualifier, value);
    // Without read access, the coordinates of the other vertices could be lost.
    CZGeometryAccess access(this, kZGeomWriteUVs | kZGeomReadUVs);
    // Comes after the access is opened and before the write, the same order as in SetParamColorAt.
    FreezeIfGenerated();
    SetVertexUV(element, value);
    // Set even if only one vertex was written: from then on, all coordinates count as the mesh's
    // own.
    m_ownUVs = true;
}

void CZMeshSurface::GetParamColorAt(int id, int element, int qualifier, CZColor* value) {
    if (id != kZParamMeshFaceColor) return CZSurface::GetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomReadFaceColors);
    GetFaceColor(element, value);
}

// Only write access is requested here, unlike for texture coordinates. The element is a triangle
// number.
void CZMeshSurface::SetParamColorAt(int id, int element, int qualifier, const CZColor& value) {
    if (id != kZParamMeshFaceColor) return CZSurface::SetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomWriteFaceColors);
    FreezeIfGenerated();
    SetFaceColor(element, value);
}
