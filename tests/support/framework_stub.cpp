/*
 * Plays the framework for the entities of a test: it creates and owns them, passes world
 * membership on to a CZUniverse, and notes many of the incoming calls as text in calls. Make and
 * the Create methods end in Keep, which gives the entity its framework pointer and a slot in
 * m_entities; Delete and the Free methods end in Drop, which empties that slot and forgets the
 * entity's stream addresses. Delete undoes the processor links first, then the world membership,
 * then the contents. Texture buffers are not entities: they are shared by name and live by their
 * reference counts.
 */
#include "support/framework_stub.h"

#include "animation/register_classes.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/action_trigger.h"
#include "entity/behavior.h"
#include "entity/data_map.h"
#include "entity/processor.h"
#include "entity/sensor.h"
#include "material/texture_buffer.h"
#include "scene/full_ks.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"
#include "scene/register_classes.h"
#include "scene/world.h"

namespace {

// A bool arrives here as 1 or 0, so recorded calls read like "OnProcessorActiveChanged(1)".
std::string ToText(int value) {
    return std::to_string(value);
}

}  // namespace

CZFrameworkStub::CZFrameworkStub() {
    RegisterSceneClasses(factory);
    RegisterAnimationClasses(factory);
}

CZFrameworkStub::~CZFrameworkStub() {
    // Reset the users of shared entities first, so that they release these.
    const auto resetAll = [this](bool shared) {
        // Runs from the newest entity to the oldest. The slot is tested because a reset may delete
        // other entities through the framework, which leaves null in their slots.
        for (size_t i = m_entities.size(); i-- > 0;)
            if (m_entities[i] && (m_entities[i]->IsProperty() || m_entities[i]->IsDataMap()) == shared)
                m_entities[i]->Reset();
    };
    resetAll(false);
    resetAll(true);
    // Deletion waits until everything is reset, so that no reset meets an entity that is already
    // gone. Deleting the null slots does nothing.
    for (CZEntity* entity : m_entities) delete entity;
    // The stub's own references go last, after the entities had the chance to give back theirs.
    for (auto& [name, buffer] : textureBuffers) buffer->Release();
}

void CZFrameworkStub::Record(const char* name, const std::string& arguments) {
    calls.push_back(arguments.empty() ? name : std::string(name) + "(" + arguments + ")");
}

// Takes a bare name or a full text with arguments. After the name, a parenthesis must follow:
// "ReleaseTexture" doesn't count "ReleaseTextureLater(7)", but "ReleaseTextureLater" does, and so
// does the full "ReleaseTextureLater(7)".
int CZFrameworkStub::CountCalls(std::string_view name) const {
    int count = 0;
    for (const std::string& call : calls)
        if (call == name || (call.starts_with(name) && call[name.size()] == '(')) count++;
    return count;
}

// ---- Entities

void CZFrameworkStub::Keep(CZEntity* entity) {
    entity->SetFramework(this);
    // The size before the push is the index of the new slot: the third entity gets 2.
    m_places[entity] = m_entities.size();
    m_entities.push_back(entity);
}

// An entity that was not registered is ignored. The slot becomes null rather than being erased,
// because m_places holds the indices of the slots after it.
void CZFrameworkStub::Drop(CZEntity* entity) {
    const auto place = m_places.find(entity);
    if (place == m_places.end()) return;
    m_entities[place->second] = nullptr;
    m_places.erase(place);
    // Searched by entity, not by address, since AssignAddress can have entered the same entity
    // under several addresses.
    std::erase_if(m_addresses, [entity](const auto& entry) { return entry.second == entity; });
}

// Unlike Delete, this leaves the universe and the processors alone, so neither may still refer to
// the entity.
void CZFrameworkStub::Free(CZEntity* entity) {
    Drop(entity);
    delete entity;
}

