// Creates entities, adds them to worlds, and keeps the managers in step.
#include "animation/animation_mgr.h"
#include "behavior/event_dispatcher.h"
#include "behavior/selection_sensor.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/entity_factory.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "material/image.h"
#include "material/material.h"
#include "material/media_registry.h"
#include "material/movie.h"
#include "material/sound.h"
#include "material/text_map.h"
#include "modelling/geometry_modelling_manager.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/selection_bbox_updater.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

// Passes a null entity through untouched, so the creation functions that take a class id can hand
// the factory's null straight to their caller.
template <class T>
T* GiveFramework(T* entity, IZUniverseMgr* framework) {
    if (entity) entity->SetFramework(framework);
    return entity;
}

// The variant for factory functions that report a status and return the entity through a pointer.
// On failure *entity is never read, so the factory may leave it unset. On success the two-argument
// overload above does the work, and the status comes back unchanged either way.
template <class T>
int GiveFramework(int status, T** entity, IZUniverseMgr* framework) {
    if (!ZFailed(status)) GiveFramework(*entity, framework);
    return status;
}

// The kinematic state that an output belongs to, directly or through a pose owner.
CZFullKS* GetPoseOf(CZIOEntity* entity) {
    // A processor counts only if it is a pose owner with at least one output, and its first output
    // then takes its place. Only this one step is followed. Any other processor yields null, which
    // the caller must expect.
    if (entity && entity->IsProcessor()) {
        const auto* owner = static_cast<const CZProcessor*>(entity);
        if (!owner->IsPoseOwner() || owner->GetOutputCount() == 0) return nullptr;
        entity = owner->GetOutput(0).entity;
    }
    return ZCastTo<CZFullKS>(entity);
}

}  // namespace

// ---- Creation

int CZFramework::CreateActionFromTag(int tag, CZAction** action) {
    // The factory call is itself an argument, so it has filled *action before GiveFramework's body
    // runs. The helper therefore takes the address of the pointer: its value, passed alongside,
    // could be read before the factory sets it. The other functions that take a tag work the same
    // way.
    return GiveFramework(m_entityFactory->CreateActionFromTag(tag, action), action, this);
}

int CZFramework::CreateDataMapFromTag(int tag, CZDataMap** dataMap) {
    return GiveFramework(m_entityFactory->CreateDataMapFromTag(tag, dataMap), dataMap, this);
}

int CZFramework::CreateObjectFromTag(int tag, CZObject** object) {
    return GiveFramework(m_entityFactory->CreateObjectFromTag(tag, object), object, this);
}

int CZFramework::CreateProcessorFromTag(int tag, CZProcessor** processor) {
    return GiveFramework(m_entityFactory->CreateProcessorFromTag(tag, processor), processor, this);
}

int CZFramework::CreatePropertyFromTag(int tag, CZProperty** property) {
    return GiveFramework(m_entityFactory->CreatePropertyFromTag(tag, property), property, this);
}

int CZFramework::CreateSensorFromTag(int tag, CZSensor** sensor) {
    return GiveFramework(m_entityFactory->CreateSensorFromTag(tag, sensor), sensor, this);
}

CZBehavior* CZFramework::CreateBehavior() {
    return GiveFramework(m_entityFactory->CreateBehavior(), this);
}

// The new sensor knows its framework but belongs to no world yet. Until AddSensorToWorld runs,
// neither the universe nor the event dispatcher has been told of it here. The same split between
// creating and adding holds for the other entity kinds.
CZSensor* CZFramework::CreateSensor(int typeId) {
    return GiveFramework(m_entityFactory->CreateSensor(typeId), this);
}

CZAction* CZFramework::CreateAction(int typeId) {
    return GiveFramework(m_entityFactory->CreateAction(typeId), this);
}

CZObject* CZFramework::CreateObject(int typeId) {
    return GiveFramework(m_entityFactory->CreateObject(typeId), this);
}

CZProcessor* CZFramework::CreateProcessor(int typeId) {
    return GiveFramework(m_entityFactory->CreateProcessor(typeId), this);
}

