#include "core/param_value.h"

#include <cmath>
#include <cstdlib>

#include "core/persist_context.h"

void CZParamValue::SetType(int type, int qualifier) {
    m_type = uint8_t(type);
    m_qualifier = uint16_t(qualifier);
    switch (m_type) {
        case kZParamTypeBool:
            m_payload = false;
            break;
        case kZParamTypeFloat:
            m_payload = 0.f;
            break;
        case kZParamTypeLong:
            m_payload = 0;
            break;
        case kZParamTypeVct2:
            m_payload = CZVector2();
            break;
        case kZParamTypeVct3:
            m_payload = CZVector3();
            break;
        case kZParamTypeVct4:
            m_payload = CZVector4();
            break;
        case kZParamTypeQuat:
            m_payload = CZQuat();
            break;
        case kZParamTypeOri:
            m_payload = CZOrientation();
            break;
        case kZParamTypeColor:
            m_payload = CZColor();
            break;
        case kZParamTypeString:
            m_payload = CZString();
            break;
        case kZParamTypeEntityList:
            m_payload = std::vector<CZVector3>();
            break;
        case kZParamTypeBox:
            m_payload = CZBox3D();
            break;
        default:
            m_payload = std::monostate();
            break;
    }
}

void CZParamValue::SetZero() {
    if (m_type == kZParamTypeString)
        SetString("");
    else if (m_type != kZParamTypeEntityList && m_type != kZParamTypeBox)
        Clear();
}

const char* CZParamValue::GetString() const {
    const CZString& text = Get<CZString>();
    return text.GetCapacity() ? text.c_str() : nullptr;
}

void CZParamValue::SetEulerAngles(float x, float y, float z) {
    SetOrientation(CZOrientation::FromAngles({x, y, z}));
}

void CZParamValue::GetEntityList(CZPtrArray<CZVector3*>* list) const {
    const std::vector<CZVector3>& records = GetList();
    list->Free();
    list->InsertAt(int(records.size()), 0);
    for (int i = 0; i < list->GetCount(); ++i) (*list)[i] = new CZVector3(records[i]);
}

void CZParamValue::SetEntityList(const CZPtrArray<CZVector3*>& list) {
    if (m_type != kZParamTypeEntityList) Set(kZParamTypeEntityList, std::vector<CZVector3>());
    std::vector<CZVector3>& records = Edit<std::vector<CZVector3>>();
    records.reserve(records.size() + size_t(list.GetCount()));
    for (const CZVector3* record : list) records.push_back(*record);
}

int CZParamValue::Compare(const CZParamValue& other) const {
    const auto order = [](auto a, auto b) { return a == b ? 0 : a < b ? -1 : 1; };
    if (m_type != other.m_type) return -1;
    switch (m_type) {
        case kZParamTypeBool:
            return order(GetBool(), other.GetBool());
        case kZParamTypeFloat:
            return order(GetFloat(), other.GetFloat());
        case kZParamTypeLong:
            return order(GetLong(), other.GetLong());
        case kZParamTypeVct2:
            return GetVector2().Compare(other.GetVector2());
        case kZParamTypeVct3:
            return GetVector3().Compare(other.GetVector3());
        case kZParamTypeVct4:
            return GetVector4().Compare(other.GetVector4());
        case kZParamTypeQuat:
            return ZQuatCompare(GetQuat(), other.GetQuat());
        case kZParamTypeOri:
            return GetOrientation().Compare(other.GetOrientation());
        case kZParamTypeColor:
            return GetColor().Compare(other.GetColor());
        case kZParamTypeString:
            return ZCompareStrings(GetString(), other.GetString());
        default:
            return -1;
    }
}

bool CZParamValue::Equals(const CZParamValue& other) const {
    if (m_type != other.m_type) return false;
    switch (m_type) {
        case kZParamTypeBool:
            return GetBool() == other.GetBool();
        case kZParamTypeFloat:
            return GetFloat() == other.GetFloat();
        case kZParamTypeLong:
            return GetLong() == other.GetLong();
        case kZParamTypeVct2:
            return GetVector2().Equals(other.GetVector2());
        case kZParamTypeVct3:
            return GetVector3().Equals(other.GetVector3());
        case kZParamTypeVct4:
            return GetVector4().Equals(other.GetVector4());
        case kZParamTypeQuat:
            return ZQuatEquals(GetQuat(), other.GetQuat());
        case kZParamTypeOri:
            return GetOrientation().Equals(other.GetOrientation());
        case kZParamTypeColor:
            return GetColor().Equals(other.GetColor());
        case kZParamTypeString:
            return ZCompareStrings(GetString(), other.GetString()) == 0;
        default:
            return false;
    }
}

