/*
 * Stores the vertices of a geometry, keeps references to them in step as they come and go, and
 * rebuilds the content when a read finds it out of date. Positions, rest positions and colours are
 * parallel arrays indexed by vertex; the last two may be shorter than the first, so most code
 * checks their size. Work happens between BeginAccess and EndAccess: opening a read may rebuild,
 * and closing a write moves the change counters and marks the cached box, volume and centroid
 * stale. Functions that insert or remove vertices tell the owner and the references, but apart
 * from Clear and the copying functions they leave the counters to the access.
 */
#include "geometry/geometry.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <numeric>

#include "core/status.h"
#include "entity/universe_mgr.h"
#include "geometry/polygon_2d.h"
#include "material/material.h"

static uint8_t ToByte(float channel) {
    // Without the clamp a channel beyond 1 would wrap in the byte: 1.2 gives 306, which would be
    // stored as 50.
    return uint8_t(std::lrint(std::clamp(channel, 0.0f, 1.0f) * 255));
}

CZColorBytes ZColorToBytes(const CZColor& color) {
    return {ToByte(color.r), ToByte(color.g), ToByte(color.b), ToByte(color.a)};
}

CZColor ZColorFromBytes(const CZColorBytes& bytes) {
    return {float(bytes.r) / 255, float(bytes.g) / 255, float(bytes.b) / 255, float(bytes.a) / 255};
}

CZGeometry::~CZGeometry() = default;

void CZGeometry::Reset() {
    m_positions = {};
    m_restPositions = {};
    m_colors = {};
    CZDataMap::Reset();
}

// ---- Accesses

void CZGeometry::BeginAccess(unsigned mode) {
    // Accesses nest, so the modes form a stack. This one is pushed before any rebuild, whose own
    // accesses then open and close above it.
    m_accesses.push_back(mode);

    // Accesses by the builder itself must not start another rebuild.
    if ((mode & kZGeomReadMask) && !m_regenerating && NeedsRegeneration()) Regenerate();
}

void CZGeometry::EndAccess() {
    // An end without a matching begin is ignored.
    if (m_accesses.empty()) return;
    const unsigned mode = m_accesses.back();

    // Count what was written.
    if (mode & (kZGeomWritePositions | kZGeomWriteTopology))
        m_boxStale = m_volumeStale = m_centroidStale = true;
    // Counters move when the access closes, once per access however many vertices were written.
    if (mode & kZGeomWritePositions) m_positionCount++;
    if (mode & kZGeomWriteCreaseAngle) m_normalCount++;
    if (mode & kZGeomWriteTopology) m_topologyCount++;
    if (mode & kZGeomWriteBuildInputs) m_buildInputCount++;
    if (mode & (kZGeomWriteVertexColors | kZGeomWriteFaceColors)) m_colorCount++;
    if (mode & kZGeomWriteUVs) m_uvCount++;
    if (mode & kZGeomWriteRenderModes) m_renderModeCount++;

    // Accesses must close in the reverse order of opening, since the mode counted is that of the
    // latest one.
    m_accesses.pop_back();
}

// ---- Building

bool CZGeometry::IsSwept() const {
    return IsKindOf(kZClassMeshRevolution) || IsKindOf(kZClassMeshExtrusion);
}

bool CZGeometry::HasGenerator() const {
    return FindDriverIndex(kZClassGeometryGenerator, kZNoParam, 0) >= 0;
}

bool CZGeometry::IsStoredFrozen() const {
    // A swept mesh without a generator counts as frozen even though m_frozen is off. The flag
    // itself isn't changed here.
    return m_frozen || (IsSwept() && !HasGenerator());
}

void CZGeometry::Regenerate() {
    // Swept meshes wait for the shapes that they are built from.
    if (m_frozen || IsSwept()) return;
    BeginRegeneration();
    Rebuild();
    EndRegeneration();
}

// This is the way to build swept meshes, which Regenerate skips: the caller passes in the objects
// to build from. Frozen geometry keeps its content here too.
void CZGeometry::RegenerateFromInputs(CZObject* first, CZObject* second) {
    if (m_frozen) return;
    BeginRegeneration();
    BuildFromInputs(first, second);
    EndRegeneration();
}

void CZGeometry::BeginRegeneration() {
    m_regenerating = true;
}

void CZGeometry::EndRegeneration() {
    // Comes while m_regenerating is still on, because syncing opens a read access, which could
    // otherwise start another rebuild from within this one.
    if (m_keepsRestPositions) SyncRestPositions();
    m_regenerating = false;
    m_regenerationForced = false;
    m_regenerationCount++;
    // Comes last, so that the writes of the builder itself are already included in the counts
    // recorded as seen.
    SnapshotCounters();
}

