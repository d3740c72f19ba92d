/*
 * Copies, writes and reads the single-sided flag of a surface along with the data of its geometry.
 * In a stream the flag follows the geometry, so WriteData and ReadSurfaceData must keep the same
 * order.
 */
#include "geometry/surface.h"

#include "core/persist_context.h"
#include "core/status.h"

void CZSurface::CopyEntityDataFrom(CZEntity* source) {
    CZGeometry::CopyEntityDataFrom(source);
    // The cast isn't checked, so the source must itself be a surface.
    m_singleSided = static_cast<CZSurface*>(source)->m_singleSided;
}

void CZSurface::CopySurfaceFrom(CZSurface* source) {
    CopyGeometryFrom(source);
    m_singleSided = source->m_singleSided;
}

const CZParamRow* CZSurface::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {ZParam<&CZSurface::m_singleSided>(kZParamSurfaceSingleSided)};
    return ZFindParam<kRows>(id);
}

int CZSurface::WriteData(CZOStream& stream) {
    const int status = CZGeometry::WriteData(stream);
    // A failure in the geometry is returned as it is, and the flag isn't written.
    return ZFailed(status) ? status : stream.WriteBool(m_singleSided);
}

int CZSurface::ReadData(CZIStream& stream) {
    return ReadSurfaceData(stream, nullptr);
}

int CZSurface::ReadSurfaceData(CZIStream& stream, std::vector<CZVector2>* uvs) {
    // Reads the levels below one by one instead of calling CZGeometry::ReadData, so that uvs can
    // be handed to ReadRecord. It may be null, as it is when ReadData calls.
    int status = CZDataMap::ReadData(stream);
    if (!ZFailed(status)) status = ReadRecord(stream, uvs, false);
    return ZFailed(status) ? status : stream.ReadBool(&m_singleSided);
}
