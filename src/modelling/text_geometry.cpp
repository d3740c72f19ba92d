/*
 * Shows a text as a mesh of flat or extruded letters or, if m_is2D is set, as a picture laid over
 * the view. For letters, Rebuild gets the outlines, flattens them, joins their holes and lets
 * AddCharacter place them one by one. For the picture, CreateImage renders the text, and Draw and
 * UpdateBoundingBox find its place through GetAnchor. Outlines can be stored in the stream with
 * the text, in which case a rebuild can do without the font.
 */
#include "modelling/text_geometry.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "core/persist_context.h"
#include "core/status.h"
#include "entity/camera_options.h"
#include "entity/universe_mgr.h"
#include "geometry/glyph_font.h"
#include "image/text_image.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/object.h"

// The font height from which the outlines are taken. Letters are scaled to a height of 1.
constexpr int kFontHeight = 2048;
constexpr int64_t kMostTriangles = 4000000;
// The time to join holes and fill outlines grows with the square of their size. Ornamental letters have some
// thousand points.
constexpr size_t kMostNodesInLetter = 20000;

static bool IsTooLarge(const CZGlyphOutline& letter) {
    // The contours count together, because holes are later joined to the contours around them.
    size_t nodes = 0;
    for (const CZGlyphContour& contour : letter.GetContours()) nodes += contour.nodes.size();
    return nodes > kMostNodesInLetter;
}

CZTextGeom::CZTextGeom() = default;
CZTextGeom::~CZTextGeom() = default;

void CZTextGeom::Reset() {
    m_text.Clear();
    m_font.Clear();
    // Cleared here without a condition, whereas FreeVertexData keeps the outlines during a
    // rebuild.
    m_outlines.clear();
    m_image.reset();
    CZMeshSurface::Reset();
}

void CZTextGeom::ClearCustomParams() {
    m_text.Clear();
    m_font.Clear();
    m_outlines.clear();
    m_image.reset();
    CZMeshSurface::ClearCustomParams();
}

void CZTextGeom::FreeVertexData() {
    // A rebuild reuses the existing outlines: the font may be missing on this machine.
    if (!m_regenerating) m_outlines.clear();
    m_image.reset();
    CZMeshSurface::FreeVertexData();
}

void CZTextGeom::CopyEntityDataFrom(CZEntity* source) {
    CZMeshSurface::CopyEntityDataFrom(source);
    CopyTextData(*static_cast<CZTextGeom*>(source));
}

void CZTextGeom::CopyFrom(CZEntity* source) {
    CZMeshSurface::CopyFrom(source);
    CopyTextData(*static_cast<CZTextGeom*>(source));
}

// Both callers cast without a check, so the source must be a text as well.
void CZTextGeom::CopyTextData(const CZTextGeom& source) {
    m_font = source.m_font;
    m_text = source.m_text;
    m_style = source.m_style;
    m_imageSize = source.m_imageSize;
    m_is2D = source.m_is2D;
    m_extruded = source.m_extruded;
    m_flatteningDistance = source.m_flatteningDistance;
    m_attached = source.m_attached;
    m_overlayDepth = source.m_overlayDepth;
    m_screenPosition = source.m_screenPosition;
    m_depth = source.m_depth;
    m_storeOutlines = source.m_storeOutlines;
    m_layer = source.m_layer;
    m_color = source.m_color;
    m_alignment = source.m_alignment;
    m_scalesWithView = source.m_scalesWithView;
    m_lastViewHeight = source.m_lastViewHeight;
    m_outlinesPresent = source.m_outlinesPresent;
    m_outlines = source.m_outlines;
    // The picture is rendered anew rather than shared, which needs the settings copied above.
    if (m_is2D) CreateImage();
}

void CZTextGeom::SetAll(const char* text, const char* font, int style, int imageSize, bool is2D) {
    MarkLoaded();
    SetParamString(kZParamTextFont, 0, font);
    SetStyle(style);
    SetImageSize(imageSize);
    SetText(text);
    // The mode is assigned directly, so the picture or mesh that belongs to it must be made here,
    // once text, font, style and size are set.
    m_is2D = is2D;
    if (m_is2D)
        CreateImage();
    else
        Regenerate();
}

