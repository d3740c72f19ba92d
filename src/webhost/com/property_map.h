// How the platform's control base describes and stores the control.
#pragma once

#include "platform/com/control_base.h"

extern const CZControlDescription kZControlDescription;
