/*
 * Checks how entities keep references to themselves up to date, hold user-defined parameters,
 * stream themselves as framed records and tell processors about parameters that go. References
 * register with their target, which lets the target shift or clear them, so the tests look at the
 * references as well as the target's address count. Record supplies content so small that the
 * expected bytes can be written by hand. The round trips write to memory, open an input on the
 * same bytes and take the first begin tag before the entity reads on. Worker leaves its input
 * during the notification, so the list of users shrinks while the entity walks it.
 */
#include "entity/entity.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "core/param_value.h"
#include "core/status.h"
#include "entity/custom_param_set.h"
#include "entity/processor.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

// An entity with ten bytes of data, one byte in each other stream mode, and an optional name.
class Record : public CZIOEntity {
public:
    bool named = false;
    std::string data = "0123456789";

    int GetTypeId() const override { return 9999; }
    EZFamily GetFamily() const override { return kZFamilyNone; }
    bool HasName() const override { return named; }
    int GetChunkBeginTag() const override { return 0x1110; }
    int GetChunkEndTag() const override { return 0x1111; }
    // No length is written with the bytes. ReadData therefore takes as many as data already holds,
    // and a reader has to be given the right size beforehand.
    int WriteData(CZOStream& stream) override { return stream.WriteBytes(data.data(), int64_t(data.size())); }
    int ReadData(CZIStream& stream) override { return stream.ReadBytes(data.data(), int64_t(data.size())); }
    int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) override {
        return stream.WriteByte(mode);
    }
    int ReadModeData(CZIStream& stream, int mode) override {
        uint8_t byte = 0;
        const int status = stream.ReadByte(&byte);
        return byte == mode ? status : stream.Fail();
    }
};

CZStreamVersion Version(int major, int minor, int build) {
    return {int16_t(major), int16_t(minor), int16_t(build), 0};
}

}  // namespace

TEST(Entity, ReferencesFollowTheirTarget) {
    Record target, other;
    CZEntityAddr whole(&target), first(&target, 7, 1), second(&target, 7, 2), third(&target, 7, 3),
        elsewhere(&target, 8, 2);
    CZEntityAddr copy;
    // CopyFrom registers the copy with the target as well, so it follows later changes by itself
    // and not through third.
    copy.CopyFrom(third);
    ASSERT_TRUE(copy.Equals(third));

    const auto elements = [&] {
        return std::vector<int>{first.GetElement(), second.GetElement(), third.GetElement()};
    };
    // Element 3 goes to place 1 and pushes the others back: 1 becomes 2 and 2 becomes 3. The list
    // is in the order of the references, so it reads 2, 3, 1.
    target.MoveParamElementRefs(7, 3, 1);
    EXPECT_EQ(elements(), (std::vector<int>{2, 3, 1}));
    target.MoveParamElementRefs(7, 1, 3);
    EXPECT_EQ(elements(), (std::vector<int>{1, 2, 3}));
    // A new element at 2 leaves 1 alone and moves 2 and 3 up to 3 and 4. That puts second on the
    // element that is removed next.
    target.InsertParamElementRefs(7, 2);
    EXPECT_EQ(elements(), (std::vector<int>{1, 3, 4}));

    // Removing an element clears the reference to it, and the references behind it move down.
    target.NotifyParamElementRemoved(7, 3);
    EXPECT_EQ(second.GetEntity(), nullptr);
    EXPECT_EQ(third.GetElement(), 3);
    EXPECT_EQ(copy.GetElement(), 3);
    EXPECT_EQ(elsewhere.GetElement(), 2);

    target.NotifyParamRemoved(7);
    EXPECT_EQ(first.GetEntity(), nullptr);
    EXPECT_EQ(elsewhere.GetEntity(), &target);

    // SetEntity moves the registration from target to other. Resetting the old target must then
    // leave this reference alone, which the counts 0 and 1 confirm.
    elsewhere.SetEntity(&other);
    target.Reset();
    EXPECT_EQ(whole.GetEntity(), nullptr);
    EXPECT_EQ(whole.GetParamId(), kZNoParam);
    EXPECT_EQ(target.GetAddressCount(), 0);
    EXPECT_EQ(other.GetAddressCount(), 1);
}

