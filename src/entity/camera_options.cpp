#include "entity/camera_options.h"

#include "core/persist_context.h"

constexpr unsigned kZMaxCameraMode = 4;

int CZCameraOptions::Read(CZIStream& stream, bool* legacyFlag) {
    int status = stream.ReadBoundedValue(kZMaxCameraMode, &mode);
    if (!ZFailed(status)) status = stream.ReadUInt(&displayFlags);
    if (!ZFailed(status) && stream.IsVersionBefore(1, 0, 828)) status = stream.ReadBool(legacyFlag);
    return status;
}

int CZCameraOptions::Write(CZOStream& stream) const {
    const int status = stream.WriteBoundedValue(kZMaxCameraMode, unsigned(mode));
    return ZFailed(status) ? status : stream.WriteUInt(displayFlags);
}
