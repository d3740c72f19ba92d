/*
 * Keeps a shared expression tree, the list of its inputs and the links of its holders in step. New
 * trees and newly read references pass through ChangeTree, which unlinks all holders, rebuilds the
 * input list from the nodes and links the holders again. When something that the expression reads
 * is removed, DropExpressionOf empties the tree, which disables it for all holders of the map.
 * Values flow the other way: ComputeParam evaluates the tree and fits the result to the target's
 * type and units.
 */
#include "behavior/script_map.h"

#include <algorithm>

#include "behavior/script_values.h"
#include "entity/processor.h"
#include "entity/universe_mgr.h"

// ---- Holders

CZScriptHolder::~CZScriptHolder() {
    // Only the list entry is removed here. The derived part of the holder is already destroyed, so
    // the virtual UnlinkRead can't be called any more.
    if (CZScriptMap* map = GetScriptMap()) std::erase(map->m_holders, this);
}

CZScriptMap* CZScriptHolder::GetScriptMap() const {
    return static_cast<CZScriptMap*>(m_map.GetEntity());
}

void CZScriptHolder::SetScriptMap(CZScriptMap* map) {
    UnlinkInputs();
    if (CZScriptMap* old = GetScriptMap()) {
        // Leave the list before giving up ownership, as the map is deleted with its last holder.
        std::erase(old->m_holders, this);
        old->RemoveOwner(old->FindOwner(m_self));
    }
    m_map.SetEntity(map);
    if (!map) return;
    map->AddOwner(m_self);
    map->m_holders.push_back(this);
    // LinkInputs uses the map without a null check, so it has to come after m_map is set.
    LinkInputs();
}

bool CZScriptHolder::HasValidScript() const {
    const CZScriptMap* map = GetScriptMap();
    return map && map->IsValid();
}

void CZScriptHolder::DropExpressionOf(const CZEntity* entity, int paramId) {
    CZScriptMap* map = GetScriptMap();
    if (map && map->ReadsParam(entity, paramId)) map->SetTree(nullptr);
}

void CZScriptHolder::DropExpressionOf(const CZEntityAddr& removed, bool wholeParam) {
    CZScriptMap* map = GetScriptMap();
    if (wholeParam)
        DropExpressionOf(removed.GetEntity(), removed.GetParamId());
    else if (map && map->ReadsElement(removed))
        map->SetTree(nullptr);
}

// On false, *value may already hold an unconverted result, so callers must not use it. The units
// come last, when the value has the type of the target.
bool CZScriptHolder::ComputeParam(const CZEntity* target, int paramId, int unit, CZParamValue* value) const {
    const CZScriptMap* map = GetScriptMap();
    if (!map || !target || !map->Evaluate(value)) return false;
    const int type = target->GetParamType(paramId);
    if (!ZScriptCanConvert(value->GetType(), type)) return false;
    ZScriptConvert(value, type);
    if (map->UsesUserUnits()) ZParamValueFromUserUnits(value, unit);
    return true;
}

void CZScriptHolder::LinkInputs() {
    const CZScriptMap* map = GetScriptMap();
    for (int i = 0; i < map->GetInputCount(); i++) {
        CZIOEntity* entity = map->GetInput(i).entity;
        const auto isEntity = [entity](const auto& input) { return input->GetEntity() == entity; };
        // An expression that reads two parameters of one entity has two inputs, but gets a single
        // link.
        if (!entity || std::any_of(m_inputs.begin(), m_inputs.end(), isEntity)) continue;
        m_inputs.push_back(std::make_unique<CZEntityAddr>(entity));
        LinkRead(entity);
    }
}

// Uses the list of actual links, as the expression may have changed since.
void CZScriptHolder::UnlinkInputs() {
    for (const auto& input : m_inputs)
        if (CZEntity* entity = input->GetEntity()) UnlinkRead(static_cast<CZIOEntity*>(entity));
    m_inputs.clear();
}

// ---- The map

void CZScriptMap::Reset() {
    m_sourceText.Free();
    // Done while the holders are still listed, so that each of them drops its links.
    SetTree(nullptr);
    for (const CZScriptHolder* holder : m_holders) RemoveOwner(FindOwner(holder->m_self));
    m_holders.clear();
    CZDataMap::Reset();
}

