/*
 * Checks CZImage against a stub framework, a port that records its calls and a folder of test
 * files. An image gets its picture from a file, an address or a stream, and the tests follow its
 * load state from pending to loaded or to no picture. Images of one picture share a texture
 * buffer, so several tests compare buffer pointers and count calls to tell sharing from copying.
 * The stream tests write an image, unload it and read it back, or put records together byte by
 * byte for old versions and for impossible or damaged input.
 */
#include "material/image.h"

#include <gtest/gtest.h>

#include "core/param_value.h"
#include "entity/camera_options.h"
#include "entity/entity_addr.h"
#include "image/packed_bytes.h"
#include "material/texture_buffer.h"
#include "support/allocation_counter.h"
#include "support/near.h"
#include "support/picture_files.h"
#include "support/record_fuzzer.h"
#include "support/recording_port.h"
#include "support/records.h"

namespace {

class ImageTest : public testing::Test {
protected:
    // The test body may point framework.folder elsewhere later, which makes a bare name such as
    // "a.png" impossible to find although the file still exists.
    ImageTest() { framework.folder = folder.GetPath(); }

    // Makes an image that shows a file with the given contents.
    CZImage* MakeImage(const std::string& name, const std::string& contents) {
        // The file must exist before EnsureLoaded runs, because setting the name alone reads
        // nothing. A second call with the same name overwrites the file.
        folder.Write(name, contents);
        auto* made = framework.Make<CZImage>();
        made->SetParamString(kZParamImageFileName, 0, name.c_str());
        made->EnsureLoaded();
        // This can't be an ASSERT, which returns without a value and so doesn't compile in a
        // function that returns a pointer.
        EXPECT_TRUE(made->IsLoaded());
        return made;
    }
    // Writes an image, and returns it as read in a scene that doesn't have its picture.
    CZImage* SendImage(CZImage* sent) {
        FileOStream written;
        EXPECT_EQ(sent->WriteChunk(written), kZDone);
        // A buffer lives until its last image unloads. Without this step the reader could find the
        // sender's buffer in the framework, and the test wouldn't show that the pixels came from
        // the stream.
        sent->Unload();
        auto* received = ReadCopy<CZImage>(&framework, written, &status);
        EXPECT_EQ(status, kZDone);
        return received;
    }

