/*
 * Holds the parameters that are added to an entity at run time, each with an id, a name, an
 * identifier derived from that name, and a typed value. Almost all access starts from an id and
 * searches the list in order. New ids are taken from a fixed range, and a value keeps the type it
 * was created with. Removal first lets the owner drop what refers to the parameter and only then
 * erases it, so the list may change in between. Names are stored only in streams of one mode.
 */
#include "entity/custom_param_set.h"

#include <algorithm>

#include "core/persist_context.h"
#include "entity/entity.h"

// An id, and a value that holds at least its type.
constexpr int kSmallestParamRecord = 8;

void CZCustomParamInfo::SetName(const char* text) {
    // A null or empty text keeps the previous name and identifier.
    if (!text || !*text) return;
    name = text;
    identifier = text;
    ZSanitizeParamName(&identifier);
}

int CZCustomParamSet::IndexOf(int id) const {
    for (int i = 0; i < GetCount(); i++)
        if (m_params[i]->id == id) return i;
    return -1;
}

CZCustomParamInfo* CZCustomParamSet::Find(int id) const {
    const int index = IndexOf(id);
    // Each parameter is allocated separately, so the pointer stays valid when the list grows, but
    // not after the parameter is removed.
    return index < 0 ? nullptr : m_params[index].get();
}

int CZCustomParamSet::Add(const char* name, int type) {
    int id = kZFirstCustomParam;
    // The new id is one above the highest in use: with the first and third ids taken, the fourth
    // is next. Gaps aren't filled, so once the last id of the range is in use, adding fails even
    // if lower ones are free.
    for (const auto& param : m_params) id = std::max(id, param->id + 1);
    if (id > kZLastCustomParam) return kZNoParam;

    auto param = std::make_unique<CZCustomParamInfo>();
    param->id = id;
    param->SetName(name);
    // The type comes first, as SetValue later accepts only values of this type.
    param->value.SetType(type);
    param->value.SetZero();
    m_params.push_back(std::move(param));
    return id;
}

const char* CZCustomParamSet::GetName(int id) const {
    const CZCustomParamInfo* param = Find(id);
    return param ? param->name.c_str() : kZUnknownParamName;
}

const char* CZCustomParamSet::GetIdentifier(int id) const {
    const CZCustomParamInfo* param = Find(id);
    return param ? param->identifier.c_str() : kZUnknownParamName;
}

int CZCustomParamSet::SetName(int id, const char* name) {
    CZCustomParamInfo* param = Find(id);
    if (!param) return kZFailed;
    param->SetName(name);
    return kZDone;
}

int CZCustomParamSet::GetValueKind(int id) const {
    const CZCustomParamInfo* param = Find(id);
    return param ? param->value.GetType() : kZParamTypeNone;
}

int CZCustomParamSet::GetValueFlags(int id) const {
    return GetValueKind(id) == kZParamTypeOri ? 2 : 0;
}

int CZCustomParamSet::GetValue(int id, CZParamValue* value) const {
    // The result is a position in the list, with -1 for an unknown id, and not a status. In that
    // case value is left unchanged.
    const int index = IndexOf(id);
    if (index >= 0) value->Assign(m_params[index]->value);
    return index;
}

int CZCustomParamSet::SetValue(int id, const CZParamValue& value) {
    CZCustomParamInfo* param = Find(id);
    if (!param) return kZFailed;
    // There is no conversion: a value of another type changes nothing, and the result differs from
    // that of an unknown id.
    if (param->value.GetType() != value.GetType()) return kZNothingToDo;
    param->value.Assign(value);
    return 0;
}

int CZCustomParamSet::Remove(int id) {
    if (IndexOf(id) < 0) return kZFailed;
    // The owner is told while the parameter can still be found by its id.
    if (m_owner) m_owner->ForgetParam(id);

    // Notified entities may have changed the list.
    const int index = IndexOf(id);
    if (index >= 0) m_params.erase(m_params.begin() + index);
    return kZDone;
}

// Going through Remove informs the owner about each parameter. The last id is fetched anew every
// time, because a removal may change the list.
void CZCustomParamSet::RemoveAll() {
    while (!m_params.empty()) Remove(m_params.back()->id);
}

void CZCustomParamSet::Reset() {
    Clear();
    m_owner = nullptr;
}

void CZCustomParamSet::CopyFrom(const CZCustomParamSet& source) {
    // Use an index and the old count, as a set can be copied onto itself.
    const size_t count = source.m_params.size();
    // Copies are appended with their ids unchanged. If an id is already present, Find keeps
    // returning the earlier entry.
    for (size_t i = 0; i < count; i++)
        m_params.push_back(std::make_unique<CZCustomParamInfo>(*source.m_params[i]));
}

int CZCustomParamSet::Read(CZIStream& stream) {
    // The old parameters go even if reading then fails, and those read before a failure stay in
    // the list.
    Clear();
    int count = 0;
    int status = stream.ReadCount(kSmallestParamRecord, &count);
    for (int i = 0; i < count && !ZFailed(status); i++) {
        auto param = std::make_unique<CZCustomParamInfo>();
        status = stream.ReadLong(&param->id);
        // In other modes the stream holds no name here, so the parameter keeps its default one.
        // Write tests the same mode, and the two must agree.
        if (!ZFailed(status) && stream.GetMode() == kZStreamOfNames) {
            const char* name = nullptr;
            status = stream.ReadString(&name);
            if (!ZFailed(status)) param->SetName(name);
        }
        if (!ZFailed(status)) status = param->value.Read(stream);

        // Parameters with foreign ids are read and dropped.
        const bool known = param->id >= kZFirstCustomParam && param->id <= kZLastCustomParam;
        if (!ZFailed(status) && known) m_params.push_back(std::move(param));
    }
    return status;
}

int CZCustomParamSet::Write(CZOStream& stream) const {
    int status = stream.WriteLong(GetCount());
    for (int i = 0; i < GetCount() && !ZFailed(status); i++) {
        const CZCustomParamInfo& param = *m_params[i];
        status = stream.WriteLong(param.id);
        if (!ZFailed(status) && stream.GetMode() == kZStreamOfNames)
            status = stream.WriteString(param.name.c_str());
        if (!ZFailed(status)) status = param.value.Write(stream);
    }
    return status;
}
