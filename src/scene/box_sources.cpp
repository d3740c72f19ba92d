/*
 * Walks the dependencies of an object's box in both directions: from an object down to the
 * entities that determine its box, and from a changed entity up to the objects affected. The two
 * walks have to cover the same dependencies, so a new kind of source belongs in both.
 */
#include "scene/box_sources.h"

#include "entity/processor.h"
#include "geometry/geometry.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

bool ZIsBoxParam(int paramId) {
    return paramId == kZParamObjectSize || paramId == kZParamObjectCenterOffset ||
           paramId == kZParamObjectWorldCenter;
}

void ZForEachBoxSource(const CZObject& object, const std::function<void(const CZSlot&)>& visit) {
    const auto visitWhole = [&visit](CZIOEntity* entity) {
        if (entity) visit({entity, kZWholeEntity});
    };
    visitWhole(object.GetKS());
    if (object.IsShape()) visitWhole(static_cast<const CZShape&>(object).GetGeometry());
    if (!object.IsCompositeObject()) return;

    const auto& group = static_cast<const CZCompositeObject&>(object);
    visitWhole(group.GetCompositeGeom());
    // Hidden members are visited too, because showing one later changes the group's box.
    for (CZObject* member : group.GetChildren()) {
        visit({member, kZParamObjectVisible});
        ZForEachBoxSource(*member, visit);
    }
}

void ZForEachBoxOwner(const CZIOEntity& source, int paramId,
                      const std::function<void(const CZObject*)>& visit) {
    // A change reaches every enclosing group. A group is visited more than once if several of its
    // members share the source.
    const auto visitWithGroups = [&visit](const CZObject* object) {
        for (; object; object = object->GetParent()) visit(object);
    };
    const auto visitOwners = [&](const auto* data) {
        for (int i = 0; data && i < data->GetOwnerCount(); ++i) visitWithGroups(ZAsObject(data->GetOwner(i)));
    };
    visitOwners(ZCastTo<CZFullKS>(&source));
    visitOwners(ZCastTo<CZGeometry>(&source));
    // This starts at the parent, since ZForEachBoxSource doesn't list an object's own visibility
    // as a source of its own box.
    if (source.IsObject() && source.MatchParamId(paramId, kZParamObjectVisible))
        visitWithGroups(static_cast<const CZObject&>(source).GetParent());
}
