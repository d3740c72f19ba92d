// Registering the loaded entities with the framework, and deleting those that the scene already has.
#include "behavior/playback_actions.h"
#include "entity/behavior.h"
#include "entity/download_request.h"
#include "entity/load_host.h"
#include "entity/sensor.h"
#include "geometry/mesh_surface.h"
#include "geometry/mesh_utilities.h"
#include "material/image.h"
#include "material/material.h"
#include "material/movie.h"
#include "material/sound.h"
#include "modelling/geometry_modelling_manager.h"
#include "persist/interface_persister.h"
#include "scene/camera.h"
#include "scene/lights.h"
#include "scene/macro_object_info.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {
constexpr char kUnsharedPrefix[] = "Attachment_";

// Calls add for every remaining entity of a table; registering one may delete others.
template <class T, class Table, class Add>
void ForEach(const Table& table, Add add) {
    for (const CZEntityAddr& entry : table)
        if (entry.GetEntity()) add(static_cast<T*>(entry.GetEntity()));
}

// The picture, movie or sound of the scene that has the same source.
CZDataMap* FindSameMedia(IZLoadHost* framework, CZDataMap* loaded) {
    switch (loaded->GetTypeId()) {
        case kZClassImage: {
            auto* image = static_cast<CZImage*>(loaded);
            return image->IsBySource() ? framework->FindImageByAddress(image->GetSource())
                                       : framework->FindImageByFileName(image->GetFileName());
        }
        case kZClassMovie: {
            auto* movie = static_cast<CZMovie*>(loaded);
            return movie->IsURLMode() ? framework->FindMovieByAddress(movie->GetURL())
                                      : framework->FindMovieByFileName(movie->GetFileName());
        }
        default:
            return framework->FindSoundBySource(static_cast<CZSound*>(loaded)->GetSourceName());
    }
}

// Makes a user of a picture, movie or sound use another one of the same kind.
void GiveOtherMedia(CZEntity* user, CZDataMap* old, CZDataMap* other) {
    if (user->GetTypeId() == kZClassPlayMovieAction) {
        static_cast<CZPlayMovieAction*>(user)->SetMovie(static_cast<CZMovie*>(other));
    } else if (user->GetTypeId() == kZClassPlaySoundAction) {
        static_cast<CZPlaySoundAction*>(user)->SetSound(static_cast<CZSound*>(other));
    } else if (user->GetTypeId() == kZClassMaterial) {
        auto* material = static_cast<CZMaterial*>(user);
        if (material->GetImageMap() != old) return;
        material->DetachImageMap(old, false);
        material->SetImageMap(static_cast<CZImageMap*>(other));
    }
}

// An animation that is played by an action stays inactive until then.
bool IsPlayedByAction(const CZProcessor* processor) {
    return processor->IsKindOf(kZClassAnimDriver) && (processor->FindSourceAction(kZClassPlayAnimAction) ||
                                                      processor->FindSourceAction(kZClassSetParamValAction) ||
                                                      processor->FindSourceAction(kZClassPoseSwitchAction));
}

// Whether the scene's data map can replace the loaded one. Content from a later block may never arrive, that
// from an address may have failed to load, and a file of the same name may have other content.
bool CanReplace(const CZDataMap* existing, const CZDataMap* loaded) {
    if (existing == loaded || existing->IsStandIn()) return false;
    if (existing->GetTypeId() == kZClassSound)
        return static_cast<const CZSound*>(existing)->MayEqual(*static_cast<const CZSound*>(loaded));
    if (existing->GetTypeId() != kZClassImage) return true;
    const auto* image = static_cast<const CZImage*>(existing);
    return image->IsBySource() ? image->GetLoadState() != kZNoPicture
                               : image->CanReplace(*static_cast<const CZImage*>(loaded));
}

// The name by which FindSameMedia finds a picture or a sound; null for media found in other ways.
const char* GetSharedName(const CZDataMap* media) {
    if (media->GetTypeId() == kZClassSound) return static_cast<const CZSound*>(media)->GetSourceName();
    const auto* image = ZCastTo<CZImage>(media);
    return image && !image->IsBySource() ? image->GetFileName() : nullptr;
}

// The scene's equivalent of the loaded data map. Different pictures or sounds can have the same name.
CZDataMap* FindReplacement(IZLoadHost* framework, CZDataMap* loaded) {
    CZDataMap* first = FindSameMedia(framework, loaded);
    if (!first || CanReplace(first, loaded)) return first;
    const char* name = GetSharedName(loaded);
    const CZWorld* world = framework->GetUniverse()->GetWorld(first->GetWorldIndex());
    if (!name || !world) return nullptr;
    for (CZDataMap* other : world->GetDataMaps()) {
        if (other->GetTypeId() != loaded->GetTypeId() || !CanReplace(other, loaded)) continue;
        const char* otherName = GetSharedName(other);
        if (otherName && strcmp(otherName, name) == 0) return other;
    }
    return nullptr;
}

