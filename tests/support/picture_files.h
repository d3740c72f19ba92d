// Picture files like those of other programs, created in memory with the codec libraries.
//
// Unless the test gives other pixels, they all show the picture of GetTestColor: red increases to the right,
// green increases downwards, and the lower half is blue.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <jpeglib.h>
#include <png.h>
#include <string>
#include <unistd.h>
#include <vector>

struct TestColor {
    uint8_t r, g, b;
};

inline TestColor GetTestColor(int x, int y, int width, int height) {
    return {uint8_t(x * 255 / (width - 1)), uint8_t(y * 255 / (height - 1)),
            uint8_t(y < height / 2 ? 0 : 255)};
}

struct JpegOptions {
    int components = 3;  // 1 grey (the red channel), 3 colours, 4 inks
    bool progressive = false;
    int quality = 95;
};

inline std::string MakeJpeg(int width, int height, const JpegOptions& options = {}) {
    jpeg_compress_struct codec = {};
    jpeg_error_mgr errors;
    codec.err = jpeg_std_error(&errors);
    jpeg_create_compress(&codec);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&codec, &data, &size);
    codec.image_width = JDIMENSION(width);
    codec.image_height = JDIMENSION(height);
    codec.input_components = options.components;
    codec.in_color_space = options.components == 1   ? JCS_GRAYSCALE
                           : options.components == 3 ? JCS_RGB
                                                     : JCS_CMYK;
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, options.quality, TRUE);
    if (options.progressive) jpeg_simple_progression(&codec);
    jpeg_start_compress(&codec, TRUE);
    std::vector<uint8_t> row(size_t(width * options.components));
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const TestColor color = GetTestColor(x, y, width, height);
            const uint8_t channels[4] = {color.r, color.g, color.b, 255};
            memcpy(&row[size_t(x * options.components)], channels, size_t(options.components));
        }
        JSAMPROW pointer = row.data();
        jpeg_write_scanlines(&codec, &pointer, 1);
    }
    jpeg_finish_compress(&codec);
    jpeg_destroy_compress(&codec);
    std::string file(reinterpret_cast<char*>(data), size);
    free(data);
    return file;
}

// Creates a PNG of any kind. The caller gives the pixels, and can add chunks to the header.
inline std::string MakePng(int width, int height, int bitDepth, int colorType,
                           const std::vector<uint8_t>& pixels,
                           const std::function<void(png_structp, png_infop)>& addChunks = {},
                           bool interlaced = false) {
    std::string file;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_set_write_fn(
        png, &file,
        [](png_structp writer, png_bytep data, size_t size) {
            static_cast<std::string*>(png_get_io_ptr(writer))->append(reinterpret_cast<char*>(data), size);
        },
        [](png_structp) {});
    png_set_IHDR(png, info, png_uint_32(width), png_uint_32(height), bitDepth, colorType,
                 interlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
                 PNG_FILTER_TYPE_DEFAULT);
    if (addChunks) addChunks(png, info);
    png_write_info(png, info);
    std::vector<png_bytep> rows;
    for (int y = 0; y < height; ++y)
        rows.push_back(const_cast<png_bytep>(&pixels[size_t(y) * png_get_rowbytes(png, info)]));
    png_write_image(png, rows.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return file;
}

inline std::string MakePng(int width, int height) {
    std::vector<uint8_t> pixels;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const TestColor color = GetTestColor(x, y, width, height);
            pixels.insert(pixels.end(), {color.r, color.g, color.b});
        }
    }
    return MakePng(width, height, 8, PNG_COLOR_TYPE_RGB, pixels);
}

// A temporary folder, which is deleted with its named files.
class TestFolder {
public:
    TestFolder() {
        char name[] = "/tmp/viewer_material_XXXXXX";
        m_path = mkdtemp(name);
        m_path += "/";
    }
    ~TestFolder() {
        for (const std::string& file : m_files) unlink(file.c_str());
        rmdir(m_path.c_str());
    }
    TestFolder(const TestFolder&) = delete;

    const std::string& GetPath() const { return m_path; }
    // Returns the path of a file, which is deleted at the end.
    std::string Name(const std::string& name) {
        m_files.push_back(m_path + name);
        return m_files.back();
    }
    std::string Write(const std::string& name, const std::string& contents) {
        const std::string path = Name(name);
        FILE* file = fopen(path.c_str(), "wb");
        fwrite(contents.data(), 1, contents.size(), file);
        fclose(file);
        return path;
    }

private:
    std::string m_path;
    std::vector<std::string> m_files;
};

inline std::string ReadTestFile(const std::string& path) {
    std::string contents;
    if (FILE* file = fopen(path.c_str(), "rb")) {
        char piece[4096];
        while (size_t size = fread(piece, 1, sizeof(piece), file)) contents.append(piece, size);
        fclose(file);
    }
    return contents;
}
