// Handles failed allocations: everything pauses, and the user may quit, or free some memory elsewhere and
// retry.
#pragma once

#include <new>

// Installs the handler for the process, allocates the reserve, and returns the handler.
std::new_handler ZInstallOutOfMemoryHandler();

// Asks the user. Returns 1 to try again, or ends the process.
//
// While the user is being asked, a further failure in the same thread throws std::bad_alloc, and other
// threads wait for the answer.
int ZOutOfMemoryHandler();

// A reserve that is freed when there isn't even enough memory to ask.
void ZAllocMemoryReserve();
void ZFreeMemoryReserve();