    TestFolder folder;
    CZFrameworkStub framework;
    // Must stay below framework, because members are initialized in the order of their declaration
    // and this one calls framework.Make.
    CZImage* image = framework.Make<CZImage>();
    CZRecordingPort port;
    int status = kZDone;
};

// The picture has 2 x 1 pixels: a red opaque one and a blue invisible one.
std::string MakeSmallPng() {
    // Other tests depend on these values: the average colour is (0.5, 0, 0.5, 0.5), the alpha
    // range is 0 to 1, and the pixels take 2 x 1 x 4 = 8 bytes.
    return MakePng(2, 1, 8, PNG_COLOR_TYPE_RGB_ALPHA, {255, 0, 0, 255, 0, 0, 255, 0});
}

// Returns a copy, which stays valid after the image unloads. An image without a buffer gives an
// empty vector. Rows are taken to follow each other without padding.
std::vector<uint8_t> GetPixels(const CZImage* image) {
    const CZTextureBuffer* buffer = image->GetTextureBuffer();
    if (!buffer) return {};
    const int size = buffer->GetWidth() * buffer->GetHeight() * ZPixelTypeChannelCount(buffer->GetType());
    return {buffer->GetPixels(), buffer->GetPixels() + size};
}

TEST_F(ImageTest, LoadsItsFileOnFirstUse) {
    folder.Write("a.png", MakeSmallPng());
    EXPECT_EQ(image->GetLoadState(), kZPicturePending);
    image->SetParamString(kZParamImageFileName, 0, "a.png");
    EXPECT_EQ(image->GetLoadState(), kZPicturePending);
    // Asking for the width doesn't trigger loading, so it is still 0 here. Asking for the average
    // colour below does.
    EXPECT_EQ(image->GetParamLong(kZParamImageWidth, 0), 0);

    CZColor color;
    image->GetParamColor(kZParamImageAverageColor, 0, &color);
    // Both pixels count the same, whatever their alpha: red is (255 + 0) / 2 = 127.5 of 255, and
    // so is blue, although the blue pixel is invisible.
    EXPECT_TRUE(Near(color, CZColor(0.5f, 0, 0.5f, 0.5f)));
    EXPECT_EQ(image->GetLoadState(), kZPictureLoaded);
    EXPECT_EQ(image->GetParamLong(kZParamImageWidth, 0), 2);
    EXPECT_EQ(image->GetParamLong(kZParamImagePixelType, 0), kZPixelRGBA);
    CZVector2 range;
    image->GetParamVct2(kZParamImageTransparencyRange, 0, &range);
    EXPECT_TRUE(Near(range, CZVector2(0, 1)));
    EXPECT_TRUE(framework.IsModified());

    // If the file is missing, or isn't a picture, the image is white.
    folder.Write("text.png", "This is no picture.");
    // Setting a name returns the state to pending even after a failure, so the second round starts
    // afresh. Only the colour query finds out that there is no picture.
    for (const char* name : {"missing.png", "text.png"}) {
        image->SetParamString(kZParamImageFileName, 0, name);
        EXPECT_EQ(image->GetLoadState(), kZPicturePending);
        image->GetParamColor(kZParamImageAverageColor, 0, &color);
        EXPECT_TRUE(Near(color, CZColor(1, 1, 1, 1)));
        EXPECT_EQ(image->GetLoadState(), kZNoPicture);
        EXPECT_FALSE(image->BindTexture(kZTextureColor, &port, false));
    }
}

TEST_F(ImageTest, DownloadsItsAddress) {
    const char* address = "http://host/pictures/a.png";
    image->SetParamString(kZParamImageSource, 0, address);
    EXPECT_STREQ(image->GetSource(), "") << "not while it shows a file";
    image->SetParamBool(kZParamImageBySource, true);
    // While the image goes by its address, a file name can't be set. The name is the last part of
    // the address instead, hence "a.png" below.
    image->SetParamString(kZParamImageFileName, 0, "b.png");
    image->SetParamString(kZParamImageSource, 0, address);
    EXPECT_STREQ(image->GetFileName(), "a.png");
    EXPECT_EQ(framework.CountCalls("DownloadFile"), 1);
    EXPECT_EQ(image->GetLoadState(), kZPicturePending);
    EXPECT_TRUE(image->IsDownloadPending());
    // The download began when the address was set. A pending one must not be started again by a
    // later request to load.
    image->EnsureLoaded();
    EXPECT_EQ(framework.CountCalls("DownloadFile"), 1);

    // The stub downloads nothing, so the test plays that part: first it hands over the file with
    // the data, then it reports the end of the request.
    image->OnDataInFile(folder.Write("cached", MakeSmallPng()).c_str());
    image->OnStatus(kZRequestDone);
    EXPECT_EQ(image->GetLoadState(), kZPictureLoaded);
    EXPECT_EQ(image->GetWidth(), 2);

    // A second image with the same address shares the picture. Data is ignored if no image waits for it.
    auto* second = framework.Make<CZImage>();
    // The mode comes first, because an address is ignored while the image shows a file.
    second->SetBySource(true);
    second->SetSource(address);
    EXPECT_EQ(framework.CountCalls("DownloadFile"), 1);
    EXPECT_EQ(second->GetTextureBuffer(), image->GetTextureBuffer());
    // After this, second no longer waits for data, so the valid picture delivered below must be
    // dropped.
    second->Unload();
    const std::string png = MakeSmallPng();
    second->OnDataInMemory(reinterpret_cast<const uint8_t*>(png.data()), png.size());
    EXPECT_FALSE(second->HasPixels());

    // A new address cancels the current download.
    second->SetSource("http://host/b.png");
    second->SetSource("http://host/c.png");
    EXPECT_EQ(framework.CountCalls("CancelDownloadsOf"), 1);
    second->OnStatus(kZRequestFailed);
    EXPECT_EQ(second->GetLoadState(), kZNoPicture);
    // An empty address leaves nothing to wait for, so the state stays at no picture instead of
    // becoming pending.
    second->SetSource("");
    EXPECT_EQ(second->GetLoadState(), kZNoPicture);
    // Starts with an entity in it, so that the null found afterwards proves that GetAttachTarget
    // cleared it.
    CZEntityAddr target(image);
    second->GetAttachTarget(&target);
    EXPECT_EQ(target.GetEntity(), nullptr);
}

TEST_F(ImageTest, SharesTexturesWithItsBuffer) {
    // The constant is the number of a bit, not a mask, hence the shift.
    port.capabilities = 1 << kZPortAnyTextureSize;
    CZImage* first = MakeImage("a.png", MakeSmallPng());
    CZImage* second = MakeImage("a.png", MakeSmallPng());
    // Three calls from two images must end in one texture, since the texture belongs to the buffer
    // that both images share.
    ASSERT_TRUE(first->BindTexture(kZTextureColor, &port, false));
    ASSERT_TRUE(second->BindTexture(kZTextureColor, &port, false));
    ASSERT_TRUE(second->BindTexture(kZTextureColor, &port, false));
    EXPECT_EQ(port.CountCalls("CreateTexture"), 1);
    EXPECT_TRUE(port.WasCalled("CreateTexture(2, 1, 3, 0, 1)"));
    EXPECT_TRUE(port.WasCalled("SetTextureBorderColor(1, 0, 0, 1)"));

    // Another kind of port needs its own texture, and so do mipmaps.
    port.hardwareAccelerated = false;
    // The kind of port and the mipmap flag change together here, and one new texture covers both.
    ASSERT_TRUE(first->BindTexture(kZTextureColor, &port, true));
    EXPECT_EQ(port.CountCalls("CreateTexture"), 2);

    // The texture for the second kind of port was bound by first alone and is given back with it.
    // The one that both images bound has to wait until second, its last user, unloads.
    first->Unload();
    EXPECT_EQ(framework.CountCalls("ReleaseTextureLater"), 0);
    EXPECT_EQ(framework.CountCalls("ReleaseOffscreenTextureLater"), 1);
    second->Unload();
    EXPECT_EQ(framework.CountCalls("ReleaseTextureLater"), 1);
    EXPECT_TRUE(framework.textureBuffers.empty());
}

TEST_F(ImageTest, MakesCubeMapsOfSixFaces) {
    // The faces are stacked in one column: 24 rows are six faces of 4 x 4. The second call must
    // find the texture made by the first.
    CZImage* faces = MakeImage("faces.png", MakePng(4, 24));
    EXPECT_TRUE(faces->EnsureCubeMapTexture(&port, true));
    EXPECT_TRUE(faces->EnsureCubeMapTexture(&port, true));
    EXPECT_EQ(port.CountCalls("CreateCubeTexture"), 1);
    EXPECT_TRUE(port.WasCalled("CreateCubeTexture(4, 2, 1, 0)"));
    // A width of 4 needs a height of exactly 24. A height of 4 holds a single face, and 25 leaves
    // a row over. The names have no extension, so the contents alone must tell that these are
    // pictures.
    for (const int height : {4, 25}) {
        CZImage* other = MakeImage("other" + std::to_string(height), MakePng(4, height));
        EXPECT_FALSE(other->EnsureCubeMapTexture(&port, true));
    }
}

TEST_F(ImageTest, DrawsItself) {
    CZImage* drawn = MakeImage("a.png", MakeSmallPng());
    drawn->DrawPixels(CZCameraOptions(), &port, {0.5f, 0, 1});
    EXPECT_TRUE(port.WasCalled("DrawPixels(2, 1, 3, 0.5, 0, 1)"));
}

TEST_F(ImageTest, CopiesShareTheirPixels) {
    CZImage* source = MakeImage("a.png", MakeSmallPng());
    ASSERT_TRUE(image->IsCopyable());
    // Taken before the copy, because whoever watches the counter has to notice that the picture
    // changed.
    const unsigned counter = image->GetChangeCounter();
    image->CopyFrom(source);
    EXPECT_STREQ(image->GetFileName(), "a.png");
    EXPECT_EQ(image->GetTextureBuffer(), source->GetTextureBuffer());
    EXPECT_GT(image->GetChangeCounter(), counter);
    // Drops only the reference that source holds. The copy keeps the buffer alive with its 2 x 1 x
    // 4 = 8 bytes.
    source->Reset();
    EXPECT_EQ(GetPixels(image).size(), 8u);
}

TEST_F(ImageTest, KnowsWhichParametersMoveTogether) {
    // A pair matches if setting one parameter changes the other: a new file brings a new width, a
    // new address a new average colour. Width and height both follow the picture, but neither
    // drives the other.
    EXPECT_TRUE(image->MatchParamId(kZParamImageFileName, kZParamImageWidth));
    EXPECT_TRUE(image->MatchParamId(kZParamImageAverageColor, kZParamImageSource));
    EXPECT_FALSE(image->MatchParamId(kZParamImageFileName, kZParamImageSource));
    EXPECT_FALSE(image->MatchParamId(kZParamImageWidth, kZParamImageHeight));
    EXPECT_TRUE(image->IsParamSettable(kZParamImageFileName));
    // The image shows a file here. Its address becomes settable only with kZParamImageBySource.
    EXPECT_FALSE(image->IsParamSettable(kZParamImageSource));
    EXPECT_FALSE(image->IsParamAnimatable(kZParamImageSeparate));
    EXPECT_EQ(image->GetParamType(kZParamImageTransparencyRange), kZParamTypeVct2);
}

// ---- The stream

TEST_F(ImageTest, TravelsInsideAStream) {
    for (const auto& [name, file] : {std::pair{"a.png", MakeSmallPng()}, {"b.jpg", MakeJpeg(20, 10)}}) {
        CZImage* sent = MakeImage(name, file);
        // Both values have to be taken before SendImage, which unloads sent. They must match
        // exactly for the JPEG, too, so compressing its decoded pixels with loss once more would
        // fail here.
        const std::vector<uint8_t> pixels = GetPixels(sent);
        const int type = sent->GetPixelType();
        CZImage* received = SendImage(sent);
        EXPECT_STREQ(received->GetFileName(), name);
        EXPECT_EQ(received->GetPixelType(), type);
        EXPECT_EQ(GetPixels(received), pixels);
        EXPECT_EQ(received->GetLoadState(), kZPictureLoaded);
    }
}

// A page can show another picture for a while. The first one must come back, although it has no file.
TEST_F(ImageTest, GetsThePixelsOfAStreamBack) {
    CZImage* received = SendImage(MakeImage("a.png", MakeSmallPng()));
    const std::vector<uint8_t> pixels = GetPixels(received);
    ASSERT_FALSE(pixels.empty());
    // The file a.png still lies in the first folder. If it could be found there, loading it again
    // would hide a loss of the pixels kept from the stream.
    framework.folder = folder.GetPath() + "/elsewhere";
    received->SetParamString(kZParamImageFileName, 0, "b.png");
    EXPECT_FALSE(received->HasPixels());
    received->SetParamString(kZParamImageFileName, 0, "a.png");
    EXPECT_EQ(GetPixels(received), pixels);
    // Switching to an address hides the picture as another file name does, and switching back must
    // restore both the name and the pixels.
    received->SetParamBool(kZParamImageBySource, true);
    EXPECT_FALSE(received->HasPixels());
    received->SetParamBool(kZParamImageBySource, false);
    EXPECT_STREQ(received->GetFileName(), "a.png");
    EXPECT_EQ(GetPixels(received), pixels);
}

// Sorting depends on the alpha range in the stream, so it applies even if the pixels differ.
TEST_F(ImageTest, KeepsTheStoredTransparencyRange) {
    CZBufferPtr pixels = ZAllocBuffer(4);
    // An alpha of 200 is 200 / 255 = 0.78, outside the range of 0.25 to 0.75 given below. A range
    // computed again from the pixel would therefore be noticed.
    std::fill_n(pixels.get(), 4, uint8_t(200));
    framework.CreateTextureBuffer("a.png", std::move(pixels), 1, 1, kZPixelRGBA, 0.25f, 0.75f)->Release();
    // Going by address lets the image find the buffer under its name without a file. It has to
    // return to file mode before it is written, because an image that goes by address writes only
    // that address.
    image->SetBySource(true);
    image->SetSource("a.png");
    image->EnsureLoaded();
    image->SetBySource(false);
    CZImage* received = SendImage(image);
    CZVector2 range;
    received->GetParamVct2(kZParamImageTransparencyRange, 0, &range);
    EXPECT_TRUE(Near(range, CZVector2(0.25f, 0.75f)));
}

TEST_F(ImageTest, ShowsASampleUntilThePixelsCome) {
    std::vector<uint8_t> pixels;
    // Each pixel tells where it comes from: red is its column, and green counts the rows from the
    // bottom, 0 for the last row of the file.
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 10; ++x) pixels.insert(pixels.end(), {uint8_t(x), uint8_t(7 - y), 3});
    CZImage* sent = MakeImage("a.png", MakePng(10, 8, 8, PNG_COLOR_TYPE_RGB, pixels));
    const std::vector<uint8_t> whole = GetPixels(sent);
    // Now the pixels travel in a chunk of their own, and the main record holds only a sample. That
    // chunk has to be written before SendImage unloads the image.
    sent->SetParamBool(kZParamImageSeparate, true);
    FileOStream data;
    bool keepUncompressed = false;
    ASSERT_EQ(sent->WriteChunkForMode(data, kZUpdateStreamMode, &keepUncompressed), kZDone);
    EXPECT_TRUE(keepUncompressed);

