/*
 * Reduces the view modes of the camera and the world and the style of the material to one drawing
 * style. Concrete camera styles win over the material, and unlisted modes draw nothing.
 */
#include "scene/shape_shader.h"

#include "entity/camera_options.h"

int ZResolveDrawStyle(int viewMode, int worldViewMode, int materialStyle) {
    switch (viewMode) {
        case kZViewByMaterial:
            return materialStyle;
        case kZViewDefault:
            return kZViewWireframe;
        case kZViewRayTraced:
            // Shaded shapes stand in for the traced picture, drawn in the world's view mode.
            if (materialStyle != kZViewShaded) return materialStyle;
            // With a shaded material, a flat world gives flat, while a by-material world gives
            // shaded.
            return worldViewMode != kZViewByMaterial && worldViewMode != kZViewNothing ? worldViewMode
                                                                                       : int(kZViewShaded);
        case kZViewWireframe:
        case kZViewShaded:
        case kZViewToon:
        case kZViewFlat:
        case kZViewHiddenLine:
            return viewMode;
        default:
            return kZViewNothing;
    }
}
