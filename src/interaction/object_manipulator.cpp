/*
 * Connects the mouse, the drag calculation and the snapping for a set of pose mixers. Setup clears
 * what an earlier drag left, targets are added next, and BeginDrag then records the pointer and
 * the start poses and makes the drag object for the channel. While m_dragging holds, Update passes
 * that object the current pointer. The aligner has a life of its own: the first suitable target
 * creates it, a second target puts it out of use, and GetSnapResult reads it on request.
 */
#include "interaction/object_manipulator.h"

#include <algorithm>
#include <utility>

#include "core/flex_array.h"
#include "core/scalar.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/mouse_state.h"
#include "entity/universe_mgr.h"
#include "interaction/pos_aligner.h"
#include "interaction/snap_result.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/pose_mixer.h"
#include "scene/snap_definition.h"

constexpr int kAlignAfterPixels = 3;  // smaller moves may just be an unsteady hand

// The header only declares CZPosAligner, and unique_ptr needs the complete type to delete it, so
// both are defined here.
CZKSManipulator::CZKSManipulator() = default;
CZKSManipulator::~CZKSManipulator() = default;

void CZKSManipulator::Reset() {
    ForgetDrag();
    CZMixableProcessor::Reset();
}

void CZKSManipulator::ForgetDrag() {
    // Releasing needs the mixers and the remembered transparencies, so it comes before the targets
    // are dropped.
    for (const auto& target : m_objects.targets) ReleaseTarget(target.get());
    // The drag object was made with a pointer to m_objects and therefore goes first.
    m_drag.reset();
    m_aligner.reset();
    m_objects = {};
    m_alignerReady = m_dragging = m_hasLeftStart = false;
}

void CZKSManipulator::Setup(int channel, bool controller, bool scheduled, float step, float angleDivisor) {
    MarkLoaded();
    // This replaces m_objects with its step and settings, so the step is stored only afterwards,
    // and SetSettings has to follow Setup.
    ForgetDrag();
    m_channel = channel;
    m_objects.step = step;
    m_angleDivisor = angleDivisor;
    SetController(controller);
    SetScheduled(scheduled);
}

// Targets that are already there keep the transparency they show; SetDragTransparency updates them
// as well.
void CZKSManipulator::SetSettings(const CZManipulatorSettings& settings) {
    m_objects.settings = settings;
    m_objects.settings.m_dragTransparency = ZLimit(settings.m_dragTransparency, 0, 1);
}

// ---- For the processor graph

// The guides are animated even while the mouse rests.
bool CZKSManipulator::IsTimeDependent() const {
    // Code that changes one of these values during use goes through ChangeTimeDependence, so that
    // the framework hears when the answer flips.
    const CZManipulatorSettings& settings = m_objects.settings;
    return settings.m_alignOn && m_alignerReady && settings.m_showGuides && settings.m_guidePeriod > 0;
}

// A slot is an index into the targets, so removing a target moves the later ones down by one. A
// slot out of range gives an empty result.
CZSlot CZKSManipulator::GetOutput(int slot) const {
    if (slot < 0 || slot >= GetTargetCount()) return {};
    CZPoseMixer* mixer = m_objects.targets[size_t(slot)]->GetMixer();
    if (m_channel == kZParamKSOrientation)
        return {mixer, m_objects.IsOrbiting() ? kZMixPosOri : kZMixOrientation};
    return {mixer, m_channel == kZParamKSScale ? kZMixPosScale : kZMixPosition};
}

// With neither flag set the channel makes no difference. Mixers are requested with this priority,
// so Setup must come first.
int CZKSManipulator::GetPriority() const {
    if (!IsController() && !IsScheduled()) return kZMixerPriorityGroup;
    return m_channel == kZParamKSOrientation ? kZMixerPriorityTurn : kZMixerPriorityNormal;
}

// ---- The drag

bool CZKSManipulator::FindPointer(CZDragPointer* pointer) const {
    // The result counts only when this returns true; on failure the pointer may be partly filled.
    IZUniverseMgr* framework = GetFramework();
    const CZMouseState* mouse = framework->GetMouseState();
    IZGraphPort3D* port = framework->GetActiveGraphPort();
    pointer->camera = framework->GetActiveCamera();
    if (!pointer->camera || !pointer->camera->GetKS() || !port || !mouse) return false;
    pointer->x = mouse->x;
    pointer->y = mouse->y;
    pointer->time = framework->GetClock()->GetTime();
    return pointer->camera->ScreenToWorld(float(mouse->x), float(mouse->y), port, &pointer->point);
}

