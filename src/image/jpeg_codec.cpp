// The library reports errors by a jump back to the last setjmp, which skips destructors. So each step that
// calls the library is a separate function without local objects that have destructors, and all state is in
// the surrounding object.
#include "image/jpeg_codec.h"

#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <jpeglib.h>
#include <vector>

#include "core/status.h"
#include "image/image_buffer.h"
#include "platform/files.h"

namespace {

struct ErrorHandler : jpeg_error_mgr {
    jmp_buf back;

    ErrorHandler() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr codec) { longjmp(static_cast<ErrorHandler*>(codec->err)->back, 1); };
        // Print nothing for files that aren't JPEGs: other decoders are tried next.
        output_message = [](j_common_ptr) {};
    }
};

class Decoder {
public:
    Decoder() { m_codec.err = &m_error; }
    ~Decoder() { jpeg_destroy_decompress(&m_codec); }

    // Reads from the file or, without one, from the memory.
    int ReadHeader(FILE* file, const uint8_t* data, size_t size);
    int ReadRows(uint8_t* pixels);

    int GetWidth() const { return int(m_codec.image_width); }
    int GetHeight() const { return int(m_codec.image_height); }

private:
    jpeg_decompress_struct m_codec = {};
    ErrorHandler m_error;
};

int Decoder::ReadHeader(FILE* file, const uint8_t* data, size_t size) {
    if (setjmp(m_error.back)) return kZFailed;
    jpeg_create_decompress(&m_codec);
    if (file)
        jpeg_stdio_src(&m_codec, file);
    else
        jpeg_mem_src(&m_codec, data, static_cast<unsigned long>(size));
    if (jpeg_read_header(&m_codec, TRUE) != JPEG_HEADER_OK) return kZFailed;
    return m_codec.image_width && m_codec.image_height && m_codec.num_components ? kZDone : kZFailed;
}

int Decoder::ReadRows(uint8_t* pixels) {
    if (setjmp(m_error.back)) return kZFailed;

    // Grey is converted to RGB here. CMYK can't be, and is left to the next decoder.
    m_codec.out_color_space = JCS_RGB;
    jpeg_start_decompress(&m_codec);
    const size_t stride = size_t(m_codec.output_width) * 3;
    while (m_codec.output_scanline < m_codec.output_height) {
        JSAMPROW row = pixels + stride * (m_codec.output_height - 1 - m_codec.output_scanline);
        jpeg_read_scanlines(&m_codec, &row, 1);
        if (m_error.num_warnings) return kZFailed;
    }
    jpeg_finish_decompress(&m_codec);
    return m_error.num_warnings ? kZFailed : kZDone;
}

int Decode(FILE* file, const uint8_t* data, size_t size, CZDecodedPicture* picture) {
    Decoder decoder;
    if (ZFailed(decoder.ReadHeader(file, data, size))) return kZFailed;

    // A block of 8 x 8 grey pixels takes at least one bit, which limits the picture's size by that of the
    // file, whatever the header claims.
    const size_t pixelCount = size_t(decoder.GetWidth()) * size_t(decoder.GetHeight());
    if (pixelCount > kZMostPixels || pixelCount / (8 * 8 * 8) > size) return kZFailed;

    CZBufferPtr pixels = ZAllocBuffer(pixelCount * 3);
    if (ZFailed(decoder.ReadRows(pixels.get()))) return kZFailed;
    *picture = {std::move(pixels), decoder.GetWidth(), decoder.GetHeight(), kZPixelRGB};
    return kZDone;
}

// Collects what the encoder writes in blocks, and joins them at the end.
class CZJPEGMemoryDest : public jpeg_destination_mgr {
public:
    CZJPEGMemoryDest(CZBufferPtr* data, int* size) : m_data(data), m_size(size) {
        data->reset();
        *size = 0;
        init_destination = [](j_compress_ptr codec) { Of(codec)->AddBlock(); };
        empty_output_buffer = [](j_compress_ptr codec) -> boolean {
            Of(codec)->AddBlock();
            return TRUE;
        };
        term_destination = [](j_compress_ptr codec) { Of(codec)->Join(); };
    }

private:
    static constexpr size_t kBlockSize = 4096;

    static CZJPEGMemoryDest* Of(j_compress_ptr codec) { return static_cast<CZJPEGMemoryDest*>(codec->dest); }

