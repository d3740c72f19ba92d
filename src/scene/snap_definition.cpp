/*
 * Describes a feature of an object's box, such as corners, edges, a face or a custom point, and
 * works out where it lies in the world. The nature decides which data the feature has, and
 * GetNatureData is the one mapping that reading, writing, parameters and defaults go by. Values
 * come in from a stream, through the setters by parameter id, or as "key=value" texts, where the
 * nature must be applied first. BuildSnapGeometry turns a local box into world points, segments or
 * a face with the owner's pose. A new owner, a new nature, a copy or a read frees that geometry;
 * other parameter changes leave it until the next build.
 */
#include "scene/snap_definition.h"

#include <algorithm>
#include <iterator>

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/object.h"

namespace {

// Faces 0 to 2 are the positive sides and 3 to 5 the negative ones, so a face modulo kAxisCount is
// its axis.
constexpr int kFaceCount = 6;
constexpr int kAxisCount = 3;
// Ids in this range, both ends included, can be neither set nor animated.
constexpr int kFirstKeyWithoutName = 20100009;
constexpr int kLastKeyWithoutName = 20100019;
// The largest values that a stored byte may hold.
constexpr int kNatureBound = 13;
// The bounds belong to the stored form, so Write and Read must use the same ones. This one exceeds
// the six faces and three axes, which is why Read clamps what it gets.
constexpr int kFaceBound = 8;

struct CZSnapKey {
    const char* name;
    int id;
    int type;
};
// Links the name of a key to its id and value type. ZLookupSnapKey searches by name and
// GetParamType by id, so a key needs its entry here to be usable in text.
constexpr CZSnapKey kKeys[] = {
    {"SnapType", kZParamSnapType, kZParamTypeString},
    {"Nature", kZParamSnapNature, kZParamTypeLong},
    {"BBoxFace", kZParamSnapFace, kZParamTypeLong},
    {"EdgeDir", kZParamSnapEdgeDir, kZParamTypeLong},
    {"BBoxFace1", kZParamSnapFace1, kZParamTypeLong},
    {"BBoxFace2", kZParamSnapFace2, kZParamTypeLong},
    {"PointPos", kZParamSnapPointPos, kZParamTypeVct3},
    {"PointOri", kZParamSnapPointOri, kZParamTypeOri},
    {"OriOnly", kZParamSnapOriOnly, kZParamTypeBool},
    {"Sticky", kZParamSnapSticky, kZParamTypeBool},
    {"Mandatory", kZParamSnapMandatory, kZParamTypeBool},
    {"FarSearch", kZParamSnapFarSearch, kZParamTypeBool},
    {"SnapDist", kZParamSnapDist, kZParamTypeFloat},
    {"DistRange", kZParamSnapDistRange, kZParamTypeFloat},
    {"UnsnapDist", kZParamSnapUnsnapDist, kZParamTypeFloat},
};

// In the order of the nature codes, which start at 1: "Point_AllCorners" at index 0 is nature 1.
// ZLookupSnapNature adds that 1, so the order must not change.
constexpr const char* kNatureNames[] = {
    "Point_AllCorners",    "Point_FaceCorners", "Point_FaceMidEdges4", "Point_FaceMidEdges2",
    "Point_SingleMidEdge", "Point_FaceCenter",  "Point_Custom",        "Line_FaceEdges4",
    "Line_FaceEdges2",     "Line_SingleEdge",   "Line_FaceMiddleEdge", "Face_SingleFace",
};
// The position in the list is the face index: "-Y" is 4.
constexpr const char* kFaceNames[kFaceCount] = {"+X", "+Y", "+Z", "-X", "-Y", "-Z"};
constexpr const char* kAxisNames[kAxisCount] = {"X", "Y", "Z"};

// Gives the index of the name, ignoring case, or -1 if it isn't in the list.
template <size_t N>
int FindName(const char* const (&names)[N], const char* name) {
    for (size_t i = 0; i < N; i++)
        if (ZCompareStringsNoCase(names[i], name) == 0) return int(i);
    return -1;
}

// The next axis, for a direction or second face that must not lie on the same axis as the given face.
int GetOtherAxis(int face) {
    // The result is 0 to 2, which is valid both as a direction and as a positive face: face 4 (-Y)
    // gives 2, and face 5 (-Z) gives 0.
    return (face + 1) % kAxisCount;
}

// Opposite faces count as the same axis: 1 (+Y) and 4 (-Y) both leave 1.
bool IsOnAxisOf(int faceOrAxis, int face) {
    return faceOrAxis % kAxisCount == face % kAxisCount;
}

}  // namespace

