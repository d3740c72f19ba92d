// The control points of a curve: editing, parameters and the stream record. curve_evaluation computes points
// along the curve.
#include "modelling/subdiv_curve.h"

#include <algorithm>
#include <cmath>

#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "geometry/curve_subdivision.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/object.h"

// Bounds the level both when it is set as a parameter and when it is read from a stream.
constexpr int kMaxLevel = 10;
constexpr int kMaxControlPoints = 10000;  // the limit for Subdivide

// Reading and editing at once.
constexpr unsigned kEditAccess =
    kZGeomReadPositions | kZGeomReadTopology | kZGeomWritePositions | kZGeomWriteTopology;

// Writes that change the path of the curve.
constexpr unsigned kShapeWrites =
    kZGeomWritePositions | kZGeomWriteTopology | kZGeomWriteBuildInputs | kZGeomWriteCreaseAngle;

void CZSubdivCurve::Reset() {
    m_order.clear();
    MarkCachesStale();
    CZCurve::Reset();
}

void CZSubdivCurve::ClearCustomParams() {
    m_order.clear();
    MarkCachesStale();
    CZCurve::ClearCustomParams();
}

// m_order lists indices of vertices, so it must not outlive them.
void CZSubdivCurve::FreeVertexData() {
    m_order.clear();
    MarkCachesStale();
    CZCurve::FreeVertexData();
}

// The copied order refers to vertices by index, so callers copy the vertices first.
void CZSubdivCurve::CopyCurveData(const CZSubdivCurve& source) {
    m_order = source.m_order;
    m_level = source.m_level;
    m_closed = source.m_closed;
    MarkCachesStale();
}

void CZSubdivCurve::CopyEntityDataFrom(CZEntity* source) {
    CZCurve::CopyEntityDataFrom(source);
    CopyCurveData(*static_cast<CZSubdivCurve*>(source));
}

void CZSubdivCurve::CopyFrom(CZEntity* source) {
    // Clearing empties m_order, so it has to come before CopyCurveData fills it.
    ClearCustomParams();
    CopyGeometryFrom(static_cast<CZGeometry*>(source));
    CopyCurveData(*static_cast<CZSubdivCurve*>(source));
}

// ---- Accesses

void CZSubdivCurve::BeginAccess(unsigned mode) {
    CZCurve::BeginAccess(mode);
    // The polyline is computed on demand: only an access that asks for it pays for the update, and
    // only after a change.
    if ((mode & kZCurveReadPolyline) && m_polylineStale) UpdatePolyline();
}

void CZSubdivCurve::EndAccess() {
    // The mode is examined before the base class ends the access. Changes that don't affect the
    // path, such as to a material, keep the caches.
    if (GetAccessMode() & kShapeWrites) MarkCachesStale();
    CZCurve::EndAccess();
}

void CZSubdivCurve::MarkCachesStale() {
    m_polylineStale = m_normalStale = true;
}

// ---- Parameters

const CZParamRow* CZSubdivCurve::FindParam(int id) {
    using T = CZSubdivCurve;
    constexpr auto setLevel = [](T& self, int level) {
        level = std::clamp(level, 0, kMaxLevel);
        // Setting the same level again opens no access and so keeps the cached polyline. The
        // comparison follows the limiting, so 15 on a curve at level 10 changes nothing.
        if (level == self.m_level) return;
        // The level is no crease angle, but this mode is among the kShapeWrites, so the end of the
        // access marks the caches stale.
        CZGeometryAccess access(&self, kZGeomWriteCreaseAngle);
        self.m_level = level;
    };
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_level, setLevel>(kZParamCurveLevel),
        ZParam<&T::m_closed, &T::SetClosed>(kZParamCurveClosed),
    };
    return ZFindParam<kRows>(id);
}

// Only the flag changes; no vertex is added to join the ends.
void CZSubdivCurve::SetClosed(bool on) {
    CZGeometryAccess access(this, kZGeomWriteBuildInputs | kZGeomWriteTopology);
    m_closed = on;
}

// ---- Stream

int CZSubdivCurve::WriteData(CZOStream& stream) {
    const int status = CZCurve::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(int(m_order.size()));
    for (int vertex : m_order) stream.WriteLong(vertex);
    stream.WriteLong(m_level);
    return stream.WriteBool(m_closed);
}

