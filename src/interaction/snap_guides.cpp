// The feedback while an object is dragged with alignment on: where it would snap, and to what.
#include <algorithm>
#include <cmath>

#include "core/box.h"
#include "core/polygon_math.h"
#include "entity/clock.h"
#include "entity/universe_mgr.h"
#include "interaction/object_manipulator.h"
#include "interaction/pos_aligner.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

// Corrections too small to see get no guide. Only the guides of large ones are animated.
constexpr float kVisibleTurn = 0.0034906585f;  // 0.2 degree
constexpr float kLargeTurn = 0.2617994f;       // 15 degrees
constexpr float kLargeMove = 0.25f;            // of the object's size

// A guide moves to its place in the first of this many periods, and stays there for the others.
constexpr int kPeriodsPerGuide = 3;

// The part of the way to its place that a guide has covered after a time.
static float GetGuideProgress(float seconds, float period) {
    const float periods = std::max(seconds, 0.0f) / period;
    const float whole = std::floor(periods);
    return std::fmod(whole, float(kPeriodsPerGuide)) == 0 ? ZEaseInOut(periods - whole) : 1;
}

// ---- The guides of the manipulator

void CZKSManipulator::FindSnaps(const CZCamera* camera) const {
    if (!camera || !camera->GetKS()) return;
    m_aligner->SetCollisionSet(m_objects.HasCollision() ? m_objects.GetCollisionSet() : nullptr);
    m_aligner->FindMatches(camera->GetKS()->GetPosition(), false);
}

// During a drag, each drawn frame starts a search. The guides' animation restarts when the result changes.
void CZKSManipulator::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    const CZManipulatorSettings& settings = m_objects.settings;
    const bool isAligning = settings.m_alignOn && m_alignerReady && m_aligner && m_hasLeftStart;
    if (options.passIndex != 0 || !isAligning) return;
    FindSnaps(options.camera);
    if (settings.m_showGuides) DrawGuides(port);
    if (!m_aligner->IsMandatoryUnmet())
        m_aligner->DrawFeedback(options, port, !settings.m_showGuides, settings.m_feedbackColor);
}

void CZKSManipulator::DrawGuides(IZGraphPort3D* port) {
    const float time = GetFramework()->GetClock()->GetTime();
    const float tolerance = GetFramework()->GetLengthTolerance(), period = m_objects.settings.m_guidePeriod;
    CZColor fill = m_objects.settings.m_guideFillColor, outline = m_objects.settings.m_guideOutlineColor;
    fill.a = outline.a = 1 - m_objects.settings.m_guideTransparency;

    port->SetLineWidth(2);
    for (const auto& target : m_objects.targets) {
        CZObject* object = target->GetObject();
        const CZFullKS* state = object ? object->GetKS() : nullptr;
        CZBox3D box;
        if (state) object->GetLocalBBox(kZBoxObstacles, &box);
        if (box.IsEmpty()) continue;

        // The target pose: the one to snap to or, if a mandatory match is missing, the one at the start of
        // the drag.
        CZSnapCorrection correction;
        if (m_aligner->IsMandatoryUnmet())
            correction.translation = target->dragStartPosition - state->GetPosition();
        else
            m_aligner->GetSnapCorrection(&correction);
        const float angle = correction.rotation.GetAngle();
        const float turn = std::min(angle, kZTwoPi - angle);
        if (correction.translation.IsNearlyZero(2 * tolerance) && turn < kVisibleTurn) continue;
        if (m_aligner->HasSnapStateChanged()) target->guideStart = time;

        const CZVector3 size = box.GetSize(), scaled = ZMultiplyEach(size, state->GetScale());
        const float reach = kLargeMove * std::fabs((scaled.x + scaled.y + scaled.z) / 3);
        const bool isLarge = correction.translation.Length() >= reach || turn >= kLargeTurn;
        const float progress =
            isLarge && period > 0 ? GetGuideProgress(time - target->guideStart, period) : 1;
        if (!(progress > 0)) continue;

        // The interpolated pose on the way there.
        CZOrientation turned, way;
        turned.SetProduct(correction.rotation, state->GetOrientation());
        turned.SetSlerp(state->GetQuaternion(), CZQuat(turned.GetQuat()), progress);
        way.SetRelative(turned, state->GetOrientation());
        CZVector3 position = state->GetPosition();
        if (correction.hasRotation) position = way.RotateAbout(position, correction.pivot);
        position += correction.translation * progress;

        port->PushMatrix();
        port->TranslateV(position);
        port->RotateV(turned.GetAngle() * 180 / kZPi, turned.GetRotationAxis());
        port->ScaleV(state->GetScale());
        port->TranslateV(box.GetCenter());
        port->ScaleV(size);
        port->SetColor(outline);
        ZDrawWireCube(port, 1);
        port->SetColor(fill);
        ZDrawSolidCube(port);
        port->PopMatrix();
    }
    port->SetLineWidth(1);
}

