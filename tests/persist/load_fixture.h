// A framework that reads and writes whole streams, for tests of loading.
#pragma once

#include "framework/clock.h"
#include "geometry/geometry_modelling_manager.h"
#include "geometry/register_classes.h"
#include "material/register_classes.h"
#include "persist/byte_streams.h"
#include "persist/interface_persister.h"
#include "persist/stream_reader.h"
#include "support/framework_stub.h"
#include "support/stream_builder.h"

class CZLoadFramework : public CZFrameworkStub {
public:
    CZLoadFramework() {
        RegisterGeometryClasses(factory);
        persister = &m_persister;
        geomModelingMgr = &m_geometries;
        m_persister.SetFramework(this);
        clock = Make<CZClock>();
        universe.SetClock(clock);
    }

    // Loads a stream; answers the status of the first block that failed, else kZDone.
    int Load(const std::string& bytes, EZReaderMode mode = kZReaderModeReplace) {
        CZIMemoryStream stream;
        stream.SetView(bytes.data(), int64_t(bytes.size()));
        CZStreamVersion version;
        CZReaderZWS reader;
        reader.SetReaderMode(mode);
        return reader.ReadAll(stream, this, false, &version);
    }

    int ReadEntityRef(CZIStream& stream, int classId, CZEntity** entity) override {
        return m_persister.ReadEntityRef(stream, classId, entity);
    }
    int WriteEntityRef(CZOStream& stream, const CZEntity* entity) override {
        return CZInterfacePersister::WriteEntityRef(stream, entity);
    }

    // The page has no web parameters: their number, and an empty section of groups.
    int ReadWebState(CZIStream& stream, int loadMode, CZDownloadRequest* request) override {
        int count = 0, length = 0;
        const int status = stream.ReadInt(&count);
        if (ZFailed(status) || !stream.IsVersionAtLeast(3, 0, 5)) return status;
        stream.ReadInt(&length);
        return length < 0 ? stream.Fail() : stream.Seek(stream.Tell() + length);
    }
    int WriteWebState(CZOStream& stream) override {
        stream.WriteInt(0);
        stream.WriteInt(4);
        return stream.WriteInt(0);
    }

    // The graph of processors keeps no order.
    int ReadGraph(CZIStream& stream) override {
        int length = 0;
        stream.ReadInt(&length);
        return length < 0 ? stream.Fail() : stream.Seek(stream.Tell() + length);
    }
    int WriteGraph(CZOStream& stream) override {
        stream.WriteInt(1);
        return stream.WriteBool(false);
    }

private:
    CZInterfacePersister m_persister;
    CZGeomModelingMgr m_geometries;
};
