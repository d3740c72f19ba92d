// What the event dispatcher needs of the view that the user sees: to find what lies under the pointer,
// and to have it redrawn.
#pragma once

#include "core/flex_array.h"

class IZEventView {
public:
    virtual ~IZEventView() = default;

    // Without an active viewer nothing is shown, and nothing can be picked.
    virtual bool IsShown() const = 0;
    // The object at a pixel; null when there is none.
    virtual CZObject* PickObject(int x, int y) = 0;
    // Everything in a rectangle around a pixel. The list lasts until the next pick.
    virtual const CZEntityPtrFArray* PickAll(int x, int y, int width, int height) = 0;

    virtual void RequestRedraw() = 0;
    // While the pointer is held, the view is drawn as often as a moving one.
    virtual void SetPointerHeld(bool held) = 0;
};
