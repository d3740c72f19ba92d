// Deleting entities.
//
// An entity is never deleted alone. Every sensor, action and processor linked to it is asked whether it can
// live without it, and either drops the link or is deleted too. Properties and data that only this entity
// used are deleted after it. Each step may delete any other entity, so whatever is needed later is held by a
// CZEntityAddr, which is cleared on deletion.
#include <algorithm>
#include <deque>

#include "animation/animation_mgr.h"
#include "behavior/event_dispatcher.h"
#include "behavior/playback_actions.h"
#include "behavior/selection_sensor.h"
#include "entity/behavior.h"
#include "entity/composite_action.h"
#include "entity/page_host.h"
#include "framework/entity_snapshot.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "material/image.h"
#include "material/material.h"
#include "material/media_registry.h"
#include "material/movie.h"
#include "material/sound.h"
#include "material/text_map.h"
#include "modelling/geometry_generator.h"
#include "modelling/geometry_modelling_manager.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/macro_object_info.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

// An entity without a world index is in no world's tables. The Unregister overloads return at once
// for it, so it can still be reset and freed by the same Delete methods.
bool IsInWorld(const CZEntity* entity) {
    return entity->GetWorldIndex() != kZNoWorld;
}

// Takes properties and data maps alike. Owners that are not objects don't count, so something
// owned only by them gives false.
bool HasObjectAmongOwners(const auto* shared) {
    for (int i = 0; i < shared->GetOwnerCount(); ++i)
        if (shared->GetOwner(i)->IsObject()) return true;
    return false;
}

// Worlds are only deleted as a whole, by DeleteWorld.
bool IsWorld(const CZEntity* entity) {
    return entity->IsObject() && static_cast<const CZObject*>(entity)->IsWorld();
}

// Null for an entity that can't have links. The callers test this before they read any list of
// sensors, actions or processors.
CZIOEntity* AsIOEntity(CZEntity* entity) {
    return ZCastTo<CZIOEntity>(entity);
}

// The table must not be empty: with a count of 0 the index would be -1.
template <class T>
T* GetLast(const CZFlexArray<T*>& table) {
    return table[table.GetCount() - 1];
}

// Calls a function to delete the last element until the table is empty, or until the function fails.
template <class T, class F>
void EmptyTable(const CZFlexArray<T*>& table, const F& deleteEntity) {
    // The table is the live one, so it shrinks as the function deletes. One call may remove
    // several entries, say from 5 to 3, and the loop goes on. If the count stays at 5, the loop
    // ends, as the same last element would otherwise be tried for ever.
    while (table.GetCount() > 0) {
        const int count = table.GetCount();
        deleteEntity(GetLast(table));
        if (table.GetCount() >= count) return;
    }
}

}  // namespace

// Marks an entity as being deleted. Converts to false if it already was.
class CZFramework::DeletionScope {
public:
    // The list is a stack of the nested deletions under way. Only the address is compared, never
    // followed, so the entity may be freed before its scope ends.
    DeletionScope(CZFramework* framework, const CZEntity* entity) : m_list(framework->m_inDeletion) {
        if (framework->IsInDeletion(entity)) return;
        m_list.push_back(entity);
        m_entered = true;
    }
    ~DeletionScope() {
        // A scope that found the entity already marked must leave the mark to the outer scope that
        // set it. Popping the last element is right because scopes end in the reverse order of
        // their start.
        if (m_entered) m_list.pop_back();
    }
    // A copy would remove a second entry, which belongs to another entity.
    DeletionScope(const DeletionScope&) = delete;
    DeletionScope& operator=(const DeletionScope&) = delete;
    explicit operator bool() const { return m_entered; }

private:
    std::vector<const CZEntity*>& m_list;
    bool m_entered = false;
};

// A linear search will do, as the list is only as long as the present nesting of deletions.
bool CZFramework::IsInDeletion(const CZEntity* entity) const {
    return std::find(m_inDeletion.begin(), m_inDeletion.end(), entity) != m_inDeletion.end();
}

// ---- The queue

void CZFramework::DeleteEntityLater(CZEntity* entity) {
    // Null, worlds and calls outside interactive mode are ignored. The queue holds an address and
    // not a plain pointer, so an entity that is deleted in another way before its turn is skipped.
    if (entity && !IsWorld(entity) && IsInteractive())
        m_deferredDeletions.push_back(std::make_unique<CZEntityAddr>(entity));
}

