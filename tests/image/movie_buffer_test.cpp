#include "image/movie_buffer.h"

#include <gtest/gtest.h>

#include "core/status.h"
#include "support/gif_file.h"
#include "support/picture_files.h"
#include "support/record_fuzzer.h"

namespace {

class GifMovieTest : public testing::Test {
protected:
    int Open(const std::string& file) { return movie.Open(m_folder.Write("a.gif", file).c_str()); }

    // Returns a pixel of the current frame as 0xRRGGBB, counted from the top left corner.
    unsigned GetPixel(int x, int y) {
        const int fromBottom = movie.GetFrameHeight() - 1 - y;
        const uint8_t* pixel = movie.GetFrameBits() + (fromBottom * movie.GetFrameWidth() + x) * 3;
        return unsigned(pixel[2] << 16 | pixel[1] << 8 | pixel[0]);
    }

    CZMovieBuffer_GIF movie;

private:
    TestFolder m_folder;
};

constexpr unsigned kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF, kWhite = 0xFFFFFF;

TEST_F(GifMovieTest, ShowsTheFrameOfATime) {
    ASSERT_EQ(Open(MakeGif(1, 1, {{1, 1, {0}, 10}, {1, 1, {1}, 20}, {1, 1, {2}, 0}})), kZDone);
    EXPECT_FLOAT_EQ(movie.GetDuration(), 0.4f);
    EXPECT_EQ(GetPixel(0, 0), kRed);
    struct Case {
        float time, shownTime;
        unsigned color;
    };
    for (const Case& c : {Case{0.15f, 0.1f, kGreen},
                          {0.35f, 0.3f, kBlue},
                          {1.0f, 0.3f, kBlue},
                          {0.05f, 0, kRed},
                          {-1, 0, kRed},
                          {0.1f, 0, kRed}}) {
        movie.SetTime(c.time);
        EXPECT_FLOAT_EQ(movie.GetTime(), c.shownTime);
        EXPECT_EQ(GetPixel(0, 0), c.color) << c.time;
    }
    movie.Play();
    EXPECT_TRUE(movie.IsPlaying());
    movie.Close();
    EXPECT_FALSE(movie.IsPlaying());
    EXPECT_FALSE(movie.IsValid());
    EXPECT_EQ(movie.GetFrameBits(), nullptr);
}

TEST_F(GifMovieTest, StretchesFramesToTextureSizes) {
    struct Case {
        int width, height, frameWidth, frameHeight;
    };
    for (const Case& c : {Case{1, 1, 1, 1}, {100, 60, 128, 64}, {600, 300, 512, 512}}) {
        // The frame has 2 x 2 pixels and is stretched over the movie: red and green above blue and white.
        ASSERT_EQ(Open(MakeGif(c.width, c.height, {{2, 2, {0, 1, 2, 3}}})), kZDone);
        EXPECT_EQ(movie.GetWidth(), c.width);
        EXPECT_EQ(movie.GetHeight(), c.height);
        ASSERT_EQ(movie.GetFrameWidth(), c.frameWidth);
        ASSERT_EQ(movie.GetFrameHeight(), c.frameHeight);
        if (c.width == 1) continue;
        EXPECT_EQ(GetPixel(c.frameWidth / 2 - 1, 0), kRed);
        EXPECT_EQ(GetPixel(c.frameWidth / 2, 0), kGreen);
        EXPECT_EQ(GetPixel(0, c.frameHeight / 2), kBlue);
        EXPECT_EQ(GetPixel(c.frameWidth - 1, c.frameHeight - 1), kWhite);
    }
}

TEST_F(GifMovieTest, TakesColoursFromTheNearestTable) {
    const std::vector<uint8_t> own = {1, 2, 3, 4, 5, 6};
    ASSERT_EQ(Open(MakeGif(1, 1, {{1, 1, {1}}, {1, 1, {1}, 10, own}, {1, 1, {9}, 10}})), kZDone);
    EXPECT_EQ(GetPixel(0, 0), kGreen);
    movie.SetTime(0.15f);
    EXPECT_EQ(GetPixel(0, 0), 0x040506u);
    movie.SetTime(1);
    EXPECT_EQ(GetPixel(0, 0), 0u) << "a colour that the palette lacks";

    ASSERT_EQ(Open(MakeGif(1, 1, {{1, 1, {1}}}, {})), kZDone);
    EXPECT_EQ(GetPixel(0, 0), 0x010101u) << "a grey, without any palette";
}

TEST_F(GifMovieTest, PutsInterlacedRowsInOrder) {
    GifFrame small{1, 3, {0, 1, 2}};
    small.interlaced = true;
    ASSERT_EQ(Open(MakeGif(4, 4, {small})), kZDone);
    const unsigned expected[] = {kRed, kBlue, kBlue, kGreen};
    for (int y = 0; y < 4; ++y) EXPECT_EQ(GetPixel(0, y), expected[y]) << y;

    // The rows are stored in four passes, from 0 and 8 to the odd ones. Each has its own grey.
    std::vector<uint8_t> greys, order;
    for (int y = 0; y < 16; ++y) greys.insert(greys.end(), {uint8_t(y), uint8_t(y), uint8_t(y)});
    for (const auto& [first, step] : {std::pair{0, 8}, {4, 8}, {2, 4}, {1, 2}})
        for (int y = first; y < 16; y += step) order.push_back(uint8_t(y));
    GifFrame large{1, 16, order};
    large.interlaced = true;
    ASSERT_EQ(Open(MakeGif(16, 16, {large}, greys)), kZDone);
    for (int y = 0; y < 16; ++y) EXPECT_EQ(GetPixel(0, y), unsigned(y * 0x010101));
}

TEST_F(GifMovieTest, UnpacksCodes) {
    // Code 6 is used as soon as it is defined, and means two red pixels. Code 7 means three.
    const auto pack = [](std::initializer_list<std::pair<int, int>> codes) {
        GifBits bits;
        for (const auto& [code, width] : codes) bits.Add(code, width);
        return char(2) + bits.Finish();
    };
    GifFrame frame{4, 2};
    frame.data = pack({{4, 3}, {0, 3}, {6, 3}, {7, 3}, {1, 4}, {1, 4}});
    ASSERT_EQ(Open(MakeGif(4, 2, {frame})), kZDone);
    for (int i = 0; i < 8; ++i) EXPECT_EQ(GetPixel(i % 4, i / 4), i < 6 ? kRed : kGreen) << i;

    // The end code can come early. The rest of the frame then has the first colour. A code without a meaning
    // is an error, and so is a missing end code.
    frame.data = pack({{4, 3}, {1, 3}, {5, 3}});
    EXPECT_EQ(Open(MakeGif(4, 2, {frame})), kZDone);
    EXPECT_EQ(GetPixel(3, 1), kRed);
    frame.data = pack({{4, 3}, {6, 3}, {1, 3}, {5, 3}});
    EXPECT_EQ(Open(MakeGif(4, 2, {frame})), kZFailed);
    frame.data = pack({{4, 3}, {1, 3}});
    EXPECT_EQ(Open(MakeGif(4, 2, {frame})), kZFailed);
}

// If a long picture has no clear code, the table fills up, and the picture goes on with the codes in it.
TEST_F(GifMovieTest, GoesOnWithAFullTable) {
    constexpr int kPixels = 90 * 90;
    GifFrame frame{90, 90};
    GifBits bits;
    bits.Add(4, 3);
    int width = 3, nextFree = 6;
    for (int i = 0; i < kPixels; ++i) {
        bits.Add(i % 3, width);
        if (i > 0 && nextFree < 4096 && ++nextFree == 1 << width && width < 12) ++width;
    }
    bits.Add(5, width);
    frame.data = char(2) + bits.Finish();
    ASSERT_EQ(Open(MakeGif(128, 128, {frame})), kZDone);
    const unsigned colors[] = {kRed, kGreen, kBlue};
    // The corner shows the last pixel of the frame.
    EXPECT_EQ(GetPixel(127, 127), colors[(kPixels - 1) % 3]);
}

TEST_F(GifMovieTest, RefusesOtherFiles) {
    EXPECT_EQ(movie.Open("/nowhere/a.gif"), kZFailed);
    EXPECT_EQ(Open(MakePng(2, 2)), kZFailed);
    EXPECT_EQ(Open(MakeGif(1, 1, {})), kZFailed);
    EXPECT_EQ(movie.OpenMemory(0, nullptr, kZMovieGif), kZNothingToDo);
    EXPECT_EQ(movie.OpenMemory(0, nullptr, kZMovieAvi), kZBadStream);
    EXPECT_EQ(movie.OpenURL("http://a/b.gif"), kZUnknownCommand);

    CZMovieBuffer plain;
    EXPECT_EQ(plain.Open("a.avi"), kZFailed);
    EXPECT_FALSE(plain.IsValid());
}

TEST(GifDecoder, SurvivesDamagedFiles) {
    GifFrame interlaced{5, 5, std::vector<uint8_t>(25, 1), 10, {1, 2, 3, 4, 5, 6}};
    interlaced.interlaced = true;
    FuzzRecord(MakeGif(5, 5, {{5, 5, std::vector<uint8_t>(25, 2), 5}, interlaced}),
               [](const uint8_t* bytes, size_t size) {
                   CZGifFile file;
                   ZDecodeGif(bytes, size, &file);
                   for (const CZGifFrame& frame : file.frames)
                       for (int y = 0; y < frame.height; y += 1 + frame.height / 100) {
                           const uint8_t* row = frame.GetRow(y);
                           if (row) frame.GetColor(row[frame.width - 1]);
                       }
               });
}

}  // namespace
