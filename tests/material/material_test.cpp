/*
 * Checks CZMaterial and the functions that convert between roughness, shininess and lighting
 * colours. Setting a colour, a luminosity or a gloss makes the material derive further values, and
 * the tests compare these with numbers worked out by hand. Others count revisions and notices, and
 * follow the links between a material, its pictures and its users. The stream tests build records
 * from bytes and floats, read them as different versions, and check that a current record is
 * written back unchanged.
 */
#include "material/material.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/param_value.h"
#include "material/image.h"
#include "material/material_optics.h"
#include "material/texture_buffer.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/record_fuzzer.h"
#include "support/records.h"

namespace {

// The expected colours are fractions of this one: a factor of 0.75 gives (0.15, 0.3, 0.6), and
// 0.25 gives (0.05, 0.1, 0.2).
const CZColor kBlue(0.2f, 0.4f, 0.8f, 1);

class MaterialTest : public testing::Test {
protected:
    // Lets the framework create a CZImage from its class number. MakesOneEnvironmentImage expects
    // such an image without making one itself.
    MaterialTest() { framework.factory.Register<CZImage>(kZClassImage); }

    CZFrameworkStub framework;
    // Must stay below framework, whose AddWorld it calls. The number serves to put a material into
    // that world.
    int world = framework.AddWorld();
    CZMaterial* material = framework.Make<CZMaterial>();
};

TEST(MaterialOptics, ShininessAndRoughnessUndoEachOther) {
    // The ends 0 and 1 are left out, because they have fixed results, which are checked
    // separately.
    for (const float roughness : {0.1f, 0.25f, 0.5f, 0.8f, 0.95f})
        EXPECT_NEAR(ZRoughnessFromShininess(ZShininessFromRoughness(roughness)), roughness, 1e-4)
            << roughness;
    // In the formula below, x = 0 gives ln(cos 0) = 0 and a division by zero, so this end needs a
    // result of its own. Towards x = 1 the cosine goes to 0 and the shininess does, too.
    EXPECT_EQ(ZShininessFromRoughness(0), 1);
    EXPECT_EQ(ZShininessFromRoughness(1), 0);
    EXPECT_EQ(ZRoughnessFromShininess(0), 1);
    // cos(0.5283 x pi/2) = 0.6749; -1 / (128 ln 0.6749)
    EXPECT_NEAR(ZShininessFromRoughness(0.5f), 0.01987f, 1e-4);
}

TEST(MaterialOptics, FindsTheColourBehindLightingColours) {
    // Diffuse and emissive are the shares 1 - luminosity and luminosity of the colour. At 0.3,
    // blue splits into 0.56 and 0.24. Their sum gives back 0.8, and 0.24 / 0.8 gives 0.3. At 0 and
    // 1 one of the two is black, and the colour must still be found.
    for (const float luminosity : {0.0f, 0.3f, 0.5f, 0.9f, 1.0f}) {
        CZColor ambient, diffuse, specular, emissive, color;
        ZDeriveLightingColors(kBlue, luminosity, 0.5f, &ambient, &diffuse, &specular, &emissive);
        // No valid luminosity is negative, so a result that was never stored would be noticed.
        float found = -1;
        ZColorFromGLColors(diffuse, emissive, &color, &found);
        EXPECT_NEAR(found, luminosity, 1e-6);
        EXPECT_TRUE(Near(color, kBlue)) << luminosity;
    }
}

TEST_F(MaterialTest, DerivesLightingColours) {
    material->SetActiveColor(kBlue);
    // A quarter of the colour goes to the emissive part and the other three quarters to ambient
    // and diffuse. Alpha isn't scaled.
    material->SetLuminosity(0.25f);
    EXPECT_TRUE(Near(material->GetAmbient(), CZColor(0.15f, 0.3f, 0.6f, 1)));
    EXPECT_TRUE(Near(material->GetDiffuse(), CZColor(0.15f, 0.3f, 0.6f, 1)));
    EXPECT_TRUE(Near(material->GetEmissive(), CZColor(0.05f, 0.1f, 0.2f, 1)));
    // In the initial model the highlight is a grey as bright as the shininess, whatever the colour
    // of the material.
    const float s = material->GetShininess();
    EXPECT_TRUE(Near(material->GetSpecular(), CZColor(s, s, s, 1)));

    // In the other models, the colours depend on the roughness. At 0.5, little of the colour is diffuse.
    material->SetLightingModel(kZModelFlat);
    EXPECT_TRUE(Near(material->GetDiffuse(), CZColor(0.15f, 0.3f, 0.6f, 1)))
        << "a new model alone changes nothing";
    // Any setter that derives the colours again would do. From here on the formula of the new
    // model applies: each channel of the diffuse colour is 0.3875 of the original, as in 0.2 x
    // 0.3875 = 0.0775.
    material->SetLuminosity(0);
    EXPECT_TRUE(Near(material->GetDiffuse(), CZColor(0.0775f, 0.155f, 0.31f, 1), 1e-4f));
    // The highlight is half as strong as a mix of 255 parts of the material's colour and one part
    // of white. For red this is 0.2 x 0.498 + 0.00195 = 0.1016.
    const float white = 0.5f / 256, own = 0.5f * (1 - 1.0f / 256);
    EXPECT_TRUE(Near(material->GetSpecular(),
                     CZColor(0.2f * own + white, 0.4f * own + white, 0.8f * own + white, 1)));
}

TEST_F(MaterialTest, KeepsExplicitColours) {
    material->SetActiveColor(kBlue);
    material->SetLightingModel(kZModelWireframe);
    // The wireframe model has no explicit colours, so the request is dropped and not kept for a
    // later model. That is why it is repeated for the toon model.
    material->SetExplicitColors(true);
    EXPECT_FALSE(material->HasExplicitColors()) << "not in this model";
    EXPECT_FALSE(material->IsParamSettable(kZParamMaterialAmbient));

    material->SetLightingModel(kZModelToon);
    material->SetExplicitColors(true);
    EXPECT_TRUE(material->IsParamSettable(kZParamMaterialAmbient));
    material->SetParamColor(kZParamMaterialAmbient, 0, {1, 0, 0, 1});
    // With explicit colours this sets the diffuse colour and leaves the ambient one red. Together
    // with the equal emissive colour below, it later adds up to kBlue: 0.1 + 0.1 = 0.2 for red,
    // half of it emissive.
    material->SetActiveColor({0.1f, 0.2f, 0.4f, 1});
    material->SetParamColor(kZParamMaterialEmissive, 0, {0.1f, 0.2f, 0.4f, 1});
    // Ignored while the colours are explicit, since a luminosity would derive them again and
    // overwrite them.
    material->SetLuminosity(1);
    EXPECT_EQ(material->GetLuminosity(), 0);
    EXPECT_TRUE(Near(material->GetAmbient(), CZColor(1, 0, 0, 1)));

    // A model without explicit colours converts them back into a colour, with a luminosity of 0.5.
    material->SetLightingModel(kZModelFlat);
    EXPECT_FALSE(material->HasExplicitColors());
    EXPECT_TRUE(Near(material->GetActiveColor(), kBlue));
    EXPECT_FLOAT_EQ(material->GetLuminosity(), 0.5f);
}

TEST_F(MaterialTest, KeepsValuesInRange) {
    struct Case {
        int id;
        float value, kept;
    };
    // Values beyond a limit are moved to it and not refused: an outline width of 30 becomes 20.
    // Roughness and extra scale have lower limits above zero, 0.0001 and 0.1, so a page can't set
    // them to zero.
    for (const Case& c : {Case{kZParamMaterialRoughness, 0, 0.0001f},
                          {kZParamMaterialShininess, 2, 1},
                          {kZParamMaterialLuminosity, -1, 0},
                          {kZParamMaterialTransmission, 3, 1},
                          {kZParamMaterialTopWeight, -3, 0},
                          {kZParamMaterialBaseRoughness, 7, 1},
                          {kZParamMaterialEmitterRange, -1, 0},
                          {kZParamMaterialOutlineWidth, 30, 20},
                          {kZParamMaterialExtraScale, 0, 0.1f},
                          {20001020, 5, 1e9f},
                          {20001021, 5, 1}}) {
        material->SetParamFloat(c.id, 0, c.value);
        EXPECT_FLOAT_EQ(material->GetParamFloat(c.id, 0), c.kept) << c.id;
        EXPECT_EQ(material->GetParamType(c.id), kZParamTypeFloat) << c.id;
    }
    // Pages have their own codes for the lighting models.
    EXPECT_EQ(material->GetParamLong(kZParamMaterialLightingModel, 0), 0);
    // The codes don't follow the order of the models, so they need a translation both ways. A code
    // above 4 counts as 4: 9 selects the hidden line model and reads back as 4.
    for (const auto& [code, model] :
         {std::pair{2, kZModelWireframe}, {1, kZModelToon}, {9, kZModelHiddenLine}}) {
        material->SetParamLong(kZParamMaterialLightingModel, 0, code);
        EXPECT_EQ(material->GetLightingModel(), model);
        EXPECT_EQ(material->GetParamLong(kZParamMaterialLightingModel, 0), std::min(code, 4));
    }
    // A kind of 0 from a page is stored as kZMaterialOther.
    material->SetParamLong(kZParamMaterialKind, 0, 0);
    EXPECT_EQ(material->GetKind(), kZMaterialOther);
    EXPECT_EQ(material->GetParamType(20001008), kZParamTypeNone);
}

TEST_F(MaterialTest, TurnsGlossIntoRoughness) {
    struct Case {
        float gloss, roughness;
        bool doubleLayer;
        int reflections;
    };
    // The roughness is (1 - sqrt(gloss)) / 2: 0.04 gives (1 - 0.2) / 2 = 0.4, and 0.64 gives 0.1.
    // A negative gloss and NAN count as 0, hence 0.5. A gloss of 1 gives a true 0, below the limit
    // of 0.0001 that applies when the roughness itself is set.
    for (const Case& c : {Case{0.04f, 0.4f, true, 0},
                          {0.25f, 0.25f, false, 1},
                          {0.64f, 0.1f, false, 2},
                          {1, 0, false, 4},
                          {-5, 0.5f, true, 0},
                          {NAN, 0.5f, true, 0}}) {
        material->SetParamFloat(kZParamMaterialGloss, 0, c.gloss);
        EXPECT_NEAR(material->GetRoughness(), c.roughness, 1e-6) << c.gloss;
        EXPECT_EQ(material->IsDoubleLayer(), c.doubleLayer) << c.gloss;
        EXPECT_EQ(material->GetReflectionLevel(), c.reflections) << c.gloss;
    }

    // The highlight colour follows. The revision changes, so copies of the material are updated, too.
    const unsigned revision = material->GetRevision();
    material->SetParamFloat(kZParamMaterialGloss, 0, 0.64f);
    // The gloss is computed back from the roughness: (1 - 2 x 0.1) squared is 0.64.
    EXPECT_NEAR(material->GetParamFloat(kZParamMaterialGloss, 0), 0.64f, 1e-6);
    EXPECT_EQ(material->GetSpecular().r, material->GetShininess());
    const unsigned changed = material->GetRevision();
    EXPECT_NE(changed, revision);
    // The same gloss again changes nothing, so copies needn't be updated.
    material->SetParamFloat(kZParamMaterialGloss, 0, 0.64f);
    EXPECT_EQ(material->GetRevision(), changed);
}

TEST_F(MaterialTest, TellsWhenItStartsToShine) {
    const auto count = [this] { return framework.CountCalls("OnMaterialEmitterChanged"); };
    // A range alone doesn't make the material shine, because it has no emitter type yet.
    material->SetEmitterRange(100);
    EXPECT_EQ(count(), 0);
    material->SetEmitterType(kZEmitterLight);
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(material->GetEmitterState(), 1);
    // The notice is about starting and stopping. Going from one intensity above zero to another is
    // neither.
    material->SetEmitterIntensity(20);
    EXPECT_EQ(count(), 1);
    material->SetEmitterIntensity(0);
    EXPECT_EQ(count(), 2);
    EXPECT_EQ(material->GetEmitterState(), 0);
    // The intensity is still 0 here, yet the state is 2. Zero intensity switches off the light
    // type but not this one.
    material->SetEmitterType(99);
    EXPECT_EQ(material->GetEmitterState(), 2);
}

TEST_F(MaterialTest, CountsRevisions) {
    const unsigned first = material->GetRevision();
    EXPECT_EQ(material->GetRevision(), first);
    unsigned last = first;
    // Asks only for a larger number, not for the next one, so several changes may count as one
    // step. The second call checks that asking doesn't itself raise the revision.
    const auto expectNew = [&](const char* what) {
        const unsigned revision = material->GetRevision();
        EXPECT_GT(revision, last) << what;
        last = revision;
        EXPECT_EQ(material->GetRevision(), last);
    };
    material->SetTransmission(0.5f);
    expectNew("a value");
    material->SetTransmission(0.5f);
    EXPECT_EQ(material->GetRevision(), last);
    // The change goes to the placement and not through a setter of the material, yet the
    // material's revision has to show it.
    material->GetPlacement().SetOrientation(1);
    expectNew("the placement");
    auto* image = framework.Make<CZImage>();
    material->SetImageMap(image);
    expectNew("a picture");
    // A picture of one pixel, whose 3 bytes don't matter here. Release gives up the test's own
    // reference, and the image still finds the buffer by its name below.
    framework.CreateTextureBuffer("a.png", ZAllocBuffer(3), 1, 1, 2, 1, 1)->Release();
    image->SetParamBool(kZParamImageBySource, true);
    image->SetSource("a.png");
    // Only the image changes here. The material has to take the state of its picture into account,
    // or its users would keep the look without pixels.
    image->EnsureLoaded();
    ASSERT_TRUE(image->HasPixels());
    expectNew("its pixels");
    material->SetParamBool(kZParamMaterialEnvironmentMap, true);
    expectNew("reflections");
    // Nobody asks for the revision between the two changes. One new number has to cover both.
    material->SetTransmission(0.6f);
    material->SetParamBool(kZParamMaterialEnvironmentMap, false);
    expectNew("two changes at once");
}

TEST_F(MaterialTest, MakesOneEnvironmentImage) {
    // The new image is stored among the data maps of a world, so the material needs to belong to
    // one first.
    framework.AddPropertyToWorld(material, world);
    // Switching off keeps the image, and switching on again has to use it instead of adding a
    // second one to the world.
    for (const bool on : {true, false, true}) material->SetParamBool(kZParamMaterialEnvironmentMap, on);
    ASSERT_NE(material->GetEnvironmentImage(), nullptr);
    EXPECT_EQ(framework.GetWorld()->GetDataMaps().GetCount(), 1);
    EXPECT_EQ(material->GetEnvironmentImage()->GetOwner(0), material);
}

TEST_F(MaterialTest, LetsGoOfItsUsersAndPictures) {
    auto* shape = framework.Make<CZShape>();
    auto* selection = framework.Make<CZSelectionInfo>();
    auto* image = framework.Make<CZImage>();
    shape->SetMaterial(material);
    selection->SetHighlightMaterial(material);
    material->SetImageMap(image);
    // The same image serves in two roles and counts the material as an owner once for each, hence
    // 2.
    material->SetEnvironmentImage(image);
    EXPECT_EQ(image->GetOwnerCount(), 2);
    // A reset cuts the links in both directions: the shape and the selection lose their pointers
    // to the material, and the image loses both its owners.
    material->Reset();
    EXPECT_EQ(shape->GetMaterial(), nullptr);
    EXPECT_EQ(selection->GetHighlightMaterial(), nullptr);
    EXPECT_EQ(material->GetOwnerCount(), 0);
    EXPECT_EQ(image->GetOwnerCount(), 0);

    // Resetting the image removes it from the material, too.
    material->SetImageMap(image);
    image->Reset();
    EXPECT_EQ(material->GetImageMap(), nullptr);
    EXPECT_EQ(image->GetOwnerCount(), 0);
}

TEST_F(MaterialTest, CopiesItsLook) {
    auto* image = framework.Make<CZImage>();
    material->SetActiveColor(kBlue);
    material->SetOutlineWidth(5);
    material->GetPlacement().SetScale({2, 3});
    material->SetImageMap(image);
    auto* copy = framework.Make<CZMaterial>();
    // Takes over colours, outline and placement but no picture. CopyEntityDataFrom below adds the
    // link to the image, which then has the original and the copy as owners.
    copy->CopyFrom(material);
    EXPECT_TRUE(Near(copy->GetActiveColor(), kBlue));
    EXPECT_TRUE(Near(copy->GetDiffuse(), material->GetDiffuse()));
    EXPECT_EQ(copy->GetOutlineWidth(), 5);
    EXPECT_EQ(copy->GetPlacement().GetScale().y, 3);
    EXPECT_EQ(copy->GetImageMap(), nullptr);
    copy->CopyEntityDataFrom(material);
    EXPECT_EQ(copy->GetImageMap(), image);
    EXPECT_EQ(image->GetOwnerCount(), 2);
}

// ---- The stream

// These functions return the fields of a record, to be joined with +.
std::string Bytes(std::initializer_list<int> values) {
    // Each value keeps its low eight bits, so flags such as 0xFC pass through a signed char
    // unchanged. Building from a range also keeps zero bytes.
    return std::string(values.begin(), values.end());
}
std::string Floats(std::initializer_list<float> values) {
    // An initializer list lies in memory without gaps, so its floats can be copied as one block of
    // 4 bytes each, in the machine's own byte order.
    return std::string(reinterpret_cast<const char*>(values.begin()), values.size() * 4);
}

// The sixth number, 2, is the outline width that the tests read back.
const std::string kOutline = Floats({1.5f, 0, 0, 1, 1, 2, 0.5f});
// Seven bytes come before the floats. The older forms have six, so reading with the wrong form
// shifts the numbers behind.
const std::string kPlacement = Bytes({1, 1, 0, 1, 3, 2, 5}) + Floats({0.1f, 0.2f, 0.3f, 4, 5});
// The last two floats are the scale, or in version 1.0.800 the repeats. The 4 then reads as 1 / 4
// = 0.25, and the 0 becomes 0.01 in both versions, so the scale can't be zero.
const std::string kOldPlacement = Bytes({1, 1, 0, 1, 1, 1}) + Floats({0.1f, 0.2f, 0.3f, 4, 0});

// The first streams only contain the lighting colours. Here they belong to a half transparent surface with a
// luminosity of 0.25.
TEST_F(MaterialTest, ReadsTheFirstRecords) {
    // Ambient, diffuse, specular and emissive colours, then the shininess. Red is 0.15 + 0.05 =
    // 0.2 in total, and 0.05 / 0.2 gives the luminosity of 0.25. The alpha of 0.5 in the diffuse
    // colour becomes a transmission of 1 - 0.5.
    const std::string colors =
        Floats({1, 0, 0, 1, 0.15f, 0.3f, 0.6f, 0.5f, 1, 1, 1, 1, 0.05f, 0.1f, 0.2f, 1, 0.5f});
    const std::string noName = Bytes({0}), isDefault = Bytes({1}), toonModel = Bytes({3});
    for (const auto& [record, version] :
         {std::pair{noName + colors + isDefault + kOldPlacement, CZStreamVersion{1, 0, 800, 0}},
          {noName + toonModel + colors + kOutline + isDefault + kOldPlacement,
           CZStreamVersion{1, 0, 830, 0}}}) {
        SCOPED_TRACE(version.build);
        auto* read = framework.Make<CZMaterial>();
        ASSERT_EQ(ReadDataOf(read, record, version), kZDone);
        // The records of 1.0.800 don't name a model and are read as shaded. Those of 1.0.830 have
        // a byte for it after the name.
        EXPECT_EQ(read->GetLightingModel(), version.build == 800 ? kZModelShaded : kZModelToon);
        EXPECT_TRUE(read->IsDefaultMaterial());
        EXPECT_TRUE(Near(read->GetActiveColor(), kBlue));
        EXPECT_TRUE(Near(read->GetTopColor(), kBlue));
        EXPECT_NEAR(read->GetLuminosity(), 0.25f, 1e-6);
        EXPECT_EQ(read->GetTransmission(), 0.5f);
        EXPECT_TRUE(Near(read->GetDiffuse(), CZColor(0.15f, 0.3f, 0.6f, 1)));
        EXPECT_TRUE(Near(read->GetAmbient(), CZColor(1, 0, 0, 1))) << "as stored, until the next change";
        EXPECT_NEAR(read->GetRoughness(), ZRoughnessFromShininess(0.5f), 1e-6);
        EXPECT_EQ(read->GetPlacement().GetUVProjection(), kZUVSphereMapping);
        // The oldest records contain how often the picture repeats, instead of its scale.
        const float scale = version.build == 800 ? 0.25f : 4;
        EXPECT_TRUE(Near(read->GetPlacement().GetScale(), CZVector2(scale, 0.01f)));
    }
}

TEST_F(MaterialTest, ReadsEveryLaterVersion) {
    // The fields between the colour and the outline, from the oldest version to the newest: shininess and
    // transparency; then also a gloss, which determines the roughness, and two unused numbers; then top
    // colour, roughness, top weight, reflections and transparency; then also a base roughness; and at last
    // three more values.
    const std::string shininess = Floats({0.5f, 0.5f}), gloss = Floats({0.5f, 0.04f, 9, 9, 0});
    const std::string coat = Floats({1, 1, 1, 1, 0.5f, 0.3f}), reflections = Bytes({2, 0, 0, 0});
    const std::string layers = coat + reflections + Floats({0.5f});
    const std::string newLayers = coat + Floats({0.9f}) + reflections + Floats({0.5f});
    const std::string emitter = Floats({5, 6}), emitterWithKind = Bytes({2}) + Floats({7}) + emitter;
    // Before version 5.0.103, a stored roughness or shininess is converted to the present scale:
    // 0.5 gives 0.875 x 0.5 + 0.8 x 0.0625 = 0.4875. A roughness taken from a gloss is not
    // converted.
    const auto convert = [](float r) { return (1 - r * r * r) * r + 0.8f * r * r * r * r; };
    const float fromShininess = convert(ZRoughnessFromShininess(0.5f));
    struct Case {
        CZStreamVersion version;
        // The flags take one byte, or two from 5.0.103 on, and the kind has a byte of its own from
        // 3.0.40 on.
        std::string head;  // model, kind and flags
        std::string middle;
        // j: joint points, s: silhouette, d: double layer, e: environment.
        const char* flags;
        float roughness;
        int reflections, emitter;
    };
    // The versions lie around changes of the layout. The emitter's kind is stored in 5.0.95,
    // absent in 5.0.96 and there again in 5.0.103. A record with emitter values but no kind reads
    // as a light.
    const Case cases[] = {
        {{1, 0, 839, 0}, Bytes({2, 0xFC}), shininess, "js", fromShininess, 0, 0},
        {{3, 0, 14, 0}, Bytes({2, 0xF4}), shininess, "j", fromShininess, 0, 0},
        {{3, 0, 20, 0}, Bytes({2, 0xE8}), gloss, "sd", 0.4f, 0, 0},
        {{3, 0, 40, 0}, Bytes({2, 1, 0x60}), layers, "d", convert(0.5f), 2, 0},
        {{4, 5, 7, 0}, Bytes({2, 1, 0x60}), layers, "d", convert(0.5f), 2, 0},
        {{5, 0, 9, 0}, Bytes({2, 1, 0xC0}), layers, "e", convert(0.5f), 2, 0},
        {{5, 0, 91, 0}, Bytes({2, 1, 0x80}), layers, "", convert(0.5f), 2, 0},
        {{5, 0, 92, 0}, Bytes({2, 1, 0x80}), emitter + layers, "", convert(0.5f), 2, kZEmitterLight},
        {{5, 0, 95, 0}, Bytes({2, 1, 0x80}), emitterWithKind + layers, "", convert(0.5f), 2, kZEmitterPortal},
        {{5, 0, 96, 0}, Bytes({2, 1, 0x80}), emitter + layers, "", convert(0.5f), 2, kZEmitterLight},
        {{5, 0, 103, 0}, Bytes({2, 1, 0, 0}), emitterWithKind + newLayers, "", 0.5f, 2, kZEmitterPortal},
        {{6, 1, 0, 0},
         Bytes({2, 1, 0, 0}),
         emitterWithKind + newLayers + Floats({2, 0.1f, 1, 2, 3}),
         "",
         0.5f,
         2,
         kZEmitterPortal},
    };
    const std::string midPlacement = Bytes({1, 1, 0, 1, 3, 1}) + Floats({0, 0, 0, 1, 1});
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << c.version.major << "." << c.version.minor << "." << c.version.build);
        // The boundaries have to agree with the reader: six bytes in the old and the middle form,
        // seven from 4.5.7 on. The placement ends the record, so a wrong choice shows only in what
        // is read last.
        const std::string& placement = ZIsVersionBefore(c.version, 3, 0, 14)  ? kOldPlacement
                                       : ZIsVersionBefore(c.version, 4, 5, 7) ? midPlacement
                                                                              : kPlacement;
        const std::string color = Floats({0.2f, 0.4f, 0.8f, 1, 0.25f});
        auto* read = framework.Make<CZMaterial>();
        // The name is empty. The order is name, head, colour with luminosity, the fields that
        // vary, outline and placement.
        ASSERT_EQ(ReadDataOf(read, Bytes({0}) + c.head + color + c.middle + kOutline + placement, c.version),
                  kZDone);
        EXPECT_TRUE(Near(read->GetActiveColor(), kBlue));
        EXPECT_TRUE(Near(read->GetDiffuse(), CZColor(0.15f, 0.3f, 0.6f, 1)));
        // The letters are added in the order j, s, d, e, and the table has to list them in the
        // same order.
        std::string flags;
        if (read->DrawsJointPoints()) flags += 'j';
        if (read->DrawsSilhouette()) flags += 's';
        if (read->IsDoubleLayer()) flags += 'd';
        if (read->IsEnvironmentMapOn()) flags += 'e';
        EXPECT_EQ(flags, c.flags);
        EXPECT_NEAR(read->GetRoughness(), c.roughness, 1e-5);
        EXPECT_EQ(read->GetReflectionLevel(), c.reflections);
        EXPECT_EQ(read->GetEmitterType(), c.emitter);
        EXPECT_EQ(read->GetOutlineWidth(), 2);
        // Holds for the three forms of the placement, so it also shows that the fields before it
        // had the expected length.
        EXPECT_EQ(read->GetPlacement().GetTextureMode(), kZPictureReplaces);
    }
}

