// The time to load pictures, compared with the bare image libraries decoding the same bytes.

#include <benchmark/benchmark.h>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <jpeglib.h>
#include <memory>
#include <png.h>
#include <string>
#include <vector>
#include <zlib.h>

#include "image/packed_bytes.h"
#include "image/paeth_filter.h"
#include "material/texture_buffer.h"
#include "platform/files.h"

namespace {

// Measures how long CZTextureBuffer takes to load a JPEG and a PNG from memory, beside libjpeg and
// libpng decoding the same bytes into a plain buffer, and how long a packed record of pixels takes
// to become a texture. MakePhotograph computes the pictures. GetJpeg and GetPng encode them once
// and keep the bytes, which serve both the loader and the bare library.
constexpr int kFileSize = 4096;
constexpr int kRecordSize = 2048;

// Smooth shapes with a little noise, like a photograph.
CZBufferPtr MakePhotograph(int size, int channels) {
    CZBufferPtr pixels = ZAllocBuffer(size_t(size) * size_t(size) * size_t(channels));
    uint8_t* next = pixels.get();
    uint32_t noise = 1;
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            noise = noise * 1664525 + 1013904223;
            const float wave = std::sin(float(x) * 0.01f) * std::cos(float(y) * 0.013f);
            // The top three bits of noise add 0 to 7, the same for all channels of a pixel. A
            // value thus lies between 120 - 100 = 20 and 120 + 100 + 7 = 227, and the cast to a
            // byte cannot wrap. Each further channel has a fifth less of the wave: at its peak,
            // without noise, about 220, 200, 180 and 160.
            for (int channel = 0; channel < channels; ++channel)
                *next++ = uint8_t(120 + 100 * wave * (1 - 0.2f * float(channel)) + float(noise >> 29));
        }
    }
    return pixels;
}

const std::string& GetJpeg() {
    // The lambda runs at the first call only. The benchmarks fetch the file before their timed
    // loops, which keeps the encoding out of the results.
    static const std::string file = [] {
        CZImageBuffer image;
        image.SetPixels(MakePhotograph(kFileSize, 3), kFileSize, kFileSize, kZPixelRGB);
        CZBufferPtr data;
        int size = 0;
        image.EncodeJPEG(2, &data, &size);
        return std::string(reinterpret_cast<char*>(data.get()), size_t(size));
    }();
    return file;
}

const std::string& GetPng() {
    static const std::string file = [] {
        CZImageBuffer image;
        image.SetPixels(MakePhotograph(kFileSize, 3), kFileSize, kFileSize, kZPixelRGB);
        char path[] = "/tmp/picture_benchmark_XXXXXX.png";
        // The 4 is the length of the suffix .png, which mkstemps leaves alone while it replaces
        // the six X in place. From here on, path names the new file.
        const int made = mkstemps(path, 4);
        if (made < 0) abort();
        image.SaveFile(path, 0);
        std::string bytes;
        std::vector<char> piece(1 << 20);
        FILE* saved = OpenFileStream(path, "rb");
        // The last piece may be short, so only the bytes really read are appended; a read of 0
        // bytes ends the loop.
        while (const size_t size = fread(piece.data(), 1, piece.size(), saved))
            bytes.append(piece.data(), size);
        fclose(saved);
        DeletePath(path);
        return bytes;
    }();
    return file;
}

void Load(benchmark::State& state, const std::string& file) {
    for (auto _ : state) {
        auto* buffer = new CZTextureBuffer;
        const int status =
            buffer->LoadMemory("a", reinterpret_cast<const uint8_t*>(file.data()), file.size(), false);
        if (status < 0) state.SkipWithError("not loaded");
        // Gives the compiler a use for the loaded picture, and includes the average colour in the
        // measured time.
        benchmark::DoNotOptimize(buffer->GetAverageColor());
        buffer->Release();
    }
}

}  // namespace

static void LoadJpeg(benchmark::State& state) {
    Load(state, GetJpeg());
}
BENCHMARK(LoadJpeg)->Unit(benchmark::kMillisecond);