// The target flag decides which flags and distances the definition accepts. CopyFrom and Read
// replace all the flags, this one included.
CZSnapDefinition::CZSnapDefinition(bool target) : m_flags(target ? kZSnapFlagTarget : 0) {}

CZSnapDefinition::~CZSnapDefinition() = default;

// Tells which fields the nature uses. m_edgeOrFace has two meanings: an axis for kFaceAndEdge and
// a second face for kTwoFaces. Natures without data, such as all corners, fall to the default.
CZSnapDefinition::EZNatureData CZSnapDefinition::GetNatureData(int nature) {
    switch (nature) {
        case kZSnapPointFaceCorners:
        case kZSnapPointFaceMidEdges4:
        case kZSnapPointFaceCenter:
        case kZSnapLineFaceEdges4:
        case kZSnapFaceSingleFace:
            return kOneFace;
        case kZSnapPointFaceMidEdges2:
        case kZSnapLineFaceEdges2:
        case kZSnapLineFaceMiddleEdge:
            return kFaceAndEdge;
        case kZSnapPointSingleMidEdge:
        case kZSnapLineSingleEdge:
            return kTwoFaces;
        case kZSnapPointCustom:
            return kCustomPose;
        default:
            return kNoData;
    }
}

void CZSnapDefinition::SetSelected(bool on) {
    m_flags = on ? m_flags | kZSnapFlagSelected : m_flags & ~kZSnapFlagSelected;
}

// ---- The owner

void CZSnapDefinition::SetOwnerObject(CZObject* object) {
    // Setting the same owner again changes nothing: it keeps the geometry and doesn't look up the
    // macro object info anew.
    if (object == m_owner) return;
    m_owner = object;
    m_ownerInfo = object ? object->GetMacroObjectInfo() : nullptr;
    // The geometry was placed with the pose of the previous owner, so it is worthless for the new
    // one.
    FreeGeometry();
}

void CZSnapDefinition::DetachOwner() {
    SetOwnerObject(nullptr);
}

// ---- Copy and record

void CZSnapDefinition::CopyFrom(const CZSnapDefinition& source) {
    if (&source == this) return;
    // The geometry is freed rather than copied, because the owner stays the same and has its own
    // pose.
    FreeGeometry();
    m_flags = source.m_flags;
    // Goes through the setter so that the list of single names is rebuilt with the text.
    SetSnapType(kZParamSnapType, source.m_snapTypeText.c_str());
    m_nature = source.m_nature;
    m_faceIndex = source.m_faceIndex;
    m_edgeOrFace = source.m_edgeOrFace;
    // Each definition owns its pose, so a later change to one doesn't move the other.
    m_customPose = source.m_customPose ? std::make_unique<CZPosOri>(*source.m_customPose) : nullptr;
    m_snapDist = source.m_snapDist;
    m_unsnapDist = source.m_unsnapDist;
    m_distRange = source.m_distRange;
}

// Read takes the values in exactly this order, and which ones are present follows from the nature
// and the target flag. Any change here needs its counterpart there.
int CZSnapDefinition::Write(CZOStream& stream) const {
    const EZNatureData data = GetNatureData(m_nature);
    const bool hasFace = data == kOneFace || data == kFaceAndEdge || data == kTwoFaces;
    const bool hasSecond = data == kFaceAndEdge || data == kTwoFaces;
    stream.WriteByte(m_flags);
    m_snapTypeText.Write(stream);
    stream.WriteBoundedValue(kNatureBound, unsigned(m_nature));
    if (hasFace) stream.WriteBoundedValue(kFaceBound, unsigned(m_faceIndex));
    if (hasSecond) stream.WriteBoundedValue(kFaceBound, unsigned(m_edgeOrFace));
    // The pose exists just for the custom nature, as SetDefaultNatureData sees to, so the pointer
    // itself can serve as the condition.
    if (m_customPose) m_customPose->Write(stream);
    // Targets have no distances, so their record ends here.
    if (IsTarget()) return stream.GetStatus();
    stream.WriteFloat(m_snapDist);
    stream.WriteFloat(m_distRange);
    return stream.WriteFloat(m_unsnapDist);
}