TEST_F(MaterialTest, WritesWhatItReads) {
    for (const bool explicitColors : {false, true}) {
        // With explicit colours, the record holds four whole colours in place of one colour, the
        // luminosity and the emitter.
        const std::string colors =
            explicitColors ? Floats({1, 0, 0, 1, 0, 1, 0, 1, 0, 0, 1, 1, 1, 1, 0, 1})
                           : Floats({0.2f, 0.4f, 0.8f, 1, 0.25f}) + Bytes({1}) + Floats({7, 5, 6});
        // Bit 0x02 of the flags, the difference between 0x2C and 0x2E, says which of the two kinds
        // of colours follows.
        const std::string record = Bytes({1, 0, 3, 2, explicitColors ? 0x2E : 0x2C, 1}) + colors +
                                   Floats({0.3f, 0.2f, 0.1f, 1, 0.55f, 0.3f, 0.9f}) + Bytes({2, 0, 0, 0}) +
                                   Floats({0.5f, 2, 0.1f, 1, 2, 3}) + kOutline + kPlacement;
        auto* read = framework.Make<CZMaterial>();
        ASSERT_EQ(ReadDataOf(read, record, kZWriterVersion), kZDone);
        EXPECT_EQ(read->GetAmbient().r == 1, explicitColors);
        FileOStream written;
        ASSERT_EQ(read->WriteData(written), kZDone);
        // The bytes must match exactly, so reading a current record may not round, limit or
        // convert a value: a roughness of 0.55 has to remain 0.55.
        EXPECT_EQ(written.GetHex(), HexFromBytes(record));
    }
}