bool CZParamValue::NearlyEquals(const CZParamValue& other, float tolerance) const {
    if (m_type != other.m_type) return false;
    if (tolerance == 0) return Equals(other);
    switch (m_type) {
        case kZParamTypeFloat:
            return std::fabs(GetFloat() - other.GetFloat()) <= tolerance;
        case kZParamTypeLong:
            return double(std::llabs(int64_t(GetLong()) - other.GetLong())) <= std::trunc(double(tolerance));
        case kZParamTypeVct2:
            return GetVector2().NearlyEquals(other.GetVector2(), tolerance);
        case kZParamTypeVct3:
            return GetVector3().NearlyEquals(other.GetVector3(), tolerance);
        case kZParamTypeVct4:
            return GetVector4().NearlyEquals(other.GetVector4(), tolerance);
        case kZParamTypeQuat:
            return ZQuatNearlyEquals(GetQuat(), other.GetQuat(), tolerance);
        case kZParamTypeOri:
            return GetOrientation().IsNear(other.GetOrientation(), tolerance);
        case kZParamTypeColor:
            // Stricter than CZColor::NearlyEquals: a difference equal to the tolerance is too large.
            for (int i = 0; i < 4; ++i)
                if (!(std::fabs(GetColor()[i] - other.GetColor()[i]) < tolerance)) return false;
            return true;
        default:
            return Equals(other);
    }
}

bool CZParamValue::IsBetween(const CZParamValue& low, const CZParamValue& high) const {
    const auto between = [](const auto& value, const auto& min, const auto& max, int count) {
        for (int i = 0; i < count; ++i)
            if (!(value[i] >= min[i] && value[i] <= max[i])) return false;
        return true;
    };
    if (m_type != low.m_type || m_type != high.m_type) return false;
    switch (m_type) {
        case kZParamTypeFloat:
            return GetFloat() >= low.GetFloat() && GetFloat() <= high.GetFloat();
        case kZParamTypeLong:
            return GetLong() >= low.GetLong() && GetLong() <= high.GetLong();
        case kZParamTypeVct2:
            return between(GetVector2(), low.GetVector2(), high.GetVector2(), 2);
        case kZParamTypeVct3:
            return between(GetVector3(), low.GetVector3(), high.GetVector3(), 3);
        case kZParamTypeVct4:
            return between(GetVector4(), low.GetVector4(), high.GetVector4(), 4);
        case kZParamTypeColor:
            return between(GetColor(), low.GetColor(), high.GetColor(), 4);
        case kZParamTypeBox:
            // The lower corner must lie within low, the upper one within high.
            return between(GetBox().min, low.GetBox().min, low.GetBox().max, 3) &&
                   between(GetBox().max, high.GetBox().min, high.GetBox().max, 3);
        default:
            return false;
    }
}

int CZParamValue::Read(CZIStream& stream) {
    unsigned word = 0;
    int status = stream.ReadUInt(&word);
    SetType(int(word & 0xFF), int(word >> 16));
    if (ZFailed(status)) return status;
    switch (m_type) {
        case kZParamTypeBool:
            return stream.ReadBool(&Edit<bool>());
        case kZParamTypeFloat:
            return stream.ReadFloat(&Edit<float>());
        case kZParamTypeLong:
            return stream.ReadLong(&Edit<int>());
        case kZParamTypeVct2:
            return Edit<CZVector2>().Read(stream);
        case kZParamTypeVct3:
            return Edit<CZVector3>().Read(stream);
        case kZParamTypeVct4:
            return Edit<CZVector4>().Read(stream);
        case kZParamTypeOri:
            return Edit<CZOrientation>().Read(stream);
        case kZParamTypeColor:
            return Edit<CZColor>().Read(stream);
        case kZParamTypeString:
            return Edit<CZString>().Read(stream);
        case kZParamTypeBox:
            return Edit<CZBox3D>().Read(stream);
        case kZParamTypeEntityList: {
            int count = 0;
            status = stream.ReadCount(sizeof(CZVector3), &count);
            if (ZFailed(status)) return status;
            std::vector<CZVector3>& records = Edit<std::vector<CZVector3>>();
            records.resize(size_t(count));
            return stream.ReadBytes(records.data(), count * int64_t(sizeof(CZVector3)));
        }
        default:
            return kZFailed;
    }
}

int CZParamValue::Write(CZOStream& stream) const {
    const int status = stream.WriteUInt(unsigned(m_qualifier) << 16 | m_type);
    if (ZFailed(status)) return status;
    switch (m_type) {
        case kZParamTypeBool:
            return stream.WriteBool(GetBool());
        case kZParamTypeFloat:
            return stream.WriteFloat(GetFloat());
        case kZParamTypeLong:
            return stream.WriteLong(GetLong());
        case kZParamTypeVct2:
            return GetVector2().Write(stream);
        case kZParamTypeVct3:
            return GetVector3().Write(stream);
        case kZParamTypeVct4:
            return GetVector4().Write(stream);
        case kZParamTypeOri:
            return GetOrientation().Write(stream);
        case kZParamTypeColor:
            return GetColor().Write(stream);
        case kZParamTypeString:
            return stream.WriteString(GetString());
        case kZParamTypeBox:
            return GetBox().Write(stream);
        case kZParamTypeEntityList:
            stream.WriteLong(int(GetList().size()));
            return stream.WriteBytes(GetList().data(), int64_t(GetList().size() * sizeof(CZVector3)));
        default:
            return kZFailed;
    }
}
