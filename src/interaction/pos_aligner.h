// Finds how a macro object would snap to others from its present place.
//
// Each search compares the source entries of the moving object with the target entries of the candidates.
// Features that fit together are a match: a point on a point, a point on a line, or a face on a face. Matches
// that contradict others or make the object collide are dropped; the rest add up to one correction of the
// object's pose. The aligner itself moves nothing.
//
//     CZPosAligner aligner;
//     aligner.SetTolerance(framework);
//     aligner.SetMovingObject(object);
//     aligner.SetCandidates(candidates);  // after ZRefreshSnapBoxes
//     aligner.FindMatches(eye, false);
//     aligner.GetSnapResult(true, &result);
#pragma once

#include <memory>
#include <vector>

#include "core/engine_string.h"
#include "core/flex_array.h"
#include "core/orientation.h"
#include "core/vectors.h"
#include "entity/entity_addr.h"
#include "geometry/footprint_collider.h"
#include "interaction/pos_align_match.h"

class CZCameraOptions;
class CZCollisionSet;
class CZMacroObjectInfo;
class CZSnapDefinition;
class CZSnapResult;
class IZGraphPort3D;
class IZUniverseMgr;
struct CZColor;
struct CZQuad3D;

// The change to the pose of the moving object: first a turn about the pivot, then a move.
struct CZSnapCorrection {
    bool hasTranslation = false;
    bool hasRotation = false;
    CZVector3 translation;
    CZOrientation rotation;
    CZVector3 pivot;
};

class CZPosAligner {
public:
    CZPosAligner();
    CZPosAligner(const CZPosAligner&) = delete;
    CZPosAligner& operator=(const CZPosAligner&) = delete;
    ~CZPosAligner();
    void Reset();

    void SetTolerance(IZUniverseMgr* framework);
    void SetMovingObject(CZObject* object);
    CZObject* GetMovingObject() const;
    // Keeps only visible candidates. Their snap geometry must be up to date.
    void SetCandidates(const CZObjectPtrFArray& candidates);
    // With a set, matches that would move the object into one of its obstacles are dropped.
    void SetCollisionSet(CZCollisionSet* set) { m_collisionSet = set; }

    void FindMatches(const CZVector3& eye, bool stickyTargetsOnly);
    // Whether the object has moved since the last search, or there was no search yet.
    bool IsOutdated() const;
    const CZPosAlignMatchPtrFArray& GetMatches() const { return m_matches; }
    // Whether a source entry that must snap has found no target.
    bool IsMandatoryUnmet() const { return m_mandatoryUnmet; }
    // Whether the result of the last search differs from the one before.
    bool HasSnapStateChanged() const { return m_snapStateChanged; }

    void GetSnapCorrection(CZSnapCorrection* correction) const;
    // The pose after the correction. moved and turned tell which parts of it differ from the present one.
    void GetSnappedPose(CZVector3* position, bool* moved, CZOrientation* orientation, bool* turned) const;
    void GetSnapResult(bool withStickyInfo, CZSnapResult* result) const;

    // Draws the matching features and, with lines, the ways between them.
    void DrawFeedback(const CZCameraOptions& options, IZGraphPort3D* port, bool lines,
                      const CZColor& color) const;

private:
    struct Source {
        const CZSnapDefinition* definition;
        int entry;
        float reach;  // the largest distance of a target
    };
    struct Target {
        const CZSnapDefinition* definition;
        int object;  // among the candidates
        int entry;
    };

    CZMacroObjectInfo* PlaceSources();
    void CollectTargetsInReach(const std::vector<Source>& sources, bool stickyTargetsOnly);
    static CZPosAlignMatch DescribeMatch(EZMatchKind kind, const Source& source, const Target& target);
    void MatchPoints(const Source& source, const Target& target);
    void MatchLines(const Source& source, const Target& target);
    void MatchFaces(const Source& source, const Target& target);
    void AlignFaces(const CZQuad3D& source, const CZQuad3D& target, CZPosAlignMatch* match);
    void DropCollidingMatches();
    void UpdateSnapState(const CZMacroObjectInfo* info);

    CZObject* GetCandidate(int index) const;  // null if deleted
    void ReleaseMatches();

    CZEntityAddr m_movingObject;
    CZVector3 m_pivot;        // the centre of the moving object's box
    int m_searchedPose = -1;  // the object's change count in the last search
    std::vector<std::unique_ptr<CZEntityAddr>> m_candidates;

    std::vector<Target> m_targets;  // those within reach

    // The matches: all that were found, and the ones that are kept.
    std::vector<CZPosAlignMatch> m_found;
    CZPosAlignMatchPtrFArray m_matches;
    CZPosAlignMatch m_pointMatch;  // the nearest pair of points
    float m_nearest = 0;           // its squared distance

    CZString m_matchKey;
    bool m_snapStateChanged = false;
    bool m_mandatoryUnmet = false;
    CZFootprintCollider m_collider;
    CZCollisionSet* m_collisionSet = nullptr;
};
