// The library reports errors by a jump back to the last setjmp, which skips destructors. So each step that
// calls the library is a separate function without local objects that have destructors, and all state is in
// the surrounding object.
#include "image/png_codec.h"

#include <cstdio>
#include <cstring>
#include <png.h>
#include <vector>

#include "core/status.h"
#include "image/image_buffer.h"
#include "image/packed_bytes.h"
#include "platform/files.h"

namespace {

constexpr size_t kSignatureSize = 8;

// The library requires that this doesn't return. The jump lands in the setjmp of the step that is
// running, which then returns kZFailed; the message is dropped.
[[noreturn]] void OnError(png_structp png, png_const_charp) {
    png_longjmp(png, 1);
}

void OnWarning(png_structp, png_const_charp) {}

// Call SetFile or SetMemory first, then ReadHeader, and ReadRows last. The getters describe the
// converted picture only after ReadHeader has succeeded. SetMemory hands the object's own address
// to the library, so a Reader must not move afterwards.
class Reader {
public:
    Reader()
        : m_png(png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, OnError, OnWarning)),
          m_info(m_png ? png_create_info_struct(m_png) : nullptr) {}
    ~Reader() { png_destroy_read_struct(&m_png, &m_info, nullptr); }

    void SetFile(FILE* file) {
        // When the library couldn't be set up, m_info is null as well, and ReadHeader reports the
        // failure.
        if (!m_png) return;
        png_init_io(m_png, file);
        // The caller has already read the signature from the file, so the library must not look
        // for it again.
        png_set_sig_bytes(m_png, int(kSignatureSize));
    }
    // Keeps only the pointer, so the data must outlive the reading. Here the library reads the
    // signature itself, from offset 0.
    void SetMemory(const uint8_t* data, size_t size) {
        m_data = data;
        m_size = size;
        if (m_png) png_set_read_fn(m_png, this, ReadMemory);
    }

    // The size of the whole file reveals headers that claim too much.
    int ReadHeader(size_t fileSize);
    int ReadRows(uint8_t** rows);

    // Tells data that ends too early from other errors. Only ReadMemory sets it, so a file that is
    // cut short gives kZFailed.
    bool IsPastEnd() const { return m_pastEnd; }
    int GetWidth() const { return int(png_get_image_width(m_png, m_info)); }
    int GetHeight() const { return int(png_get_image_height(m_png, m_info)); }
    bool HasAlpha() const { return png_get_color_type(m_png, m_info) == PNG_COLOR_TYPE_RGB_ALPHA; }
    size_t GetRowSize() const { return png_get_rowbytes(m_png, m_info); }

private:
    static void ReadMemory(png_structp png, png_bytep out, size_t count);

    png_structp m_png;
    png_infop m_info;
    const uint8_t* m_data = nullptr;
    size_t m_size = 0;
    size_t m_next = 0;
    bool m_pastEnd = false;
};

void Reader::ReadMemory(png_structp png, png_bytep out, size_t count) {
    auto* reader = static_cast<Reader*>(png_get_io_ptr(png));
    // m_next never exceeds m_size, so the difference can't wrap, whereas m_next + count could.
    if (count > reader->m_size - reader->m_next) {
        // This has to come before png_error, which doesn't return.
        reader->m_pastEnd = true;
        png_error(png, "past the end");
    }
    memcpy(out, reader->m_data + reader->m_next, count);
    reader->m_next += count;
}

int Reader::ReadHeader(size_t fileSize) {
    // A null m_info also covers a null m_png, which png_jmpbuf couldn't take.
    if (!m_info || setjmp(png_jmpbuf(m_png))) return kZFailed;
    png_read_info(m_png, m_info);
    // The row size is still that of the stored format here. A picture of 1000 x 1000 pixels with 3
    // bytes each has 3000000 bytes, so a file of fewer than 2906 bytes can't hold it and is
    // refused before any pixels are allocated.
    const size_t stored = png_get_rowbytes(m_png, m_info) * png_get_image_height(m_png, m_info);
    const int64_t pixelCount = int64_t(GetWidth()) * GetHeight();
    if (stored / kZTightestPacking > fileSize || pixelCount > kZMostPixels) return kZFailed;

    // Eight bits a channel, colours in place of palette entries and greys, alpha in place of a
    // transparent colour.
    const int colorType = png_get_color_type(m_png, m_info);
    const int bitDepth = png_get_bit_depth(m_png, m_info);
    if (colorType == PNG_COLOR_TYPE_PALETTE) png_set_palette_to_rgb(m_png);
    if (colorType == PNG_COLOR_TYPE_GRAY && bitDepth < 8) png_set_expand_gray_1_2_4_to_8(m_png);
    // This adds an alpha channel, so a palette picture with transparent entries ends up as RGBA.
    if (png_get_valid(m_png, m_info, PNG_INFO_tRNS)) png_set_tRNS_to_alpha(m_png);
    if (bitDepth == 16) png_set_strip_16(m_png);
    if (bitDepth < 8) png_set_packing(m_png);
    if (colorType == PNG_COLOR_TYPE_GRAY || colorType == PNG_COLOR_TYPE_GRAY_ALPHA)
        png_set_gray_to_rgb(m_png);
    // Has to be requested before png_read_update_info, so that png_read_image merges the passes of
    // an interlaced picture.
    png_set_interlace_handling(m_png);
    // From here on the getters return the converted format, from which Decode computes its buffer.
    png_read_update_info(m_png, m_info);

    const int result = png_get_color_type(m_png, m_info);
    const bool usable = png_get_bit_depth(m_png, m_info) == 8 &&
                        (result == PNG_COLOR_TYPE_RGB || result == PNG_COLOR_TYPE_RGB_ALPHA);
    return usable ? kZDone : kZFailed;
}