    CZImage* received = SendImage(sent);
    EXPECT_EQ(received->GetLoadState(), kZPicturePending);
    EXPECT_FALSE(static_cast<CZEntity*>(received)->IsLoaded());
    const std::vector<uint8_t> sample = GetPixels(received);
    ASSERT_EQ(sample.size(), 4u * 4 * 3);
    // The step is the size divided by 4, rounded up: 10 columns give 3 and thus 0, 3, 6, 9, and 8
    // rows give 2 and thus 0, 2, 4, 6. The rows rise in green, so the buffer begins with the
    // bottom row.
    const int columns[] = {0, 3, 6, 9}, rows[] = {0, 2, 4, 6};
    for (int i = 0; i < 16; ++i) {
        EXPECT_EQ(sample[size_t(i * 3)], columns[i % 4]);
        EXPECT_EQ(sample[size_t(i * 3 + 1)], rows[i / 4]);
    }

    CZIMemoryStream stream;
    data.OpenInput(&stream);
    ASSERT_EQ(received->ReadChunkForMode(stream, kZUpdateStreamMode), kZDone);
    EXPECT_EQ(GetPixels(received), whole);
    EXPECT_EQ(received->GetLoadState(), kZPictureLoaded);
    EXPECT_TRUE(static_cast<CZEntity*>(received)->IsLoaded());
}