void CZGeometry::SnapshotCounters() {
    m_seenPositionCount = m_positionCount;
    m_seenTopologyCount = m_topologyCount;
    m_seenBuildInputCount = m_buildInputCount;
    m_seenColorCount = m_colorCount;
    m_seenUVCount = m_uvCount;
}

void CZGeometry::SetFrozen(bool on) {
    // Bring the geometry up to date before freezing it, even if it hasn't been read yet.
    if (on && !m_frozen) CZGeometryAccess(this, kZGeomReadTopology).Close();
    // Set only after the access above, since Regenerate does nothing once the flag is on.
    m_frozen = on;
    // Puts the build input count ahead of the one last seen, as if an input had changed while the
    // geometry was frozen.
    if (!on) m_buildInputCount++;
}

void CZGeometry::FreezeIfGenerated() {
    if (IsGenerated() && !m_frozen) SetFrozen(true);
}

// ---- Vertices

void CZGeometry::TellVertexCountChanged(int difference) {
    // The primary owner passes the change on to the groups above it, which count their vertices.
    if (CZEntity* owner = GetFirstOwner()) owner->OnVertexCountChanged(difference);
}

// Call this after the arrays have grown, as the test below compares with the new total. Inserting
// 3 vertices at index 2 of 5 makes 8, so references are shifted by 3 from index 2; inserting 4
// into an empty geometry makes 4, and they are left alone.
void CZGeometry::TellVerticesInserted(int count, int index) {
    TellVertexCountChanged(count);

    // References to later vertices are renumbered. References to an empty geometry wait for its content.
    if (count == GetVertexCount()) return;
    ShiftParamElementRefs(kZParamGeomVertices, index, count);
    ShiftParamElementRefs(kZParamGeomPosition, index, count);
    if (m_hasColors) ShiftParamElementRefs(kZParamGeomVertexColor, index, count);
    if (m_hasUVs) ShiftParamElementRefs(kZParamGeomUV, index, count);
}

int CZGeometry::InsertVertices(int count, int index) {
    const int old = GetVertexCount();
    // An index equal to the old count appends. The sum is made in 64 bits because it could
    // overflow an int before being compared.
    if (count < 0 || index < 0 || index > old || int64_t(old) + count > INT_MAX - 1) return kZFailed;

    m_positions.insert(m_positions.begin() + index, size_t(count), CZVector3());
    if (m_keepsRestPositions) {
        // The rest positions may be fewer than the vertices, for instance when they were never
        // filled in. Clamping appends to what there is: index 10 with 4 stored goes to place 4.
        const size_t place = std::min(size_t(index), m_restPositions.size());
        m_restPositions.insert(m_restPositions.begin() + ptrdiff_t(place), size_t(count), CZVector3());
    }
    if (m_hasColors) {
        CZColor color;
        // New vertices take the colour that the material shows now; a later change of material
        // doesn't alter them.
        GetMaterialColor(&color);
        const size_t place = std::min(size_t(index), m_colors.size());
        m_colors.insert(m_colors.begin() + ptrdiff_t(place), size_t(count), ZColorToBytes(color));
    }

    TellVerticesInserted(count, index);
    return kZDone;
}

int CZGeometry::DuplicateVertex(int vertex, int count, std::vector<int>* copies) {
    copies->clear();
    // The copies go at the end, so the index of the original and all others stay valid. The vertex
    // must exist: it isn't checked here.
    const int first = GetVertexCount();
    const int status = InsertVertices(count, first);
    if (status != kZDone) return status;

    for (int i = first; i < first + count; i++) {
        copies->push_back(i);
        m_positions[i] = m_positions[vertex];
        if (!m_restPositions.empty()) m_restPositions[i] = m_restPositions[vertex];
        if (!m_colors.empty()) m_colors[i] = m_colors[vertex];
    }
    return status;
}

void CZGeometry::NotifyVertexRemoved(int vertex) {
    NotifyParamElementRemoved(kZParamGeomVertices, vertex);
    NotifyParamElementRemoved(kZParamGeomPosition, vertex);
    if (m_hasColors) NotifyParamElementRemoved(kZParamGeomVertexColor, vertex);
    if (m_hasUVs) NotifyParamElementRemoved(kZParamGeomUV, vertex);
}

