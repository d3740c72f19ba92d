// Parses addresses. For the platform itself.
#pragma once

#include <string>
#include <string_view>

// Whether it starts with a drive: "C:" or "C|".
bool HasDrive(std::string_view text);

// The path text of a file address or a plain path, which keeps its drive. Escaped characters such as "%20"
// are decoded, unless they are part of the file's name.
std::string GetLocalPath(const std::string& address);
