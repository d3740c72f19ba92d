// The record of an object in a stream.

#include "core/scalar.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/object.h"

// WriteData and ReadData both pass this bound with the mode value, so a record is read under the
// same limit it was written with.
constexpr unsigned kMaxModeValue = 4;

// The order here is the record's layout: the base class's data, mode value, flags, transparency.
// ReadData must take them in the same order.
int CZObject::WriteData(CZOStream& stream) {
    const int status = CZIOEntity::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBoundedValue(kMaxModeValue, m_modeValue);
    stream.WriteByte(m_flags);
    return stream.WriteFloat(m_ownTransparency);
}

// Up to version 3.0.35 the flags were bools, the third of them inverted.
int CZObject::ReadOldFlags(CZIStream& stream) {
    bool visible, smoothEdges, notPickable, rayTraced = false, renderFlag = false;
    const bool three = stream.IsVersionBefore(3, 0, 15);
    const int status = three
                           ? stream.ReadBools3(&visible, &smoothEdges, &notPickable)
                           : stream.ReadBools5(&visible, &smoothEdges, &notPickable, &rayTraced, &renderFlag);
    if (ZFailed(status)) return status;
    SetFlag(kZObjectVisible, visible);
    SetFlag(kZObjectSmoothEdges, smoothEdges);
    SetFlag(kZObjectPickable, !notPickable);
    // A three-flag record says nothing about the last two flags, so they keep what the object
    // already had instead of taking the false of the locals.
    if (three) return status;
    SetFlag(kZObjectRayTraced, rayTraced);
    SetRenderFlag(renderFlag);
    return status;
}

int CZObject::ReadData(CZIStream& stream) {
    int status = CZIOEntity::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBoundedValue(kMaxModeValue, &m_modeValue);
    if (!ZFailed(status))
        status = stream.IsVersionAtMost(3, 0, 35) ? ReadOldFlags(stream) : stream.ReadByte(&m_flags);

    // The transparency is applied once the whole world has been read.
    if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 43)) {
        // Records before 3.0.43 end at the flags, and the object then keeps the transparency it
        // has. Versions 3.0.36 to 3.0.42 thus have the flags as a byte but no transparency.
        float transparency = 0;
        status = stream.ReadFloat(&transparency);
        if (!ZFailed(status)) m_ownTransparency = ZLimit(transparency, 0, 1);
    }
    return status;
}

// The second reference exists only for macro objects. ReadRefs decides by the same IsMacroObject
// test, so both must change together.
int CZObject::WriteRefs(CZOStream& stream) {
    const int status = ZWriteRef(*this, stream, m_ks);
    return !ZFailed(status) && IsMacroObject() ? ZWriteRef(*this, stream, m_macroInfo) : status;
}

int CZObject::ReadRefs(CZIStream& stream) {
    CZFullKS* state = nullptr;
    int status = ZReadRef(*this, stream, kZClassFullKS, &state);
    if (ZFailed(status)) return status;
    // The old state is let go only after the new reference has been read, so a failed read leaves
    // the object with the state it had.
    if (m_ks) m_ks->RemoveOwner(m_ks->FindOwner(this));
    m_ks = state;
    m_ks->AddOwner(this);

    if (!IsMacroObject()) return status;
    CZMacroObjectInfo* info = nullptr;
    status = ZReadRef(*this, stream, kZClassMacroObjectInfo, &info);
    if (ZFailed(status)) return status;
    // The information's definitions know only one owner, so a second object can't share it.
    if (info->GetOwnerCount() > 0 && info->GetFirstOwner() != this) return kZBadStream;
    info->AddOwner(this);
    m_macroInfo = info;
    info->SetSnapOwner(this);
    return status;
}