TEST_F(ImageTest, KeepsWhatAPageShowsWhileThePixelsCome) {
    CZImage* sent = MakeImage("a.png", MakeSmallPng());
    const std::vector<uint8_t> whole = GetPixels(sent);
    sent->SetParamBool(kZParamImageSeparate, true);
    FileOStream data;
    bool keepUncompressed = false;
    ASSERT_EQ(sent->WriteChunkForMode(data, kZUpdateStreamMode, &keepUncompressed), kZDone);

    // The page shows another file in the first round and an address in the second. Neither may be
    // replaced by the pixels that arrive late.
    for (const bool bySource : {false, true}) {
        // SendImage unloaded sent in the round before. Setting the name lets it load again, which
        // is why the folder is restored at the end of each round.
        sent->SetParamString(kZParamImageFileName, 0, "a.png");
        CZImage* received = SendImage(sent);
        framework.folder = folder.GetPath() + "/elsewhere";
        received->SetParamString(kZParamImageFileName, 0, "b.png");
        received->SetParamBool(kZParamImageBySource, bySource);

        CZIMemoryStream stream;
        data.OpenInput(&stream);
        // The pixels are accepted and the entity counts as loaded, but they are only put aside,
        // since the image now shows something else.
        EXPECT_EQ(received->ReadChunkForMode(stream, kZUpdateStreamMode), kZDone);
        EXPECT_TRUE(static_cast<CZEntity*>(received)->IsLoaded());
        EXPECT_FALSE(received->HasPixels());
        // The mode has to change before the name, which can't be set while the image goes by
        // address.
        received->SetParamBool(kZParamImageBySource, false);
        received->SetParamString(kZParamImageFileName, 0, "a.png");
        EXPECT_EQ(GetPixels(received), whole);
        framework.folder = folder.GetPath();
    }
}

