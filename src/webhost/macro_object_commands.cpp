// The page's commands for several macro objects at once, such as "ZMO_Select" with a list of MOIDs.
#include "animation/sticky_constraints.h"
#include "behavior/event_dispatcher.h"
#include "behavior/selection_sensor.h"
#include "core/param_value.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "interaction/collision_set.h"
#include "interaction/pos_aligner.h"
#include "interaction/snap_result.h"
#include "scene/constraint.h"
#include "scene/macro_object_info.h"
#include "scene/pose_lookup.h"
#include "scene/selection_info.h"
#include "scene/snap_definition.h"
#include "scene/world.h"
#include "webhost/option_text.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"

namespace {

// ---- The selection

// Reads an option like "SendSelectionEvents=Yes". Returns false for other options and invalid values.
bool ReadEventsOption(const std::string& option, bool* sendEvents) {
    const char* value = ZFindOptionValue(option, "SendSelectionEvents=");
    CZParamValue flag(kZParamTypeBool);
    if (!value || !flag.FromText(value)) return false;
    *sendEvents = flag.GetBool();
    return true;
}

// Actions of the event may depend on the places of objects, so bring these up to date first.
void SendSelectionEvent(CZFramework* framework) {
    framework->FinishUpdate();
    CZSelectionSensor* sensor = framework->GetEventDispatcher()->GetSelectionSensor();
    if (sensor && sensor->IsEnabled()) sensor->FireSelectionEvent();
}

// Formulas can read whether an object is selected, so a change must update them.
void FollowSelection(const CZObject* object, CZFramework* framework) {
    const CZMacroObjectInfo* info = object ? object->GetMacroObjectInfo() : nullptr;
    if (info) framework->GetUpdateScheduler()->RequestUpdate(*info);
}

int UnselectAll(const std::string& value, CZFramework* framework) {
    CZSelectionInfo* selection = framework->GetSelectionInfo();
    if (!selection) return kZFailed;
    bool sendEvents = false;
    if (!value.empty() && !ReadEventsOption(value, &sendEvents)) return kZBadArguments;
    for (int i = 0; i < selection->GetCount(); ++i) FollowSelection(selection->GetObject(i), framework);
    selection->ClearChangeLists();
    selection->Clear();
    framework->GetUpdateScheduler()->RequestUpdate(*selection);
    if (sendEvents) SendSelectionEvent(framework);
    return kZDone;
}

int SelectListed(const std::string& value, bool select, CZFramework* framework) {
    CZSelectionInfo* selection = framework->GetSelectionInfo();
    if (!selection) return kZFailed;
    const std::vector<std::string> options = ZSplitOptions(value);
    std::string moids;
    bool sendEvents = false;
    for (const std::string& option : options) {
        if (const char* listed = ZFindOptionValue(option, "MOIDs="))
            moids = listed;
        else if (options.size() == 1)
            moids = option;
        else if (!ReadEventsOption(option, &sendEvents))
            return kZBadArguments;
    }

    const CZMacroObjectList list = ZReadMacroObjects(moids, framework->GetCurrentWorld());
    if (list.IsEmpty()) return kZNothingToDo;
    selection->ClearChangeLists();
    for (CZObject* object : list.objects) {
        select ? selection->Select(object) : selection->Unselect(object);
        FollowSelection(object, framework);
    }
    framework->GetUpdateScheduler()->RequestUpdate(*selection);
    if (sendEvents) SendSelectionEvent(framework);
    return list.hasInvalid ? kZFailed : kZDone;
}

// ---- Snapping

// Adds a snap feature to an object, from a text like "MOID=3&Nature=...&Type=...".
int AddSnapItem(const char* value, bool isTarget, CZFramework* framework) {
    CZStringPtrFArray options;
    options.Split(value, "&");
    static constexpr char kKey[] = "MOID=";
    constexpr int kKeyLength = sizeof kKey - 1;
    int place = 0;
    while (place < options.GetCount() && ZStrNCmp(options[place]->c_str(), kKey, kKeyLength) != 0) ++place;
    if (place == options.GetCount()) return kZFailed;
    const CZObject* object =
        ZReadMacroObject(options[place]->c_str() + kKeyLength, framework->GetCurrentWorld());
    delete options[place];
    options.RemoveAt(place);

    CZMacroObjectInfo* info = object ? object->GetMacroObjectInfo() : nullptr;
    int element = -1;
    CZSnapDefinition* definition = info ? info->AddSnapDefinition(isTarget, &element) : nullptr;
    if (!definition) return kZFailed;
    const int status = ZParseSnapKeyValues(definition, &options);
    if (ZFailed(status)) framework->RemoveMacroObjectItem(info, element);
    return status;
}

// Constrains objects to sticky features that they touch, as if they had been dragged there.
int AddStickyConstraints(const CZMacroObjectList& list, CZFramework* framework) {
    CZObjectPtrFArray targets;
    if (const CZObjectPtrFArray* macroObjects = framework->GetMacroObjects())
        ZCollectStickyTargets(*macroObjects, &targets);
    ZRefreshSnapBoxes(targets);

    bool tiedAny = false;
    for (CZObject* object : list.objects) {
        if (!object->GetKS() || !object->GetMacroObjectInfo()) continue;
        CZObjectPtrFArray candidates;
        ZFilterObjectsBySnapType(targets, object->GetMacroObjectInfo()->GetSnapTypeText(), &candidates);
        CZPosAligner aligner;
        aligner.SetTolerance(framework);
        aligner.SetMovingObject(object);
        aligner.SetCandidates(candidates);
        aligner.FindMatches({}, true);
        CZSnapResult result;
        aligner.GetSnapResult(true, &result);

        // Only objects that are already in place are constrained; nothing is moved.
        if (result.HasPosition() || result.HasOrientation() || !result.HasStickyInfo()) continue;
        ZApplyStickyConstraints(framework, object, result, false);
        CZFlexArray<CZConstraint*> constraints;
        ZCollectStickyConstraints(object->GetKS(), &constraints);
        tiedAny |= constraints.GetCount() > 0;
    }
    return tiedAny ? kZDone : kZNothingToDo;
}

int RemoveStickyConstraints(const CZMacroObjectList& list, CZFramework* framework) {
    for (CZObject* object : list.objects) ZDeleteStickyConstraints(framework, object);
    return kZDone;
}

// ---- Collisions

int UpdateCollisions(const CZMacroObjectList& list, bool withEachOther, CZFramework* framework) {
    CZCollisionSet set;
    set.SetTolerance(framework);
    for (CZObject* object : list.objects)
        if (object->GetMacroObjectInfo() && object->GetMacroObjectInfo()->HasFlag(kZMOObstacle))
            set.AddMovingObject(object);
    if (set.GetMovingCount() > 0) {
        set.CollectObstacles(framework);
        set.UpdateCollisionFlags(withEachOther);
        for (const CZObject* object : list.objects)
            if (object->GetMacroObjectInfo())
                framework->GetUpdateScheduler()->RequestUpdate(*object->GetMacroObjectInfo());
    }
    return kZDone;
}

int Delete(CZMacroObjectList* list, CZWebIntegrationMgr* web) {
    // The world may be a macro object, too, but a scene can't delete it.
    if (std::erase_if(list->objects, [](const CZObject* object) { return object->IsWorld(); }) > 0)
        list->hasInvalid = true;
    CZFramework* framework = web->GetFramework();
    for (CZObject* object : list->objects) framework->DeleteEntityLater(object);

    // A page function called within a tick or an event must not delete objects that are still in use there.
    // Until that has ended, hide the objects, and don't let them block others.
    if (!framework->IsInNestedCall()) {
        framework->DeleteQueuedThings();
        return kZDone;
    }
    for (CZObject* object : list->objects) {
        object->SetParamBool(kZParamObjectVisible, false);
        if (CZMacroObjectInfo* info = object->GetMacroObjectInfo()) info->SetFlag(kZMOObstacle, false);
    }
    web->RunAfterCall([framework] { framework->DeleteQueuedThings(); });
    return kZDone;
}

}  // namespace

