// Paths of local files, and their conversion to and from "file://" addresses.
//
// Paths keep the form in which scenes and pages write them, including '\' and drive letters; only functions
// that access a file convert them to paths of this machine. Results go into the last argument; null texts
// count as empty unless said otherwise.
#pragma once

#include <cstdint>

#include "core/aligned_block.h"

class CZString;

// A path in a record of fixed size.
struct CZNameRecord {
    uint16_t reserved = 0;
    char text[256] = "";
};

// The pieces of a path. The name starts after the last '/', '\' or ':'; the extension starts at the '.', or
// at the end of the text when there is none. ZExtensionOffset looks for the last '.' in the whole text,
// ZSplitPathOffsets for the first one in the name.
int ZFileNameOffset(const char* path);
int ZExtensionOffset(const char* path);
void ZSplitPathOffsets(const char* path, int* nameOffset, int* extensionOffset);
void ZGetFileName(const char* path, CZString* name);
void ZGetDirectory(const char* path, CZString* directory);  // without a separator at its end
bool ZIsRelativePath(const char* path);

// Files.
int64_t ZFileSize(const char* path);  // 0 when it can't be read
// An empty file counts as a failure.
int ZReadWholeFile(const char* path, int* size, CZBufferPtr* buffer);
bool ZIsSameFile(const char* a, const char* b);
int ZCopyFile(const char* from, const char* to, bool overwrite);
int ZCreateDirectory(const char* path);
void ZGetCurrentDirectory(CZString* directory);
void ZGetTempDirectory(CZString* directory);
// Gives no name and returns kZFailed: the viewer writes no temporary files.
int ZMakeTempFileName(CZString* name, const char* prefix, bool flag);

// Addresses. kZBadArguments for a null argument or a text that is no file address; kZNothingToDo when the
// path is an address already.
int ZPathToFileUrl(const char* path, CZString* url);
int ZFileUrlToPath(const char* url, CZString* path);
int ZCombineUrl(const char* relative, const char* base, CZString* url, bool noEncode);
int ZCombineUrlWithPath(const char* relative, const char* basePath, CZString* url, bool noEncode);