CZProperty* CZFramework::CreateProperty(int typeId) {
    return GiveFramework(m_entityFactory->CreateProperty(typeId), this);
}

CZDataMap* CZFramework::CreateDataMap(int typeId) {
    return GiveFramework(m_entityFactory->CreateDataMap(typeId), this);
}

// Builds the three parts first, links them, and only then adds them. The world has to go in before
// its geometry and state, because its index exists only once the universe has taken it, and the
// two Add functions below do nothing for an index without a world.
CZWorld* CZFramework::CreateWorld(int* worldIndex) {
    auto* geometry = static_cast<CZCompositeGeom*>(CreateDataMap(kZClassCompositeGeom));
    auto* state = static_cast<CZFullKS*>(CreateProperty(kZClassFullKS));
    auto* world = static_cast<CZWorld*>(CreateObject(kZClassWorld));
    for (CZEntity* entity :
         {static_cast<CZEntity*>(geometry), static_cast<CZEntity*>(state), static_cast<CZEntity*>(world)})
        entity->MarkLoaded();
    world->SetKSAndGeom(state, geometry);

    const int index = m_universe->AddWorld(world);
    AddDataMapToWorld(geometry, index);
    AddPropertyToWorld(state, index);
    // Callers that only want the pointer may leave worldIndex null.
    if (worldIndex) *worldIndex = index;
    return world;
}

// ---- Placing

void CZFramework::AddActionToWorld(CZAction* action, int worldIndex) {
    m_universe->AddActionToWorld(action, worldIndex);
    CZBehavior* behavior = GetDefaultBehavior();
    // Only an action without any behavior goes to the default one; an action that was linked
    // before being added keeps its links. Without a default behavior it simply stays unlinked.
    if (behavior && action->GetBehaviors().GetCount() == 0) behavior->AddAction(action);
}

void CZFramework::AddActionToCurrentWorld(CZAction* action) {
    AddActionToWorld(action, m_universe->GetCurrentWorldIndex());
}

// The universe takes the behavior before the dispatcher hears of it, so the dispatcher's handler
// runs with the behavior already in its world.
void CZFramework::AddBehaviorToWorld(CZBehavior* behavior, int worldIndex) {
    m_universe->AddBehaviorToWorld(behavior, worldIndex);
    m_eventDispatcher->OnBehaviorAdded(behavior);
}

void CZFramework::AddBehaviorToCurrentWorld(CZBehavior* behavior) {
    AddBehaviorToWorld(behavior, m_universe->GetCurrentWorldIndex());
}

void CZFramework::AddSensorToWorld(CZSensor* sensor, int worldIndex) {
    // An index without a world makes this a silent no-op: no manager learns of the sensor, and the
    // caller gets no error. Objects, properties, data maps and processors are treated alike.
    if (!m_universe->GetWorld(worldIndex)) return;
    m_universe->AddSensorToWorld(sensor, worldIndex);
    CZBehavior* behavior = GetDefaultBehavior();
    // Comes before RegisterSensor, so that a sensor without a behavior already has the default
    // one, if there is one, when the dispatcher sees it.
    if (behavior && !sensor->GetBehavior()) behavior->AddSensor(sensor);
    m_eventDispatcher->RegisterSensor(sensor);
}

void CZFramework::AddSensorToCurrentWorld(CZSensor* sensor) {
    AddSensorToWorld(sensor, m_universe->GetCurrentWorldIndex());
}

void CZFramework::AddObjectToWorld(CZObject* object, int worldIndex) {
    if (!m_universe->GetWorld(worldIndex)) return;
    m_universe->AddObjectToWorld(object, worldIndex);
    // The framework remembers the selection info that was added last, whether it came from
    // EnsureSelectionInfo or from elsewhere. Once this is set, EnsureSelectionInfo has nothing
    // left to do.
    if (object->IsSelectionInfo()) m_selectionInfo = static_cast<CZSelectionInfo*>(object);
    // The viewer set keeps its own lists of cameras, lights and shapes. Other kinds of object are
    // held by the universe alone, but the dispatcher is told of every kind.
    if (object->IsCamera())
        m_viewerSet->AddSceneCamera(static_cast<CZCamera*>(object));
    else if (object->IsLight())
        m_viewerSet->AddLight(object);
    else if (object->IsShape())
        m_viewerSet->AddShape(static_cast<CZShape*>(object));
    m_eventDispatcher->OnObjectAdded(object);
}

