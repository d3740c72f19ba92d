/*
 * Holds how a picture lies on a surface: its mode, tiling, filtering, projection, and a 2D
 * transform. The matrix is derived from position, orientation and scale, so whatever changes one
 * of these has to end in UpdateMatrix(). Apply() gives the matrix to the port for drawing, and
 * MapTexCoord() uses the same one for hits, so that both agree on where the picture is. Read()
 * accepts several older layouts of the stream, while Write() produces only the newest.
 */
#include "material/texture_placement.h"

#include <algorithm>
#include <cmath>

#include "core/hit_differentials.h"
#include "core/matrix4.h"
#include "core/persist_context.h"
#include "core/texture_transform.h"
#include "render_gl/graph_port.h"

namespace {

constexpr float kSmallestScale = 0.01f;

// The texture matrix divides by the scale.
float KeepFromZero(float scale) {
    // Keeps the sign, as a negative scale mirrors the picture: -0.001 becomes -0.01, while 0 and
    // NaN become 0.01.
    return std::abs(scale) >= kSmallestScale ? scale : scale < 0 ? -kSmallestScale : kSmallestScale;
}

}  // namespace

void CZTexturePlacement::SetEnabled(bool on) {
    Change(&m_enabled, on);
}

void CZTexturePlacement::SetTextureMode(int mode) {
    Change(&m_textureMode, std::clamp<int>(mode, kZPictureMultiplies, kZPictureBlends));
}

void CZTexturePlacement::SetTileHorizontally(bool on) {
    Change(&m_tileHorizontally, on);
}

void CZTexturePlacement::SetTileVertically(bool on) {
    Change(&m_tileVertically, on);
}

void CZTexturePlacement::SetSmooth(bool on) {
    Change(&m_smooth, on);
}

void CZTexturePlacement::SetUVProjection(int projection) {
    Change(&m_uvProjection, std::clamp<int>(projection, kZUVOfMesh, kZUVSphereMapping));
}

void CZTexturePlacement::SetSphereMapping(bool on) {
    // Returning when nothing changes also protects the remembered projection: switching on twice
    // would otherwise store sphere mapping as the one to go back to.
    if (on == (m_uvProjection == kZUVSphereMapping)) return;
    if (on) m_projectionBeforeSphere = m_uvProjection;
    SetUVProjection(on ? int(kZUVSphereMapping) : m_projectionBeforeSphere);
}

void CZTexturePlacement::SetProjectionAxis(int axis) {
    Change(&m_projectionAxis, std::clamp(axis, 0, 7));
}

void CZTexturePlacement::SetMipMapped(bool on) {
    Change(&m_mipMap, on);
}

void CZTexturePlacement::SetPosition(const CZVector2& position) {
    if (position.Equals(m_position)) return;
    m_position = position;
    ++m_changeCounter;
    UpdateMatrix();
}

void CZTexturePlacement::SetOrientation(float radians) {
    if (Change(&m_orientation, radians)) UpdateMatrix();
}

void CZTexturePlacement::SetScale(const CZVector2& scale) {
    const CZVector2 kept = {KeepFromZero(scale.x), KeepFromZero(scale.y)};
    // Compares the corrected scale, so setting 0 again and again counts as one change.
    if (kept.Equals(m_scale)) return;
    m_scale = kept;
    ++m_changeCounter;
    UpdateMatrix();
}

void CZTexturePlacement::UpdateMatrix() {
    // Texture coordinates shrink as the picture grows: a scale of 2 multiplies them by 0.5, so the
    // picture covers twice the length.
    m_matrix = ZMatrix3From2DTransform(m_position, m_orientation, {1 / m_scale.x, 1 / m_scale.y});
}

void CZTexturePlacement::CopyFrom(const CZTexturePlacement& other) {
    // The assignment also copies the other counter, which could equal a value already seen here
    // and hide the change. Counting on from the own value avoids this.
    const unsigned counter = m_changeCounter;
    *this = other;
    m_changeCounter = counter + 1;
}

