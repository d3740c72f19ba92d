// The properties of a single macro object, such as "ZMO[3].Visible". Names that begin with "ZMO_" are
// commands.
#include <cmath>
#include <cstring>

#include "animation/pin_joint_cns.h"
#include "core/number_text.h"
#include "core/param_value.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/macro_object_info.h"
#include "scene/pose_lookup.h"
#include "scene/world.h"
#include "webhost/macro_object_items.h"
#include "webhost/material_json.h"
#include "webhost/measurement_info.h"
#include "webhost/option_text.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"

namespace {

// Splits "[3].Visible" into the object and the property; null when there is no such object.
CZObject* ReadAddress(const std::string& name, const CZWorld* world, std::string* property) {
    // In "[3].Visible" the point is at 2, and the number is passed on with the rest of the name
    // behind it. The point is looked for behind the bracket, and "[3]." is refused because no
    // property follows.
    const size_t open = name.find('[');
    const size_t point = open == std::string::npos ? open : name.find('.', open);
    if (point == std::string::npos || point + 1 == name.size()) return nullptr;
    *property = name.substr(point + 1);
    CZObject* object = ZReadMacroObject(name.c_str() + open + 1, world);
    // Objects without macro object info are refused here, which is why the getters, the setters
    // and GetGroupName use the info without a test.
    return object && object->GetMacroObjectInfo() ? object : nullptr;
}

// The full name of a property that the object's stream may have defined.
std::string GetGroupName(const CZObject& object, const std::string& property) {
    return "ZWPG[" + std::to_string(object.GetMacroObjectInfo()->GetWebParamGroup()) + "]." + property;
}

// The constraint that places an object in its group.
CZGroupCns* GetGroupConstraint(const CZObject& object) {
    // The position, orientation and scale functions take null as the sign to use the object's own
    // state instead.
    return object.GetKS() ? ZGetGroupCns(object.GetKS()) : nullptr;
}

// The object's first joint, if it is a hinge.
CZPinJointCns* GetHinge(const CZObject& object) {
    CZFlexArray<CZConstraint*> joints;
    if (object.GetKS()) ZCollectJointConstraints(object.GetKS(), &joints);
    return joints.GetCount() > 0 ? ZCastTo<CZPinJointCns>(joints[0]) : nullptr;
}

// ---- Properties with a plain value

struct Property {
    const char* name;
    // ZSetMacroObject gives this type to the value that it parses the page's text into, so it has
    // to match what the setter takes out, such as GetVector3 for kZParamTypeVct3.
    int type;
    bool (*get)(CZObject* object, CZParamValue* value);  // null for write-only properties
    // Returns the entity that it has changed. Null for read-only properties.
    const CZIOEntity* (*set)(CZObject* object, const CZParamValue& value);
};

// The flag is a template argument so that each instance has the plain signature that the table's
// function pointers need. The text functions below do the same with a member function.
template <EZMacroObjectFlag flag>
bool GetInfoFlag(CZObject* object, CZParamValue* value) {
    value->SetBool(object->GetMacroObjectInfo()->HasFlag(flag));
    return true;
}
template <EZMacroObjectFlag flag>
const CZIOEntity* SetInfoFlag(CZObject* object, const CZParamValue& value) {
    object->GetMacroObjectInfo()->SetFlag(flag, value.GetBool());
    // The info is an entity of its own, so the update is requested for it and not for the object.
    return object->GetMacroObjectInfo();
}
template <const char* (CZMacroObjectInfo::*getter)() const>
bool GetInfoText(CZObject* object, CZParamValue* value) {
    value->SetString((object->GetMacroObjectInfo()->*getter)());
    return true;
}
template <void (CZMacroObjectInfo::*setter)(const char*)>
const CZIOEntity* SetInfoText(CZObject* object, const CZParamValue& value) {
    (object->GetMacroObjectInfo()->*setter)(value.GetString());
    return object->GetMacroObjectInfo();
}

bool GetPosition(CZObject* object, CZParamValue* value) {
    // In a group, the constraint's offset is read instead of the state's position. SetPosition
    // makes the same choice, so a value that was read can be written back.
    if (const CZGroupCns* constraint = GetGroupConstraint(*object))
        value->SetVector3(constraint->GetPositionOffset());
    else if (object->GetKS())
        value->SetVector3(object->GetKS()->GetPosition());
    // The pointer turns into false for an object without a state, which ReadProperty reports as
    // kZFailed.
    return object->GetKS();
}
const CZIOEntity* SetPosition(CZObject* object, const CZParamValue& value) {
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->SetPositionOffset(value.GetVector3());
    else if (object->GetKS())
        object->GetKS()->SetPosition(value.GetVector3());
    // Null without a state: ZSetMacroObject then requests no update but still returns kZDone.
    return object->GetKS();
}

bool GetOrientation(CZObject* object, CZParamValue* value) {
    if (!object->GetKS()) return false;
    CZOrientation orientation = object->GetKS()->GetOrientation();
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->GetParamOri(kZParamPoseCnsOrientationOffset, 0, &orientation);
    value->SetOrientation(orientation);
    // The page works in degrees, so this conversion comes last here, while its counterpart comes
    // first in SetOrientation.
    ZParamValueToUserUnits(value, kZUnitDegrees);
    return true;
}
const CZIOEntity* SetOrientation(CZObject* object, const CZParamValue& value) {
    // The caller's value is const, so the conversion works on a copy.
    CZParamValue radians = value;
    ZParamValueFromUserUnits(&radians, kZUnitDegrees);
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->SetParamOri(kZParamPoseCnsOrientationOffset, 0, radians.GetOrientation());
    else if (object->GetKS())
        object->GetKS()->SetOrientation(radians.GetOrientation());
    return object->GetKS();
}

bool GetScale(CZObject* object, CZParamValue* value) {
    if (!object->GetKS()) return false;
    CZVector3 scale = object->GetKS()->GetScale();
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->GetParamVct3(kZParamPoseCnsScaleRatio, 0, &scale);
    value->SetVector3(scale);
    return true;
}
const CZIOEntity* SetScale(CZObject* object, const CZParamValue& value) {
    // The constraint gets the page's scale as it is, while the state's own scale passes through
    // ZLimitKSScale first.
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->SetScale(value.GetVector3());
    else if (object->GetKS())
        object->GetKS()->SetScale(ZLimitKSScale(value.GetVector3()));
    return object->GetKS();
}

// Names are compared as a whole. An entry whose function for the wanted direction is null is
// passed over, so writing "Selected" or reading "HingeValue" goes to the properties defined by the
// object's stream, like a name that isn't listed.
const Property kProperties[] = {
    {"Visible", kZParamTypeBool,
     [](CZObject* object, CZParamValue* value) {
         value->SetBool(object->IsVisible());
         return true;
     },
     [](CZObject* object, const CZParamValue& value) -> const CZIOEntity* {
         object->SetParamBool(kZParamObjectVisible, value.GetBool());
         return object;
     }},
    {"RelPos", kZParamTypeVct3, GetPosition, SetPosition},
    {"RelOri", kZParamTypeOri, GetOrientation, SetOrientation},
    {"RelScl", kZParamTypeVct3, GetScale, SetScale},
    {"SnapType", kZParamTypeString, GetInfoText<&CZMacroObjectInfo::GetSnapTypeText>,
     SetInfoText<&CZMacroObjectInfo::SetSnapTypes>},
    {"TranslationModes", kZParamTypeString, GetInfoText<&CZMacroObjectInfo::GetTranslationModeText>,
     SetInfoText<&CZMacroObjectInfo::SetTranslationModes>},
    {"RotationModes", kZParamTypeString, GetInfoText<&CZMacroObjectInfo::GetRotationModeText>,
     SetInfoText<&CZMacroObjectInfo::SetRotationModes>},
    {"Selectable", kZParamTypeBool, GetInfoFlag<kZMOSelectable>, SetInfoFlag<kZMOSelectable>},
    {"Selected", kZParamTypeBool, GetInfoFlag<kZMOSelected>, nullptr},
    {"Colliding", kZParamTypeBool, GetInfoFlag<kZMOColliding>, nullptr},
    {"Obstacle", kZParamTypeBool, GetInfoFlag<kZMOObstacle>, SetInfoFlag<kZMOObstacle>},
    {"Transparency", kZParamTypeFloat,
     [](CZObject* object, CZParamValue* value) {
         value->SetFloat(object->GetOwnTransparency());
         return true;
     },
     [](CZObject* object, const CZParamValue& value) -> const CZIOEntity* {
         ZSetObjectTransparency(object, value.GetFloat());
         return object;
     }},
    // From 0 (closed) to 1 (as far open as the hinge goes).
    {"HingeValue", kZParamTypeFloat, nullptr,
     [](CZObject* object, const CZParamValue& value) -> const CZIOEntity* {
         CZPinJointCns* hinge = GetHinge(*object);
         // With a greatest angle of 1.5, a value of 0.5 sets the angle 0.75.
         if (hinge) hinge->SetAngle(value.GetFloat() * hinge->GetParamFloat(kZParamPinMaxAngle, 0));
         // Without a hinge nothing has been set, and the null keeps an update from being
         // requested.
         return hinge;
     }},
};

// ---- The object's position on the screen

int WritePixel(const CZVector3& point, const IZGraphPort3D& port, std::string* answer) {
    // The page counts rows from the opposite edge: with a height of 600, y = 10.4 rounds to 10 and
    // is written as 589.
    const long x = std::lround(point.x), y = std::lround(point.y);
    *answer = std::to_string(x) + " " + std::to_string(port.GetHeight() - y - 1);
    return kZDone;
}

// Projects a corner of the object's box, as in "(5)", or its outermost point on one side of the screen, as in
// "(L)".
int FindScreenPoint(CZObject* object, const char* argument, bool isCorner, const CZFramework* framework,
                    std::string* answer) {
    const CZViewer3D* viewer = framework->GetViewerSet()->GetActiveViewer();
    IZGraphPort3D* port = viewer ? viewer->GetPort() : nullptr;
    CZCamera* camera = viewer ? viewer->GetCamera() : nullptr;
    const CZFullKS* state = object->GetKS();
    CZBox3D box;
    object->GetLocalBBox(kZBoxAll, &box);
    // Tests together what the two branches below need. The argument is the end of a terminated
    // string, so once argument[0] is known to be a bracket, argument[1] can be read too, even if
    // it is only the terminator.
    if (!port || !camera || !state || box.IsEmpty() || argument[0] != '(') return kZFailed;

    CZVector3 point;
    if (!isCorner) {
        constexpr char kSides[] = {'L', 'R', 'B', 'T'};  // in the order of EZScreenSide
        // The array has no terminator, so an argument that ends after the bracket isn't found. The
        // index becomes the enumerator: 'B' gives 2.
        const char* side = static_cast<const char*>(memchr(kSides, argument[1], sizeof kSides));
        if (!side || !camera->GetBoxScreenExtreme(box, state, EZScreenSide(side - kSides), port, &point))
            return kZFailed;
        return WritePixel(point, *port, answer);
    }

    if (argument[1] < '0' || argument[1] > '7') return kZFailed;
    CZVector3 corner;
    // The box is in the object's own coordinates, so the corner has to go through the state's
    // transform before the camera projects it.
    state->TransformPoint(box.GetCorner(argument[1] - '0'), &corner);
    if (!camera->WorldToScreen(corner, port, &point)) return kZFailed;
    // Rounded before the test, so that it judges the pixel which WritePixel names: with a width of
    // 800, x = 799.6 becomes 800 and fails, while -0.4 becomes 0 and passes.
    const float x = std::round(point.x), y = std::round(point.y);
    const bool isInside = x >= 0 && x < float(port->GetWidth()) && y >= 0 && y < float(port->GetHeight());
    return isInside ? WritePixel(point, *port, answer) : int(kZFailed);
}

// ---- Related macro objects

void ListChildren(const CZObject& object, std::string* moids) {
    // The static_cast below relies on this test. Only direct children are looked at, so a macro
    // object inside a plain child isn't listed.
    if (!object.IsCompositeObject()) return;
    for (const CZObject* child : static_cast<const CZCompositeObject&>(object).GetChildren())
        ZAppendMoid(*child, moids);
}

// Lists the nearest macro objects above.
void ListParents(const CZObject& object, std::string* moids) {
    // The text may already hold MOIDs from other branches, so its growth, and not whether it is
    // empty, tells if this level had a macro object.
    const size_t size = moids->size();
    for (int i = 0; i < object.GetParentCount(); ++i) ZAppendMoid(*object.GetParentAt(i), moids);
    if (moids->size() != size) return;
    // Reached only if no direct parent is a macro object. For an object in a plain group inside
    // macro object 7, the call for the group adds "7". An object without parents ends the search.
    for (int i = 0; i < object.GetParentCount(); ++i) ListParents(*object.GetParentAt(i), moids);
}

// ---- All properties

// Returns kZUnknownParam for properties that only the object's stream may define.
int ReadProperty(CZWebIntegrationMgr* web, CZObject* object, const std::string& property,
                 std::string* answer) {
    for (const Property& known : kProperties) {
        if (!known.get || property != known.name) continue;
        CZParamValue value;
        if (!known.get(object, &value)) return kZFailed;
        CZString text;
        value.ToText(&text);
        *answer = text.c_str();
        return kZDone;
    }

    const CZFramework* framework = web->GetFramework();
    const char* rest = nullptr;
    // Besides testing, this leaves rest at the text behind the prefix, such as "(5)" in
    // "ScreenBBoxCorner(5)". It has a meaning only after a match.
    const auto startsWith = [&](std::string_view prefix) {
        rest = property.c_str() + prefix.size();
        return property.starts_with(prefix);
    };
    if (startsWith("ScreenBBoxExtent")) return FindScreenPoint(object, rest, false, framework, answer);
    if (startsWith("ScreenBBoxCorner")) return FindScreenPoint(object, rest, true, framework, answer);
    if (startsWith("MeasurementInfo"))
        return ZGetMeasurementInfo(object, rest, framework->GetCurrentWorld(), answer);
    if (startsWith("AllChildrenMOIDs")) {
        // An object without such children still gets kZDone, with nothing added to the answer.
        ListChildren(*object, answer);
        return kZDone;
    }
    if (startsWith("ParentMOIDs")) {
        ListParents(*object, answer);
        return kZDone;
    }
    // The whole property is passed and not the rest, because FindItem looks for the brackets
    // itself.
    if (startsWith("ChildrenMOIDs") || startsWith("MOIDs"))
        return ZListItemMoids(*web, object, property, answer);
    if (startsWith("Mat")) {
        CZMaterial* material = nullptr;
        // kZUnknownParam isn't passed on, since it would send ZGetMacroObject to the properties
        // defined by the stream.
        if (ZFailed(ZFindItemMaterial(*web, object, property, &material))) return kZFailed;
        *answer = ZMaterialToJson(*material);
        return kZDone;
    }
    return kZUnknownParam;
}

}  // namespace

