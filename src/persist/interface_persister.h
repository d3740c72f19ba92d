// Reads and writes the interface block of a stream, and joins what it reads to the running scene.
//
// The interface block turns a stream into a scene: the clock, a world with all its entities, and the
// states of some of the framework's managers. Reading fills one load table per entity kind, in which
// the n-th entity of a kind stands at index n; the records of other entities refer to it by that place.
// A load works in a world of its own, which a Replace then adds to the universe and every other mode
// dissolves into the current world.
//
// Each framework owns one persister. Only the stream reader, the writers and the framework call it.
#pragma once

#include "persist/entity_address.h"
#include "persist/loaded_data_maps.h"

#include <cstdint>
#include <deque>
#include <vector>

class CZBehavior;
class CZCompositeObject;
class CZDataMap;
class CZDownloadRequest;
class CZEntity;
class CZFullKS;
class CZIStream;
class CZMaterial;
class CZObject;
class CZOStream;
class CZProcessor;
class CZSensor;
class CZShape;
class CZWorld;
class IZLoadHost;
class IZRegistrationHost;

enum EZLoadMode : int {
    kZLoadNone = 0,
    kZLoadReplace = 1,
    kZLoadMerge = 2,  // merge and connect too
    kZLoadSubstitute = 3,
    kZLoadAttach = 4,
};

class CZInterfacePersister {
public:
    CZInterfacePersister() = default;
    CZInterfacePersister(const CZInterfacePersister&) = delete;
    CZInterfacePersister& operator=(const CZInterfacePersister&) = delete;
    virtual ~CZInterfacePersister() = default;

    void SetFramework(IZLoadHost* framework) { m_framework = framework; }
    void DetachFramework() { m_framework = nullptr; }

    // Load modes. Each reads an interface block and answers kZDone or the first failure, after which
    // nothing of the stream is left in the scene. dataMaps receives the data maps of the stream for its
    // later blocks; the request may be null. readUniverse also applies the stream's clock.
    int LoadReplace(CZIStream& stream, CZLoadedDataMaps* dataMaps, CZDownloadRequest* request);
    int LoadMerge(CZIStream& stream, bool readUniverse, bool connect, CZLoadedDataMaps* dataMaps,
                  CZDownloadRequest* request);
    int LoadSubstitute(CZIStream& stream, CZLoadedDataMaps* dataMaps, CZDownloadRequest* request);
    int LoadAttach(CZIStream& stream, bool readUniverse, CZLoadedDataMaps* dataMaps,
                   CZDownloadRequest* request);

    // Forgets the loaded entities; they stay in the scene. A Replace leaves this to the stream reader.
    void ClearTables();

    int WriteInterface(CZOStream& stream);

    // The entity that an address of the stream being loaded stands for, or null.
    CZEntity* FindEntityByAddr(int address) const;
    CZEntity* FindEntity(int worldId, int kind, int serial) const;

    EZLoadMode GetLoadMode() const { return m_loadMode; }

    // Meshes of the same name and the same positions are kept once.
    bool GetGeometrySharing() const { return m_geometrySharing; }
    void SetGeometrySharing(bool on) { m_geometrySharing = on; }

private:
    // References may not move in memory, hence deques.
    using Table = std::deque<CZEntityAddr>;
    static CZEntity* GetFromTable(const Table& table, int index);
    template <class T>
    static T* Get(const Table& table, int index) {
        return static_cast<T*>(GetFromTable(table, index));
    }
    static void ClearTable(Table& table);
    const Table* FindTable(int kind) const;