// Deletes the processors that need the entity, and unlinks it from the others.
void CZFrameworkStub::UnlinkProcessors(CZIOEntity* entity) {
    while (entity->GetInputUsers().GetCount() > 0) {
        CZProcessor* reader = entity->GetInputUsers()[entity->GetInputUsers().GetCount() - 1];
        // A processor that can't work without the entity goes through the whole of Delete, which
        // can lead back here for the processor's own links.
        if (reader->DependsOnParam(entity, kZWholeEntity))
            Delete(reader);
        else
            reader->UnlinkInput(entity, kZWholeEntity);
        entity->RemoveInputUser(reader);
    }
    while (entity->GetDrivers().GetCount() > 0) {
        CZProcessor* driver = entity->GetDrivers()[entity->GetDrivers().GetCount() - 1];
        // The same for the processors that write to the entity: one that drives it as a whole is
        // deleted, another merely loses this output.
        if (driver->DrivesParam(entity, kZWholeEntity))
            Delete(driver);
        else
            driver->UnlinkOutput(entity, kZWholeEntity);
        entity->RemoveDriver(driver);
    }
}

void CZFrameworkStub::Delete(CZEntity* entity) {
    // Not all entities can be linked to processors, so the class is checked before the cast.
    if (entity->IsKindOf(kZClassIOEntity)) UnlinkProcessors(static_cast<CZIOEntity*>(entity));

    // Remove it from its world first, which needs data that the reset clears.
    if (entity->IsKindOf(kZClassWorld))
        universe.RemoveWorld(static_cast<CZWorld*>(entity));
    else if (entity->IsObject())
        universe.RemoveObject(static_cast<CZObject*>(entity));
    else if (entity->IsProperty())
        universe.RemoveProperty(static_cast<CZProperty*>(entity));
    else if (entity->IsDataMap())
        universe.RemoveDataMap(static_cast<CZDataMap*>(entity));
    else if (entity->IsProcessor())
        universe.RemoveProcessor(static_cast<CZProcessor*>(entity));
    else if (entity->IsAction())
        universe.RemoveAction(static_cast<CZAction*>(entity));
    else if (entity->IsSensor())
        universe.RemoveSensor(static_cast<CZSensor*>(entity));
    else if (entity->IsBehavior())
        universe.RemoveBehavior(static_cast<CZBehavior*>(entity));
    // The entity is reset while it is still registered, so calls that the reset makes to the
    // framework meet a known entity.
    entity->Reset();
    Free(entity);
}

// Registers two entities, the world and its kinematic state, so GetEntityCount grows by 2 and not
// by 1.
int CZFrameworkStub::AddWorld() {
    CZWorld* world = Make<CZWorld>();
    world->SetKS(Make<CZFullKS>());
    return universe.AddWorld(world);
}

// The entity is gone when this returns, in spite of the name, so the caller must not touch it
// afterwards.
void CZFrameworkStub::DeleteEntityLater(CZEntity* entity) {
    Record("DeleteEntityLater");
    Delete(entity);
}

void CZFrameworkStub::OnParamsRemoved(CZEntity* entity, int firstParamId, int lastParamId) {
    Record("OnParamsRemoved", ToText(firstParamId) + ", " + ToText(lastParamId));
}

// The answer depends on the current world, so a test with several worlds must select the right one
// first.
const CZObjectPtrFArray* CZFrameworkStub::GetMacroObjects() {
    return universe.GetMacroObjects(universe.GetCurrentWorldIndex());
}

CZObject* CZFrameworkStub::CreateObject(int typeId) {
    CZObject* object = factory.CreateObject(typeId);
    // The factory can return null, which goes back to the caller unregistered.
    if (object) Keep(object);
    return object;
}

CZProcessor* CZFrameworkStub::CreateProcessor(int typeId) {
    CZProcessor* processor = factory.CreateProcessor(typeId);
    if (processor) Keep(processor);
    return processor;
}

CZProperty* CZFrameworkStub::CreateProperty(int typeId) {
    CZProperty* property = factory.CreateProperty(typeId);
    if (property) Keep(property);
    return property;
}

CZDataMap* CZFrameworkStub::CreateDataMap(int typeId) {
    CZDataMap* dataMap = factory.CreateDataMap(typeId);
    if (dataMap) Keep(dataMap);
    return dataMap;
}

