/*
 * Decodes a whole GIF file in Open and then serves single frames from memory. SetTime turns a time
 * into the index m_current, and GetFrameBits scales that frame to the texture size only when it
 * isn't the one already in m_bits. Open and Close both reset the complete object, so the loop and
 * play states have to be set after Open.
 */
#include "image/movie_buffer.h"

#include <algorithm>
#include <bit>

#include "core/aligned_block.h"
#include "core/paths.h"
#include "core/status.h"

namespace {

constexpr float kDefaultDelay = 0.1f;

// Delays count milliseconds. A frame without one lasts 0.1 seconds.
float GetDelay(const CZGifFrame& frame) {
    return frame.delay > 0 ? float(frame.delay) * 0.001f : kDefaultDelay;
}

// The smallest power of two that holds the size, limited to what every port supports.
int GetTextureSize(int size) {
    constexpr unsigned kLargest = 512;
    // A size of 300 gives 512, and so does 700, whose frame is then shrunk.
    return size > 0 ? int(std::min(std::bit_ceil(unsigned(size)), kLargest)) : 0;
}

// Maps pixel i of a row of size pixels to the nearest one in a row of sourceSize pixels.
int FindNearest(int i, int size, int sourceSize) {
    // Samples at pixel centres: 4 pixels taken from 3 get the indices 0, 1, 1, 2. The result stays
    // below sourceSize.
    return int((int64_t(i) * 2 + 1) * sourceSize / (2 * size));
}

}  // namespace

int CZMovieBuffer_GIF::Open(const char* path) {
    Close();
    int size = 0;
    CZBufferPtr data;
    if (ZFailed(ZReadWholeFile(path, &size, &data))) return kZFailed;
    if (ZDecodeGif(data.get(), size_t(size), &m_file) == 0) {
        m_file = {};
        return kZFailed;
    }
    m_frameWidth = GetTextureSize(m_file.width);
    m_frameHeight = GetTextureSize(m_file.height);
    for (const CZGifFrame& frame : m_file.frames) m_duration += GetDelay(frame);
    return kZDone;
}

int CZMovieBuffer_GIF::OpenMemory(int size, const uint8_t* data, int kind) {
    return kind == kZMovieGif ? kZNothingToDo : kZBadStream;
}

int CZMovieBuffer_GIF::OpenURL(const char* address) {
    return kZUnknownCommand;
}

void CZMovieBuffer_GIF::Close() {
    *this = CZMovieBuffer_GIF();
}

// The pointer holds until another frame is stretched or the buffer is closed.
const uint8_t* CZMovieBuffer_GIF::GetFrameBits() {
    if (!IsValid()) return nullptr;
    if (m_stretched != m_current) {
        StretchFrame(m_file.frames[m_current]);
        m_stretched = m_current;
    }
    return m_bits.data();
}

void CZMovieBuffer_GIF::StretchFrame(const CZGifFrame& frame) {
    m_bits.resize(size_t(m_frameWidth) * size_t(m_frameHeight) * 3);
    uint8_t* out = m_bits.data();
    for (int y = m_frameHeight - 1; y >= 0; --y) {
        const uint8_t* row = frame.GetRow(FindNearest(y, m_frameHeight, frame.height));
        for (int x = 0; x < m_frameWidth; ++x) {
            const CZGifColor color = frame.GetColor(row ? row[FindNearest(x, m_frameWidth, frame.width)] : 0);
            *out++ = color.b;
            *out++ = color.g;
            *out++ = color.r;
        }
    }
}

float CZMovieBuffer_GIF::GetTime() const {
    float time = 0;
    for (size_t i = 0; i < m_current; ++i) time += GetDelay(m_file.frames[i]);
    return time;
}

// With two frames of 100 ms, 0.15 selects frame 1, and GetTime then gives that frame's start, 0.1.
// Times past the end stay on the last frame; negative ones and NaN select the first.
void CZMovieBuffer_GIF::SetTime(float seconds) {
    const std::vector<CZGifFrame>& frames = m_file.frames;
    if (frames.empty()) return;
    m_current = 0;
    if (!(seconds > 0)) return;
    float end = GetDelay(frames[0]);
    while (end < seconds && m_current + 1 < frames.size()) end += GetDelay(frames[++m_current]);
}