int ZExecMacroObjectCommand(CZWebIntegrationMgr* web, const std::string& name, const std::string& value) {
    CZFramework* framework = web->GetFramework();
    if (name == "UnselectAll") return UnselectAll(value, framework);
    if (name == "Select" || name == "Unselect") return SelectListed(value, name == "Select", framework);

    // The other commands depend on the places of objects.
    framework->FinishUpdate();
    if (name == "AddSnapSource" || name == "AddSnapTarget")
        return AddSnapItem(value.c_str(), name == "AddSnapTarget", framework);

    // The remaining commands take a list of MOIDs. Invalid entries don't stop the others.
    CZMacroObjectList list = ZReadMacroObjects(value, framework->GetCurrentWorld());
    const bool isEmpty = list.IsEmpty();
    int status = kZNothingToDo;
    if (name == "UpdateCollisionStates_Minimal" || name == "UpdateCollisionStates_Full") {
        if (!isEmpty) status = UpdateCollisions(list, name == "UpdateCollisionStates_Full", framework);
    } else if (name == "AddStickyCnsFor") {
        if (!isEmpty) status = AddStickyConstraints(list, framework);
    } else if (name == "RemoveStickyCnsFor") {
        if (!isEmpty) status = RemoveStickyConstraints(list, framework);
    } else if (name == "Delete") {
        if (!isEmpty) status = Delete(&list, web);
    } else {
        return kZFailed;
    }
    return list.hasInvalid ? int(kZFailed) : status;
}