void CZFramework::ProcessDeferredDeletions() {
    if (m_deferredDeletions.empty()) return;
    // The sensor may itself be queued, or be deleted as a dependent of something queued, so it is
    // held by its address during the deletions.
    const CZEntityAddr selectionSensor(m_eventDispatcher->GetSelectionSensor());

    // The page is told of deleted objects that were selected, as of any change of the selection.
    bool selectionChanges = false;
    for (const auto& entry : m_deferredDeletions) {
        const CZEntity* entity = entry->GetEntity();
        // This has to be found out before the first deletion, as a deleted object can't be asked.
        // Testing m_selectionInfo here also means that it isn't null when the change lists are
        // cleared.
        if (m_selectionInfo && entity && entity->IsObject() &&
            static_cast<const CZObject*>(entity)->IsSelected())
            selectionChanges = true;
    }
    // This can't wait until after the deletions: if the selection info is itself among the deleted
    // objects, Unregister sets m_selectionInfo to null.
    if (selectionChanges) m_selectionInfo->ClearChangeLists();

    // A deletion may add to the queue.
    bool deleted = false;
    // Walks by index and reads the size each time, since a growing vector invalidates iterators.
    // If 2 entities are queued and deleting the first queues another, the loop also reaches the
    // third.
    for (size_t i = 0; i < m_deferredDeletions.size(); ++i) {
        CZEntity* entity = m_deferredDeletions[i]->GetEntity();
        if (!entity) continue;
        // The entry is done with, so it lets go before the deletion starts. If the same entity was
        // queued twice, its deletion clears the other entry, which is then skipped.
        m_deferredDeletions[i]->Detach();
        deleted = true;
        if (m_host)
            m_host->DeleteEntity(entity);
        else
            DeleteEntity(entity);
    }
    // Emptied before the selection event fires, so that a deletion queued in response to the event
    // is kept for the next call.
    m_deferredDeletions.clear();

    auto* sensor = static_cast<CZSelectionSensor*>(selectionSensor.GetEntity());
    // The event comes after the deletions, and only if the sensor has survived them.
    if (selectionChanges && sensor && sensor->IsEnabled()) sensor->FireSelectionEvent();
    // A queue whose entities had all been deleted already needs no search for invalid entities.
    if (deleted) DeleteInvalidEntities();
}

void CZFramework::DeleteQueuedThings() {
    // A loop that only these things could stop would play for ever. Other sounds end by themselves, like that
    // of the click with which the user deletes a thing.
    std::deque<CZEntityAddr> loops;
    // Only loops that have a sensor before the deletions are noted. One that had none has not lost
    // it here, and plays on. The deque builds each address in place and doesn't move it when it
    // grows.
    if (const CZWorld* world = GetCurrentWorld())
        for (CZAction* action : world->GetActions())
            if (action->GetTypeId() == kZClassPlaySoundAction && action->GetParamBool(kZParamPlaySoundLoop) &&
                action->HasSensor())
                loops.emplace_back(action);
    ProcessDeferredDeletions();
    // An action that was deleted itself has a cleared address and is skipped. One that still has a
    // sensor can be stopped by the user as before.
    for (const CZEntityAddr& entry : loops)
        if (auto* action = static_cast<CZPlaySoundAction*>(entry.GetEntity()); action && !action->HasSensor())
            action->EndPlay();
}

// Deletes actions and sensors that have nothing left to work on.
void CZFramework::DeleteInvalidEntities() {
    // Sensors are tested after the invalid actions are gone, so each is judged by what is left to
    // it. The snapshots allow one deletion to take other entries of the same list with it.
    if (const CZWorld* world = GetCurrentWorld()) {
        CZEntitySnapshot(world->GetActions()).ForEachFromEnd([this](CZAction* action) {
            if (!action->IsValid()) DeleteAction(action);
        });
        CZEntitySnapshot(world->GetSensors()).ForEachFromEnd([this](CZSensor* sensor) {
            if (!sensor->IsValid()) DeleteSensor(sensor);
        });
    }
    PruneWebParams();
}

// ---- Dependents

