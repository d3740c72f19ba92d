// A framework that reads and writes whole streams, for tests of loading.
#pragma once

#include "behavior/register_classes.h"
#include "core/byte_streams.h"
#include "entity/behavior.h"
#include "entity/clock.h"
#include "entity/sensor.h"
#include "geometry/geometry.h"
#include "geometry/register_classes.h"
#include "material/register_classes.h"
#include "modelling/geometry_modelling_manager.h"
#include "modelling/register_classes.h"
#include "persist/interface_persister.h"
#include "persist/stream_downloader.h"
#include "support/framework_stub.h"
#include "support/host_stubs.h"
#include "support/memory_ostream.h"
#include "support/stream_builder.h"

// Loads and writes complete streams in memory on top of the stub framework, and lets a stream
// arrive in pieces for the downloader. CZLoadFramework owns the persister and the geometry manager
// that the stub's pointers refer to. Load runs a reader against the framework, which passes entity
// references on to that persister, and the data map overrides keep the geometry manager in step
// with the worlds. PieceDownloader holds the whole stream from the start: Feed raises the number
// of arrived bytes before it calls Parse, and EnsureBytes hands out bytes up to that number and no
// further.
class CZLoadFramework : public CZFrameworkStub {
public:
    CZLoadFramework() {
        RegisterGeometryClasses(factory);
        RegisterModellingClasses(factory);
        RegisterBehaviorClasses(factory);
        RegisterMaterialClasses(factory);
        persister = &m_persister;
        geomModelingMgr = &m_geometries;
        m_persister.SetFramework(this);
        clock = Make<CZClock>();
        universe.SetClock(clock);
    }

    // Loads a stream. Returns the status of the first block that failed, or kZDone.
    int Load(const std::string& bytes, EZReaderMode mode = kZReaderModeReplace) {
        CZIMemoryStream stream;
        stream.SetView(bytes.data(), int64_t(bytes.size()));
        CZStreamVersion version;
        CZReaderZWS reader;
        reader.SetReaderMode(mode);
        return reader.ReadAll(stream, this, false, &version);
    }

    // Returns the interface block that the framework would write, in hexadecimal digits.
    std::string GetInterface() {
        // The version and the mode belong to the stream and must be set before the persister
        // writes to it. A failure gives the text "failed", which can't be mistaken for hexadecimal
        // digits.
        MemoryOStream stream;
        stream.SetStreamVersion(&kZWriterVersion);
        stream.SetMode(kZStreamFile);
        return ZFailed(m_persister.WriteInterface(stream)) ? "failed" : stream.GetHex();
    }

    int ReadEntityRef(CZIStream& stream, int classId, CZEntity** entity) override {
        return m_persister.ReadEntityRef(stream, classId, entity);
    }
    int WriteEntityRef(CZOStream& stream, const CZEntity* entity) override {
        return CZInterfacePersister::WriteEntityRef(stream, entity);
    }

    void AddDataMapToWorld(CZDataMap* dataMap, int worldIndex) override {
        CZFrameworkStub::AddDataMapToWorld(dataMap, worldIndex);
        if (dataMap->IsKindOf(kZClassGeometry)) m_geometries.AddGeometry(static_cast<CZGeometry*>(dataMap));
    }
    void DeleteDataMap(CZDataMap* dataMap) override {
        // The manager lets go of the geometry first, while the data map can still be asked for its
        // class.
        if (dataMap->IsKindOf(kZClassGeometry))
            m_geometries.RemoveGeometry(static_cast<CZGeometry*>(dataMap));
        CZFrameworkStub::DeleteDataMap(dataMap);
    }

    void DeleteSensor(CZSensor* sensor) override {
        // A sensor that has a behaviour is taken out of it first, so that the behaviour doesn't
        // keep a pointer to a deleted sensor.
        if (sensor->GetBehavior()) sensor->GetBehavior()->RemoveSensor(sensor);
        CZFrameworkStub::DeleteSensor(sensor);
    }

    // The state of a page without web parameters is their number and an empty section of groups.
    int ReadWebState(CZIStream& stream, int loadMode, CZDownloadRequest* request) override {
        int count = 0, length = 0;
        const int status = stream.ReadInt(&count);
        // Streams before 3.0.5 have the number but no section after it, so reading a length there
        // would eat into the data that follows.
        if (ZFailed(status) || stream.IsVersionBefore(3, 0, 5)) return status;
        stream.ReadInt(&length);
        return length < 0 ? stream.Fail() : stream.Seek(stream.Tell() + length);
    }
    int WriteWebState(CZOStream& stream) override {
        // The number of parameters is 0, the section is 4 bytes long, and its content is one
        // integer 0. ReadWebState reads the first two and skips the 4 bytes.
        stream.WriteInt(0);
        stream.WriteInt(4);
        return stream.WriteInt(0);
    }

    // This framework stores no order of the processors.
    int ReadGraph(CZIStream& stream) override {
        int length = 0;
        stream.ReadInt(&length);
        return length < 0 ? stream.Fail() : stream.Seek(stream.Tell() + length);
    }
    int WriteGraph(CZOStream& stream) override {
        // The length 1 covers the single byte of the flag, so ReadGraph skips exactly what is
        // written here.
        stream.WriteInt(1);
        return stream.WriteBool(false);
    }

private:
    CZInterfacePersister m_persister;
    CZGeomModelingMgr m_geometries;
};

// Parses a stream that arrives in pieces.
class PieceDownloader : public CZDownloaderZWS {
public:
    explicit PieceDownloader(std::string stream) : m_stream(std::move(stream)) {}

    // Lets the stream arrive in pieces of the given size. Returns the last status.
    int Feed(size_t pieceSize) {
        // The piece size must not be 0, or the loop would make no progress. With 2500 bytes and
        // pieces of 1000, Parse is called with 1000, 1000 and 500. After a failure the rest
        // doesn't arrive.
        int status = 0;
        while (m_arrived < m_stream.size() && !ZFailed(status)) {
            const size_t piece = std::min(pieceSize, m_stream.size() - m_arrived);
            m_arrived += piece;
            int consumed = 0;
            status = Parse(int(piece), nullptr, &consumed);
        }
        return status;
    }

protected:
    int EnsureBytes(int available, IStream* source, int* consumed) override {
        // A buffer may have less room than there are arrived bytes, so several may be filled in
        // one call. The loop ends when nothing is missing or the arrived bytes are used up. In the
        // second case 0 is returned, and m_taken remembers where the next call goes on.
        while (GetBytesMissing() > 0 && m_taken < m_arrived) {
            size_t room = 0;
            uint8_t* bytes = AllocBuffer(&room);
            const size_t count = std::min(room, m_arrived - m_taken);
            memcpy(bytes, m_stream.data() + m_taken, count);
            m_taken += count;
            AddReceived(count, consumed);
        }
        return GetBytesMissing() == 0 ? int(kZDone) : 0;
    }

private:
    std::string m_stream;
    size_t m_arrived = 0;
    size_t m_taken = 0;
};
