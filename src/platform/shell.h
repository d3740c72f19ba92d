// The user's special folders, and opening addresses outside this program.
#pragma once

#include "platform/types.h"

constexpr int CSIDL_INTERNET_CACHE = 0x20;

// The cache folder for downloads, which is created if necessary; if the user's can't be written to, a private
// temporary one. The buffer has MAX_PATH characters.
BOOL SHGetSpecialFolderPathA(char* path, int folder);

// Opens http, https and ftp addresses in the user's browser, and mailto addresses in the mail program; "open"
// is the only verb. False for other addresses, and when no program can be started.
bool ShellExecuteA(const char* verb, const char* address);
