/*
 * Puts pictures into buffers by every route the tests need, raw pixels, memory and files, and
 * compares the stored bytes and the values derived from them. The first tests drive a plain image
 * buffer: what it refuses, how it copies, resizes and saves. The tests of the fixture drive a
 * texture buffer, which also has a name, colours, an alpha range, the bytes of its file and
 * counted texture ids. They load one buffer several times and call Clear before a new picture, so
 * that nothing of the old one can pass for a result. Stored rows run from the bottom to the top.
 */
#include "image/image_buffer.h"

#include <gtest/gtest.h>

#include "core/status.h"
#include "image/fallback_decoder.h"
#include "material/texture_buffer.h"
#include "support/gif_file.h"
#include "support/near.h"
#include "support/picture_files.h"

namespace {

// Takes ints so that the lists below need no casts; each is cut to its low 8 bits. Nothing here
// compares the length of the list with a picture size, so a caller has to list width x height x
// channels values.
CZBufferPtr MakePixels(std::initializer_list<int> bytes) {
    CZBufferPtr pixels = ZAllocBuffer(bytes.size());
    size_t next = 0;
    for (const int byte : bytes) pixels[next++] = uint8_t(byte);
    return pixels;
}

TEST(ImageBuffer, IgnoresWhatIsNoPicture) {
    CZImageBuffer image;
    image.SetPixels(MakePixels({1, 2, 3}), 1, 1, kZPixelRGB);
    const uint8_t* pixels = image.GetPixels();
    // All zeros, so a copy over the kept picture would turn its third byte from 3 to 0.
    const uint8_t other[64] = {};
    struct Case {
        const uint8_t* pixels;
        int width, height, type;
    };
    // The first five cases vary only the type. The last three keep type 2 and vary the pointer,
    // the width or the height.
    for (const Case& c : {Case{other, 1, 1, 0},
                          {other, 1, 1, 1},
                          {other, 1, 1, 11},
                          {other, 1, 1, 12},
                          {other, 1, 1, -5},
                          {nullptr, 1, 1, 2},
                          {other, 0, 1, 2},
                          {other, 1, -1, 2}}) {
        // SetPixels takes over the block it gets, so it needs one from ZAllocBuffer and can't be
        // given the local array. Allocate reads from a plain pointer.
        image.SetPixels(c.pixels ? ZAllocBuffer(sizeof other) : nullptr, c.width, c.height, c.type);
        image.Allocate(c.pixels, c.width, c.height, c.type, false, false);
        // The same address alone would not reveal a picture that was overwritten in place, hence
        // the look at the last byte too.
        EXPECT_EQ(image.GetPixels(), pixels);
        EXPECT_EQ(image.GetType(), kZPixelRGB);
        EXPECT_EQ(image.GetPixels()[2], 3);
    }
    image.Clear();
    EXPECT_EQ(image.GetPixels(), nullptr);
    EXPECT_FALSE(image.IsLoaded());
}

TEST(ImageBuffer, CopiesRowsFlippedAndPadded) {
    // A row of 3 RGB pixels has 9 bytes, or 12 with padding.
    std::vector<uint8_t> source(24);
    // Each byte holds its own index, so a value in the result tells which source byte it came
    // from.
    for (size_t i = 0; i < source.size(); ++i) source[i] = uint8_t(i);
    CZImageBuffer image;
    // With padding, the source rows start at 0 and 12. The flip puts the second row first, so byte
    // 0 is 12 and byte 12 is 0. Byte 23 is 11, a padding byte: the copy keeps the padded row
    // length.
    image.Allocate(source.data(), 3, 2, kZPixelRGB, true, true);
    EXPECT_EQ(image.GetPixels()[0], 12);
    EXPECT_EQ(image.GetPixels()[12], 0);
    EXPECT_EQ(image.GetPixels()[23], 11);

    // A smaller picture reuses the memory block.
    const uint8_t* block = image.GetPixels();
    // Without padding, a row of 2 pixels has 6 bytes, so the flipped copy starts with source byte
    // 6. With padding it would start with 8. The 12 bytes fit into the block of 24.
    image.Allocate(source.data(), 2, 2, kZPixelRGB, true, false);
    EXPECT_EQ(image.GetPixels(), block);
    EXPECT_EQ(image.GetPixels()[0], 6);
    EXPECT_EQ(image.GetPixels()[6], 0);
}

TEST(ImageBuffer, ResizeTellsBadSizes) {
    CZImageBuffer image;
    // An empty image can be resized to nothing, but there is no picture to scale up to 2 x 2.
    EXPECT_EQ(image.Resize(0, 0), kZDone);
    EXPECT_EQ(image.Resize(2, 2), kZFailed);
    image.SetPixels(MakePixels({1, 2, 3}), 1, 1, kZPixelRGB);
    const uint8_t* pixels = image.GetPixels();
    EXPECT_EQ(image.Resize(1, 1), kZDone);
    EXPECT_EQ(image.Resize(0, 5), kZBadArguments);
    // Covers both calls above: neither a resize to the present size nor a refused one replaces the
    // memory.
    EXPECT_EQ(image.GetPixels(), pixels);
}

TEST(ImageBuffer, SavesPngFilesOnly) {
    TestFolder folder;
    CZImageBuffer image;
    image.SetPixels(MakePixels({10, 20, 30, 40, 50, 60, 70, 80}), 1, 2, kZPixelRGBA);
    // The ending decides, and "png" without a dot is not an ending. Upper case is accepted, as
    // a.PNG shows below.
    for (const char* name : {"a.JPG", "a.jpg", "a.bmp", "png"}) {
        const std::string path = folder.Name(name);
        EXPECT_EQ(image.SaveFile(path.c_str(), 0), kZFailed) << name;
        EXPECT_EQ(ReadTestFile(path), "") << name;
    }
    EXPECT_EQ(image.SaveFile(nullptr, 0), kZFailed);

    const std::string path = folder.Name("a.PNG");
    ASSERT_EQ(image.SaveFile(path.c_str(), 0), kZDone);
    CZTextureBuffer* copy = new CZTextureBuffer;
    ASSERT_EQ(copy->LoadFile("a", path.c_str()), kZDone);
    // The two rows differ, so this also proves that saving and loading agree on which row comes
    // first. The 8 bytes are 1 x 2 pixels of 4 channels.
    EXPECT_EQ(memcmp(copy->GetPixels(), image.GetPixels(), 8), 0);
    copy->Release();

    CZImageBuffer grey;
    // A single channel is refused despite the right ending, with a different error, and no content
    // is left at the path.
    grey.SetPixels(MakePixels({1}), 1, 1, kZPixelRed);
    const std::string greyPath = folder.Name("grey.png");
    EXPECT_EQ(grey.SaveFile(greyPath.c_str(), 0), kZBadStream);
    EXPECT_EQ(ReadTestFile(greyPath), "");
}

// GoogleTest builds a new fixture for each test, so each starts with an empty buffer. The
// destructor gives it back through Release, so a test must not release it itself.
class TextureBufferTest : public testing::Test {
protected:
    ~TextureBufferTest() override { buffer->Release(); }
    CZTextureBuffer* buffer = new CZTextureBuffer;
};

TEST_F(TextureBufferTest, KnowsItsColours) {
    struct Case {
        int type, width, height;
        CZBufferPtr pixels;
        CZColor average, border;
    };
    // A plain array, because the loop moves the pixels out of each case, and the elements of an
    // initializer list are const. In the first case red is (255 + 0) / 2 / 255 = 0.5. The border
    // colour equals the first pixel in each case but the last, where both colours are white
    // whatever the bytes are. Channels that a type lacks count as 0, and a missing alpha as 1.
    Case cases[] = {
        {kZPixelRGBA, 2, 1, MakePixels({255, 0, 0, 255, 0, 0, 255, 0}), {0.5f, 0, 0.5f, 0.5f}, {1, 0, 0, 1}},
        {kZPixelRGB, 1, 2, MakePixels({255, 0, 51, 0, 0, 51}), {0.5f, 0, 0.2f, 1}, {1, 0, 0.2f, 1}},
        {kZPixelGreen, 1, 1, MakePixels({51}), {0, 0.2f, 0, 1}, {0, 0.2f, 0, 1}},
        {kZPixelAlpha, 2, 1, MakePixels({0, 255}), {0, 0, 0, 0.5f}, {0, 0, 0, 0}},
        {kZPixelLuminance, 2, 1, MakePixels({51, 255}), {0.6f, 0.6f, 0.6f, 1}, {0.2f, 0.2f, 0.2f, 1}},
        {kZPixelLuminanceAlpha,
         1,
         1,
         MakePixels({51, 102}),
         {0.2f, 0.2f, 0.2f, 0.4f},
         {0.2f, 0.2f, 0.2f, 0.4f}},
        {kZPixelThreeChannels, 1, 1, MakePixels({51, 102, 3}), {1, 1, 1, 1}, {1, 1, 1, 1}},
    };
    for (Case& c : cases) {
        buffer->Clear();
        // The alpha range is the caller's and is stored as given: the first case has alphas of 255
        // and 0, yet 0.25 and 0.75 come back.
        buffer->SetPixels("a", std::move(c.pixels), c.width, c.height, c.type, 0.25f, 0.75f);
        EXPECT_TRUE(Near(buffer->GetAverageColor(), c.average)) << c.type;
        EXPECT_TRUE(Near(buffer->GetBorderColor(), c.border)) << c.type;
        EXPECT_EQ(buffer->GetMinAlpha(), 0.25f);
        EXPECT_EQ(buffer->GetMaxAlpha(), 0.75f);
    }
}

// The sums are computed block by block. This picture has full blocks and an incomplete one.
TEST_F(TextureBufferTest, AveragesLargePictures) {
    // These are 62307 pixels, an odd number, so blocks of any power of two above one leave a rest.
    constexpr int kWidth = 301, kHeight = 207;
    for (const int type : {kZPixelRGBA, kZPixelRGB, kZPixelLuminance}) {
        const size_t channels = size_t(ZPixelTypeChannelCount(type));
        const size_t count = size_t(kWidth * kHeight);
        CZBufferPtr pixels = ZAllocBuffer(count * channels);
        double sums[4] = {};
        for (size_t i = 0; i < count * channels; ++i) {
            // Only RGBA has a channel 3. Its alphas run from 40 to 50, which gives the range
            // expected below, while the other channels stay between 61 and 250.
            pixels[i] = uint8_t(i % channels == 3 ? 40 + i % 11 : 250 - i * i % 190);
            sums[i % channels] += pixels[i];
        }
        // Starts outside the valid range, so a value that is never written fails the test.
        float low = -1, high = -1;
        // Has to come before SetPixels, which takes the pixels away. Types without alpha give 1
        // for both ends.
        ZComputeAlphaRange(pixels.get(), kWidth, kHeight, type, &low, &high);
        EXPECT_FLOAT_EQ(low, type == kZPixelRGBA ? 40.0f / 255 : 1);
        EXPECT_FLOAT_EQ(high, type == kZPixelRGBA ? 50.0f / 255 : 1);

        buffer->Clear();
        buffer->SetPixels("a", std::move(pixels), kWidth, kHeight, type, 0, 1);
        const CZColor& average = buffer->GetAverageColor();
        for (int i = 0; i < int(channels); ++i)
            EXPECT_NEAR(average[i], sums[i] / double(count) / 255, 1e-6) << type << " " << i;
    }
}

TEST_F(TextureBufferTest, LoadsWithTheFirstDecoderThatCan) {
    TestFolder folder;
    const std::string png = MakePng(2, 1, 8, PNG_COLOR_TYPE_RGB_ALPHA, {255, 0, 0, 255, 0, 0, 255, 0});
    const std::string jpeg = MakeJpeg(16, 16);
    EXPECT_EQ(buffer->LoadFile("red", folder.Write("a.png", png).c_str()), kZDone);
    EXPECT_STREQ(buffer->GetName(), "red");
    EXPECT_TRUE(buffer->IsLoaded());
    EXPECT_EQ(buffer->GetType(), kZPixelRGBA);
    EXPECT_EQ(buffer->GetMinAlpha(), 0);
    EXPECT_EQ(buffer->GetMaxAlpha(), 1);
    buffer->Clear();
    // The name ends in .png but the bytes are a JPEG, so the content and not the name picks the
    // decoder.
    EXPECT_EQ(buffer->LoadFile("jpeg", folder.Write("b.png", jpeg).c_str()), kZDone);
    EXPECT_EQ(buffer->GetType(), kZPixelRGB);
    EXPECT_EQ(buffer->GetMinAlpha(), 1);

    buffer->Clear();
    // No path is no error: the buffer counts as loaded, without pixels and with white as its
    // average.
    EXPECT_EQ(buffer->LoadFile("none", nullptr), kZDone);
    EXPECT_TRUE(buffer->IsLoaded());
    EXPECT_EQ(buffer->GetPixels(), nullptr);
    EXPECT_TRUE(Near(buffer->GetAverageColor(), CZColor(1, 1, 1, 1)));
}

// The first row is the bottom one in a BMP, and the top one in a TIFF or a GIF. Each shows red over green.
TEST_F(TextureBufferTest, LeavesTheRestToTheSystem) {
    // Writes 16-bit numbers with the low byte first, as all three headers' fields need here: 279
    // becomes the bytes 0x17 and 0x01.
    const auto words = [](std::initializer_list<int> values) {
        std::string text;
        for (const int value : values) text += std::string{char(value), char(value >> 8)};
        return text;
    };
    // The two letters and 26 words make 54 bytes, the position of the pixels, and 8 more make the
    // file size of 62. Each row is one blue, green, red pixel padded to 4 bytes. The explicit
    // length is needed because the text contains zero bytes.
    const std::string bmp =
        "BM" + words({62, 0, 0, 0, 54, 0, 40, 0, 1, 0, 2, 0, 1, 24, 0, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0}) +
        std::string("\0\xFF\0\0\0\0\xFF\0", 8);
    // The tags are the width, the height, the bits, no compression, RGB, the position of the pixels, the
    // channels, the rows, the bytes and the layout of the channels.
    std::string tiff = "II" + words({42, 8, 0, 10});
    // Each entry takes 12 bytes: tag, type 3 for a 16-bit number, a count of 1 and the value. The
    // pixels are at 10 + 10 * 12 + 4 = 134, so another entry would move them. TIFF wants the tags
    // in ascending order.
    for (const auto& [tag, value] : std::initializer_list<std::pair<int, int>>{{256, 1},
                                                                               {257, 2},
                                                                               {258, 8},
                                                                               {259, 1},
                                                                               {262, 2},
                                                                               {273, 134},
                                                                               {277, 3},
                                                                               {278, 2},
                                                                               {279, 6},
                                                                               {284, 1}})
        tiff += words({tag, 3, 1, 0, value, 0});
    // The first four zeros say that no further directory follows.
    tiff += std::string("\0\0\0\0\xFF\0\0\0\xFF\0", 10);
    // The second frame is all white, so the checks below pass only if the first one is shown.
    const std::string gif = MakeGif(1, 2, {{1, 2, {0, 1}}, {1, 2, {3, 3}}});

    // The system's decoders work only between this call and the shutdown at the end of the test.
    const uintptr_t token = ZGdiplusStartup();
    TestFolder folder;
    for (const std::string& file : {bmp, tiff, gif}) {
        for (const bool fromFile : {false, true}) {
            SCOPED_TRACE(file.substr(0, 3) + (fromFile ? " file" : ""));
            buffer->Clear();
            ASSERT_EQ(fromFile ? buffer->LoadFile("a", folder.Write("a", file).c_str())
                               : buffer->LoadMemory("a", reinterpret_cast<const uint8_t*>(file.data()),
                                                    file.size(), false),
                      kZDone);
            ASSERT_EQ(buffer->GetWidth(), 1);
            ASSERT_EQ(buffer->GetHeight(), 2);
            const uint8_t* pixels = buffer->GetPixels();
            // The system's decoder may deliver 3 or 4 channels, so the start of the second pixel
            // is worked out from the type.
            const int channels = ZPixelTypeChannelCount(buffer->GetType());
            EXPECT_EQ(pixels[0], 0);
            EXPECT_EQ(pixels[1], 255);
            EXPECT_EQ(pixels[channels], 255);
            EXPECT_EQ(pixels[channels + 1], 0);
        }
    }

    // A truncated photograph shows the part that is there.
    const std::string jpeg = MakeJpeg(256, 256);
    const std::string cut = jpeg.substr(0, jpeg.size() / 2);
    buffer->Clear();
    ASSERT_EQ(buffer->LoadMemory("a", reinterpret_cast<const uint8_t*>(cut.data()), cut.size(), false),
              kZDone);
    EXPECT_EQ(buffer->GetWidth(), 256);
    // The last pixel in memory is at the top right, and a JPEG stores the top first, so the half
    // that is left contains it. The tolerance allows for lossy compression.
    EXPECT_NEAR(buffer->GetPixels()[256 * 256 * 3 - 3], 255, 10);
    ZGdiplusShutdown(token);
}

TEST_F(TextureBufferTest, KeepsFileBytes) {
    TestFolder folder;
    const std::string png = MakePng(4, 4);
    const auto* bytes = reinterpret_cast<const uint8_t*>(png.data());
    // The last argument asks the buffer to keep the file's bytes. WriteFile then writes them
    // unchanged, so even copy.jpg contains a PNG.
    ASSERT_EQ(buffer->LoadMemory("a", bytes, png.size(), true), kZDone);
    const std::string path = folder.Name("copy.jpg");
    EXPECT_EQ(buffer->WriteFile(path.c_str(), 0), kZDone);
    EXPECT_EQ(ReadTestFile(path), png);
    EXPECT_EQ(buffer->WriteFile("/nowhere/a.png", 0), kZFailed);

    buffer->Clear();
    const uint8_t* kept = nullptr;
    size_t size = 0;
    ASSERT_EQ(buffer->LoadMemory("a", bytes, png.size(), false), kZDone);
    EXPECT_FALSE(buffer->GetFileBytes(&kept, &size));
    buffer->Clear();
    // Seven bytes are one short of the PNG signature.
    EXPECT_EQ(buffer->LoadMemory("a", bytes, 7, false), kZFailed);
    EXPECT_EQ(buffer->LoadMemory("a", nullptr, 100, false), kZFailed);
    EXPECT_FALSE(buffer->IsLoaded());
}

TEST_F(TextureBufferTest, CountsTheUsersOfATexture) {
    // The two flags select separate slots. Setting an id adds no user, so the first use counts 1.
    // When the last user goes, the id of that slot goes too, while the other slot keeps its 6.
    buffer->SetTextureId(true, false, 5);
    buffer->SetTextureId(false, false, 6);
    EXPECT_EQ(buffer->AddTextureUse(true, false), 1);
    EXPECT_EQ(buffer->AddTextureUse(true, false), 2);
    EXPECT_EQ(buffer->ReleaseTextureUse(true, false), 1);
    EXPECT_EQ(buffer->GetTextureId(true, false), 5);
    EXPECT_EQ(buffer->ReleaseTextureUse(true, false), 0);
    EXPECT_FALSE(buffer->HasTextureId(true, false));
    EXPECT_EQ(buffer->GetTextureId(false, false), 6);
    EXPECT_FALSE(buffer->HasTextureId(true, true));
}

}  // namespace
