// Whether GdiplusStartup has been called, without which pictures and text fail. For the platform itself.
#pragma once

bool IsGdiplusRunning();