void CZGeometry::RemoveVertex(int vertex) {
    if (vertex < 0 || vertex >= GetVertexCount()) return;

    // The owner and the references are told first, while the vertex is still in the arrays under
    // its old index.
    TellVertexCountChanged(-1);
    NotifyVertexRemoved(vertex);

    m_positions.erase(m_positions.begin() + vertex);
    if (size_t(vertex) < m_restPositions.size()) m_restPositions.erase(m_restPositions.begin() + vertex);
    if (size_t(vertex) < m_colors.size()) m_colors.erase(m_colors.begin() + vertex);
}

void CZGeometry::FreeVertexData() {
    // An empty geometry has nothing to announce. Otherwise the messages must precede the clearing,
    // which loses the count.
    if (!m_positions.empty()) {
        TellVertexCountChanged(-GetVertexCount());
        NotifyParamRemoved(kZParamGeomVertices);
        NotifyParamRemoved(kZParamGeomPosition);
        if (m_hasColors) NotifyParamRemoved(kZParamGeomVertexColor);
        if (m_hasUVs) NotifyParamRemoved(kZParamGeomUV);
    }
    m_positions.clear();
    m_restPositions.clear();
    m_colors.clear();
}

void CZGeometry::Clear() {
    FreeVertexData();
    m_boxStale = m_volumeStale = m_centroidStale = true;
    m_positionCount++;
    m_topologyCount++;
    m_colorCount++;
    m_uvCount++;
    // The flags are reset after FreeVertexData, which reads those for colours and UVs to decide
    // which references to notify. Clearing also unfreezes the geometry.
    m_hasColors = m_hasUVs = m_keepsRestPositions = m_frozen = m_reversed = false;
}

void CZGeometry::SetVertexPosition(int vertex, const CZVector3& position) {
    if (vertex < 0 || vertex >= GetVertexCount()) return;
    // The rest shape follows, so RestorePositions doesn't undo a move made through this function.
    if (m_keepsRestPositions && size_t(vertex) < m_restPositions.size()) m_restPositions[vertex] = position;
    m_positions[vertex] = position;
}

void CZGeometry::GetRestPosition(int vertex, CZVector3* position) const {
    const bool kept = m_keepsRestPositions && size_t(vertex) < m_restPositions.size();
    *position = kept ? m_restPositions[vertex] : m_positions[vertex];
}

// Tests the vertices in order of index, so among several matches the lowest index wins. Returns -1
// if none is near enough.
int CZGeometry::FindVertex(const CZVector3& point, float tolerance) const {
    for (int i = 0; i < GetVertexCount(); i++)
        if (m_positions[i].NearlyEquals(point, tolerance)) return i;
    return -1;
}

namespace {

// Finds the vertices that are near another one.
class VertexSearch {
public:
    // Sorts the vertices by x, so that those close to each other are close in the list. Vertices without a
    // valid position come last.
    explicit VertexSearch(const std::vector<CZVector3>& positions)
        : m_positions(positions), m_byX(positions.size()), m_placeOf(positions.size()) {
        // Comparing with NaN is false both ways, which would break the ordering that the sort
        // relies on; infinity sorts such vertices last.
        auto key = [&](int i) { return std::isnan(positions[i].x) ? INFINITY : positions[i].x; };
        std::iota(m_byX.begin(), m_byX.end(), 0);
        std::stable_sort(m_byX.begin(), m_byX.end(), [&](int a, int b) { return key(a) < key(b); });
        for (size_t i = 0; i < m_byX.size(); i++) m_placeOf[m_byX[i]] = int(i);
    }

    // Calls a function for every vertex with a higher index that is nearer than the distance on each axis.
    template <class TFunction>
    void ForEachLater(int vertex, float distance, const TFunction& function) const {
        const CZVector3& centre = m_positions[vertex];
        auto visit = [&](int other) {
            if (other > vertex && m_positions[other].NearlyEquals(centre, distance)) function(other);
        };
        const int place = m_placeOf[vertex], count = int(m_byX.size());
        // Walks outwards from the vertex in the sorted list, and stops where the gap in x alone
        // reaches the distance. With x at 0, 1, 1.05 and 3 and a distance of 0.1, the search from
        // 1 visits only 1.05. A NaN makes the comparison false, so it ends the walk as well.
        for (int p = place - 1; p >= 0 && centre.x - m_positions[m_byX[p]].x < distance; p--) visit(m_byX[p]);
        for (int p = place + 1; p < count && m_positions[m_byX[p]].x - centre.x < distance; p++)
            visit(m_byX[p]);
    }

private:
    // Only a reference: the positions must outlive the search and stay unchanged, or the order no
    // longer fits them.
    const std::vector<CZVector3>& m_positions;
    std::vector<int> m_byX;
    std::vector<int> m_placeOf;
};

}  // namespace

