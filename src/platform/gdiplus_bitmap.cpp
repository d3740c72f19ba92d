/*
 * Decodes picture files and streams with gdk-pixbuf into pixel buffers of 24 or 32 bits, and lends
 * those buffers out, converted if needed. FromFile and FromStream first find the size of the data,
 * then feed it in pieces to a CZPictureReader, whose Finish closes the decoder and copies the
 * result into a bitmap from Create. A set of tokens shared by the whole process acts as the
 * switch: while it is empty, loading, creating and locking fail. Pixels are stored blue first,
 * while gdk-pixbuf delivers red first.
 */
#include <cstring>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <new>
#include <set>

#include "platform/com/stream.h"
#include "platform/files.h"
#include "platform/gdiplus.h"
#include "platform/gdiplus_state.h"
#include "platform/text.h"

// ---- Start and stop

static std::set<uintptr_t>& GetTokens() {
    // Being local, the set is constructed at its first use, so calls from other static
    // initialisers find it ready.
    static std::set<uintptr_t> tokens;
    return tokens;
}

bool IsGdiplusRunning() {
    return !GetTokens().empty();
}

bool GdiplusStartup(int version, uintptr_t* token) {
    static uintptr_t last = 0;
    if (version != 1 || !token) return false;
    *token = ++last;
    GetTokens().insert(*token);
    return true;
}

void GdiplusShutdown(uintptr_t token) {
    // Erasing an unknown token does nothing, so a repeated shutdown can't cancel someone else's
    // start.
    GetTokens().erase(token);
}

// ---- Reading pictures

// More pixels than any real picture has, but a damaged header may claim more.
static constexpr int64_t kMaxPixels = int64_t(1) << 28;
// Large pictures must have enough data: at the highest compression, one byte gives 1032, each with eight
// pixels in two colours. Smaller pictures may be blank pages, which take almost no space.
static constexpr int64_t kMaxBlankPixels = 16'000'000;
// This makes 8256 pixels per byte: a picture of 20,000,000 pixels is refused if the file has fewer
// than 2422 bytes.
static constexpr int64_t kMaxPixelsPerByte = 1032 * 8;

// Passes a picture's bytes to the decoder. The available part of a truncated file is kept.
class CZPictureReader {
public:
    explicit CZPictureReader(int64_t fileSize) : m_loader(gdk_pixbuf_loader_new()), m_fileSize(fileSize) {
        auto checkSize = [](GdkPixbufLoader* loader, int width, int height, void* self) {
            const int64_t pixels = int64_t(width) * height;
            const int64_t fileSize = static_cast<CZPictureReader*>(self)->m_fileSize;
            // A size of 0 stops the decoder.
            if (pixels > kMaxPixels || (pixels > kMaxBlankPixels && pixels / kMaxPixelsPerByte > fileSize))
                gdk_pixbuf_loader_set_size(loader, 0, 0);
        };
        // The signal arrives once the header has been read, which allows the size to be refused
        // before the pixels are decoded. The plus sign turns the lambda into a plain function
        // pointer, so it can't capture and gets the reader as its last argument.
        g_signal_connect(m_loader, "size-prepared", G_CALLBACK(+checkSize), this);
    }
    ~CZPictureReader() {
        // A loader must be closed before its last reference goes. This covers a reader that is
        // destroyed without Finish.
        if (!m_closed) gdk_pixbuf_loader_close(m_loader, nullptr);
        g_object_unref(m_loader);
    }
    // A copy would release the same loader twice, and the signal would still point to the first
    // reader.
    CZPictureReader(const CZPictureReader&) = delete;
    CZPictureReader& operator=(const CZPictureReader&) = delete;

    // Returns false when the decoder needs no more data.
    bool Add(const void* data, size_t size) {
        return gdk_pixbuf_loader_write(m_loader, static_cast<const guchar*>(data), size, nullptr);
    }
    std::unique_ptr<CZGdiplusBitmap> Finish();

private:
    GdkPixbufLoader* m_loader;
    int64_t m_fileSize;
    bool m_closed = false;
};

