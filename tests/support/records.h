// Writes and reads the records of entities as in a stream file.
#pragma once

#include <gtest/gtest.h>

#include "core/status.h"
#include "persist/stream_header.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

class FileOStream : public MemoryOStream {
public:
    FileOStream() {
        SetStreamVersion(&kZWriterVersion);
        SetMode(kZStreamFile);
        SetPass(kZDataAndRefsPass);
    }
};

// Creates a copy of an entity from its written chunk.
template <class T>
T* ReadCopy(CZFrameworkStub* framework, const MemoryOStream& written, int* status) {
    T* entity = framework->Make<T>();
    CZIMemoryStream stream;
    written.OpenInput(&stream);
    uint16_t tag = 0;
    stream.ReadUShort(&tag);
    *status =
        tag == entity->GetChunkBeginTag() ? entity->ReadChunkForMode(stream, kZMainStreamMode) : kZBadStream;
    return entity;
}

// Checks that an entity read from a written chunk writes the same chunk again, and returns that entity.
template <class T>
T* ExpectSameRecord(CZFrameworkStub* framework, T* entity) {
    FileOStream written, again;
    EXPECT_EQ(entity->WriteChunk(written), kZDone);
    int status = 0;
    T* copy = ReadCopy<T>(framework, written, &status);
    EXPECT_EQ(status, kZDone);
    copy->WriteChunk(again);
    EXPECT_EQ(again.GetHex(), written.GetHex());
    return copy;
}

// Reads only an entity's data, from a record of the given stream version and use.
template <class T>
int ReadDataOf(T* entity, const std::string& record, const CZStreamVersion& version, int use = kZStreamFile) {
    CZIMemoryStream stream;
    stream.SetData(record.data(), int64_t(record.size()));
    stream.SetStreamVersion(&version);
    stream.SetMode(use);
    const int status = entity->ReadData(stream);
    return ZFailed(status) || stream.IsAtEnd() ? status : kZReadPastEnd;
}
