/*
 * Checks how named web parameters, each bound to a parameter of an entity, come through reading,
 * merging, writing and pruning in CZWebIntegrationMgr. The fixture tests pass a hand-built record
 * straight to ReadState, with a stub framework that finds the entity by a fixed address. The
 * WebState tests send whole scene streams through a write and a read instead, then look the names
 * up with page commands. The closing test feeds damaged records to the reader.
 */
#include <gtest/gtest.h>

#include "core/param_value.h"
#include "entity/download_request.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "persist/interface_persister.h"
#include "scene/camera.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"
#include "support/page_commands.h"
#include "support/record_fuzzer.h"
#include "support/stream_builder.h"
#include "support/viewer_scene.h"
#include "webhost/web_integration_mgr.h"
#include "webhost/web_param.h"

namespace {

constexpr int kVisible = 30000002;
constexpr CZStreamVersion kVersion = {6, 1, 0, 32};

class WebStateRecord : public testing::Test {
protected:
    // The records name their entity by this address, so it has to be assigned before a test reads
    // one.
    WebStateRecord() { framework.AssignAddress(object, 0x00050001); }

    // A record of two parameters of the object. The second group contains the second parameter.
    static std::string MakeRecord(
        const char* groups = "14000000 02000000 00000000 02000000 01000000 63000000") {
        // Each parameter is a zero-terminated name, a unit byte, the entity address, the parameter
        // id and one more word. Words are little-endian: 01000500 is the address 0x00050001 and
        // 82c3c901 is kVisible. In the default groups, 0x14 counts the 20 bytes after it. Then
        // come two groups: one with no entries, and one with indexes 1 and 99, of which only 1 has
        // a parameter.
        return BytesFromHex(
                   "02000000"
                   "566973696200 00 01000500 82c3c901 00000000"
                   "4e00 02 01000500 82c3c901 00000000") +
               BytesFromHex(groups);
    }
    int Read(CZWebIntegrationMgr* manager, const std::string& bytes, int loadMode,
             CZDownloadRequest* request) {
        CZIMemoryStream stream;
        stream.SetView(bytes.data(), int64_t(bytes.size()));
        stream.SetStreamVersion(&kVersion);
        const int status = manager->ReadState(stream, &framework, loadMode, request);
        // A successful read must use up the whole record, while a failed one may stop anywhere.
        // EXPECT is needed here because ASSERT cannot be used in a function that returns a value.
        EXPECT_TRUE(ZFailed(status) || stream.IsAtEnd());
        return status;
    }

    // The framework is declared first because the initializer of object calls it, and members are
    // initialized in order of declaration.
    CZFrameworkStub framework;
    CZNullObject* object = framework.Make<CZNullObject>();
    CZWebIntegrationMgr manager{nullptr};
};

}  // namespace

TEST_F(WebStateRecord, BringsNamesAndTheirGroups) {
    const auto request = ZMakeRef<CZDownloadRequest>();
    ASSERT_EQ(Read(&manager, MakeRecord(), kZLoadReplace, request.Get()), kZDone);
    ASSERT_EQ(manager.GetWebParams().size(), 2u);
    const CZWebParam& param = *manager.GetWebParams()[1];
    EXPECT_STREQ(param.GetName().c_str(), "N");
    EXPECT_EQ(param.GetEntity(), object);
    EXPECT_EQ(param.GetParamId(), kVisible);
    EXPECT_EQ(param.GetUnitKind(), kZUnitDegrees);
    EXPECT_EQ(param.GetValueType(), object->GetParamType(kVisible));
    ASSERT_EQ(manager.GetGroupCount(), 2);
    EXPECT_TRUE(manager.GetGroup(0).empty());
    ASSERT_EQ(manager.GetGroup(1).size(), 1u) << "an index without a parameter is left out";
    EXPECT_EQ(manager.GetGroup(1)[0].get(), &param);
    EXPECT_EQ(request->GetTagId(), 1);
}

