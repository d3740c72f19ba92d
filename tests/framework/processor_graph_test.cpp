/*
 * Checks in what order a processor graph runs its processors, and how it copes when they change,
 * vanish or are loaded from a record. Stub processors are told what they read and write, join the
 * graph by AddProcessor and then ActivateProcessor, and append to one shared log. An evaluation
 * thus becomes a string such as "first second", which the tests compare whole. The second half
 * writes the order of one graph to a memory stream and reads it into another, intact or damaged.
 */
#include "framework/processor_graph.h"

#include <gtest/gtest.h>
#include <memory>

#include "framework/stub_processor.h"
#include "scene/full_ks.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"
#include "support/memory_ostream.h"

namespace {

// Holds one graph, the framework that makes its processors and the log they share. Since links and
// the order of addition both decide the result, the tests often add processors in an order that
// links have to overrule.
class ProcessorGraph : public testing::Test {
protected:
    StubProcessor* Make(const char* name) { return m_framework.Make<StubProcessor>(name, &m_log); }
    CZIOEntity* MakeEntity() { return m_framework.Make<CZNullObject>(); }
    // With active set to false the processor is only added, for tests that activate it later or
    // never.
    StubProcessor* Add(StubProcessor* processor, bool active = true) {
        m_graph.AddProcessor(processor);
        if (active) m_graph.ActivateProcessor(processor);
        return processor;
    }
    // The names of the processors that run in one evaluation, in order.
    std::string Run(CZProcessorGraph& graph) {
        // Adding or deactivating a processor can log entries as well, so the log starts empty and
        // the result covers just this evaluation.
        m_log.clear();
        graph.Evaluate(&m_framework);
        // Each entry ends with a space, and the last one is dropped. The check is needed because
        // pop_back on an empty string is undefined, and a pass in which nothing runs is a valid
        // result.
        if (!m_log.empty()) m_log.pop_back();
        return m_log;
    }
    std::string Run() { return Run(m_graph); }

    // Members are destroyed in reverse order: first the graph, then the framework, and last the
    // log, to which the stubs were given a pointer.
    std::string m_log;
    CZFrameworkStub m_framework;
    CZProcessorGraph m_graph;
};

}  // namespace

TEST_F(ProcessorGraph, RunsWritersBeforeReaders) {
    CZIOEntity* a = MakeEntity();
    CZIOEntity* b = MakeEntity();
    StubProcessor* last = Make("last");
    StubProcessor* middle = Make("middle");
    StubProcessor* first = Make("first");
    StubProcessor* other = Make("other");
    last->Read(b);
    middle->Read(a);
    middle->Write(b);
    first->Write(a);
    other->Write(a, 2);  // another parameter, which no processor reads
    // The order of addition is nearly the reverse of what the links ask for: last waits for middle
    // through b, and middle waits for first through a. Only other is free to run at once.
    for (StubProcessor* processor : {last, other, middle, first}) Add(processor);
    EXPECT_EQ(Run(), "other first middle last");

    // An inactive processor doesn't run, and the others don't wait for it.
    m_graph.DeactivateProcessor(middle);
    // Without middle, nothing connects last to first, so the order of addition is back: last,
    // other, first.
    EXPECT_EQ(Run(), "last other first");
    m_graph.ActivateProcessor(middle);
    EXPECT_EQ(Run(), "other first middle last");

    // A processor that needs no update only runs on request.
    last->needsUpdate = first->needsUpdate = false;
    EXPECT_EQ(Run(), "other middle");
    last->SetUpdateRequested(true);
    EXPECT_EQ(Run(), "other middle last");
    // The request was used up by the pass before, so last rests again.
    EXPECT_EQ(Run(), "other middle");
}

TEST_F(ProcessorGraph, LinksProcessorsThatWriteToEachOther) {
    CZIOEntity* pose = MakeEntity();
    StubProcessor* mixer = Make("mixer");
    StubProcessor* feeder = Make("feeder");
    // The mixer reads all of itself, so a write to any of its parameters, here 7, comes before it.
    // Its read of itself doesn't make it wait for itself.
    mixer->Read(mixer, kZWholeEntity);
    mixer->Write(pose);
    feeder->Write(mixer, 7);
    Add(mixer);
    Add(feeder);
    EXPECT_EQ(Run(), "feeder mixer");

    // The links are the same if the reader is activated last.
    StubProcessor* other = Make("other");
    StubProcessor* reader = Make("reader");
    reader->Read(reader, kZWholeEntity);
    other->Write(reader, 7);
    // Inactive at first, so that the writer is already active when the reader comes. The link has
    // to be found from either side.
    Add(reader, false);
    Add(other);
    m_graph.ActivateProcessor(reader);
    EXPECT_EQ(Run(), "feeder mixer other reader");
}

