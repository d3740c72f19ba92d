// The threads that a framework uses, and the modes that it was created with.
#pragma once

struct CZThreadingSettings {
    int allocationAlignment = -1;  // of per-thread blocks; 0 or less means plain allocation
    int secondAlignment = -1;
    bool reserved = false;
    bool hasTimeline = false;  // created by an owner other than the control
    bool passive = false;      // neither draws nor takes input by itself
    bool authoring = false;    // never on
    bool multiCore = false;    // more than one hardware thread
    int hardwareThreads = 1;   // at least 1
    int workerThreads = 1;     // of the ray tracer; see CZFramework::SetCoreLoad
};
