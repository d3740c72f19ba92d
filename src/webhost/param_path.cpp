/*
 * Follows a dotted path through the scene and binds a web parameter to what it names.
 * ZFindParamByPath starts at the world and, for each part before the last, cuts off the index and
 * lets FindNamed move on to the entity within the present one. FindLastPart then turns the last
 * part into an entity and a parameter number. A step that finds nothing makes the result null.
 */
#include "webhost/param_path.h"

#include <string>

#include "core/number_text.h"
#include "core/param_value.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/processor.h"
#include "entity/sensor.h"
#include "geometry/geometry.h"
#include "material/image_map.h"
#include "material/material.h"
#include "scene/composite_geometry.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "webhost/web_param.h"

// In "Lamp[2]" the brackets are at 4 and 6, so the text between them is "2" and the name becomes
// "Lamp". Without a closing bracket the index is 0, but the name is still cut.
int ZCutIndex(std::string_view* name) {
    const size_t open = name->find('[');
    if (open == std::string_view::npos) return 0;
    const size_t close = name->find(']', open);
    int index = 0;
    if (close != std::string_view::npos)
        ZScanLongs(std::string(name->substr(open + 1, close - open - 1)).c_str(), &index, 1);
    *name = name->substr(0, open);
    return index;
}

namespace {

// Finds the n-th entity with a name.
class NameSearch {
public:
    // The name is only a view, so its text must outlive the search.
    NameSearch(std::string_view name, int index) : m_name(name), m_left(index) {}