TEST_F(ProcessorGraph, KeepsTheOrderOfAdditionForWeakLinks) {
    CZIOEntity* entity = MakeEntity();
    StubProcessor* reader = Make("reader");
    StubProcessor* writer = Make("writer");
    // Both use parameter 1 of the entity, which would normally put the writer first. With 1000 and
    // 2000 as the third arguments, the link doesn't outweigh the order of addition.
    reader->Read(entity, 1, 1000);
    writer->Write(entity, 1, 2000);
    Add(reader);
    Add(writer);
    EXPECT_EQ(Run(), "reader writer");
}

TEST_F(ProcessorGraph, CutsCyclesOpen) {
    CZIOEntity* a = MakeEntity();
    CZIOEntity* b = MakeEntity();
    const auto makeRing = [&](bool ownerFirst) {
        StubProcessor* x = Make("x");
        StubProcessor* y = Make("y");
        // By b, x comes before y, and by a, y comes before x, so one link has to give way. Without
        // a pose owner the order of addition decides, "x y"; a pose owner goes last, "y x".
        x->poseOwner = ownerFirst;
        x->Read(a);
        x->Write(b);
        y->Read(b);
        y->Write(a);
        Add(x);
        Add(y);
        const std::string order = Run();
        // The next ring uses the same a and b, so this one has to leave the graph first, or four
        // processors would be linked.
        for (StubProcessor* processor : {x, y}) {
            m_graph.DeactivateProcessor(processor);
            m_graph.RemoveProcessor(processor);
            processor->Reset();
        }
        return order;
    };
    EXPECT_EQ(makeRing(false), "x y");
    EXPECT_EQ(makeRing(true), "y x");
}

TEST_F(ProcessorGraph, CopiesGeometriesAfterEverythingElseThatIsFree) {
    StubProcessor* copy = Make("copy");
    copy->typeId = kZClassCopyGeometry;
    Add(copy);
    Add(Make("other"));
    EXPECT_EQ(Run(), "other copy");
}

TEST_F(ProcessorGraph, SurvivesProcessorsThatDeleteOthersOrThemselves) {
    StubProcessor* first = Add(Make("first"));
    StubProcessor* second = Add(Make("second"));
    StubProcessor* third = Add(Make("third"));
    Add(Make("last"));
    const auto remove = [this](StubProcessor* processor) {
        // The graph lets go of the processor before it is deleted, so that it keeps no pointer to
        // it.
        m_graph.DeactivateProcessor(processor);
        m_graph.RemoveProcessor(processor);
        m_framework.Delete(processor);
    };
    // The running processor removes one that has run, one that is still to run, and itself. The
    // third must not run any more, while the last one still must.
    second->onUpdate = [=] {
        const auto removeNow = remove;  // outlives the processor that holds this function
        removeNow(first);
        removeNow(third);
        // It goes last, because deleting the second processor destroys this function along with
        // its captured pointers to the others.
        removeNow(second);
    };
    EXPECT_EQ(Run(), "first second -first -third -second last");
    EXPECT_EQ(Run(), "last");
}

TEST_F(ProcessorGraph, CountsWhatTheClockDrives) {
    StubProcessor* driver = Make("driver");
    driver->timeDependent = true;
    Add(driver, false);
    EXPECT_EQ(m_graph.GetTimeDependentCount(), 0);
    m_graph.ActivateProcessor(driver);
    EXPECT_EQ(m_graph.GetTimeDependentCount(), 1);
    // Off and on again brings the count from 1 to 0 and back to 1, and the deactivation brings it
    // to 0. The last change reaches an inactive processor, which must not be counted.
    m_graph.OnTimeDependenceChanged(driver, false);
    m_graph.OnTimeDependenceChanged(driver, true);
    m_graph.DeactivateProcessor(driver);
    m_graph.OnTimeDependenceChanged(driver, true);
    EXPECT_EQ(m_graph.GetTimeDependentCount(), 0);
}

