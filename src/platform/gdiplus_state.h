// Whether pictures and text may be used. For the platform itself.
#pragma once

bool IsGdiplusRunning();
