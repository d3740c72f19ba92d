// The parameters of meshes.
#include <algorithm>

#include "core/param_value.h"
#include "geometry/mesh_surface.h"

int CZMeshSurface::GetParamType(int id) const {
    switch (id) {
        case kZParamGeomUV:
            return kZParamTypeVct2;
        case kZParamMeshSmoothShading:
        case kZParamMeshUseCreaseAngle:
        case kZParamMeshClosed:
        case kZParamMeshConsistent:
            return kZParamTypeBool;
        case kZParamMeshCreaseAngle:
            return kZParamTypeFloat;
        case kZParamMeshFaceColor:
            return kZParamTypeColor;
        case kZParamMeshTriangleCount:
        case kZParamMeshColorMode:
        case kZParamMeshUVMode:
        case kZParamMeshVertexCount2:
        case kZParamMeshTriangleCount2:
        case kZParamMeshZero:
        case kZParamMeshEdgeCount:
        case kZParamMeshPartCount:
            return kZParamTypeLong;
        default:
            return CZSurface::GetParamType(id);
    }
}

// Ids of meshes that can only be read.
static bool IsReadOnly(int id) {
    return id == kZParamMeshTriangleCount || id == kZParamMeshUVMode || id == kZParamMeshUnused ||
           (id >= kZParamMeshVertexCount2 && id <= kZParamMeshConsistent);
}

bool CZMeshSurface::IsParamSettable(int id) const {
    return !IsReadOnly(id) && CZSurface::IsParamSettable(id);
}

bool CZMeshSurface::IsParamAnimatable(int id) const {
    return !IsReadOnly(id) && id != kZParamMeshColorMode && CZSurface::IsParamAnimatable(id);
}

int CZMeshSurface::GetParamElementCount(int id) const {
    if (id != kZParamGeomUV && id != kZParamMeshFaceColor) return CZSurface::GetParamElementCount(id);
    CZGeometryAccess access(const_cast<CZMeshSurface*>(this), kZGeomReadTopology);
    return id == kZParamGeomUV ? GetVertexCount() : GetTriangleCount();
}

bool CZMeshSurface::GetParamBool(int id) {
    if (id == kZParamMeshSmoothShading) return m_smoothShading;
    if (id == kZParamMeshUseCreaseAngle) return m_useCreaseAngle;
    if (id == kZParamMeshClosed || id == kZParamMeshConsistent) {
        CZGeometryAccess access(this, kZGeomReadTopology);
        return id == kZParamMeshClosed ? IsClosed() : m_consistent;
    }
    return CZSurface::GetParamBool(id);
}

void CZMeshSurface::SetParamBool(int id, bool value) {
    if (IsStandIn() && id == kZParamMeshSmoothShading) m_wantedShading.smooth = value;
    if (IsStandIn() && id == kZParamMeshUseCreaseAngle) m_wantedShading.useCreaseAngle = value;
    if (id == kZParamMeshSmoothShading)
        SetSmoothShading(value);
    else if (id == kZParamMeshUseCreaseAngle)
        SetUseCreaseAngle(value);
    else if (!IsReadOnly(id))
        CZSurface::SetParamBool(id, value);
}

int CZMeshSurface::GetParamLong(int id, int qualifier) {
    if (id == kZParamMeshColorMode) return m_colorMode;
    if (id == kZParamMeshUVMode) return m_uvMode;
    if (!IsReadOnly(id)) return CZSurface::GetParamLong(id, qualifier);

    CZGeometryAccess access(this, kZGeomReadTopology);
    switch (id) {
        case kZParamMeshTriangleCount:
        case kZParamMeshTriangleCount2:
            return GetTriangleCount();
        case kZParamMeshVertexCount2:
            return GetVertexCount();
        case kZParamMeshEdgeCount:
            return m_edgeCount;
        case kZParamMeshPartCount:
            return GetPartCount();
        default:
            return 0;
    }
}

void CZMeshSurface::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamMeshColorMode)
        SetColorMode(std::clamp(value, int(kZColorNone), int(kZColorPerVertex)));
    else if (!IsReadOnly(id))
        CZSurface::SetParamLong(id, qualifier, value);
}

float CZMeshSurface::GetParamFloat(int id, int qualifier) {
    return id == kZParamMeshCreaseAngle ? m_creaseAngle : CZSurface::GetParamFloat(id, qualifier);
}

void CZMeshSurface::SetParamFloat(int id, int qualifier, float value) {
    if (IsStandIn() && id == kZParamMeshCreaseAngle) m_wantedShading.creaseAngle = value;
    if (id == kZParamMeshCreaseAngle)
        SetCreaseAngle(value);
    else
        CZSurface::SetParamFloat(id, qualifier, value);
}

void CZMeshSurface::GetParamVct2At(int id, int element, int qualifier, CZVector2* value) {
    if (id != kZParamGeomUV) return CZSurface::GetParamVct2At(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomReadUVs);
    GetVertexUV(element, value);
}

void CZMeshSurface::SetParamVct2At(int id, int element, int qualifier, const CZVector2& value) {
    if (id != kZParamGeomUV) return CZSurface::SetParamVct2At(id, element, qualifier, value);
    // The other vertices keep their coordinates.
    CZGeometryAccess access(this, kZGeomWriteUVs | kZGeomReadUVs);
    FreezeIfGenerated();
    SetVertexUV(element, value);
    m_ownUVs = true;
}

void CZMeshSurface::GetParamColorAt(int id, int element, int qualifier, CZColor* value) {
    if (id != kZParamMeshFaceColor) return CZSurface::GetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomReadFaceColors);
    GetFaceColor(element, value);
}

void CZMeshSurface::SetParamColorAt(int id, int element, int qualifier, const CZColor& value) {
    if (id != kZParamMeshFaceColor) return CZSurface::SetParamColorAt(id, element, qualifier, value);
    CZGeometryAccess access(this, kZGeomWriteFaceColors);
    FreezeIfGenerated();
    SetFaceColor(element, value);
}
