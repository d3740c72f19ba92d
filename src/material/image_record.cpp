// The record of an image in a stream: the address of its picture, or the picture itself.
//
// If the pixels follow in a separate block, the record contains a sample of a few pixels, which is shown
// until they arrive.
#include <algorithm>
#include <functional>
#include <initializer_list>
#include <string_view>

#include "core/failure_report.h"
#include "core/paths.h"
#include "core/persist_context.h"
#include "entity/universe_mgr.h"
#include "image/packed_bytes.h"
#include "image/paeth_filter.h"
#include "material/image.h"
#include "material/texture_buffer.h"

namespace {

// Writing and reading pass the same bounds, which makes them part of the stored format: the two
// sides must change together.
constexpr unsigned kPixelTypeRange = 11;
constexpr unsigned kStorageRange = 5;
// Limits a sample to 4 x 4 pixels, so with four channels its block takes at most 64 bytes.
constexpr int kLargestSample = 4;

// The storage formats of pixels.
enum Storage { kPackedPixels = 3, kJpegFile = 4 };

// The size of the pixels in bytes; 0 for none, -1 for an impossible size or type.
int64_t GetPixelBytes(int width, int height, int bytesPerPixel) {
    // Zero is tested first, so an empty picture is valid even if its type has no channels. The
    // limit is divided rather than the size multiplied, which avoids overflow: 40000 x 20000
    // pixels of 4 bytes exceed INT32_MAX / 4 and give -1.
    if (width == 0 || height == 0) return 0;
    const int64_t size = int64_t(width) * height;
    if (width < 0 || height < 0 || bytesPerPixel < 1 || size > INT32_MAX / bytesPerPixel) return -1;
    return size * bytesPerPixel;
}

// Include the size of the picture: single-coloured pictures are all stored in the same few bytes.
size_t GetMark(const uint8_t* bytes, size_t size, std::initializer_list<int> shape) {
    // Each number is folded in by position, so the order counts: after the hash is multiplied
    // twice by 31, the shape {2, 8} adds 70 and {8, 2} adds 250.
    size_t mark = std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes), size});
    for (int number : shape) mark = mark * 31 + size_t(number);
    return mark;
}

}  // namespace

// Writes the base data and two flags, then one of three endings: the address for an image by
// source or a stream of names, the embedded picture for a file, and nothing more for other modes.
// ReadData takes the same branches and must stay in step.
int CZImage::WriteData(CZOStream& stream) {
    int status = CZImageMap::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBools2(m_bySource, m_rayTrace);
    if (ZFailed(status)) return status;
    if (m_bySource || stream.GetMode() == kZStreamOfNames) return stream.WriteString(m_source.c_str());
    if (stream.GetMode() != kZStreamFile) return status;
    // WriteEmbedded stores the pixel type and the alpha bounds ahead of the pixels, so the picture
    // has to be up to date before it starts.
    EnsureLoaded();
    return WriteEmbedded(stream);
}

int CZImage::ReadData(CZIStream& stream) {
    int status = CZImageMap::ReadData(stream);
    if (ZFailed(status)) return status;
    const bool isFile = stream.GetMode() == kZStreamFile;
    // Streams up to 1.5.110 have neither flag nor address; the picture follows the base data
    // directly.
    if (stream.IsVersionAtMost(1, 5, 110)) return isFile ? ReadEmbedded(stream) : status;

    // Before 3.0.15 a single flag was stored, so m_rayTrace keeps the value it had.
    status = stream.IsVersionBefore(3, 0, 15) ? stream.ReadBool(&m_bySource)
                                              : stream.ReadBools2(&m_bySource, &m_rayTrace);
    if (ZFailed(status)) return status;
    if (m_bySource || stream.GetMode() == kZStreamOfNames) {
        const char* address = nullptr;
        status = stream.ReadString(&address);
        if (!ZFailed(status)) SetSourcePath(address);
        return status;
    }
    return isFile ? ReadEmbedded(stream) : status;
}

int CZImage::WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) {
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    *keepUncompressed = true;  // the pixels are packed already
    return WritePixelRecord(stream);
}

