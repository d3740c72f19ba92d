// Matches between features of objects that are aligned, and the choice of those that are compatible.
//
// A match tells how to bring one feature of the moving object onto a feature of another object. A search
// finds many that contradict each other: ZResolveMatches keeps the best compatible ones.
#pragma once

#include "core/flex_array.h"
#include "core/orientation.h"
#include "core/vectors.h"

enum EZMatchKind : int { kZMatchPointOnLine = 1, kZMatchPointOnPoint = 2, kZMatchFaceOnFace = 3 };

// Turns that differ by less than this count as equal.
constexpr float kZSameTurn = 0.0017453292f;  // 0.1 degree

struct CZPosAlignMatch {
    EZMatchKind kind = kZMatchPointOnPoint;
    int sourceEntry = 0;    // of the moving object
    int sourceElement = 0;  // the point; 0 for a face
    int targetObject = 0;   // among the candidates
    int targetEntry = 0;    // of that object
    int targetElement = 0;  // the point or segment; 0 for a face
    int targetFace = 7;     // of the target's box; 7 for points and lines

    CZVector3 sourcePoint;   // for a face, its centre
    CZVector3 targetPoint;   // for a segment its middle, for a face its centre
    CZVector3 direction;     // of the segment, or the face's normal; zero for a point
    CZOrientation rotation;  // of the moving object about its pivot, before it is moved
    CZVector3 offset;
    float offsetLength = 0;
    float distance = 0;  // between the features at present
    float snapDistance = 0;
    float unsnapDistance = 0;

    bool active = false;       // requires a move
    bool rotates = false;      // requires a turn
    bool contributes = false;  // the features would really touch
    bool mandatory = false;
    bool sticky = false;
    bool orientationOnly = false;  // the offset doesn't count

    void SetOffset(const CZVector3& newOffset, float tolerance);
    void SetRotation(const CZOrientation& newRotation);
};

// The matches of a search, in order of precedence.
class CZPosAlignMatchPtrFArray : public CZFlexArray<CZPosAlignMatch*> {
public:
    int CompareElements(CZPosAlignMatch* const* a, CZPosAlignMatch* const* b) const override;

    CZVector3 eye;
    float tolerance = 0.01f;
    float toleranceSquared = 1e-4f;
};

// Face matches that a single pose of the object can satisfy.
class CZFaceToFaceMatchGroup {
public:
    static constexpr int kMaxMatches = 6;

    // Adds a match unless it conflicts with one in the group. With replace, it takes the place of worse ones
    // that conflict.
    void Offer(CZPosAlignMatch* match, bool replace, float tolerance);

    int GetCount() const { return m_count; }
    CZPosAlignMatch* GetAt(int index) const { return m_matches[index]; }
    float GetLargestDistance() const;

private:
    int m_count = 0;
    CZPosAlignMatch* m_matches[kMaxMatches] = {};
};

// The best group first.
class CZFaceToFaceMatchGroupPtrFArray : public CZFlexArray<CZFaceToFaceMatchGroup*> {
public:
    int CompareElements(CZFaceToFaceMatchGroup* const* a, CZFaceToFaceMatchGroup* const* b) const override;

    float tolerance = 0.01f;
};

// Sorts the matches and removes those that conflict with better ones, without deleting them.
void ZResolveMatches(CZPosAlignMatchPtrFArray* matches);
