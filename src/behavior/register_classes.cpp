/*
 * Tells an entity factory which C++ type belongs to each behavior class id: the behavior itself,
 * the script classes, the actions and the sensors. The one function runs straight through, with no
 * branches, no result and no state of its own, so all its effect is in the factory that the caller
 * passes in. Each type is a template argument, which is why the headers that define them are
 * included here.
 */
#include "behavior/register_classes.h"

#include "behavior/deform_actions.h"
#include "behavior/input_sensors.h"
#include "behavior/manip_camera_action.h"
#include "behavior/manip_object_action.h"
#include "behavior/page_actions.h"
#include "behavior/param_actions.h"
#include "behavior/playback_actions.h"
#include "behavior/script_holders.h"
#include "behavior/selection_sensor.h"
#include "behavior/state_sensors.h"
#include "behavior/switch_actions.h"
#include "behavior/time_sensor.h"
#include "entity/behavior.h"
#include "entity/composite_action.h"
#include "entity/entity_factory.h"

// The id and the type on a line have to belong together, and nothing in this function compares
// them. A new class needs a line of its own.
void RegisterBehaviorClasses(CZEntityFactory& factory) {
    factory.Register<CZBehavior>(kZClassBehavior);

    // The relation, the sensor and the action below each refer to a script map, which their
    // ReadRefs asks for by this first id.
    factory.Register<CZScriptMap>(kZClassScriptMap);
    factory.Register<CZCustomRelation>(kZClassCustomRelation);
    factory.Register<CZCustomSensor>(kZClassCustomSensor);
    factory.Register<CZCustomAction>(kZClassCustomAction);

    factory.Register<CZCompositeAction>(kZClassCompositeAction);
    factory.Register<CZManipObjectAction>(kZClassManipObjectAction);
    factory.Register<CZManipSelectionAction>(kZClassManipSelectionAction);
    factory.Register<CZManipCameraAction>(kZClassManipCameraAction);
    // CZMediaAction, the common base of the movie and sound actions, has no line because it
    // declares no class id.
    factory.Register<CZPlayAnimAction>(kZClassPlayAnimAction);
    factory.Register<CZPlayMovieAction>(kZClassPlayMovieAction);
    factory.Register<CZPlaySoundAction>(kZClassPlaySoundAction);
    factory.Register<CZToggleParamAction>(kZClassToggleParamAction);
    factory.Register<CZSetParamValAction>(kZClassSetParamValAction);
    factory.Register<CZColorShiftAction>(kZClassColorShiftAction);
    factory.Register<CZGeomSwitchAction>(kZClassGeomSwitchAction);
    factory.Register<CZMaterialSwitchAction>(kZClassMaterialSwitchAction);
    factory.Register<CZCameraSwitchAction>(kZClassCameraSwitchAction);
    factory.Register<CZPoseSwitchAction>(kZClassPoseSwitchAction);
    factory.Register<CZPushSurfaceAction>(kZClassPushSurfaceAction);
    factory.Register<CZBendDeformAction>(kZClassBendDeformAction);
    factory.Register<CZHyperlinkAction>(kZClassHyperlinkAction);
    factory.Register<CZTooltipTextAction>(kZClassTooltipTextAction);
    factory.Register<CZGotoTimeAction>(kZClassGotoTimeAction);
    factory.Register<CZControlTimeAction>(kZClassControlTimeAction);
    factory.Register<CZDownloadZWSAction>(kZClassDownloadZWSAction);
    factory.Register<CZDeleteAction>(kZClassDeleteAction);

    // CZCustomSensor is a sensor as well, but stands with the script classes above.
    factory.Register<CZMouseSensor>(kZClassMouseSensor);
    factory.Register<CZKeyboardSensor>(kZClassKeyboardSensor);
    factory.Register<CZTimeSensor>(kZClassTimeSensor);
    factory.Register<CZBrowserSensor>(kZClassBrowserSensor);
    factory.Register<CZSelectionSensor>(kZClassSelectionSensor);
    factory.Register<CZProximitySensor>(kZClassProximitySensor);
    factory.Register<CZPositionSensor>(kZClassPositionSensor);
    factory.Register<CZOrientationSensor>(kZClassOrientationSensor);
    factory.Register<CZDownloadSensor>(kZClassDownloadSensor);
    factory.Register<CZTimePulseSensor>(kZClassTimePulseSensor);
    factory.Register<CZFrameRateSensor>(kZClassFrameRateSensor);
    factory.Register<CZParamChangeSensor>(kZClassParamChangeSensor);
    factory.Register<CZParamRangeSensor>(kZClassParamRangeSensor);
}
