// Files, named by the engine's path texts.
//
// A path may hold backslashes, a drive letter and "|" in place of its colon.
// NativePath turns it into a path of this system; every function here, and every
// other one of the platform that opens a file, does that just before the file is
// touched, so callers hand their texts over as they are.
#pragma once

#include <cstdio>
#include <string>

#include "platform/types.h"

constexpr int MAX_PATH = 260;

std::string NativePath(const char* path);

// A C file stream, null when the file can't be opened.
FILE* OpenFileStream(const char* path, const char* mode);
// Closes a stream that wrote a new file. One that isn't whole, as when the disk is full, is deleted. Answers
// whether it is whole.
bool CloseNewFile(FILE* file, const char* path, bool isWhole);
// True for folders too.
bool PathExists(const char* path);
bool IsPathReadableAndWritable(const char* path);
bool DeletePath(const char* path);
// Tells whether the process could make this folder its current one.
bool CanEnterFolder(const char* path);

// Copies a file; with failIfExists an existing target is left alone and the copy fails.
BOOL CopyFileA(const char* from, const char* to, BOOL failIfExists);
BOOL CreateDirectoryA(const char* path);
// Answers the length of the text, 0 on failure. A buffer that is too small stays
// as it is, and the answer is the size needed, the end included.
DWORD GetCurrentDirectoryA(DWORD size, char* out);

const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(intptr_t(-1));

// Looks one path up, to tell files from folders.
constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
struct WIN32_FIND_DATAA {
    DWORD dwFileAttributes;
};
HANDLE FindFirstFileA(const char* path, WIN32_FIND_DATAA* found);
BOOL FindClose(HANDLE search);

// Opens an existing file for reading, without locking it.
HANDLE CreateFileA(const char* path);
// Two paths name one file when all of this agrees.
struct BY_HANDLE_FILE_INFORMATION {
    uint64_t device;
    uint64_t fileIndex;
    bool operator==(const BY_HANDLE_FILE_INFORMATION&) const = default;
};
BOOL GetFileInformationByHandle(HANDLE file, BY_HANDLE_FILE_INFORMATION* information);
BOOL CloseHandle(HANDLE file);
