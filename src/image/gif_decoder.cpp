#include "image/gif_decoder.h"

#include <algorithm>
#include <cstring>

namespace {

// Reads the file sequentially. Past the end, all bytes are zero.
class Cursor {
public:
    Cursor(const uint8_t* data, size_t size) : m_next(data), m_end(data + size) {}

    bool IsAtEnd() const { return m_next == m_end; }
    int ReadByte() { return IsAtEnd() ? 0 : *m_next++; }
    int ReadWord() {
        const int low = ReadByte();
        return low | ReadByte() << 8;
    }
    // Reads up to size bytes.
    std::pair<const uint8_t*, const uint8_t*> Take(size_t size) {
        const uint8_t* first = m_next;
        m_next += std::min(size, size_t(m_end - m_next));
        return {first, m_next};
    }

private:
    const uint8_t* m_next;
    const uint8_t* m_end;
};

int GetColorCount(int packed) {
    return 2 << (packed & 7);
}

std::vector<CZGifColor> ReadPalette(Cursor* cursor, int count) {
    std::vector<CZGifColor> palette;
    palette.resize(size_t(count));
    for (CZGifColor& color : palette) {
        color.r = uint8_t(cursor->ReadByte());
        color.g = uint8_t(cursor->ReadByte());
        color.b = uint8_t(cursor->ReadByte());
    }
    return palette;
}

// Joins the pieces of a block. Each piece follows its length; a length of 0 ends the block.
std::vector<uint8_t> ReadSubBlocks(Cursor* cursor) {
    std::vector<uint8_t> data;
    while (const int length = cursor->ReadByte()) {
        const auto [first, last] = cursor->Take(size_t(length));
        data.insert(data.end(), first, last);
    }
    return data;
}

// Unpacks up to limit indices. False when the data is broken or ends too early.
bool DecodeLzw(const std::vector<uint8_t>& data, int codeSize, size_t limit, std::vector<uint8_t>* out) {
    constexpr int kLargestWidth = 12;
    constexpr int kTableSize = 1 << kLargestWidth;
    if (codeSize < 1 || codeSize > 8) return false;
    const int clearCode = 1 << codeSize;
    const int endCode = clearCode + 1;

    // Each entry is the string of an earlier one with one more index at its end.
    struct Entry {
        int16_t previous;
        int16_t length;
        uint8_t last;
        uint8_t first;
    };
    Entry table[kTableSize];
    for (int i = 0; i < clearCode; ++i) table[i] = {-1, 1, uint8_t(i), uint8_t(i)};

    int width = codeSize + 1, nextFree = clearCode + 2, previous = -1;
    uint32_t bits = 0;
    int bitCount = 0;
    size_t nextByte = 0;
    while (out->size() < limit) {
        // The next code, lowest bits first.
        for (; bitCount < width; bitCount += 8) {
            if (nextByte == data.size()) return false;
            bits |= uint32_t(data[nextByte++]) << bitCount;
        }
        const int code = int(bits & ((1u << width) - 1));
        bits >>= width;
        bitCount -= width;

        if (code == endCode) return true;
        if (code == clearCode) {
            width = codeSize + 1;
            nextFree = clearCode + 2;
            previous = -1;
            continue;
        }

        // A code that isn't in the table yet means the previous string followed by its own first index.
        if (previous < 0 && code > clearCode) return false;
        const bool isNew = code >= nextFree;
        const Entry& string = table[isNew ? previous : code];
        const size_t start = out->size(), length = size_t(string.length) + (isNew ? 1 : 0);
        out->resize(start + length);
        uint8_t* next = out->data() + start + length;
        if (isNew) *--next = string.first;
        for (int entry = isNew ? previous : code; entry >= 0; entry = table[entry].previous)
            *--next = table[entry].last;

        // When the table is full, it stays in use unchanged.
        if (previous >= 0 && nextFree < kTableSize) {
            table[nextFree++] = {int16_t(previous), int16_t(table[previous].length + 1), string.first,
                                 table[previous].first};
            if (nextFree == 1 << width && width < kLargestWidth) ++width;
        }
        previous = isNew ? nextFree - 1 : code;
    }
    out->resize(limit);
    return true;
}

}  // namespace

const uint8_t* CZGifFrame::GetRow(int y) const {
    int place = y;
    if (interlaced) {
        // Interlaced rows: every eighth one first, then those halfway between, and so on.
        constexpr int kPasses[][2] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
        place = 0;
        for (const auto& [first, step] : kPasses) {
            if (y % step == first) {
                place += y / step;
                break;
            }
            if (height > first) place += (height - first + step - 1) / step;
        }
    }
    const size_t start = size_t(place) * size_t(width);
    return start + size_t(width) <= indices.size() ? &indices[start] : nullptr;
}

int ZDecodeGif(const uint8_t* data, size_t size, CZGifFile* file) {
    constexpr size_t kSignatureSize = 6;
    if (size < kSignatureSize || data[0] != 'G' || data[1] != 'I') return 0;
    Cursor cursor(data + kSignatureSize, size - kSignatureSize);

    // The screen, and the palette for all frames without one of their own; greys if the file has none.
    constexpr int kHasPalette = 0x80, kIsInterlaced = 0x40;
    file->width = cursor.ReadWord();
    file->height = cursor.ReadWord();
    const int screenFlags = cursor.ReadByte();
    cursor.Take(2);
    std::vector<CZGifColor> palette;
    if (screenFlags & kHasPalette) {
        palette = ReadPalette(&cursor, GetColorCount(screenFlags));
    } else {
        for (int i = 0; i < GetColorCount(screenFlags); ++i)
            palette.push_back({uint8_t(i), uint8_t(i), uint8_t(i)});
    }

    // Limit the memory for all frames: a small file can unpack to any amount of one colour.
    size_t room = size_t(1) << 30;
    int delay = 0;
    while (!cursor.IsAtEnd()) {
        const int block = cursor.ReadByte();
        if (block == ';') break;
        if (block == '!') {
            // Of the extension blocks, only the control block of the next frame is used.
            constexpr int kControlLabel = 0xF9;
            const int label = cursor.ReadByte();
            const std::vector<uint8_t> contents = ReadSubBlocks(&cursor);
            if (label == kControlLabel && contents.size() >= 4) delay = (contents[1] | contents[2] << 8) * 10;
        } else if (block == ',') {
            CZGifFrame frame;
            cursor.Take(4);
            frame.width = cursor.ReadWord();
            frame.height = cursor.ReadWord();
            const int flags = cursor.ReadByte();
            frame.interlaced = (flags & kIsInterlaced) != 0;
            frame.delay = delay;
            delay = 0;
            frame.palette = flags & kHasPalette ? ReadPalette(&cursor, GetColorCount(flags)) : palette;
            const int codeSize = cursor.ReadByte();
            const size_t pixels = size_t(frame.width) * size_t(frame.height);
            const size_t limit = std::min(pixels, room);
            if (DecodeLzw(ReadSubBlocks(&cursor), codeSize, limit, &frame.indices) && pixels > 0) {
                frame.indices.shrink_to_fit();
                room -= frame.indices.size();
                file->frames.push_back(std::move(frame));
            }
        }
    }
    return int(file->frames.size());
}