TEST(Entity, AnswersUserDefinedParameters) {
    Record entity;
    const int angle = entity.AddCustomParam("Door angle (deg)", kZParamTypeFloat);
    const int place = entity.AddCustomParam("Place", kZParamTypeVct3);
    const int text = entity.AddCustomParam("Text", kZParamTypeString);
    const int count = entity.AddCustomParam("Count", kZParamTypeLong);
    EXPECT_EQ(angle, kZFirstCustomParam);
    // Characters that can't stand in an identifier become underscores one for one, so the blank
    // and the bracket before "deg" give two in a row.
    EXPECT_STREQ(entity.GetCustomParamIdentifier(angle), "Door_angle__deg_");
    EXPECT_STREQ(entity.GetCustomParamName(12), "<Parameter>");
    EXPECT_EQ(entity.SetCustomParamName(angle, "Opening"), kZDone);
    EXPECT_STREQ(entity.GetCustomParamName(entity.GetCustomParamId(0)), "Opening");
    EXPECT_EQ(entity.GetCustomParamId(4), kZNoParam);
    EXPECT_TRUE(entity.HasCustomParam(count));

    entity.SetParamFloat(angle, 0, 2.5f);
    entity.SetParamLong(angle, 0, 7);  // refused, since the type differs
    EXPECT_EQ(entity.GetParamFloat(angle, 0), 2.5f);
    entity.SetParamString(text, 0, "open");
    EXPECT_STREQ(entity.GetParamString(text, 0), "open");
    EXPECT_STREQ(entity.GetParamString(12, 0), "");

    // A value without a type gets that of the parameter. An offset is added to the parameter.
    CZParamValue value, delta;
    entity.GetParam(angle, &value);
    EXPECT_EQ(value.GetType(), kZParamTypeFloat);
    delta.SetFloat(1);
    entity.OffsetParamAt(angle, 0, delta);
    EXPECT_EQ(entity.GetParamFloat(angle, 0), 3.5f);

    // A getter of another type doesn't change its output.
    CZVector3 untouched{1, 2, 3};
    entity.GetParamVct3(angle, 0, &untouched);
    EXPECT_TRUE(untouched.Equals({1, 2, 3}));
    entity.SetParamLong(count, 0, 1);
    EXPECT_TRUE(entity.GetParamBool(count));

    // Removing a parameter clears the references to it and its selection. The set is deleted with its last
    // one.
    CZEntityAddr reference(&entity, place);
    entity.SelectParam(place);
    entity.RemoveCustomParam(place);
    EXPECT_EQ(reference.GetEntity(), nullptr);
    EXPECT_FALSE(entity.HasSelectedParams());
    // With place already gone, these three are the last ones. Once the set is deleted,
    // GetParamValue finds no parameter and returns 0.
    for (int id : {angle, text, count}) entity.RemoveCustomParam(id);
    EXPECT_EQ(entity.GetCustomParams(), nullptr);
    EXPECT_EQ(entity.GetParamValue(angle, &value), 0);
}

TEST(Entity, FramesItsRecord) {
    // Tags are stored low byte first, so 0x1110 appears as 1011. With lengths on, four more bytes
    // follow the tag: 0b is 11, which covers the byte 02 and the ten digits but not the end tag.
    // The second pass leaves out the digits and keeps the frame.
    struct {
        bool lengths;
        int pass;
        const char* bytes;
    } const cases[] = {
        {false, 1, "1011 02 30313233343536373839 1111"},
        {true, 1, "1011 0b000000 02 30313233343536373839 1111"},
        {false, 2, "1011 02 1111"},
    };
    for (const auto& test : cases) {
        Record written, read;
        MemoryOStream out;
        out.SetChunkLengths(test.lengths);
        out.SetPass(test.pass);
        ASSERT_EQ(written.WriteChunk(out), kZDone);
        EXPECT_EQ(out.GetBytes(), BytesFromHex(test.bytes));

        CZIMemoryStream in;
        out.OpenInput(&in);
        // The input needs the same setting as the output. Otherwise it would take the length for
        // content, or content for a length.
        in.SetChunkLengths(test.lengths);
        int tag = 0;
        // ReadChunkForMode starts behind the begin tag, so the caller has to take the tag from the
        // stream first.
        in.ReadUShortToInt(&tag);
        // Ten dots give ReadData its size, and they must survive a pass that holds no data.
        read.data = "..........";
        EXPECT_EQ(read.ReadChunkForMode(in, kZMainStreamMode), kZDone);
        EXPECT_EQ(read.data, test.pass == 1 ? written.data : "..........");
        EXPECT_TRUE(read.IsLoaded());
    }
}

