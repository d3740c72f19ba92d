// The stream record of geometries.
//
// A byte of flags tells which data follows. Generated geometries that aren't frozen carry no vertices: they
// build themselves again after loading.
#include "core/persist_context.h"
#include "core/status.h"
#include "geometry/geometry.h"

static_assert(sizeof(CZVector3) == 12 && sizeof(CZColorBytes) == 4, "arrays are read and written whole");

// Streams up to version 5.0.103 interleave the attributes of each vertex, while later ones store
// whole arrays.
bool CZGeometry::HasOldRecords(const CZPersistContext& stream) {
    return stream.IsVersionAtMost(5, 0, 103);
}

bool CZGeometry::IsContentStreamedLater(const CZOStream& stream) const {
    return stream.GetMode() == kZStreamFile && SupportsStreamMode(kZUpdateStreamMode);
}

int CZGeometry::WriteData(CZOStream& stream) {
    const int status = CZDataMap::WriteData(stream);
    return ZFailed(status) ? status : WriteRecord(stream);
}

// Shared by WriteData, which puts the base data in front, and WriteModeData, which writes this
// record alone. ReadRecord must take the fields in the same order.
int CZGeometry::WriteRecord(CZOStream& stream) {
    // Opening the access carries out a pending rebuild, so the flags and the count below describe
    // the finished geometry.
    CZGeometryAccess access(this, kZGeomReadPositions | kZGeomReadTopology | kZGeomReadVertexColors |
                                      kZGeomReadUVs | kZGeomReadFaceColors);

    const bool frozen = IsStoredFrozen();
    // A generated geometry that isn't frozen stops after the flags, and the reader then marks it
    // for a rebuild. Frozen or plain geometries write their vertices.
    const bool hasData = frozen || !IsGenerated();
    int status = stream.WriteBools6(m_hasColors, m_hasUVs, m_keepsRestPositions, frozen, m_reversed, hasData);
    if (ZFailed(status) || !hasData) return status;

    status = stream.WriteLong(GetVertexCount());
    if (ZFailed(status)) return status;

    // A deformed geometry stores its rest shape.
    const bool hasRest = m_keepsRestPositions && m_restPositions.size() == m_positions.size();
    const std::vector<CZVector3>& positions = hasRest ? m_restPositions : m_positions;
    status = stream.WriteBytes(positions.data(), int64_t(positions.size()) * 12);
    if (ZFailed(status) || !m_hasColors) return status;

    // The reader expects exactly one colour per vertex, so a copy is brought to that length. With
    // 8 vertices, 32 bytes are written whatever the length of m_colors.
    std::vector<CZColorBytes> colors = m_colors;
    colors.resize(m_positions.size());
    return stream.WriteBytes(colors.data(), int64_t(colors.size()) * 4);
}

int CZGeometry::ReadData(CZIStream& stream) {
    const int status = CZDataMap::ReadData(stream);
    return ZFailed(status) ? status : ReadRecord(stream, nullptr, false);
}

int CZGeometry::ReadVertexCount(CZIStream& stream, int vertexSize, int* count) {
    const int status = stream.ReadCount(vertexSize, count);
    if (ZFailed(status)) return status;
    // Counts from 268,435,456 upwards are refused. Below that, even 16 bytes per vertex stay under
    // 4 GB.
    return *count >= 1 << 28 ? stream.Fail() : kZDone;
}

// Sets whether the next read access must build the geometry.
void CZGeometry::MarkForRebuild(bool due) {
    // Raising the counter makes it differ from m_seenBuildInputCount, so NeedsRegeneration returns
    // true unless the geometry is frozen. In the other case only a forced rebuild is cancelled; a
    // difference between the counters remains.
    if (due)
        m_buildInputCount++;
    else
        m_regenerationForced = false;
}

// Replaces the vertices by new ones.
bool CZGeometry::StartVertices(int count) {
    // The flags for colours and rest positions stay off while vertices are inserted; the readers
    // set them once the data has arrived. Zero vertices succeed without an insertion, and false
    // means that InsertVertices refused the count.
    if (!m_positions.empty()) FreeVertexData();
    m_hasColors = m_keepsRestPositions = false;
    m_boxStale = m_volumeStale = m_centroidStale = true;
    m_positionCount++;
    return count == 0 || InsertVertices(count, 0) == kZDone;
}

