// Reads RIFF files chunk by chunk, from disk or from memory.
#pragma once

#include "platform/types.h"

using FOURCC = DWORD;
constexpr FOURCC mmioFOURCC(char a, char b, char c, char d) {
    return DWORD(BYTE(a)) | DWORD(BYTE(b)) << 8 | DWORD(BYTE(c)) << 16 | DWORD(BYTE(d)) << 24;
}

struct MMCKINFO {
    FOURCC ckid;         // the chunk's name
    DWORD cksize;        // the size of its data, as stored in the file
    FOURCC fccType;      // the form type of a RIFF chunk
    DWORD dwDataOffset;  // where the data starts in the file
};

using HMMIO = struct WaveFileHandle*;

using MMRESULT = UINT;
constexpr MMRESULT MMSYSERR_NOERROR = 0;
constexpr MMRESULT MMIOERR_CHUNKNOTFOUND = 265;

// Null when the file can't be opened. Memory is read in place and must outlive the handle.
HMMIO mmioOpen(const char* path);
HMMIO mmioOpen(const void* data, DWORD size);
MMRESULT mmioClose(HMMIO file);

// Enters a chunk and moves to its data; in a RIFF chunk, after the form type. Without a flag, enters the
// chunk at the current position. With one, searches for the next chunk named in ckid (MMIO_FINDCHUNK), or for
// a RIFF chunk of the form in fccType (MMIO_FINDRIFF), within the parent if there is one.
constexpr UINT MMIO_FINDCHUNK = 0x10;
constexpr UINT MMIO_FINDRIFF = 0x20;
MMRESULT mmioDescend(HMMIO file, MMCKINFO* chunk, const MMCKINFO* parent, UINT flags);
// Moves to the end of a chunk, including its padding.
MMRESULT mmioAscend(HMMIO file, const MMCKINFO* chunk);

// Returns the number of bytes read, which is smaller at the end of the file.
LONG mmioRead(HMMIO file, void* out, LONG size);
// Returns the new position, -1 on failure. The origin is SEEK_SET, SEEK_CUR or SEEK_END.
LONG mmioSeek(HMMIO file, LONG offset, int origin);
