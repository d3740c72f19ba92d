// Makes the sound device for CoCreateInstance. For the platform itself.
#pragma once

#include "platform/com/types.h"

HRESULT CreateSoundDevice(const GUID& interfaceId, void** out);