void CZFramework::OnParamsRemoved(CZEntity* entity, int firstParamId, int lastParamId) {
    // The host is told first, while the parameters and their links still exist, and also for
    // entities that can't have links.
    if (m_host) m_host->OnParamsRemoved(entity, firstParamId, lastParamId);
    if (!AsIOEntity(entity)) return;
    // Both ends are included: 5 and 7 handle the parameters 5, 6 and 7, and equal ids handle just
    // one.
    for (int paramId = firstParamId; paramId <= lastParamId; ++paramId) {
        RemoveSensorDependents(entity, paramId);
        RemoveActionDependents(entity, paramId);
        RemoveProcessorDependents(entity, paramId);
    }
}

// The links go first, because the dependents are asked about the parameter by its id while the
// entity still has it.
void CZFramework::RemoveCustomParam(CZEntity* entity, int paramId) {
    OnParamsRemoved(entity, paramId, paramId);
    entity->RemoveCustomParam(paramId);
}

// One item may stand behind a range of parameters. Links to these are dropped before the item is
// removed; an item without a snap slot has no such range and is simply removed.
void CZFramework::RemoveMacroObjectItem(CZMacroObjectInfo* info, int element) {
    int firstId = 0, lastId = 0;
    if (info->FindSnapSlot(element, &firstId, &lastId)) OnParamsRemoved(info, firstId, lastId);
    info->RemoveItem(element);
}

// Must run before the entity is unregistered and reset, as the dependents are found through its
// own lists of links.
void CZFramework::RemoveDependents(CZEntity* entity) {
    RemoveSensorDependents(entity, kZWholeEntity);
    RemoveActionDependents(entity, kZWholeEntity);
    RemoveProcessorDependents(entity, kZWholeEntity);
}

// When two entities depend on each other, one of them is already being deleted: it only drops its links.
void CZFramework::DeleteDependent(CZEntity* dependent) {
    // Say A and B depend on each other and A is deleted. B is deleted as a dependent of A, and in
    // turn finds A among its own dependents. A is marked, so it is only reset here, and its own
    // deletion then goes on and resets it again. Reset must therefore bear a second call.
    if (IsInDeletion(dependent))
        dependent->Reset();
    else
        DeleteEntity(dependent);
}

// Both outcomes can shorten the sensor list of the entity, so the walk uses a snapshot. A sensor
// that was deleted together with an earlier one is skipped.
void CZFramework::RemoveSensorDependents(CZEntity* entity, int paramId) {
    const CZIOEntity* linked = AsIOEntity(entity);
    if (!linked) return;
    CZEntitySnapshot(linked->GetSensors()).ForEachFromEnd([=, this](CZSensor* sensor) {
        if (sensor->DependsOn(entity, paramId))
            DeleteDependent(sensor);
        else
            sensor->UnlinkEntity(entity, paramId);
    });
}

void CZFramework::RemoveActionDependents(CZEntity* entity, int paramId) {
    const CZIOEntity* linked = AsIOEntity(entity);
    if (!linked) return;
    // The snapshot of the target actions is only taken after the walk over the source actions, so
    // it holds what that walk has left.
    for (const CZActionPtrFArray* list : {&linked->GetSourceActions(), &linked->GetTargetActions()})
        CZEntitySnapshot(*list).ForEachFromEnd([=, this](CZAction* action) {
            if (action->DependsOn(entity, paramId))
                DeleteDependent(action);
            else
                action->UnlinkEntity(entity, paramId);
        });
}

// Processors are linked in two ways and asked two different questions: drivers whether they write
// the parameter, input users whether they depend on reading it. The second snapshot is taken after
// the drivers are dealt with.
void CZFramework::RemoveProcessorDependents(CZEntity* entity, int paramId) {
    const CZIOEntity* linked = AsIOEntity(entity);
    if (!linked) return;
    CZEntitySnapshot(linked->GetDrivers()).ForEachFromEnd([=, this](CZProcessor* driver) {
        if (driver->DrivesParam(entity, paramId))
            DeleteDependent(driver);
        else
            driver->UnlinkOutput(entity, paramId);
    });
    CZEntitySnapshot(linked->GetInputUsers()).ForEachFromEnd([=, this](CZProcessor* reader) {
        if (reader->DependsOnParam(entity, paramId))
            DeleteDependent(reader);
        else
            reader->UnlinkInput(entity, paramId);
    });
}

