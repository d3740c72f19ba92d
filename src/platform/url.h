// Addresses: combining a relative one with its base, and telling them from paths.
#pragma once

#include <string>
#include <string_view>

#include "platform/types.h"

constexpr DWORD ICU_NO_ENCODE = 0x20000000;

constexpr DWORD ERROR_INVALID_PARAMETER = 87;
constexpr DWORD ERROR_INSUFFICIENT_BUFFER = 122;

// Resolves an address against a base (RFC 3986) and returns ERROR_SUCCESS.
//
// size contains the size of the buffer, and receives the length of the text. Without a buffer, or if it is
// too small, the result is ERROR_INSUFFICIENT_BUFFER, and size receives the size needed, including the
// terminator. Blanks are escaped unless the flag ICU_NO_ENCODE is given; drives written "C|" are kept. A
// plain path as the base counts as its file address; with an empty base, the address isn't changed.
DWORD InternetCombineUrlA(const char* base, const char* relative, char* out, DWORD* size, DWORD flags);

// The address for use on the network: blanks and other invalid characters are escaped, existing escapes are
// kept.
std::string EscapeAddress(const std::string& address);

// The scheme in lower case, without its colon; empty for a path. A single letter is a drive.
std::string GetScheme(std::string_view address);
// Whether an address is fetched over the network.
bool IsNetworkAddress(const std::string& address);
// True for http, https, file and ftp addresses.
BOOL UrlIsA(const char* text);
