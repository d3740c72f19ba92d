// The records of lights in a stream, through all their versions.

#include <algorithm>

#include "core/persist_context.h"
#include "scene/lights.h"

constexpr unsigned kMaxAttenuationMode = 3;

// Skips floats that are no longer used.
static int SkipFloats(CZIStream& stream, int count) {
    float dropped = 0;
    int status = kZDone;
    for (int i = 0; i < count && !ZFailed(status); i++) status = stream.ReadFloat(&dropped);
    return status;
}

int CZLight::WriteData(CZOStream& stream) {
    const int status = CZUnitObject::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBools2(m_excludedFromMerge, m_on);
    m_ambient.Write(stream);
    m_diffuse.Write(stream);
    m_specular.Write(stream);
    stream.WriteFloat(m_intensity);
    stream.WriteFloat(m_ambientFactor);
    return stream.WriteFloat(m_size);
}

int CZLight::ReadData(CZIStream& stream) {
    bool dropped = false;
    const int status = CZUnitObject::ReadData(stream);
    if (ZFailed(status)) return status;
    if (stream.IsVersionBefore(1, 5, 108))
        stream.ReadBools3(&dropped, &m_excludedFromMerge, &m_on);
    else
        stream.ReadBools2(&m_excludedFromMerge, &m_on);
    m_ambient.Read(stream);
    m_diffuse.Read(stream);
    m_specular.Read(stream);
    stream.ReadFloat(&m_intensity);
    MarkChanged();

    // Old streams store the ambient colour multiplied by its factor: the brightest channel gives the factor.
    if (stream.IsVersionAtLeast(3, 0, 18)) {
        stream.ReadFloat(&m_ambientFactor);
    } else {
        m_ambientFactor = std::max({m_ambient.r, m_ambient.g, m_ambient.b});
        if (m_ambientFactor > 0)
            m_ambient.ScaleRGBA(1 / m_ambientFactor);
        else
            m_ambient = m_diffuse;
        m_ambient.a = 1;
    }
    m_size = 0;
    if (stream.IsVersionAtLeast(5, 0, 9)) stream.ReadFloat(&m_size);
    return stream.GetStatus();
}

int CZPointLight::WriteData(CZOStream& stream) {
    const int status = CZLight::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBoundedValue(kMaxAttenuationMode, unsigned(m_attenuationMode));
    return stream.WriteFloat(m_radius);
}

int CZPointLight::ReadData(CZIStream& stream) {
    int mode = kZAttenuationNone;
    float value = 0;
    const int status = CZLight::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBoundedValue(kMaxAttenuationMode, &mode);
    stream.ReadFloat(&value);

    // Older streams store the range in place of the radius. Without attenuation, too, it is three times the
    // radius.
    SetAttenuationMode(mode);
    if (stream.IsVersionAtLeast(3, 0, 18))
        SetRadius(value);
    else if (m_attenuationMode == kZAttenuationNone)
        SetRadius(value / 3);
    else
        SetRange(value);
    MarkChanged();
    return stream.GetStatus();
}

int CZSpotLight::WriteData(CZOStream& stream) {
    const int status = CZPointLight::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_softness);
    stream.WriteFloat(m_coneAngle);
    return stream.WriteFloat(m_innerAngle);
}

int CZSpotLight::ReadData(CZIStream& stream) {
    const int status = CZPointLight::ReadData(stream);
    if (ZFailed(status)) return status;
    const bool isOld = stream.IsVersionAtMost(3, 0, 32), isOldest = stream.IsVersionBefore(3, 0, 18);
    bool droppedFlag = false;
    if (isOld && !isOldest) stream.ReadBool(&droppedFlag);

    float softness = 0, coneAngle = 0, innerAngle = 0;
    stream.ReadFloat(&softness);
    stream.ReadFloat(&coneAngle);
    if (stream.IsVersionAtLeast(3, 0, 55)) stream.ReadFloat(&innerAngle);

    // Skip the settings of a projected picture, which spots had in some versions.
    if (isOld && !isOldest) SkipFloats(stream, 3);
    if (isOld && stream.IsVersionAtLeast(3, 0, 19)) {
        int dropped = 0;
        stream.ReadLong(&dropped);
        SkipFloats(stream, 3);
    }

    SetConeAngle(coneAngle);
    SetInnerAngle(innerAngle);
    if (isOldest)
        SetExponent(softness);  // old streams store the exponent in its place
    else
        SetSoftness(softness);
    return stream.GetStatus();
}