// Merges vertices close to each other and fills map with the new index of each old one. If 1 and 3
// of five vertices merge, map becomes 0, 1, 2, 1, 3 and removed is 1. When there is nothing to do,
// map leaves every index as it was. A negative tolerance asks for that of the framework.
int CZGeometry::MergeVertices(float tolerance, int* removed, std::vector<int>* map) {
    const int count = GetVertexCount();
    *removed = 0;
    map->resize(size_t(count));
    std::iota(map->begin(), map->end(), 0);

    // The tolerance is a fraction of the largest edge of the box.
    if (tolerance < 0) tolerance = GetFramework() ? GetFramework()->GetMergeTolerance() : -1;
    // Written as a negation so that NaN is refused too, along with the -1 used when there is no
    // framework.
    if (!(tolerance >= 0)) return kZNothingToDo;
    const CZVector3 size = GetBoundingBox().GetSize();
    // With a box of 2 by 1 by 4, a tolerance of 0.01 gives a distance of 0.04. A distance of 0
    // merges nothing, not even coinciding vertices, since the search asks for gaps below it.
    const float distance = tolerance * std::max({size.x, size.y, size.z});

    // Each remaining vertex absorbs the later ones near its old position.
    const std::vector<CZVector3> old = m_positions;
    // Searches a copy, because SetToMean moves vertices during the loop. Groups thus don't grow in
    // chains: with x at 0, 0.8 and 1.6 and a distance of 1, the first absorbs the second and the
    // third remains.
    const VertexSearch search(old);
    std::vector<bool> merged(size_t(count), false);
    std::vector<int> group;
    for (int i = 0; i < count; i++) {
        if (merged[i]) {
            // At each vertex, removed holds how many before it have gone, which is how far its
            // index moves down.
            ++*removed;
            continue;
        }
        (*map)[i] -= *removed;
        group.assign(1, i);
        search.ForEachLater(i, distance, [&](int j) {
            if (!merged[j]) group.push_back(j);
        });
        if (group.size() == 1) continue;
        // The search yields vertices in order of x. Sorted by index, i comes first, as only later
        // ones are added, so the loop below can start at 1 to mark those absorbed.
        std::sort(group.begin(), group.end());
        SetToMean(i, group, old);
        for (size_t k = 1; k < group.size(); k++) {
            merged[group[k]] = true;
            (*map)[group[k]] = (*map)[i];
        }
    }
    if (*removed == 0) return kZNothingToDo;
    RemoveMerged(merged, *removed);
    return kZDone;
}

// Gives a vertex the mean position and colour of a group.
void CZGeometry::SetToMean(int vertex, const std::vector<int>& group,
                           const std::vector<CZVector3>& positions) {
    const float count = float(group.size());
    CZVector3 sum = positions[group[0]];
    for (size_t i = 1; i < group.size(); i++) sum += positions[group[i]];
    m_positions[vertex] = sum * (1 / count);

    if (!m_hasColors || m_colors.size() != m_positions.size()) return;
    float red = 0, green = 0, blue = 0;
    // Colours can be read in place: a vertex belongs to one group only, so none of these has been
    // overwritten by an earlier mean.
    for (int i : group) {
        red += m_colors[i].r;
        green += m_colors[i].g;
        blue += m_colors[i].b;
    }
    m_colors[vertex] = {uint8_t(std::lrint(red / count)), uint8_t(std::lrint(green / count)),
                        uint8_t(std::lrint(blue / count)), 255};
}

void CZGeometry::RemoveMerged(const std::vector<bool>& merged, int count) {
    TellVertexCountChanged(-count);
    // Runs from the last to the first, so that announcing one removal doesn't change the index of
    // those still to be announced.
    for (int i = GetVertexCount() - 1; i >= 0; i--)
        if (merged[i]) NotifyVertexRemoved(i);
    auto compact = [&merged](auto* values) {
        // An array that isn't filled for every vertex is left as it is, since its entries can't be
        // matched with the marks.
        if (values->size() != merged.size()) return;
        // Compacts in place in a single pass and keeps the order. The write place never passes the
        // read place, so no value is lost.
        size_t kept = 0;
        for (size_t i = 0; i < merged.size(); i++)
            if (!merged[i]) (*values)[kept++] = (*values)[i];
        values->resize(kept);
    };
    compact(&m_positions);
    compact(&m_restPositions);
    compact(&m_colors);
}