// Reads the full pixels that follow a sample. Type and alpha bounds are passed by value, so they
// outlast the Unload in ReadPixelRecord. Without a sample, kZPixelNone is enough for an empty
// record, because GetPixelBytes returns 0 before it looks at the channels.
int CZImage::ReadModeData(CZIStream& stream, int mode) {
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    // The sample determines the type of the pixels.
    const int status = m_stored ? ReadPixelRecord(stream, m_stored->GetType(), m_stored->GetMinAlpha(),
                                                  m_stored->GetMaxAlpha())
                                : ReadPixelRecord(stream, kZPixelNone, 1, 1);
    if (!ZFailed(status)) MarkLoaded();
    return status;
}

// The mark separates different contents stored under one name, while equal name and contents lead
// to the same buffer.
std::string CZImage::GetBufferName(size_t contentMark) const {
    return std::string(m_storedName.c_str()) + "#" + std::to_string(contentMark);
}

// ---- Writing pixels

int CZImage::WriteEmbedded(CZOStream& stream) {
    int status = stream.WriteBoundedValue(kPixelTypeRange, unsigned(GetPixelType()));
    if (!ZFailed(status)) status = stream.WriteFloat(GetMinAlpha());
    if (!ZFailed(status)) status = stream.WriteFloat(GetMaxAlpha());
    if (ZFailed(status)) return status;
    // ReadEmbedded chooses between sample and full record by the same test, and nothing in the
    // stream says which one was written. The setting must therefore be the same on both sides when
    // this point is reached.
    return SupportsStreamMode(kZUpdateStreamMode) ? WriteSample(stream) : WritePixelRecord(stream);
}

// Stores width, height, size and then the pixels. A size of 0 means that no sample follows, even
// if width and height are not 0.
int CZImage::WriteSample(CZOStream& stream) {
    const int width = std::min(GetWidth(), kLargestSample), height = std::min(GetHeight(), kLargestSample);
    uint8_t block[kLargestSample * kLargestSample * 4];
    int size = 0;
    if (HasPixels() && width > 0 && height > 0) {
        size = width * height * ZPixelTypeChannelCount(GetPixelType());
        SamplePixels(width, height, block);
    }
    int status = stream.WriteLong(width);
    if (!ZFailed(status)) status = stream.WriteLong(height);
    if (!ZFailed(status)) status = stream.WriteLong(size);
    return ZFailed(status) || size == 0 ? status : stream.WriteBytes(block, size);
}

void CZImage::SamplePixels(int columns, int rows, uint8_t* block) const {
    // The samples reach from edge to edge; the small excess avoids losing the last one to rounding.
    const auto getStep = [](int count, int size) {
        // The step is cut to a whole number. Four samples from 100 pixels give (1/3 + 0.00001) *
        // 99 = 33.001, so step 33 and the positions 0, 33, 66 and 99. A single sample takes
        // position 0, which also avoids a division by zero.
        return count > 1 ? int((1.0 / (count - 1) + 0.00001) * (size - 1)) : 0;
    };
    const int rowStep = getStep(rows, GetHeight()), columnStep = getStep(columns, GetWidth());
    const size_t channels = size_t(ZPixelTypeChannelCount(GetPixelType()));
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column, block += channels) {
            // In very large pictures the excess can add up to a whole pixel: 100001 pixels give
            // step 33334, and the fourth sample would be at 100002. The minimum holds it at the
            // last pixel, 100000.
            const size_t y = size_t(std::min(row * rowStep, GetHeight() - 1));
            const size_t x = size_t(std::min(column * columnStep, GetWidth() - 1));
            std::copy_n(m_buffer->GetPixels() + (y * size_t(GetWidth()) + x) * channels, channels, block);
        }
    }
}

