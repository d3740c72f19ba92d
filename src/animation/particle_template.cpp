/*
 * Builds the small triangle meshes that stand for one particle. ZMakeParticleTemplate picks a
 * shape by number and lets the helpers append to a single list, so a shape can be put together
 * from several parts, such as a cone from a disc and its sides. There are no indices: triangles
 * repeat the corners they share, and each three vertices in a row are one triangle. The meshes are
 * centred on the origin, except for the cone, whose base lies there.
 */
#include "animation/particle_template.h"

#include <cmath>

#include "core/scalar.h"

namespace {

using Template = std::vector<CZParticleVertex>;

constexpr float kRadius = 0.05f;
constexpr int kDiscSegments = 8;
constexpr int kSphereSegments = 6;

// With the radius these make an equilateral triangle with edges of 0.1: its height is 0.0289 +
// 0.0577 = 0.0866. Its centre is at the origin, so that it spins in place.
constexpr float kTriangleBase = 0.02886751f;
constexpr float kTriangleTip = 0.05773503f;
constexpr CZParticleVertex kTriangle[] = {{{-kRadius, -kTriangleBase, 0}, {0, 0}},
                                          {{kRadius, -kTriangleBase, 0}, {1, 0}},
                                          {{0, kTriangleTip, 0}, {0.5f, 1}}};
// The same triangle after half a turn, but with its picture upright. Together they form the star.
constexpr CZParticleVertex kInvertedTriangle[] = {{{0, -kTriangleTip, 0}, {0.5f, 0}},
                                                  {{kRadius, kTriangleBase, 0}, {1, 1}},
                                                  {{-kRadius, kTriangleBase, 0}, {0, 1}}};

void Append(Template* vertices, const CZParticleVertex (&triangle)[3]) {
    vertices->insert(vertices->end(), triangle, triangle + 3);
}

// Adds a square with the full picture on it. u and v are half of its edges.
void AppendSquare(Template* vertices, const CZVector3& centre, const CZVector3& u, const CZVector3& v) {
    // The corners run counterclockwise when seen from the side to which the cross product of u and
    // v points. Swapping u and v turns the square over.
    const CZParticleVertex corners[] = {{centre - u - v, {0, 0}},
                                        {centre + u - v, {1, 0}},
                                        {centre + u + v, {1, 1}},
                                        {centre - u + v, {0, 1}}};
    Append(vertices, {corners[0], corners[1], corners[2]});
    Append(vertices, {corners[0], corners[2], corners[3]});
}

void AppendCube(Template* vertices) {
    constexpr float kHalf = kRadius / 2;
    for (int axis = 0; axis < 3; ++axis) {
        CZVector3 normal, u, v;
        // Relies on new vectors being zero, as one component of each is set. For axis 0 the face
        // is at x = 0.025, with u along Y and v along Z. The opposite face swaps them, so that
        // both face outwards.
        normal[axis] = u[(axis + 1) % 3] = v[(axis + 2) % 3] = kHalf;
        AppendSquare(vertices, normal, u, v);
        AppendSquare(vertices, -normal, v, u);
    }
}

CZVector3 GetRimPoint(int segment) {
    // Segment 8 comes round to segment 0 again, which closes the ring without a special case.
    const float angle = float(segment) * 2 * kZPi / kDiscSegments;
    return {kRadius * std::cos(angle), kRadius * std::sin(angle), 0};
}

void AppendDisc(Template* vertices) {
    const auto onRim = [](int segment) {
        const CZVector3 point = GetRimPoint(segment);
        // Maps -0.05 to 0 and 0.05 to 1. The factor 10 is one over twice kRadius and must change
        // along with it.
        return CZParticleVertex{point, {(point.x + kRadius) * 10, (point.y + kRadius) * 10}};
    };
    for (int i = 1; i <= kDiscSegments; ++i)
        Append(vertices, {{{0, 0, 0}, {0.5f, 0.5f}}, onRim(i - 1), onRim(i)});
}

void AppendConeSides(Template* vertices) {
    // The height equals that of the flat triangle, so the cone has the same outline from the side.
    // The picture is wrapped once around the rim and meets at the tip.
    constexpr CZParticleVertex kApex = {{0, 0, 0.08660254f}, {0.5f, 1}};
    for (int i = 1; i <= kDiscSegments; ++i)
        Append(vertices, {kApex,
                          {GetRimPoint(i - 1), {float(i - 1) / kDiscSegments, 0}},
                          {GetRimPoint(i), {float(i) / kDiscSegments, 0}}});
}

// Two caps, and a band on either side of the equator.
void AppendSphere(Template* vertices) {
    // The poles are on the Y axis. Height and width must lie on a unit circle, such as 0.707 and
    // 0.707, or the point leaves the sphere. The picture is projected along Z, so it appears
    // mirrored on the back.
    const auto at = [](float height, float width, int segment) {
        const float angle = float(segment) * 2 * kZPi / kSphereSegments;
        const CZVector3 unit{width * std::cos(angle), height, width * std::sin(angle)};
        return CZParticleVertex{unit * kRadius, {0.5f + unit.x / 2, 0.5f + unit.y / 2}};
    };
    constexpr float kSine45 = 0.707107f;
    for (int i = 0; i < kSphereSegments; ++i)
        Append(vertices, {at(1, 0, 0), at(kSine45, kSine45, i + 1), at(kSine45, kSine45, i)});
    // The segments run the other way from the upper cap, so that this one faces outwards as well.
    for (int i = 0; i < kSphereSegments; ++i)
        Append(vertices, {at(-1, 0, 0), at(-kSine45, kSine45, i), at(-kSine45, kSine45, i + 1)});

    const auto appendBand = [&](float top, float topWidth, float bottom, float bottomWidth) {
        for (int i = 0; i < kSphereSegments; ++i) {
            // Both triangles of a band's segment share the edge from start to across.
            const CZParticleVertex start = at(bottom, bottomWidth, i), across = at(top, topWidth, i + 1);
            Append(vertices, {start, at(top, topWidth, i), across});
            Append(vertices, {start, across, at(bottom, bottomWidth, i + 1)});
        }
    };
    appendBand(kSine45, kSine45, 0, 1);
    appendBand(0, 1, -kSine45, kSine45);
}

}  // namespace

std::vector<CZParticleVertex> ZMakeParticleTemplate(int shape) {
    Template vertices;
    switch (shape) {
        case 1:
            Append(&vertices, kTriangle);
            Append(&vertices, kInvertedTriangle);
            break;
        case 2:
            AppendSquare(&vertices, {0, 0, 0}, {kRadius, 0, 0}, {0, kRadius, 0});
            break;
        case 3:
            AppendDisc(&vertices);
            break;
        case 4:
            AppendCube(&vertices);
            break;
        case 5:
            AppendSphere(&vertices);
            break;
        case 6:
            AppendDisc(&vertices);
            AppendConeSides(&vertices);
            break;
        // Shape 0 and unknown numbers give the triangle, so the result is never empty.
        default:
            Append(&vertices, kTriangle);
    }
    return vertices;
}