// ---- Solid letters

void CZTextGeom::LoadOutlines() {
    // If the font can't be created, the list stays empty. Rebuild then finds that its size differs
    // from the text length and builds nothing.
    m_outlines.clear();
    CZGlyphFont font;
    if (ZFailed(ZCreateOutlineFont(&font, m_font.c_str(), m_style, kFontHeight, false))) return;
    m_outlines.resize(size_t(m_text.GetLength()));
    // A char may be signed: without the cast, the byte 233 could reach the font as -23.
    for (int i = 0; i < m_text.GetLength(); i++)
        ZGetGlyphPolygons(&font, static_cast<unsigned char>(m_text.CharAt(i)), 1.0f / kFontHeight,
                          &m_outlines[i]);
}

void CZTextGeom::Rebuild() {
    if (m_is2D) return;
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    // While m_regenerating is set, this leaves the outlines alone. Otherwise it clears them, and
    // they are taken from the font again below.
    FreeVertexData();
    const size_t length = size_t(m_text.GetLength());
    // Equal numbers are taken for a match. A change to another text of the same length, or to
    // another font or style, must therefore clear m_outlines beforehand.
    if (m_outlines.size() != length) LoadOutlines();
    if (length == 0 || m_outlines.size() != length) return;

    // Make polygons of the outlines.
    const float tolerance = (m_flatteningDistance > 0 ? m_flatteningDistance : 1) / kFontHeight;
    std::vector<CZGlyphOutline> letters(length);
    int64_t points = 0, triangles = 0;
    for (size_t i = 0; i < length; i++) {
        // Tested before flattening to avoid the work, and again afterwards because curves turn
        // into many more nodes.
        if (IsTooLarge(m_outlines[i])) return;
        // The outlines have a height of 1, so the tolerance is a fraction of it: a distance of 13
        // font units is 13 / 2048, about 0.0063. Zero or less counts as 1 unit.
        ZFlattenGlyphOutline(m_outlines[i], tolerance, &letters[i]);
        if (IsTooLarge(letters[i])) return;
        ZBridgeGlyphHoles(&letters[i]);
        for (const CZGlyphContour& contour : letters[i].GetContours()) {
            points += int64_t(contour.nodes.size());
            // A polygon with k corners is filled by k - 2 triangles.
            triangles += int64_t(contour.nodes.size()) - 2;
        }
    }
    if (m_extruded) {
        // Two caps, and two triangles for each edge of the side walls. A square with 4 points and
        // 2 triangles becomes a box with 2 * 2 + 2 * 4 = 12 triangles and 8 vertices. The
        // triangles come first, as they need the points of a single cap.
        triangles = 2 * triangles + 2 * points;
        points *= 2;
    }
    if (triangles > kMostTriangles || !ReserveGenerated(triangles)) return;
    if (InsertVertices(int(points), 0) != kZDone) return;

    // Place the letters one after the other.
    BeginTopology(int(triangles));
    CZVector3 pen;
    int firstVertex = 0;
    for (const CZGlyphOutline& letter : letters) {
        // Moves firstVertex on by the vertices it uses. Their sum must equal the number inserted
        // above, so both places have to count alike.
        AddCharacter(letter, pen, &firstVertex);
        pen += CZVector3(letter.GetAdvance().x, letter.GetAdvance().y, 0);
    }
    EndTopology();
}

