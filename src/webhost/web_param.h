// A name under which the page reaches one parameter of the scene.
//
// Streams carry such names. A web parameter whose entity has gone is empty, and the web integration
// manager drops it.
#pragma once

#include "core/engine_string.h"
#include "entity/entity_addr.h"
#include "entity/identified_class.h"

class CZFramework;
class CZIStream;
class CZOStream;
class CZParamValue;
class CZReplacedValues;
class IZUniverseMgr;

class CZWebParam : public CZKindOf<CZIdentifiedClass, kZClassWebParam> {
public:
    // kZFailed when the entity doesn't have the parameter. unitKind is an EZUnitKind: how the page sees it.
    int Bind(CZEntity* entity, int paramId, int element, int unitKind);
    void Unbind();

    // The value as the page sees it. kZFailed without an entity.
    int GetValue(CZParamValue* value) const;
    // From the page's text. A pose is also carried past what drives the object.
    int SetValue(const char* text, CZFramework* framework, CZReplacedValues* replaced);

    const CZString& GetName() const { return m_name; }
    void SetName(const char* name) { m_name = name; }
    CZEntity* GetEntity() const { return m_target.GetEntity(); }
    int GetParamId() const { return m_target.GetParamId(); }
    int GetElement() const { return m_target.GetElement(); }
    int GetValueType() const { return m_valueType; }
    int GetUnitKind() const { return m_unitKind; }

    // A target that the stream doesn't resolve leaves the parameter empty.
    int ReadRecord(CZIStream& stream, IZUniverseMgr* framework);
    int WriteRecord(CZOStream& stream, IZUniverseMgr* framework) const;

private:
    CZString m_name;
    CZEntityAddr m_target;
    int m_valueType = 0;  // an EZParamType
    int m_unitKind = 0;
};