TEST_F(ProcessorGraph, SubStepsRunSimulationsAndWhatFeedsThem) {
    CZIOEntity* force = MakeEntity();
    StubProcessor* simulation = Make("simulation");
    StubProcessor* feeder = Make("feeder");
    simulation->timeStep = 0.01f;
    simulation->Read(force);
    feeder->Write(force);
    Add(Make("other"));
    Add(simulation);
    Add(feeder);
    Run();
    // The log is compared directly from here on, so the entries of the full pass have to go. For
    // the same reason, the expected text below keeps its final space.
    m_log.clear();
    m_graph.EvaluateSubStep(&m_framework);
    EXPECT_EQ(m_log, "");  // only marked ones run
    // Marks the simulation, which has a time step, and the feeder, which it depends on through the
    // force. The other processor has neither and is left out.
    m_graph.MarkSubStepNodes();
    m_graph.EvaluateSubStep(&m_framework);
    EXPECT_EQ(m_log, "feeder simulation ");
}

TEST_F(ProcessorGraph, RestsInteractiveProcessorsInAPassiveScene) {
    Add(Make("interactive"))->SetInteractiveOnly(true);
    Add(Make("other"));
    m_framework.interactive = false;
    EXPECT_EQ(Run(), "other");
}

// A drag that isn't scheduled runs first, followed at once by the pose mixer that it feeds.
TEST_F(ProcessorGraph, RunsTheUsersHandFirst) {
    CZIOEntity* pose = MakeEntity();
    StubProcessor* mixer = Make("mixer");
    mixer->poseOwner = true;
    mixer->Read(mixer, kZWholeEntity);
    mixer->Write(pose);
    StubProcessor* group = Make("group");
    group->groupConstraint = true;
    group->Write(mixer, 7);
    Add(Make("other"));
    Add(mixer);
    Add(group);

    StubProcessor* hand = Make("hand");
    hand->interactive = true;
    hand->SetScheduled(false);
    hand->Write(mixer, 7);
    m_log.clear();
    Add(hand);
    // Adding the hand is enough to reach the group, which writes to the same parameter 7 of the
    // mixer. No evaluation has run yet.
    EXPECT_EQ(m_log, "!group ");
    EXPECT_EQ(m_graph.GetPendingProcessor(), hand);
    // The mixer runs twice: right after the hand, and again at its usual place behind the group.
    EXPECT_EQ(Run(), "hand mixer ?group other group mixer");

    // The drag doesn't run while it is held.
    m_graph.SetHeld(true);
    EXPECT_EQ(Run(), "other group mixer");
    m_graph.SetHeld(false);

    // A controller suspends competing processors until it is deactivated.
    hand->SetController(true);
    // The group is suspended in the first pass, which logs "-group", and doesn't run in it. The
    // second pass still asks it but doesn't suspend it again.
    EXPECT_EQ(Run(), "hand mixer ?group -group other mixer");
    EXPECT_EQ(Run(), "hand mixer ?group other mixer");
    m_log.clear();
    m_graph.DeactivateProcessor(hand);
    EXPECT_EQ(m_log, "+group ");
    m_graph.RemoveProcessor(hand);
    EXPECT_EQ(Run(), "other group mixer");
}

// An edit runs while a drag is pending, whether or not the drag is scheduled.
TEST_F(ProcessorGraph, MakesEditsBesideTheUsersHand) {
    CZIOEntity* pose = MakeEntity();
    StubProcessor* mixer = Make("mixer");
    mixer->poseOwner = true;
    // This mixer doesn't read itself, so it isn't linked to the group, and the two run in the
    // order of addition: "mixer group".
    mixer->Write(pose);
    StubProcessor* group = Make("group");
    group->groupConstraint = true;
    group->Write(mixer, 7);
    Add(mixer);
    Add(group);
    for (const bool scheduled : {false, true}) {
        StubProcessor* hand = Make("hand");
        hand->interactive = true;
        // The hand never shows up in the log, but it stays the pending processor.
        hand->needsUpdate = false;
        hand->SetScheduled(scheduled);
        Add(hand);
        Run();
        StubProcessor* edit = Make("edit");
        edit->interactive = edit->idle = true;
        edit->Write(mixer, 7);
        Add(edit);
        EXPECT_EQ(Run(), "edit mixer ?group mixer group");
        EXPECT_EQ(m_graph.GetPendingProcessor(), hand);
        // The edit is deleted after its pass, so once the hand is gone, the second round starts
        // with just the mixer and the group again.
        m_graph.RemoveProcessor(hand);
    }
}