int CZSnapDefinition::Read(CZIStream& stream) {
    FreeGeometry();
    stream.ReadByte(&m_flags);
    // Selection is a passing state, so a stored selected flag is dropped.
    SetSelected(false);
    m_snapTypeText.Read(stream);
    ZSplitNames(m_snapTypeText.c_str(), &m_snapTypes);

    int nature = kZSnapNone;
    stream.ReadBoundedValue(kNatureBound, &nature);
    // The bound lets through one value more than there are natures. Such a value fails the stream
    // before m_nature is touched, though the flags and snap types have been replaced by then.
    if (nature > kZSnapFaceSingleFace) return stream.Fail();
    m_nature = nature;
    // Must come before the rest is read: it creates the pose for a custom nature, and the test of
    // m_customPose below relies on that.
    SetDefaultNatureData();

    // Clamp faces and directions that a box doesn't have: they would index past its corners.
    const EZNatureData data = GetNatureData(m_nature);
    if (data == kOneFace || data == kFaceAndEdge || data == kTwoFaces) {
        stream.ReadBoundedValue(kFaceBound, &m_faceIndex);
        m_faceIndex = std::min(m_faceIndex, kFaceCount - 1);
    }
    if (data == kFaceAndEdge || data == kTwoFaces) {
        stream.ReadBoundedValue(kFaceBound, &m_edgeOrFace);
        // The limit depends on the meaning of the field: a stored 7 becomes 5 as a second face and
        // 2 as a direction.
        m_edgeOrFace = std::min(m_edgeOrFace, data == kTwoFaces ? kFaceCount - 1 : kAxisCount - 1);
    }
    if (m_customPose) m_customPose->Read(stream);
    if (IsTarget()) return stream.GetStatus();

    // The distances were added in two versions.
    if (stream.IsVersionAtLeast(3, 0, 37)) {
        stream.ReadFloat(&m_snapDist);
        stream.ReadFloat(&m_distRange);
    }
    // Data from before the separate unsnap distance uses the snap distance for both. If that is
    // missing from the stream too, the value that the definition already had is taken.
    if (stream.IsVersionAtLeast(3, 0, 46))
        stream.ReadFloat(&m_unsnapDist);
    else
        m_unsnapDist = m_snapDist;
    return stream.GetStatus();
}

// ---- Nature

void CZSnapDefinition::SetNature(int nature) {
    // The current nature is left alone, so its faces and pose survive. kZSnapNone is refused like
    // any code out of range, so a nature can't be taken away again here.
    if (nature == m_nature || nature <= kZSnapNone || nature > kZSnapFaceSingleFace) return;
    // Called while the old nature and its data are still in place; the next lines discard them.
    if (m_ownerInfo) m_ownerInfo->OnSnapParamsRemoved(this, kZParamSnapFace, kZParamSnapOriOnly);
    FreeGeometry();
    m_nature = nature;
    SetDefaultNatureData();
}

// Resets whatever depends on the nature. The defaults 0 and 1 are +X with Y or +Y, so the two
// values start on different axes, as SetEnumParam keeps them.
void CZSnapDefinition::SetDefaultNatureData() {
    const EZNatureData data = GetNatureData(m_nature);
    m_faceIndex = 0;
    m_edgeOrFace = data == kFaceAndEdge || data == kTwoFaces ? 1 : 0;
    m_customPose = data == kCustomPose ? std::make_unique<CZPosOri>() : nullptr;
    if (m_customPose) m_customPose->SetIdentity();
}

// Two definitions without any snap types also match, but one without and one with types don't.
bool CZSnapDefinition::TypesMatch(const CZSnapDefinition& other) const {
    return ZHaveCommonName(m_snapTypes, other.m_snapTypes);
}

