// One way in which a macro object snaps to others while it is dragged: by a corner, an edge, a face or a
// point of its bounding box.
//
// A source is a feature of the dragged object, a target one that other objects snap to. The entries belong to
// the object's macro-object information, which shows their parameters as its own. BuildSnapGeometry places
// the feature in the world; each search rebuilds it from the current box and pose.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "core/box.h"
#include "core/engine_string.h"
#include "core/plane_and_lines.h"
#include "core/quad.h"
#include "core/string_array.h"
#include "core/vectors.h"

class CZIStream;
class CZOStream;
class CZObject;
class CZObjectPtrFArray;
class CZOrientation;
class CZParamValue;
class CZSnapDefinition;
struct CZPosOri;

constexpr int kZParamSnapType = 20100000;
constexpr int kZParamSnapNature = 20100001;
constexpr int kZParamSnapFace = 20100002;
constexpr int kZParamSnapEdgeDir = 20100003;
constexpr int kZParamSnapFace1 = 20100004;
constexpr int kZParamSnapFace2 = 20100005;
constexpr int kZParamSnapPointPos = 20100006;
constexpr int kZParamSnapPointOri = 20100007;
constexpr int kZParamSnapOriOnly = 20100008;
constexpr int kZParamSnapSticky = 20100020;
constexpr int kZParamSnapMandatory = 20100021;
constexpr int kZParamSnapFarSearch = 20100022;
constexpr int kZParamSnapDist = 20100023;
constexpr int kZParamSnapDistRange = 20100024;
constexpr int kZParamSnapUnsnapDist = 20100025;

enum EZSnapNature : int {
    kZSnapNone = 0,
    kZSnapPointAllCorners = 1,
    kZSnapPointFaceCorners = 2,
    kZSnapPointFaceMidEdges4 = 3,
    kZSnapPointFaceMidEdges2 = 4,
    kZSnapPointSingleMidEdge = 5,
    kZSnapPointFaceCenter = 6,
    kZSnapPointCustom = 7,
    kZSnapLineFaceEdges4 = 8,
    kZSnapLineFaceEdges2 = 9,
    kZSnapLineSingleEdge = 10,
    kZSnapLineFaceMiddleEdge = 11,
    kZSnapFaceSingleFace = 12,
};

enum EZSnapFlag : uint8_t {
    kZSnapFlagTarget = 1 << 0,
    kZSnapFlagSticky = 1 << 1,
    kZSnapFlagMandatory = 1 << 2,
    kZSnapFlagFarSearch = 1 << 3,
    kZSnapFlagOriOnly = 1 << 4,
    kZSnapFlagSelected = 1 << 7,  // as an element of the information's parameter
};

// An unknown face or edge direction, or one that the nature doesn't use.
constexpr int kZSnapUnknown = 7;

// Notified by an entry when some of its parameters disappear.
class IZMOInfoOwner {
public:
    virtual void OnSnapParamsRemoved(const CZSnapDefinition* definition, int firstKey, int lastKey) = 0;

protected:
    ~IZMOInfoOwner() = default;
};

class CZSnapDefinition {
public:
    explicit CZSnapDefinition(bool target);
    CZSnapDefinition(const CZSnapDefinition&) = delete;
    CZSnapDefinition& operator=(const CZSnapDefinition&) = delete;
    ~CZSnapDefinition();

    void CopyFrom(const CZSnapDefinition& source);
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

    // The object whose box defines the geometry.
    void SetOwnerObject(CZObject* object);
    void DetachOwner();

    bool IsTarget() const { return HasFlag(kZSnapFlagTarget); }
    bool HasFlag(EZSnapFlag flag) const { return (m_flags & flag) != 0; }
    bool IsSelected() const { return HasFlag(kZSnapFlagSelected); }
    void SetSelected(bool on);

    int GetNature() const { return m_nature; }
    void SetNature(int nature);
    bool TypesMatch(const CZSnapDefinition& other) const;