void CZFramework::AddObjectToCurrentWorld(CZObject* object) {
    AddObjectToWorld(object, m_universe->GetCurrentWorldIndex());
}

void CZFramework::AddPropertyToWorld(CZProperty* property, int worldIndex) {
    if (!m_universe->GetWorld(worldIndex)) return;
    m_universe->AddPropertyToWorld(property, worldIndex);
    // Materials are the only properties that need a second manager; the rest are known to the
    // universe only.
    if (auto* material = ZCastTo<CZMaterial>(property)) m_viewerSet->AddMaterial(material);
}

void CZFramework::AddPropertyToCurrentWorld(CZProperty* property) {
    AddPropertyToWorld(property, m_universe->GetCurrentWorldIndex());
}

void CZFramework::AddDataMapToWorld(CZDataMap* dataMap, int worldIndex) {
    if (!m_universe->GetWorld(worldIndex)) return;
    m_universe->AddDataMapToWorld(dataMap, worldIndex);
    // The first matching kind wins, so a data map reaches at most one manager besides the
    // universe. The order of the tests matters for a class that would pass more than one of them.
    if (auto* geometry = ZCastTo<CZGeometry>(dataMap))
        m_geomModelingMgr->AddGeometry(geometry);
    else if (dataMap->IsKindOf(kZClassAnimMap))
        m_animationMgr->AddAnimationMap(dataMap);
    else if (auto* image = ZCastTo<CZImage>(dataMap))
        m_viewerSet->AddImage(image);
    else if (auto* text = ZCastTo<CZ2DText>(dataMap))
        m_viewerSet->Add2DText(text);
    else if (auto* movie = ZCastTo<CZMovie>(dataMap))
        m_mediaRegistry->AddMovie(movie);
    else if (auto* sound = ZCastTo<CZSound>(dataMap))
        m_mediaRegistry->AddSound(sound);
}

void CZFramework::AddProcessorToWorld(CZProcessor* processor, int worldIndex, bool activate) {
    if (!m_universe->GetWorld(worldIndex)) return;
    m_universe->AddProcessorToWorld(processor, worldIndex);
    // The scheduler applies the activate flag, so it has to come before OnProcessorJoined, which
    // asks the processor whether it is active.
    m_scheduler->AddProcessor(processor, activate);
    if (processor->IsKindOf(kZClassAnimDriver)) m_animationMgr->AddDriver(processor);
    m_eventDispatcher->AddManipRecords(processor);

    // While the graph is frozen, a stored order may follow, which already accounts for this. SetGraphFrozen
    // does it for the processors that the order doesn't contain.
    if (!m_scheduler->IsGraphFrozen()) OnProcessorJoined(processor);
}

// An inactive processor is kept from the modelling manager here; ActivateProcessor reports it if
// it is switched on later. The group constraints are checked in both cases.
void CZFramework::OnProcessorJoined(CZProcessor* processor) {
    if (processor->IsActive()) m_geomModelingMgr->OnProcessorActivated(processor);
    UpdateGroupConstraints(processor, kZProcessorAdded);
}

void CZFramework::AddProcessor(CZProcessor* processor, bool activate) {
    AddProcessorToWorld(processor, m_universe->GetCurrentWorldIndex(), activate);
}

void CZFramework::AddViewer(CZViewer* viewer) {
    // The scheduler gets every viewer, while the viewer set gets only the 3D ones. RemoveViewer
    // makes the same distinction.
    m_scheduler->AddViewer(viewer);
    if (auto* viewer3D = ZCastTo<CZViewer3D>(viewer)) m_viewerSet->AddViewer(viewer3D);
}

void CZFramework::RemoveViewer(CZViewer* viewer) {
    m_scheduler->RemoveViewer(viewer);
    if (auto* viewer3D = ZCastTo<CZViewer3D>(viewer)) m_viewerSet->RemoveViewer(viewer3D);
}

