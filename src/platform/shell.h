// The user's special folders, and opening addresses outside this program.
#pragma once

#include "platform/types.h"

constexpr int CSIDL_INTERNET_CACHE = 0x20;

// The folder that downloads are cached in, made when it is missing; a private temporary one where the user's
// can't be written. The buffer holds MAX_PATH characters.
BOOL SHGetSpecialFolderPathA(char* path, int folder);

// Opens an http, https or ftp address in the user's browser, and a mailto address in the mail
// program; "open" is the only verb. False for any other address or when nothing can be started.
bool ShellExecuteA(const char* verb, const char* address);