// The call is recorded before the work, so the records of calls that the deletion causes come
// after this one.
void CZFrameworkStub::DeleteProcessor(CZProcessor* processor) {
    Record("DeleteProcessor");
    Delete(processor);
}

void CZFrameworkStub::DeleteProperty(CZProperty* property) {
    Record("DeleteProperty");
    Delete(property);
}

void CZFrameworkStub::DeleteDataMap(CZDataMap* dataMap) {
    Record("DeleteDataMap");
    Delete(dataMap);
}

// ---- Processors

CZProcessor* CZFrameworkStub::FindProcessorByType(int typeId) {
    return universe.FindProcessorInWorld(typeId, universe.GetCurrentWorldIndex());
}

void CZFrameworkStub::AddProcessor(CZProcessor* processor, bool activate) {
    AddProcessorToWorld(processor, universe.GetCurrentWorldIndex(), activate);
}

// A notification without effect here: ActivateProcessor and DeactivateProcessor change the state
// themselves.
void CZFrameworkStub::OnProcessorActiveChanged(CZProcessor* processor, bool on) {
    Record("OnProcessorActiveChanged", ToText(on));
}

// The call is recorded even if the processor is active already, so CountCalls tells the number of
// requests, not of changes. OnActivated runs once per change.
void CZFrameworkStub::ActivateProcessor(CZProcessor* processor) {
    Record("ActivateProcessor");
    if (processor->IsActive()) return;
    processor->SetActive(true);
    processor->OnActivated();
}

void CZFrameworkStub::DeactivateProcessor(CZProcessor* processor) {
    Record("DeactivateProcessor");
    if (!processor->IsActive()) return;
    // The flag changes before the notification, so OnDeactivated already finds the processor
    // inactive.
    processor->SetActive(false);
    processor->OnDeactivated();
}

// Returns the mixer that the state has at this priority. Without one, the result is null unless
// create is set.
CZPoseMixer* CZFrameworkStub::GetPoseMixer(CZFullKS* state, int priority, bool create) {
    CZPoseMixer* mixer = ZFindPoseMixer(state, priority);
    if (mixer || !create) return mixer;
    mixer = Make<CZPoseMixer>();
    // The mixer gets its state and priority before it is added, because adding it activates it at
    // once. It joins the current world, whichever world the state belongs to.
    mixer->Attach(state, priority);
    AddProcessor(mixer, true);
    return mixer;
}

// Deletes the pose mixers that drive the entity but have no drivers of their own, and tells
// whether there were any. The entity must be a CZIOEntity, as the cast isn't checked.
bool CZFrameworkStub::DeleteUnusedPoseMixers(CZEntity* entity) {
    auto* linked = static_cast<CZIOEntity*>(entity);
    bool deleted = false;
    // Counting down keeps the remaining indices valid when a deletion shortens the list: of three
    // drivers, removing number 2 leaves 0 and 1 in place.
    for (int i = linked->GetDrivers().GetCount() - 1; i >= 0; i--) {
        CZProcessor* driver = linked->GetDrivers()[i];
        if (!driver->IsKindOf(kZClassPoseMixer) || driver->GetDrivers().GetCount() > 0) continue;
        Delete(driver);
        deleted = true;
    }
    return deleted;
}

// The processor is not activated here, unlike in AddProcessorToWorld, and the status is kZDone in
// any case.
int CZFrameworkStub::AddUniverseProcessor(CZProcessor* processor) {
    universe.AddUniverseProcessor(processor);
    return kZDone;
}

CZProcessor* CZFrameworkStub::FindUniverseProcessorByType(int typeId) {
    return universe.FindUniverseProcessorByType(typeId);
}

void CZFrameworkStub::RemoveUniverseProcessor(CZProcessor* processor) {
    universe.RemoveUniverseProcessor(processor);
}

// ---- Worlds

void CZFrameworkStub::AddPropertyToWorld(CZProperty* property, int worldIndex) {
    universe.AddPropertyToWorld(property, worldIndex);
}

