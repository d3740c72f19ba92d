// A reference to an entity, to one of its parameters, or to one element of an array parameter, that
// never dangles.
//
// It registers itself with its target. The target empties it when it goes away, and renumbers or
// empties it when the parameter or element that it names moves or goes. Because the target knows it by
// its place in memory it can't be copied or moved: keep references in arrays of pointers.
#pragma once

class CZEntity;
class CZIStream;
class CZOStream;
class IZUniverseMgr;

constexpr int kZNoParam = -1;      // a reference to the entity itself
constexpr int kZWholeEntity = -2;  // stands for every parameter of an entity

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

    // Each lets go of the old target first; a null target leaves the reference empty.
    void SetEntity(CZEntity* target);
    void SetEntityParam(CZEntity* target, int paramId);
    void Set(CZEntity* target, int paramId, int element);
    void CopyFrom(const CZEntityAddr& other);
    void Detach();

    bool Equals(const CZEntityAddr& other) const;

    // A target that the stream doesn't resolve leaves the reference without one, and reading goes on.
    int Read(CZIStream& stream, IZUniverseMgr* framework);
    int Write(CZOStream& stream, IZUniverseMgr* framework) const;

private:
    friend class CZEntity;  // renumbers and empties the references that point at it

    CZEntity* m_target = nullptr;
    int m_paramId = kZNoParam;
    int m_element = 0;
};
