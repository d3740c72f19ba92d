// Lets the platform's control base describe and store the control.
#pragma once

#include "platform/com/control_base.h"

extern const CZControlDescription kZControlDescription;