static void BareLibjpeg(benchmark::State& state) {
    const std::string& file = GetJpeg();
    for (auto _ : state) {
        jpeg_decompress_struct codec = {};
        jpeg_error_mgr errors;
        // Has to precede jpeg_create_decompress, which can already report errors through these
        // handlers. The standard ones end the process on a fatal error, so the calls below need no
        // checks of their own.
        codec.err = jpeg_std_error(&errors);
        jpeg_create_decompress(&codec);
        jpeg_mem_src(&codec, reinterpret_cast<const uint8_t*>(file.data()), file.size());
        jpeg_read_header(&codec, TRUE);
        jpeg_start_decompress(&codec);
        // The output size is known only after jpeg_start_decompress. A colour file comes out as
        // RGB by default, so a row takes 4096 * 3 = 12288 bytes.
        const size_t stride = size_t(codec.output_width) * 3;
        const CZBufferPtr pixels = ZAllocBuffer(stride * codec.output_height);
        while (codec.output_scanline < codec.output_height) {
            // jpeg_read_scanlines advances output_scanline, which therefore both selects the
            // target row and ends the loop.
            JSAMPROW row = pixels.get() + stride * codec.output_scanline;
            jpeg_read_scanlines(&codec, &row, 1);
        }
        jpeg_finish_decompress(&codec);
        jpeg_destroy_decompress(&codec);
    }
}
BENCHMARK(BareLibjpeg)->Unit(benchmark::kMillisecond);

static void LoadPng(benchmark::State& state) {
    Load(state, GetPng());
}
BENCHMARK(LoadPng)->Unit(benchmark::kMillisecond);

static void BareLibpng(benchmark::State& state) {
    const std::string& file = GetPng();
    for (auto _ : state) {
        png_image image = {};
        image.version = PNG_IMAGE_VERSION;
        png_image_begin_read_from_memory(&image, file.data(), file.size());
        // Set after the header has been read, because that call stores the file's own format here.
        // PNG_IMAGE_SIZE derives the buffer size from this format, so it has to follow.
        image.format = PNG_FORMAT_RGB;
        const CZBufferPtr pixels = ZAllocBuffer(PNG_IMAGE_SIZE(image));
        png_image_finish_read(&image, nullptr, pixels.get(), 0, nullptr);
    }
}
BENCHMARK(BareLibpng)->Unit(benchmark::kMillisecond);

// Reads the pixels of a picture in a stream; with whole = 0, only inflates them.
static void ReadPixelRecord(benchmark::State& state) {
    const size_t size = size_t(kRecordSize) * kRecordSize * 4;
    const CZBufferPtr original = MakePhotograph(kRecordSize, 4);
    // Filters in place before packing, so a reader has to undo the steps in the opposite order:
    // unpack first, then unfilter.
    ZPaethFilterRows(original.get(), kRecordSize, kRecordSize, 4);
    CZBufferPtr packed;
    size_t packedSize = 0;
    ZPackBytes(original.get(), size, &packed, &packedSize);
    const bool whole = state.range(0) != 0;
    for (auto _ : state) {
        if (!whole) {
            const CZBufferPtr pixels = ZAllocBuffer(size);
            // Holds the capacity of the target before the call and the number of bytes written
            // after it.
            uLongf unpacked = size;
            uncompress(pixels.get(), &unpacked, packed.get(), packedSize);
            continue;
        }
        CZBufferPtr pixels;
        ZUnpackBytes(packed.get(), packedSize, size, &pixels);
        ZPaethUnfilterRows(pixels.get(), kRecordSize, kRecordSize, 4);
        auto* buffer = new CZTextureBuffer;
        buffer->SetPixels("a", std::move(pixels), kRecordSize, kRecordSize, kZPixelRGBA, 0, 1);
        buffer->Release();
    }
}
BENCHMARK(ReadPixelRecord)->ArgName("whole")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond);
