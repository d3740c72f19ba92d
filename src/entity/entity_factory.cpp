/*
 * Turns the class tag of a stream record into a new entity in two steps. A sorted table per family
 * maps the tag to a class id, and the family's creator table, filled through Register, maps the id
 * to a function that makes the entity. Both steps report a miss as a plain value, 0 or null, and
 * Deliver turns the final null into kZBadArguments. A tag listed here therefore still fails until
 * its class has been registered. Objects take a path of their own, because their creator also
 * needs the tag.
 */
#include "entity/entity_factory.h"

#include <algorithm>
#include <iterator>

#include "core/status.h"
#include "entity/class_ids.h"

namespace {
// One row of a family's table. Several tags may share a class id, but a tag should occur only once
// in a table, since FindClass stops at a single row.
struct TagEntry {
    int tag;
    int classId;
};

// The classes of entities in streams, by their opening tags in ascending order.
constexpr TagEntry kActions[] = {
    {kZTagPlaySoundAction, kZClassPlaySoundAction},
    {kZTagPlayAnimAction, kZClassPlayAnimAction},
    {kZTagManipObjectAction, kZClassManipObjectAction},
    {kZTagPushSurfaceAction, kZClassPushSurfaceAction},
    {kZTagHyperlinkAction, kZClassHyperlinkAction},
    {kZTagToggleParamAction, kZClassToggleParamAction},
    {kZTagManipCameraAction, kZClassManipCameraAction},
    {kZTagGeomSwitchAction, kZClassGeomSwitchAction},
    {kZTagMaterialSwitchAction, kZClassMaterialSwitchAction},
    {kZTagPoseSwitchAction, kZClassPoseSwitchAction},
    {kZTagBendDeformAction, kZClassBendDeformAction},
    {kZTagTooltipTextAction, kZClassTooltipTextAction},
    {kZTagSetParamValAction, kZClassSetParamValAction},
    {kZTagCameraSwitchAction, kZClassCameraSwitchAction},
    {kZTagGotoTimeAction, kZClassGotoTimeAction},
    {kZTagCompositeAction, kZClassCompositeAction},
    {kZTagDownloadZWSAction, kZClassDownloadZWSAction},
    {kZTagControlTimeAction, kZClassControlTimeAction},
    {kZTagPlayMovieAction, kZClassPlayMovieAction},
    {kZTagCustomAction, kZClassCustomAction},
    {kZTagDeleteAction, kZClassDeleteAction},
    {kZTagManipSelectionAction, kZClassManipSelectionAction},
};
// FindClass searches by halves, so a row out of order can make its own tag or others impossible to
// find. A new class belongs where the value of its tag falls, not at the end.
constexpr TagEntry kDataMaps[] = {
    {kZTagKeyedAnimMap_Float, kZClassKeyedAnimMap_Float},
    {kZTagKeyedAnimMap_Geom, kZClassKeyedAnimMap_Geom},
    {kZTagKeyedAnimMap_Ori, kZClassKeyedAnimMap_Ori},
    {kZTagKeyedAnimMap_Vct3, kZClassKeyedAnimMap_Vct3},
    {kZTagKeyedAnimMap_Bool, kZClassKeyedAnimMap_Bool},
    {kZTagKeyedAnimMap_Color, kZClassKeyedAnimMap_Color},
    {kZTagKeyedAnimMap_Long, kZClassKeyedAnimMap_Long},
    {kZTagKeyedAnimMap_Vct2, kZClassKeyedAnimMap_Vct2},
    {kZTagMeshSurface, kZClassMeshSurface},
    {kZTagMeshCube, kZClassMeshCube},
    {kZTagMeshGrid, kZClassMeshGrid},
    {kZTagClipBox, kZClassClipBox},
    {kZTagCompositeGeom, kZClassCompositeGeom},
    {kZTagMeshCylinder, kZClassMeshCylinder},
    {kZTagMeshCone, kZClassMeshCone},
    {kZTagMeshSphere, kZClassMeshSphere},
    {kZTagMeshRevolution, kZClassMeshRevolution},
    {kZTagMeshExtrusion, kZClassMeshExtrusion},
    {kZTagSubdivCurve, kZClassSubdivCurve},
    {kZTagCircleCurve, kZClassCircleCurve},
    {kZTagRectangleCurve, kZClassRectangleCurve},
    {kZTagTextGeom, kZClassTextGeom},
    {kZTagParticleSystem, kZClassParticleSystem},
    {kZTagScriptMap, kZClassScriptMap},
    {kZTagImage, kZClassImage},
    {kZTagMovie, kZClassMovie},
    {kZTag2DText, kZClass2DText},
    {kZTagSound, kZClassSound},
};
// Two tags lead to kZClassCompositeObject. The class id can't tell them apart, which is why
// CreateObjectFromTag passes the tag on to the creator. The tags of universe and world have no
// row, because that function handles them before the search.
constexpr TagEntry kObjects[] = {
    {kZTagCompositeObject, kZClassCompositeObject},
    {kZTagCompositeObjectShared, kZClassCompositeObject},
    {kZTagNullObject, kZClassNullObject},
    {kZTagSelectionInfo, kZClassSelectionInfo},
    {kZTagSpotLight, kZClassSpotLight},
    {kZTagPointLight, kZClassPointLight},
    {kZTagDirectionalLight, kZClassDirectionalLight},
    {kZTagCamera, kZClassCamera},
    {kZTagKineChain_B, kZClassKineChain_B},
    {kZTagKineChain_BP, kZClassKineChain_BP},
    {kZTagKineChainBone, kZClassKineChainBone},
    {kZTagShape, kZClassShape},
    {kZTag3DCursor, kZClass3DCursor},
    {kZTagImageObject, kZClassImageObject},
};
constexpr TagEntry kProcessors[] = {
    {kZTagClock, kZClassClock},
    {kZTagCustomRelation, kZClassCustomRelation},
    {kZTagDistCns, kZClassDistCns},
    {kZTagPinJointCns, kZClassPinJointCns},
    {kZTagBallJointCns, kZClassBallJointCns},
    {kZTagSliderJointCns, kZClassSliderJointCns},
    {kZTagPoseCns, kZClassPoseCns},
    {kZTagCurveCns, kZClassCurveCns},
    {kZTagDirectionCns, kZClassDirectionCns},
    {kZTagSnapToPointCns, kZClassSnapToPointCns},
    {kZTagBoundingSphereCns, kZClassBoundingSphereCns},
    {kZTagBoundingBoxCns, kZClassBoundingBoxCns},
    {kZTagGroupCns, kZClassGroupCns},
    {kZTagContourCns, kZClassContourCns},
    {kZTagSurfaceCns, kZClassSurfaceCns},
    {kZTag3DCursorUpdater, kZClass3DCursorUpdater},
    {kZTagKineChainUpdater_B, kZClassKineChainUpdater_B},
    {kZTagKineChainUpdater_BP, kZClassKineChainUpdater_BP},
    {kZTagRigidBodySimulator, kZClassRigidBodySimulator},
    {kZTagParticleSimulator, kZClassParticleSimulator},
    {kZTagSpringDamper, kZClassSpringDamper},
    {kZTagPushSurfaceDeform, kZClassPushSurfaceDeform},
    {kZTagWaveDeform, kZClassWaveDeform},
    {kZTagBendDeform, kZClassBendDeform},
    {kZTagCopyGeometry, kZClassCopyGeometry},
    {kZTagGeometryGenerator, kZClassGeometryGenerator},
    {kZTagSkinDeform, kZClassSkinDeform},
    {kZTagBBoxUpdater, kZClassBBoxUpdater},
    {kZTagSelectionBBoxUpdater, kZClassSelectionBBoxUpdater},
    {kZTagPoseMixer, kZClassPoseMixer},
    {kZTagShapeMixer, kZClassShapeMixer},
    {kZTagFloatAnimDriver, kZClassFloatAnimDriver},
    {kZTagOriAnimDriver, kZClassOriAnimDriver},
    {kZTagVct3AnimDriver, kZClassVct3AnimDriver},
    {kZTagBoolAnimDriver, kZClassBoolAnimDriver},
    {kZTagLongAnimDriver, kZClassLongAnimDriver},
    {kZTagColorAnimDriver, kZClassColorAnimDriver},
    {kZTagGeomAnimDriver, kZClassGeomAnimDriver},
    {kZTagKSPosAnimDriver, kZClassKSPosAnimDriver},
    {kZTagKSOriAnimDriver, kZClassKSOriAnimDriver},
    {kZTagKSSclAnimDriver, kZClassKSSclAnimDriver},
    {kZTagVct2AnimDriver, kZClassVct2AnimDriver},
    {kZTagTextureProjector, kZClassTextureProjector},
};
constexpr TagEntry kProperties[] = {
    {kZTagFullKS, kZClassFullKS},
    {kZTagMaterial, kZClassMaterial},
    {kZTagMacroObjectInfo, kZClassMacroObjectInfo},
};
// Each line holds two entries; the ascending order runs from left to right, then down.
constexpr TagEntry kSensors[] = {
    {kZTagProximitySensor, kZClassProximitySensor},     {kZTagPositionSensor, kZClassPositionSensor},
    {kZTagOrientationSensor, kZClassOrientationSensor}, {kZTagDownloadSensor, kZClassDownloadSensor},
    {kZTagParamChangeSensor, kZClassParamChangeSensor}, {kZTagParamRangeSensor, kZClassParamRangeSensor},
    {kZTagCustomSensor, kZClassCustomSensor},           {kZTagMouseSensor, kZClassMouseSensor},
    {kZTagKeyboardSensor, kZClassKeyboardSensor},       {kZTagTimeSensor, kZClassTimeSensor},
    {kZTagBrowserSensor, kZClassBrowserSensor},         {kZTagTimePulseSensor, kZClassTimePulseSensor},
    {kZTagFrameRateSensor, kZClassFrameRateSensor},     {kZTagSelectionSensor, kZClassSelectionSensor},
};

// The class for a tag, or 0. Only the low 16 bits of the tag count.
template <size_t N>
int FindClass(const TagEntry (&table)[N], int tag) {
    // The upper half would spoil the comparison: 0x00050021 has to be looked up as 0x0021.
    tag &= 0xFFFF;
    // The search gives the first entry whose tag isn't below the wanted one, which need not be a
    // match. With tags 10, 20 and 30, a search for 20 stops at 20, and one for 25 stops at 30 and
    // fails the equality test. One for 35 reaches the end, which must be tested before the entry
    // is read.
    const TagEntry* entry = std::lower_bound(std::begin(table), std::end(table), tag,
                                             [](const TagEntry& a, int b) { return a.tag < b; });
    return entry != std::end(table) && entry->tag == tag ? entry->classId : 0;
}

// Hands a creator's result to the caller and derives the status from it. On failure the caller's
// pointer becomes null instead of keeping its old content.
template <class T>
int Deliver(T* created, T** out) {
    *out = created;
    return created ? kZDone : kZBadArguments;
}
}  // namespace

