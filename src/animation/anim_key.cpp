/*
 * Writes and reads animation keys as stream records. CZAnimKey fixes the order (time, palette
 * index, controls, value) and leaves the last two to virtual methods. CZValueAnimKey passes its
 * value to the overloaded functions at the top, which are picked by the value's type. The first
 * failure ends a record, and its status is returned.
 */
#include "animation/anim_key.h"

#include "core/persist_context.h"

namespace {

int Write(CZOStream& stream, float value) {
    return stream.WriteFloat(value);
}
int Write(CZOStream& stream, int value) {
    return stream.WriteLong(value);
}
int Write(CZOStream& stream, bool value) {
    return stream.WriteBool(value);
}
// The positions go out as raw memory after their count, so the layout of CZVector3 is part of the
// format.
int Write(CZOStream& stream, const std::vector<CZVector3>& positions) {
    const int status = stream.WriteLong(int(positions.size()));
    return ZFailed(status)
               ? status
               : stream.WriteBytes(positions.data(), int64_t(positions.size() * sizeof(CZVector3)));
}
// Takes the types that write themselves, such as CZColor; for the others, the exact overloads
// above win.
template <class T>
int Write(CZOStream& stream, const T& value) {
    return value.Write(stream);
}

int Read(CZIStream& stream, float* value) {
    return stream.ReadFloat(value);
}
int Read(CZIStream& stream, int* value) {
    return stream.ReadLong(value);
}
int Read(CZIStream& stream, bool* value) {
    return stream.ReadBool(value);
}
int Read(CZIStream& stream, std::vector<CZVector3>* positions) {
    int count = 0;
    const int status = stream.ReadCount(sizeof(CZVector3), &count);
    if (ZFailed(status)) return status;
    positions->resize(size_t(count));
    return stream.ReadBytes(positions->data(), int64_t(count) * int64_t(sizeof(CZVector3)));
}
template <class T>
int Read(CZIStream& stream, T* value) {
    return value->Read(stream);
}

}  // namespace

// A key with palette index 3 ends after its controls; with -1 or -2, its value follows.
int CZAnimKey::Write(CZOStream& stream) const {
    int status = stream.WriteFloat(time);
    if (!ZFailed(status)) status = stream.WriteLong(paletteIndex);
    if (!ZFailed(status)) status = WriteControls(stream);
    return ZFailed(status) || NamesPaletteEntry() ? status : WriteValue(stream);
}

// The index must be read before the value, since it decides whether a value follows. If none does,
// the member stays as it was.
int CZAnimKey::Read(CZIStream& stream) {
    int status = stream.ReadFloat(&time);
    if (!ZFailed(status)) status = stream.ReadLong(&paletteIndex);
    if (!ZFailed(status)) status = ReadControls(stream);
    return ZFailed(status) || NamesPaletteEntry() ? status : ReadValue(stream);
}

int CZAnimKey::WriteControls(CZOStream& stream) const {
    return kZDone;
}

int CZAnimKey::ReadControls(CZIStream& stream) {
    return kZDone;
}

template <class T, EZClassId kClassId>
int CZValueAnimKey<T, kClassId>::WriteValue(CZOStream& stream) const {
    return ::Write(stream, value);
}

template <class T, EZClassId kClassId>
int CZValueAnimKey<T, kClassId>::ReadValue(CZIStream& stream) {
    return ::Read(stream, &value);
}

// The bodies of the templates exist in this file only, so a new value type needs a line here to
// link.
template class CZValueAnimKey<float, kZClassAnimKey_Float>;
template class CZValueAnimKey<int, kZClassAnimKey_Long>;
template class CZValueAnimKey<CZVector2, kZClassAnimKey_Vct2>;
template class CZValueAnimKey<CZVector3, kZClassAnimKey_Vct3>;
template class CZValueAnimKey<bool, kZClassAnimKey_Bool>;
template class CZValueAnimKey<CZColor, kZClassAnimKey_Color>;
template class CZValueAnimKey<std::vector<CZVector3>, kZClassAnimKey_Geom>;
template class CZValueAnimKey<CZOrientation, kZClassAnimKey_Ori>;

int CZAnimKey_Float::WriteControls(CZOStream& stream) const {
    const int status = stream.WriteFloat(inControl);
    return ZFailed(status) ? status : stream.WriteFloat(outControl);
}

int CZAnimKey_Float::ReadControls(CZIStream& stream) {
    const int status = stream.ReadFloat(&inControl);
    return ZFailed(status) ? status : stream.ReadFloat(&outControl);
}

CZQuat CZAnimKey_Ori::GetQuat() const {
    CZQuat quat = value.GetQuat();
    ZQuatNormalize(&quat);
    return quat;
}