void CZFrameworkStub::AddDataMapToWorld(CZDataMap* dataMap, int worldIndex) {
    universe.AddDataMapToWorld(dataMap, worldIndex);
}

void CZFrameworkStub::AddObjectToWorld(CZObject* object, int worldIndex) {
    universe.AddObjectToWorld(object, worldIndex);
}

void CZFrameworkStub::AddProcessorToWorld(CZProcessor* processor, int worldIndex, bool activate) {
    universe.AddProcessorToWorld(processor, worldIndex);
    // Activation comes after the processor has joined its world, so OnActivated can rely on that.
    if (activate) ActivateProcessor(processor);
}

void CZFrameworkStub::AddActionToWorld(CZAction* action, int worldIndex) {
    universe.AddActionToWorld(action, worldIndex);
}

void CZFrameworkStub::AddSensorToWorld(CZSensor* sensor, int worldIndex) {
    universe.AddSensorToWorld(sensor, worldIndex);
}

void CZFrameworkStub::AddBehaviorToWorld(CZBehavior* behavior, int worldIndex) {
    universe.AddBehaviorToWorld(behavior, worldIndex);
}

void CZFrameworkStub::ReserveObjects(int count, int worldIndex) {
    universe.ReserveObjectsInWorld(count, worldIndex);
}

void CZFrameworkStub::ReserveProperties(int count, int worldIndex) {
    universe.ReservePropertiesInWorld(count, worldIndex);
}

void CZFrameworkStub::ReserveDataMaps(int count, int worldIndex) {
    universe.ReserveDataMapsInWorld(count, worldIndex);
}

void CZFrameworkStub::ReserveProcessors(int count, int worldIndex) {
    universe.ReserveProcessorsInWorld(count, worldIndex);
}

void CZFrameworkStub::ReserveActions(int count, int worldIndex) {
    universe.ReserveActionsInWorld(count, worldIndex);
}

void CZFrameworkStub::ReserveSensors(int count, int worldIndex) {
    universe.ReserveSensorsInWorld(count, worldIndex);
}

void CZFrameworkStub::ReserveBehaviors(int count, int worldIndex) {
    universe.ReserveBehaviorsInWorld(count, worldIndex);
}

// ---- Loading

int CZFrameworkStub::CreateObjectFromTag(int tag, CZObject** object) {
    const int status = factory.CreateObjectFromTag(tag, object);
    // The pointer decides, not the status: an entity that comes along with a failure is registered
    // as well and won't be lost. The other methods that create from a tag do the same.
    if (*object) Keep(*object);
    return status;
}

int CZFrameworkStub::CreatePropertyFromTag(int tag, CZProperty** property) {
    const int status = factory.CreatePropertyFromTag(tag, property);
    if (*property) Keep(*property);
    return status;
}

int CZFrameworkStub::CreateDataMapFromTag(int tag, CZDataMap** dataMap) {
    const int status = factory.CreateDataMapFromTag(tag, dataMap);
    if (*dataMap) Keep(*dataMap);
    return status;
}

int CZFrameworkStub::CreateProcessorFromTag(int tag, CZProcessor** processor) {
    const int status = factory.CreateProcessorFromTag(tag, processor);
    if (*processor) Keep(*processor);
    return status;
}

int CZFrameworkStub::CreateActionFromTag(int tag, CZAction** action) {
    const int status = factory.CreateActionFromTag(tag, action);
    if (*action) Keep(*action);
    return status;
}

int CZFrameworkStub::CreateSensorFromTag(int tag, CZSensor** sensor) {
    const int status = factory.CreateSensorFromTag(tag, sensor);
    if (*sensor) Keep(*sensor);
    return status;
}

CZBehavior* CZFrameworkStub::CreateBehavior() {
    CZBehavior* behavior = factory.CreateBehavior();
    if (behavior) Keep(behavior);
    return behavior;
}