    // Reading (interface_persister_read.cpp).
    int ReadInterfaceHeader(CZIStream& stream, bool skipUniverse, bool readUniverse, int* currentWorld,
                            CZDownloadRequest* request);
    int SkipUniverseChunk(CZIStream& stream);
    int ReadWorlds(CZIStream& stream);
    int ReadWorld(CZIStream& stream, CZWorld* world);
    int ReadWorldOld(CZIStream& stream, CZWorld* world);
    int ReadWorldRecord(CZIStream& stream, CZWorld* world);
    template <class Family>
    int ReadList(CZIStream& stream, Table& table, int pass);
    template <class Family>
    int ReadRecords(CZIStream& stream, Table& table, int count);
    int ReadRecord(CZIStream& stream, CZEntity* entity);
    int ReadObjectList(CZIStream& stream);
    int ReadRefs(CZIStream& stream, const Table& table);
    int ReadDataMapRefs(CZIStream& stream);
    int ReadProcessorRefs(CZIStream& stream);
    int ConvertParticleSimulator(CZProcessor* simulator);

    // Writing (interface_persister_write.cpp).
    int WriteWorlds(CZOStream& stream);
    int WriteWorld(CZOStream& stream, CZWorld* world);
    bool IsWritten(CZEntity* entity) const;
    int WriteRecord(CZOStream& stream, CZEntity* entity) const;
    template <class Array>
    int WriteList(CZOStream& stream, const Array& entities, int worldId, EZEntityKind kind, int pass);
    template <class Array>
    int WriteRefs(CZOStream& stream, const Array& entities);
    int PatchCount(CZOStream& stream, int64_t position, int counted, int written);

    // Joining the scene (interface_load.cpp, interface_register.cpp, interface_connect.cpp).
    struct LoadRun;
    int BeginLoad(LoadRun& run, CZIStream& stream, EZLoadMode mode, bool readUniverse,
                  CZDownloadRequest* request);
    int EndLoad(LoadRun& run, int status);
    void KeepDataMaps(CZLoadedDataMaps* dataMaps) const;
    int ApplyOldStreamFixes(CZIStream& stream);

    bool IsDirect() const;
    void RegisterAll(int worldIndex, bool keepAll, CZDownloadRequest* request);
    void RegisterDataMaps(int worldIndex, bool mergeMedia);
    void RegisterProperties(int worldIndex, bool keepAll);
    void RegisterObjects(int worldIndex, bool keepAll, CZDownloadRequest* request);
    void RegisterProcessors(int worldIndex);
    void RegisterActions(int worldIndex);
    void RegisterSensors(int worldIndex, bool connect);
    void RegisterBehaviors(int worldIndex, bool connect);
    void RegisterConverted(int worldIndex);
    bool MergeMedia(CZDataMap* loaded);
    bool ShareGeometry(CZDataMap* loaded);

    void MoveLoadWorldContents();
    void DiscardLoaded();
    void DiscardLoadWorld();
    template <class T>
    void Discard(Table& table, void (IZLoadHost::*free)(T*));

    void ConnectTimeSensor(CZSensor* existing, CZSensor* loaded);
    void ConnectBrowserSensor(CZSensor* existing, CZSensor* loaded);
    void MergeBehaviorInto(CZBehavior* existing, CZBehavior* loaded);
    bool ConnectByName(int firstNewObject);
    void PrefixNames(CZObject* object);
    void AttachRoot(CZObject* target, CZObject* root);
    void ApplyMaterial(CZObject* root, CZMaterial* material);
    void CopyPoseConstraints(CZObject* from, CZObject* to);
    void RegenerateGeometries();
    void AdoptUnownedInImplicitBehavior();
    void ConvertOldParticleSystems();

    IZLoadHost* m_framework = nullptr;
    std::vector<bool> m_processorsActive;  // as stored, one for each entry of the processor table
    bool m_isStreamFile = false;
    EZLoadMode m_loadMode = kZLoadNone;
    bool m_geometrySharing = false;
    int m_loadWorldId = kZNoWorldId;
    CZWorld* m_loadWorld = nullptr;

    Table m_dataMaps;
    Table m_properties;
    Table m_objects;
    Table m_processors;
    Table m_actions;
    Table m_sensors;
    Table m_behaviors;

    // Made in place of the particle simulators of old streams.
    Table m_convertedDataMaps;
    Table m_convertedProperties;
    Table m_convertedObjects;
};