std::unique_ptr<CZGdiplusBitmap> CZPictureReader::Finish() {
    // The result is ignored on purpose: closing reports an error for a truncated file, but the
    // part decoded so far may still be available.
    gdk_pixbuf_loader_close(m_loader, nullptr);
    m_closed = true;
    // The picture belongs to the loader, so it isn't released here and must be copied before the
    // reader is destroyed.
    const GdkPixbuf* picture = gdk_pixbuf_loader_get_pixbuf(m_loader);
    if (!picture || gdk_pixbuf_get_bits_per_sample(picture) != 8) return nullptr;

    const int width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture);
    const int stride = gdk_pixbuf_get_rowstride(picture), channels = gdk_pixbuf_get_n_channels(picture);
    const uint8_t* pixels = gdk_pixbuf_read_pixels(picture);

    // Several decoders add an alpha channel to opaque pictures, so check whether any pixel uses it.
    bool hasAlpha = false;
    // Pictures with 3 channels skip the search, and it ends after the first row with a pixel that
    // isn't opaque.
    for (int y = 0; channels == 4 && !hasAlpha && y < height; y++) {
        const uint8_t* row = pixels + size_t(y) * size_t(stride);
        for (int x = 0; x < width; x++) hasAlpha |= row[x * 4 + 3] != 255;
    }

    auto bitmap = CZGdiplusBitmap::Create(
        width, height, hasAlpha ? EZGdiplusPixelFormat::kZARGB32 : EZGdiplusPixelFormat::kZRGB24);
    if (!bitmap) return nullptr;
    const int size = hasAlpha ? 4 : 3;
    for (int y = 0; y < height; y++) {
        const uint8_t* from = pixels + size_t(y) * size_t(stride);
        uint8_t* to = &bitmap->m_pixels[size_t(y) * size_t(bitmap->m_stride)];
        // The two steps differ when an unused alpha channel is dropped: 4 bytes are read and 3
        // written.
        for (int x = 0; x < width; x++, from += channels, to += size) {
            to[0] = from[2];
            to[1] = from[1];
            to[2] = from[0];
            if (hasAlpha) to[3] = from[3];
        }
    }
    return bitmap;
}

std::unique_ptr<CZGdiplusBitmap> CZGdiplusBitmap::FromFile(const char16_t* path) {
    if (!IsGdiplusRunning() || !path) return nullptr;
    FILE* file = OpenFileStream(ToCodePage(path).c_str(), "rb");
    if (!file) return nullptr;

    fseek(file, 0, SEEK_END);
    // The reader needs the full size in advance for its check, hence the trip to the end and back.
    CZPictureReader reader(ftell(file));
    rewind(file);
    uint8_t piece[16384];
    // Ends at the end of the file, on a read error, or when the decoder takes no more. Finish then
    // decides whether there is a picture.
    for (size_t size; (size = fread(piece, 1, sizeof piece, file)) > 0 && reader.Add(piece, size);) {
    }
    fclose(file);
    return reader.Finish();
}

std::unique_ptr<CZGdiplusBitmap> CZGdiplusBitmap::FromStream(IStream* stream) {
    uint64_t streamSize = 0;
    // Seeking to the end gives the size. Reading then starts at the beginning, wherever the caller
    // had left the stream.
    if (!IsGdiplusRunning() || !stream || FAILED(stream->Seek(0, STREAM_SEEK_END, &streamSize)) ||
        FAILED(stream->Seek(0, STREAM_SEEK_SET, nullptr)))
        return nullptr;

    CZPictureReader reader{int64_t(streamSize)};
    uint8_t piece[16384];
    for (ULONG size = 0; SUCCEEDED(stream->Read(piece, sizeof piece, &size)) && size > 0;) {
        if (!reader.Add(piece, size)) break;
    }
    return reader.Finish();
}

