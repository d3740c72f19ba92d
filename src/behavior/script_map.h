// An expression as a part of the scene, shared by all that compute with it.
//
// Its holders are custom relations, sensors and actions. Each links itself to the entities that the
// expression reads, to hear when one of them goes. Then the expression is dropped as a whole, and its holders
// have nothing to do from then on. The map goes with its last holder.
#pragma once

#include <memory>
#include <vector>

#include "behavior/script_nodes.h"
#include "entity/data_map.h"

class CZScriptMap;

// Whether the expression computes with degrees and percent, and gives its result so.
constexpr int kZParamScriptUserUnits = 10600000;

// What the holders have in common. A holder leaves the map in its Reset.
class CZScriptHolder {
public:
    CZScriptHolder(const CZScriptHolder&) = delete;
    CZScriptHolder& operator=(const CZScriptHolder&) = delete;

    CZScriptMap* GetScriptMap() const;  // null when it has gone

protected:
    explicit CZScriptHolder(CZIOEntity* self) : m_self(self) {}
    virtual ~CZScriptHolder();

    // Leaves one map and joins another one, if any.
    void SetScriptMap(CZScriptMap* map);
    // Whether there is a map whose expression, if there still is one, has all it needs.
    bool HasValidScript() const;
    // Drops the expression when it reads the parameter.
    void DropExpressionOf(const CZEntity* entity, int paramId);
    // The same for a parameter that is removed, or for one element of it.
    void DropExpressionOf(const CZEntityAddr& removed, bool wholeParam);

    // The expression's value as a parameter can take it: false without one, and without a way to convert it.
    bool ComputeParam(const CZEntity* target, int paramId, int unit, CZParamValue* value) const;

    // Links to an entity that the expression reads; each is named once.
    virtual void LinkRead(CZIOEntity* entity) = 0;
    virtual void UnlinkRead(CZIOEntity* entity) = 0;
    virtual void OnExpressionChanged() {}

private:
    friend class CZScriptMap;
    void LinkInputs();
    void UnlinkInputs();

    CZIOEntity* m_self;
    CZEntityAddr m_map;
    std::vector<std::unique_ptr<CZEntityAddr>> m_inputs;  // the entities that it is linked to
};

class CZScriptMap : public CZClassOf<CZDataMap, kZClassScriptMap, kZTagScriptMap> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    bool GetParamBool(int id) override;
    void SetParamBool(int id, bool value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    // Answers whether there is a value.
    bool Evaluate(CZParamValue* value) const;
    bool HasTree() const { return m_root != nullptr; }
    bool IsValid() const { return !m_root || m_root->IsValid(); }
    void SetTree(CZJSNode::Ptr root);  // null for none
    void ResetCaches();

    // The parameters that the expression reads.
    int GetInputCount() const { return int(m_inputs.size()); }
    CZSlot GetInput(int index) const;
    bool ReadsParam(const CZEntity* entity, int paramId) const;
    bool ReadsElement(const CZEntityAddr& element) const;

    // As people read them: see kZParamScriptUserUnits.
    bool UsesUserUnits() const { return m_userUnits; }
    void SetUserUnits(bool on) { m_userUnits = on; }
    // What the author wrote; only kept.
    const char* GetSourceText() const { return m_sourceText.c_str(); }
    void SetSourceText(const char* text) { m_sourceText = text; }

private:
    friend class CZScriptHolder;
    // Changes the tree between unlinking all holders from what it reads and linking them again.
    template <class TChange>
    void ChangeTree(const TChange& change);
    bool IsInput(int index, const CZEntity* entity, int paramId) const;

    CZString m_sourceText;
    std::shared_ptr<CZJSNode> m_root;
    std::vector<const CZJSNode*> m_inputs;
    std::vector<CZScriptHolder*> m_holders;
    bool m_userUnits = true;
};
