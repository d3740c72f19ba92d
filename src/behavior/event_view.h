// The event dispatcher's interface to the visible view: finds objects under the pointer, and requests
// redraws.
#pragma once

#include "core/flex_array.h"

class IZEventView {
public:
    virtual ~IZEventView() = default;

    // Without an active viewer, nothing is visible and nothing can be picked.
    virtual bool IsShown() const = 0;
    // The object at a pixel; null when there is none.
    virtual CZObject* PickObject(int x, int y) = 0;
    // All objects in a rectangle around a pixel. The list is valid until the next pick.
    virtual const CZEntityPtrFArray* PickAll(int x, int y, int width, int height) = 0;

    virtual void RequestRedraw() = 0;
    // While the pointer is held, the view is drawn as often as a moving one.
    virtual void SetPointerHeld(bool held) = 0;
};