    void AddBlock() {
        m_blocks.push_back(ZAllocBuffer(kBlockSize));
        next_output_byte = m_blocks.back().get();
        free_in_buffer = kBlockSize;
    }

    void Join() {
        const size_t total = m_blocks.size() * kBlockSize - free_in_buffer;
        *m_data = ZAllocBuffer(total);
        uint8_t* next = m_data->get();
        for (const CZBufferPtr& block : m_blocks) {
            const size_t used = &block == &m_blocks.back() ? kBlockSize - free_in_buffer : kBlockSize;
            memcpy(next, block.get(), used);
            next += used;
        }
        *m_size = int(total);
        m_blocks.clear();
    }

    std::vector<CZBufferPtr> m_blocks;
    CZBufferPtr* m_data;
    int* m_size;
};

class Encoder {
public:
    Encoder(CZBufferPtr* data, int* size) : m_destination(data, size) { m_codec.err = &m_error; }
    ~Encoder() { jpeg_destroy_compress(&m_codec); }

    int Write(const CZImageBuffer& image, int quality);

private:
    jpeg_compress_struct m_codec = {};
    ErrorHandler m_error;
    CZJPEGMemoryDest m_destination;
};

int Encoder::Write(const CZImageBuffer& image, int quality) {
    if (setjmp(m_error.back)) return kZFailed;
    jpeg_create_compress(&m_codec);
    m_codec.dest = &m_destination;
    m_codec.image_width = JDIMENSION(image.GetWidth());
    m_codec.image_height = JDIMENSION(image.GetHeight());

    // A single channel is encoded as grey; of two channels, the first one. Alpha is dropped.
    const int channels = ZPixelTypeChannelCount(image.GetType());
    const int encoded = channels >= 3 ? 3 : 1;
    m_codec.input_components = encoded;
    m_codec.in_color_space = encoded == 3 ? JCS_RGB : JCS_GRAYSCALE;
    jpeg_set_defaults(&m_codec);
    jpeg_set_quality(&m_codec, quality, TRUE);
    jpeg_start_compress(&m_codec, TRUE);

    // The library frees this row together with the codec.
    JSAMPARRAY packed = m_codec.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&m_codec), JPOOL_IMAGE,
                                                  m_codec.image_width * JDIMENSION(encoded), 1);
    while (m_codec.next_scanline < m_codec.image_height) {
        const uint8_t* source =
            image.GetPixels() + size_t(m_codec.image_width) * size_t(channels) * m_codec.next_scanline;
        JSAMPROW row = const_cast<uint8_t*>(source);
        if (channels != encoded) {
            row = packed[0];
            for (JDIMENSION x = 0; x < m_codec.image_width; ++x)
                for (int channel = 0; channel < encoded; ++channel)
                    row[x * JDIMENSION(encoded) + JDIMENSION(channel)] =
                        source[x * JDIMENSION(channels) + JDIMENSION(channel)];
        }
        jpeg_write_scanlines(&m_codec, &row, 1);
    }
    jpeg_finish_compress(&m_codec);
    return kZDone;
}

}  // namespace

int ZDecodeJPEGFile(const char* path, CZDecodedPicture* picture) {
    FILE* file = OpenFileStream(path, "rb");
    if (!file) return kZFailed;
    fseek(file, 0, SEEK_END);
    const long size = ftell(file);
    rewind(file);
    const int status = size > 0 ? Decode(file, nullptr, size_t(size), picture) : kZFailed;
    fclose(file);
    return status;
}

int ZDecodeJPEGMemory(const uint8_t* data, size_t size, CZDecodedPicture* picture) {
    return data && size ? Decode(nullptr, data, size, picture) : kZFailed;
}

int ZEncodeJPEGToMemory(const CZImageBuffer* image, int level, CZBufferPtr* data, int* size) {
    Encoder encoder(data, size);
    if (!image || !image->GetPixels()) return kZFailed;
    return encoder.Write(*image, ZJPEGQualityForLevel(level));
}

int ZJPEGQualityForLevel(int level) {
    switch (level) {
        case 0:
            return 100;
        case 1:
            return 95;
        case 3:
            return 75;
        default:
            return 85;
    }
}

int ZSaveJPEGFile(const CZImageBuffer* image, int level, const char* path) {
    return kZFailed;
}
