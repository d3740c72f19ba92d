// Reports failures to the program around the engine.
//
// Without a listener, reports are dropped: the engine keeps no log.
#pragma once

#include <functional>
#include <string>

// Receives a line that names the failed thing, the reason and the consequence. Failures of external data,
// such as a picture from an address, are minor: the scene itself is complete.
using CZFailureListener = std::function<void(const std::string& text, bool isMinor)>;

// Installs the listener, or none, and returns the one that was there before.
CZFailureListener ZSetFailureListener(CZFailureListener listener);

void ZReportFailure(const std::string& text, bool isMinor = false);