// Products of different makers can contain different pictures of the same name.
TEST_F(ImageTest, SharesPicturesButNotNames) {
    FileOStream written, other;
    CZImage* sent = MakeImage("a.png", MakeSmallPng());
    ASSERT_EQ(sent->WriteChunk(written), kZDone);
    // Lets go of the first picture before another file takes its name, so that the next image
    // can't share the old buffer.
    sent->Unload();
    ASSERT_EQ(MakeImage("a.png", MakePng(1, 1, 8, PNG_COLOR_TYPE_RGB, {9, 9, 9}))->WriteChunk(other), kZDone);
    const auto* first = ReadCopy<CZImage>(&framework, written, &status);
    // The 1 x 1 picture is still loaded under the same name, yet both reads of the first stream
    // must end in one buffer.
    EXPECT_EQ(ReadCopy<CZImage>(&framework, written, &status)->GetTextureBuffer(), first->GetTextureBuffer());
    const auto* namesake = ReadCopy<CZImage>(&framework, other, &status);
    EXPECT_EQ(GetPixels(namesake), (std::vector<uint8_t>{9, 9, 9}));
    EXPECT_TRUE(first->CanReplace(*first));
    EXPECT_FALSE(first->CanReplace(*namesake));
    EXPECT_TRUE(first->CanReplace(*image)) << "which has no pixels";
    // Replacing goes one way: an image with pixels can stand in for one without, but not the
    // reverse, which would lose the picture.
    EXPECT_FALSE(image->CanReplace(*first));
}