// ---- Colours and texture coordinates

void CZGeometry::GetVertexColor(int vertex, CZColor* color) const {
    const bool present = m_hasColors && vertex >= 0 && size_t(vertex) < m_colors.size();
    *color = present ? ZColorFromBytes(m_colors[vertex]) : CZColor(0, 0, 0, 1);
}

void CZGeometry::SetVertexColor(int vertex, const CZColor& color) {
    if (!m_hasColors || vertex < 0 || size_t(vertex) >= m_colors.size()) return;
    m_colors[vertex] = ZColorToBytes(color);
}

void CZGeometry::AllocateVertexColors() {
    if (m_hasColors) return;
    m_hasColors = true;
    CZColor color;
    GetMaterialColor(&color);
    // Fills in only the missing entries, with the colour of the material.
    m_colors.resize(m_positions.size(), ZColorToBytes(color));
}

void CZGeometry::FreeVertexColors() {
    if (!m_hasColors) return;
    m_hasColors = false;
    m_colors = {};
    if (!m_positions.empty()) NotifyParamRemoved(kZParamGeomVertexColor);
}

void CZGeometry::ClearUVFlag() {
    m_hasUVs = false;
    if (!m_positions.empty()) NotifyParamRemoved(kZParamGeomUV);
}

// ---- The rest shape

void CZGeometry::StoreRestPositions() {
    m_keepsRestPositions = true;
    // Opened before the copy because it may rebuild the geometry, and the rest shape has to be
    // taken from the result.
    CZGeometryAccess access(this, kZGeomReadPositions);
    m_restPositions = m_positions;
}

void CZGeometry::ReleaseRestPositions() {
    m_keepsRestPositions = false;
    m_restPositions = {};
}

void CZGeometry::RestorePositions() {
    // Restores only if every vertex has a rest position; otherwise the current shape stays.
    if (m_positions.empty() || m_restPositions.size() != m_positions.size()) return;
    CZGeometryAccess access(this, kZGeomWritePositions);
    std::copy(m_restPositions.begin(), m_restPositions.end(), m_positions.begin());
}

void CZGeometry::SyncRestPositions() {
    if (m_positions.empty() || m_restPositions.size() != m_positions.size()) return;
    CZGeometryAccess access(this, kZGeomReadPositions);
    std::copy(m_positions.begin(), m_positions.end(), m_restPositions.begin());
}

// ---- Measures

void CZGeometry::UpdateBoundingBox() {
    m_box.Clear();
    if (!m_positions.empty()) {
        // Starts from the first vertex rather than from the cleared box, so the result spans just
        // the vertices. Without vertices the box stays cleared.
        m_box = CZBox3D(m_positions[0], m_positions[0]);
        for (const CZVector3& p : m_positions) m_box.ExtendXYZ(p.x, p.y, p.z);
    }
    m_boxStale = false;
}

void CZGeometry::UpdateVolume() {
    if (m_boxStale) UpdateBoundingBox();
    const CZVector3 size = m_box.max - m_box.min;
    // This is the volume of the bounding box, not of the shape within: a box of 2 by 3 by 4 gives
    // 24, and a flat geometry gives 0.
    m_volume = std::abs(size.x) * std::abs(size.y) * std::abs(size.z);
    m_volumeStale = false;
}

void CZGeometry::UpdateCentroid() {
    ZPointsCentroid(GetVertexCount(), m_positions.data(), &m_centroid);
    m_centroidStale = false;
}

const CZBox3D& CZGeometry::GetBoundingBox() {
    // The access comes before the test of the stale flag, as it may rebuild the geometry and so
    // set that flag. GetVolume and GetCentroid depend on the same order.
    CZGeometryAccess access(this, kZGeomReadPositions);
    if (m_boxStale) UpdateBoundingBox();
    return m_box;
}

float CZGeometry::GetVolume() {
    CZGeometryAccess access(this, kZGeomReadPositions);
    if (m_volumeStale) UpdateVolume();
    return m_volume;
}

void CZGeometry::GetCentroid(CZVector3* centroid) {
    CZGeometryAccess access(this, kZGeomReadPositions);
    if (m_centroidStale) UpdateCentroid();
    *centroid = m_centroid;
}