void CZTexturePlacement::Apply(IZGraphPort3D* port, bool mipMapped) const {
    // The port remembers the state of each texture and unit, and skips what hasn't changed.
    port->SetTextureEnvMode(m_textureMode);
    port->SetTextureWrap(m_tileHorizontally, m_tileVertically);
    if (m_smooth)
        port->SetTextureFilterLinear(mipMapped);
    else
        port->SetTextureFilterNearest(mipMapped);

    const float* m = m_matrix.m;
    CZMatrix4 placement;
    placement.SetColumn(0, {m[0], m[1], 0});
    placement.SetColumn(1, {m[3], m[4], 0});
    // The 3x3 matrix is stored by columns, with the movement in m[6] and m[7]. In the 4x4 matrix,
    // movement belongs in the last column.
    placement.SetColumn(3, {m[6], m[7], 0});
    port->MatrixModeTexture();
    port->LoadIdentity();
    port->MultMatrix(placement);
    // Later matrix calls would otherwise change the texture matrix.
    port->MatrixModeModelView();
}

void CZTexturePlacement::MapTexCoord(const CZHitAttributes& hit, CZVector2* mapped, CZVector2* alongX,
                                     CZVector2* alongY) const {
    mapped->Transform(m_matrix, {hit.u, hit.v});

    // Differences aren't moved, only turned and scaled.
    const float* m = m_matrix.m;
    *alongX = {m[0] * hit.dudx + m[3] * hit.dvdx, m[1] * hit.dudx + m[4] * hit.dvdx};
    *alongY = {m[0] * hit.dudy + m[3] * hit.dvdy, m[1] * hit.dudy + m[4] * hit.dvdy};
}

// ---- The stream

int CZTexturePlacement::Read(CZIStream& stream) {
    // Counted before reading, since even a stream that fails halfway may have changed some
    // members.
    ++m_changeCounter;
    const bool isOld = stream.IsVersionBefore(1, 0, 805);
    int mode = m_textureMode;
    stream.ReadBool(&m_enabled);
    stream.ReadBoundedValue(3, &mode);
    // An unknown mode is ignored and the current one stays, whereas the setter alone would clamp
    // it.
    if (mode >= kZPictureMultiplies && mode <= kZPictureBlends) SetTextureMode(mode);
    stream.ReadBool(&m_tileHorizontally);
    stream.ReadBool(&m_tileVertically);
    if (stream.IsVersionAtLeast(3, 0, 14))
        stream.ReadBools2(&m_smooth, &m_mipMap);
    else
        stream.ReadBool(&m_smooth);
    // The flag is in these streams too and had to be read to get past it, but its value is
    // overruled.
    if (stream.IsVersionAtMost(1, 0, 800)) m_smooth = true;

    // Before there were projections, a picture could only be sphere mapped.
    int projection = kZUVOfMesh, axis = m_projectionAxis;
    if (stream.IsVersionAtLeast(4, 5, 7)) {
        stream.ReadBoundedValue(5, &projection);
        stream.ReadBoundedValue(8, &axis);
    } else {
        bool isSphereMapped = false;
        stream.ReadBool(&isSphereMapped);
        if (isSphereMapped) projection = kZUVSphereMapping;
    }
    SetUVProjection(projection);
    SetProjectionAxis(axis);

    // The first streams store the number of repetitions of the picture.
    m_position.Read(stream);
    stream.ReadFloat(&m_orientation);
    // Read into a copy, so that SetScale() can keep a stored 0 away from the division in
    // UpdateMatrix().
    CZVector2 scale = m_scale;
    scale.Read(stream);
    if (isOld) {
        // 4 repetitions become a scale of 0.25. A 0 is left for SetScale() to correct.
        if (scale.x != 0) scale.x = 1 / scale.x;
        if (scale.y != 0) scale.y = 1 / scale.y;
    }
    SetScale(scale);
    // Needed even after SetScale(), which returns early for an unchanged scale, while position and
    // orientation were read straight into their members.
    UpdateMatrix();
    return stream.GetStatus();
}

int CZTexturePlacement::Write(CZOStream& stream) const {
    stream.WriteBool(m_enabled);
    // The ranges 3, 5 and 8 and the order of the fields have to match the newest branches of
    // Read().
    stream.WriteBoundedValue(3, unsigned(m_textureMode));
    stream.WriteBool(m_tileHorizontally);
    stream.WriteBool(m_tileVertically);
    stream.WriteBools2(m_smooth, m_mipMap);
    stream.WriteBoundedValue(5, unsigned(m_uvProjection));
    stream.WriteBoundedValue(8, unsigned(m_projectionAxis));
    m_position.Write(stream);
    stream.WriteFloat(m_orientation);
    return m_scale.Write(stream);
}