// Whether an action keeps the entity, to assign it to a shape later.
static bool IsReadyForAShape(CZEntity* entity) {
    const CZIOEntity* linked = AsIOEntity(entity);
    return linked && (linked->FindSourceAction(kZClassMaterialSwitchAction) ||
                      linked->FindSourceAction(kZClassGeomSwitchAction));
}

// Whether shapes without a material of their own use this one.
static bool IsDefaultMaterial(const CZProperty* property) {
    const auto* material = ZCastTo<CZMaterial>(property);
    return material && material->IsDefaultMaterial();
}

// Call this after the former user has been reset and freed, so that its ownership no longer
// counts. The address is empty if there was nothing to share or if it has been deleted meanwhile.
// Entities other than data and properties are left alone.
void CZFramework::DeleteIfUnused(const CZEntityAddr& shared) {
    CZEntity* entity = shared.GetEntity();
    if (!entity || IsReadyForAShape(entity)) return;
    if (entity->IsDataMap()) {
        auto* dataMap = static_cast<CZDataMap*>(entity);
        const IZWebIntegration* web = GetWebIntegration();
        // Data without owners is kept if the web integration may show it again. There may be no
        // web integration, and then the owner count alone decides.
        if (dataMap->GetOwnerCount() == 0 && !(web && web->MayShowAgain(dataMap))) DeleteDataMap(dataMap);
    } else if (entity->IsProperty()) {
        auto* property = static_cast<CZProperty*>(entity);
        // The default material has to stay even with no owners, as shapes can use it without
        // having a material of their own.
        if (property->GetOwnerCount() == 0 && !IsDefaultMaterial(property)) DeleteProperty(property);
    }
}

// ---- One entity of each kind

void CZFramework::DeleteEntity(CZEntity* entity) {
    // The general way in for an entity of unknown kind. It may decline without notice: worlds are
    // refused by DeleteObject, and properties and data in use by objects are left as they are.
    if (!entity) return;
    if (entity->IsBehavior()) {
        DeleteBehavior(static_cast<CZBehavior*>(entity));
    } else if (entity->IsSensor()) {
        DeleteSensor(static_cast<CZSensor*>(entity));
    } else if (entity->IsAction()) {
        DeleteAction(static_cast<CZAction*>(entity));
    } else if (entity->IsProcessor()) {
        DeleteProcessor(static_cast<CZProcessor*>(entity));
    } else if (entity->IsObject()) {
        // Children of a composite object are deleted with it.
        DeleteObject(static_cast<CZObject*>(entity), true);
    } else if (entity->IsProperty()) {
        // Objects can lose their material, but not their place or their geometry.
        auto* property = static_cast<CZProperty*>(entity);
        // A property shared by two shapes, for example, stays unless it is a material.
        // DeleteProperty doesn't test this itself.
        if (property->IsKindOf(kZClassMaterial) || !HasObjectAmongOwners(property)) DeleteProperty(property);
    } else if (entity->IsDataMap()) {
        auto* dataMap = static_cast<CZDataMap*>(entity);
        // Only objects protect data. Data whose owners are all of other kinds is deleted although
        // it is in use.
        if (!HasObjectAmongOwners(dataMap)) DeleteDataMap(dataMap);
    }
}

// The other Delete methods for one entity keep this order too. Dependents are dealt with while the
// links are intact, the managers forget the entity while it is still in its world, Reset drops its
// remaining links, and only then is it freed.
void CZFramework::DeleteBehavior(CZBehavior* behavior) {
    const DeletionScope scope(this, behavior);
    if (!scope) return;
    RemoveDependents(behavior);
    Unregister(behavior);
    behavior->Reset();
    FreeBehavior(behavior);
}

void CZFramework::DeleteSensor(CZSensor* sensor) {
    const DeletionScope scope(this, sensor);
    if (!scope) return;
    // Noted now because the sensor is gone by the time the helper is examined. The helper is
    // judged last, when this sensor no longer uses it.
    const CZEntityAddr helper(sensor->GetHelper());
    if (sensor->GetBehavior()) sensor->GetBehavior()->RemoveSensor(sensor);
    RemoveDependents(sensor);
    Unregister(sensor);
    sensor->Reset();
    FreeSensor(sensor);
    DeleteIfUnused(helper);
}

