// One scene: the root of its objects, and the tables in which everything in it is registered by kind.
//
// The tables own nothing: the framework creates and deletes entities, and keeps the tables in step. A macro
// object gets the next position of the MOID table when it is registered and keeps it for life; freed numbers
// are not reused. The world also carries the settings that pages read and change as parameters.
#pragma once

#include "entity/param_table.h"
#include "scene/composite_object.h"
#include "scene/world_settings.h"

class CZBehavior;
class CZDataMap;
class CZProcessor;
class CZProperty;

constexpr int kZParamWorldViewportWidth = 30003001;
constexpr int kZParamWorldViewportHeight = 30003002;
constexpr int kZParamWorldFrameRate = 30003003;
constexpr int kZParamWorldLengthTolerance = 30003004;
constexpr int kZParamWorldCameraFactor = 30003005;
constexpr int kZParamWorldTextureScale = 30003006;     // of automatic texture coordinates
constexpr int kZParamWorldSceneRadius = 30003007;      // read by the ray tracer
constexpr int kZParamWorldOrientationMode = 30003009;  // how partly reversed meshes are oriented
constexpr int kZParamWorldMergeTolerance = 30003010;   // for vertices, negative for none

constexpr float kZMinLengthTolerance = 0.0001f;

class CZWorld : public CZTabledClass<CZWorld, CZCompositeObject, kZClassWorld, kZTagWorld> {
public:
    static const CZParamRow* FindParam(int id);
    CZWorld();
    void Reset() override;
    bool HasName() const override { return false; }
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    bool IsWorld() const override { return true; }
    bool CanMove() const override { return false; }
    bool CanRotate() const override { return false; }
    bool CanScale() const override { return false; }
    void SetUpdateStreamable(bool on) override;
    void SetStreamGroup(int group) override;

    // Adding an entity sets its world index; removing it sets the index to kZNoWorld.
    void AddBehavior(CZBehavior* behavior);
    void AddSensor(CZSensor* sensor);
    void AddAction(CZAction* action);
    void AddProcessor(CZProcessor* processor);
    void AddObject(CZObject* object);
    void AddProperty(CZProperty* property);
    void AddDataMap(CZDataMap* dataMap);
    void RemoveBehavior(CZBehavior* behavior);
    void RemoveSensor(CZSensor* sensor);
    void RemoveAction(CZAction* action);
    void RemoveProcessor(CZProcessor* processor);
    void RemoveObject(CZObject* object);  // before the object is reset
    void RemoveProperty(CZProperty* property);
    void RemoveDataMap(CZDataMap* dataMap);

    // Reserves room for that many more; ignores counts that aren't positive.
    void ReserveBehaviors(int count);
    void ReserveSensors(int count);
    void ReserveActions(int count);
    void ReserveProcessors(int count);
    void ReserveObjects(int count);
    void ReserveProperties(int count);
    void ReserveDataMaps(int count);

    const CZBehaviorPtrFArray& GetBehaviors() const { return m_behaviors.GetArray(); }
    const CZSensorPtrFArray& GetSensors() const { return m_sensors.GetArray(); }
    const CZActionPtrFArray& GetActions() const { return m_actions.GetArray(); }
    const CZProcessorPtrFArray& GetProcessors() const { return m_processors.GetArray(); }
    const CZObjectPtrFArray& GetObjects() const { return m_objects.GetArray(); }
    const CZPropertyPtrFArray& GetProperties() const { return m_properties.GetArray(); }
    const CZDataMapPtrFArray& GetDataMaps() const { return m_dataMaps.GetArray(); }
    // The one registered last; null when there is none.
    CZProcessor* FindProcessorByType(int classId) const;

    // Macro objects. Register and Unregister do nothing for an object that isn't one.
    void AddMacroObject(CZObject* object);
    void RemoveMacroObject(CZObject* object);
    void RegisterMacroObject(CZObject* object);
    void UnregisterMacroObject(CZObject* object);
    CZObject* GetMacroObject(int moid) const;  // null for a number that is free or unknown
    const CZObjectPtrFArray& GetMacroObjects() const { return m_macroObjects.GetArray(); }  // without gaps

    float GetLengthTolerance() const { return m_lengthTolerance; }
    float GetTextureScale() const { return m_textureScale; }
    float GetSceneRadius() const { return m_sceneRadius; }
    int GetOrientationMode() const { return m_orientationMode; }
    float GetMergeTolerance() const { return m_mergeTolerance; }

    // The settings of the ray tracer. After changing one, count the change in its record.
    CZRTRenderSettings& GetRenderSettings() { return m_renderSettings; }
    CZRTToneMapSettings& GetToneMapSettings() { return m_toneMapSettings; }
    CZRTLightTracingSettings& GetLightTracingSettings() { return m_lightTracingSettings; }
    CZRTSamplingSettings& GetSamplingSettings() { return m_samplingSettings; }
    CZRTEnvironmentSettings& GetEnvironmentSettings() { return m_environmentSettings; }

    // Tells the framework whether emissive shapes, and openings to the sky, give light.
    void ApplyEmitterLighting();

    // The world has a new index in the universe: tells everything in it.
    void MoveToIndex(int index);

private:
    CZLongList<CZBehaviorPtrFArray> m_behaviors;
    CZLongList<CZSensorPtrFArray> m_sensors;
    CZLongList<CZActionPtrFArray> m_actions;
    CZLongList<CZProcessorPtrFArray> m_processors;
    CZLongList<CZObjectPtrFArray> m_objects;
    CZLongList<CZPropertyPtrFArray> m_properties;
    CZLongList<CZDataMapPtrFArray> m_dataMaps;
    CZLongList<CZObjectPtrFArray> m_macroObjects;
    CZObjectPtrFArray m_moidTable;
    float m_lengthTolerance = 0.01f;
    float m_textureScale = 0;
    float m_sceneRadius = 80000;
    int m_orientationMode = 5;
    float m_mergeTolerance = -0.01f;
    CZRTRenderSettings m_renderSettings;
    CZRTToneMapSettings m_toneMapSettings;
    CZRTLightTracingSettings m_lightTracingSettings;
    CZRTSamplingSettings m_samplingSettings;
    CZRTEnvironmentSettings m_environmentSettings;
};
