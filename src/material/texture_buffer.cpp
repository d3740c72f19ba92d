/*
 * Fills a shared picture from a file, from memory or from finished pixels, and derives from it the
 * values that drawing asks for. The loaders decode into a CZDecodedPicture, move it in with
 * TakePicture(), settle the range of alpha, and end in FinishLoading(), which computes the colours
 * and so needs the pixels, size and type in place. Apart from this, the buffer keeps a texture id
 * and a use count for each kind of port and filtering; it creates and deletes no textures itself.
 */
#include "material/texture_buffer.h"

#include <algorithm>

#include "core/status.h"
#include "image/fallback_decoder.h"
#include "image/jpeg_codec.h"
#include "image/png_codec.h"
#include "platform/files.h"

namespace {

// A multiple of every number of channels: byte i of each such piece belongs to channel i % channels.
constexpr int kPieceSize = 48;

// Adds up each channel of a row of pixels.
void SumChannels(const uint8_t* bytes, size_t size, int channels, uint64_t sums[4]) {
    // Add up four pieces at a time in 16-bit sums, and empty these before they can overflow.
    constexpr size_t kStep = 4 * kPieceSize;
    // A step adds at most 4 * 255 = 1020 to a sum, so 65535 / 1020 = 64 steps fit: they reach
    // 65280 at most, while a 65th could reach 66300 and overflow.
    constexpr size_t kMostSteps = UINT16_MAX / (4 * UINT8_MAX);
    while (size >= kStep) {
        uint16_t partial[kPieceSize] = {};
        const size_t steps = std::min(size / kStep, kMostSteps);
        for (size_t step = 0; step < steps; ++step, bytes += kStep)
            for (int i = 0; i < kPieceSize; ++i)
                partial[i] = uint16_t(partial[i] + bytes[i] + bytes[i + kPieceSize] +
                                      bytes[i + 2 * kPieceSize] + bytes[i + 3 * kPieceSize]);
        // As the piece size is a multiple of the channels, position i has held the same channel in
        // all pieces.
        for (int i = 0; i < kPieceSize; ++i) sums[i % channels] += partial[i];
        size -= steps * kStep;
    }
    // Fewer than 192 bytes are left. They start at a whole pixel, so the index again gives the
    // channel.
    for (size_t i = 0; i < size; ++i) sums[i % size_t(channels)] += bytes[i];
}

// Converts the channels of a pixel to a colour. False for unknown types.
bool ColorFromChannels(int type, const float* c, CZColor* color) {
    switch (type) {
        case kZPixelRGB:
            *color = {c[0], c[1], c[2], 1};
            return true;
        case kZPixelRGBA:
            *color = {c[0], c[1], c[2], c[3]};
            return true;
        case kZPixelRed:
            *color = {c[0], 0, 0, 1};
            return true;
        case kZPixelGreen:
            *color = {0, c[0], 0, 1};
            return true;
        case kZPixelBlue:
            *color = {0, 0, c[0], 1};
            return true;
        case kZPixelAlpha:
            *color = {0, 0, 0, c[0]};
            return true;
        case kZPixelLuminance:
            *color = {c[0], c[0], c[0], 1};
            return true;
        case kZPixelLuminanceAlpha:
            *color = {c[0], c[0], c[0], c[1]};
            return true;
    }
    // The colour is left as it was, such as the white that ComputeAverageColor() sets beforehand.
    return false;
}

}  // namespace

