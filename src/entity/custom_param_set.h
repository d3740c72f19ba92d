// The user-defined parameters of one entity.
//
// An entity creates its set with the first such parameter, and uses it for reads and writes of the ids from
// 10500000 to 10599999. The type of a parameter never changes.
#pragma once

#include <memory>
#include <vector>

#include "core/engine_string.h"
#include "core/param_value.h"
#include "entity/identified_class.h"

class CZEntity;
class CZIStream;
class CZOStream;

// The name of unknown parameters.
inline constexpr const char* kZUnknownParamName = "<Parameter>";

class CZCustomParamInfo {
public:
    int id = -1;
    CZString name;        // as given by its author
    CZString identifier;  // as used in scripts and paths
    CZParamValue value;

    // Ignores null and empty names.
    void SetName(const char* text);
};

class CZCustomParamSet : public CZKindOf<CZIdentifiedClass, kZClassCustomParamSet> {
public:
    void SetOwner(CZEntity* owner) { m_owner = owner; }

    int GetCount() const { return static_cast<int>(m_params.size()); }
    const CZCustomParamInfo* GetAt(int index) const { return m_params[index].get(); }
    int IndexOf(int id) const;
    CZCustomParamInfo* Find(int id) const;

    // Appends a parameter that holds its type's zero. Returns its id, or -1 when the ids are used up.
    int Add(const char* name, int type);
    const char* GetName(int id) const;        // "<Parameter>" for an unknown id
    const char* GetIdentifier(int id) const;  // likewise
    int SetName(int id, const char* name);
    int GetValueKind(int id) const;   // an EZParamType, 0 for an unknown id
    int GetValueFlags(int id) const;  // 2 for an orientation, otherwise 0

    // -1 for an unknown id. Getting returns its index, setting 0; a value of another type is refused with
    // kZNothingToDo.
    int GetValue(int id, CZParamValue* value) const;
    int SetValue(int id, const CZParamValue& value);

    // Both notify the owner of removed parameters.
    int Remove(int id);
    void RemoveAll();
    // Both delete without notifying the owner.
    void Clear() { m_params.clear(); }
    void Reset();

    void CopyFrom(const CZCustomParamSet& source);  // appends
    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

private:
    std::vector<std::unique_ptr<CZCustomParamInfo>> m_params;
    CZEntity* m_owner = nullptr;
};