// ---- Parameters

int CZSnapDefinition::GetParamType(int id) const {
    // An id that isn't in the table has no type, which is how ApplyKeyValue recognises an unknown
    // key.
    for (const CZSnapKey& key : kKeys)
        if (key.id == id) return key.type;
    return kZParamTypeNone;
}

bool CZSnapDefinition::IsParamSettable(int id) const {
    return id < kFirstKeyWithoutName || id > kLastKeyWithoutName;
}

bool CZSnapDefinition::IsParamAnimatable(int id) const {
    // A change of nature discards the faces and the pose, so the nature can be set but not
    // animated.
    return id != kZParamSnapNature && IsParamSettable(id);
}

// The bit of a flag parameter; 0 for any other one.
static int GetFlagBit(int id) {
    switch (id) {
        case kZParamSnapOriOnly:
            return kZSnapFlagOriOnly;
        case kZParamSnapSticky:
            return kZSnapFlagSticky;
        case kZParamSnapMandatory:
            return kZSnapFlagMandatory;
        case kZParamSnapFarSearch:
            return kZSnapFlagFarSearch;
        default:
            return 0;
    }
}

bool CZSnapDefinition::GetFlag(int id) const {
    // For an id that is no flag the bit is 0, so the answer is false.
    return (m_flags & GetFlagBit(id)) != 0;
}

// Stickiness belongs to targets, the other flags to sources.
void CZSnapDefinition::SetFlag(int id, bool on) {
    // Both sides must agree: a target accepts stickiness and a source accepts the rest. Setting
    // the mandatory flag on a target compares true with false and returns.
    if (IsTarget() != (id == kZParamSnapSticky)) return;
    m_flags = on ? m_flags | GetFlagBit(id) : m_flags & ~GetFlagBit(id);
}

float CZSnapDefinition::GetDistance(int id) const {
    switch (id) {
        case kZParamSnapDist:
            return m_snapDist;
        case kZParamSnapDistRange:
            return m_distRange;
        case kZParamSnapUnsnapDist:
            return m_unsnapDist;
        default:
            return 0;
    }
}

void CZSnapDefinition::SetDistance(int id, float distance) {
    if (IsTarget()) return;
    // Written this way round, the test turns a NaN into 0 as well as a negative distance.
    distance = distance > 0 ? distance : 0;
    if (id == kZParamSnapDist) m_snapDist = distance;
    if (id == kZParamSnapDistRange) m_distRange = distance;
    if (id == kZParamSnapUnsnapDist) m_unsnapDist = distance;
}

int CZSnapDefinition::GetEnumParam(int id) const {
    // One field answers to different ids, depending on the nature. With two faces, m_faceIndex is
    // found under kZParamSnapFace1, while kZParamSnapFace gives kZSnapUnknown. SetEnumParam uses
    // that answer to learn whether a parameter exists.
    const EZNatureData data = GetNatureData(m_nature);
    switch (id) {
        case kZParamSnapNature:
            return m_nature;
        case kZParamSnapFace:
            return data == kOneFace || data == kFaceAndEdge ? m_faceIndex : kZSnapUnknown;
        case kZParamSnapEdgeDir:
            return data == kFaceAndEdge ? m_edgeOrFace : kZSnapUnknown;
        case kZParamSnapFace1:
            return data == kTwoFaces ? m_faceIndex : kZSnapUnknown;
        case kZParamSnapFace2:
            return data == kTwoFaces ? m_edgeOrFace : kZSnapUnknown;
        default:
            return kZSnapUnknown;
    }
}

void CZSnapDefinition::SetEnumParam(int id, int value) {
    if (id == kZParamSnapNature) {
        SetNature(value);
        return;
    }
    // Past this point the id is one that the current nature has, so the branches below need not
    // check it again.
    if (GetEnumParam(id) == kZSnapUnknown) return;

    // If both values would lie on one axis, the second one is changed.
    if (id == kZParamSnapFace || id == kZParamSnapFace1)
        m_faceIndex = std::clamp(value, 0, kFaceCount - 1);
    else
        m_edgeOrFace = std::clamp(value, 0, (id == kZParamSnapEdgeDir ? kAxisCount : kFaceCount) - 1);
    // With face 1 (+Y), a second face of 4 (-Y) lies on the same axis and becomes 2 (+Z). This
    // holds even if the second value is the one being set, so the caller may not get what was
    // asked for. A nature with one face has no second value to correct.
    if (GetNatureData(m_nature) != kOneFace && IsOnAxisOf(m_edgeOrFace, m_faceIndex))
        m_edgeOrFace = GetOtherAxis(m_faceIndex);
}