bool IsMedia(const CZDataMap* dataMap) {
    const int type = dataMap->GetTypeId();
    return type == kZClassImage || type == kZClassMovie || type == kZClassSound;
}
}  // namespace

// An authoring host registers the entities itself, except for a new scene.
IZRegistrationHost* CZInterfacePersister::GetRegistrationHost() const {
    if (m_loadMode == kZLoadReplace || m_framework->IsInteractive()) return nullptr;
    return m_framework->GetRegistrationHost();
}

void CZInterfacePersister::RegisterAll(int worldIndex, bool merging, CZDownloadRequest* request) {
    RegisterDataMaps(worldIndex, merging);
    RegisterProperties(worldIndex, merging);
    RegisterObjects(worldIndex, merging, request);
    RegisterProcessors(worldIndex);
    RegisterActions(worldIndex);
    RegisterSensors(worldIndex, merging);
    RegisterBehaviors(worldIndex, merging);
}

void CZInterfacePersister::RegisterDataMaps(int worldIndex, bool mergeMedia) {
    IZRegistrationHost* host = GetRegistrationHost();
    m_framework->ReserveDataMaps(int(m_dataMaps.size()), worldIndex);

    // The first geometry of each name. ShareGeometry adds those of the stream.
    GeometryNames names;
    if (m_geometrySharing)
        for (CZGeometry* geometry : m_framework->GetGeomModelingMgr()->GetGeometries())
            if (geometry->HasName()) names.emplace(geometry->GetName(), geometry);

    for (CZEntityAddr& entry : m_dataMaps) {
        auto* dataMap = static_cast<CZDataMap*>(entry.GetEntity());
        if (!dataMap) continue;
        const bool dropped =
            mergeMedia && IsMedia(dataMap) ? MergeMedia(dataMap) : ShareGeometry(dataMap, &names);
        if (dropped) {
            entry.Detach();  // its replacement already has its content
            m_framework->DeleteDataMap(dataMap);
        } else if (host) {
            host->AddDataMap(dataMap, worldIndex, 0);
        } else {
            m_framework->AddDataMapToWorld(dataMap, worldIndex);
        }
    }
}

// Makes the users of a loaded picture, movie or sound use the scene's equivalent. Returns whether the loaded
// one is then unused.
bool CZInterfacePersister::MergeMedia(CZDataMap* loaded) {
    // Pictures are compared by their pixels, so wait for these if they are still to come.
    const bool mustWait = loaded->IsKindOf(kZClassImage) && loaded->IsStandIn();
    if (CZDataMap* existing = mustWait ? nullptr : FindReplacement(m_framework, loaded)) {
        for (int i = loaded->GetOwnerCount() - 1; i >= 0; --i) {
            if (i >= loaded->GetOwnerCount()) continue;
            GiveOtherMedia(loaded->GetOwner(i), loaded, existing);
        }
        // The names defined by the stream must still work for the page.
        if (loaded->GetOwnerCount() == 0) loaded->HandOverAddresses(existing);
    }
    return loaded->GetOwnerCount() == 0;
}

void CZInterfacePersister::MergeArrived(CZEntityAddr* entry) {
    auto* loaded = ZCastTo<CZImage>(entry->GetEntity());
    if (!loaded) return;
    entry->Detach();
    if (loaded->GetOwnerCount() > 0 && MergeMedia(loaded)) m_framework->DeleteDataMap(loaded);
}

// The same for a mesh with the name and the positions of one in the scene. A mesh without vertices yet
// matches none.
bool CZInterfacePersister::ShareGeometry(CZDataMap* loaded, GeometryNames* names) {
    if (!m_geometrySharing || loaded->GetTypeId() != kZClassMeshSurface) return false;
    if (strncmp(loaded->GetName(), kUnsharedPrefix, strlen(kUnsharedPrefix)) == 0) return false;

    // Even without an owner, a mesh may be used by an action, which gives it to a shape later.
    auto* mesh = static_cast<CZMeshSurface*>(loaded);
    const auto isUnused = [mesh] {
        return mesh->GetOwnerCount() == 0 && mesh->GetSourceActions().GetCount() == 0;
    };
    const auto match = names->find(mesh->GetName());
    if (match == names->end() || match->first.empty()) {
        if (isUnused()) return true;
        names->emplace(mesh->GetName(), mesh);
        return false;
    }
    CZGeometry* existing = match->second;
    if (!existing->IsKindOf(kZClassMeshSurface) || mesh->GetVertexCount() == 0 ||
        !ZGeometriesHaveSamePositions(existing, mesh))
        return false;

    for (int i = mesh->GetOwnerCount() - 1; i >= 0; --i) {
        if (i >= mesh->GetOwnerCount()) continue;
        CZEntity* owner = mesh->GetOwner(i);
        if (owner->GetTypeId() == kZClassShape) static_cast<CZShape*>(owner)->SetGeometry(existing);
    }
    return isUnused();
}

