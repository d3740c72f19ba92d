// Finds how a macro object snaps to others from where it is now.
//
// Each search compares the source entries of the moving object with the target entries of the candidates.
// What fits together is a match: a point on a point, a point on a line, a face on a face. Matches that
// contradict each other or make the object collide are dropped; the others add up to one correction of the
// object's pose. Nothing is moved here: who searches decides what becomes of the answer.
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

// How the pose of the moving object is to change: a turn about the pivot first, then a move.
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
    // Keeps the visible ones. Their snap geometry must be up to date.
    void SetCandidates(const CZObjectPtrFArray& candidates);
    // With collision on, no match is kept with which the object would stand in an obstacle of the set.
    void SetCollisionSet(CZCollisionSet* set) { m_collisionSet = set; }

    void FindMatches(const CZVector3& eye, bool stickyTargetsOnly);
    // Whether the object has moved since the last search, or there was none.
    bool IsOutdated() const;
    const CZPosAlignMatchPtrFArray& GetMatches() const { return m_matches; }
    // Whether a source entry that must snap has found nothing.
    bool IsMandatoryUnmet() const { return m_mandatoryUnmet; }
    // Whether the last search came out otherwise than the one before.
    bool HasSnapStateChanged() const { return m_snapStateChanged; }

    void GetSnapCorrection(CZSnapCorrection* correction) const;
    // The pose after the correction; the answers tell which part of it differs from the present one.
    void GetSnappedPose(CZVector3* position, bool* moved, CZOrientation* orientation, bool* turned) const;
    void GetSnapResult(bool withStickyInfo, CZSnapResult* result) const;

    // Shows the matches: what meets what, and with lines also the ways there.
    void DrawFeedback(const CZCameraOptions& options, IZGraphPort3D* port, bool lines,
                      const CZColor& color) const;

private:
    struct Source {
        const CZSnapDefinition* definition;
        int entry;
        float reach;  // how far away a target can be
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

    CZObject* GetCandidate(int index) const;  // null when it is gone
    void ReleaseMatches();

    CZEntityAddr m_movingObject;
    CZVector3 m_pivot;        // the middle of the moving object's box
    int m_searchedPose = -1;  // the object's change count in the last search
    std::vector<std::unique_ptr<CZEntityAddr>> m_candidates;

    std::vector<Target> m_targets;  // those in reach

    // The matches: all that were found, and those of them that hold.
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