int ZSetMacroObject(CZWebIntegrationMgr* web, const std::string& name, const std::string& value) {
    CZFramework* framework = web->GetFramework();
    std::string property;
    CZObject* object = ReadAddress(name, framework->GetCurrentWorld(), &property);
    if (!object) return kZFailed;
    for (const Property& known : kProperties) {
        if (!known.set || property != known.name) continue;
        CZParamValue present(known.type), parsed(known.type);
        // Read also gets the value as it is now. For a write-only property such as HingeValue, it
        // stays as constructed from the type.
        if (known.get) known.get(object, &present);
        // The number comes from the entry's index, so Visible has -1 and RelPos has -2. It tells
        // the object's properties apart, and it changes if entries are moved in the table.
        const CZReplacedValues::Place place{object, -1 - int(&known - kProperties), 0};
        if (!web->GetReplacedValues().Read(place, present, value.c_str(), &parsed)) return kZFailed;
        if (const CZIOEntity* changed = known.set(object, parsed))
            framework->GetUpdateScheduler()->RequestUpdate(*changed);
        return kZDone;
    }
    if (property.starts_with("Mat")) {
        CZMaterial* material = nullptr;
        if (ZFailed(ZFindItemMaterial(*web, object, property, &material))) return kZUnknownParam;
        const int status = ZApplyMaterialJson(material, value.c_str(), framework);
        // Requested whatever the status is: ZApplyMaterialJson sets members as it goes, so the
        // material may have changed even if some were malformed.
        framework->GetUpdateScheduler()->RequestUpdate(*material);
        return status;
    }
    // What is left, read-only names among it, is tried in the object's parameter group: "Cover" in
    // group 5 becomes "ZWPG[5].Cover".
    return web->SetNamedParam(GetGroupName(*object, property), value.c_str());
}

int ZGetMacroObject(CZWebIntegrationMgr* web, const std::string& name, std::string* answer) {
    std::string property;
    const CZWorld* world = web->GetFramework()->GetCurrentWorld();
    // Commands have to be refused first, because ReadAddress accepts text before the bracket and
    // could take one with "[3]." in it for an address.
    CZObject* object = name.starts_with('_') ? nullptr : ReadAddress(name, world, &property);
    if (!object) return kZFailed;
    const int status = ReadProperty(web, object, property, answer);
    if (status == kZUnknownParam) return web->GetNamedParam(GetGroupName(*object, property), answer);
    return ZFailed(status) ? int(kZFailed) : status;
}