void CZTextGeom::AddCharacter(const CZGlyphOutline& outline, const CZVector3& pen, int* firstVertex) {
    // Letters whose outer contour runs clockwise are flipped, so that faces point the same way for
    // either kind of font.
    const bool flip = !outline.IsOuterCounterClockwise();
    for (const CZGlyphContour& contour : outline.GetContours()) {
        const int first = *firstVertex, count = int(contour.nodes.size());
        *firstVertex += m_extruded ? 2 * count : count;

        // The front cap, and behind it the back one.
        for (int side = 0; side < (m_extruded ? 2 : 1); side++) {
            std::vector<int> corners;
            for (const CZGlyphNode& node : contour.nodes) {
                const int vertex = first + side * count + int(corners.size());
                SetVertexPosition(vertex, pen + CZVector3(node.point.x, node.point.y, side ? -m_depth : 0));
                corners.push_back(vertex);
            }
            AddPolygon(corners.data(), count, {0, 0, -1}, side ? !flip : flip);
        }
        for (int k = 0; k < count && m_extruded; k++) {
            const int next = (k + 1) % count;
            // Joins front and back across one edge. With first = 10 and count = 4, the front is 10
            // to 13 and the back 14 to 17; the last edge, k = 3, gives 13, 17, 14, 10.
            const int corners[4] = {first + k, first + count + k, first + count + next, first + next};
            AddQuad(corners, flip, true);
        }
    }
}

// ---- The picture in 2D mode

float CZTextGeom::GetViewScale() {
    // A picture size of 20 becomes 40 in a view 600 high, and stays 20 if scaling is off or no
    // view is active.
    constexpr float kPlainViewHeight = 300;
    const IZGraphPort3D* port = GetFramework() ? GetFramework()->GetActiveGraphPort() : nullptr;
    if (!m_scalesWithView || !port) return 1;
    // Zero means that no height has been noted yet. Afterwards Draw keeps the value up to date and
    // renders the picture again when it changes.
    if (m_lastViewHeight == 0) m_lastViewHeight = port->GetHeight();
    return float(m_lastViewHeight) / kPlainViewHeight;
}

void CZTextGeom::CreateImage() {
    constexpr float kLargestSize = 1 << 20;
    // Adding 0.5 rounds to the nearest whole size, so 24.8 gives 25. The limits apply before the
    // conversion, since a float beyond the range of int has no defined result.
    const float size = std::clamp(float(m_imageSize) * GetViewScale() + 0.5f, 0.0f, kLargestSize);
    m_image = std::make_unique<CZTextImage>();
    if (ZFailed(m_image->Set(m_font.c_str(), m_style, int(size), m_text.c_str(), kZPixelRGBA)))
        m_image.reset();
    MarkBoundingBoxStale();
}

// Gives the left end of the baseline, in coordinates from -1 to 1 across the view; a screen
// position of 0.5 becomes 0. The alignment moves it left by half picture widths: a picture 200
// wide in a view of 800 spans 0.5, and alignment 1 shifts it by 0.25, which centres it. m_image
// must exist.
CZVector2 CZTextGeom::GetAnchor(const IZGraphPort3D* port) const {
    CZVector2 anchor(2 * m_screenPosition.x - 1, 2 * m_screenPosition.y - 1);
    if (m_attached) {
        CZCamera* camera = GetFramework() ? GetFramework()->GetRenderingCamera() : nullptr;
        const CZFullKS* state = ZGetOwnerKS(*this);
        CZVector3 place;
        if (camera && state) camera->ToNormalizedViewCoords(state->GetPosition(), &place);
        anchor = {place.x, place.y};
    }
    // In these coordinates, the view is 2 wide.
    anchor.x -= float(m_alignment) * float(m_image->GetWidth()) / float(std::max(port->GetWidth(), 1));
    return anchor;
}

void CZTextGeom::UpdateBoundingBox() {
    if (!m_is2D) {
        CZMeshSurface::UpdateBoundingBox();
        return;
    }
    const IZGraphPort3D* port = GetFramework() ? GetFramework()->GetActiveGraphPort() : nullptr;
    // Without a view or a picture, the box stays marked as stale, so a later call tries again.
    if (!m_boxStale || !port || !m_image) return;
    // The view is 2 units wide and high, whatever its size in pixels. The lower limit of 1
    // prevents a division by zero.
    const float perPixelX = 2.0f / float(std::max(port->GetWidth(), 1));
    const float perPixelY = 2.0f / float(std::max(port->GetHeight(), 1));
    const CZVector2 anchor = GetAnchor(port);
    const float bottom = anchor.y - float(m_image->GetBaselineY()) * perPixelY;
    m_box = CZBox3D({anchor.x, bottom, m_overlayDepth},
                    {anchor.x + float(m_image->GetWidth()) * perPixelX,
                     bottom + float(m_image->GetHeight()) * perPixelY, m_overlayDepth});
    m_boxStale = false;
}

