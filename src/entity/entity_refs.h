// References to other entities in an entity's record, stored as stream addresses.
#pragma once

#include "core/persist_context.h"
#include "core/status.h"
#include "entity/entity.h"
#include "entity/universe_mgr.h"

constexpr int kZEntityRefSize = 4;  // in bytes

inline int ZWriteRef(const CZEntity& holder, CZOStream& stream, const CZEntity* target) {
    return holder.GetFramework() ? holder.GetFramework()->WriteEntityRef(stream, target) : kZFailed;
}

// Reads a required reference: fails without an entity, or if it has another class.
template <class T>
int ZReadRef(const CZEntity& holder, CZIStream& stream, int classId, T** target) {
    *target = nullptr;
    if (!holder.GetFramework()) return kZFailed;
    CZEntity* entity = nullptr;
    const int status = holder.GetFramework()->ReadEntityRef(stream, classId, &entity);
    if (!ZFailed(status)) *target = static_cast<T*>(entity);
    return status;
}

// Reads an optional reference: if it is missing, it is null, and reading continues while the stream is good.
template <class T>
int ZReadOptionalRef(const CZEntity& holder, CZIStream& stream, int classId, T** target) {
    const int status = ZReadRef(holder, stream, classId, target);
    return status == kZBadStream && !ZFailed(stream.GetStatus()) ? int(kZDone) : status;
}
