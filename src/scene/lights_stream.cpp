// The records of lights in a stream, through all their versions.

#include <algorithm>

#include "core/persist_context.h"
#include "scene/lights.h"

constexpr unsigned kZMaxAttenuationMode = 3;

// Reads floats that nothing uses any more.
static int SkipFloats(CZIStream& stream, int count) {
    float dropped = 0;
    int status = kZDone;
    for (int i = 0; i < count && !ZFailed(status); i++) status = stream.ReadFloat(&dropped);
    return status;
}

int CZLight::WriteData(CZOStream& stream) {
    int status = CZUnitObject::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBools2(m_excludedFromMerge, m_on);
    if (!ZFailed(status)) status = m_ambient.Write(stream);
    if (!ZFailed(status)) status = m_diffuse.Write(stream);
    if (!ZFailed(status)) status = m_specular.Write(stream);
    if (!ZFailed(status)) status = stream.WriteFloat(m_intensity);
    if (!ZFailed(status)) status = stream.WriteFloat(m_ambientFactor);
    if (!ZFailed(status)) status = stream.WriteFloat(m_size);
    return status;
}

int CZLight::ReadData(CZIStream& stream) {
    bool dropped = false;
    int status = CZUnitObject::ReadData(stream);
    if (!ZFailed(status))
        status = stream.IsVersionBefore(1, 5, 108) ? stream.ReadBools3(&dropped, &m_excludedFromMerge, &m_on)
                                                   : stream.ReadBools2(&m_excludedFromMerge, &m_on);
    if (!ZFailed(status)) status = m_ambient.Read(stream);
    if (!ZFailed(status)) status = m_diffuse.Read(stream);
    if (!ZFailed(status)) status = m_specular.Read(stream);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_intensity);
    if (ZFailed(status)) return status;
    MarkChanged();

    // The ambient colour held its factor once: the brightest channel gives it.
    if (stream.IsVersionAtLeast(3, 0, 18)) {
        status = stream.ReadFloat(&m_ambientFactor);
    } else {
        m_ambientFactor = std::max({m_ambient.r, m_ambient.g, m_ambient.b});
        if (m_ambientFactor > 0)
            m_ambient.ScaleRGBA(1 / m_ambientFactor);
        else
            m_ambient = m_diffuse;
        m_ambient.a = 1;
    }
    m_size = 0;
    if (!ZFailed(status) && stream.IsVersionAtLeast(5, 0, 9)) status = stream.ReadFloat(&m_size);
    return status;
}

int CZPointLight::WriteData(CZOStream& stream) {
    int status = CZLight::WriteData(stream);
    if (!ZFailed(status))
        status = stream.WriteBoundedValue(kZMaxAttenuationMode, unsigned(m_attenuationMode));
    if (!ZFailed(status)) status = stream.WriteFloat(m_radius);
    return status;
}

int CZPointLight::ReadData(CZIStream& stream) {
    int mode = kZAttenuationNone;
    float value = 0;
    int status = CZLight::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBoundedValue(kZMaxAttenuationMode, &mode);
    if (!ZFailed(status)) status = stream.ReadFloat(&value);
    if (ZFailed(status)) return status;

    // Older streams hold the range; without attenuation that is three times the radius too.
    SetAttenuationMode(mode);
    if (stream.IsVersionAtLeast(3, 0, 18))
        SetRadius(value);
    else if (m_attenuationMode == kZAttenuationNone)
        SetRadius(value / 3);
    else
        SetRange(value);
    MarkChanged();
    return status;
}

int CZSpotLight::WriteData(CZOStream& stream) {
    int status = CZPointLight::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteFloat(m_softness);
    if (!ZFailed(status)) status = stream.WriteFloat(m_coneAngle);
    if (!ZFailed(status)) status = stream.WriteFloat(m_innerAngle);
    return status;
}

int CZSpotLight::ReadData(CZIStream& stream) {
    int status = CZPointLight::ReadData(stream);
    const bool isOld = stream.IsVersionAtMost(3, 0, 32), isOldest = stream.IsVersionBefore(3, 0, 18);
    bool droppedFlag = false;
    if (!ZFailed(status) && isOld && !isOldest) status = stream.ReadBool(&droppedFlag);

    float softness = 0, coneAngle = 0, innerAngle = 0;
    if (!ZFailed(status)) status = stream.ReadFloat(&softness);
    if (!ZFailed(status)) status = stream.ReadFloat(&coneAngle);
    if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 55)) status = stream.ReadFloat(&innerAngle);

    // Settings of a projected picture, which spots had for a while.
    if (!ZFailed(status) && isOld && !isOldest) status = SkipFloats(stream, 3);
    if (!ZFailed(status) && isOld && stream.IsVersionAtLeast(3, 0, 19)) {
        int dropped = 0;
        status = stream.ReadLong(&dropped);
        if (!ZFailed(status)) status = SkipFloats(stream, 3);
    }
    if (ZFailed(status)) return status;

    SetConeAngle(coneAngle);
    SetInnerAngle(innerAngle);
    if (isOldest)
        SetExponent(softness);  // that is what it was
    else
        SetSoftness(softness);
    return status;
}
