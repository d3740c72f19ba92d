// Writing an interface block: the mirror of interface_persister_read.cpp, always in the present layout.
#include "core/flex_array.h"
#include "core/persist_context.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/data_map.h"
#include "entity/load_host.h"
#include "entity/processor.h"
#include "entity/property.h"
#include "entity/sensor.h"
#include "persist/interface_persister.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {
// Writes the entities of one world. IsWritten must choose the same entities in every list, so that references
// match the addresses given to them.
class WorldWriter {
public:
    WorldWriter(CZOStream& stream, int worldId, bool isStreamFile)
        : m_stream(stream), m_worldId(worldId), m_isStreamFile(isStreamFile) {}

    // The number of entities, then their records.
    template <class T>
    int WriteList(const CZFlexArray<T*>& entities, EZEntityKind kind, int pass) {
        // The count precedes the records, but how many entities pass IsWritten is known only after
        // the loop. So the full list length goes first, and its position is kept for a correction.
        const int64_t countPosition = m_stream.Tell();
        int status = m_stream.WriteInt(entities.GetCount());
        m_stream.SetPass(pass);

        int written = 0;
        for (T* entity : entities) {
            if (!IsWritten(entity)) continue;
            // Serials run from 0 up to and including kZMaxEntitySerial. The check comes before the
            // address is made, so none is built from a larger number.
            if (written > kZMaxEntitySerial) return kZFailed;
            // The serial counts written entities, not places in the list: if the second of three
            // is skipped, the first gets 0 and the third gets 1.
            entity->SetStreamAddress(ZEntityAddress(m_worldId, kind, written++));
            status = WriteRecord(entity);
            if (ZFailed(status)) return status;
        }
        // If nothing was skipped, the first count is right. With one of three skipped, the 3 at
        // countPosition becomes 2.
        return written == entities.GetCount() ? status : m_stream.WriteLongAt(countPosition, written);
    }

    // Writes the references of the same entities, without a count. The function after writes any data that
    // follows each record.
    template <class T, class After>
    int WriteRefs(const CZFlexArray<T*>& entities, After after) {
        // WriteList must have run for these entities and for those they refer to, as it gives out
        // the addresses.
        m_stream.SetPass(kZRefsPass);
        for (T* entity : entities) {
            if (!IsWritten(entity)) continue;
            int status = WriteRecord(entity);
            if (!ZFailed(status)) status = after(entity);
            if (ZFailed(status)) return status;
        }
        return kZDone;
    }
    template <class T>
    int WriteRefs(const CZFlexArray<T*>& entities) {
        return WriteRefs(entities, [](T*) { return int(kZDone); });
    }

    // Of the data maps, only script maps contain references.
    int WriteDataMapRefs(const CZDataMapPtrFArray& dataMaps) {
        m_stream.SetPass(kZRefsPass);
        for (CZDataMap* dataMap : dataMaps) {
            if (!IsWritten(dataMap)) continue;
            const bool hasRefs = dataMap->GetTypeId() == kZClassScriptMap;
            // Every data map that passes IsWritten gets this flag, even without a record after it,
            // so the flags stay in step with the entities WriteList counted.
            int status = m_stream.WriteBool(hasRefs);
            if (hasRefs && !ZFailed(status)) status = WriteRecord(dataMap);
            if (ZFailed(status)) return status;
        }
        return kZDone;
    }

    int WriteRecord(CZEntity* entity) {
        bool keepUncompressed = false;
        return m_isStreamFile ? entity->WriteChunkForMode(m_stream, kZMainStreamMode, &keepUncompressed)
                              : entity->WriteChunk(m_stream);
    }

private:
    // Outside a stream file IsPersistent is enough; a stream file also needs the flag and support
    // for the main mode. None of these answers may change between the passes.
    bool IsWritten(const CZEntity* entity) const {
        if (!entity->IsPersistent()) return false;
        return !m_isStreamFile ||
               (entity->GetPersistentFlag() && entity->SupportsStreamMode(kZMainStreamMode));
    }

    CZOStream& m_stream;
    int m_worldId;
    bool m_isStreamFile;
};