int CZGeometry::ReadRecord(CZIStream& stream, std::vector<CZVector2>* uvs, bool modeRecord) {
    if (HasOldRecords(stream)) return ReadOldRecord(stream, uvs, modeRecord);

    bool hasColors, hasUVs, keepsRest, frozen, reversed, hasData;
    int status = stream.ReadBools6(&hasColors, &hasUVs, &keepsRest, &frozen, &reversed, &hasData);
    if (ZFailed(status)) return status;
    m_frozen = frozen;
    m_reversed = reversed;
    // Only a frozen geometry that brings its own data needs no rebuild. This uses the frozen flag
    // just read, so it has to follow that assignment.
    MarkForRebuild(!hasData || !m_frozen);

    if (hasData) {
        int count = 0;
        // A vertex takes 12 bytes for its position and 4 more for its colour, so 100 coloured
        // vertices need 1600 bytes.
        status = ReadVertexCount(stream, hasColors ? 16 : 12, &count);
        if (ZFailed(status)) return status;

        if (!StartVertices(count)) return stream.Fail();
        status = stream.ReadBytes(m_positions.data(), int64_t(count) * 12);
        if (ZFailed(status)) return status;
        if (hasColors) {
            m_colors.resize(size_t(count));
            status = stream.ReadBytes(m_colors.data(), int64_t(count) * 4);
            if (ZFailed(status)) return status;
        }
    }

    // Set only after the arrays were read, since StartVertices clears two of these flags. A failed
    // read returns earlier and leaves those two off.
    m_hasColors = hasColors;
    m_hasUVs = hasUVs;
    m_keepsRestPositions = keepsRest;
    // The writer stored the rest shape if it had one, so the current shape starts out equal to it
    // until a deformer runs.
    if (keepsRest) m_restPositions = m_positions;
    return kZDone;
}

int CZGeometry::ReadOldRecord(CZIStream& stream, std::vector<CZVector2>* uvs, bool modeRecord) {
    // In mode records the last flag is missing.
    bool unused, hasColors, hasUVs, keepsRest, frozen, reversed, hasData;
    int status = modeRecord ? stream.ReadBools6(&unused, &hasColors, &hasUVs, &keepsRest, &frozen, &reversed)
                            : stream.ReadBools7(&unused, &hasColors, &hasUVs, &keepsRest, &frozen, &reversed,
                                                &hasData);
    if (ZFailed(status)) return status;
    // The missing flag is derived by the same rule that WriteRecord uses.
    if (modeRecord) hasData = frozen || !IsGenerated();
    m_frozen = frozen;
    m_reversed = reversed;
    MarkForRebuild(!hasData || !m_frozen);

    if (hasData) {
        int count = 0;
        // Here a colour is four floats and texture coordinates are two, so a vertex with both
        // takes 12 + 16 + 8 = 36 bytes.
        status = ReadVertexCount(stream, 12 + (hasColors ? 16 : 0) + (hasUVs ? 8 : 0), &count);
        if (ZFailed(status)) return status;

        if (!StartVertices(count)) return stream.Fail();
        if (hasColors) m_colors.resize(size_t(count));
        // Emptied only when vertices follow; a record without data leaves the caller's list as it
        // was.
        if (uvs) uvs->clear();

        // In this format, the attributes of each vertex are stored together.
        for (int i = 0; i < count; i++) {
            status = m_positions[i].Read(stream);
            if (hasColors && !ZFailed(status)) {
                CZColor color;
                status = color.Read(stream);
                m_colors[i] = ZColorToBytes(color);
            }
            // The coordinates are read even when nobody wants them, because the next vertex starts
            // right behind them.
            if (hasUVs && !ZFailed(status)) {
                CZVector2 uv;
                status = uv.Read(stream);
                if (uvs) uvs->push_back(uv);
            }
            if (ZFailed(status)) return status;
        }
    }

    m_hasColors = hasColors;
    m_hasUVs = hasUVs;
    m_keepsRestPositions = keepsRest;
    if (keepsRest) m_restPositions = m_positions;
    return kZDone;
}

int CZGeometry::WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) {
    // Other modes have no record here, which is reported as nothing to do rather than as an error.
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    if (keepUncompressed) *keepUncompressed = false;
    return WriteRecord(stream);
}

int CZGeometry::ReadModeData(CZIStream& stream, int mode) {
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    // The old rest shape belongs to the vertices about to be replaced, so it is released first.
    ReleaseRestPositions();
    const int status = ReadRecord(stream, nullptr, true);
    // StartVertices counts only the change of positions. Users that watch the topology learn of
    // the new vertices through this counter.
    if (!ZFailed(status)) m_topologyCount++;
    return status;
}
