// Reads and writes the interface block of a stream, and joins what it reads to the running scene.
//
// The interface block turns a stream into a scene: the clock, a world with all its entities, and the states
// of some of the framework's managers. Reading fills one load table per kind of entity, in which the n-th
// entity of the kind has index n; the records of other entities refer to it by that index. Loading uses a
// separate world: Replace adds it to the universe, Substitute keeps its data maps, and the other modes merge
// it into the current world.
//
// Each framework owns one persister. Only the stream reader, the writers and the framework call it.
#pragma once

#include <cstdint>
#include <deque>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "entity/entity_address.h"
#include "persist/loaded_data_maps.h"

class CZBehavior;
class CZDataMap;
class CZDownloadRequest;
class CZEntity;
class CZGeometry;
class CZIStream;
class CZOStream;
class CZObject;
class CZParticleSimulator;
class CZSensor;
class CZWorld;
class IZDownloadRequester;
class IZLoadHost;
class IZRegistrationHost;
struct CZEntityFamily;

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

    // Load modes. Each reads an interface block and returns kZDone or the first failure, after which nothing
    // from the stream remains in the scene. dataMaps receives the data maps of the stream for its later
    // blocks; the request may be null. readUniverse also applies the stream's clock.
    int LoadReplace(CZIStream& stream, CZLoadedDataMaps* dataMaps, CZDownloadRequest* request);
    int LoadMerge(CZIStream& stream, bool readUniverse, bool connect, CZLoadedDataMaps* dataMaps,
                  CZDownloadRequest* request);
    int LoadSubstitute(CZIStream& stream, CZLoadedDataMaps* dataMaps, CZDownloadRequest* request);
    int LoadAttach(CZIStream& stream, bool readUniverse, CZLoadedDataMaps* dataMaps,
                   CZDownloadRequest* request);

    // Forgets the loaded entities, which stay in the scene. After a Replace, the stream reader calls it.
    void ClearTables();

    int WriteInterface(CZOStream& stream);

    // The entity for an address in the stream being loaded, or null.
    CZEntity* FindEntityByAddr(int address) const;
    CZEntity* FindEntity(int worldId, int kind, int serial) const;

    // Called by the framework for the references between entities. Reading returns kZBadStream if there is no
    // entity, if it isn't found, or if it has another class.
    int ReadEntityRef(CZIStream& stream, int classId, CZEntity** entity) const;
    static int WriteEntityRef(CZOStream& stream, const CZEntity* entity);

    // Call when the content of a merged data map has arrived; this only concerns pictures. If the scene
    // already has the same one, the new one is deleted. The entry is cleared in either case: other parts can
    // share the picture from now on, and a damaged stream must not load another one into it.
    void MergeArrived(CZEntityAddr* entry);

    // Whether loaded meshes are replaced by present ones with the same name and the same positions.
    bool GetGeometrySharing() const { return m_geometrySharing; }
    void SetGeometrySharing(bool on) { m_geometrySharing = on; }

private:
    // References may not move in memory, hence a deque.
    using Table = std::deque<CZEntityAddr>;
    static void ClearTable(Table& table);

    // Reading (interface_persister_read.cpp). With merging, a running clock continues.
    int ReadInterfaceHeader(CZIStream& stream, bool readUniverse, bool merging, CZDownloadRequest* request);
    int SkipUniverseChunk(CZIStream& stream);
    int ReadWorlds(CZIStream& stream);
    int ReadWorld(CZIStream& stream, CZWorld* world);
    int ReadWorldOld(CZIStream& stream, CZWorld* world);
    int ReadWorldRecord(CZIStream& stream, CZWorld* world);
    void FinishWorld(CZWorld* world);
    int ReadList(CZIStream& stream, Table& table, const CZEntityFamily& family, int pass);
    int ReadObjectList(CZIStream& stream);
    int ReadRefs(CZIStream& stream, const Table& table, const CZEntityFamily& family);
    int ReadDataMapRefs(CZIStream& stream);
    int ReadProcessorRefs(CZIStream& stream);
    int ReadClassTag(CZIStream& stream, const CZEntityFamily& family, int* tag);
    int ReadRecord(CZIStream& stream, CZEntity* entity);
    int ReadEntityRefs(CZIStream& stream, CZEntity* entity, const CZEntityFamily& family);
    void ConvertParticleSimulator(CZParticleSimulator* simulator);

    // Joining the scene (interface_load.cpp).
    struct LoadRun;
    void KeepDataMaps(CZLoadedDataMaps* dataMaps) const;
    void MoveLoadWorldContents(CZWorld* world);
    void DissolveLoadWorld();
    void DiscardLoaded();
    void DiscardEntities(bool withDataMaps);
    void DeleteConverted();
    void UpgradeOldScene(const CZIStream& stream);
    void PlaceOldParticleSystems();
    void RegenerateGeometries();

    // Registering what was loaded (interface_register.cpp). merging drops what the scene has already.
    IZRegistrationHost* GetRegistrationHost() const;
    void RegisterAll(int worldIndex, bool merging, CZDownloadRequest* request);
    void RegisterDataMaps(int worldIndex, bool mergeMedia);
    void RegisterProperties(int worldIndex, bool merging);
    void RegisterObjects(int worldIndex, bool merging, CZDownloadRequest* request);
    void RegisterProcessors(int worldIndex);
    void RegisterActions(int worldIndex);
    void RegisterSensors(int worldIndex, bool connect);
    void RegisterBehaviors(int worldIndex, bool connect);
    void RegisterConverted(int worldIndex);
    bool MergeMedia(CZDataMap* loaded);
    using GeometryNames = std::unordered_map<std::string_view, CZGeometry*>;
    bool ShareGeometry(CZDataMap* loaded, GeometryNames* names);

    // Connecting to what the scene has (interface_connect.cpp, behavior_connect.cpp).
    void ConnectByName(CZWorld* world, int oldObjectCount);
    void AttachRootFor(IZDownloadRequester* requester, CZObject* root);
    void AttachRoot(CZObject* target, CZObject* root);
    bool ConnectSensor(CZSensor* loaded);
    bool ConnectBehavior(CZBehavior* loaded);
    void AdoptUnownedInImplicitBehavior();

    IZLoadHost* m_framework = nullptr;
    bool m_isStreamFile = false;
    EZLoadMode m_loadMode = kZLoadNone;
    bool m_geometrySharing = false;
    int m_loadWorldId = kZNoWorldId;
    CZWorld* m_loadWorld = nullptr;

    Table m_dataMaps;
    Table m_properties;
    Table m_objects;
    Table m_processors;
    std::vector<bool> m_processorsActive;  // as stored, one for each processor
    Table m_actions;
    Table m_sensors;
    Table m_behaviors;

    // Created for streams up to version 1.0.835, in which particles only had a simulator.
    Table m_convertedDataMaps;
    Table m_convertedProperties;
    Table m_convertedObjects;
};
