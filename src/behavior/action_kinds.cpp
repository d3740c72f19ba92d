/*
 * Redirects an action's link to another entity, releasing the old one while the link still names
 * it; null just leaves nothing linked.
 */
#include "behavior/action_kinds.h"

void CZLinkedAction::SetSource(CZEntityAddr* link, CZIOEntity* entity) {
    if (auto* old = ZGetLinked<CZIOEntity>(*link)) UnlinkSource(old);
    link->SetEntity(entity);
    if (entity) LinkSource(entity);
}

void CZLinkedAction::SetTarget(CZEntityAddr* link, CZIOEntity* entity) {
    if (auto* old = ZGetLinked<CZIOEntity>(*link)) UnlinkTarget(old);
    link->SetEntity(entity);
    if (entity) LinkTarget(entity);
}
