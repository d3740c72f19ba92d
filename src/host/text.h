// Converts texts of the control for the terminal.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/com/types.h"

// Receives the messages of the page, line by line.
using HostLog = std::function<void(const std::string& line)>;

// A text on one line: backslashes, line ends and NULs as "\\", "\r", "\n" and "\0".
std::string ToOneLine(std::string_view text);

// Converts to UTF-8.
std::string ToBytes(BSTR text);