const char* CZSnapDefinition::GetSnapType(int id) const {
    return id == kZParamSnapType ? m_snapTypeText.c_str() : "<Unknown>";
}

void CZSnapDefinition::SetSnapType(int id, const char* text) {
    if (id != kZParamSnapType) return;
    // A null text counts as no snap types. The text and the list split from it must change
    // together, since TypesMatch looks at the list alone.
    m_snapTypeText = text ? text : "";
    ZSplitNames(m_snapTypeText.c_str(), &m_snapTypes);
}

void CZSnapDefinition::GetPointPos(int id, CZVector3* position) const {
    *position = id == kZParamSnapPointPos && m_customPose ? m_customPose->position : CZVector3();
}

void CZSnapDefinition::GetPointOri(int id, CZOrientation* orientation) const {
    if (id == kZParamSnapPointOri && m_customPose)
        *orientation = m_customPose->orientation;
    else
        orientation->SetIdentity();
}

// Without a custom pose the call has no effect, so the nature has to be set first.
void CZSnapDefinition::SetPointPos(int id, const CZVector3& position) {
    if (id == kZParamSnapPointPos && m_customPose) m_customPose->position = position;
}

void CZSnapDefinition::SetPointOri(int id, const CZOrientation& orientation) {
    if (id == kZParamSnapPointOri && m_customPose) m_customPose->orientation = orientation;
}

void CZSnapDefinition::SetParamValue(int id, const CZParamValue& value) {
    // Chooses the setter by the type of the value, not by the id. Each setter checks the id
    // itself, so a value of the wrong type, such as a float for a flag, changes nothing.
    switch (value.GetType()) {
        case kZParamTypeBool:
            SetFlag(id, value.GetBool());
            break;
        case kZParamTypeFloat:
            SetDistance(id, value.GetFloat());
            break;
        case kZParamTypeLong:
            SetEnumParam(id, value.GetLong());
            break;
        case kZParamTypeVct3:
            SetPointPos(id, value.GetVector3());
            break;
        case kZParamTypeOri:
            SetPointOri(id, value.GetOrientation());
            break;
        case kZParamTypeString:
            SetSnapType(id, value.GetString());
            break;
        default:
            break;
    }
}

// ---- The feature in the world

void CZSnapDefinition::FreeGeometry() {
    m_points = {};
    m_segments = {};
    m_face.reset();
    m_bounds.Clear();
}

void CZSnapDefinition::BuildSnapGeometry(const CZBox3D* box) {
    // A custom point takes nothing from the extents of the box, so an empty box will do for it,
    // but there must be a box.
    const bool hasBox = box && (!box->IsEmpty() || m_nature == kZSnapPointCustom);
    // Without a box or a pose the old geometry is freed, so no feature is left at an outdated
    // place.
    if (!hasBox || !m_owner || !m_owner->GetKS()) {
        FreeGeometry();
        return;
    }
    // Relies on the order of the codes: points come first, then lines from kZSnapLineFaceEdges4,
    // then the single face. One kind is built at a time; the others are empty, because changing
    // the nature frees them.
    if (m_nature == kZSnapFaceSingleFace)
        BuildFace(*box);
    else if (m_nature >= kZSnapLineFaceEdges4)
        BuildSegments(*box);
    else if (m_nature != kZSnapNone)
        BuildPoints(*box);
    UpdateBounds();
}

void CZSnapDefinition::UpdateBounds() {
    // Collects whatever kind was built. If there is nothing, the bounds stay cleared.
    m_bounds.Clear();
    for (const CZVector3& point : m_points) m_bounds.Extend(point);
    for (const CZLine& segment : m_segments) {
        m_bounds.Extend(segment.GetP0());
        m_bounds.Extend(segment.GetP1());
    }
    if (!m_face) return;
    for (const CZVector3& corner : m_face->corners) m_bounds.Extend(corner);
}

