// A name under which the page reads and changes one parameter of the scene.
//
// Streams carry such names; a dotted path gives one for a single call. A web parameter whose entity has
// gone is empty, and the web integration manager drops it.
#pragma once

#include "core/engine_string.h"
#include "scene/entity_addr.h"
#include "scene/identified_class.h"

class CZFramework;
class CZIStream;
class CZOStream;
class CZParamValue;

class CZWebParam : public CZIdentifiedClass {
public:
    bool IsKindOf(int classId) const override;
    int GetTypeId() const override { return kZClassWebParam; }

    // kZFailed when the entity doesn't have the parameter. unitKind is an EZUnitKind.
    int Bind(CZEntity* entity, int paramId, int element, int unitKind);
    void Unbind();

    const CZString& GetName() const { return m_name; }
    void SetName(const char* name) { m_name = name; }
    CZEntity* GetEntity() const { return m_target.GetEntity(); }
    int GetParamId() const { return m_target.GetParamId(); }
    int GetElement() const { return m_target.GetElement(); }

    // In the units that the page sees.
    int GetValue(CZParamValue* value) const;
    int SetValue(const char* text, CZFramework* framework);

    int ReadRecord(CZIStream& stream, CZFramework* framework);
    int WriteRecord(CZOStream& stream, CZFramework* framework) const;

private:
    CZString m_name;
    CZEntityAddr m_target;
    int m_valueType = 0;  // an EZParamType
    int m_unitKind = 0;
};