// The animation that an action plays, which is its input or its output. Null when it plays none.
static CZIOEntity* GetPlayedDriver(const CZAction& action) {
    // Only the first input and the first output are looked at, and the input wins if both are
    // animations.
    for (CZIOEntity* linked : {action.GetInputCount() > 0 ? action.GetInput(0) : nullptr,
                               action.GetOutputCount() > 0 ? action.GetOutput(0) : nullptr})
        if (linked && linked->IsKindOf(kZClassAnimDriver)) return linked;
    return nullptr;
}

void CZFramework::DeleteAction(CZAction* action) {
    const DeletionScope scope(this, action);
    if (!scope) return;

    // An animation only runs for the actions that play it, so it is deleted with the last of them.
    const CZEntityAddr driver(GetPlayedDriver(*action));
    const CZEntityAddr helper(action->GetHelper());

    if (action->IsComposite()) static_cast<CZCompositeAction*>(action)->RemoveAllSubActions();
    // If the behaviour doesn't know the action, the action drops the behaviour from its own list.
    // Either way the list gets shorter, which the loop needs to end.
    while (action->GetBehaviors().GetCount() > 0) {
        CZBehavior* behavior = GetLast(action->GetBehaviors());
        if (!behavior->RemoveAction(action)) action->RemoveBehavior(behavior);
    }
    RemoveDependents(action);
    // Actions have no Unregister overload, as the universe is the only one told of their removal.
    if (IsInWorld(action)) m_universe->RemoveAction(action);
    action->Reset();
    FreeAction(action);

    // The address is empty if the animation was already deleted as a dependent. Otherwise both
    // lists must be empty: an animation that another action still has as its input or output goes
    // on living.
    if (auto* unused = static_cast<CZProcessor*>(driver.GetEntity());
        unused && unused->GetSourceActions().GetCount() == 0 && unused->GetTargetActions().GetCount() == 0)
        DeleteProcessor(unused);
    DeleteIfUnused(helper);
}

void CZFramework::DeleteProcessor(CZProcessor* processor) {
    const DeletionScope scope(this, processor);
    if (!scope) return;
    const CZEntityAddr helper(processor->GetHelper());
    RemoveDependents(processor);

    // The geometry keeps its last shape.
    if (auto* generator = ZCastTo<CZGeometryGenerator>(processor)) {
        CZGeometry* geometry = generator->GetTargetGeometry();
        // Done before the reset, while the generator still knows its target.
        if (geometry && !geometry->IsFrozen()) geometry->SetFrozen(true);
    }
    Unregister(processor);
    processor->Reset();
    FreeProcessor(processor);
    DeleteIfUnused(helper);
}

// Without withChildren, the children of a composite object are not deleted here and remain the
// caller's concern.
void CZFramework::DeleteObject(CZObject* object, bool withChildren) {
    if (IsWorld(object)) return;
    const DeletionScope scope(this, object);
    if (!scope) return;
    if (withChildren && object->IsCompositeObject()) {
        const auto* composite = static_cast<const CZCompositeObject*>(object);
        // Children go first, while the parent is marked as being deleted, so none of them can
        // start a second deletion of it. A child that was deleted along with a sibling is skipped.
        CZEntitySnapshot<CZObject>(composite->GetChildren()).ForEachFromEnd([this](CZObject* child) {
            DeleteObject(child, true);
        });
    }
    RemoveDependents(object);
    // Groups around the object may get smaller.
    if (object->GetKS()) m_scheduler->RequestUpdate(*object->GetKS());

    // Properties and data are deleted with their last user.
    const CZEntityAddr state(object->GetKS());
    // Noted before the reset, as the object doesn't lead to them afterwards. Only one branch below
    // applies, and an address that stays empty is ignored by DeleteIfUnused.
    CZEntityAddr geometry, material;
    if (object->IsShape()) {
        geometry.SetEntity(static_cast<const CZShape*>(object)->GetGeometry());
        material.SetEntity(object->GetMaterial());
    } else if (object->IsCompositeObject()) {
        geometry.SetEntity(static_cast<const CZCompositeObject*>(object)->GetCompositeGeom());
    } else if (object->IsImageObject()) {
        // The image takes the place of the geometry here, so that it passes through the same test
        // for other users below.
        geometry.SetEntity(static_cast<const CZImageObject*>(object)->GetImage());
    }

    // Must come before Unregister, which takes the object out of its world and may set
    // m_selectionInfo to null.
    if (IsInteractive() && m_selectionInfo && object->IsMacroObject() && object->IsSelected())
        m_selectionInfo->Unselect(object);
    Unregister(object);
    object->Reset();
    FreeObject(object);

    // If two shapes share a geometry, deleting the first leaves one owner and the geometry stays.
    // Deleting the second leaves none, and it goes too.
    DeleteIfUnused(state);
    DeleteIfUnused(geometry);
    // Outside interactive mode a material stays when its last shape goes, unlike the state and the
    // geometry.
    if (IsInteractive()) DeleteIfUnused(material);
}

