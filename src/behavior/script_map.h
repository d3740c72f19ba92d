// An expression as an entity of the scene, shared by all of its users.
//
// Its holders are custom relations, sensors and actions. Each links itself to the entities that the
// expression reads. If one of those is deleted, the whole expression is dropped, and its holders become
// inactive. The map is deleted with its last holder.
#pragma once

#include <memory>
#include <vector>

#include "behavior/script_nodes.h"
#include "entity/data_map.h"

class CZScriptMap;

// Whether the expression works in degrees and percent.
constexpr int kZParamScriptUserUnits = 10600000;

// The base of all holders. A holder leaves the map in its Reset.
class CZScriptHolder {
public:
    CZScriptHolder(const CZScriptHolder&) = delete;
    CZScriptHolder& operator=(const CZScriptHolder&) = delete;

    CZScriptMap* GetScriptMap() const;  // null if deleted

protected:
    explicit CZScriptHolder(CZIOEntity* self) : m_self(self) {}
    virtual ~CZScriptHolder();

    // Leaves the old map and joins the new one, if any.
    void SetScriptMap(CZScriptMap* map);
    // Whether there is a map, and all parameters that its expression reads exist.
    bool HasValidScript() const;
    // Drops the expression if it reads the parameter.
    void DropExpressionOf(const CZEntity* entity, int paramId);
    // The same for a removed parameter, or one removed element of it.
    void DropExpressionOf(const CZEntityAddr& removed, bool wholeParam);

    // Evaluates the expression and converts the value for a parameter; false if there is no value, or no
    // conversion.
    bool ComputeParam(const CZEntity* target, int paramId, int unit, CZParamValue* value) const;

    // Link to an entity that the expression reads; called once for each.
    virtual void LinkRead(CZIOEntity* entity) = 0;
    virtual void UnlinkRead(CZIOEntity* entity) = 0;
    virtual void OnExpressionChanged() {}

private:
    friend class CZScriptMap;
    void LinkInputs();
    void UnlinkInputs();

    CZIOEntity* m_self;
    CZEntityAddr m_map;
    std::vector<std::unique_ptr<CZEntityAddr>> m_inputs;  // the linked entities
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

    // Returns whether there is a value.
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

    // See kZParamScriptUserUnits.
    bool UsesUserUnits() const { return m_userUnits; }
    void SetUserUnits(bool on) { m_userUnits = on; }
    // The expression as its author wrote it; only stored.
    const char* GetSourceText() const { return m_sourceText.c_str(); }
    void SetSourceText(const char* text) { m_sourceText = text; }

private:
    friend class CZScriptHolder;
    // Unlinks all holders from the inputs, changes the tree, and links the holders again.
    template <class TChange>
    void ChangeTree(const TChange& change);
    bool IsInput(int index, const CZEntity* entity, int paramId) const;

    CZString m_sourceText;
    std::shared_ptr<CZJSNode> m_root;
    std::vector<const CZJSNode*> m_inputs;
    std::vector<CZScriptHolder*> m_holders;
    bool m_userUnits = true;
};