// A dent that the user has pressed is still there when the next drag begins.
TEST_F(ProcessorGraph, RunsADragBesideADent) {
    StubProcessor* dent = Make("dent");
    dent->interactive = dent->deformer = true;
    Add(dent);
    StubProcessor* hand = Make("hand");
    hand->interactive = true;
    hand->SetScheduled(false);
    Add(hand);
    // The dent is interactive too, but as a deformer it neither blocks the hand nor is dropped for
    // it.
    EXPECT_EQ(Run(), "hand dent");
    m_graph.RemoveProcessor(hand);
    EXPECT_EQ(Run(), "dent");
}

TEST_F(ProcessorGraph, DeletesOneShotProcessorsAfterTheirPass) {
    for (const char* name : {"first", "second"}) {
        StubProcessor* edit = Make(name);
        edit->interactive = edit->idle = true;
        Add(edit);
    }
    // Taken after both edits were made, so the drop by 2 shows that the framework deleted them,
    // not just that the graph let them go.
    const int count = m_framework.GetEntityCount();
    EXPECT_EQ(Run(), "first second");
    EXPECT_EQ(m_framework.GetEntityCount(), count - 2);
    EXPECT_EQ(Run(), "");
}

// ---- The stored order

namespace {

// The order within the cycle x <-> y depends on how the graph was built, which shows whether a graph uses the
// stored order.
class StoredOrder : public ProcessorGraph {
protected:
    StoredOrder() {
        m_a = MakeEntity();
        m_b = MakeEntity();
        for (const char* name : {"x", "y", "z"}) {
            m_processors.push_back(Make(name));
            // The size is read after the processor was added, so x, y and z get the addresses 1, 2
            // and 3.
            m_framework.AssignAddress(m_processors.back(), int(m_processors.size()));
        }
        m_processors[0]->Read(m_a);
        m_processors[0]->Write(m_b);
        m_processors[1]->Read(m_b);
        m_processors[1]->Write(m_a);
        m_processors[1]->timeDependent = true;
    }

    // Writes the order of a graph to which the processors were added in reverse.
    std::string WriteOrder() {
        // Adding z, y, x gives "z y x", while Load adds x, y, z. A graph that ignores the record
        // would therefore run x before y.
        for (int i : {2, 1, 0}) Add(m_processors[size_t(i)]);
        EXPECT_EQ(Run(), "z y x");
        m_stream.SetMode(kZStreamFile);
        m_graph.SetFrozen(true);
        EXPECT_FALSE(ZFailed(m_graph.Write(m_stream, &m_framework)));
        m_graph.SetFrozen(false);
        // The same processors are loaded into other graphs later, so they leave this one first.
        for (StubProcessor* processor : m_processors) {
            m_graph.DeactivateProcessor(processor);
            m_graph.RemoveProcessor(processor);
        }
        return m_stream.GetBytes();
    }

    // Loads the processors as the loader does, with these bytes as their stored order.
    int Load(CZProcessorGraph* graph, const std::string& bytes) {
        CZIMemoryStream input;
        input.SetData(bytes.data(), int64_t(bytes.size()));
        input.SetMode(kZStreamFile);
        // The graph stays frozen while the processors join and the record is read, and is released
        // before it is evaluated.
        graph->SetFrozen(true);
        for (StubProcessor* processor : m_processors) {
            graph->AddProcessor(processor);
            graph->ActivateProcessor(processor);
        }
        const int status = graph->Read(input, &m_framework);
        graph->SetFrozen(false);
        return status;
    }
    // Takes out just what m_processors lists. A test that adds another processor has to list it or
    // remove it itself.
    void Unload(CZProcessorGraph* graph) {
        for (StubProcessor* processor : m_processors) {
            graph->DeactivateProcessor(processor);
            graph->RemoveProcessor(processor);
        }
    }

    CZIOEntity* m_a;
    CZIOEntity* m_b;
    std::vector<StubProcessor*> m_processors;
    MemoryOStream m_stream;
};

}  // namespace