// ---- The feedback of the matches

namespace {

// Draws points slightly nearer to the eye, so that surfaces don't hide the points on them.
class CZFeedbackPen {
public:
    CZFeedbackPen(const CZCamera& camera, float tolerance, IZGraphPort3D* port)
        : m_camera(camera),
          m_port(port),
          m_lift(std::max(100 * tolerance, 0.0001f * (camera.GetFarDistance() - camera.GetNearDistance()))) {}

    void DrawLine(const CZVector3& a, const CZVector3& b) const {
        m_port->BeginLines();
        m_port->Vertex(Lift(a));
        m_port->Vertex(Lift(b));
        m_port->End();
    }
    void DrawPoints(const CZVector3& a, const CZVector3& b) const {
        m_port->BeginPoints();
        m_port->Vertex(Lift(a));
        m_port->Vertex(Lift(b));
        m_port->End();
    }

private:
    CZVector3 Lift(const CZVector3& point) const {
        CZVector3 towardsEye = m_camera.IsOrthographic() ? m_camera.GetKS()->GetRotation().GetZAxis()
                                                         : m_camera.GetKS()->GetPosition() - point;
        towardsEye.SetLength(m_lift);
        return point + towardsEye;
    }

    const CZCamera& m_camera;
    IZGraphPort3D* m_port;
    float m_lift;
};

}  // namespace

void CZPosAligner::DrawFeedback(const CZCameraOptions& options, IZGraphPort3D* port, bool lines,
                                const CZColor& color) const {
    if (m_matches.GetCount() == 0 || !options.camera || !options.camera->GetKS()) return;
    const CZFeedbackPen pen(*options.camera, m_matches.tolerance, port);
    port->SetPointSize(6);
    port->SetColor(color);
    port->SetLineStipple(4, 0xAAAA);

    CZVector3 allLineOffsets;
    for (const CZPosAlignMatch* match : m_matches)
        if (match->kind == kZMatchPointOnLine) allLineOffsets += match->offset;

    for (const CZPosAlignMatch* match : m_matches) {
        const CZVector3 snapped = match->sourcePoint + match->offset;
        if (lines && match->active) {
            pen.DrawLine(match->sourcePoint, snapped);
            pen.DrawPoints(match->sourcePoint, snapped);
        }

        // The object snaps to the extension of an edge: draw the line from the edge to that place.
        if (match->kind != kZMatchPointOnLine || match->contributes) continue;
        const CZVector3 corrected = match->sourcePoint + allLineOffsets, &middle = match->targetPoint;
        const bool isFarther = (corrected - middle).LengthSquared() > (snapped - middle).LengthSquared();
        port->SetLineStippleEnabled(true);
        pen.DrawLine(middle, isFarther ? corrected : snapped);
        port->SetLineStippleEnabled(false);
    }
    port->SetPointSize(1);
    port->SetLineStipple(1, 0xFFFF);
}