void CZTextGeom::Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_is2D) {
        CZMeshSurface::Draw(owner, options, port);
        return;
    }
    if (!m_image || !m_image->GetPixels()) return;
    if (options.camera && !options.camera->IsInWorld()) return;
    const CZCamera* camera = GetFramework() ? GetFramework()->GetRenderingCamera() : nullptr;
    const CZFullKS* state = ZGetOwnerKS(*this);
    // Projecting a point behind the camera would still give a place in the view, and the text
    // would appear there.
    if (m_attached && camera && state && camera->IsBehind(state->GetPosition())) return;

    if (options.passIndex != 0 || options.edgeOnly) {
        // Draw a plain rectangle at the current place of the text.
        if (m_attached) MarkBoundingBoxStale();
        const CZBox3D& box = GetBoundingBox();
        port->BeginTriangleFan();
        port->Vertex({box.min.x, box.min.y, box.min.z});
        port->Vertex({box.max.x, box.min.y, box.min.z});
        port->Vertex({box.max.x, box.max.y, box.min.z});
        port->Vertex({box.min.x, box.max.y, box.min.z});
        port->End();
        return;
    }

    // The new height must be stored first, because CreateImage reads it through GetViewScale.
    if (m_scalesWithView && port->GetHeight() != m_lastViewHeight) {
        m_lastViewHeight = port->GetHeight();
        CreateImage();
        if (!m_image) return;
    }
    const CZVector2 anchor = GetAnchor(port);
    port->SetColor(m_color);

    // The transparent part of the picture must not hide objects that are drawn later.
    const bool wroteDepth = port->IsDepthWrite();
    port->DisableDepthWrite();
    ZDrawImageRecord(port, m_image.get(), anchor.x, anchor.y, m_overlayDepth, true);
    if (wroteDepth) port->EnableDepthWrite();
}

// ---- Stream

int CZTextGeom::WriteOutlines(CZOStream& stream) const {
    int status = stream.WriteLong(int(m_outlines.size()));
    for (const CZGlyphOutline& outline : m_outlines) status = outline.Write(stream);
    return status;
}

int CZTextGeom::ReadOutlines(CZIStream& stream) {
    constexpr int kSmallestOutline = 13;
    m_outlines.clear();
    int count = 0;
    int status = stream.ReadCount(kSmallestOutline, &count);
    if (ZFailed(status)) return status;
    m_outlines.resize(size_t(count));
    for (int i = 0; i < count && !ZFailed(status); i++) status = m_outlines[i].Read(stream);
    // The list already has its full size, so after a failure it could pass for complete in
    // Rebuild, which compares sizes.
    if (ZFailed(status)) m_outlines.clear();
    return status;
}

int CZTextGeom::WriteData(CZOStream& stream) {
    const int status = CZMeshSurface::WriteData(stream);
    if (ZFailed(status)) return status;
    m_font.Write(stream);
    stream.WriteBoundedValue(4, unsigned(m_style));
    stream.WriteLong(m_imageSize);
    m_text.Write(stream);
    stream.WriteBools3(m_is2D, m_attached, m_extruded);
    stream.WriteFloat(m_flatteningDistance);
    stream.WriteFloat(m_overlayDepth);
    stream.WriteFloat(m_depth);
    m_screenPosition.Write(stream);
    stream.WriteBoundedValue(2, unsigned(m_layer));
    m_color.Write(stream);
    stream.WriteBoundedValue(3, unsigned(m_alignment));

    // Kept in a member because WriteModeData consults it later. Frozen letters are stored without
    // outlines.
    m_outlinesPresent = stream.GetMode() != kZStreamOfNames && m_storeOutlines && !m_frozen;
    if (stream.GetMode() == kZStreamOfNames) return stream.WriteBool(m_storeOutlines);
    const int last = stream.WriteBool(m_outlinesPresent);
    // If the update mode is supported, the outlines are left to WriteModeData; otherwise they
    // follow the flag directly. ReadData makes the same choice.
    return m_outlinesPresent && !SupportsStreamMode(kZUpdateStreamMode) ? WriteOutlines(stream) : last;
}