// Corners are transformed into the world before anything is measured between them.
static void Place(const CZObject* owner, CZVector3* points, int count) {
    // BuildSnapGeometry has made sure that the owner has a pose before any builder gets here.
    for (int i = 0; i < count; i++) owner->GetKS()->TransformPointInPlace(&points[i]);
}

static CZVector3 GetMiddle(const CZVector3& a, const CZVector3& b) {
    return (a + b) * 0.5f;
}

void CZSnapDefinition::BuildPoints(const CZBox3D& box) {
    // Indexed by the nature, from 0 for none to 7 for the custom point. A new point nature needs
    // an entry, since the cases below write into the list without growing it.
    static constexpr uint8_t kPointCounts[] = {0, 8, 4, 4, 2, 1, 1, 1};
    m_points.resize(kPointCounts[m_nature]);
    CZVector3 corners[4];
    switch (m_nature) {
        case kZSnapPointAllCorners:
            box.GetCorners(m_points.data());
            Place(m_owner, m_points.data(), 8);
            break;
        case kZSnapPointFaceCorners:
            box.GetFaceCorners(m_faceIndex, m_points.data());
            Place(m_owner, m_points.data(), 4);
            break;
        case kZSnapPointFaceMidEdges4:
            box.GetFaceCorners(m_faceIndex, corners);
            Place(m_owner, corners, 4);
            // The corners go round the face, so neighbours share an edge; the remainder closes the
            // ring by pairing corner 3 with corner 0.
            for (int i = 0; i < 4; i++) m_points[i] = GetMiddle(corners[i], corners[(i + 1) % 4]);
            break;
        case kZSnapPointFaceMidEdges2:
            // Gives two edges of the face along the direction: corners 0 and 1 are one edge, 2 and
            // 3 the other.
            box.GetFaceEdges(m_faceIndex, m_edgeOrFace, corners);
            Place(m_owner, corners, 4);
            m_points[0] = GetMiddle(corners[0], corners[1]);
            m_points[1] = GetMiddle(corners[2], corners[3]);
            break;
        case kZSnapPointSingleMidEdge:
            // Read only clamps the faces, so they may share no edge. The feature then has no
            // points instead of a wrong one.
            if (!box.GetSharedEdge(m_faceIndex, m_edgeOrFace, corners)) m_points.clear();
            Place(m_owner, corners, 2);
            if (!m_points.empty()) m_points[0] = GetMiddle(corners[0], corners[1]);
            break;
        case kZSnapPointFaceCenter:
            box.GetFaceCorners(m_faceIndex, corners);
            Place(m_owner, corners, 4);
            // The middle of two middles is the average of all four corners.
            m_points[0] = GetMiddle(GetMiddle(corners[0], corners[1]), GetMiddle(corners[2], corners[3]));
            break;
        default:
            // The custom point needs its pose, which SetDefaultNatureData made along with the
            // nature. Only the position matters here.
            m_points[0] = m_customPose->position;
            Place(m_owner, m_points.data(), 1);
            break;
    }
}

void CZSnapDefinition::BuildSegments(const CZBox3D& box) {
    // The edges are appended one by one, so those of the last build must go first.
    m_segments.clear();

    // Skips edges of length zero, as flat boxes have.
    const auto add = [this](const CZVector3& a, const CZVector3& b) {
        // The ends are already in the world, so an edge that the owner's scale has shrunk to
        // nothing is skipped too.
        const CZLine segment(a, b);
        if (segment.GetLengthSquared() > 0) m_segments.push_back(segment);
    };
    CZVector3 corners[4];
    if (m_nature == kZSnapLineSingleEdge) {
        if (!box.GetSharedEdge(m_faceIndex, m_edgeOrFace, corners)) return;
        Place(m_owner, corners, 2);
        add(corners[0], corners[1]);
    } else if (m_nature == kZSnapLineFaceEdges4) {
        box.GetFaceCorners(m_faceIndex, corners);
        Place(m_owner, corners, 4);
        for (int i = 0; i < 4; i++) add(corners[i], corners[(i + 1) % 4]);
    } else {
        box.GetFaceEdges(m_faceIndex, m_edgeOrFace, corners);
        Place(m_owner, corners, 4);
        if (m_nature == kZSnapLineFaceEdges2) {
            add(corners[0], corners[1]);
            add(corners[2], corners[3]);
        } else {
            // Joins the middle of the two starts to the middle of the two ends. For edges
            // (0,0)-(4,0) and (0,2)-(4,2), that is the line from (0,1) to (4,1).
            add(GetMiddle(corners[0], corners[2]), GetMiddle(corners[1], corners[3]));
        }
    }
}

