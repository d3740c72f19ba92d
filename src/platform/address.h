// What stands in an address. For the platform itself.
#pragma once

#include <string>
#include <string_view>

// Whether it starts with a drive: "C:" or "C|".
bool HasDrive(std::string_view text);

// The scheme in lower case, without its colon; empty for a path. A single letter is a drive.
std::string GetScheme(std::string_view address);

// The path text of a file address or a plain path, which keeps its drive. A "%20" that is
// no part of the file's name becomes a blank, and so with every other escaped character.
std::string GetLocalPath(const std::string& address);