void ZComputeAlphaRange(const uint8_t* pixels, int width, int height, int type, float* min, float* max) {
    *min = 1;
    *max = 1;
    if (!ZPixelTypeHasAlpha(type)) return;
    const size_t channels = size_t(ZPixelTypeChannelCount(type));
    const size_t size = pixels ? size_t(width) * size_t(height) * channels : 0;

    // Track the range of every byte in a piece; only the alphas are used.
    uint8_t lowest[kPieceSize], highest[kPieceSize];
    // Start at the opposite ends, so that the first byte replaces both. Positions that no byte
    // reaches keep these values, which can't narrow or widen the result below.
    std::fill_n(lowest, kPieceSize, uint8_t(255));
    std::fill_n(highest, kPieceSize, uint8_t(0));
    size_t next = 0;
    for (; next + kPieceSize <= size; next += kPieceSize) {
        for (size_t i = 0; i < kPieceSize; ++i) {
            const uint8_t byte = pixels[next + i];
            lowest[i] = byte < lowest[i] ? byte : lowest[i];
            highest[i] = byte > highest[i] ? byte : highest[i];
        }
    }
    // The rest begins where a piece would, so i still matches the channel.
    for (size_t i = 0; next < size; ++next, ++i) {
        lowest[i] = std::min(lowest[i], pixels[next]);
        highest[i] = std::max(highest[i], pixels[next]);
    }
    uint8_t low = 255, high = 0;
    // Alpha is the last channel of a pixel: positions 3, 7 and so on to 47 for RGBA, every second
    // one for luminance with alpha, and all of them for alpha alone.
    for (size_t i = channels - 1; i < kPieceSize; i += channels) {
        low = std::min(low, lowest[i]);
        high = std::max(high, highest[i]);
    }
    *min = float(low) / 255;
    *max = float(high) / 255;
}

void CZTextureBuffer::Clear() {
    m_name.Clear();
    m_minAlpha = 1;
    m_maxAlpha = 1;
    m_averageColor = {1, 1, 1, 1};
    m_borderColor = {1, 1, 1, 1};
    // This only forgets the ids. The textures themselves stay with their port until someone
    // deletes them there.
    std::fill_n(m_textureIds, 4, -1);
    std::fill_n(m_useCounts, 4, 0);
    m_keptBytes = {};
    CZImageBuffer::Clear();
}

// ---- Loading

int CZTextureBuffer::LoadFile(const char* name, const char* path) {
    if (path) {
        CZDecodedPicture picture;
        // The order matters: the next decoder is tried only when the one before has failed.
        if (!ZFailed(ZDecodeJPEGFile(path, &picture)) || !ZFailed(ZDecodePNGFile(path, &picture))) {
            TakePicture(&picture);
            ZComputeAlphaRange(m_pixels.get(), m_width, m_height, m_type, &m_minAlpha, &m_maxAlpha);
        } else {
            CZString trimmed;
            trimmed.SetPathTrimmed(path, false);
            // This decoder reports the range of alpha itself. If it fails too, the return comes
            // before TakePicture() and FinishLoading(), so the earlier pixels and name stay.
            const int status = ZDecodeGdiplusFile(trimmed.c_str(), &picture, &m_minAlpha, &m_maxAlpha);
            if (ZFailed(status)) return status;
            TakePicture(&picture);
        }
    }
    FinishLoading(name);
    return kZDone;
}

int CZTextureBuffer::LoadMemory(const char* name, const uint8_t* data, size_t size, bool keepBytes) {
    constexpr size_t kSmallestFile = 8;
    if (!data || size < kSmallestFile) return kZFailed;

    CZDecodedPicture picture;
    // Without a name, the JPEG and PNG decoders are skipped and the system's decoder gets the data
    // directly.
    if (name && (!ZFailed(ZDecodeJPEGMemory(data, size, &picture)) ||
                 !ZFailed(ZDecodePNGMemory(data, size, &picture)))) {
        TakePicture(&picture);
        ZComputeAlphaRange(m_pixels.get(), m_width, m_height, m_type, &m_minAlpha, &m_maxAlpha);
    } else {
        const int status = ZDecodeGdiplusStream(data, size, &picture, &m_minAlpha, &m_maxAlpha);
        if (ZFailed(status)) return status;
        TakePicture(&picture);
    }
    FinishLoading(name);

    // A copy, made only after decoding has succeeded; the caller's memory isn't needed afterwards.
    if (keepBytes) m_keptBytes.assign(data, data + size);
    return kZDone;
}

// Takes over the pixels. The range of alpha is believed as given, not measured, so it has to fit
// them.
void CZTextureBuffer::SetPixels(const char* name, CZBufferPtr pixels, int width, int height, int type,
                                float minAlpha, float maxAlpha) {
    m_pixels = std::move(pixels);
    m_width = width;
    m_height = height;
    m_type = type;
    m_minAlpha = minAlpha;
    m_maxAlpha = maxAlpha;
    FinishLoading(name);
}