// Looks up the creator and calls it. The range test comes first because an id outside 0 to 255
// would index past the table; a slot without a registered class gives null. Class id 0, the answer
// of FindClass for an unknown tag, passes the range test and relies on an empty slot, so no class
// may be registered under 0.
template <class T>
T* CZEntityFactory::Creators<T>::Create(int classId, int tag) const {
    if (classId < 0 || classId >= kClassIdCount || !byClassId[classId]) return nullptr;
    return byClassId[classId](tag);
}

CZEntityFactory::CZEntityFactory() = default;

// Here, as for data maps, processors, properties and sensors, the tag serves only to find the
// class id, and the creator gets tag 0.
int CZEntityFactory::CreateActionFromTag(int tag, CZAction** action) const {
    return Deliver(CreateAction(FindClass(kActions, tag)), action);
}

int CZEntityFactory::CreateDataMapFromTag(int tag, CZDataMap** dataMap) const {
    return Deliver(CreateDataMap(FindClass(kDataMaps, tag)), dataMap);
}

int CZEntityFactory::CreateObjectFromTag(int tag, CZObject** object) const {
    // Masked here as well as in FindClass, because the comparisons below and the creator use the
    // tag directly.
    tag &= 0xFFFF;
    // The universe's tag is in the range of objects, although it isn't one; worlds are refused.
    if (tag == kZTagUniverse) {
        *object = nullptr;
        // This is success with a null object, so a caller must test the pointer as well as the
        // status.
        return kZDone;
    }
    if (tag == kZTagWorld) return kZBadArguments;

    // This bypasses CreateObject, which would give the creator tag 0 and so lose which of the
    // class's tags the record had.
    return Deliver(m_objects.Create(FindClass(kObjects, tag), tag), object);
}