void CZFramework::ReserveActions(int count, int worldIndex) {
    m_universe->ReserveActionsInWorld(count, worldIndex);
}

void CZFramework::ReserveBehaviors(int count, int worldIndex) {
    m_universe->ReserveBehaviorsInWorld(count, worldIndex);
}

void CZFramework::ReserveDataMaps(int count, int worldIndex) {
    m_universe->ReserveDataMapsInWorld(count, worldIndex);
}

void CZFramework::ReserveObjects(int count, int worldIndex) {
    m_universe->ReserveObjectsInWorld(count, worldIndex);
}

void CZFramework::ReserveProcessors(int count, int worldIndex) {
    m_universe->ReserveProcessorsInWorld(count, worldIndex);
}

void CZFramework::ReserveProperties(int count, int worldIndex) {
    m_universe->ReservePropertiesInWorld(count, worldIndex);
}

void CZFramework::ReserveSensors(int count, int worldIndex) {
    m_universe->ReserveSensorsInWorld(count, worldIndex);
}

void CZFramework::RegisterMacroObject(CZObject* object) {
    m_universe->RegisterMacroObject(object);
}

void CZFramework::UnregisterMacroObject(CZObject* object) {
    m_universe->UnregisterMacroObject(object);
}

// Builds a linked set of four: a state, the selection info that uses it, a sensor that watches the
// selection and a processor that updates its box. Each is linked to what it depends on before it
// is added, so the managers never meet a half-connected one. A second call returns at once.
void CZFramework::EnsureSelectionInfo() {
    if (m_selectionInfo) return;
    auto* state = static_cast<CZFullKS*>(CreateProperty(kZClassFullKS));
    state->MarkLoaded();
    AddPropertyToCurrentWorld(state);

    auto* selection = static_cast<CZSelectionInfo*>(CreateObject(kZClassSelectionInfo));
    selection->SetKS(state);
    // This also sets m_selectionInfo, through AddObjectToWorld, which is what makes later calls
    // return early.
    AddObjectToCurrentWorld(selection);

    auto* sensor = static_cast<CZSelectionSensor*>(CreateSensor(kZClassSelectionSensor));
    sensor->SetSelection(selection);
    AddSensorToCurrentWorld(sensor);

    auto* updater = static_cast<CZSelectionBBoxUpdater*>(CreateProcessor(kZClassSelectionBBoxUpdater));
    updater->SetSelectionInfo(selection);
    AddProcessor(updater, true);
}

// ---- Processors

CZProcessor* CZFramework::FindProcessorByType(int typeId) {
    // Searches the current world only. Processors that belong to the universe as a whole are found
    // through FindUniverseProcessorByType.
    return m_universe->FindProcessorInWorld(typeId, m_universe->GetCurrentWorldIndex());
}

void CZFramework::ActivateProcessor(CZProcessor* processor) {
    // Makes a repeated call harmless: the scheduler, the modelling manager and the group
    // constraints hear only of real changes. DeactivateProcessor has the mirrored test.
    if (processor->IsActive()) return;
    m_scheduler->RegisterProcessor(processor);
    m_geomModelingMgr->OnProcessorActivated(processor);
    UpdateGroupConstraints(processor, kZProcessorActivated);
}

void CZFramework::DeactivateProcessor(CZProcessor* processor) {
    if (!processor->IsActive()) return;
    m_scheduler->UnregisterProcessor(processor);
    m_geomModelingMgr->OnProcessorDeactivated(processor);
    UpdateGroupConstraints(processor, kZProcessorDeactivated);
}

void CZFramework::OnProcessorActiveChanged(CZProcessor* processor, bool on) {
    // Only the scheduler is told here. The modelling manager and the group constraints are
    // informed by ActivateProcessor and DeactivateProcessor instead.
    m_scheduler->OnActiveCountChanged(processor, on);
}