// ---- Pixels

static int GetPixelSize(EZGdiplusPixelFormat format) {
    return format == EZGdiplusPixelFormat::kZARGB32 ? 4 : 3;
}
// Rows are padded to 4 bytes.
static int GetStride(int width, EZGdiplusPixelFormat format) {
    // For 5 pixels of 24 bits: (15 + 3) & ~3 = 16 bytes. The limit in Create keeps the product
    // within an int, at most 4 * 2^28.
    return (width * GetPixelSize(format) + 3) & ~3;
}

// m_pixels is sized from m_stride, so m_stride has to stay declared before it. The vector starts
// zeroed, which makes the picture transparent black.
CZGdiplusBitmap::CZGdiplusBitmap(int width, int height, EZGdiplusPixelFormat format)
    : m_width(width),
      m_height(height),
      m_stride(GetStride(width, format)),
      m_format(format),
      m_pixels(size_t(m_stride) * size_t(height)) {}

CZGdiplusBitmap::~CZGdiplusBitmap() = default;

std::unique_ptr<CZGdiplusBitmap> CZGdiplusBitmap::Create(int width, int height, EZGdiplusPixelFormat format) {
    if (!IsGdiplusRunning() || width <= 0 || height <= 0 || int64_t(width) * height > kMaxPixels)
        return nullptr;
    try {
        // The constructor is private, so std::make_unique can't be used.
        return std::unique_ptr<CZGdiplusBitmap>(new CZGdiplusBitmap(width, height, format));
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

unsigned CZGdiplusBitmap::GetFlags() const {
    return m_format == EZGdiplusPixelFormat::kZARGB32 ? kZGdiplusImageHasAlpha : 0;
}

bool CZGdiplusBitmap::LockBits(EZGdiplusPixelFormat format, LockedBits* out) {
    if (!IsGdiplusRunning()) return false;
    *out = {m_width, m_height, m_stride, m_pixels.data()};
    // In the picture's own format the caller gets the real pixels without a copy, so a later Fill
    // shows through the pointer.
    if (format == m_format) return true;

    // Convert into a copy; a picture without alpha is opaque.
    const int stride = GetStride(m_width, format);
    const int fromSize = GetPixelSize(m_format), toSize = GetPixelSize(format);
    // Filling with 255 first sets the alpha bytes, as the loop copies just the three colour bytes.
    // In the other direction, alpha is dropped.
    m_converted.assign(size_t(stride) * size_t(m_height), 255);
    for (int y = 0; y < m_height; y++) {
        const uint8_t* from = &m_pixels[size_t(y) * size_t(m_stride)];
        uint8_t* to = &m_converted[size_t(y) * size_t(stride)];
        for (int x = 0; x < m_width; x++) memcpy(to + x * toSize, from + x * fromSize, 3);
    }
    out->stride = stride;
    out->pixels = m_converted.data();
    return true;
}

void CZGdiplusBitmap::UnlockBits() {
    // Ends the validity of pointers from a converting LockBits; those into the picture itself are
    // not affected.
    m_converted = {};
}

void CZGdiplusBitmap::Fill(uint32_t color) {
    // Splits the colour into the order in memory: 0x80FF0000 becomes 00, 00, FF, 80. Pictures of
    // 24 bits take the first three bytes and ignore alpha. Pixels are replaced, not blended.
    const uint8_t bytes[4] = {uint8_t(color), uint8_t(color >> 8), uint8_t(color >> 16),
                              uint8_t(color >> 24)};
    const int size = GetPixelSize(m_format);
    for (int y = 0; y < m_height; y++) {
        uint8_t* row = &m_pixels[size_t(y) * size_t(m_stride)];
        for (int x = 0; x < m_width; x++) memcpy(row + x * size, bytes, size_t(size));
    }
}
