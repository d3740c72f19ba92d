/*
 * Checks at compile time that kZNothingToDo doesn't count as a failure but kZFailed does.
 */
#include "core/status.h"

static_assert(!ZFailed(kZNothingToDo) && ZFailed(kZFailed));
