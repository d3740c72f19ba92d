// What happens when an allocation finds no memory: everything pauses, and the user may leave, or free
// some memory elsewhere and let the allocation try again.
#pragma once

#include <new>

// Makes the handler the process's own, holds the reserve from now on, and answers the handler.
std::new_handler ZInstallOutOfMemoryHandler();

// Asks the user. Answers 1 to try again, or ends the process.
//
// While the question is open, an allocation of the same thread that fails too throws std::bad_alloc,
// and other threads wait for the answer.
int ZOutOfMemoryHandler();

// The memory that is given up when there is too little even to ask.
void ZAllocMemoryReserve();
void ZFreeMemoryReserve();