TEST_F(ImageTest, NamesItsAddressOnly) {
    image->SetBySource(true);
    // Stores the address without starting a download, unlike SetSource. The count at the end
    // depends on this.
    image->SetSourcePath("http://host/a.png");
    image->SetParamBool(kZParamImageSeparate, true);
    // An image that goes by address has no pixels to send later, so the separate flag has no
    // effect.
    EXPECT_FALSE(image->SupportsStreamMode(kZUpdateStreamMode));
    const CZImage* received = SendImage(image);
    EXPECT_TRUE(received->IsBySource());
    EXPECT_STREQ(received->GetSource(), "http://host/a.png");
    EXPECT_EQ(framework.CountCalls("DownloadFile"), 0);
}

std::string Bytes(std::initializer_list<int> values) {
    return std::string(values.begin(), values.end());
}
std::string Long(int value) {
    // Copies the bytes in the machine's own order: 2 becomes 02 00 00 00 on a little-endian one.
    return std::string(reinterpret_cast<const char*>(&value), 4);
}

TEST_F(ImageTest, ReadsOldRecords) {
    // The length is needed because the text starts with a zero byte, where a plain C string would
    // end: 1 + 10 for the path + 1 for the closing zero = 12. Reading drops the folders of the
    // path and keeps a.png.
    const std::string name = std::string("\0c:\\x\\a.png\0", 12), noName = Bytes({0});
    // Two pixels of four bytes, 2 x 1 x 4 = 8. As type 2 in version 1.0.800 they lose each 9 and
    // leave six bytes. As type 3 in 1.0.802 all eight remain.
    const std::string twoPixels = Bytes({1, 2, 3, 9, 4, 5, 6, 9});
    struct Case {
        CZStreamVersion version;
        int use;
        std::string record;
        // The last record holds two names, and the second one, b.png, wins.
        const char* name;
        std::vector<uint8_t> pixels;
    };
    for (const Case& c : {
             // The pixels follow a bool, the type and a number. Up to version 1.0.800, each has an unused
             // byte.
             Case{{1, 0, 800, 0},
                  kZStreamFile,
                  noName + Bytes({0, 2, 0}) + Long(2) + Long(1) + Long(8) + twoPixels,
                  "",
                  {1, 2, 3, 4, 5, 6}},
             {{1, 0, 802, 0},
              kZStreamFile,
              noName + Bytes({0, 3, 0}) + Long(2) + Long(1) + Long(8) + twoPixels,
              "",
              {1, 2, 3, 9, 4, 5, 6, 9}},
             {{1, 5, 110, 0}, kZStreamOfNames, name, "a.png", {}},
             {{1, 5, 115, 0}, kZStreamOfNames, name + Bytes({0, 0}), "a.png", {}},
             {{3, 0, 14, 0}, 3, name + Bytes({1}) + "b.png" + Bytes({0}), "b.png", {}},
         }) {
        SCOPED_TRACE(c.version.build);
        auto* read = framework.Make<CZImage>();
        read->SetStreamMode(kZUpdateStreamMode, true);
        EXPECT_EQ(ReadDataOf(read, c.record, c.version, c.use), kZDone);
        EXPECT_STREQ(read->GetFileName(), c.name);
        EXPECT_EQ(GetPixels(read), c.pixels);
    }
}

// Returns the record of an image without names, which contains the picture.
std::string MakeNamelessRecord(int type, int width, int height, int storage, const std::string& data) {
    // The fields before the data take 5 + 8 + 4 + 4 + 1 + 4 = 26 bytes. The length comes from the
    // data, so a wrong size has to be given through width and height.
    return Bytes({1, 0, 0, 2, type}) + std::string(8, '\0') + Long(width) + Long(height) + Bytes({storage}) +
           Long(int(data.size())) + data;
}