// This and the Free methods below skip the reset, the unlinking and the world, and leave no record
// in calls.
void CZFrameworkStub::FreeObject(CZObject* object) {
    Free(object);
}

void CZFrameworkStub::FreeProperty(CZProperty* property) {
    Free(property);
}

void CZFrameworkStub::FreeDataMap(CZDataMap* dataMap) {
    Free(dataMap);
}

void CZFrameworkStub::FreeProcessor(CZProcessor* processor) {
    Free(processor);
}

void CZFrameworkStub::FreeAction(CZAction* action) {
    Free(action);
}

void CZFrameworkStub::FreeSensor(CZSensor* sensor) {
    Free(sensor);
}

void CZFrameworkStub::FreeBehavior(CZBehavior* behavior) {
    Free(behavior);
}

// Each child goes through this method again, so deleting a composite with two plain children
// records "DeleteObject" three times. The loop takes the first child until none is left, which
// relies on a deleted child leaving its parent.
void CZFrameworkStub::DeleteObject(CZObject* object, bool withChildren) {
    Record("DeleteObject");
    if (withChildren && object->IsCompositeObject()) {
        auto* composite = static_cast<CZCompositeObject*>(object);
        while (composite->GetChildCount() > 0) DeleteObject(composite->GetChildAt(0), true);
    }
    Delete(object);
}

void CZFrameworkStub::DeleteAction(CZAction* action) {
    Record("DeleteAction");
    Delete(action);
}

void CZFrameworkStub::DeleteSensor(CZSensor* sensor) {
    Record("DeleteSensor");
    Delete(sensor);
}

void CZFrameworkStub::DeleteBehavior(CZBehavior* behavior) {
    Record("DeleteBehavior");
    Delete(behavior);
}

// Leaves the drivers as they are; a test can merely see that the call was made.
void CZFrameworkStub::RetargetKSAnimDrivers(CZObject* object, CZObject* newParent) {
    Record("RetargetKSAnimDrivers");
}

CZDataMap* CZFrameworkStub::FindMedia(const char* name) const {
    // A std::string can't be made from null, so null is looked up as the empty name.
    const auto found = media.find(name ? name : "");
    return found == media.end() ? nullptr : found->second;
}

// The number is read to move the stream past it, and its value is dropped.
int CZFrameworkStub::ReadViewerSetState(CZIStream& stream) {
    int state = 0;
    return stream.ReadLong(&state);
}

int CZFrameworkStub::WriteViewerSetState(CZOStream& stream) {
    return stream.WriteLong(0);
}

int CZFrameworkStub::ReadWebState(CZIStream& stream, int loadMode, CZDownloadRequest* request) {
    int count = 0;
    return stream.ReadLong(&count);
}

int CZFrameworkStub::WriteWebState(CZOStream& stream) {
    return stream.WriteLong(0);
}

// Skips a graph without looking into it. If the length is 12 and the stream stands at 104 after
// reading it, reading goes on at 116. A failure to read the length is returned before the stream
// is moved.
int CZFrameworkStub::ReadGraph(CZIStream& stream) {
    int length = 0;
    const int status = stream.ReadCount(1, &length);
    return ZFailed(status) ? status : stream.Seek(stream.Tell() + length);
}

int CZFrameworkStub::WriteGraph(CZOStream& stream) {
    return stream.WriteLong(0);
}

// ---- References

void CZFrameworkStub::AssignAddress(CZEntity* entity, int address) {
    entity->SetStreamAddress(address);
    m_addresses[address] = entity;
}

int CZFrameworkStub::WriteEntityRef(CZOStream& stream, const CZEntity* entity) {
    return stream.WriteLong(entity ? entity->GetStreamAddress() : kZNoStreamAddress);
}

// The class is checked as well as the address: a reference to an entity that is not of the class
// typeId gives kZBadStream, just like an unknown address. The result is null after any failure.
int CZFrameworkStub::ReadEntityRef(CZIStream& stream, int typeId, CZEntity** entity) {
    *entity = nullptr;
    int address = kZNoStreamAddress;
    const int status = stream.ReadLong(&address);
    if (ZFailed(status)) return status;
    const auto found = m_addresses.find(address);
    if (found == m_addresses.end() || !found->second->IsKindOf(typeId)) return kZBadStream;
    *entity = found->second;
    return status;
}