    // Checks one entity. Returns whether the search has ended.
    bool Look(CZEntity* entity) {
        // The count goes down only for entities with the right name, because it is tested last.
        // For index 2, the first two matches lower it to 0 and the third is taken. A negative
        // index finds nothing. Once found, an entity isn't replaced by later calls.
        if (!m_found && m_left >= 0 && entity && entity->IsNamed() && m_name == entity->GetName() &&
            m_left-- == 0)
            m_found = entity;
        return m_found;
    }
    template <class T>
    bool LookAt(const CZFlexArray<T*>& list) {
        for (T* entity : list)
            if (Look(entity)) return true;
        return false;
    }
    CZEntity* GetFound() const { return m_found; }

private:
    std::string_view m_name;
    int m_left;
    CZEntity* m_found = nullptr;
};

// The entities whose processors and actions belong to the given one. Poses and geometries only count through
// their object.
std::vector<CZIOEntity*> GetLinked(CZIOEntity* entity) {
    // A pose, geometry, pose mixer or simulator isn't linked to itself, so a path reaches its
    // processors and actions through the object alone.
    std::vector<CZIOEntity*> linked;
    if (!entity->IsKindOf(kZClassGeometry) && !entity->IsKindOf(kZClassFullKS) &&
        !entity->IsKindOf(kZClassPoseMixer) && !entity->IsKindOf(kZClassRigidBodySimulator))
        linked.push_back(entity);

    const CZObject* object = ZAsObject(entity);
    if (!object) return linked;
    if (const auto* shape = ZCastTo<CZShape>(entity); shape && shape->GetGeometry())
        linked.push_back(shape->GetGeometry());
    CZFullKS* state = object->GetKS();
    if (!state) return linked;
    linked.push_back(state);
    // Pose mixers and the simulator drive the object's pose, but what drives them counts as
    // belonging to the object, so they are listed beside the pose.
    for (CZProcessor* driver : state->GetDrivers())
        if (driver->IsKindOf(kZClassPoseMixer)) linked.push_back(driver);
    if (CZProcessor* simulator = state->FindDriver(kZClassRigidBodySimulator, kZNoParam))
        linked.push_back(simulator);
    return linked;
}

// One search runs through all groups, so the index counts across them in this order: parts,
// processors, actions, sensors. If a child and an action are both called "Lamp", "Lamp[0]" is the
// child and "Lamp[1]" the action. Changing the order would change what existing paths mean.
CZEntity* FindNamed(CZEntity* entity, std::string_view name, int index) {
    NameSearch search(name, index);

    // Search its parts.
    if (const auto* composite = ZCastTo<CZCompositeObject>(entity)) {
        if (search.LookAt(composite->GetChildren())) return search.GetFound();
    } else if (const auto* shape = ZCastTo<CZShape>(entity)) {
        if (search.Look(shape->GetMaterial()) || search.Look(shape->GetGeometry())) return search.GetFound();
    } else if (const auto* picture = ZCastTo<CZImageObject>(entity)) {
        if (search.Look(picture->GetImage())) return search.GetFound();
    } else if (auto* material = ZCastTo<CZMaterial>(entity)) {
        if (search.Look(material->GetImageMap())) return search.GetFound();
    }

    // Search the processors, actions and sensors linked to it.
    auto* behaving = ZCastTo<CZIOEntity>(entity);
    if (!behaving) return nullptr;
    const std::vector<CZIOEntity*> linked = GetLinked(behaving);
    for (const CZIOEntity* one : linked)
        if (search.LookAt(one->GetDrivers())) return search.GetFound();
    for (const CZIOEntity* one : linked)
        if (search.LookAt(one->GetTargetActions())) return search.GetFound();
    // Sensors are taken from the entity itself, not from the linked ones, so this works even when
    // nothing is linked.
    search.LookAt(behaving->GetSensors());
    return search.GetFound();
}

// The parameter named by the last part of a path; without an entity when there is none.
struct Target {
    CZEntity* entity = nullptr;
    int paramId = 0;
};

Target FindLastPart(CZEntity* entity, const std::string& name) {
    const CZObject* object = ZAsObject(entity);
    CZFullKS* state = object ? object->GetKS() : nullptr;
    // Unlike option keys, these names are case-sensitive. For an entity without a pose the target
    // has no entity, which the caller treats as not found.
    if (name == "Position" || name == "Pos") return {state, kZParamKSPosition};
    if (name == "Orientation" || name == "Ori") return {state, kZParamKSOrientation};
    if (name == "Scale" || name == "Scaling" || name == "Scl") return {state, kZParamKSScale};
    if (name == "Visible") return {object ? entity : nullptr, kZParamObjectVisible};

    // A parameter by its number: "ZPID_" for the entity itself, "Material_ZPID_" and so on for its parts.
    static constexpr const char kNumber[] = "ZPID_";
    // In "Material_ZPID_12" the marker is found at 9, so the owner is "Material_" and the number
    // is read from 14 on. The size of the marker includes its terminating zero, hence the - 1.
    const size_t at = name.find(kNumber);
    int paramId = 0;
    if (at == std::string::npos || ZScanLongs(name.c_str() + at + sizeof kNumber - 1, &paramId, 1) != 1)
        return {};
    const std::string owner = name.substr(0, at);
    const auto* shape = ZCastTo<CZShape>(entity);
    CZMaterial* material = shape ? shape->GetMaterial() : nullptr;
    if (owner.empty()) return {entity, paramId};
    if (owner == "Material_") return {material, paramId};
    // An image object has its picture directly, a shape through its material. If either is
    // missing, the target has no entity.
    if (owner == "Texture_") {
        if (const auto* picture = ZCastTo<CZImageObject>(entity)) return {picture->GetImage(), paramId};
        return {material ? material->GetImageMap() : nullptr, paramId};
    }
    if (owner == "Geometry_") {
        if (const auto* composite = ZCastTo<CZCompositeObject>(entity))
            return {composite->GetCompositeGeom(), paramId};
        return {shape ? shape->GetGeometry() : nullptr, paramId};
    }
    return {};
}

}  // namespace

std::unique_ptr<CZWebParam> ZFindParamByPath(CZWorld* world, std::string_view path) {
    CZEntity* entity = world;
    // The part stays valid after the path is shortened, as both are views of the same text. A path
    // without a point skips the loop, so its parameter is looked for in the world itself.
    for (size_t point; entity && (point = path.find('.')) != std::string_view::npos;) {
        std::string_view part = path.substr(0, point);
        path.remove_prefix(point + 1);
        const int index = ZCutIndex(&part);
        entity = FindNamed(entity, part, index);
    }
    const Target target = entity ? FindLastPart(entity, std::string(path)) : Target();
    if (!target.entity) return nullptr;

    auto param = std::make_unique<CZWebParam>();
    const bool isAngle = target.entity->GetParamType(target.paramId) == kZParamTypeOri;
    const int status = param->Bind(target.entity, target.paramId, 0, isAngle ? kZUnitDegrees : kZUnitNone);
    // The conditional operator would otherwise copy the pointer, which a unique_ptr doesn't allow.
    return ZFailed(status) ? nullptr : std::move(param);
}
