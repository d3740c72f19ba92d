// The registry: a tree of keys with named texts.
//
// It lives in memory, for this process alone, and is empty at the start; modules write to it when they
// register. Names aren't case-sensitive, and parts of a path are separated by backslashes. A value without a
// name is the key's default value. Every function returns ERROR_SUCCESS or an error code.
#pragma once

#include "platform/types.h"

using HKEY = struct RegistryKeyHandle*;

inline const HKEY HKEY_CLASSES_ROOT = reinterpret_cast<HKEY>(uintptr_t(1));
inline const HKEY HKEY_LOCAL_MACHINE = reinterpret_cast<HKEY>(uintptr_t(2));

constexpr LONG ERROR_FILE_NOT_FOUND = 2;
constexpr LONG ERROR_INVALID_HANDLE = 6;
constexpr LONG ERROR_MORE_DATA = 234;

LONG RegOpenKeyExA(HKEY key, const char* path, HKEY* out);
// Opens the key. If it is missing, creates it with all keys above it.
LONG RegCreateKeyExA(HKEY key, const char* path, HKEY* out);
LONG RegCloseKey(HKEY key);

// size holds the size of the buffer and receives the text's size, including the terminator. Without a buffer,
// only the size is returned.
LONG RegQueryValueExA(HKEY key, const char* name, char* out, DWORD* size);
LONG RegSetValueExA(HKEY key, const char* name, const char* text);

// Deletes the key with everything below it.
LONG RegDeleteTreeA(HKEY key, const char* path);
