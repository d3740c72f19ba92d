/*
 * Tests a text that renders itself into a picture. A changed parameter leaves the picture pending,
 * EnsureLoaded renders it, and DrawPixels puts it on a port. The last test checks the bytes of the
 * written record, reads them back, copies the result and feeds fuzzed records to the reader. The
 * fixture keeps GDI+ running from before the text is made until the test has ended.
 */
#include "material/text_map.h"

#include <gtest/gtest.h>

#include "core/param_value.h"
#include "entity/camera_options.h"
#include "image/fallback_decoder.h"
#include "image/text_image.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"
#include "support/records.h"

namespace {

class TextMapTest : public testing::Test {
protected:
    ~TextMapTest() override { ZGdiplusShutdown(token); }

    // Members are initialised in this order, so GDI+ is running before the framework makes the
    // text.
    uintptr_t token = ZGdiplusStartup();
    CZFrameworkStub framework;
    CZ2DText* text = framework.Make<CZ2DText>();
};

TEST_F(TextMapTest, RendersWhenItIsNeeded) {
    EXPECT_EQ(text->GetLoadState(), kZNoPicture);
    EXPECT_EQ(text->GetParamLong(kZParamTextMapSize, 0), 8);
    EXPECT_EQ(text->GetMinAlpha(), 1);
    text->SetParamString(kZParamTextMapText, 0, "Label");
    EXPECT_EQ(text->GetLoadState(), kZPicturePending);
    text->EnsureLoaded();
    EXPECT_EQ(text->GetLoadState(), kZPictureLoaded);
    EXPECT_EQ(text->GetMinAlpha(), 0);
    EXPECT_GT(text->GetOriginY(), 0);
    const int width = text->GetWidth();

    const unsigned counter = text->GetChangeCounter();
    // Setting the text it already has must not count as a change.
    text->SetParamString(kZParamTextMapText, 0, "Label");
    EXPECT_EQ(text->GetChangeCounter(), counter);
    text->SetParamString(kZParamTextMapFont, 0, "Courier New");
    EXPECT_GT(text->GetChangeCounter(), counter);
    text->EnsureLoaded();
    EXPECT_EQ(text->GetWidth(), width) << "a font waits for the next change";
    text->SetParamLong(kZParamTextMapSize, 0, 20);
    EXPECT_EQ(text->GetLoadState(), kZPicturePending);
    text->EnsureLoaded();
    EXPECT_GT(text->GetWidth(), width);
}

TEST_F(TextMapTest, DrawsInItsColour) {
    CZRecordingPort port;
    text->SetParamString(kZParamTextMapText, 0, "Label");
    text->SetParamColor(kZParamTextMapColor, 0, {1, 0, 0, 1});
    text->EnsureLoaded();
    text->ApplyColor(&port);
    text->DrawPixels(CZCameraOptions(), &port, {0.5f, 0, 0});
    EXPECT_TRUE(Near(*port.GetColor(), CZColor(1, 0, 0, 1)));
    EXPECT_EQ(port.CountCalls("DrawImage"), 1);
    // The text is drawn as pixels and offers no texture, so binding must report false.
    EXPECT_FALSE(text->BindTexture(kZTextureColor, &port, false));
}

TEST_F(TextMapTest, TravelsInAStream) {
    text->SetParamString(kZParamTextMapText, 0, "ab");
    text->SetParamString(kZParamTextMapFont, 0, "c");
    text->SetParamLong(kZParamTextMapStyle, 0, 3);
    // 300 doesn't fit into one byte, so the record also shows the byte order: 0x012C becomes 2c 01
    // 00 00.
    text->SetParamLong(kZParamTextMapSize, 0, 300);
    FileOStream written;
    ASSERT_EQ(text->WriteData(written), kZDone);
    // The base data, no file, the text, the font, the style, the size and white.
    const std::string white = "0000803f0000803f0000803f0000803f";
    EXPECT_EQ(written.GetHex(),
              "010000"
              "616200"
              "6300"
              "03"
              "2c010000" +
                  white);
    auto* copy = framework.Make<CZ2DText>();
    ASSERT_EQ(ReadDataOf(copy, written.GetBytes(), kZWriterVersion), kZDone);
    EXPECT_STREQ(copy->GetParamString(kZParamTextMapText, 0), "ab");
    EXPECT_EQ(copy->GetParamLong(kZParamTextMapSize, 0), 300);
    EXPECT_EQ(copy->GetLoadState(), kZPicturePending);

    auto* second = framework.Make<CZ2DText>();
    // The copy is still pending here and the test loads neither object, yet the second one must
    // have pixels.
    second->CopyFrom(copy);
    EXPECT_TRUE(second->HasPixels());
    FuzzRecord(written.GetBytes(),
               [&](const uint8_t* bytes, size_t size) {
                   // The status is ignored because a damaged record may be refused. What counts is
                   // that reading, and then rendering whatever was read, ends without a crash.
                   CZ2DText read;
                   read.SetFramework(&framework);
                   ReadDataOf(&read, std::string(reinterpret_cast<const char*>(bytes), size),
                              kZWriterVersion);
                   read.EnsureLoaded();
               },
               {.rounds = 200});
}

}  // namespace