void CZTextureBuffer::TakePicture(CZDecodedPicture* picture) {
    m_pixels = std::move(picture->pixels);
    m_width = picture->width;
    m_height = picture->height;
    m_type = picture->type;
}

void CZTextureBuffer::FinishLoading(const char* name) {
    SetName(name);
    ComputeAverageColor();
    ComputeFirstPixelColor();
    m_loaded = true;
}

void CZTextureBuffer::SetName(const char* name) {
    m_name = name ? name : "";
}

// ---- Colours

void CZTextureBuffer::ComputeAverageColor() {
    m_averageColor = {1, 1, 1, 1};
    const int channels = ZPixelTypeChannelCount(m_type);
    if (!m_pixels || channels < 0 || m_width <= 0 || m_height <= 0) return;

    uint64_t sums[4] = {};
    const size_t count = size_t(m_width) * size_t(m_height);
    SumChannels(m_pixels.get(), count * size_t(channels), channels, sums);
    float means[4];
    // Scales to 0 to 1: two luminance pixels of 0 and 255 add up to 255, divided by 255 * 2 gives
    // 0.5. Transparent pixels count as much as opaque ones.
    for (int i = 0; i < 4; ++i) means[i] = float(double(sums[i]) / (255.0 * double(count)));
    ColorFromChannels(m_type, means, &m_averageColor);
}

void CZTextureBuffer::ComputeFirstPixelColor() {
    if (!m_pixels || m_type < kZPixelRGB) {
        m_borderColor = {1, 1, 1, 1};
        return;
    }
    float channels[4] = {};
    // Reads just the first pixel, so a byte of 51 becomes 0.2.
    for (int i = 0; i < ZPixelTypeChannelCount(m_type); ++i) channels[i] = float(m_pixels[i]) / 255;
    ColorFromChannels(m_type, channels, &m_borderColor);
}

// ---- Textures

int CZTextureBuffer::GetTextureId(bool hardware, bool mipMapped) const {
    // Hardware textures are at 0 and 1, software ones at 2 and 3, the odd ones with mipmaps.
    return m_textureIds[ZGetTextureKey(hardware, mipMapped)];
}

int CZTextureBuffer::SetTextureId(bool hardware, bool mipMapped, int id) {
    return m_textureIds[ZGetTextureKey(hardware, mipMapped)] = id;
}

bool CZTextureBuffer::HasTextureId(bool hardware, bool mipMapped) const {
    return GetTextureId(hardware, mipMapped) != -1;
}

int CZTextureBuffer::AddTextureUse(bool hardware, bool mipMapped) {
    return ++m_useCounts[ZGetTextureKey(hardware, mipMapped)];
}

int CZTextureBuffer::ReleaseTextureUse(bool hardware, bool mipMapped) {
    const int key = ZGetTextureKey(hardware, mipMapped);
    // The last release also forgets the id, so a caller that has to delete the texture must get
    // its id before this call. Each release needs an earlier AddTextureUse(), or the count goes
    // below 0.
    if (m_useCounts[key] == 1) m_textureIds[key] = -1;
    return --m_useCounts[key];
}

// ---- The file

bool CZTextureBuffer::GetFileBytes(const uint8_t** data, size_t* size) const {
    // The outputs aren't touched in this case. Otherwise they point into the buffer, and last only
    // until the kept bytes are replaced or cleared.
    if (m_keptBytes.empty()) return false;
    *data = m_keptBytes.data();
    *size = m_keptBytes.size();
    return true;
}

int CZTextureBuffer::WriteFile(const char* path, int level) const {
    const uint8_t* data = nullptr;
    size_t size = 0;
    // Kept bytes are written unchanged and level is ignored; it only matters when the pixels have
    // to be encoded again.
    if (!GetFileBytes(&data, &size)) return SaveFile(path, level);

    FILE* file = OpenFileStream(path, "wb");
    if (!file) return kZFailed;
    // CloseNewFile() is told whether all bytes were written, so a short write also ends in
    // kZFailed.
    return CloseNewFile(file, path, fwrite(data, 1, size, file) == size) ? kZDone : kZFailed;
}
