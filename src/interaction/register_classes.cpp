/*
 * Ties the class ids of the manipulator, the 3D cursor with its updater, the camera controllers,
 * the parameter manipulators, the control points and sketching to their C++ types, in the factory
 * that the caller passes in.
 */
#include "interaction/register_classes.h"

#include "entity/entity_factory.h"
#include "interaction/camera_controllers.h"
#include "interaction/cursor_3d.h"
#include "interaction/edit_processors.h"
#include "interaction/object_manipulator.h"

// Each id is paired with one type and appears once; keep both distinct when adding a line.
void RegisterInteractionClasses(CZEntityFactory& factory) {
    factory.Register<CZKSManipulator>(kZClassKSManipulator);
    factory.Register<CZ3DCursor>(kZClass3DCursor);
    factory.Register<CZ3DCursorUpdater>(kZClass3DCursorUpdater);
    factory.Register<CZPanCamera>(kZClassPanCamera);
    factory.Register<CZZoomCamera>(kZClassZoomCamera);
    factory.Register<CZOrbitCamera>(kZClassOrbitCamera);
    factory.Register<CZPosParamManipulator>(kZClassPosParamManipulator);
    factory.Register<CZOriParamManipulator>(kZClassOriParamManipulator);
    factory.Register<CZTranslateCtrlPnt>(kZClassTranslateCtrlPnt);
    factory.Register<CZRotateCtrlPnt>(kZClassRotateCtrlPnt);
    factory.Register<CZScaleCtrlPnt>(kZClassScaleCtrlPnt);
    factory.Register<CZSketching>(kZClassSketching);
}