TEST(Entity, StreamsFurtherContentApart) {
    Record entity;
    MemoryOStream out;
    bool flag = false;
    EXPECT_EQ(entity.WriteChunkForMode(out, 2, &flag), kZNothingToDo);
    EXPECT_EQ(out.GetBytes(), "");

    // An entity with data in another mode isn't loaded until that has been read, too.
    entity.SetStreamMode(2, true);
    out.SetPass(kZDataPass);
    EXPECT_EQ(entity.WriteChunkForMode(out, kZMainStreamMode, &flag), kZDone);
    EXPECT_EQ(entity.WriteChunkForMode(out, 2, &flag), kZDone);
    Record read;
    CZIMemoryStream in;
    out.OpenInput(&in);
    int tag = 0;
    in.ReadUShortToInt(&tag);
    EXPECT_EQ(read.ReadChunkForMode(in, kZMainStreamMode), kZDone);
    EXPECT_FALSE(read.IsLoaded());
    EXPECT_EQ(read.ReadChunkForMode(in, 2), kZDone);

    // The end tag shows that a class has read too little.
    read.data = "12345";
    // Position 2 is right behind the begin tag. With room for five characters, ReadData stops
    // halfway through the ten digits, and ReadChunk meets digits where the end tag should be.
    in.Seek(2);
    EXPECT_EQ(read.ReadChunk(in), kZBadStream);
}

TEST(Entity, ReadsNamesOfAllVersions) {
    struct {
        CZStreamVersion version;
        const char* bytes;
        const char* name;
        int params;
    } const cases[] = {
        {Version(1, 5, 122), "01 4100", "A", 0},
        {Version(1, 5, 122), "02", "", 0},  // a bool, of which only one bit counts
        {Version(1, 5, 123), "01 4100", "A", 0},
        // A custom parameter, and one with an invalid id, which is dropped.
        {Version(6, 1, 0), "03 4200 02000000 a037a000 02000000 0000803f 05000000 01000000 01", "B", 1},
    };
    for (const auto& test : cases) {
        const std::string bytes = BytesFromHex(test.bytes);
        CZNullObject entity;
        CZIMemoryStream in;
        in.SetView(bytes.data(), int64_t(bytes.size()));
        in.SetStreamVersion(&test.version);
        // The qualified call passes by overrides in derived classes. Just the part of CZEntity is
        // read, and IsAtEnd can show that it took exactly its own bytes.
        ASSERT_FALSE(ZFailed(entity.CZEntity::ReadData(in)));
        EXPECT_TRUE(in.IsAtEnd());
        EXPECT_STREQ(entity.GetName(), test.name);
        ASSERT_EQ(entity.GetCustomParamCount(), test.params);
        EXPECT_EQ(entity.GetParamFloat(kZFirstCustomParam, 0), test.params ? 1 : 0);
    }
}

TEST(Entity, ReadsReferencesThatLeadNowhere) {
    CZFrameworkStub framework;
    auto* target = framework.Make<CZNullObject>();
    // The first record names address 5 and finds this object. The second names 0x63, which is 99
    // and belongs to no entity here. The third breaks off after its first number.
    framework.AssignAddress(target, 5);
    const std::string bytes =
        BytesFromHex("05000000 07000000 01000000  63000000 08000000 02000000  ffffffff");
    CZIMemoryStream in;
    in.SetView(bytes.data(), int64_t(bytes.size()));

    CZEntityAddr reference;
    EXPECT_FALSE(ZFailed(reference.Read(in, &framework)));
    EXPECT_EQ(reference.GetEntity(), target);
    EXPECT_FALSE(ZFailed(reference.Read(in, &framework)));
    // An unknown address is no error. The entity becomes null, parameter 8 and element 2 are still
    // taken over, and the stream stands at the next record.
    EXPECT_EQ(reference.GetEntity(), nullptr);
    EXPECT_EQ(reference.GetParamId(), 8);
    EXPECT_EQ(reference.GetElement(), 2);
    EXPECT_EQ(reference.Read(in, &framework), kZBadStream);  // the stream has ended
}

