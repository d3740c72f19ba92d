/*
 * Checks how a material is written as JSON for a page and how such a text changes the material.
 * The written text is rounded, while the material keeps full precision, so writing a text back
 * must not cost any digits. The tests therefore compare the JSON for what the page sees and a
 * binary record for what is really stored. Pictures are chosen by name or address, which brings in
 * images already in the scene, downloads, and the removal of images that nothing shows.
 */
#include "webhost/material_json.h"

#include <gtest/gtest.h>

#include "core/status.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/world.h"
#include "support/memory_ostream.h"
#include "support/viewer_scene.h"

namespace {

class MaterialJson : public testing::Test {
protected:
    // Works on whatever the member material points to at the moment, so a test can switch to
    // another material by assigning it.
    int Apply(const char* json) { return ZApplyMaterialJson(material, json, scene.framework); }
    // Makes a picture as if it came within a stream: it has a file name, but no address.
    CZImage* MakeStreamImage() {
        CZImage* image = scene.MakeImage("wood.png", std::vector<CZColor>(4));
        image->SetBySource(false);
        return image;
    }
    // All values of the material, in full precision.
    std::string GetRecord() const {
        // The JSON would hide differences behind its two decimals, so comparisons for equality use
        // these bytes.
        MemoryOStream stream;
        material->WriteData(stream);
        return stream.GetBytes();
    }

    ViewerScene scene;
    // Has to follow the scene that makes it. The 0.5 appears as 127 in the JSON, since 127.5 is
    // cut and not rounded up.
    CZMaterial* material = scene.MakeMaterial({1, 0.5f, 0});
};

std::string ReplaceIn(std::string text, const std::string& from, const std::string& to) {
    // Reports the missing text by name; replace would then throw, since npos is no valid position.
    EXPECT_NE(text.find(from), std::string::npos) << from;
    return text.replace(text.find(from), from.size(), to);
}

}  // namespace

TEST_F(MaterialJson, ShowsTheMaterial) {
    material->SetKind(kZMaterialMetal);
    material->SetRoughness(0.25f);
    // Shares are shown in percent, so a roughness of 0.25 becomes 25.00. Without a picture there
    // is no "Tex" at all.
    EXPECT_EQ(ZMaterialToJson(*material),
              R"({ "Typ":"metal", "Rgh":25.00, "RflL":0, "Trm":0.00, "Dbl":false, "TopW":4.00, )"
              R"("TopC":[255, 255, 255], "Col":[255, 127, 0], "BRgh":80.00, "ETyp":"inert", "EInt":10.00, )"
              R"("EHRg":50000.00, "ESOf":3000.00, "EOn":false })");

    material->SetImageMap(MakeStreamImage());
    // The material stores radians and the JSON shows degrees: 1.5707963 becomes 90.00.
    material->GetPlacement().SetOrientation(1.5707963f);
    const std::string json = ZMaterialToJson(*material);
    EXPECT_EQ(json.substr(json.find("\"Tex\"")),
              R"("Tex":{ "Img":"wood.png", "Ori":90.00, "Scl":[1.00, 1.00], "Pos":[0.00, 0.00], )"
              R"("TilH":true, "TilV":true } })");
}