TEST_F(ImageTest, SharesNoPictureWithoutAName) {
    const auto read = [&](int width) {
        const std::string record = MakeNamelessRecord(kZPixelRGB, width, 10, 4, MakeJpeg(width, 10));
        ASSERT_EQ(ReadDataOf(image, record, kZWriterVersion), kZDone);
        EXPECT_EQ(image->GetWidth(), width);
    };
    read(20);
    CZTextureBuffer* held = image->GetTextureBuffer();
    // Keeps the first buffer alive while the next picture is read. If pictures without a name were
    // looked up by their empty name, the second read would find this one and report a width of 20
    // instead of 30.
    held->AddRef();
    read(30);
    held->Release();
}

TEST_F(ImageTest, RefusesImpossibleSizes) {
    const uint8_t pixel[3] = {1, 1, 1};
    CZBufferPtr block;
    size_t size = 0;
    ASSERT_EQ(ZPackBytes(pixel, 3, &block, &size), kZDone);
    const std::string packed(block.get(), block.get() + size);
    struct Case {
        std::string record;
        int status;
    };
    // One pixel of type 2 needs the 3 bytes that were packed, and an empty picture needs none.
    // Sizes of 1 << 20 give 2^40 pixels, which would wrap to 0 in 32 bits. A size of 1 x 2 needs 6
    // bytes but gets 3. Cut to 30 bytes, the last record keeps just 4 bytes of its data.
    for (const Case& c : {Case{MakeNamelessRecord(2, 1, 1, 3, packed), kZDone},
                          {MakeNamelessRecord(0, 0, 0, 3, ""), kZDone},
                          {MakeNamelessRecord(0, 1, 1, 3, packed), kZFailed},
                          {MakeNamelessRecord(11, 1, 1, 3, packed), kZFailed},
                          {MakeNamelessRecord(2, -1, 1, 3, packed), kZFailed},
                          {MakeNamelessRecord(2, 1 << 20, 1 << 20, 3, packed), kZFailed},
                          {MakeNamelessRecord(2, 10000, 1000, 3, packed), kZFailed},
                          {MakeNamelessRecord(2, 1, 2, 3, packed), kZFailed},
                          {MakeNamelessRecord(2, 1, 1, 5, packed), kZFailed},
                          {MakeNamelessRecord(2, 1, 1, 3, packed).substr(0, 30), kZBadStream}}) {
        AllocationCounter memory;
        auto* read = framework.Make<CZImage>();
        EXPECT_EQ(ReadDataOf(read, c.record, kZWriterVersion), c.status);
        // A size has to be refused before memory is reserved for it: 10000 x 1000 pixels of 3
        // bytes would take 30,000,000 bytes.
        EXPECT_LT(memory.GetPeak(), 100000);
        read->Unload();
    }
}

TEST_F(ImageTest, SurvivesDamagedRecords) {
    // The two rounds take different paths: a JPEG inside the record, and a PNG whose pixels travel
    // separately.
    for (const bool separate : {false, true}) {
        CZImage* sent = MakeImage(separate ? "a.png" : "a.jpg", separate ? MakeSmallPng() : MakeJpeg(9, 9));
        sent->SetParamBool(kZParamImageSeparate, separate);
        FileOStream written;
        ASSERT_EQ(sent->WriteChunk(written), kZDone);
        const std::string record = written.GetBytes().substr(2);  // without the opening tag
        // The record is also read as version 1.0.800, whose layout differs, so that the code for
        // old records meets unexpected bytes, too.
        for (const CZStreamVersion& version : {kZWriterVersion, CZStreamVersion{1, 0, 800, 0}}) {
            FuzzRecord(record, [&](const uint8_t* bytes, size_t size) {
                // A new image for each damaged record keeps one failure from affecting the next,
                // and its destructor also runs on whatever was read. No status is checked, since
                // damaged input may fail or succeed.
                CZImage copy;
                copy.SetFramework(&framework);
                CZIMemoryStream stream;
                stream.SetView(bytes, int64_t(size));
                stream.SetStreamVersion(&version);
                stream.SetMode(kZStreamFile);
                stream.SetPass(kZDataPass);
                copy.ReadChunk(stream);
            });
        }
    }
}

}  // namespace