// Writes width, height, storage, byte count and bytes. Without pixels all numbers but the storage
// are 0, which ReadPixelRecord accepts as an empty picture.
int CZImage::WritePixelRecord(CZOStream& stream) {
    const int width = HasPixels() ? GetWidth() : 0, height = HasPixels() ? GetHeight() : 0;
    int storage = kPackedPixels;
    const uint8_t* data = nullptr;
    size_t size = 0;
    CZBufferPtr owned;

    // Store a JPEG file unchanged if its bytes are still available.
    CZString path;
    GetFramework()->GetFolderPath(m_fileName.c_str(), &path);
    if (width > 0 && height > 0 && ZCompareStringsNoCase(path.GetExtension(), ".jpg") == 0) {
        int fileSize = 0;
        // Bytes held by the buffer are preferred to reading the file again. If neither source
        // delivers any, storage stays kPackedPixels and the block below packs the pixels instead.
        if (!m_buffer->GetFileBytes(&data, &size) &&
            !ZFailed(ZReadWholeFile(path.c_str(), &fileSize, &owned))) {
            data = owned.get();
            size = size_t(fileSize);
        }
        if (size > 0) storage = kJpegFile;
    }

    // Store everything else as pixels, filtered for better compression.
    if (width > 0 && height > 0 && storage == kPackedPixels) {
        uint8_t* pixels = m_buffer->GetPixels();
        const int channels = ZPixelTypeChannelCount(GetPixelType());
        // The filter works in place on the pixels of the buffer that is being shown. They must be
        // restored before any return, so the status of the packing is tested only after the
        // unfiltering.
        ZPaethFilterRows(pixels, width, height, channels);
        const int status =
            ZPackBytes(pixels, size_t(width) * size_t(height) * size_t(channels), &owned, &size);
        ZPaethUnfilterRows(pixels, width, height, channels);
        if (ZFailed(status)) return status;
        data = owned.get();
    }

    int status = stream.WriteLong(width);
    if (!ZFailed(status)) status = stream.WriteLong(height);
    if (!ZFailed(status)) status = stream.WriteBoundedValue(kStorageRange, unsigned(storage));
    if (!ZFailed(status)) status = stream.WriteUInt(unsigned(size));
    return ZFailed(status) || size == 0 ? status : stream.WriteBytes(data, int64_t(size));
}

// ---- Reading pixels

int CZImage::ReadEmbedded(CZIStream& stream) {
    // Materials compare this counter in GetRevision, so the step lets them notice the new picture.
    // m_storedName must be set before the pixels are read, as GetBufferName builds on it.
    ++m_changeCounter;
    m_storedName = m_fileName;
    int pixelType = kZPixelNone, status = kZDone;
    float minAlpha = 1, maxAlpha = 1;
    const char* samplePrefix = "";

    // The header has grown over time: the largest alpha is present from 3.0.2 on, and stays 1 for
    // older streams.
    if (stream.IsVersionAtLeast(1, 0, 803)) {
        status = stream.ReadBoundedValue(kPixelTypeRange, &pixelType);
        if (!ZFailed(status)) status = stream.ReadFloat(&minAlpha);
        if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 2)) status = stream.ReadFloat(&maxAlpha);
        // Keep other images of the same name from using the sample as the picture.
        samplePrefix = "<sample>";
    } else {
        // The older header has a flag and a number that are read just to reach the data behind
        // them. Up to 1.0.800 the stored pixel type is also passed over in favour of RGB.
        bool unused = false;
        int unusedNumber = 0;
        status = stream.ReadBool(&unused);
        if (!ZFailed(status)) status = stream.ReadBoundedValue(kPixelTypeRange, &pixelType);
        if (!ZFailed(status)) status = stream.ReadBoundedValue(25, &unusedNumber);
        if (stream.IsVersionAtMost(1, 0, 800)) pixelType = kZPixelRGB;
    }
    if (ZFailed(status)) return status;
    return SupportsStreamMode(kZUpdateStreamMode)
               ? ReadSample(stream, samplePrefix, pixelType, minAlpha, maxAlpha)
               : ReadPixelRecord(stream, pixelType, minAlpha, maxAlpha);
}