// Doesn't look at the owners: DeleteEntity and DeleteIfUnused do so before they call it.
void CZFramework::DeleteProperty(CZProperty* property) {
    const DeletionScope scope(this, property);
    if (!scope) return;
    RemoveDependents(property);

    // An image can thus go in a chain: the last shape takes its material along, and the material
    // its image. The cast is only valid for materials, hence the test.
    const CZEntityAddr image(
        property->IsKindOf(kZClassMaterial) ? static_cast<CZMaterial*>(property)->GetImageMap() : nullptr);
    Unregister(property);
    property->Reset();
    FreeProperty(property);
    if (IsInteractive()) DeleteIfUnused(image);
}

void CZFramework::DeleteDataMap(CZDataMap* dataMap) {
    const DeletionScope scope(this, dataMap);
    if (!scope) return;
    RemoveDependents(dataMap);
    Unregister(dataMap);
    dataMap->Reset();
    FreeDataMap(dataMap);
}

bool CZFramework::DeleteUnusedPoseMixers(CZEntity* entity) {
    const CZIOEntity* linked = AsIOEntity(entity);
    bool deleted = false;
    // Walks the live list, so the index only moves on when the count is unchanged. With a mixer
    // and another driver in the list, deleting the mixer at 0 brings the other one to 0, where it
    // is looked at next. An entity that can't have links gives false.
    for (int i = 0; linked && i < linked->GetDrivers().GetCount();) {
        CZProcessor* mixer = linked->GetDrivers()[i];
        const int count = linked->GetDrivers().GetCount();
        if (mixer->IsKindOf(kZClassPoseMixer) && mixer->GetDrivers().GetCount() == 0) {
            DeleteProcessor(mixer);
            deleted = true;
        }
        if (linked->GetDrivers().GetCount() == count) ++i;
    }
    return deleted;
}

// ---- Unregistering, from the world and the managers that know the entity

void CZFramework::Unregister(CZBehavior* behavior) {
    if (!IsInWorld(behavior)) return;
    m_eventDispatcher->OnBehaviorRemoved(behavior);
    m_universe->RemoveBehavior(behavior);
}

void CZFramework::Unregister(CZSensor* sensor) {
    if (!IsInWorld(sensor)) return;
    m_eventDispatcher->UnregisterSensor(sensor);
    m_universe->RemoveSensor(sensor);
}

void CZFramework::Unregister(CZProcessor* processor) {
    if (!IsInWorld(processor)) return;
    // Asked before the scheduler lets go of the processor, as that may change the answer.
    const bool wasActive = processor->IsActive();
    if (processor->IsKindOf(kZClassAnimDriver)) m_animationMgr->RemoveDriver(processor);
    m_eventDispatcher->RemoveManipRecords(processor);
    m_scheduler->RemoveProcessor(processor);
    m_universe->RemoveProcessor(processor);
    // A processor may be in the table of its world or among those of the universe, so it is
    // removed from both.
    m_universe->RemoveUniverseProcessor(processor);
    // The modelling manager hears of it only when the scheduler and the universe no longer hold
    // the processor.
    if (wasActive) m_geomModelingMgr->OnProcessorDeactivated(processor);
    UpdateGroupConstraints(processor, kZProcessorRemoved);
}

void CZFramework::Unregister(CZObject* object) {
    if (!IsInWorld(object)) return;
    if (object->IsCamera())
        m_viewerSet->RemoveSceneCamera(static_cast<CZCamera*>(object));
    else if (object->IsLight())
        m_viewerSet->RemoveLight(object);
    else if (object->IsShape())
        m_viewerSet->RemoveShape(static_cast<CZShape*>(object));
    if (m_eventDispatcher) m_eventDispatcher->OnObjectRemoved(object);
    // The pointer would otherwise outlive the object. Code that uses m_selectionInfo tests it for
    // null.
    if (object == m_selectionInfo) m_selectionInfo = nullptr;
    m_universe->RemoveObject(object);
}

