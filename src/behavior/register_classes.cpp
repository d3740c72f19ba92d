#include "behavior/register_classes.h"

#include "behavior/input_sensors.h"
#include "behavior/manip_camera_action.h"
#include "behavior/manip_object_action.h"
#include "behavior/script_holders.h"
#include "behavior/selection_sensor.h"
#include "behavior/state_sensors.h"
#include "behavior/time_sensor.h"
#include "entity/behavior.h"
#include "entity/composite_action.h"
#include "entity/entity_factory.h"

void RegisterBehaviorClasses(CZEntityFactory& factory) {
    factory.Register<CZBehavior>(kZClassBehavior);

    factory.Register<CZScriptMap>(kZClassScriptMap);
    factory.Register<CZCustomRelation>(kZClassCustomRelation);
    factory.Register<CZCustomSensor>(kZClassCustomSensor);
    factory.Register<CZCustomAction>(kZClassCustomAction);

    factory.Register<CZCompositeAction>(kZClassCompositeAction);
    factory.Register<CZManipObjectAction>(kZClassManipObjectAction);
    factory.Register<CZManipSelectionAction>(kZClassManipSelectionAction);
    factory.Register<CZManipCameraAction>(kZClassManipCameraAction);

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
