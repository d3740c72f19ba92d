// Creates the entities of a scene: from the class tag that a stream record opens with, or from a class
// id.
//
// The factory knows the class of every tag. The rooms register their own classes, each through a
// RegisterXyzClasses function, when a framework is created. New entities are only default-constructed: they
// have no framework and no world, and belong to the caller.
#pragma once

class CZAction;
class CZBehavior;
class CZDataMap;
class CZObject;
class CZProcessor;
class CZProperty;
class CZSensor;

class CZEntityFactory {
public:
    CZEntityFactory();
    CZEntityFactory(const CZEntityFactory&) = delete;
    CZEntityFactory& operator=(const CZEntityFactory&) = delete;
    virtual ~CZEntityFactory() = default;

    // By class tag, of which only the low 16 bits count: kZDone, or kZBadArguments for tags unknown in the
    // family. The universe's tag succeeds without creating an object.
    int CreateActionFromTag(int tag, CZAction** action) const;
    int CreateDataMapFromTag(int tag, CZDataMap** dataMap) const;
    int CreateObjectFromTag(int tag, CZObject** object) const;
    int CreateProcessorFromTag(int tag, CZProcessor** processor) const;
    int CreatePropertyFromTag(int tag, CZProperty** property) const;
    int CreateSensorFromTag(int tag, CZSensor** sensor) const;

    // By class id; null for ids unknown in the family.
    CZAction* CreateAction(int classId) const;
    CZDataMap* CreateDataMap(int classId) const;
    CZObject* CreateObject(int classId) const;
    CZProcessor* CreateProcessor(int classId) const;
    CZProperty* CreateProperty(int classId) const;
    CZSensor* CreateSensor(int classId) const;
    CZBehavior* CreateBehavior() const;

    // Registers a class: factory.Register<CZImage>(kZClassImage). This needs the class's own header. If a
    // class has several tags, SetChunkTag is called with the one used for creation, or 0 for none.
    template <class T>
    void Register(int classId) {
        Set(classId, static_cast<typename FamilyOf<T>::Creator>([](int tag) -> typename FamilyOf<T>::Type* {
                T* entity = new T();
                if constexpr (requires { entity->SetChunkTag(tag); }) entity->SetChunkTag(tag);
                return entity;
            }));
    }

private:
    template <class T>
    using CreatorOf = T* (*)(int tag);

    // The family of a class, determined by its base.
    template <class F>
    struct Family {
        using Type = F;
        using Creator = CreatorOf<F>;
    };
    static Family<CZAction> FindFamily(const CZAction*);
    static Family<CZBehavior> FindFamily(const CZBehavior*);
    static Family<CZDataMap> FindFamily(const CZDataMap*);
    static Family<CZObject> FindFamily(const CZObject*);
    static Family<CZProcessor> FindFamily(const CZProcessor*);
    static Family<CZProperty> FindFamily(const CZProperty*);
    static Family<CZSensor> FindFamily(const CZSensor*);
    template <class T>
    using FamilyOf = decltype(FindFamily(static_cast<const T*>(nullptr)));

    static constexpr int kClassIdCount = 256;
    template <class T>
    struct Creators {
        CreatorOf<T> byClassId[kClassIdCount] = {};
        T* Create(int classId, int tag = 0) const;
    };

    void Set(int classId, CreatorOf<CZAction> creator) { m_actions.byClassId[classId] = creator; }
    void Set(int, CreatorOf<CZBehavior> creator) { m_behavior = creator; }
    void Set(int classId, CreatorOf<CZDataMap> creator) { m_dataMaps.byClassId[classId] = creator; }
    void Set(int classId, CreatorOf<CZObject> creator) { m_objects.byClassId[classId] = creator; }
    void Set(int classId, CreatorOf<CZProcessor> creator) { m_processors.byClassId[classId] = creator; }
    void Set(int classId, CreatorOf<CZProperty> creator) { m_properties.byClassId[classId] = creator; }
    void Set(int classId, CreatorOf<CZSensor> creator) { m_sensors.byClassId[classId] = creator; }

    Creators<CZAction> m_actions;
    Creators<CZDataMap> m_dataMaps;
    Creators<CZObject> m_objects;
    Creators<CZProcessor> m_processors;
    Creators<CZProperty> m_properties;
    Creators<CZSensor> m_sensors;
    CreatorOf<CZBehavior> m_behavior = nullptr;
};
