/*
 * Reads and writes the two stored fields of the options, in the same order and with the same bound
 * for the mode.
 */
#include "entity/camera_options.h"

#include "core/persist_context.h"

constexpr unsigned kMaxCameraMode = 4;

int CZCameraOptions::Read(CZIStream& stream, bool* legacyFlag) {
    stream.ReadBoundedValue(kMaxCameraMode, &mode);
    stream.ReadUInt(&displayFlags);
    // Write doesn't produce this value; for newer streams, legacyFlag keeps what the caller put
    // there.
    if (stream.IsVersionBefore(1, 0, 828)) stream.ReadBool(legacyFlag);
    return stream.GetStatus();
}

int CZCameraOptions::Write(CZOStream& stream) const {
    const int status = stream.WriteBoundedValue(kMaxCameraMode, unsigned(mode));
    return ZFailed(status) ? status : stream.WriteUInt(displayFlags);
}