int CZTextGeom::ReadData(CZIStream& stream) {
    const bool isFirstForm = stream.IsVersionAtMost(1, 0, 823);
    int status = isFirstForm ? CZSurface::ReadData(stream) : CZMeshSurface::ReadData(stream);
    if (ZFailed(status)) return status;
    m_outlines.clear();

    m_font.Read(stream);
    stream.ReadBoundedValue(4, &m_style);
    stream.ReadLong(&m_imageSize);
    m_text.Read(stream);
    stream.ReadBools3(&m_is2D, &m_attached, &m_extruded);
    stream.ReadFloat(&m_flatteningDistance);
    stream.ReadFloat(&m_overlayDepth);
    if (!isFirstForm) stream.ReadFloat(&m_depth);
    m_screenPosition.Read(stream);

    // The layer determines the depth, and overrides the stored one.
    int layer = m_overlayDepth >= 0 ? 1 : 0;
    // Streams without a layer get it from the sign of the depth: 0 and above gives layer 1, below
    // gives 0.
    if (stream.IsVersionAfter(1, 0, 834)) {
        stream.ReadBoundedValue(2, &layer);
        m_color.Read(stream);
    }
    SetLayer(layer);
    // Texts from earlier streams keep a fixed pixel size, as GetViewScale then returns 1.
    m_scalesWithView = stream.IsVersionAfter(1, 5, 112);
    if (m_scalesWithView) {
        stream.ReadBoundedValue(3, &m_alignment);
        // GetAnchor multiplies by this value, so a larger one would push the picture further than
        // its own width.
        m_alignment = std::clamp(m_alignment, 0, 2);
    }

    // Texts that were loaded with outlines are stored with them again.
    status = stream.ReadBool(&m_storeOutlines);
    m_outlinesPresent = stream.GetMode() != kZStreamOfNames && m_storeOutlines;
    if (!ZFailed(status) && m_outlinesPresent && !SupportsStreamMode(kZUpdateStreamMode))
        status = ReadOutlines(stream);
    if (ZFailed(status)) return status;

    if (isFirstForm) {
        m_flatteningDistance = 13;
        SetFrozen(false);
        SetUseCreaseAngle(true);
    }
    // Solid letters wait for the first read access: a new scene builds all of its geometry at the end of
    // loading.
    if (m_is2D)
        CreateImage();
    else if (!IsFrozen())
        ForceRegeneration();
    return kZDone;
}

int CZTextGeom::WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) {
    const int status = CZMeshSurface::WriteModeData(stream, mode, keepUncompressed);
    // Relies on m_outlinesPresent from the preceding WriteData. A status other than kZDone is
    // passed on, and no outlines are written.
    return status == kZDone && m_outlinesPresent ? WriteOutlines(stream) : status;
}

int CZTextGeom::ReadModeData(CZIStream& stream, int mode) {
    // A text that was set before the content arrived also replaces frozen letters.
    const CZString wantedText = m_text;
    int status = CZMeshSurface::ReadModeData(stream, mode);
    if (status != kZDone) return status;
    // If reading has changed the text, the one from before is set again.
    if (strcmp(wantedText.c_str(), m_text.c_str()) != 0) SetText(wantedText.c_str());
    if (m_outlinesPresent) status = ReadOutlines(stream);
    if (ZFailed(status)) return status;
    // The outlines are read even if they are outdated, to get past them in the stream. They are
    // then dropped, so that Rebuild loads those of the present text.
    if (std::exchange(m_outlinesOutdated, false)) m_outlines.clear();
    if (m_is2D)
        CreateImage();
    else
        Regenerate();
    MarkLoaded();
    return kZDone;
}
