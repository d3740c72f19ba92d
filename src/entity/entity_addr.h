// A reference to an entity, to one of its parameters, or to one element of an array parameter, that
// never dangles.
//
// It registers itself with its target. When the target is deleted, it clears the reference; when the named
// parameter or element moves or is removed, it updates or clears it. The target knows the reference by its
// memory address, so it can't be copied or moved: keep references in arrays of pointers.
#pragma once

class CZEntity;
class CZIStream;
class CZOStream;
class IZUniverseMgr;

constexpr int kZNoParam = -1;      // a reference to the entity itself
constexpr int kZWholeEntity = -2;  // all parameters of an entity

class CZEntityAddr {
public:
    CZEntityAddr() = default;
    explicit CZEntityAddr(CZEntity* target, int paramId = kZNoParam, int element = 0);
    CZEntityAddr(const CZEntityAddr&) = delete;
    CZEntityAddr& operator=(const CZEntityAddr&) = delete;
    ~CZEntityAddr();

    CZEntity* GetEntity() const { return m_target; }
    int GetParamId() const { return m_paramId; }
    int GetElement() const { return m_element; }

    // All of these detach from the old target first; a null target clears the reference.
    void SetEntity(CZEntity* target);
    void SetEntityParam(CZEntity* target, int paramId);
    void Set(CZEntity* target, int paramId, int element);
    void CopyFrom(const CZEntityAddr& other);
    void Detach();

    bool Equals(const CZEntityAddr& other) const;
    // Also true for another element of the same parameter.
    bool HasSameParam(const CZEntityAddr& other) const;

    // If the target isn't found, the reference has only the parameter, and reading continues.
    int Read(CZIStream& stream, IZUniverseMgr* framework);
    int Write(CZOStream& stream, IZUniverseMgr* framework) const;

private:
    friend class CZEntity;  // renumbers and empties the references that point at it

    CZEntity* m_target = nullptr;
    int m_paramId = kZNoParam;
    int m_element = 0;
};