int CZImage::ReadSample(CZIStream& stream, const char* namePrefix, int pixelType, float minAlpha,
                        float maxAlpha) {
    int width = 0, height = 0, size = 0;
    int status = stream.ReadLong(&width);
    if (!ZFailed(status)) status = stream.ReadLong(&height);
    if (!ZFailed(status)) status = stream.ReadCount(1, &size);
    // An image without a sample is no error; whatever it held before stays in place.
    if (ZFailed(status) || size == 0) return status;

    // The first streams store an unused fourth byte.
    const int channels = ZIsBufferType(pixelType) ? ZPixelTypeChannelCount(pixelType) : 0;
    const int storedChannels = stream.IsVersionAtMost(1, 0, 800) ? 4 : channels;
    // The byte count must match the dimensions exactly, as the copying below relies on them. A 4 x
    // 4 sample with four stored channels must have 64 bytes.
    if (channels == 0 || GetPixelBytes(width, height, storedChannels) != size) return kZFailed;
    CZBufferPtr pixels = ZAllocBuffer(size_t(size));
    status = stream.ReadBytes(pixels.get(), size);
    if (ZFailed(status)) return status;
    // Closes the gaps in place. Going forwards is essential: pixel 1 moves from byte 4 to byte 3,
    // pixel 2 from 8 to 6, so a write never reaches a pixel that is still to be read.
    if (storedChannels != channels)
        for (int i = 0; i < width * height; ++i)
            std::copy_n(&pixels[size_t(i * storedChannels)], channels, &pixels[size_t(i * channels)]);

    // The previous picture is given up only now, after the sample has been checked and read, so a
    // failure above leaves it as it was.
    Unload();
    const std::string name =
        namePrefix + GetBufferName(GetMark(pixels.get(), size_t(size), {width, height, pixelType}));
    CZTextureBuffer* buffer = GetFramework()->FindTextureBuffer(name.c_str());
    TakeStored(buffer ? buffer
                      : GetFramework()->CreateTextureBuffer(name.c_str(), std::move(pixels), width, height,
                                                            pixelType, minAlpha, maxAlpha));
    return kZDone;
}

int CZImage::ReadPixelRecord(CZIStream& stream, int pixelType, float minAlpha, float maxAlpha) {
    if (ShowsStored()) Unload();
    int width = 0, height = 0, storage = 0;
    unsigned size = 0;
    int status = stream.ReadLong(&width);
    if (!ZFailed(status)) status = stream.ReadLong(&height);
    if (!ZFailed(status)) status = stream.ReadBoundedValue(kStorageRange, &storage);
    if (!ZFailed(status)) status = stream.ReadUInt(&size);
    // The count comes from the stream, so it is checked before it determines an allocation or a
    // seek.
    if (!ZFailed(status)) status = stream.CheckCount(size, 1);
    if (ZFailed(status)) return status;

    // An image without a picture is stored with the size 0.
    const int64_t pixelBytes =
        GetPixelBytes(width, height, ZIsBufferType(pixelType) ? ZPixelTypeChannelCount(pixelType) : 0);
    if (pixelBytes < 0) return kZFailed;
    // Skips any bytes that belong to the record, so that the stream stands at its end.
    if (pixelBytes == 0) return stream.Seek(stream.Tell() + size);

    const CZBufferPtr data = ZAllocBuffer(size);
    status = stream.ReadBytes(data.get(), size);
    if (ZFailed(status)) return status;

    // The scene may have the picture already.
    const std::string name = GetBufferName(GetMark(data.get(), size, {width, height, pixelType, storage}));
    CZTextureBuffer* buffer = GetFramework()->FindTextureBuffer(name.c_str());
    if (!buffer && storage == kPackedPixels) {
        CZBufferPtr pixels;
        // Undoes WritePixelRecord in reverse order, first the packing and then the filter. The
        // expected size comes from the dimensions, not from the stream.
        status = ZUnpackBytes(data.get(), size, size_t(pixelBytes), &pixels);
        if (ZFailed(status)) return status;
        ZPaethUnfilterRows(pixels.get(), width, height, ZPixelTypeChannelCount(pixelType));
        buffer = GetFramework()->CreateTextureBuffer(name.c_str(), std::move(pixels), width, height,
                                                     pixelType, minAlpha, maxAlpha);
    } else if (!buffer && storage == kJpegFile) {
        buffer = GetFramework()->GetTextureBufferFromMemory(name.c_str(), data.get(), size,
                                                            GetFramework()->IsAuthoringMode());
    }
    // Also reached for a storage value that is neither of the two known formats.
    if (!buffer) return kZFailed;
    TakeStored(buffer);
    // An unreadable picture is reported, yet the result is kZDone, because the record itself was
    // read to its end. If the stored picture is the one shown, clearing m_needsUpdate keeps the
    // next use from loading it again.
    if (!m_stored)
        ZReportFailure(std::string(m_storedName.c_str()) + " holds no picture that can be read");
    else if (ShowsStored())
        m_needsUpdate = false;
    return kZDone;
}