int CZSubdivCurve::ReadData(CZIStream& stream) {
    int status = CZCurve::ReadData(stream);
    if (ZFailed(status)) return status;
    SetStreamMode(kZUpdateStreamMode, false);

    int count = 0;
    status = stream.ReadCount(4, &count);
    if (ZFailed(status)) return status;
    m_order.clear();
    for (int i = 0; i < count; i++) {
        int vertex = -1;
        status = stream.ReadLong(&vertex);
        if (ZFailed(status)) return status;
        // Indices without a vertex are read but dropped, so the stream stays in step and the order
        // can be used to index the positions unchecked. With 5 vertices, an index of 7 is left
        // out. This relies on the base class having read the vertices already.
        if (vertex >= 0 && vertex < GetVertexCount()) m_order.push_back(vertex);
    }
    status = stream.ReadLong(&m_level);
    // Done even when the read has failed, so the level is within its range either way.
    m_level = std::clamp(m_level, 0, kMaxLevel);
    MarkCachesStale();
    return ZFailed(status) ? status : stream.ReadBool(&m_closed);
}

// ---- Control points

CZVector3 CZSubdivCurve::GetOrderedVertex(int place) const {
    const bool present = place >= 0 && place < GetOrderedVertexCount();
    return present ? m_positions[m_order[place]] : CZVector3();
}

std::vector<CZVector3> CZSubdivCurve::GetControlPoints(bool rest) const {
    std::vector<CZVector3> points(m_order.size());
    for (size_t i = 0; i < points.size(); i++) {
        if (rest)
            GetRestPosition(m_order[i], &points[i]);
        else
            points[i] = m_positions[m_order[i]];
    }
    return points;
}

int CZSubdivCurve::InsertVertices(int count, int place) {
    // Append the vertices at the end; their place along the curve is only stored in m_order.
    const int first = GetVertexCount();
    const int status = CZCurve::InsertVertices(count, first);
    if (status != kZDone) return status;
    place = std::clamp(place, 0, GetOrderedVertexCount());
    // Inserting 2 vertices at place 1 of the order 0, 1, 2 gives 0, 3, 4, 1, 2: the existing
    // indices keep their meaning.
    m_order.insert(m_order.begin() + place, size_t(count), 0);
    for (int i = 0; i < count; i++) m_order[place + i] = first + i;
    return status;
}

// On failure, *vertex is left untouched, so callers that need to notice set it to -1 beforehand.
void CZSubdivCurve::AppendControlPoint(const CZVector3& position, int* vertex) {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    const int index = GetVertexCount();
    if (InsertVertices(1, GetOrderedVertexCount()) != kZDone) return;
    SetVertexPosition(index, position);
    if (vertex) *vertex = index;
}

void CZSubdivCurve::RemoveVertices(const std::vector<int>& vertices) {
    CZGeometryAccess access(this, kZGeomWriteTopology);
    std::vector<int> sorted = vertices;
    // Going from the highest index down, a removal doesn't shift the indices still to be removed.
    // Duplicates are dropped, as the second removal would hit a different vertex.
    std::sort(sorted.begin(), sorted.end(), std::greater<>());
    sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
    for (int vertex : sorted) {
        if (vertex < 0 || vertex >= GetVertexCount()) continue;
        m_order.erase(std::remove(m_order.begin(), m_order.end(), vertex), m_order.end());
        // Closes the gap in the numbering: removing vertex 1 from the order 0, 3, 1, 2 leaves 0,
        // 3, 2, which becomes 0, 2, 1.
        for (int& other : m_order) other -= other > vertex;
        RemoveVertex(vertex);
    }
}

void CZSubdivCurve::ReverseDirection() {
    CZGeometryAccess access(this, kZGeomWriteTopology | kZGeomReadTopology);
    // The vertices keep their indices; only their sequence turns round. The flag below lets
    // generated curves repeat the reversal when they are rebuilt.
    std::reverse(m_order.begin(), m_order.end());
    m_reversed = !m_reversed;
}

bool CZSubdivCurve::CanSubdivide() {
    CZGeometryAccess access(this, kZGeomReadTopology);
    // One new point between each two neighbours turns n points into 2n - 1: 5000 points give 9999
    // and pass, 5001 give 10001 and don't.
    return 2 * int64_t(GetOrderedVertexCount()) - 1 <= kMaxControlPoints;
}

