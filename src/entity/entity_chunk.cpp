// The record of an entity in a stream: the data of its class, between tags that work the same for every
// class.

#include "core/engine_string.h"
#include "core/persist_context.h"
#include "entity/custom_param_set.h"
#include "entity/entity.h"

int CZEntity::WriteChunk(CZOStream& stream) {
    stream.SetChunkTags(GetChunkBeginTag(), GetChunkEndTag());
    int status = stream.WriteChunkTag(stream.GetBeginTag());

    // Reserve room for the length, which is known once the content has been written.
    const bool hasLength = stream.HasChunkLengths();
    if (!ZFailed(status) && hasLength) status = stream.WriteLong(0);
    const int64_t start = hasLength ? stream.Tell() : -1;

    if (!ZFailed(status)) status = stream.WriteByte(m_streamModes);
    if (!ZFailed(status) && stream.GetPass() & kZDataPass) status = WriteData(stream);
    if (!ZFailed(status) && stream.GetPass() & kZRefsPass) status = WriteRefs(stream);

    stream.SetChunkStart(start);
    if (!ZFailed(status) && hasLength) status = stream.PatchChunkLength();
    if (!ZFailed(status)) status = stream.WriteChunkTag(stream.GetEndTag());
    stream.SetChunkTags(0, 0);
    return ZFailed(status) ? status : kZDone;
}

int CZEntity::ReadChunk(CZIStream& stream) {
    stream.SetChunkTags(GetChunkBeginTag(), GetChunkEndTag());
    int status = stream.ReadChunkLength();
    if (!ZFailed(status)) status = stream.ReadByte(&m_streamModes);
    if (!ZFailed(status) && stream.GetPass() & kZDataPass) status = ReadData(stream);
    if (!ZFailed(status) && stream.GetPass() & kZRefsPass) status = ReadRefs(stream);

    // This detects classes that read too little or too much.
    if (!ZFailed(status)) status = stream.ReadChunkEndTag();
    return ZFailed(status) ? status : kZDone;
}

int CZEntity::ReadChunkAndMarkLoaded(CZIStream& stream) {
    const int status = ReadChunk(stream);
    if (!ZFailed(status)) MarkLoaded();
    return status;
}

int CZEntity::WriteChunkForMode(CZOStream& stream, int mode, bool* keepUncompressed) {
    if (!SupportsStreamMode(mode)) return kZNothingToDo;
    if (mode == kZMainStreamMode) return WriteChunk(stream);

    stream.SetChunkTags(GetChunkBeginTag(), GetChunkEndTag());
    int status = stream.WriteChunkTag(stream.GetBeginTag());
    if (!ZFailed(status)) status = WriteModeData(stream, mode, keepUncompressed);
    if (!ZFailed(status)) status = WriteModeRefs(stream, mode);
    if (!ZFailed(status)) status = stream.WriteChunkTag(stream.GetEndTag());
    stream.SetChunkTags(0, 0);
    return ZFailed(status) ? status : kZDone;
}

int CZEntity::ReadChunkForMode(CZIStream& stream, int mode) {
    // Pictures stop supporting a mode when a page gives them an address, but their data still follows.
    if (!CZEntity::SupportsStreamMode(mode)) return kZNothingToDo;

    // The main chunk completes an entity unless more content follows.
    if (mode == kZMainStreamMode) {
        const int status = ReadChunk(stream);
        const bool moreFollows =
            SupportsStreamMode(kZUpdateStreamMode) || SupportsStreamMode(kZContentStreamMode);
        if (!ZFailed(status) && !moreFollows) MarkLoaded();
        return status;
    }

    stream.SetChunkTags(GetChunkBeginTag(), GetChunkEndTag());
    int status = stream.ReadChunkBeginTag();
    if (!ZFailed(status)) status = ReadModeData(stream, mode);
    if (!ZFailed(status)) status = ReadModeRefs(stream, mode);
    if (!ZFailed(status)) status = stream.ReadChunkEndTag();
    return ZFailed(status) ? status : kZDone;
}

int CZEntity::WriteData(CZOStream& stream) {
    const bool hasName = HasName();
    const bool hasParams = GetCustomParamCount() > 0;
    int status = stream.WriteBools2(hasName, hasParams);
    if (!ZFailed(status) && hasName) status = stream.WriteString(GetName());
    if (!ZFailed(status) && hasParams) status = m_customParams->Write(stream);
    return status;
}

int CZEntity::ReadData(CZIStream& stream) {
    bool nameFollows = false, paramsFollow = false;
    int status = stream.IsVersionAtLeast(1, 5, 123) ? stream.ReadBools2(&nameFollows, &paramsFollow)
                                                    : stream.ReadBool(&nameFollows);

    // Read a stored name in any case, but keep it only if the class has names.
    if (!ZFailed(status) && nameFollows) {
        const char* name = nullptr;
        status = stream.ReadString(&name);
        if (!ZFailed(status) && HasName()) SetName(name);
    }
    if (!ZFailed(status) && paramsFollow) status = NeedCustomParams().Read(stream);
    return status;
}

int CZEntity::WriteRefs(CZOStream& stream) {
    return kZNothingToDo;
}
int CZEntity::ReadRefs(CZIStream& stream) {
    return kZNothingToDo;
}
int CZEntity::WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) {
    return kZNothingToDo;
}
int CZEntity::WriteModeRefs(CZOStream& stream, int mode) {
    return kZNothingToDo;
}
int CZEntity::ReadModeData(CZIStream& stream, int mode) {
    return kZNothingToDo;
}
int CZEntity::ReadModeRefs(CZIStream& stream, int mode) {
    return kZNothingToDo;
}