TEST_F(WebStateRecord, PutsWhatIsMergedIntoAGroupOfItsOwn) {
    const auto request = ZMakeRef<CZDownloadRequest>();
    for (int copy = 0; copy < 2; ++copy) {
        // Merging does not take over the groups of the record: both parameters land in one new
        // group, and the request receives the index of that group, 0 and then 1.
        ASSERT_EQ(Read(&manager, MakeRecord(), kZLoadMerge, request.Get()), kZDone);
        EXPECT_EQ(request->GetTagId(), copy);
        EXPECT_EQ(manager.GetGroup(copy).size(), 2u);
    }

    // Another manager reads the same state from the written record.
    MemoryOStream written;
    written.SetStreamVersion(&kVersion);
    ASSERT_EQ(manager.WriteState(written, &framework), kZDone);
    CZWebIntegrationMgr other(nullptr);
    ASSERT_EQ(Read(&other, written.GetBytes(), kZLoadReplace, nullptr), kZDone);
    ASSERT_EQ(other.GetGroupCount(), 2);
    // Two merges gave four parameters in two groups of two, so the second entry of group 1 is
    // parameter 3.
    EXPECT_EQ(other.GetGroup(1)[1], other.GetWebParams()[3]);

    // Names are removed with their entity.
    framework.Delete(object);
    // Pruning comes after the deletion, and it must clear the groups as well as the parameter
    // list.
    manager.PruneWebParams();
    EXPECT_TRUE(manager.GetWebParams().empty());
    EXPECT_TRUE(manager.GetGroup(0).empty());
}

// Copies of the same part share one picture.
TEST(WebState, CopiesOfAPartKeepTheNamesOfTheirPicture) {
    ViewerScene part;
    CZImage* wood = part.MakeImage("wood.png", std::vector<CZColor>(4));
    CZMaterial* material = part.MakeMaterial({1, 1, 1});
    material->SetImageMap(wood);
    part.AddShape(part.MakeQuadMesh(1, 1), material, {0, 0, 0});
    auto param = std::make_shared<CZWebParam>();
    ASSERT_EQ(param->Bind(wood, kZParamImageSource, 0, kZUnitNone), kZDone);
    param->SetName("Item_Wood");
    // The pointer is moved away here, so binding and naming have to be done before.
    CZWebIntegrationMgr::Get(part.framework)->AddWebParam(std::move(param));
    const std::string stream = WriteSceneStream(part.framework);

    ViewerScene scene;
    const PageCommands page(scene.framework);
    // Each pass merges one more copy, then asks for the name through the group which that copy
    // created.
    for (const char* name : {"ZWPG[0].Item_Wood", "ZWPG[1].Item_Wood"}) {
        ASSERT_EQ(ReadSceneStream(scene.framework, stream, kZReaderModeMerge), kZDone);
        EXPECT_EQ(page.Get(name), "7 http://localhost/wood.png");
    }
}

// A substituting load drops the camera. Its name must not hide that of a merged one, nor count as a failure.
TEST(WebState, FindsNamesThatADroppedEntityHadBefore) {
    ViewerScene part;
    auto param = std::make_shared<CZWebParam>();
    ASSERT_EQ(param->Bind(part.camera, kZParamCameraViewHeight, 0, kZUnitNone), kZDone);
    param->SetName("Height");
    CZWebIntegrationMgr::Get(part.framework)->AddWebParam(std::move(param));
    const std::string stream = WriteSceneStream(part.framework);

    ViewerScene scene;
    const PageCommands page(scene.framework);
    ASSERT_EQ(ReadSceneStream(scene.framework, stream, kZReaderModeSubstitute), kZDone);
    ASSERT_EQ(ReadSceneStream(scene.framework, stream, kZReaderModeMerge), kZDone);
    EXPECT_EQ(page.Get("Height"), "7 48.00");
    // This puts a dropped camera's name after the merged one too, so setting every match passes
    // over dropped entities on both sides.
    ASSERT_EQ(ReadSceneStream(scene.framework, stream, kZReaderModeSubstitute), kZDone);
    EXPECT_EQ(page.Set("Height[-1]", "50"), kZDone) << "sets all with the name";
}

TEST_F(WebStateRecord, SurvivesDamage) {
    // The first word of the groups is -16 when read as a signed number, and the read must report a
    // bad stream.
    EXPECT_EQ(Read(&manager, MakeRecord("f0ffffff 00000000"), kZLoadMerge, nullptr), kZBadStream);
    FuzzRecord(MakeRecord(), [this](const uint8_t* bytes, size_t size) {
        for (const int loadMode : {kZLoadReplace, kZLoadMerge}) {
            CZWebIntegrationMgr damaged(nullptr);
            CZIMemoryStream stream;
            stream.SetView(bytes, int64_t(size));
            stream.SetStreamVersion(&kVersion);
            // The status is ignored because a changed record may still be valid. The Read helper
            // would not fit, as it expects success to end exactly at the last byte.
            damaged.ReadState(stream, &framework, loadMode, nullptr);
        }
    });
}