void CZSubdivCurve::Subdivide(int unused, int enable) {
    if (enable <= 0) return;
    CZGeometryAccess access(this, kEditAccess);
    std::vector<CZVector3> points = GetControlPoints(m_keepsRestPositions);
    if (points.size() < 2) return;
    // Repeating the first point lets the closing segment be divided too.
    if (m_closed) points.push_back(points[0]);
    const std::vector<CZVector3> refined = ZSubdividePolyline(points, m_closed);

    // Every second point is new, between two old ones.
    const std::vector<int> old = m_order;
    std::vector<int> order;
    for (size_t i = 0; i < refined.size(); i++) {
        if (i % 2 == 0) {
            // The repeated first point of a closed curve has no entry in the old order and is
            // dropped here: 3 points go in as 4 and come out as 7, of which 6 are kept. Old
            // vertices stay where they are; only the new points take positions from refined.
            if (i / 2 < old.size()) order.push_back(old[i / 2]);
            continue;
        }
        int vertex = -1;
        AppendControlPoint(refined[i], &vertex);
        if (vertex >= 0) order.push_back(vertex);
    }
    // AppendControlPoint has put the new vertices at the end of m_order; this places them between
    // their neighbours.
    m_order = order;
}

bool CZSubdivCurve::Simplify(const std::vector<int>* vertices, float maxAngle, float percent) {
    if (!(maxAngle >= 0 && maxAngle <= kZPi)) maxAngle = ZFmodF(maxAngle, kZPi);
    if (!(percent > 0)) return false;
    CZGeometryAccess access(this, kEditAccess);

    // Remove every n-th of the control points at which the curve is nearly straight.
    const int every = int(std::min(100 / std::min(percent, 100.0f), 1e9f));
    // Counts the nearly straight points met so far. At 25 percent, the 4th, 8th and so on are
    // removed; at 40 percent, 2.5 is rounded down and every second one goes.
    int flat = 0;
    std::vector<int> removed;
    auto consider = [&](int vertex) {
        const auto found = std::find(m_order.begin(), m_order.end(), vertex);
        const int place = int(found - m_order.begin());
        // The two ends are kept, as they have a neighbour on one side only. A vertex that isn't in
        // the order gets a place past the end and is skipped as well.
        if (place == 0 || place >= GetOrderedVertexCount() - 1) return;
        const CZVector3 here = GetOrderedVertex(place);
        const float angle =
            ZVectorAngle(here - GetOrderedVertex(place - 1), GetOrderedVertex(place + 1) - here);
        // The counter advances only at points that pass the angle test. Removal waits until all
        // points are considered, so each angle is measured on the unchanged curve.
        if (angle <= maxAngle && ++flat % every == 0) removed.push_back(vertex);
    };
    if (vertices) {
        for (int vertex : *vertices) consider(vertex);
    } else {
        // Goes by vertex index, which after insertions can differ from the sequence along the
        // curve.
        for (int vertex = 0; vertex < GetVertexCount(); vertex++) consider(vertex);
    }
    if (removed.empty()) return false;
    RemoveVertices(removed);
    return true;
}

// ---- Drawing

void CZSubdivCurve::Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) {
    const float oldWidth = port->GetLineWidth();
    // With a camera in the default view mode, the line is drawn with the width and material that
    // the port already has.
    if (!options.camera || options.camera->GetViewMode() != kZViewDefault) {
        CZMaterial* material = owner && owner->GetMaterial() ? owner->GetMaterial() : options.defaultMaterial;
        const float width = std::max(1.0f, material ? material->GetOutlineWidth() : 1.0f);
        // An outline width of 2 becomes 2.6 when only edges are drawn; widths under 1 are raised
        // to 1 first.
        port->SetLineWidth(options.edgeOnly ? width * 1.3f : width);
        if (material) material->SetupGL(port, owner ? owner->GetEffectiveTransparency() : 0);
    }
    // Asking for the polyline makes BeginAccess bring m_points up to date before they are drawn.
    CZGeometryAccess access(this, kZGeomReadPositions | kZCurveReadPolyline);
    port->BeginLineStrip();
    for (const CZVector3& point : m_points) port->Vertex(point);
    port->End();
    // The port is shared with other drawing, so its line width is put back.
    port->SetLineWidth(oldWidth);
}