void CZFramework::Unregister(CZProperty* property) {
    if (!IsInWorld(property)) return;
    if (auto* material = ZCastTo<CZMaterial>(property)) m_viewerSet->RemoveMaterial(material);
    m_universe->RemoveProperty(property);
}

void CZFramework::Unregister(CZDataMap* dataMap) {
    if (!IsInWorld(dataMap)) return;
    // Data belongs to at most one of these managers. Data of any other kind is known only to the
    // universe.
    if (auto* geometry = ZCastTo<CZGeometry>(dataMap))
        m_geomModelingMgr->RemoveGeometry(geometry);
    else if (dataMap->IsKindOf(kZClassAnimMap))
        m_animationMgr->RemoveAnimationMap(dataMap);
    else if (auto* image = ZCastTo<CZImage>(dataMap))
        m_viewerSet->RemoveImage(image);
    else if (auto* text = ZCastTo<CZ2DText>(dataMap))
        m_viewerSet->Remove2DText(text);
    else if (auto* movie = ZCastTo<CZMovie>(dataMap))
        m_mediaRegistry->RemoveMovie(movie);
    else if (auto* sound = ZCastTo<CZSound>(dataMap))
        m_mediaRegistry->RemoveSound(sound);
    m_universe->RemoveDataMap(dataMap);
}

// ---- A whole world

void CZFramework::DeleteWorld(int worldIndex) {
    CZWorld* world = m_universe->GetWorld(worldIndex);
    if (!world) return;
    GetWebIntegration()->ClearWebParams();

    // The world's macro object information is in its own tables: delete it first.
    world->SetMacroObject(false);

    // The world itself needs these to the end.
    CZFullKS* state = world->GetKS();
    CZCompositeGeom* geometry = world->GetCompositeGeom();
    // Out of the world's tables, these two escape the loops below that delete all properties and
    // data. They are freed at the very end, after the world.
    if (state) Unregister(state);
    if (geometry) Unregister(geometry);

    // Delete behaviour first, then processors, then objects. Emptying the tables from the end is fast, as an
    // entity is then found at once.
    EmptyTable(world->GetBehaviors(), [this](CZBehavior* behavior) { DeleteBehavior(behavior); });
    // Behaviours, sensors and actions go through their full Delete methods, so their links are
    // dropped and helpers that are no longer used go with them.
    EmptyTable(world->GetSensors(), [this](CZSensor* sensor) { DeleteSensor(sensor); });
    EmptyTable(world->GetActions(), [this](CZAction* action) { DeleteAction(action); });

    std::vector<CZProcessor*> processors;
    // Processors are taken down in stages: all are unregistered, then all are reset, then all are
    // freed. Since none is freed before the last has been reset, each can still reach the others
    // that it is linked to.
    EmptyTable(world->GetProcessors(), [&](CZProcessor* processor) {
        processors.push_back(processor);
        Unregister(processor);
    });
    // Unregistering one processor may have activated another, and none may stay in the scheduler.
    for (CZProcessor* processor : processors)
        if (processor->IsActive()) m_scheduler->RemoveProcessor(processor);
    for (CZProcessor* processor : processors) processor->Reset();
    for (CZProcessor* processor : processors) FreeProcessor(processor);

    // Dependents needn't be asked any more, as the behaviour and the processors are gone.
    const auto remove = [this](auto* entity) {
        Unregister(entity);
        entity->Reset();
        delete entity;
    };
    // Users go before what they use: objects first, then their properties, then the data.
    EmptyTable<CZObject>(world->GetObjects(), remove);
    EmptyTable(world->GetProperties(), remove);
    EmptyTable(world->GetDataMaps(), remove);

    // This lowers the number of worlds, on which Shutdown relies when it deletes world 0 until
    // none is left.
    m_universe->RemoveWorld(world);
    world->Reset();
    FreeObject(world);
    if (state) {
        state->Reset();
        FreeProperty(state);
    }
    if (geometry) {
        geometry->Reset();
        FreeDataMap(geometry);
    }
}