// Needs GetHeight() pointers, each to GetRowSize() bytes. It sets its own jump target, because the
// one in ReadHeader became invalid when that function returned.
int Reader::ReadRows(uint8_t** rows) {
    if (setjmp(png_jmpbuf(m_png))) return kZFailed;
    png_read_image(m_png, rows);
    // Reads on to the closing chunk, so data that stops right after the last row still fails.
    png_read_end(m_png, m_info);
    return kZDone;
}

// Owns the pixels and the row pointers outside the functions that the library jumps out of, so
// they are freed on failure too. The picture is assigned only on success.
int Decode(Reader* reader, size_t fileSize, CZDecodedPicture* picture) {
    if (ZFailed(reader->ReadHeader(fileSize))) return reader->IsPastEnd() ? kZReadPastEnd : kZFailed;

    // The top row is the last one of the buffer.
    const int height = reader->GetHeight();
    const size_t rowSize = reader->GetRowSize();
    CZBufferPtr pixels = ZAllocBuffer(rowSize * size_t(height));
    std::vector<uint8_t*> rows;
    rows.reserve(size_t(height));
    // The library fills rows[0] first, with the top row. For a height of 3, the pointers are at 2,
    // 1 and 0 row sizes.
    for (int row = height - 1; row >= 0; --row) rows.push_back(pixels.get() + rowSize * size_t(row));

    if (ZFailed(reader->ReadRows(rows.data()))) return reader->IsPastEnd() ? kZReadPastEnd : kZFailed;
    *picture = {std::move(pixels), reader->GetWidth(), height, reader->HasAlpha() ? kZPixelRGBA : kZPixelRGB};
    return kZDone;
}

// The caller owns png, info and file and releases them, so a jump out of the writing loses
// nothing.
int WriteRows(png_structp png, png_infop info, FILE* file, const CZImageBuffer& image, double gamma) {
    if (setjmp(png_jmpbuf(png))) return kZFailed;
    png_init_io(png, file);
    png_set_IHDR(png, info, png_uint_32(image.GetWidth()), png_uint_32(image.GetHeight()), 8,
                 image.GetType() == kZPixelRGBA ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB,
                 PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    // Must precede png_write_info, which writes this chunk along with the header.
    png_set_gAMA(png, info, gamma);
    png_write_info(png, info);
    const size_t rowSize = size_t(image.GetWidth()) * size_t(ZPixelTypeChannelCount(image.GetType()));
    // PNG stores the top row first, so the buffer is walked from its last row down to row 0.
    for (int row = image.GetHeight() - 1; row >= 0; --row)
        png_write_row(png, image.GetPixels() + rowSize * size_t(row));
    png_write_end(png, info);
    return kZDone;
}

}  // namespace

int ZDecodePNGFile(const char* path, CZDecodedPicture* picture) {
    FILE* file = OpenFileStream(path, "rb");
    if (!file) return kZFailed;
    fseek(file, 0, SEEK_END);
    const long size = ftell(file);
    rewind(file);

    // Remains the result when the file is too short for a signature or has a different one.
    int status = kZBadStream;
    uint8_t signature[kSignatureSize] = {};
    if (fread(signature, 1, kSignatureSize, file) == kSignatureSize &&
        png_sig_cmp(signature, 0, kSignatureSize) == 0) {
        // The block ends the reader's life before the file that it reads from is closed.
        Reader reader;
        reader.SetFile(file);
        status = Decode(&reader, size_t(size), picture);
    }
    fclose(file);
    return status;
}

int ZDecodePNGMemory(const uint8_t* data, size_t size, CZDecodedPicture* picture) {
    // The size is checked first, since png_sig_cmp reads all eight bytes.
    if (!data || size < kSignatureSize || png_sig_cmp(data, 0, kSignatureSize) != 0) return kZBadStream;
    Reader reader;
    reader.SetMemory(data, size);
    return Decode(&reader, size, picture);
}

int ZWritePNGFile(const CZImageBuffer* image, const char* path, double gamma) {
    const int type = image->GetType();
    if ((type != kZPixelRGB && type != kZPixelRGBA) || !image->GetPixels()) return kZBadStream;

    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, OnError, OnWarning);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    // The file is opened last, so a failure to set up the library leaves an existing file at this
    // path untouched.
    FILE* file = info ? OpenFileStream(path, "wb") : nullptr;
    int status = file ? WriteRows(png, info, file, *image, gamma) : kZFailed;
    // A picture counts as written only if closing the file succeeds too.
    if (file && !CloseNewFile(file, path, !ZFailed(status))) status = kZFailed;
    // Accepts null pointers, so it also fits the case where creating png or info failed.
    png_destroy_write_struct(&png, &info);
    return status;
}
