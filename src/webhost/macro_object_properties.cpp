// What the page reads and sets of one macro object: "ZMO[3].Visible". Names that begin with "ZMO_" are
// commands.
#include "animation/pin_joint_cns.h"
#include "core/number_text.h"
#include "core/param_value.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/pose_cns.h"
#include "scene/pose_lookup.h"
#include "scene/world.h"
#include "webhost/macro_object_items.h"
#include "webhost/material_json.h"
#include "webhost/measurement_info.h"
#include "webhost/option_text.h"
#include "webhost/web_integration_mgr.h"

#include <cmath>
#include <cstring>

namespace {

bool StartsWith(const char* text, const char* prefix) {
    return strncmp(text, prefix, strlen(prefix)) == 0;
}

// The object and the property of "ZMO[3].Visible"; null when it names none.
CZObject* ReadAddress(const char* name, const CZFramework* framework, const char** property) {
    const char* open = strchr(name, '[');
    const char* point = open ? strchr(open, '.') : nullptr;
    if (!point || !point[1]) return nullptr;
    *property = point + 1;
    return ZReadMacroObject(open + 1, framework->GetCurrentWorld());
}

// An object that hangs on a group is placed by its constraint to it.
CZGroupCns* GetGroupConstraint(const CZObject& object) {
    return object.GetKS() ? ZGetGroupCns(object.GetKS()) : nullptr;
}

// The first joint when it is a hinge.
CZPinJointCns* GetHinge(const CZObject& object) {
    CZFlexArray<CZConstraint*> joints;
    if (object.GetKS()) ZCollectJointConstraints(object.GetKS(), &joints);
    return joints.GetCount() > 0 ? ZCastTo<CZPinJointCns>(joints[0]) : nullptr;
}

// ---- Properties with a plain value

struct Property {
    const char* name;
    int type;
    bool (*get)(CZObject* object, CZParamValue* value);        // null for one that can only be set
    void (*set)(CZObject* object, const CZParamValue& value);  // null for one that can only be read
};

template <EZMacroObjectFlag flag>
bool GetInfoFlag(CZObject* object, CZParamValue* value) {
    value->SetBool(object->GetMacroObjectInfo()->HasFlag(flag));
    return true;
}
template <EZMacroObjectFlag flag>
void SetInfoFlag(CZObject* object, const CZParamValue& value) {
    object->GetMacroObjectInfo()->SetFlag(flag, value.GetBool());
}
template <const char* (CZMacroObjectInfo::*getter)() const>
bool GetInfoText(CZObject* object, CZParamValue* value) {
    value->SetString((object->GetMacroObjectInfo()->*getter)());
    return true;
}
template <void (CZMacroObjectInfo::*setter)(const char*)>
void SetInfoText(CZObject* object, const CZParamValue& value) {
    (object->GetMacroObjectInfo()->*setter)(value.GetString());
}

bool GetPosition(CZObject* object, CZParamValue* value) {
    if (const CZGroupCns* constraint = GetGroupConstraint(*object))
        value->SetVector3(constraint->GetPositionOffset());
    else if (object->GetKS())
        value->SetVector3(object->GetKS()->GetPosition());
    return object->GetKS();
}
void SetPosition(CZObject* object, const CZParamValue& value) {
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->SetPositionOffset(value.GetVector3());
    else if (object->GetKS())
        object->GetKS()->SetPosition(value.GetVector3());
}

bool GetOrientation(CZObject* object, CZParamValue* value) {
    if (!object->GetKS()) return false;
    CZOrientation orientation = object->GetKS()->GetOrientation();
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->GetParamOri(kZParamPoseCnsOrientationOffset, 0, &orientation);
    value->SetOrientation(orientation);
    ZParamValueToUserUnits(value, kZUnitDegrees);
    return true;
}
void SetOrientation(CZObject* object, const CZParamValue& value) {
    CZParamValue radians = value;
    ZParamValueFromUserUnits(&radians, kZUnitDegrees);
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->SetParamOri(kZParamPoseCnsOrientationOffset, 0, radians.GetOrientation());
    else if (object->GetKS())
        object->GetKS()->SetOrientation(radians.GetOrientation());
}

bool GetScale(CZObject* object, CZParamValue* value) {
    if (!object->GetKS()) return false;
    CZVector3 scale = object->GetKS()->GetScale();
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->GetParamVct3(kZParamPoseCnsScaleRatio, 0, &scale);
    value->SetVector3(scale);
    return true;
}
void SetScale(CZObject* object, const CZParamValue& value) {
    if (CZGroupCns* constraint = GetGroupConstraint(*object))
        constraint->SetScale(value.GetVector3());
    else if (object->GetKS())
        object->GetKS()->SetScale(ZLimitKSScale(value.GetVector3()));
}

const Property kProperties[] = {
    {"Visible", kZParamTypeBool,
     [](CZObject* object, CZParamValue* value) {
         value->SetBool(object->IsVisible());
         return true;
     },
     [](CZObject* object, const CZParamValue& value) {
         object->SetParamBool(kZParamObjectVisible, value.GetBool());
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
     [](CZObject* object, const CZParamValue& value) { ZSetObjectTransparency(object, value.GetFloat()); }},
    // From 0, closed, to 1, as far open as the hinge goes.
    {"HingeValue", kZParamTypeFloat, nullptr,
     [](CZObject* object, const CZParamValue& value) {
         if (CZPinJointCns* hinge = GetHinge(*object))
             hinge->SetAngle(value.GetFloat() * hinge->GetParamFloat(kZParamPinMaxAngle, 0));
     }},
};

// ---- Where the object is on the screen

int WritePixel(const CZVector3& point, const IZGraphPort3D& port, std::string* answer) {
    const long x = std::lround(point.x), y = std::lround(point.y);
    *answer = std::to_string(x) + " " + std::to_string(port.GetHeight() - y - 1);
    return kZDone;
}

// One corner of the object's box, "(5)", or the outermost point of it on one side, "(L)".
int FindScreenPoint(CZObject* object, const char* argument, bool isCorner, const CZFramework* framework,
                    std::string* answer) {
    const CZViewer3D* viewer = framework->GetViewerSet()->GetActiveViewer();
    IZGraphPort3D* port = viewer ? viewer->GetPort() : nullptr;
    CZCamera* camera = viewer ? viewer->GetCamera() : nullptr;
    const CZFullKS* state = object->GetKS();
    CZBox3D box;
    object->GetLocalBBox(kZBoxAll, &box);
    if (!port || !camera || !state || box.IsEmpty() || argument[0] != '(') return kZFailed;

    CZVector3 point;
    if (!isCorner) {
        constexpr char kSides[] = {'L', 'R', 'B', 'T'};  // in the order of EZScreenSide
        const char* side = static_cast<const char*>(memchr(kSides, argument[1], sizeof kSides));
        if (!side || !camera->GetBoxScreenExtreme(box, state, EZScreenSide(side - kSides), port, &point))
            return kZFailed;
        return WritePixel(point, *port, answer);
    }

    if (argument[1] < '0' || argument[1] > '7') return kZFailed;
    CZVector3 corner;
    state->TransformPoint(box.GetCorner(argument[1] - '0'), &corner);
    if (!camera->WorldToScreen(corner, port, &point)) return kZFailed;
    const float x = std::round(point.x), y = std::round(point.y);
    const bool isInside = x >= 0 && x < float(port->GetWidth()) && y >= 0 && y < float(port->GetHeight());
    return isInside ? WritePixel(point, *port, answer) : int(kZFailed);
}

// ---- Other macro objects around it

void ListChildren(const CZObject& object, std::string* moids) {
    if (!object.IsCompositeObject()) return;
    for (const CZObject* child : static_cast<const CZCompositeObject&>(object).GetChildren())
        ZAppendMoid(*child, moids);
}

// The nearest ones above.
void ListParents(const CZObject& object, std::string* moids) {
    const size_t size = moids->size();
    for (int i = 0; i < object.GetParentCount(); ++i) ZAppendMoid(*object.GetParentAt(i), moids);
    if (moids->size() != size) return;
    for (int i = 0; i < object.GetParentCount(); ++i) ListParents(*object.GetParentAt(i), moids);
}

}  // namespace

int CZWebIntegrationMgr::SetMacroObjectParam(const char* name, const char* value, CZFramework* framework) {
    if (StartsWith(name, "ZMO_")) return SetLastError(ExecMacroObjectCommand(name, value, framework));

    const char* property = nullptr;
    CZObject* object = ReadAddress(name, framework, &property);
    if (!object || !object->GetMacroObjectInfo()) return SetLastError(kZFailed);
    for (const Property& known : kProperties) {
        if (!known.set || strcmp(property, known.name) != 0) continue;
        CZParamValue parsed(known.type);
        if (!parsed.FromText(value)) return SetLastError(kZFailed);
        known.set(object, parsed);
        framework->GetUpdateScheduler()->RequestUpdate();
        return SetLastError(kZDone);
    }
    if (StartsWith(property, "Mat")) {
        CZMaterial* material = nullptr;
        if (ZFailed(ZFindItemMaterial(*this, object, property, framework, &material)))
            return SetLastError(kZUnknownParam);
        return SetLastError(ZApplyMaterialJson(material, value, framework));
    }
    return SetWebParam(GetGroupName(*object, property).c_str(), value, framework);
}

int CZWebIntegrationMgr::GetMacroObjectParam(const char* name, char** text, int* length,
                                             CZFramework* framework) {
    const char* property = nullptr;
    CZObject* object = StartsWith(name, "ZMO_") ? nullptr : ReadAddress(name, framework, &property);
    if (!object || !object->GetMacroObjectInfo()) return SetLastError(kZFailed);

    std::string answer;
    const int status = AnswerMacroObjectQuery(object, property, &answer, framework);
    if (status == kZUnknownParam)
        return GetWebParam(GetGroupName(*object, property).c_str(), text, length, framework);
    if (!ZFailed(status)) ZDeliverText(answer, text, length);
    return SetLastError(ZFailed(status) ? int(kZFailed) : status);
}

// The stream that brought the object can have named more properties of it.
std::string CZWebIntegrationMgr::GetGroupName(const CZObject& object, const char* property) {
    return "ZWPG[" + std::to_string(object.GetMacroObjectInfo()->GetWebParamGroup()) + "]." + property;
}

int CZWebIntegrationMgr::AnswerMacroObjectQuery(CZObject* object, const char* property, std::string* answer,
                                                CZFramework* framework) {
    for (const Property& known : kProperties) {
        if (!known.get || strcmp(property, known.name) != 0) continue;
        CZParamValue value;
        if (!known.get(object, &value)) return kZFailed;
        CZString text;
        value.ToText(&text);
        *answer = text.c_str();
        return kZDone;
    }

    const char* rest = property;
    const auto startsWith = [&](const char* prefix) {
        rest = property + strlen(prefix);
        return StartsWith(property, prefix);
    };
    if (startsWith("ScreenBBoxExtent")) return FindScreenPoint(object, rest, false, framework, answer);
    if (startsWith("ScreenBBoxCorner")) return FindScreenPoint(object, rest, true, framework, answer);
    if (startsWith("MeasurementInfo"))
        return ZGetMeasurementInfo(object, rest, framework->GetCurrentWorld(), answer);
    if (startsWith("AllChildrenMOIDs")) {
        ListChildren(*object, answer);
        return kZDone;
    }
    if (startsWith("ParentMOIDs")) {
        ListParents(*object, answer);
        return kZDone;
    }
    if (startsWith("ChildrenMOIDs") || startsWith("MOIDs"))
        return ZListItemMoids(*this, object, property, framework, answer);
    if (startsWith("Mat")) {
        CZMaterial* material = nullptr;
        if (ZFailed(ZFindItemMaterial(*this, object, property, framework, &material))) return kZFailed;
        *answer = ZMaterialToJson(*material);
        return kZDone;
    }
    return kZUnknownParam;
}