// Expects the processor to have its new priority already. The mixers are exchanged first, so the
// scheduler, the dispatcher and the group constraints then work with the final outputs.
void CZFramework::OnProcessorPriorityChanged(CZProcessor* processor) {
    // A processor that feeds a pose mixer needs a mixer of its own priority.
    if (processor->IsKindOf(kZClassMixableProcessor)) {
        for (int i = 0; i < processor->GetOutputCount(); ++i) {
            auto* oldMixer = ZCastTo<CZPoseMixer>(processor->GetOutput(i).entity);
            if (!oldMixer) continue;
            CZFullKS* state = oldMixer->GetKS();
            // For example, a processor moved from priority 3 to 5 still feeds the mixer of
            // priority 3; 3 differs from 5, so it goes on to get the mixer of 5. An output whose
            // mixer already has priority 5 is left alone.
            if (!state || oldMixer->GetPriority() == processor->GetPriority()) continue;

            CZPoseMixer* newMixer = GetPoseMixer(state, processor->GetPriority(), true);
            static_cast<CZMixableProcessor*>(processor)->SetPoseMixer(oldMixer, newMixer);
            // Has to follow the switch, since until then the processor itself still uses the old
            // mixer. If other processors feed that mixer, it still has users.
            DeleteUnusedPoseMixers(state);
        }
    }
    m_scheduler->OnPriorityChanged(processor);
    m_eventDispatcher->OnProcessorChanged(processor);
    UpdateGroupConstraints(processor, kZPriorityChanged);
}

// Keeps one mixer for each pair of state and priority by looking for an existing one first. With
// create false the result may be null, so a caller can ask without changing the graph.
CZPoseMixer* CZFramework::GetPoseMixer(CZFullKS* state, int priority, bool create) {
    CZPoseMixer* mixer = ZFindPoseMixer(state, priority);
    if (mixer || !create) return mixer;
    mixer = static_cast<CZPoseMixer*>(CreateProcessor(kZClassPoseMixer));
    // Attached before it is added, so that AddProcessor presents a mixer that already has its
    // state and priority to the scheduler and the other managers.
    mixer->Attach(state, priority);
    AddProcessor(mixer, true);
    return mixer;
}

int CZFramework::AddUniverseProcessor(CZProcessor* processor) {
    const int index = m_universe->GetUniverseProcessors().IndexOf(processor);
    // A processor that is already listed is not added a second time.
    if (index >= 0) return index;
    m_universe->AddUniverseProcessor(processor);
    return kZUniverseWorld;
}

CZProcessor* CZFramework::FindUniverseProcessorByType(int typeId) {
    return m_universe->FindUniverseProcessorByType(typeId);
}

void CZFramework::RemoveUniverseProcessor(CZProcessor* processor) {
    m_universe->RemoveUniverseProcessor(processor);
}

// ---- Group constraints keep an object in its group, in every part of the pose that nothing else drives

void CZFramework::UpdateGroupConstraints(CZProcessor* processor, EZGroupUpdate reason) {
    // Pose owners are passed over, with one exception: a group constraint whose own priority
    // changed. So adding or activating a group constraint ends here, while changing its priority
    // goes on to the loop. Processors that own no pose always go on, and for them the reason makes
    // no difference.
    if (processor->IsPoseOwner() && (reason != kZPriorityChanged || processor->IsKindOf(kZClassGroupCns)))
        return;
    for (int i = 0; i < processor->GetOutputCount(); ++i) {
        CZFullKS* state = GetPoseOf(processor->GetOutput(i).entity);
        // Only the first owner of the state is considered, and it must be an object, since only
        // objects have a parent group.
        const CZEntity* owner = state ? state->GetFirstOwner() : nullptr;
        if (!owner || !owner->IsObject()) continue;
        const CZCompositeObject* parent = static_cast<const CZObject*>(owner)->GetParent();
        // An object without a parent, or directly below the world, is in no group, so there is
        // nothing to hold it to.
        if (!parent || parent->IsWorld()) continue;
        // Works only with a constraint that exists already; none is created here. When a processor
        // that drove part of the pose is removed or deactivated, this is where the constraint gets
        // the chance to take that part over.
        if (CZGroupCns* constraint = ZGetGroupCns(state)) constraint->TakeFreeParts();
    }
}