// ---- Settings of the current world

void CZFrameworkStub::GetViewportSize(int* width, int* height) {
    *width = viewportWidth;
    *height = viewportHeight;
}

// This and the next three methods ask the current world, and answer with a fixed value as long as
// there is none.
float CZFrameworkStub::GetLengthTolerance() {
    const CZWorld* world = universe.GetCurrentWorld();
    return world ? world->GetLengthTolerance() : 0.01f;
}

float CZFrameworkStub::GetTextureScale() {
    const CZWorld* world = universe.GetCurrentWorld();
    return world ? world->GetTextureScale() : 0;
}

int CZFrameworkStub::GetOrientationMode() {
    const CZWorld* world = universe.GetCurrentWorld();
    return world ? world->GetOrientationMode() : 5;
}

float CZFrameworkStub::GetMergeTolerance() {
    const CZWorld* world = universe.GetCurrentWorld();
    return world ? world->GetMergeTolerance() : -0.01f;
}

// ---- Media and OpenGL objects

void CZFrameworkStub::ReleaseTextureLater(int textureId) {
    Record("ReleaseTextureLater", ToText(textureId));
}

void CZFrameworkStub::ReleaseOffscreenTextureLater(int textureId) {
    Record("ReleaseOffscreenTextureLater", ToText(textureId));
}

void CZFrameworkStub::ReleaseVertexBufferLater(unsigned* bufferId) {
    // The id is recorded before it is cleared, or each record would show 0. No OpenGL function is
    // called.
    Record("ReleaseVertexBufferLater", ToText(int(*bufferId)));
    *bufferId = 0;
}

void CZFrameworkStub::ReleaseIndexBufferLater(unsigned* bufferId) {
    Record("ReleaseIndexBufferLater", ToText(int(*bufferId)));
    *bufferId = 0;
}

// The caller gets a reference of its own and must give it back with ReleaseTextureBuffer.
CZTextureBuffer* CZFrameworkStub::FindTextureBuffer(const char* name) {
    const auto found = textureBuffers.find(name ? name : "");
    if (found == textureBuffers.end()) return nullptr;
    found->second->AddRef();
    return found->second;
}

CZTextureBuffer* CZFrameworkStub::AddTextureBuffer(const char* name, CZTextureBuffer* buffer, int status) {
    // A buffer that can't be decoded is returned without pixels, and can't be found by its name.
    if (ZFailed(status)) return buffer;
    textureBuffers[name ? name : ""] = buffer;
    // This reference belongs to textureBuffers; the one from creating the buffer goes to the
    // caller.
    buffer->AddRef();
    return buffer;
}

CZTextureBuffer* CZFrameworkStub::GetTextureBufferFromMemory(const char* name, const uint8_t* bytes,
                                                             size_t size, bool keepBytes) {
    // A known name wins: the given bytes are then ignored, even if they differ from those loaded
    // before.
    if (CZTextureBuffer* present = FindTextureBuffer(name)) return present;
    auto* buffer = new CZTextureBuffer;
    return AddTextureBuffer(name, buffer, buffer->LoadMemory(name, bytes, size, keepBytes));
}

CZTextureBuffer* CZFrameworkStub::GetTextureBufferFromFile(const char* name, const char* path) {
    if (CZTextureBuffer* present = FindTextureBuffer(name)) return present;
    auto* buffer = new CZTextureBuffer;
    // Without a path, the name itself is the path.
    return AddTextureBuffer(name, buffer, buffer->LoadFile(name, path ? path : name));
}

CZTextureBuffer* CZFrameworkStub::CreateTextureBuffer(const char* name, CZBufferPtr pixels, int width,
                                                      int height, int pixelType, float minAlpha,
                                                      float maxAlpha) {
    auto* buffer = new CZTextureBuffer;
    buffer->SetPixels(name, std::move(pixels), width, height, pixelType, minAlpha, maxAlpha);
    return AddTextureBuffer(name, buffer, kZDone);
}