TEST_F(MaterialTest, FindsItsPicturesAgain) {
    auto* image = framework.Make<CZImage>();
    auto* environment = framework.Make<CZImage>();
    // The stream names pictures by address and doesn't contain them. Without addresses the reader
    // couldn't find these two objects again.
    framework.AssignAddress(image, 5);
    framework.AssignAddress(environment, 6);
    material->SetImageMap(image);
    material->SetEnvironmentImage(environment);
    FileOStream written;
    ASSERT_EQ(material->WriteChunk(written), kZDone);
    int status = 0;
    const auto* copy = ReadCopy<CZMaterial>(&framework, written, &status);
    EXPECT_EQ(status, kZDone);
    EXPECT_EQ(copy->GetImageMap(), image);
    EXPECT_EQ(copy->GetEnvironmentImage(), environment);
    // The material and its copy own the image together, so the copy has registered itself as an
    // owner and not only stored a pointer.
    EXPECT_EQ(image->GetOwnerCount(), 2);
    // The same bytes now name pictures that can't be found. This is reported as a bad stream and
    // not passed over with an empty link.
    framework.ForgetAddresses();
    ReadCopy<CZMaterial>(&framework, written, &status);
    EXPECT_EQ(status, kZBadStream);
}

TEST_F(MaterialTest, SurvivesDamagedRecords) {
    material->SetActiveColor(kBlue);
    FileOStream written;
    ASSERT_EQ(material->WriteData(written), kZDone);
    // The bytes were written in the current layout. Reading them as older versions gives those
    // readers fields that don't fit, even before any damage.
    for (const CZStreamVersion& version :
         {kZWriterVersion, CZStreamVersion{3, 0, 20, 0}, CZStreamVersion{1, 0, 800, 0}}) {
        FuzzRecord(written.GetBytes(), [&](const uint8_t* bytes, size_t size) {
            CZMaterial copy;
            copy.SetFramework(&framework);
            // The status is ignored, because a damaged record may fail or happen to be readable.
            ReadDataOf(&copy, std::string(reinterpret_cast<const char*>(bytes), size), version);
            // Uses the material after the read, even a failed one. Changing the model and the
            // luminosity derives the colours from whatever values were left behind, which must
            // work without a crash.
            copy.SetLightingModel(kZModelFlat);
            copy.SetLuminosity(0.5f);
        });
    }
}

}  // namespace