void CZInterfacePersister::RegisterProperties(int worldIndex, bool merging) {
    IZRegistrationHost* host = GetRegistrationHost();
    m_framework->ReserveProperties(int(m_properties.size()), worldIndex);
    ForEach<CZProperty>(m_properties, [&](CZProperty* property) {
        // The scene has a default material of its own.
        if (merging && property->GetTypeId() == kZClassMaterial &&
            static_cast<CZMaterial*>(property)->IsDefaultMaterial())
            m_framework->DeleteProperty(property);
        else if (host)
            host->AddProperty(property, worldIndex, 0);
        else
            m_framework->AddPropertyToWorld(property, worldIndex);
    });
}

void CZInterfacePersister::RegisterObjects(int worldIndex, bool merging, CZDownloadRequest* request) {
    IZRegistrationHost* host = GetRegistrationHost();
    m_framework->ReserveObjects(int(m_objects.size()), worldIndex);
    bool rootFound = false;
    ForEach<CZObject>(m_objects, [&](CZObject* object) {
        // Some cameras and lights, the 3D cursor and the selection only belong to their original scene.
        const bool dropped =
            merging && ((object->IsCamera() && static_cast<CZCamera*>(object)->IsExcludedFromMerge()) ||
                        (object->IsLight() && static_cast<CZLight*>(object)->IsExcludedFromMerge()) ||
                        object->Is3DCursor() || object->IsSelectionInfo());
        if (dropped) {
            m_framework->DeleteObject(object, false);
            return;
        }
        if (host)
            host->AddObject(object, worldIndex, 0);
        else
            m_framework->AddObjectToWorld(object, worldIndex);

        // The first group directly below the world is the stream's root; its number is reported to the page.
        if (rootFound || !object->IsCompositeObject() || object->GetParentCount() != 1 ||
            object->GetParent() != m_loadWorld)
            return;
        rootFound = true;
        CZMacroObjectInfo* info = object->IsMacroObject() ? object->GetMacroObjectInfo() : nullptr;
        if (!info || !request) return;
        request->SetRootMoid(info->GetMoid());
        info->SetWebParamGroup(request->GetTagId());
    });
}

void CZInterfacePersister::RegisterProcessors(int worldIndex) {
    IZRegistrationHost* host = GetRegistrationHost();
    m_framework->ReserveProcessors(int(m_processors.size()), worldIndex);

    // Register pose mixers first, as other processors write to them.
    for (const bool mixers : {true, false}) {
        for (size_t i = 0; i < m_processors.size(); ++i) {
            auto* processor = static_cast<CZProcessor*>(m_processors[i].GetEntity());
            if (!processor || (processor->GetTypeId() == kZClassPoseMixer) != mixers) continue;
            if (host)
                host->AddProcessor(processor, worldIndex, 0);
            else
                m_framework->AddProcessorToWorld(processor, worldIndex,
                                                 m_processorsActive[i] && !IsPlayedByAction(processor));
        }
    }
    m_processorsActive.clear();
}

void CZInterfacePersister::RegisterActions(int worldIndex) {
    IZRegistrationHost* host = GetRegistrationHost();
    m_framework->ReserveActions(int(m_actions.size()), worldIndex);
    ForEach<CZAction>(m_actions, [&](CZAction* action) {
        if (host)
            host->AddAction(action, worldIndex, 0);
        else
            m_framework->AddActionToWorld(action, worldIndex);
    });
}

void CZInterfacePersister::RegisterSensors(int worldIndex, bool connect) {
    IZRegistrationHost* host = GetRegistrationHost();
    m_framework->ReserveSensors(int(m_sensors.size()), worldIndex);
    ForEach<CZSensor>(m_sensors, [&](CZSensor* sensor) {
        if (connect && ConnectSensor(sensor))
            m_framework->DeleteSensor(sensor);
        else if (host)
            host->AddSensor(sensor, worldIndex, 0);
        else
            m_framework->AddSensorToWorld(sensor, worldIndex);
    });
}

void CZInterfacePersister::RegisterBehaviors(int worldIndex, bool connect) {
    IZRegistrationHost* host = GetRegistrationHost();
    m_framework->ReserveBehaviors(int(m_behaviors.size()), worldIndex);
    ForEach<CZBehavior>(m_behaviors, [&](CZBehavior* behavior) {
        if (connect && ConnectBehavior(behavior))
            m_framework->DeleteBehavior(behavior);
        else if (host)
            host->AddBehavior(behavior, worldIndex, 0);
        else
            m_framework->AddBehaviorToWorld(behavior, worldIndex);
    });
}

void CZInterfacePersister::RegisterConverted(int worldIndex) {
    ForEach<CZDataMap>(m_convertedDataMaps,
                       [&](CZDataMap* dataMap) { m_framework->AddDataMapToWorld(dataMap, worldIndex); });
    ForEach<CZProperty>(m_convertedProperties,
                        [&](CZProperty* property) { m_framework->AddPropertyToWorld(property, worldIndex); });
    ForEach<CZObject>(m_convertedObjects,
                      [&](CZObject* object) { m_framework->AddObjectToWorld(object, worldIndex); });
}