void CZSnapDefinition::BuildFace(const CZBox3D& box) {
    CZVector3 corners[4];
    box.GetFaceCorners(m_faceIndex, corners);
    Place(m_owner, corners, 4);
    // The normal must point out of the box. A mirrored object reverses the order of its corners.
    const CZVector3& scale = m_owner->GetKS()->GetScale();
    // An odd number of negative factors mirrors the object: scale (-1, 1, 1) gives -1 and reverses
    // the corners. Two negative factors amount to a rotation, and (-1, -1, 1) leaves the order
    // alone.
    if (scale.x * scale.y * scale.z < 0) std::reverse(corners, corners + 4);
    m_face.emplace();
    // If the corners are refused, the face is removed again, so UpdateBounds finds no half-made
    // one.
    if (!m_face->Set(corners[0], corners[1], corners[2], corners[3])) m_face.reset();
}

// ---- Names

void ZSplitNames(const char* text, CZStringPtrFArray* names) {
    // Several spaces in a row produce empty names, which are taken out. The loop runs backwards so
    // that a removal doesn't shift the names still to be checked.
    names->Split(text, " ");
    for (int i = names->GetCount() - 1; i >= 0; i--) {
        if ((*names)[i]->HasText()) continue;
        delete (*names)[i];
        names->RemoveAt(i);
    }
}

bool ZHaveCommonName(const CZStringPtrFArray& a, const CZStringPtrFArray& b) {
    // Without names on either side there is nothing to tell them apart, so they match. If just one
    // side is empty, the loops find no pair and the answer is false.
    if (a.GetCount() == 0 && b.GetCount() == 0) return true;
    for (const CZString* name : a)
        for (const CZString* other : b)
            if (ZCompareStrings(name->c_str(), other->c_str()) == 0) return true;
    return false;
}

int ZLookupSnapKey(const char* name) {
    for (const CZSnapKey& key : kKeys)
        if (ZCompareStringsNoCase(key.name, name) == 0) return key.id;
    return -1;
}

int ZLookupSnapNature(const char* name) {
    // A name that isn't found gives -1, and the added 1 makes that kZSnapNone.
    return FindName(kNatureNames, name) + 1;
}

int ZLookupSnapFace(const char* name) {
    const int face = FindName(kFaceNames, name);
    return face < 0 ? kZSnapUnknown : face;
}

int ZLookupSnapEdgeDir(const char* name) {
    const int axis = FindName(kAxisNames, name);
    return axis < 0 ? kZSnapUnknown : axis;
}

// Applies one "key=value"; false for a mistake.
static bool ApplyKeyValue(CZSnapDefinition* definition, const char* text) {
    CZStringPtrFArray parts;
    // There must be exactly one equals sign: "Sticky" and "Sticky=1=2" are both mistakes.
    if (parts.Split(text, "=") != 2) return false;
    const char* valueText = parts[1]->c_str();
    const int id = ZLookupSnapKey(parts[0]->c_str());
    // An unknown key has the id -1, which has no type and is rejected below.
    CZParamValue value(definition->GetParamType(id));
    if (value.GetType() == kZParamTypeNone) return false;

    // Faces and directions are given by name.
    const bool isFace = id == kZParamSnapFace || id == kZParamSnapFace1 || id == kZParamSnapFace2;
    if (isFace || id == kZParamSnapEdgeDir) {
        const int code = isFace ? ZLookupSnapFace(valueText) : ZLookupSnapEdgeDir(valueText);
        if (code == kZSnapUnknown) return false;
        value.SetLong(code);
    } else {
        if (!value.FromText(valueText)) return false;
        // Angles are written in degrees, so they are converted before they are stored.
        if (value.GetType() == kZParamTypeOri) ZParamValueFromUserUnits(&value, kZUnitDegrees);
    }
    // The setters ignore a key that doesn't suit the nature or the target flag, and such a key
    // still counts as applied.
    definition->SetParamValue(id, value);
    return true;
}

