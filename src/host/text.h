// Texts of the control on their way to the terminal.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/com/types.h"

// Takes what the page has to say, line by line.
using HostLog = std::function<void(const std::string& line)>;

// A text on one line: backslashes, line ends and NULs as "\\", "\r", "\n" and "\0".
std::string ToOneLine(std::string_view text);

// In UTF-8.
std::string ToBytes(BSTR text);