void CZKSManipulator::BeginDrag() {
    // Cleared first, so that a failed start leaves Update with nothing to do.
    m_dragging = m_hasLeftStart = false;
    if (m_objects.targets.empty() || !FindPointer(&m_start)) return;
    // The start poses must be in place before the drag object begins, since later poses are
    // computed from them.
    m_objects.TakeStarts();
    for (const auto& target : m_objects.targets) target->guideStart = m_start.time;

    if (m_channel == kZParamKSPosition)
        m_drag = ZMakeMoveDrag(&m_objects);
    else if (m_channel == kZParamKSOrientation)
        m_drag = ZMakeTurnDrag(&m_objects, m_angleDivisor);
    else if (m_channel == kZParamKSScale)
        m_drag = ZMakeScaleDrag(&m_objects);
    // Setup empties m_drag, so an unknown channel leaves it null and no drag starts.
    m_dragging = m_drag && m_drag->Begin(m_start);
}

int CZKSManipulator::Update() {
    CZDragPointer pointer;
    if (!m_dragging || m_objects.targets.empty() || !FindPointer(&pointer)) return kZDone;
    // Comes before the drag update, so that obstacles marked stale here are known to be so in the
    // same update.
    NoticeNewMeshes();
    // Once set, this stays set even if the mouse returns to its start; a new drag clears it.
    if (m_objects.settings.m_alignOn && m_alignerReady && !pointer.IsNear(m_start, kAlignAfterPixels))
        m_hasLeftStart = true;
    m_drag->Update(pointer, GetWeight());
    return kZDone;
}

// A mesh that arrives during the drag can become an obstacle, or a target to snap to.
void CZKSManipulator::NoticeNewMeshes() {
    // The first target stands for all: its topmost parent is taken as the scene. Update has made
    // sure that there is one.
    const CZObject* scene = m_objects.targets[0]->GetObject();
    while (scene && scene->GetParent()) scene = scene->GetParent();
    if (!scene || !scene->IsCompositeObject()) return;
    const CZCompositeGeom* all = static_cast<const CZCompositeObject*>(scene)->GetCompositeGeom();
    const int count = all ? all->GetVertexCount() : 0;
    // The vertex count serves as a cheap sign of change. Going from 1200 to 1500 marks the
    // obstacles stale once; the next update finds 1500 again and stops here.
    if (std::exchange(m_sceneVertices, count) == count) return;
    m_objects.MarkObstaclesStale();
    if (m_aligner && GetFramework()->GetMacroObjects())
        ZRefreshSnapBoxes(*GetFramework()->GetMacroObjects(), m_aligner->GetMovingObject());
}

CZVector3 CZKSManipulator::GetDragVelocity() const {
    return m_drag ? m_drag->GetVelocity() : CZVector3();
}

void CZKSManipulator::GetSnapResult(CZPoseMixer* mixer, CZSnapResult* result) const {
    // Each early return, and a mixer that is no target, thus leaves an empty result.
    result->Clear();
    if (!m_objects.settings.m_alignOn || !m_alignerReady || !m_aligner) return;

    // The object may have moved since the last drawn frame.
    if (m_hasLeftStart && m_aligner->IsOutdated()) FindSnaps(GetFramework()->GetActiveCamera());
    for (const auto& target : m_objects.targets) {
        if (target->GetMixer() != mixer) continue;
        // When a required snap isn't met, the result carries the start position and asks for a
        // revert instead of a snap.
        if (m_aligner->IsMandatoryUnmet()) {
            result->SetPosition(target->dragStartPosition);
            result->SetRevert(true);
        } else {
            m_aligner->GetSnapResult(true, result);
        }
        return;
    }
}

// ---- Settings that apply at once

// Changes settings, and tells the framework if that starts or ends the manipulator's time dependence.
template <class F>
void CZKSManipulator::ChangeTimeDependence(const F& change) {
    // Only a flip is reported, with !before as the new state. With alignment and guides in use, a
    // period going from 0 to 2 reports true, and from 2 to 3 nothing.
    const bool before = IsTimeDependent();
    change();
    if (IsTimeDependent() != before && GetFramework())
        GetFramework()->OnProcessorActiveChanged(this, !before);
}

void CZKSManipulator::SetAlignEnabled(bool on) {
    ChangeTimeDependence([&] { m_objects.settings.m_alignOn = on; });
}

void CZKSManipulator::SetShowAlignGuides(bool on) {
    ChangeTimeDependence([&] { m_objects.settings.m_showGuides = on; });
}

void CZKSManipulator::SetGuideRange(float seconds) {
    ChangeTimeDependence([&] { m_objects.settings.m_guidePeriod = seconds; });
}

void CZKSManipulator::SetDragTransparency(float value) {
    value = ZLimit(value, 0, 1);
    // Compared after limiting, so 1.5 changes nothing when the value is already 1.
    if (value == m_objects.settings.m_dragTransparency) return;
    m_objects.settings.m_dragTransparency = value;
    for (const auto& target : m_objects.targets) ShowTransparency(target.get());
}