TEST_F(MaterialJson, ChangesWhatIsNamed) {
    material->SetImageMap(MakeStreamImage());
    // All cases work on one material, so "BRgh":7.00 from an earlier case is still there in the
    // last ones. A bad or missing part makes the status kZBadArguments, but the valid parts are
    // applied: "Rgh":50 counts without a type. Numbers out of range are limited, such as a
    // transmission of 150 to 100 and an orientation of 720 to 360. Scales keep their sign and at
    // least 0.01. "PORTAL" is accepted in capitals, but the type "Other" isn't.
    const struct {
        const char* json;
        int status;
        const char* after;
    } cases[] = {
        {R"({"Typ":"metallic"})", kZDone, R"("Typ":"metal")"},
        {R"({"Typ":"Other"})", kZBadArguments, R"("Typ":"metal")"},
        {R"({"Rgh":50})", kZBadArguments, R"("Rgh":50.00)"},
        {R"({"Typ":"other","Rgh":0,"Trm":150,"RflL":-3})", kZDone, R"("Rgh":0.01, "RflL":0, "Trm":100.00)"},
        {R"({"Typ":"other","Col":[1,2,128],"Trm":"x"})", kZBadArguments, R"("Col":[1, 2, 128])"},
        {R"({"Typ":"other","ETyp":"PORTAL","EInt":3})", kZDone, R"("ETyp":"portal", "EInt":3.00)"},
        {R"({"Typ":"other","BRgh":7,"Tex":{}})", kZBadArguments, R"("BRgh":7.00)"},
        {R"({"Typ":"other","Tex":{"Scl":[0,-0.001],"Ori":720,"TilH":1}})", kZBadArguments,
         R"("Ori":360.00, "Scl":[0.01, -0.01], "Pos":[0.00, 0.00], "TilH":true)"},
        {"{}", kZUnknownParam, R"("BRgh":7.00)"},
        {"[1]", kZUnknownParam, R"("BRgh":7.00)"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(Apply(test.json), test.status) << test.json;
        EXPECT_NE(ZMaterialToJson(*material).find(test.after), std::string::npos)
            << test.json << " gave " << ZMaterialToJson(*material);
    }
}

// A page that changes one value writes back the rounded texts of all others.
TEST_F(MaterialJson, KeepsWhatIsWrittenBack) {
    CZImage* picture = MakeStreamImage();
    material->SetImageMap(picture);
    material->SetRoughness(0.1234567f);
    material->SetTopColor({0.3333f, 0.6666f, 0.1111f});
    material->SetEmitterIntensity(1.23456f);
    material->GetPlacement().SetOrientation(1);
    material->GetPlacement().SetScale({1.23456f, 3});

    const std::string json = ZMaterialToJson(*material);
    const std::string record = GetRecord();
    EXPECT_EQ(Apply(json.c_str()), kZDone);
    // The roughness 0.1234567 was sent as 12.35. Taking that literally would store 0.1235, so a
    // text equal to the shown one must leave the stored value alone.
    EXPECT_EQ(GetRecord(), record);

    EXPECT_EQ(Apply(ReplaceIn(json, "\"Trm\":0.00", "\"Trm\":50").c_str()), kZDone);
    EXPECT_EQ(material->GetTransmission(), 0.5f);
    EXPECT_EQ(material->GetImageMap(), picture);
    // Undoes the one intended change, so that the records can be compared as a whole.
    material->SetTransmission(0);
    EXPECT_EQ(GetRecord(), record);

    // Writing the original text back also restores a value that the page has changed meanwhile.
    EXPECT_EQ(Apply(ReplaceIn(json, "\"Scl\":[1.23, 3.00]", "\"Scl\":[2, 0.5]").c_str()), kZDone);
    // The full value 1.23456 is no longer in the material now. To pass the last check, the text
    // 1.23 has to bring back exactly that value and not 1.23 itself.
    EXPECT_EQ(material->GetPlacement().GetScale().x, 2);
    EXPECT_EQ(Apply(json.c_str()), kZDone);
    EXPECT_EQ(GetRecord(), record);
}

// A page may move a picture in steps that are smaller than the displayed precision.
TEST_F(MaterialJson, TakesStepsTooSmallToShow) {
    material->SetImageMap(MakeStreamImage());
    // An intensity of 10.002 would be shown as 10.00, just like the current value. It must still
    // be taken, so the comparison can't be made on rounded numbers.
    EXPECT_EQ(Apply(R"({"Typ":"other","EInt":10.002,"Tex":{"Pos":[0.001,0],"Ori":0.004}})"), kZDone);
    EXPECT_FLOAT_EQ(material->GetEmitterIntensity(), 10.002f);
    EXPECT_FLOAT_EQ(material->GetPlacement().GetPosition().x, 0.001f);
    // 0.004 degrees are only about 0.00007 radians, so it is enough that the value isn't lost.
    EXPECT_GT(material->GetPlacement().GetOrientation(), 0);
}

TEST_F(MaterialJson, ShowsOtherPictures) {
    CZImage* wood = MakeStreamImage();
    // The name belongs to an image of the scene, so that one is used and nothing new is made.
    EXPECT_EQ(Apply(R"({"Typ":"other","Tex":{"Img":"wood.png"}})"), kZDone);
    EXPECT_EQ(material->GetImageMap(), wood);

    // A picture that is unknown to the scene is downloaded, and shared by later requests.
    scene.framework.page.calls.clear();
    EXPECT_EQ(Apply(R"({"Typ":"other","Tex":{"Img":"http://host/stone.png"}})"), kZDone);
    CZImageMap* stone = material->GetImageMap();
    ASSERT_NE(stone, wood);
    EXPECT_NE(ZMaterialToJson(*material).find(R"("Img":"http://host/stone.png")"), std::string::npos);
    EXPECT_TRUE(stone->IsDownloadPending());
    EXPECT_EQ(wood->GetOwnerCount(), 0);

    // Pictures from different streams can have the same name. Each material gets its own one back.
    CZImage* otherWood = MakeStreamImage();
    // From here on Apply changes a new material, while the first one goes on showing the stone.
    material = scene.MakeMaterial({1, 1, 1});
    material->SetImageMap(otherWood);
    EXPECT_EQ(Apply(R"({"Typ":"other","Tex":{"Img":"http://host/stone.png"}})"), kZDone);
    // The same address leads to the same image object, so two materials share one download.
    EXPECT_EQ(material->GetImageMap(), stone);
    EXPECT_EQ(Apply(R"({"Typ":"other","Tex":{"Img":"wood.png"}})"), kZDone);
    // Both images are called wood.png. The name alone would fit the first one as well, so the
    // material must remember which one it had.
    EXPECT_EQ(material->GetImageMap(), otherWood);

    // A failed download is repeated when the page requests the picture again, but not when a formula sets the
    // same address again.
    static_cast<CZImage*>(stone)->OnStatus(kZRequestFailed);
    stone->SetParamString(kZParamImageSource, 0, "http://host/stone.png");
    EXPECT_FALSE(stone->IsDownloadPending());
    // The request comes from yet another material, and it restarts the download on the shared
    // image.
    material = scene.MakeMaterial({1, 1, 1});
    EXPECT_EQ(Apply(R"({"Typ":"other","Tex":{"Img":"http://host/stone.png"}})"), kZDone);
    EXPECT_TRUE(stone->IsDownloadPending());
}

TEST_F(MaterialJson, KeepsNoImagesThatShowNothing) {
    // An empty name takes the picture away. The tick gives the scene the chance to drop the unused
    // image before the images are counted.
    const auto showAndRemove = [this] {
        EXPECT_EQ(Apply(R"({"Typ":"other","Tex":{"Img":"http://host/stone.png"}})"), kZDone);
        EXPECT_EQ(Apply(R"({"Typ":"other","Tex":{"Img":""}})"), kZDone);
        scene.framework.Tick(0.05f);
        return scene.world->GetDataMaps().GetCount();
    };
    // The first round sets the measure, since the scene may hold other images. If the second gives
    // the same count, repeated downloads don't pile up.
    const int count = showAndRemove();
    EXPECT_EQ(showAndRemove(), count);
}
