// What went wrong, for somebody who may want to know.
//
// The engine shows nothing and keeps no log. The program around it can listen; while nobody does, nobody is
// told.
#pragma once

#include <functional>
#include <string>

// Gets a line that names what failed, why, and what that leaves. What the scene only refers to, such as a
// picture by its address, is minor: the scene itself is whole.
using CZFailureListener = std::function<void(const std::string& text, bool isMinor)>;

// Installs the listener, or none, and answers the one that was there before.
CZFailureListener ZSetFailureListener(CZFailureListener listener);

void ZReportFailure(const std::string& text, bool isMinor = false);