// Applies the transparency of the drag or, when there is none, the object's own.
void CZKSManipulator::ShowTransparency(CZDragTarget* target) const {
    CZObject* object = target->GetObject();
    if (!object || !GetFramework()->IsInteractive()) return;
    const float transparency = m_objects.settings.m_dragTransparency;
    // A given transparency of 0 means that the object shows its own. Reading it at another time
    // would take the drag's value for the object's: with 0.2 of its own, then 0.5 and 0.7 from the
    // drag, 0.2 stays remembered and returns at 0.
    if (target->givenTransparency == 0) target->ownTransparency = object->GetOwnTransparency();
    target->givenTransparency = transparency;
    ZSetObjectTransparency(object, transparency > 0 ? transparency : target->ownTransparency);
}

// ---- Targets

CZObject* CZKSManipulator::GetTargetObject(const CZFullKS* state) {
    return state && state->GetOwnerCount() > 0 ? ZAsObject(state->GetOwner(0)) : nullptr;
}

bool CZKSManipulator::AddTarget(CZPoseMixer* mixer) {
    if (!mixer || !mixer->GetKS()) return false;
    CZObject* object = GetTargetObject(mixer->GetKS());
    // One entry per mixer lets RemoveTarget find and release it completely.
    for (const auto& target : m_objects.targets)
        if (target->GetMixer() == mixer) return false;

    ChangeTimeDependence([&] {
        m_objects.targets.push_back(std::make_unique<CZDragTarget>(mixer, object));
        CZDragTarget* target = m_objects.targets.back().get();
        mixer->AddDriver(this);
        if (m_objects.settings.m_dragTransparency > 0) ShowTransparency(target);
        // Scaling takes no part in collision.
        if (object && GetFramework()->IsInteractive() && m_channel != kZParamKSScale)
            m_objects.AddCollidable(target);

        // Only a single object snaps to others.
        if (!m_objects.IsSingle())
            m_alignerReady = m_hasLeftStart = false;
        else if (object && object->IsMacroObject() && m_channel == kZParamKSPosition)
            CreateAligner(object);
    });
    return true;
}

void CZKSManipulator::CreateAligner(CZObject* object) {
    // An aligner that already exists keeps its candidates and is only put back into use.
    if (!m_aligner) {
        m_aligner = std::make_unique<CZPosAligner>();
        m_aligner->SetTolerance(GetFramework());
        m_aligner->SetMovingObject(object);
        CZObjectPtrFArray candidates;
        if (const CZObjectPtrFArray* macroObjects = GetFramework()->GetMacroObjects())
            ZFilterObjectsBySnapType(*macroObjects, object->GetMacroObjectInfo()->GetSnapTypeText(),
                                     &candidates);

        // The object can't snap to objects that move along with it.
        CZObjectPtrFArray companions;
        // Added by hand, so that the object is never a candidate for itself.
        companions.Add(object);
        ZCollectFollowers({object}, &companions);
        // Runs backwards because RemoveAt shifts the later entries: after removing index 2 of 5,
        // the old 3 and 4 move down, but they have been tested already.
        for (int i = candidates.GetCount() - 1; i >= 0; i--) {
            const auto holds = [candidate = candidates[i]](const CZObject* companion) {
                return candidate == companion || candidate->HasAncestor(companion);
            };
            if (std::any_of(companions.begin(), companions.end(), holds)) candidates.RemoveAt(i);
        }
        ZRefreshSnapBoxes(candidates, object);
        m_aligner->SetCandidates(candidates);
    }
    m_alignerReady = true;
}

void CZKSManipulator::RemoveTarget(CZPoseMixer* mixer) {
    auto& targets = m_objects.targets;
    const auto found = std::find_if(targets.begin(), targets.end(),
                                    [mixer](const auto& target) { return target->GetMixer() == mixer; });
    // A target can have lost its mixer and would then match a null argument, so null is refused
    // separately.
    if (!mixer || found == targets.end()) return;
    ChangeTimeDependence([&] {
        // Everything that needs the target comes before the erase, which destroys it.
        m_objects.RemoveCollidable(**found);
        if (m_aligner && m_aligner->GetMovingObject() == (*found)->GetObject()) {
            m_aligner.reset();
            m_alignerReady = false;
        }
        ReleaseTarget(found->get());
        targets.erase(found);
    });

    // The constraint to the object's group takes effect again.
    GetFramework()->OnProcessorPriorityChanged(mixer);
}

// The target may already be partly deleted.
void CZKSManipulator::ReleaseTarget(CZDragTarget* target) {
    if (CZPoseMixer* mixer = target->GetMixer()) mixer->RemoveDriver(this);
    CZObject* object = target->GetObject();
    // The old value returns only if the object still shows what the drag gave it. If the drag gave
    // 0.5 and something else has since set 0.9, the 0.9 stays.
    if (object && target->givenTransparency > 0 && object->GetOwnTransparency() == target->givenTransparency)
        ZSetObjectTransparency(object, target->ownTransparency);
}
