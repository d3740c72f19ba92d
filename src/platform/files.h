// Files, named by the engine's path texts.
//
// A path may contain backslashes, a drive letter, and "|" in place of its colon. NativePath converts it to a
// path of this system. All functions of the platform that open files do this themselves, so callers pass
// their paths unchanged.
#pragma once

#include <cstdio>
#include <string>

#include "platform/types.h"

constexpr int MAX_PATH = 260;

std::string NativePath(const char* path);

// A C file stream, null when the file can't be opened.
FILE* OpenFileStream(const char* path, const char* mode);
// Closes a stream to a new file; isWhole tells whether all writing has succeeded. If it hasn't, or if closing
// fails because the disk is full, the file is deleted. Returns whether the file is complete.
bool CloseNewFile(FILE* file, const char* path, bool isWhole);
// True for folders too.
bool PathExists(const char* path);
bool IsPathReadableAndWritable(const char* path);
bool DeletePath(const char* path);
// Whether the process could make this folder its current one.
bool CanEnterFolder(const char* path);

// Copies a file; with failIfExists, fails if the target exists.
BOOL CopyFileA(const char* from, const char* to, BOOL failIfExists);
BOOL CreateDirectoryA(const char* path);
// Returns the length of the text, 0 on failure. If the buffer is too small, it isn't changed, and the result
// is the size needed, including the terminator.
DWORD GetCurrentDirectoryA(DWORD size, char* out);

const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(intptr_t(-1));

// Looks up a single path, to tell files from folders.
constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
struct WIN32_FIND_DATAA {
    DWORD dwFileAttributes;
};
HANDLE FindFirstFileA(const char* path, WIN32_FIND_DATAA* found);
BOOL FindClose(HANDLE search);

// Opens an existing file for reading, without locking it.
HANDLE CreateFileA(const char* path);
// Two handles refer to the same file when both values are equal.
struct BY_HANDLE_FILE_INFORMATION {
    uint64_t device;
    uint64_t fileIndex;
    bool operator==(const BY_HANDLE_FILE_INFORMATION&) const = default;
};
BOOL GetFileInformationByHandle(HANDLE file, BY_HANDLE_FILE_INFORMATION* information);
BOOL CloseHandle(HANDLE file);
