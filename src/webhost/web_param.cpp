#include "webhost/web_param.h"

#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/entity.h"

bool CZWebParam::IsKindOf(int classId) const {
    return classId == kZClassWebParam || CZIdentifiedClass::IsKindOf(classId);
}

int CZWebParam::Bind(CZEntity* entity, int paramId, int element, int unitKind) {
    const int type = entity->GetParamType(paramId);
    if (type == kZParamTypeNone) return kZFailed;
    m_valueType = type;
    m_target.Set(entity, paramId, element);
    m_unitKind = unitKind;
    return kZDone;
}

void CZWebParam::Unbind() {
    m_name.Clear();
    m_target.Detach();
}

int CZWebParam::ReadRecord(CZIStream& stream, IZUniverseMgr* framework) {
    const char* name = nullptr;
    stream.ReadString(&name);
    m_name = name;
    stream.ReadBoundedValue(kZUnitUnconverted, &m_unitKind);
    const int status = m_target.Read(stream, framework);
    if (const CZEntity* entity = GetEntity()) m_valueType = entity->GetParamType(GetParamId());
    return status;
}

int CZWebParam::WriteRecord(CZOStream& stream, IZUniverseMgr* framework) const {
    stream.WriteString(m_name.c_str());
    stream.WriteBoundedValue(kZUnitUnconverted, unsigned(m_unitKind));
    return m_target.Write(stream, framework);
}
