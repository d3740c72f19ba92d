// Records of entities as they stand in a stream file.
#pragma once

#include "persist/stream_header.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

class FileOStream : public MemoryOStream {
public:
    FileOStream() {
        SetStreamVersion(&kZWriterVersion);
        SetMode(kZStreamFile);
        SetPass(3);
    }
};

// Reads the chunk of an entity into a new one.
template <class T>
T* ReadCopy(CZFrameworkStub* framework, const MemoryOStream& written, int* status) {
    T* entity = framework->Make<T>();
    CZIMemoryStream stream;
    written.OpenInput(&stream);
    uint16_t tag = 0;
    stream.ReadUShort(&tag);
    *status = tag == entity->GetChunkBeginTag() ? entity->ReadChunkForMode(stream, kZMainStreamMode, 0, 0)
                                                : kZBadStream;
    return entity;
}

// Reads data alone, as a stream of some version and use holds it.
template <class T>
int ReadDataOf(T* entity, const std::string& record, const CZStreamVersion& version, int use = kZStreamFile) {
    CZIMemoryStream stream;
    stream.SetData(record.data(), int64_t(record.size()));
    stream.SetStreamVersion(&version);
    stream.SetMode(use);
    const int status = entity->ReadData(stream);
    return ZFailed(status) || stream.IsAtEnd() ? status : kZReadPastEnd;
}