    // Parameters, by the ids above. Parameters that an entry doesn't have read as type 0, false, 0,
    // kZSnapUnknown, "<Unknown>", a zero point or no turn, and setting them does nothing. Sticky belongs to
    // targets; OriOnly, Mandatory, FarSearch and the distances belong to sources.
    int GetParamType(int id) const;
    bool IsParamSettable(int id) const;
    bool IsParamAnimatable(int id) const;
    bool GetFlag(int id) const;
    float GetDistance(int id) const;
    int GetEnumParam(int id) const;
    const char* GetSnapType(int id) const;
    void GetPointPos(int id, CZVector3* position) const;
    void GetPointOri(int id, CZOrientation* orientation) const;
    void SetFlag(int id, bool on);
    void SetDistance(int id, float distance);
    void SetEnumParam(int id, int value);
    void SetSnapType(int id, const char* text);
    void SetPointPos(int id, const CZVector3& position);
    void SetPointOri(int id, const CZOrientation& orientation);
    void SetParamValue(int id, const CZParamValue& value);

    // The feature in the world, from the owner's local box; null removes it.
    void BuildSnapGeometry(const CZBox3D* box);
    int GetPointCount() const { return int(m_points.size()); }
    const CZVector3& GetPoint(int index) const { return m_points[index]; }
    int GetSegmentCount() const { return int(m_segments.size()); }
    const CZLine& GetSegment(int index) const { return m_segments[index]; }
    const CZQuad3D* GetFace() const { return m_face ? &*m_face : nullptr; }
    const CZBox3D& GetBounds() const { return m_bounds; }  // of the whole geometry

private:
    // The values that a nature uses besides the box.
    enum EZNatureData { kNoData, kOneFace, kFaceAndEdge, kTwoFaces, kCustomPose };
    static EZNatureData GetNatureData(int nature);
    void SetDefaultNatureData();
    void FreeGeometry();
    void BuildPoints(const CZBox3D& box);
    void BuildSegments(const CZBox3D& box);
    void BuildFace(const CZBox3D& box);
    void UpdateBounds();

    CZString m_snapTypeText;
    CZStringPtrFArray m_snapTypes;
    uint8_t m_flags;
    int m_nature = kZSnapNone;
    int m_faceIndex = 0;                     // the face, or the first one
    int m_edgeOrFace = 0;                    // the edge direction, or the second face
    std::unique_ptr<CZPosOri> m_customPose;  // of the custom nature only
    float m_snapDist = 1;
    float m_unsnapDist = 1;
    float m_distRange = 1;
    CZObject* m_owner = nullptr;
    IZMOInfoOwner* m_ownerInfo = nullptr;

    std::vector<CZVector3> m_points;
    std::vector<CZLine> m_segments;
    std::optional<CZQuad3D> m_face;
    CZBox3D m_bounds;
};

// Lists of names with blanks between them, such as snap types. Two lists match when they have a name in
// common or are both empty.
void ZSplitNames(const char* text, CZStringPtrFArray* names);
bool ZHaveCommonName(const CZStringPtrFArray& a, const CZStringPtrFArray& b);

// Look up names as pages write them, ignoring case. Unknown names give -1, 0, kZSnapUnknown and
// kZSnapUnknown.
int ZLookupSnapKey(const char* name);
int ZLookupSnapNature(const char* name);
int ZLookupSnapFace(const char* name);
int ZLookupSnapEdgeDir(const char* name);

// Applies texts of the form key=value to an entry, up to the first mistake. Removes the text that names the
// nature from the list.
int ZParseSnapKeyValues(CZSnapDefinition* definition, CZStringPtrFArray* texts);

// These take the visible macro objects of a list: build the geometry of all their entries; find those whose
// own snap types match a text; find those with a sticky target. A moving part of a table snaps to the bare
// table: with all that stands there, it would rise above itself.
void ZRefreshSnapBoxes(const CZObjectPtrFArray& objects, const CZObject* moving = nullptr);
void ZFilterObjectsBySnapType(const CZObjectPtrFArray& objects, const char* snapTypes,
                              CZObjectPtrFArray* matching);
void ZCollectStickyTargets(const CZObjectPtrFArray& objects, CZObjectPtrFArray* targets);