TEST_F(StoredOrder, IsTakenOverByAnEmptyGraph) {
    const std::string bytes = WriteOrder();
    CZProcessorGraph graph;
    EXPECT_EQ(Load(&graph, bytes), kZDone);
    EXPECT_EQ(Run(graph), "z y x");
    // Only y depends on time, and it has to be counted once although it came in by way of a
    // record.
    EXPECT_EQ(graph.GetTimeDependentCount(), 1);

    // The links were loaded, too: after a change, the graph sorts by them.
    graph.DeactivateProcessor(m_processors[0]);
    graph.ActivateProcessor(m_processors[0]);
    EXPECT_EQ(Run(graph), "z y x");
    Unload(&graph);
    EXPECT_EQ(graph.GetTimeDependentCount(), 0);

    // A graph that isn't empty skips the whole record.
    StubProcessor* other = Make("other");
    graph.AddProcessor(other);
    CZIMemoryStream input;
    input.SetData(bytes.data(), int64_t(bytes.size()));
    input.SetMode(kZStreamFile);
    graph.SetFrozen(true);
    EXPECT_EQ(graph.Read(input, &m_framework), kZDone);
    // The record has to be read to its end even if it isn't used, or whatever follows it in a
    // stream would be read from the wrong place.
    EXPECT_TRUE(input.IsAtEnd());
    graph.SetFrozen(false);
    EXPECT_EQ(graph.GetNodeCount(), 1);
    graph.RemoveProcessor(other);
}

// A formula can place a group by the size of a member, which follows the group.
TEST_F(StoredOrder, SizesDontWaitForThePlacesThatFollowThem) {
    auto* member = m_framework.Make<CZNullObject>();
    auto* place = m_framework.Make<CZFullKS>();
    member->SetKS(place);
    CZIOEntity* group = MakeEntity();
    StubProcessor* tie = Make("tie");
    tie->Read(group);
    tie->Write(place, kZParamKSPosition);
    StubProcessor* formula = Make("formula");
    // If the size counted as changed by the tie, which writes the member's position, the formula
    // would wait for the tie and the tie, through the group, for the formula. Without that link
    // the order is clear: "formula tie", although the tie was added first.
    formula->Read(member, kZParamObjectSize);
    formula->Write(group);
    m_framework.AssignAddress(tie, 4);
    m_framework.AssignAddress(formula, 5);
    // Replaces x, y and z, so that Load and Unload work on these two. The addresses 4 and 5 don't
    // collide with theirs.
    m_processors = {tie, formula};
    for (StubProcessor* processor : m_processors) Add(processor);
    EXPECT_EQ(Run(), "formula tie");

    // Nor when a processor joins a stored order.
    m_stream.SetMode(kZStreamFile);
    m_graph.SetFrozen(true);
    EXPECT_FALSE(ZFailed(m_graph.Write(m_stream, &m_framework)));
    m_graph.SetFrozen(false);
    Unload(&m_graph);
    CZProcessorGraph graph;
    EXPECT_EQ(Load(&graph, m_stream.GetBytes()), kZDone);
    StubProcessor* other = Make("other");
    graph.AddProcessor(other);
    graph.ActivateProcessor(other);
    EXPECT_EQ(Run(graph), "other formula tie");
    m_processors.push_back(other);
    Unload(&graph);
}

TEST_F(StoredOrder, DamageNeitherHangsNorStopsProcessors) {
    const std::string bytes = WriteOrder();
    // Whatever the record says, each processor has to run exactly once and y be counted once. The
    // status of Load is ignored, since a changed byte may still leave a readable record.
    const auto expectAllRun = [&](const std::string& damaged) {
        CZProcessorGraph graph;
        Load(&graph, damaged);
        const std::string order = Run(graph);
        for (const char* name : {"x", "y", "z"})
            EXPECT_EQ(std::count(order.begin(), order.end(), name[0]), 1) << order;
        EXPECT_EQ(graph.GetTimeDependentCount(), 1);
        Unload(&graph);
    };
    // Change each byte to several values, and cut the record at each length.
    for (size_t i = 0; i < bytes.size(); ++i) {
        // XOR with a value other than 0 always changes the byte: 0x00 becomes 0x01, 0x02, 0x80 and
        // 0xFF, and 0xFF becomes 0xFE, 0xFD, 0x7F and 0x00. Small and huge numbers both occur this
        // way.
        for (const int flip : {0x01, 0x02, 0x80, 0xFF}) {
            std::string damaged = bytes;
            damaged[i] = char(damaged[i] ^ flip);
            expectAllRun(damaged);
        }
        // Runs from an empty record, at i = 0, to one that lacks only its last byte.
        expectAllRun(bytes.substr(0, i));
    }
}
