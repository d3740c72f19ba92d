/*
 * Keeps both sides of a reference in step: the fields stored here and the list of references that
 * the target holds. The constructor, the setters and CopyFrom go through Set, which leaves the old
 * target's list before it joins the new one. Read does the same when it finds a target. Detach
 * also runs on destruction, so the target keeps no pointer to a dead reference.
 */
#include "entity/entity_addr.h"

#include "core/persist_context.h"
#include "entity/entity.h"
#include "entity/universe_mgr.h"

CZEntityAddr::CZEntityAddr(CZEntity* target, int paramId, int element) {
    Set(target, paramId, element);
}

CZEntityAddr::~CZEntityAddr() {
    Detach();
}

void CZEntityAddr::SetEntity(CZEntity* target) {
    Set(target, kZNoParam, 0);
}

void CZEntityAddr::SetEntityParam(CZEntity* target, int paramId) {
    Set(target, paramId, 0);
}

void CZEntityAddr::Set(CZEntity* target, int paramId, int element) {
    Detach();
    // With a null target the fields keep the cleared values from Detach; paramId and element are
    // dropped.
    if (!target) return;
    target->AddAddress(this);
    m_target = target;
    m_paramId = paramId;
    m_element = element;
}

void CZEntityAddr::CopyFrom(const CZEntityAddr& other) {
    if (this != &other) Set(other.m_target, other.m_paramId, other.m_element);
}

void CZEntityAddr::Detach() {
    if (m_target) {
        // Mostly the newest or the oldest references are removed first, so search from both ends.
        const int count = m_target->GetAddressCount();
        // With 5 references the indices tried are 4, 0, 3, 1, 2, so each is visited once.
        for (int i = 0; i < count; i++) {
            const int index = i % 2 ? i / 2 : count - 1 - i / 2;
            if (m_target->GetAddressAt(index) != this) continue;
            m_target->RemoveAddressAt(index);
            break;
        }
    }
    m_target = nullptr;
    m_paramId = kZNoParam;
    m_element = 0;
}

bool CZEntityAddr::Equals(const CZEntityAddr& other) const {
    return HasSameParam(other) && m_element == other.m_element;
}

bool CZEntityAddr::HasSameParam(const CZEntityAddr& other) const {
    return m_target == other.m_target && m_paramId == other.m_paramId;
}

int CZEntityAddr::Read(CZIStream& stream, IZUniverseMgr* framework) {
    Detach();

    // Continue without a target that isn't in the stream, as long as there is more to read.
    CZEntity* target = nullptr;
    int status = framework->ReadEntityRef(stream, kZClassEntity, &target);
    if (status == kZBadStream && (ZFailed(stream.GetStatus()) || stream.IsAtEnd())) return status;
    if (ZFailed(status) && status != kZBadStream) return status;
    if (ZFailed(status)) target = nullptr;

    int paramId = kZNoParam, element = 0;
    status = stream.ReadLong(&paramId);
    if (!ZFailed(status)) status = stream.ReadLong(&element);
    if (ZFailed(status)) return status;

    if (target) {
        // The lookup may change paramId, so it must run before Set registers the reference.
        target = target->FindParamOfOldStream(stream, &paramId);
        Set(target, paramId, element);
    } else {
        // Set would drop both values for a null target, so they are stored directly.
        m_paramId = paramId;
        m_element = element;
    }
    return status;
}

int CZEntityAddr::Write(CZOStream& stream, IZUniverseMgr* framework) const {
    const int status = framework->WriteEntityRef(stream, m_target);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_paramId);
    return stream.WriteLong(m_element);
}
