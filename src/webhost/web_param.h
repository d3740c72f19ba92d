// A name by which the page can access one parameter of the scene.
//
// Streams define such names. When its entity is deleted, a web parameter becomes empty, and the web
// integration manager drops it.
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
    // Returns kZFailed when the entity doesn't have the parameter. unitKind is an EZUnitKind: the unit that
    // the page uses.
    int Bind(CZEntity* entity, int paramId, int element, int unitKind);
    void Unbind();

    // The value in the page's unit. kZFailed without an entity.
    int GetValue(CZParamValue* value) const;
    // Sets the value from the page's text. For a pose, also informs the processors that drive the object.
    int SetValue(const char* text, CZFramework* framework, CZReplacedValues* replaced);

    const CZString& GetName() const { return m_name; }
    void SetName(const char* name) { m_name = name; }
    CZEntity* GetEntity() const { return m_target.GetEntity(); }
    int GetParamId() const { return m_target.GetParamId(); }
    int GetElement() const { return m_target.GetElement(); }
    int GetValueType() const { return m_valueType; }
    int GetUnitKind() const { return m_unitKind; }

    // If the stream's reference can't be resolved, the parameter is empty.
    int ReadRecord(CZIStream& stream, IZUniverseMgr* framework);
    int WriteRecord(CZOStream& stream, IZUniverseMgr* framework) const;

private:
    CZString m_name;
    CZEntityAddr m_target;
    int m_valueType = 0;  // an EZParamType
    int m_unitKind = 0;
};