bool CZScriptMap::GetParamBool(int id) {
    return id == kZParamScriptUserUnits ? m_userUnits : CZDataMap::GetParamBool(id);
}

void CZScriptMap::SetParamBool(int id, bool value) {
    if (id == kZParamScriptUserUnits)
        m_userUnits = value;
    else
        CZDataMap::SetParamBool(id, value);
}

bool CZScriptMap::Evaluate(CZParamValue* value) const {
    // Reading a mesh can make it rebuild itself. That deletes references to its old vertices, and with them
    // this tree.
    const std::shared_ptr<CZJSNode> root = m_root;
    // The local pointer keeps the nodes alive during the evaluation. If the tree was replaced
    // meanwhile, the value is rejected.
    return root && GetFramework() && root->Evaluate({GetFramework(), m_userUnits}, value) && root == m_root;
}

void CZScriptMap::ResetCaches() {
    if (m_root) m_root->ResetCaches();
}

template <class TChange>
void CZScriptMap::ChangeTree(const TChange& change) {
    for (CZScriptHolder* holder : m_holders) holder->UnlinkInputs();
    // The list holds raw pointers into the old tree, so it is emptied before the change can free
    // the nodes.
    m_inputs.clear();
    change();
    if (m_root) m_root->CollectInputs(&m_inputs);
    for (CZScriptHolder* holder : m_holders) holder->LinkInputs();
    for (CZScriptHolder* holder : m_holders) holder->OnExpressionChanged();
}

void CZScriptMap::SetTree(CZJSNode::Ptr root) {
    ChangeTree([&] { m_root = std::move(root); });
}

CZSlot CZScriptMap::GetInput(int index) const {
    return m_inputs[size_t(index)]->GetInput(GetFramework());
}

bool CZScriptMap::IsInput(int index, const CZEntity* entity, int paramId) const {
    const CZSlot input = GetInput(index);
    // A deleted entity gives a null input, which matches nothing, not even a null argument.
    return input.entity && input.entity == entity && entity->MatchParamId(paramId, input.paramId);
}

bool CZScriptMap::ReadsParam(const CZEntity* entity, int paramId) const {
    for (int i = 0; i < GetInputCount(); i++)
        if (IsInput(i, entity, paramId)) return true;
    return false;
}

bool CZScriptMap::ReadsElement(const CZEntityAddr& element) const {
    for (int i = 0; i < GetInputCount(); i++)
        if (IsInput(i, element.GetEntity(), element.GetParamId()) &&
            m_inputs[size_t(i)]->ReadsElement(element.GetElement()))
            return true;
    return false;
}

// ---- Record: nothing of the base classes

int CZScriptMap::WriteData(CZOStream& stream) {
    // An invalid tree is stored as none. WriteRefs makes the same test, because ReadRefs reads
    // references only into a tree that exists.
    const bool hasTree = m_root && m_root->IsValid();
    if (stream.GetMode() == kZStreamOfNames) stream.WriteString(m_sourceText.c_str());
    const int status = stream.WriteBools2(m_userUnits, hasTree);
    return hasTree && !ZFailed(status) ? ZScriptWriteNode(stream, *m_root) : status;
}

int CZScriptMap::ReadData(CZIStream& stream) {
    if (stream.GetMode() == kZStreamOfNames) {
        const char* text = nullptr;
        stream.ReadString(&text);
        m_sourceText = text;
    }
    bool hasTree = false;
    // Before 4.5.4 only the tree flag is stored, and m_userUnits keeps its value.
    int status = stream.IsVersionAtLeast(4, 5, 4) ? stream.ReadBools2(&m_userUnits, &hasTree)
                                                  : stream.ReadBool(&hasTree);
    if (ZFailed(status) || !hasTree) return status;
    CZJSNode::Ptr root;
    status = ZScriptReadNode(stream, &root);
    if (!ZFailed(status)) SetTree(std::move(root));
    return status;
}

int CZScriptMap::WriteRefs(CZOStream& stream) {
    return m_root && m_root->IsValid() ? m_root->WriteRefs(stream, GetFramework()) : int(kZNothingToDo);
}

int CZScriptMap::ReadRefs(CZIStream& stream) {
    int status = kZNothingToDo;
    // The references decide which entities the nodes read, so the holders must be linked anew, as
    // for a new tree.
    if (m_root) ChangeTree([&] { status = m_root->ReadRefs(stream, GetFramework()); });
    return status;
}
