/*
 * Walks the chunks of a RIFF file whose bytes all lie in memory. Either form of mmioOpen makes a
 * handle with the bytes, their size and one position that starts at 0; descending, ascending,
 * reading and seeking all move that position. A caller descends into the RIFF chunk, passes it as
 * the parent when it looks for the chunks inside, and ascends to step past one. The caller owns
 * the handle until mmioClose deletes it.
 */
#include "platform/wave_file.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

#include "platform/files.h"

// A file is read as a whole when it is opened, so that both kinds are bytes in memory.
struct WaveFileHandle {
    // Filled only for a file from disk. It must not grow once data points into it.
    std::vector<BYTE> owned;
    const BYTE* data = nullptr;
    int64_t size = 0;
    int64_t position = 0;

    // With a size of 10 and a position of 8, a wish for 4 bytes copies 2 and returns 2.
    int64_t Read(void* out, int64_t wanted) {
        int64_t count = std::clamp<int64_t>(size - position, 0, wanted);
        if (count > 0) memcpy(out, data + position, size_t(count));
        position += count;
        return count;
    }
};

// Positions are reported in 32 bits.
static constexpr int64_t kMaxSize = INT32_MAX;

HMMIO mmioOpen(const char* path) {
    FILE* opened = OpenFileStream(path, "rb");
    if (!opened) return nullptr;
    auto file = std::make_unique<WaveFileHandle>();
    BYTE piece[16384];
    for (size_t size; (size = fread(piece, 1, sizeof piece, opened)) > 0;) {
        file->owned.insert(file->owned.end(), piece, piece + size);
        if (int64_t(file->owned.size()) > kMaxSize) break;
    }
    fclose(opened);
    if (int64_t(file->owned.size()) > kMaxSize) return nullptr;
    file->data = file->owned.data();
    file->size = int64_t(file->owned.size());
    return file.release();
}

HMMIO mmioOpen(const void* data, DWORD size) {
    if (!data || size > kMaxSize) return nullptr;
    auto file = std::make_unique<WaveFileHandle>();
    file->data = static_cast<const BYTE*>(data);
    file->size = size;
    return file.release();
}

MMRESULT mmioClose(HMMIO file) {
    delete file;
    return MMSYSERR_NOERROR;
}

// Where a chunk's data ends.
static int64_t GetEnd(const MMCKINFO& chunk) {
    return int64_t(chunk.dwDataOffset) + chunk.cksize;
}
static int64_t GetPaddedEnd(const MMCKINFO& chunk) {
    // Data of odd size has a padding byte: 5 bytes at offset 20 end at 25, and the next header
    // starts at 26.
    return GetEnd(chunk) + (chunk.cksize & 1);
}

MMRESULT mmioDescend(HMMIO file, MMCKINFO* chunk, const MMCKINFO* parent, UINT flags) {
    constexpr FOURCC kRiff = mmioFOURCC('R', 'I', 'F', 'F');
    constexpr FOURCC kList = mmioFOURCC('L', 'I', 'S', 'T');
    const int64_t start = file->position;
    const int64_t end = parent ? std::min(GetEnd(*parent), file->size) : file->size;

    for (;;) {
        // Read the header at the present position.
        MMCKINFO found = {};
        // A header takes 8 bytes. After a failed search the position is back at the start, so that
        // the caller can look for another chunk.
        if (file->position + 8 > end) {
            file->position = start;
            return MMIOERR_CHUNKNOTFOUND;
        }
        file->Read(&found.ckid, sizeof found.ckid);
        file->Read(&found.cksize, sizeof found.cksize);
        found.dwDataOffset = DWORD(file->position);
        if (found.ckid == kRiff || found.ckid == kList) file->Read(&found.fccType, sizeof found.fccType);

        // Enter it, or continue after it.
        const bool isWanted = flags & MMIO_FINDRIFF ? found.ckid == kRiff && found.fccType == chunk->fccType
                              : flags & MMIO_FINDCHUNK ? found.ckid == chunk->ckid
                                                       : true;
        if (isWanted) {
            *chunk = found;
            return MMSYSERR_NOERROR;
        }
        // The size counts from before the form type, so a list is skipped with all its contents.
        file->position = GetPaddedEnd(found);
    }
}

MMRESULT mmioAscend(HMMIO file, const MMCKINFO* chunk) {
    file->position = std::min(GetPaddedEnd(*chunk), file->size);
    return MMSYSERR_NOERROR;
}

LONG mmioRead(HMMIO file, void* out, LONG size) {
    // A negative size becomes 0, as the clamp in Read needs ordered bounds.
    return LONG(file->Read(out, std::max(size, 0)));
}

LONG mmioSeek(HMMIO file, LONG offset, int origin) {
    const int64_t from = origin == SEEK_CUR ? file->position : origin == SEEK_END ? file->size : 0;
    const int64_t target = from + offset;
    if (target < 0 || target > file->size) return -1;
    file->position = target;
    return LONG(target);
}