// Returns whether the vertices lie in one plane. The normal can be set even when the result is
// false, for an outline that isn't flat.
bool CZGeometry::ComputePolygonNormal(CZVector3* normal) {
    *normal = CZVector3();
    CZGeometryAccess access(this, kZGeomReadPositions);
    const int count = GetVertexCount();
    if (count < 3) return false;

    // The first edge from vertex 0 that isn't nearly zero, and the last vertex that spans an area with it.
    const CZVector3& origin = m_positions[0];
    int first = 1;
    while (first < count && (m_positions[first] - origin).IsNearlyZero(0.01f)) first++;
    if (first == count) return false;
    const CZVector3 edge = m_positions[first] - origin;
    for (int i = count - 1; i > 0; i--) {
        // For a unit square (0,0), (1,0), (1,1), (0,1) the edge is (1,0,0) and the last vertex
        // gives (0,1,0). Products no longer than 0.1 are passed over, as nearly parallel
        // directions give an unreliable normal.
        normal->SetCross(edge, m_positions[i] - origin);
        if (normal->LengthSquared() > 0.01f) break;
    }
    normal->Normalize();

    // Whether the others lie in the plane.
    for (int i = count - 2; i >= 2; i--) {
        CZVector3 direction = m_positions[i] - origin;
        // Normalizing makes this a test of the angle, not of the distance: a vertex 10 units away
        // may lie almost 0.1 off the plane. A triangle has no vertex left to test.
        direction.Normalize();
        if (std::abs(direction.Dot(*normal)) >= 0.01f) return false;
    }
    return true;
}

// ---- The material

CZMaterial* CZGeometry::GetMaterial() const {
    CZMaterial* material = nullptr;
    bool found = false;
    for (int i = 0; i < GetOwnerCount(); i++) {
        const CZEntity* owner = GetOwner(i);
        if (!owner->IsKindOf(kZClassShape)) continue;
        CZMaterial* other = owner->GetMaterial();
        // Shapes that disagree, including one with a material and one without, lead to the default
        // material. The found flag tells a first shape without a material from no shape at all.
        if (found && other != material) {
            material = nullptr;
            break;
        }
        material = other;
        found = true;
    }
    if (material) return material;
    return GetFramework() ? GetFramework()->GetDefaultMaterial() : nullptr;
}

void CZGeometry::GetMaterialColor(CZColor* color) const {
    const CZMaterial* material = GetMaterial();
    *color = material ? material->GetActiveColor() : CZColor(0.7f, 0.7f, 0.7f, 1);
}

// ---- Copies

void CZGeometry::CopyGeometryData(const CZGeometry& source) {
    if (this == &source) return;

    // Copying counts as inserting the source's vertices.
    const int old = GetVertexCount();
    // The owner hears of the old vertices leaving and then of the new ones: replacing 10 by 4
    // reports -10 and +4. As the new count equals the total, no references are shifted.
    if (old > 0) TellVertexCountChanged(-old);
    m_positions = source.m_positions;
    m_restPositions = source.m_restPositions;
    m_colors = source.m_colors;
    if (!m_positions.empty()) TellVerticesInserted(GetVertexCount(), 0);

    m_box = source.m_box;
    m_volume = source.m_volume;
    m_centroid = source.m_centroid;
    m_hasColors = source.m_hasColors;
    m_hasUVs = source.m_hasUVs;
    m_keepsRestPositions = source.m_keepsRestPositions;
    m_frozen = source.m_frozen;
    m_reversed = source.m_reversed;
    // The stale flags travel with the cached measures, so a value that was out of date in the
    // source is recomputed here as well.
    m_boxStale = source.m_boxStale;
    m_volumeStale = source.m_volumeStale;
    m_centroidStale = source.m_centroidStale;

    // Move the counters so that observers see a change. A rebuild is only needed if the source is due for one
    // itself.
    m_regenerationForced = source.m_regenerationForced || (source.NeedsRegeneration() && !source.IsSwept());
    m_positionCount++;
    m_normalCount++;
    m_topologyCount++;
    m_buildInputCount++;
    m_colorCount++;
    m_uvCount++;
    m_renderModeCount++;
    // Recorded after the increments, so that these don't look like changed inputs of this
    // geometry.
    SnapshotCounters();
}

void CZGeometry::CopyGeometryFrom(CZGeometry* source) {
    CopyBaseDataFrom(source);
    CopyGeometryData(*source);
}

void CZGeometry::CopyEntityDataFrom(CZEntity* source) {
    CZDataMap::CopyEntityDataFrom(source);
    // The cast is unchecked, so the source must be a geometry.
    CopyGeometryData(*static_cast<CZGeometry*>(source));
}
