// Addresses: combining a relative one with its base, and telling them from paths.
#pragma once

#include <string>

#include "platform/types.h"

constexpr DWORD ICU_NO_ENCODE = 0x20000000;

constexpr DWORD ERROR_INVALID_PARAMETER = 87;
constexpr DWORD ERROR_INSUFFICIENT_BUFFER = 122;

// Resolves an address against a base (RFC 3986) and answers ERROR_SUCCESS.
//
// size holds the size of the buffer and receives the length of the text. Without
// a buffer, or with one that is too small, the answer is ERROR_INSUFFICIENT_BUFFER
// and size receives what is needed, the end included. Blanks are escaped unless
// the flag ICU_NO_ENCODE is given; drives written "C|" survive. A base that is a
// plain path counts as its file address; with an empty base the address comes
// back as it is.
DWORD InternetCombineUrlA(const char* base, const char* relative, char* out, DWORD* size, DWORD flags);

// The address as it goes over the network: blanks and other characters that may not stand
// there are escaped, escaped ones stay.
std::string EscapeAddress(const std::string& address);

// True for http, https, file and ftp addresses.
BOOL UrlIsA(const char* text);