namespace {

// A processor with at most one input, which is either a whole entity or one parameter of it. The
// test must set log before a parameter is removed, since OnLinkedParamRemoved writes through it.
class Worker : public CZMixableProcessor {
public:
    CZIOEntity* input = nullptr;
    int inputParam = kZWholeEntity;
    std::vector<std::string>* log = nullptr;
    bool interactive = false;

    int GetTypeId() const override { return kZClassMixableProcessor; }
    bool IsInteractive() const override { return interactive; }
    int GetInputCount() const override { return input ? 1 : 0; }
    CZSlot GetInput(int slot) const override { return {input, inputParam}; }
    void OnLinkedParamRemoved(const CZEntityAddr& reference, bool whole) override {
        log->push_back(std::to_string(reference.GetParamId()) + (whole ? " whole" : " part"));
        input->RemoveInputUser(this);  // while the entity goes through the list
    }
    int Update() override { return kZDone; }
};

}  // namespace

TEST(IOEntity, TellsProcessorsWhatGoes) {
    Record entity;
    std::vector<std::string> log;
    Worker workers[3];
    int index = -1;
    for (Worker& worker : workers) {
        worker.input = &entity;
        worker.log = &log;
        entity.AddInputUser(&worker, &index);
    }
    entity.AddInputUser(&workers[0], &index);
    EXPECT_EQ(index, 0);
    EXPECT_EQ(entity.GetInputUsers().GetCount(), 3);

    workers[1].inputParam = 5;
    workers[0].inputParam = 6;
    // The last argument is the index where the search starts. workers[0] reads parameter 6 and is
    // passed over, so parameter 5 leads to index 1.
    EXPECT_EQ(entity.FindInputUserIndex(kZClassProcessor, 5, 0), 1);
    EXPECT_EQ(entity.FindInputUserIndex(kZClassProcessor, 5, 2), 2);  // workers[2] reads the whole entity
    // kZNoParam accepts a user whatever parameter it reads, and kZClassProcessor also accepts the
    // more special type of Worker. No worker is an object, hence the -1 below.
    EXPECT_EQ(entity.FindInputUserIndex(kZClassProcessor, kZNoParam, 0), 0);
    EXPECT_EQ(entity.FindInputUserIndex(kZClassObject, kZNoParam, 0), -1);

    CZEntityAddr reference(&entity, 5);
    entity.NotifyParamRemoved(5);
    // Three entries show that nobody was skipped, although the list shrank with each call.
    // workers[0] is told too, though it reads parameter 6, so a processor has to look at the
    // reference to see whether it is concerned.
    EXPECT_EQ(log, (std::vector<std::string>{"5 whole", "5 whole", "5 whole"}));
    EXPECT_EQ(entity.GetInputUsers().GetCount(), 0);
    EXPECT_EQ(reference.GetEntity(), nullptr);
    EXPECT_EQ(entity.GetAddressCount(), 0);
}

TEST(Processor, IsSwitchedByTheFramework) {
    CZFrameworkStub framework;
    auto* worker = framework.Make<Worker>();
    worker->SetParamBool(kZParamProcessorActive, false);
    EXPECT_EQ(framework.CountCalls("DeactivateProcessor"), 0);
    worker->SetParamBool(kZParamProcessorActive, true);
    EXPECT_TRUE(worker->IsActive());
    EXPECT_TRUE(worker->IsParamSettable(kZParamProcessorActive));
    worker->interactive = true;
    EXPECT_FALSE(worker->IsParamSettable(kZParamProcessorActive));
    EXPECT_TRUE(worker->IsParamSettable(kZParamProcessorShowGizmo));

    worker->SetInteractiveOnly(true);
    worker->SetParamFloat(kZParamMixableWeight, 0, -0.5f);
    MemoryOStream out;
    worker->WriteData(out);
    // WriteData is called without WriteChunk, so there are no tags. The last four bytes are the
    // weight -0.5, or 0xbf000000 with the low byte first: a negative weight is stored as it is.
    EXPECT_EQ(out.GetBytes(), BytesFromHex("01 00 01 000000bf"));
}