int CZEntityFactory::CreateProcessorFromTag(int tag, CZProcessor** processor) const {
    return Deliver(CreateProcessor(FindClass(kProcessors, tag)), processor);
}

int CZEntityFactory::CreatePropertyFromTag(int tag, CZProperty** property) const {
    return Deliver(CreateProperty(FindClass(kProperties, tag)), property);
}

int CZEntityFactory::CreateSensorFromTag(int tag, CZSensor** sensor) const {
    return Deliver(CreateSensor(FindClass(kSensors, tag)), sensor);
}

CZAction* CZEntityFactory::CreateAction(int classId) const {
    return m_actions.Create(classId);
}

CZDataMap* CZEntityFactory::CreateDataMap(int classId) const {
    return m_dataMaps.Create(classId);
}

// Without a record there is no tag to pass on: the creator gets 0, and Register hands that to
// SetChunkTag if the class has one.
CZObject* CZEntityFactory::CreateObject(int classId) const {
    return m_objects.Create(classId);
}

CZProcessor* CZEntityFactory::CreateProcessor(int classId) const {
    return m_processors.Create(classId);
}

CZProperty* CZEntityFactory::CreateProperty(int classId) const {
    return m_properties.Create(classId);
}

CZSensor* CZEntityFactory::CreateSensor(int classId) const {
    return m_sensors.Create(classId);
}

// Behaviors have one creator instead of a table, so there is no id to check. The result is null
// until a class is registered, and a later registration replaces the earlier one.
CZBehavior* CZEntityFactory::CreateBehavior() const {
    return m_behavior ? m_behavior(0) : nullptr;
}
