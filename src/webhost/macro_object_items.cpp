/*
 * Resolves the name in brackets behind a property to materials and objects of the scene. FindItem
 * asks the web integration manager for what the stream registered under the name, and
 * ForEachMaterial turns an entity found there into the materials it stands for. ZFindItemMaterial
 * keeps the first of them that the object uses, while ZListItemMoids walks the object's tree to
 * list the macro objects that use them. A picture's materials are recognized by their first
 * picture, not the present one, so the item still works after the page has replaced the picture.
 */
#include "webhost/macro_object_items.h"

#include "core/status.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/composite_object.h"
#include "scene/macro_object_info.h"
#include "webhost/web_integration_mgr.h"
#include "webhost/web_param.h"

// The blank goes in front of a MOID only when the text already holds something, so callers can
// append to one string in turns. Objects that aren't macro objects add nothing.
void ZAppendMoid(const CZObject& object, std::string* moids) {
    if (!object.GetMacroObjectInfo()) return;
    if (!moids->empty()) *moids += ' ';
    *moids += std::to_string(object.GetMacroObjectInfo()->GetMoid());
}

namespace {

using Items = std::vector<std::shared_ptr<CZWebParam>>;

// Finds what the object's stream registered as the item. Returns false if the property names no item.
bool FindItem(const CZWebIntegrationMgr& manager, const CZObject* object, const std::string& property,
              Items* items) {
    // In "Mat[Seat]" the brackets are at 3 and 8, so for group 5 the name asked for is
    // "ZWPG[5].Item_Seat". "Mat[]" and brackets in reverse order are refused.
    const size_t open = property.find('['), close = property.find(']');
    const CZMacroObjectInfo* info = object->GetMacroObjectInfo();
    if (open == std::string::npos || close == std::string::npos || close <= open + 1 || !info) return false;
    *items = manager.ResolveWebParams("ZWPG[" + std::to_string(info->GetWebParamGroup()) + "].Item_" +
                                      property.substr(open + 1, close - open - 1));
    return true;
}

bool UsesMaterial(const CZObject* object, const CZMaterial* material) {
    if (object->GetMaterial() == material) return true;
    if (const auto* composite = ZCastTo<CZCompositeObject>(object))
        for (const CZObject* child : composite->GetChildren())
            if (UsesMaterial(child, material)) return true;
    return false;
}

// Lists the macro objects that use a material. For a part that isn't a macro object, the nearest one around
// it is listed: the function returns true if that is left to the caller.
bool ListUsers(const CZObject* object, const CZMaterial* material, std::string* moids) {
    // Becomes true when this part, or one below it, uses the material and has no MOID to list.
    // Each composite on the way up then lists itself or passes the matter on.
    bool isLeft = false;
    const auto list = [&] {
        if (object->GetMacroObjectInfo())
            ZAppendMoid(*object, moids);
        else
            isLeft = true;
    };
    if (object->GetMaterial() == material) list();
    if (const auto* composite = ZCastTo<CZCompositeObject>(object))
        for (const CZObject* child : composite->GetChildren())
            if (ListUsers(child, material, moids)) list();
    return isLeft;
}

// Calls the function for the materials of an item: the item itself, or the materials that came with its
// picture.
template <class F>
void ForEachMaterial(const CZWebIntegrationMgr& manager, const CZEntity* item, const F& function) {
    const bool isPicture = item->GetTypeId() == kZClassImage;
    for (CZMaterial* material : manager.GetFramework()->GetViewerSet()->GetMaterials())
        if (material == item || (isPicture && manager.GetReplacedValues().GetFirstPicture(*material) == item))
            function(material);
}

}  // namespace

int ZFindItemMaterial(const CZWebIntegrationMgr& manager, const CZObject* object, const std::string& property,
                      CZMaterial** material) {
    Items items;
    *material = nullptr;
    if (!FindItem(manager, object, property, &items)) return kZFailed;
    if (items.empty() || !items.front()->GetEntity()) return kZUnknownParam;
    // The loop goes on after a match, so the test on *material is what keeps the first one.
    ForEachMaterial(manager, items.front()->GetEntity(), [&](CZMaterial* candidate) {
        if (!*material && UsesMaterial(object, candidate)) *material = candidate;
    });
    return *material ? kZDone : kZUnknownParam;
}

int ZListItemMoids(const CZWebIntegrationMgr& manager, const CZObject* object, const std::string& property,
                   std::string* moids) {
    Items items;
    if (!FindItem(manager, object, property, &items) || items.empty()) return kZFailed;
    for (const auto& item : items) {
        CZEntity* entity = item->GetEntity();
        // A registered parameter may have no entity; the item's other parameters still count.
        if (!entity) continue;
        if (const CZObject* target = ZAsObject(entity);
            target && (target->IsShape() || target->IsCompositeObject()))
            ZAppendMoid(*target, moids);
        ForEachMaterial(manager, entity,
                        [&](const CZMaterial* material) { ListUsers(object, material, moids); });
    }
    return kZDone;
}