// A buffer that two callers got has 3 references. The first release leaves 2; the second finds 2,
// removes the entry with the stub's reference, and then drops the last one. A buffer that couldn't
// be decoded has no entry and a single reference, so it goes at once.
int CZFrameworkStub::ReleaseTextureBuffer(CZTextureBuffer* buffer) {
    // When only the stub's own reference would be left, release that, too.
    if (buffer->GetRefCount() == 2) {
        std::erase_if(textureBuffers, [buffer](const auto& entry) { return entry.second == buffer; });
        buffer->Release();
    }
    return buffer->Release();
}

// ---- The page host

void CZFrameworkStub::GetFolderPath(const char* path, CZString* result) {
    // Nothing is put between folder and name, so folder needs its own slash at the end: "data/"
    // and "a.png" give "data/a.png". A null path gives the folder itself.
    const std::string name = path ? path : "";
    *result = (name.starts_with('/') ? name : folder + name).c_str();
}

// A trigger that is due fires within this call and learns how late it is: a delay of -0.5 becomes
// Activate(0.5). One with a positive delay is merely recorded and won't fire later. std::to_string
// writes six decimals, as in "AddDelayedTrigger(1, 0.500000)".
CZTriggerInfo* CZFrameworkStub::AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay) {
    Record("AddDelayedTrigger", ToText(activate) + ", " + std::to_string(delay));
    if (delay <= 0 && activate) trigger->Activate(-delay);
    if (delay <= 0 && !activate) trigger->Deactivate(-delay);
    return nullptr;
}

// The address is returned as it is, without being resolved against a folder or page.
int CZFrameworkStub::ResolveURL(const char* address, CZString* resolved) {
    *resolved = address;
    return kZDone;
}

int CZFrameworkStub::RunScript(const char* script) {
    // The script must not be null, as a std::string is made from it. An empty one is recorded as
    // plain "RunScript".
    Record("RunScript", script);
    return kZDone;
}

void CZFrameworkStub::OpenURL(const char* address, bool newWindow, CZEntity* requester) {
    Record("OpenURL", address);
}

// Nothing is downloaded and the requester is not called back, although the status is kZDone. A
// test that needs the data must hand it over itself. The option is not recorded.
int CZFrameworkStub::DownloadStream(const char* address, int readerMode, int option,
                                    IZDownloadRequester* requester) {
    Record("DownloadStream", std::string(address) + ", " + ToText(readerMode));
    return kZDone;
}

int CZFrameworkStub::DownloadFile(const char* address, int kind, bool blocking,
                                  IZDownloadRequester* requester) {
    // Whether the download should block is not recorded, and has no effect here.
    Record("DownloadFile", std::string(address) + ", " + ToText(kind));
    return kZDone;
}

int CZFrameworkStub::CancelDownloadsOf(IZDownloadRequester* requester) {
    Record("CancelDownloadsOf");
    return kZDone;
}

int CZFrameworkStub::DetachRequester(IZDownloadRequester* requester) {
    Record("DetachRequester");
    return kZDone;
}

// ---- Light

int CZFrameworkStub::OnShapeMaterialChanged(CZShape* shape, CZMaterial* material) {
    Record("OnShapeMaterialChanged");
    return kZDone;
}

int CZFrameworkStub::OnShapeGeometryChanged(CZShape* shape, CZGeometry* geometry) {
    Record("OnShapeGeometryChanged");
    return kZDone;
}

int CZFrameworkStub::OnMaterialEmitterChanged(CZMaterial* material) {
    Record("OnMaterialEmitterChanged");
    return kZDone;
}

// Recorded as two digits, such as "SetEmitterTracking(1, 0)" for emitters without portals.
void CZFrameworkStub::SetEmitterTracking(bool emitters, bool portals) {
    Record("SetEmitterTracking", ToText(emitters) + ", " + ToText(portals));
}