int ZParseSnapKeyValues(CZSnapDefinition* definition, CZStringPtrFArray* texts) {
    // Apply the nature first: it decides which other keys there are.
    constexpr char kNatureKey[] = "Nature=";
    // Leaves out the closing zero, so the length is 7 and the name starts right after the equals
    // sign.
    constexpr int kNatureKeyLength = std::size(kNatureKey) - 1;
    for (int i = 0; i < texts->GetCount(); i++) {
        CZString* text = (*texts)[i];
        if (ZStrNICmp(text->c_str(), kNatureKey, kNatureKeyLength) != 0) continue;
        const int nature = ZLookupSnapNature(text->c_str() + kNatureKeyLength);
        // The entry is taken out of the caller's list, because ApplyKeyValue would try to read the
        // name as a number. The name had to be looked up before the text is deleted.
        delete text;
        texts->RemoveAt(i);
        // An unknown nature stops here, before anything in the definition has changed.
        if (nature == kZSnapNone) return kZFailed;
        definition->SetNature(nature);
        break;
    }
    // Runs from the end, so if a key occurs twice, the first one in the list is applied last and
    // wins. A mistake stops the loop, but the keys already applied stay in force.
    for (int i = texts->GetCount() - 1; i >= 0; i--)
        if (!ApplyKeyValue(definition, (*texts)[i]->c_str())) return kZFailed;
    return kZDone;
}

// ---- Lists of objects

template <class TFunction>
static void ForEachVisibleMacroObject(const CZObjectPtrFArray& objects, const TFunction& function) {
    // Hidden objects and those without macro object info are passed over, so the functions can use
    // the info without a check.
    for (CZObject* object : objects)
        if (object->IsVisible() && object->GetMacroObjectInfo())
            function(object, object->GetMacroObjectInfo());
}

void ZRefreshSnapBoxes(const CZObjectPtrFArray& objects, const CZObject* moving) {
    ForEachVisibleMacroObject(objects, [moving](CZObject* object, CZMacroObjectInfo* info) {
        // Without snap definitions nobody needs the box, so it isn't computed.
        if (info->GetSnapDefinitionCount() == 0) return;
        CZBox3D box;
        // An object that has the moving one beneath it is measured with kZBoxBare, the others with
        // kZBoxObstacles. Without a moving object the second kind is used throughout.
        object->GetLocalBBox(moving && moving->HasAncestor(object) ? kZBoxBare : kZBoxObstacles, &box);
        info->ForEachSnapItem(&box);
    });
}

void ZFilterObjectsBySnapType(const CZObjectPtrFArray& objects, const char* snapTypes,
                              CZObjectPtrFArray* matching) {
    CZStringPtrFArray names;
    // If there are no names in the text, just the objects without snap types match. The matches
    // are added to what the list already holds.
    ZSplitNames(snapTypes, &names);
    ForEachVisibleMacroObject(objects, [&](CZObject* object, const CZMacroObjectInfo* info) {
        if (ZHaveCommonName(names, info->GetSnapTypes())) matching->Add(object);
    });
}

void ZCollectStickyTargets(const CZObjectPtrFArray& objects, CZObjectPtrFArray* targets) {
    ForEachVisibleMacroObject(objects, [&](CZObject* object, const CZMacroObjectInfo* info) {
        for (int i = 0; i < info->GetTargetCount(); i++) {
            if (!info->GetTarget(i)->HasFlag(kZSnapFlagSticky)) continue;
            targets->Add(object);
            // One sticky target is enough. Returning leaves this object and goes on to the next,
            // so an object with several is added once.
            return;
        }
    });
}