// The order matters: the data lists give out the addresses that the reference passes use later.
// Properties write data and references together, after data maps, processors, actions, sensors and
// behaviors have addresses but before the objects get theirs. After a failure the remaining
// records are skipped and that status is returned.
int WriteWorldBody(CZOStream& stream, CZWorld* world, int worldId, bool isStreamFile) {
    WorldWriter writer(stream, worldId, isStreamFile);
    int status = writer.WriteList(world->GetDataMaps(), kZKindDataMap, kZDataPass);
    if (!ZFailed(status)) status = writer.WriteList(world->GetProcessors(), kZKindProcessor, kZDataPass);
    if (!ZFailed(status)) status = writer.WriteList(world->GetActions(), kZKindAction, kZDataPass);
    if (!ZFailed(status)) status = writer.WriteList(world->GetSensors(), kZKindSensor, kZDataPass);
    if (!ZFailed(status)) status = writer.WriteList(world->GetBehaviors(), kZKindBehavior, kZDataPass);
    if (!ZFailed(status))
        status = writer.WriteList(world->GetProperties(), kZKindProperty, kZDataAndRefsPass);
    if (!ZFailed(status)) status = writer.WriteList(world->GetObjects(), kZKindObject, kZDataPass);
    if (!ZFailed(status)) status = writer.WriteRefs(world->GetObjects());

    stream.SetPass(kZDataAndRefsPass);
    if (!ZFailed(status)) status = writer.WriteRecord(world);

    if (!ZFailed(status)) status = writer.WriteDataMapRefs(world->GetDataMaps());
    if (!ZFailed(status))
        status = writer.WriteRefs(world->GetProcessors(), [&stream](const CZProcessor* processor) {
            // The flag follows the processor's reference record, so a skipped processor has
            // neither.
            return stream.WriteBool(processor->IsActive());
        });
    if (!ZFailed(status)) status = writer.WriteRefs(world->GetActions());
    if (!ZFailed(status)) status = writer.WriteRefs(world->GetSensors());
    if (!ZFailed(status)) status = writer.WriteRefs(world->GetBehaviors());
    return status;
}

int WriteWorlds(CZOStream& stream, CZUniverse* universe, bool isStreamFile) {
    const int count = universe->GetWorldCount();
    // The highest index is count - 1. A universe without worlds gives -1, passes, and is written
    // as a count of 0.
    if (count - 1 > kZMaxWorldId) return kZFailed;

    const int64_t countPosition = stream.Tell();
    int status = stream.WriteInt(count);
    int written = 0;
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        CZWorld* world = universe->GetWorld(i);
        if (!world->IsPersistent()) continue;
        ++written;
        // Addresses and stream use the index in the universe, gaps included. If the second of
        // three worlds isn't persistent, indices 0 and 2 are written and the count changes from 3
        // to 2.
        world->SetStreamAddress(ZWorldAddress(i));
        status = stream.WriteInt(i);
        if (!ZFailed(status)) status = WriteWorldBody(stream, world, i, isStreamFile);
    }
    return ZFailed(status) || written == count ? status : stream.WriteLongAt(countPosition, written);
}
}  // namespace

int CZInterfacePersister::WriteInterface(CZOStream& stream) {
    if (!m_framework) return kZNoScene;
    m_isStreamFile = stream.GetMode() == kZStreamFile;

    CZUniverse* universe = m_framework->GetUniverse();
    int status = universe->WriteChunk(stream);
    if (!ZFailed(status)) status = WriteWorlds(stream, universe, m_isStreamFile);
    // An index in the universe again, the same numbering that WriteWorlds puts before each world.
    if (!ZFailed(status)) status = stream.WriteInt(universe->GetCurrentWorldIndex());
    if (!ZFailed(status)) status = m_framework->WriteViewerSetState(stream);
    if (!ZFailed(status)) status = m_framework->WriteWebState(stream);
    if (ZFailed(status)) return status;

    // The graph only writes its order while it is frozen.
    const bool storesOrder = m_isStreamFile && m_framework->WantsGraphOrderStored();
    // The freeze is lifted below even if WriteGraph fails, so a failed write doesn't leave the
    // graph frozen.
    m_framework->SetGraphFrozen(storesOrder);
    status = stream.WriteBool(storesOrder);
    if (!ZFailed(status)) status = m_framework->WriteGraph(stream);
    m_framework->SetGraphFrozen(false);
    return status;
}
