/*
 * Saves trees of objects to files and streams, loads them again, and checks names, ids, pointers,
 * instances and errors. The usual path is to build a tree, save it, drop the smart pointers to it,
 * load, and compare. The dropping matters, since load gives back the living object while its file
 * is in memory. TwoDocumentsTest adds a second document and a pointer field, for parts that are
 * moved, cut or brought back by undo. The static hook of Gauge lets a test make a save fail, or
 * look at the tree during one.
 */
#include "files/QvObjectSerializer.h"

#include "../application/TestApplication.h"
#include "DecimalCommas.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"
#include "RecordedLog.h"
#include "StoredContent.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "objects/QvContentRegistry.h"

#include <array>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <iterator>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <sys/resource.h>
#include <thread>
#include <tuple>

namespace {

using namespace QvSim;
using namespace StoredContent;
using testing::HasSubstr;

// Gives each test a temporary folder of its own, in which path places the names that the test
// saves to and loads from.
class QvObjectSerializerTest : public testing::Test
{
protected:
    // The hook is static and the tests' lambdas capture locals by reference, so one that was left
    // behind could run in a later test with dead variables.
    ~QvObjectSerializerTest() override { Gauge::sOnHook = nullptr; }

    std::string path(char const* name) const { return m_folder.directory().file(name).toNativePath(); }

    // Reads in binary mode, so that a test can compare a file byte by byte before and after a
    // save.
    static std::string readFile(std::string const& path)
    {
        std::ifstream stream(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

    TemporaryFolder m_folder;
};

/// A gauge that complains about each scale.
class Touchy : public Gauge
{
public:
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b09"), "Test", "Touchy", ""};

    explicit Touchy(QvExtension* proxy)
        : Gauge(proxy)
    {
        // The exception leaves through the assignment that notified the observer, so setting scale
        // throws at the caller.
        scale.addObserver([](double) { throw std::runtime_error("Nobody can read this."); });
    }

    ~Touchy() override = default;
};

// The exception of one observer must cost neither the other fields of its gauge nor the gauge
// behind it: the three marks and the second gauge's scale of 2.0 both come back.
TEST_F(QvObjectSerializerTest, AFileIsReadAlthoughAnObserverFails)
{
    registerType<QvExtension, Touchy>(Touchy::kKey);
    {
        auto const tank = make<Tank>("Tank"), touchy = make<Touchy>("touchy"), gauge = make<Gauge>("gauge");
        tank->toObject()->add(touchy);
        tank->toObject()->add(gauge);
        EXPECT_ANY_THROW(gaugeOf(touchy.get()).scale = 2.0);
        gaugeOf(touchy.get()).marks.resize(3);
        gaugeOf(gauge.get()).scale = 2.0;
        ASSERT_TRUE(save(tank, path("a")));
    }
    auto const loaded = load(path("a"));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(gaugeOf(loaded->getExtension(0)).marks.size(), 3u);
    EXPECT_EQ(gaugeOf(loaded->getExtension(1)).scale.getValue(), 2.0);
}

// As long as the tank lives, load returns that object instead of a second one, also for another
// spelling of the path such as ./a.
TEST_F(QvObjectSerializerTest, AFileIsReadOnceWhileItsObjectLives)
{
    ASSERT_TRUE(save(make<Tank>("Tank"), path("a")));
    auto tank = load(path("a"));
    ASSERT_TRUE(tank);
    EXPECT_EQ(load(path("./a")), tank);
    EXPECT_EQ(tank->getDefinitionFileName(), path("a"));

    // A reference kept anywhere else would leave this weak pointer valid, and the next load would
    // find the old object instead of reading the file.
    Qv::QvWeakPtr<QvObject> const former(tank);
    tank = nullptr;
    EXPECT_FALSE(former.valid());
    EXPECT_TRUE(load(path("a")));
    EXPECT_FALSE(load(""));
    EXPECT_FALSE(load(path("missing")));
}

TEST_F(QvObjectSerializerTest, ThreadsSaveAndLoadFilesOfTheirOwn)
{
    // The prefix keeps the files of the two threads apart, a0 to a49 and b0 to b49. Each tank is
    // still alive when its file is loaded, so load has to find this very object while the other
    // thread saves and drops its own.
    auto const useFiles = [&](std::string const& name) {
        for (int i = 0; i < 50; ++i) {
            std::string const file = path((name + std::to_string(i)).c_str());
            auto const tank = make<Tank>("Tank");
            EXPECT_TRUE(save(tank, file));
            EXPECT_EQ(load(file), tank);
        }
    };
    std::thread thread([&] { useFiles("a"); });
    useFiles("b");
    thread.join();
}

TEST_F(QvObjectSerializerTest, WhatIsReadFromMemoryFindsTheFilesThatItNames)
{
    std::stringstream memory;
    {
        auto const definition = make<Tank>("Definition");
        definition->toObject()->add(make<Gauge>("Gauge").get());
        ASSERT_TRUE(save(definition, path("definition")));
        auto const scene = make<Tank>("Scene");
        // The scene holds only an instance. Its definition has a file of its own and dies with
        // this block, so the load below has to fetch the gauge from that file.
        scene->toObject()->add(definition->toObject()->instantiate().get());
        ASSERT_TRUE(QvObjectSerializer(scene->toObject()).save(memory, path("never written"), 0));
    }
    QvObjectSerializer serializer;
    ASSERT_TRUE(serializer.load(memory, path("never written"), 0));
    EXPECT_EQ(serializer.getObject()->getAllErrors(true), "");
    EXPECT_TRUE(serializer.getObject()->findExtensionByName("Gauge", true));
}

// Writing to a stream must leave the id and the file name of the written object alone, whether the
// stream is given the document's own name, another one or none. The object that is read back has
// both again, even if the stream was called clipboard.
TEST_F(QvObjectSerializerTest, AStreamTakesNothingFromTheFileOfADocument)
{
    // An editor keeps the document, a definition, or a part of it for undo or a clipboard.
    for (char const* const streamName : {"document", "clipboard", ""}) {
        for (bool const isPart : {false, true}) {
            SCOPED_TRACE(testing::Message() << "'" << streamName << (isPart ? "', a part" : "'"));
            auto document = make<Tank>("Document");
            document->toObject()->add(make<Tank>("Part").get());
            ASSERT_TRUE(save(document, path("document")));
            QvObject* const written = isPart ? document->toObject()->getExtension(0)->toObject() : document->toObject();
            QvContentID const id = written->getContentID();
            auto const fileName = written->getDefinitionFileName();
            std::stringstream stream;
            ASSERT_TRUE(QvObjectSerializer(written).save(stream, *streamName ? path(streamName) : "", 0));
            EXPECT_EQ(written->getContentID(), id);
            EXPECT_EQ(written->getDefinitionFileName(), fileName);

            // The original has to go before undo reads, or its ids would still be in use. For a
            // part it is enough to remove it, since nothing but its owner holds it.
            if (isPart) {
                document->toObject()->remove(written);
            } else {
                document = nullptr;
            }
            QvObjectSerializer undo;
            ASSERT_TRUE(undo.load(stream, *streamName ? path(streamName) : "", 0));
            EXPECT_EQ(undo.getObject()->getContentID(), id);
            EXPECT_EQ(undo.getObject()->getDefinitionFileName(), fileName);
        }
    }
}

// The tree is Tank, Cabinet, Lamp when it is written. Afterwards the cabinet is out and the lamp
// sits directly in the tank, but all three still live, so the stream brings ids that are in use.
// The load itself returns true and reports this as an error of the object, and the living lamp
// keeps its id.
TEST_F(QvObjectSerializerTest, WhatIsInMemoryAlreadySaysSoWhenItIsLoadedAgain)
{
    auto const tank = make<Tank>("Tank"), cabinet = make<Tank>("Cabinet"), lamp = make<Tank>("Lamp");
    tank->toObject()->add(cabinet.get());
    cabinet->toObject()->add(lamp.get());
    std::stringstream stream;
    ASSERT_TRUE(QvObjectSerializer(tank->toObject()).save(stream, "", 0));
    tank->toObject()->remove(cabinet.get());
    cabinet->toObject()->remove(lamp.get());
    tank->toObject()->add(lamp.get());
    QvContentID const id = lamp->getContentID();
    QvObjectSerializer second;
    ASSERT_TRUE(second.load(stream, "", 0));
    EXPECT_EQ(second.getObject()->getError(0), "Could not load extension Tank.\nIt is in memory already: qv://Tank");
    EXPECT_EQ(lamp->getContentID(), id);
}

// Saving a part alone writes a copy of it. The part keeps its id and gets no definition file, so
// loading the copy makes a second object although the part lives. A part of an instance keeps its
// id in the same way.
TEST_F(QvObjectSerializerTest, APartThatIsSavedOnItsOwnStaysInItsDocument)
{
    auto document = make<Tank>("Document");
    auto const part = make<Tank>("Part");
    document->toObject()->add(part.get());
    ASSERT_TRUE(save(document, path("document")));
    QvContentID const id = part->getContentID();
    ASSERT_TRUE(save(part, path("copy")));
    EXPECT_EQ(part->getContentID(), id);
    EXPECT_TRUE(part->toObject()->getDefinitionFileName().empty());
    auto const copy = load(path("copy"));
    ASSERT_TRUE(copy);
    EXPECT_NE(copy.get(), part.get());
    EXPECT_EQ(copy->getAllErrors(true), "");

    auto const instance = document->toObject()->instantiate();
    QvObject* const inner = instance->getExtension(0)->toObject();
    QvContentID const innerID = inner->getContentID();
    ASSERT_TRUE(save(inner, path("inner")));
    EXPECT_EQ(inner->getContentID(), innerID);
}

// Saving must not cut the tie between an instance and a definition that has no file: sync
// afterwards still has to recognise the part and keep it.
TEST_F(QvObjectSerializerTest, AnInstanceStaysOneWhenItsDefinitionHasNoFile)
{
    auto const definition = make<Tank>("Definition");
    definition->toObject()->add(make<Tank>("Part").get());
    auto const document = make<Tank>("Document");
    auto const instance = definition->toObject()->instantiate();
    document->toObject()->add(instance.get());
    // The smart pointer keeps the old part alive, so a new one could not turn up at the same
    // address and pass the comparison below.
    Qv::QvSmartPtr<QvExtension> const part = instance->getExtension(0);
    ASSERT_TRUE(save(document, path("document")));
    EXPECT_TRUE(instance->sync());
    EXPECT_EQ(instance->getExtension(0), part.get());
}

// Sets up two documents without files and the means to point from one into the other. A pointer
// whose target has been closed waits, and is filled again when the target is loaded; the tests
// check that it gets the right one among copies, namesakes and moved parts.
class TwoDocumentsTest : public QvObjectSerializerTest
{
protected:
    using Document = Qv::QvSmartPtr<QvExtension>;

    // Makes the field on the first call and finds it by name afterwards, so a field that came back
    // with a loaded document is used as it was read. The cast relies on the input called pointer
    // having exactly this type.
    static QvData::Field<QvExtension*>& pointerOf(QvExtension& owner)
    {
        QvData::Container& inputs = *owner.getInputContainer();
        if (!inputs["pointer"].isValid()) {
            (new QvData::Field<QvExtension*>("pointer", &inputs))->_setDeletable(true);
        }
        return static_cast<QvData::Field<QvExtension*>&>(inputs["pointer"]);
    }

    // Nested calls walk down the first branch: part(part(m_a)) is the first part of the first part
    // of A.
    static QvExtension* part(Document const& document) { return document->toObject()->getExtension(0); }

    // The former value of document stays alive until load has returned. To read a file afresh the
    // caller has to set the variable to null first; otherwise load can find the old object in
    // memory and return it.
    void open(Document& document, char const* name) { document = load(path(name)).get(); }

    Document m_a = make<Tank>("A");
    Document m_b = make<Tank>("B");
};

TEST_F(TwoDocumentsTest, PointersHoldWhateverIsSavedAndOpenedFirst)
{
    for (bool const hadFile : {true, false}) {
        for (bool const isSavedFirst : {true, false}) {
            for (bool const isOpenedFirst : {true, false}) {
                SCOPED_TRACE(testing::Message() << hadFile << isSavedFirst << isOpenedFirst);
                m_a = make<Tank>("A");
                m_b = make<Tank>("B");
                if (hadFile) {
                    ASSERT_TRUE(save(m_b, path("b")));
                }
                // The new part comes after the first save of B, if there was one. When a is
                // written first, its pointer therefore names a part that is in no file yet, and
                // without the earlier save B does not even have a file.
                m_b->toObject()->add(make<Tank>("New").get());
                pointerOf(*m_a).setValue(part(m_b));
                ASSERT_TRUE(isSavedFirst ? save(m_a, path("a")) && save(m_b, path("b"))
                                         : save(m_b, path("b")) && save(m_a, path("a")));
                m_a = nullptr;
                m_b = nullptr;
                // When a is opened first, its pointer leads to a document that is not in memory
                // and has to be filled in once b comes.
                open(isOpenedFirst ? m_a : m_b, isOpenedFirst ? "a" : "b");
                open(isOpenedFirst ? m_b : m_a, isOpenedFirst ? "b" : "a");
                EXPECT_EQ(pointerOf(*m_a).getValue(), part(m_b));
            }
        }
    }
}

TEST_F(TwoDocumentsTest, APartThatWasMovedLeavesItsPlaceToTheOneThatUndoBringsBack)
{
    using Case = std::tuple<char const*, char const*, bool>;
    // The four rounds: both documents have files; only A has one; A gets its file after the
    // snapshot, which already bears that name; neither has one.
    for (auto const& [file, otherFile, wasSaved] :
        {Case("a", "b", true), Case("a", "", true), Case("a", "", false), Case("", "", false)}) {
        SCOPED_TRACE(testing::Message() << "'" << file << "', '" << otherFile << "', " << wasSaved);
        m_a = make<Tank>("A");
        m_b = make<Tank>("B");
        m_a->toObject()->add(make<Tank>("Part").get());
        pointerOf(*m_a).setValue(part(m_a));
        ASSERT_TRUE(!wasSaved || save(m_a, path(file)));
        ASSERT_TRUE(!*otherFile || save(m_b, path(otherFile)));
        std::string const streamName = *file ? path(file) : "";
        std::stringstream snapshot;
        ASSERT_TRUE(QvObjectSerializer(m_a->toObject()).save(snapshot, streamName, 0));
        ASSERT_TRUE(wasSaved || !*file || save(m_a, path(file)));
        // This pointer holds the part between its two owners. In B the part lives on while undo
        // brings back A, whose snapshot contains it too.
        Qv::QvSmartPtr<QvExtension> const moved = part(m_a);
        m_a->toObject()->remove(moved.get());
        m_b->toObject()->add(moved.get());
        m_a = nullptr;
        QvObjectSerializer undo;
        ASSERT_TRUE(undo.load(snapshot, streamName, 0));
        m_a = undo.getObject();
        // The part that undo reads must be complete, with an implementation, and the pointer
        // inside A must lead to it and not to the one that went to B.
        EXPECT_TRUE(part(m_a)->hasImplementation());
        EXPECT_EQ(pointerOf(*m_a).getValue(), part(m_a));
    }
}

/// Documents without files tell such parts apart by the raw ids alone.
TEST_F(TwoDocumentsTest, APointerTellsAPartFromItsNamesakeThatUndoHasBroughtBack)
{
    ASSERT_TRUE(save(m_a, path("a")));
    Document other = make<Tank>("Other");
    other->toObject()->add(make<Tank>("Part").get());
    // Takes the first part out of Other and gives it to the document; the smart pointer keeps it
    // alive on the way.
    auto const moveTo = [&](Document const& document) {
        Document const moved = part(other);
        other->toObject()->remove(moved.get());
        document->toObject()->add(moved.get());
    };
    std::stringstream snapshot;
    ASSERT_TRUE(QvObjectSerializer(other->toObject()).save(snapshot, "", 0));
    moveTo(m_a);
    other = nullptr;
    QvObjectSerializer undo;
    ASSERT_TRUE(undo.load(snapshot, "", 0));
    other = undo.getObject();
    moveTo(m_b);
    // Both parts stem from the same one in Other: the first went to A, undo brought it back, and
    // the second went to B. A now points at the part in B while it holds the namesake itself, so
    // the name of the part cannot decide.
    pointerOf(*m_a).setValue(part(m_b));
    ASSERT_TRUE(save(m_a, path("a")) && save(m_b, path("b")));
    m_a = m_b = nullptr;
    open(m_a, "a");
    open(m_b, "b");
    EXPECT_EQ(pointerOf(*m_a).getValue(), part(m_b));
}

TEST_F(TwoDocumentsTest, APartThatSomebodyHoldsLeavesItsPlaceToTheOneThatIsRead)
{
    for (bool const isInInstance : {false, true}) {
        for (bool const isCut : {false, true}) {
            // With the two loops outside this makes twelve rounds: the shelf is in the cabinet or
            // in its instance, it is cut out or left in the dying document, and the document comes
            // back from its file, from a snapshot after the first save or from one before it.
            for (std::string const source : {"file", "snapshot", "snapshot before the first save"}) {
                SCOPED_TRACE(testing::Message() << isInInstance << isCut << source);
                m_a = make<Tank>("A");
                m_a->toObject()->add(make<Tank>("Cabinet").get());
                part(m_a)->toObject()->add(make<Tank>("Shelf").get());
                part(part(m_a))->toObject()->add(make<Gauge>("Lamp").get());
                if (isInInstance) {
                    m_a->toObject()->add(part(m_a)->toObject()->instantiate().get());
                }
                // Looks the shelf up anew at each call, so after the load it gives the one that
                // was read and not the one that is held. Extension 0 is the cabinet, extension 1
                // its instance.
                auto const shelf = [&] { return part(m_a->toObject()->getExtension(isInInstance ? 1 : 0)); };
                pointerOf(*m_b).setValue(part(shelf()));
                std::stringstream snapshot;
                auto const isSaved = [&] { return save(m_a, path("a")); };
                ASSERT_TRUE(source == "snapshot before the first save" || isSaved());
                ASSERT_TRUE(QvObjectSerializer(m_a->toObject()).save(snapshot, path("a"), 0));
                ASSERT_TRUE(isSaved());
                // From here on the old shelf outlives its document. It has to give up its place,
                // so that B's pointer goes to the lamp that is read, while the shelf's own pointer
                // stays with its own lamp.
                Document const held = shelf();
                pointerOf(*held).setValue(part(held));
                if (isCut) {
                    held->getOwner()->remove(held.get());
                }
                m_a = nullptr;
                QvObjectSerializer serializer;
                ASSERT_TRUE(source == "file" ? serializer.load(path("a"), 0) : serializer.load(snapshot, path("a"), 0));
                m_a = serializer.getObject();
                EXPECT_EQ(m_a->getAllErrors(true), "");
                EXPECT_EQ(pointerOf(*m_b).getValue(), part(shelf()));
                EXPECT_EQ(pointerOf(*held).getValue(), part(held));
            }
        }
    }
}

/// Who points into a selection opens the document again when the selection ends.
TEST_F(TwoDocumentsTest, APartThatIsDyingDoesNotLeaveItsPlace)
{
    m_a->toObject()->add(make<Tank>("Shelf").get());
    part(m_a)->toObject()->add(make<Gauge>("Lamp").get());
    pointerOf(*m_b).setValue(part(part(m_a)));
    ASSERT_TRUE(save(m_a, path("a")));
    // Once the document has gone, only this pointer keeps the shelf and the lamp in it.
    Document selected = part(m_a);
    m_a = nullptr;
    // Runs when B's pointer loses the lamp, in the middle of the destruction of the shelf. The
    // document is thus read while the ids of the dying parts are still in use, and its errors say
    // so.
    auto observer = pointerOf(*m_b).addObserver([&](QvData::FieldBase const&) {
        if (!m_a) {
            open(m_a, "a");
        }
    });
    selected = nullptr;
    ASSERT_TRUE(m_a);
    EXPECT_THAT(m_a->getAllErrors(true), HasSubstr("It is in memory already"));
    // With the observer still in place, letting go of the document could open it again from
    // within.
    observer.destroy();
    m_a = nullptr;
    open(m_a, "a");
    EXPECT_EQ(m_a->getAllErrors(true), "");
}

TEST_F(TwoDocumentsTest, ADocumentThatIsOpenedWhileAnotherIsReadDoesNotComeIntoIt)
{
    ASSERT_TRUE(save(make<Tank>("Other"), path("other")));
    m_a->toObject()->add(make<Gauge>("Lamp").get());
    pointerOf(*m_b).setValue(part(m_a));
    ASSERT_TRUE(save(m_a, path("a")));
    m_a = nullptr;
    Document other;
    // Added after A has gone, so that it does not run when the pointer loses its lamp. It runs
    // when the load of a gives a lamp back, and so reads a second file in the middle of the first.
    // The object from the inner load must not be taken for a part of the outer one.
    auto const observer = pointerOf(*m_b).addObserver([&](QvData::FieldBase const&) { open(other, "other"); });
    open(m_a, "a");
    ASSERT_TRUE(other);
    EXPECT_FALSE(other->getOwner());
}

/// The object is read from its own file, which still has the part.
TEST_F(TwoDocumentsTest, APartThatWasTakenOutOfAnObjectFromAnotherFileStaysAnother)
{
    // The motor goes into the shelf, which stands before the machine, or behind the machine, or it
    // becomes the owner of the machine. The machine's own file is not saved again and still has a
    // motor, so the document ends up with two: the one that was taken and the one from the file.
    for (std::string const place : {"before", "behind", "around"}) {
        SCOPED_TRACE(place);
        Document machine = make<Tank>("Machine");
        machine->toObject()->add(make<Tank>("Motor").get());
        machine->toObject()->add(make<Gauge>("Valve").get());
        ASSERT_TRUE(save(machine, path("machine")));
        m_a = make<Tank>("A");
        m_a->toObject()->add(make<Tank>("Shelf").get());
        m_a->toObject()->add(machine.get());
        ASSERT_TRUE(save(m_a, path("a")));
        Document motor = part(machine);
        machine->toObject()->remove(motor.get());
        (place == "before" ? part(m_a) : m_a.get())->toObject()->add(motor.get());
        if (place == "around") {
            m_a->toObject()->remove(machine.get());
            motor->toObject()->add(machine.get());
        }
        motor->setName("Taken");
        Document const reader = make<Tank>("Reader");
        pointerOf(*m_a).setValue(motor.get());
        pointerOf(*m_b).setValue(motor.get());
        // With the motor gone, the first part of the machine is the valve.
        pointerOf(*reader).setValue(part(machine));
        ASSERT_TRUE(save(m_a, path("a")));
        machine = motor = m_a = nullptr;
        open(m_a, "a");
        EXPECT_EQ(m_a->getAllErrors(true), "");
        auto const find = [&](char const* name) { return m_a->toObject()->findExtensionByName(name, true); };
        ASSERT_TRUE(find("Taken") && find("Motor") && find("Valve"));
        // The motor from the file belongs in the machine. Pointers to the taken one must not slip
        // over to it, neither the one that is stored in A nor the one that waits in B.
        EXPECT_EQ(find("Motor")->getOwner(), find("Machine"));
        EXPECT_EQ(pointerOf(*m_a).getValue(), find("Taken"));
        EXPECT_EQ(pointerOf(*m_b).getValue(), find("Taken"));
        EXPECT_EQ(pointerOf(*reader).getValue(), find("Valve"));
    }
}

/// The first instance is read before its original, and all three have a machine of their own.
TEST_F(TwoDocumentsTest, PointersTellAnObjectFromAnotherFileFromItsCounterpartsInInstances)
{
    Document machine = make<Tank>("Machine"), cabinet = make<Tank>("Cabinet");
    machine->toObject()->add(make<Gauge>("Motor").get());
    ASSERT_TRUE(save(machine, path("machine")));
    cabinet->toObject()->add(machine.get());
    m_a->toObject()->add(make<Tank>("Shelf").get());
    m_a->toObject()->add(cabinet.get());
    part(m_a)->toObject()->add(cabinet->toObject()->instantiate().get());
    m_a->toObject()->add(cabinet->toObject()->instantiate().get());
    // Goes by place and not by name or address, so it can be asked again after the load to find
    // the counterparts.
    auto const findMotors = [&] {
        QvObject const& top = *m_a->toObject();
        return std::array{part(part(part(m_a))), part(part(top.getExtension(1))), part(part(top.getExtension(2)))};
    };
    Document readers[3];
    for (std::size_t i = 0; i < 3; ++i) {
        // The readers stay open and are not saved. Their pointers wait while A is closed, and each
        // has to get its own counterpart back when A is read.
        readers[i] = make<Tank>("Reader");
        pointerOf(*readers[i]).setValue(findMotors()[i]);
    }
    ASSERT_TRUE(save(m_a, path("a")));
    machine = cabinet = m_a = nullptr;
    open(m_a, "a");
    for (std::size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(pointerOf(*readers[i]).getValue(), findMotors()[i]) << i;
    }
}

TEST_F(TwoDocumentsTest, APartOfAnInstanceHasAnIDOfItsOwnInAnotherPlace)
{
    Document pump = make<Tank>("Pump");
    pump->toObject()->add(make<Tank>("Motor").get());
    ASSERT_TRUE(save(pump, path("pump")));
    m_a->toObject()->add(make<Tank>("Cabinet").get());
    m_a->toObject()->add(pump->toObject()->instantiate().get());
    m_a->toObject()->add(part(m_a)->toObject()->instantiate().get());
    ASSERT_TRUE(save(m_a, path("a")));
    {
        // Moves the motor from the instance of the pump into the instance of the cabinet. The
        // block ends the hold on it, so that closing A lets it die with the rest.
        Document const motor = part(m_a->toObject()->getExtension(1));
        motor->getOwner()->remove(motor.get());
        m_a->toObject()->getExtension(2)->toObject()->add(motor.get());
        pointerOf(*m_a).setValue(motor.get());
    }
    ASSERT_TRUE(save(m_a, path("a")));
    m_a = nullptr;
    open(m_a, "a");
    EXPECT_EQ(m_a->getAllErrors(true), "");
    // The pointer has to lead to the motor in its new place. The instance of the pump has a motor
    // again after the load, as its definition does, and the two must not be confused.
    EXPECT_EQ(pointerOf(*m_a).getValue(), part(m_a->toObject()->getExtension(2)));
    EXPECT_EQ(m_a->toObject()->getExtension(1)->toObject()->getExtensionCount(), 1u);
}

/// Both documents hold the machine of one file. It has an instance with an addition to one of its parts.
TEST_F(TwoDocumentsTest, AMachineIsMovedToADocumentThatHasItAlready)
{
    Document machine = make<Tank>("Machine");
    machine->toObject()->add(make<Tank>("Pump").get());
    part(machine)->toObject()->add(make<Tank>("Motor").get());
    machine->toObject()->add(part(machine)->toObject()->instantiate().get());
    // Extension 1 is the instance of the pump. Its motor gets a thermometer that the motor of the
    // original lacks.
    part(machine->toObject()->getExtension(1))->toObject()->add(make<Gauge>("Thermometer").get());
    ASSERT_TRUE(save(machine, path("machine")));
    for (Document* const document : {&m_a, &m_b}) {
        // Lets go of the machine from before, so that open reads the file instead of finding the
        // object in memory. Each document thus gets a machine of its own from the same file.
        machine = nullptr;
        open(machine, "machine");
        (*document)->toObject()->add(machine.get());
        ASSERT_TRUE(save(*document, path(document == &m_a ? "a" : "b")));
        *document = nullptr;
    }
    machine = nullptr;
    open(m_a, "a");
    open(m_b, "b");
    Document const moved = part(m_b);
    m_b->toObject()->remove(moved.get());
    EXPECT_TRUE(m_a->toObject()->add(moved.get()));
    QvExtension* const thermometer = part(part(moved->toObject()->getExtension(1)));
    // Both thermometers come from one file and now live in one document, where equal raw ids would
    // no longer tell them apart. Adding the machine must leave them with different ones.
    EXPECT_FALSE(
        thermometer->getContentID().isRawIDSame(part(part(part(m_a)->toObject()->getExtension(1)))->getContentID()));
}

TEST_F(TwoDocumentsTest, APointerWaitsForItsPartAlthoughTheTwinFromACopiedFileIsThere)
{
    m_a->toObject()->add(make<Tank>("Part").get());
    ASSERT_TRUE(save(m_a, path("a")));
    // The copy has the same contents as a, so its part is a twin that differs only by the file it
    // was read from.
    std::filesystem::copy_file(path("a"), path("b"));
    open(m_b, "b");
    Document const reader = make<Tank>("Reader");
    pointerOf(*reader).setValue(part(m_a));
    // The new document dies with the moved part when this returns, while the emptied document
    // stays alive. Afterwards the part exists only in the new file.
    auto const moveTo = [&](char const* file, Document const& from) {
        Document const moved = part(from), document = make<Tank>(file);
        from->toObject()->remove(moved.get());
        document->toObject()->add(moved.get());
        ASSERT_TRUE(save(document, path(file)));
    };
    moveTo("c", m_a);
    moveTo("d", m_b);
    Document twin, meant;
    open(twin, "d");
    // The twin must not satisfy the pointer. It stays empty until c brings the part that was
    // meant.
    EXPECT_EQ(pointerOf(*reader).getValue(), nullptr);
    open(meant, "c");
    EXPECT_EQ(pointerOf(*reader).getValue(), part(meant));
}

/// The part is in its former place again: after undo, or because it came with an object from a file that still has it.
TEST_F(TwoDocumentsTest, APointerWaitsForAMovedPartAlthoughItsSuccessorIsThere)
{
    for (bool const isUndone : {false, true}) {
        SCOPED_TRACE(isUndone);
        m_a = make<Tank>("A");
        Document machine = make<Tank>("Machine"), other = make<Tank>("Other");
        machine->toObject()->add(make<Gauge>("Motor").get());
        // Only in the round without undo does the machine have its own file. The test does not
        // write that file again after the motor is taken out, so it brings the motor back with the
        // machine.
        ASSERT_TRUE(isUndone || save(machine, path("machine")));
        m_a->toObject()->add(machine.get());
        ASSERT_TRUE(save(m_a, path("a")));
        std::stringstream snapshot;
        ASSERT_TRUE(QvObjectSerializer(m_a->toObject()).save(snapshot, path("a"), 0));
        Document motor = part(machine);
        machine->toObject()->remove(motor.get());
        other->toObject()->add(motor.get());
        // The pointer is set when the motor is already in Other. What stands in its old place in A
        // later is a successor, and the pointer has to wait for the other document.
        pointerOf(*m_b).setValue(motor.get());
        ASSERT_TRUE(save(m_a, path("a")) && save(other, path("other")));
        machine = motor = m_a = nullptr;
        if (isUndone) {
            // The block lets go of the undone document after saving it, so that open below reads
            // it from the file.
            QvObjectSerializer undo;
            ASSERT_TRUE(undo.load(snapshot, path("a"), 0));
            ASSERT_TRUE(save(undo.getObject(), path("a")));
        }
        other = nullptr;
        open(m_a, "a");
        ASSERT_TRUE(part(part(m_a)));
        EXPECT_EQ(pointerOf(*m_b).getValue(), nullptr);
        open(other, "other");
        EXPECT_EQ(pointerOf(*m_b).getValue(), part(other));
    }
}

TEST_F(TwoDocumentsTest, AMovedPartIsFoundByItsFormerIDAndByThatOfItsPlace)
{
    Document const other = make<Tank>("Other");
    m_a->toObject()->add(make<Tank>("Part").get());
    Document const moved = part(m_a);
    pointerOf(*m_b).setValue(moved.get());
    ASSERT_TRUE(save(m_a, path("a")) && save(m_b, path("b")));
    m_b = nullptr;
    m_a->toObject()->remove(moved.get());
    other->toObject()->add(moved.get());
    ASSERT_TRUE(save(other, path("other")));

    // The id that the part has while it is in Other. A search for it must still find the part
    // after it has gone back to A.
    QvContentID const id = moved->getContentID();
    other->toObject()->remove(moved.get());
    m_a->toObject()->add(moved.get());
    EXPECT_EQ(QvContentRegistry::getExtension(id), moved.get());
    moved->setName("Renamed"); // The path in the file leads nowhere.
    // The file b was written when the part was in its first place, so the pointer in it carries
    // the id of that place.
    open(m_b, "b");
    EXPECT_EQ(pointerOf(*m_b).getValue(), moved.get());
}

TEST_F(TwoDocumentsTest, UndoFindsAPartThatWasMovedWhenThePointerWasStored)
{
    Document const other = make<Tank>("Other");
    m_a->toObject()->add(make<Tank>("Part").get());
    Document const moved = part(m_a);
    pointerOf(*m_b).setValue(moved.get());
    ASSERT_TRUE(save(m_a, path("a")) && save(m_b, path("b")) && save(other, path("other")));
    m_a->toObject()->remove(moved.get());
    other->toObject()->add(moved.get());
    // The snapshot stores the pointer while the part is in Other, unlike the file b, which was
    // written before the move. The part then returns to A, so undo has to find it in a different
    // document from the one it was in when the pointer was stored.
    std::stringstream snapshot;
    ASSERT_TRUE(QvObjectSerializer(m_b->toObject()).save(snapshot, path("b"), 0));
    other->toObject()->remove(moved.get());
    m_a->toObject()->add(moved.get());
    ASSERT_TRUE(save(m_a, path("a")));
    m_b = nullptr;
    QvObjectSerializer undo;
    ASSERT_TRUE(undo.load(snapshot, path("b"), 0));
    EXPECT_EQ(pointerOf(*undo.getObject()).getValue(), moved.get());
}

TEST_F(TwoDocumentsTest, APointerFindsItsPartAgainWhenTheMoveIsForgotten)
{
    for (bool const isFormerSaved : {false, true}) {
        Document other = make<Tank>("Other");
        m_a = make<Tank>("A");
        m_a->toObject()->add(make<Tank>("Part").get());
        ASSERT_TRUE(save(m_a, path("a")) && save(other, path("other")));
        pointerOf(*m_b).setValue(part(m_a));
        pointerOf(*m_a).setValue(part(m_a));
        std::stringstream snapshot;
        ASSERT_TRUE(QvObjectSerializer(m_a->toObject()).save(snapshot, path("a"), 0));
        {
            Document const moved = part(m_a);
            m_a->toObject()->remove(moved.get());
            other->toObject()->add(moved.get());
        }
        // Saves either the document that lost the part or the one that points to it. Other is not
        // saved with the part, so dropping it forgets the move. The snapshot then brings the part
        // back in its first place, and the pointer in B, which stays open, has to return to it.
        ASSERT_TRUE(save(isFormerSaved ? m_a : m_b, path(isFormerSaved ? "a" : "b")));
        other = nullptr;
        m_a = nullptr;
        QvObjectSerializer undo;
        ASSERT_TRUE(undo.load(snapshot, path("a"), 0));
        m_a = undo.getObject();
        EXPECT_EQ(pointerOf(*m_b).getValue(), part(m_a));
    }
}

TEST_F(TwoDocumentsTest, InstancesTellPartsFromCopiesOfOneFileApart)
{
    m_a->toObject()->add(make<Tank>("Part").get());
    ASSERT_TRUE(save(m_a, path("a")));
    Document const definition = make<Tank>("Definition");
    auto const instance = definition->toObject()->instantiate();
    std::vector<Document> documents{m_a};
    for (char const* const copy : {"copy", "other copy"}) {
        std::filesystem::copy_file(path("a"), path(copy));
        // The reference from emplace_back is used before the vector grows again, so it is still
        // valid when open assigns to it.
        open(documents.emplace_back(), copy);
    }
    for (Document const& document : documents) {
        Document const moved = part(document);
        document->toObject()->remove(moved.get());
        definition->toObject()->add(moved.get());
        // Syncing after each addition makes the instance match the parts it has against those of
        // the definition. If it took two of them for the same because their files are copies, it
        // would end up with fewer than three.
        instance->sync();
    }
    EXPECT_EQ(instance->getExtensionCount(), 3u);
}

TEST_F(TwoDocumentsTest, PointersInJsonLeadToThePartOfAnInstanceWhoseNameAnotherHasGot)
{
    m_a->toObject()->add(make<Tank>("Leg").get());
    ASSERT_TRUE(save(m_a, path("a")));
    m_b->toObject()->add(m_a->toObject()->instantiate().get());
    pointerOf(*m_b).setValue(part(m_b)->toObject()->getExtension(0));
    ASSERT_TRUE(save(m_b, path("b"), QvPersistence::QvArchive::eJson));
    m_b = nullptr;
    // The definition changes while b is closed: the leg that the pointer means is now called Arm,
    // and a new part has the old name. A search by name alone would end at the new one.
    part(m_a)->setName("Arm");
    m_a->toObject()->add(make<Tank>("Leg").get());
    open(m_b, "b");
    QvExtension* const target = pointerOf(*m_b).getValue();
    ASSERT_TRUE(target);
    EXPECT_EQ(target->getName(), "Arm");
}

TEST_F(TwoDocumentsTest, ADocumentThatWasReadTwiceIsSavedWhenTheFormerOneHasGone)
{
    m_a->toObject()->add(make<Tank>("Part").get());
    pointerOf(*m_a).setValue(part(m_a));
    ASSERT_TRUE(save(m_a, path("a")));
    std::stringstream snapshot;
    ASSERT_TRUE(QvObjectSerializer(m_a->toObject()).save(snapshot, path("a"), 0));
    QvObjectSerializer undo;
    // A is still alive, so this makes a second document from the same data.
    ASSERT_TRUE(undo.load(snapshot, path("a"), 0));
    Document undone = undo.getObject();
    // The serializer would otherwise share the document, and setting undone to null below would
    // not close it.
    undo.setObject(nullptr);
    // Refused while the former document lives, even under another file name. Once that has gone,
    // the second one can be saved to a and read again with its part and its pointer.
    EXPECT_FALSE(save(undone, path("other")));
    m_a = nullptr;
    EXPECT_TRUE(save(undone, path("a")));
    undone = nullptr;
    open(m_a, "a");
    EXPECT_TRUE(part(m_a)->hasImplementation());
    EXPECT_EQ(pointerOf(*m_a).getValue(), part(m_a));
}

TEST_F(TwoDocumentsTest, WhatWaitsForAFileDoesNotFollowADocumentThatIsOnlyWrittenThere)
{
    for (bool const isPart : {true, false}) {
        SCOPED_TRACE(isPart);
        m_a = make<Tank>("A");
        m_a->toObject()->add(make<Tank>("Part").get());
        part(m_a)->toObject()->add(make<Gauge>("Gauge").get());
        Document const written = isPart ? part(m_a) : m_a.get();
        // Afterwards the name file belongs to no living object: a part does not take the file it
        // is written to, and the document has gone on to a. Loading it therefore gives a separate
        // object.
        ASSERT_TRUE(save(written, path("file")) && save(m_a, path("a")));
        Document file = load(path("file")).get();
        pointerOf(*m_b).setValue(part(file));
        auto const instance = file->toObject()->instantiate();
        // From here on the pointer in B and the instance both wait for this file to be opened
        // again.
        file = nullptr;

        // A part keeps its own document when it is written again, and a document its own file when that fails.
        Gauge::sOnHook = [&](QvExtension*, std::string const&) {
            if (!isPart) {
                throw std::runtime_error("The disk is full.");
            }
        };
        // The part is written and the document fails. In neither round may the pointer or the
        // instance take the written object for the one that they wait for.
        EXPECT_EQ(save(written, path("file")), isPart);
        Gauge::sOnHook = nullptr;
        open(file, "file");
        EXPECT_EQ(pointerOf(*m_b).getValue(), part(file));
        EXPECT_EQ(instance->getDefinition().getExtension(), file);
    }
}

TEST_F(TwoDocumentsTest, InstancesBelongToTheDefinitionThatAnotherDocumentHolds)
{
    Document tank = make<Tank>("Tank");
    ASSERT_TRUE(save(tank, path("tank")));
    m_b->toObject()->add(tank->toObject()->instantiate().get());
    ASSERT_TRUE(save(m_b, path("b")));
    m_b = nullptr;
    m_a->toObject()->add(tank.get());
    ASSERT_TRUE(save(m_a, path("a")));
    // This part is in no file. An instance that has it after the load can only have got it from
    // the living tank in A, not from one that was read anew.
    tank->toObject()->add(make<Tank>("New").get());

    open(m_b, "b");
    EXPECT_EQ(part(m_b)->toObject()->getDefinition().getExtension(), tank);
    EXPECT_EQ(part(m_b)->toObject()->getExtensionCount(), 1u);
    EXPECT_TRUE(save(tank, path("tank")));
    EXPECT_EQ(part(m_a), tank.get());
}

/// A selection holds a machine with a prototype and its instance, while undo brings back the document.
TEST_F(TwoDocumentsTest, AnInstanceGoesOnBelongingToThePrototypeInItsMachine)
{
    Document machine = make<Tank>("Machine");
    machine->toObject()->add(make<Tank>("Prototype").get());
    machine->toObject()->add(part(machine)->toObject()->instantiate().get());
    m_a->toObject()->add(machine.get());
    std::stringstream snapshot;
    ASSERT_TRUE(QvObjectSerializer(m_a->toObject()).save(snapshot, "", 0));
    m_a->toObject()->remove(machine.get());
    m_a = nullptr;
    QvObjectSerializer undo;
    ASSERT_TRUE(undo.load(snapshot, "", 0));
    m_a = undo.getObject();
    // Two machines of the same origin are alive now, the held one and the one that undo has read.
    // Each instance must have the prototype beside it as its definition, not the one in the other
    // machine.
    for (Document const& present : {machine, Document(part(m_a))}) {
        QvObject const* const instance = present->toObject()->getExtension(1)->toObject();
        EXPECT_EQ(instance->getDefinition().getExtension().get(), part(present));
    }
}

// A file belongs to the object that was saved to it until that object dies. Meanwhile another
// object is refused, but the owner may write again.
TEST_F(QvObjectSerializerTest, NobodyTakesTheFileOfALivingObject)
{
    auto tank = make<Tank>("Tank");
    auto const other = make<Tank>("Other");
    ASSERT_TRUE(save(tank, path("a")));
    {
        RecordedLog const log;
        EXPECT_FALSE(save(other, path("a")));
        EXPECT_EQ(log.messages().back().text,
            "QvObjectSerializer: file '" + path("a") + "' is in memory. It contains 'Other'. Cannot overwrite.\n");
    }
    EXPECT_TRUE(save(tank, path("a")));
    tank = nullptr;
    EXPECT_TRUE(save(other, path("a")));
}

TEST_F(QvObjectSerializerTest, SavedWithoutANameAnObjectGoesBackToItsOwnFile)
{
    auto const living = make<Tank>("Living");
    ASSERT_TRUE(save(make<Tank>("Tank"), path("a")));
    ASSERT_TRUE(save(living, path("b")));
    std::string const other = readFile(path("a"));
    QvObjectSerializer serializer;
    // The serializer reads a and then turns to b. Since living is in memory, that is the object it
    // gets, which is why the new name reaches the file. Saving without a name has to go to b and
    // leave a as it was.
    ASSERT_TRUE(serializer.load(path("a"), 0));
    ASSERT_TRUE(serializer.load(path("b"), 0));
    living->setName("Renamed");
    EXPECT_TRUE(serializer.save("", 0));
    EXPECT_EQ(readFile(path("a")), other);
    EXPECT_THAT(readFile(path("b")), HasSubstr("Renamed"));

    // Each knows its own file.
    QvObjectSerializer second;
    ASSERT_TRUE(second.load(path("a"), 0));
    EXPECT_TRUE(second.save("", 0));
}

TEST_F(QvObjectSerializerTest, OnlyDefinitionsAreSavedWhereTheyCannotChangeMeanwhile)
{
    auto const definition = make<Tank>("Tank");
    // Expects the save to fail and returns the last message logged. The log lasts for one call
    // only, so the text belongs to this save.
    auto const messageOf = [&](QvObject* object) {
        RecordedLog const log;
        std::ostringstream stream;
        EXPECT_FALSE(QvObjectSerializer(object).save(stream, "x", 0));
        return log.messages().back().text;
    };
    EXPECT_EQ(messageOf(nullptr), "QvObjectSerializer: Cannot save a NULL object in 'x'.\n");
    EXPECT_EQ(messageOf(definition->toObject()->instantiate().get()),
        "QvObjectSerializer: Only definitions can be serialized. 'Tank' is an instance.\n");

    TestApplication application;
    // From now on the object is part of a simulation, which could change it while another thread
    // writes it. The save is refused there and works on this thread.
    application->add(definition.get());
    std::thread([&] {
        std::ostringstream stream;
        EXPECT_FALSE(QvObjectSerializer(definition->toObject()).save(stream, "x", 0));
    }).join();
    EXPECT_TRUE(save(definition, path("a")));
}

/// A window drops its document on its own thread, and then asks the simulation thread to go on with the file.
TEST_F(QvObjectSerializerTest, ADocumentThatAnotherThreadHasClosedIsNotInMemory)
{
    TestApplication application;
    auto tank = make<Tank>("Tank");
    std::stringstream snapshot;
    ASSERT_TRUE(save(tank, path("a")));
    ASSERT_TRUE(QvObjectSerializer(tank->toObject()).save(snapshot, path("a"), 0));
    // Closes the document with a change that was not saved. The last reference goes on the other
    // thread, and join makes sure that this has happened before the test continues.
    auto const editAndClose = [&] {
        application->add(tank.get());
        tank->setName("Edited");
        application->remove(tank.get());
        std::thread([&] { tank = nullptr; }).join();
    };

    editAndClose();
    tank = load(path("a"));
    ASSERT_TRUE(tank);
    // The name Edited would show that load had found the closed object instead of reading the
    // file.
    EXPECT_EQ(tank->getName(), "Tank");

    editAndClose();
    QvObjectSerializer undo;
    ASSERT_TRUE(undo.load(snapshot, path("a"), 0));
    tank = undo.getObject();
    // Otherwise the serializer would share the document, and the next editAndClose would not end
    // it.
    undo.setObject(nullptr);
    EXPECT_EQ(tank->getContentID().getFile(), path("a"));
    EXPECT_TRUE(save(tank, path("a")));

    editAndClose();
    // Works only if the closed document no longer counts as the owner of the file.
    EXPECT_TRUE(save(make<Tank>("Other"), path("a")));
}

TEST_F(QvObjectSerializerTest, AnObjectLeavesItsPlaceOnlyWhileItIsWritten)
{
    auto const owner = make<Tank>("Owner");
    for (char const* const name : {"a", "b", "c"}) {
        owner->toObject()->add(make<Tank>(name).get());
    }
    QvObject* const middle = owner->toObject()->getExtension(1)->toObject();
    middle->add(make<Gauge>("Gauge").get());
    bool isAlone = false;
    // Runs while the gauge inside is written, and notes whether middle is without an owner at that
    // moment.
    Gauge::sOnHook = [&](QvExtension*, std::string const&) { isAlone = !middle->getOwner(); };
    EXPECT_TRUE(save(middle, path("b")));
    EXPECT_TRUE(isAlone);
    EXPECT_EQ(owner->toObject()->getExtension(1), middle);

    // The way back has to be taken as well when the save ends with an exception, and to the same
    // index, between a and c.
    Gauge::sOnHook = [](QvExtension*, std::string const&) { throw std::runtime_error("no"); };
    EXPECT_FALSE(save(middle, path("b")));
    EXPECT_EQ(owner->toObject()->getExtension(1), middle);
}

TEST_F(QvObjectSerializerTest, AFailedSaveChangesNothing)
{
    auto const tank = make<Tank>("Tank");
    tank->toObject()->add(make<Gauge>("Gauge").get());
    ASSERT_TRUE(save(tank, path("a")));
    std::string const bytes = readFile(path("a"));
    QvContentID const id = tank->getContentID();
    // A failed save must leave the bytes on disk, the file name and the id as they were. Each of
    // them is compared again after every failure.
    auto const expectNoChange = [&] {
        EXPECT_EQ(readFile(path("a")), bytes);
        EXPECT_EQ(tank->toObject()->getDefinitionFileName(), path("a"));
        EXPECT_EQ(tank->getContentID(), id);
    };
    // The system refuses to look at what lies behind the second one.
    std::filesystem::create_symlink("loop", path("loop"));
    // The folder missing does not exist, and loop is a link to itself, so the system answers with
    // an error instead of saying that nothing is there. Both must come back as a plain false and
    // not as an exception.
    for (char const* const name : {"missing/a", "loop/a"}) {
        EXPECT_FALSE(save(tank, path(name)));
        EXPECT_FALSE(load(path(name)));
        expectNoChange();
    }
    Gauge::sOnHook = [](QvExtension*, std::string const&) { throw std::runtime_error("no"); };
    EXPECT_FALSE(save(tank, path("a")));
    expectNoChange();
    // The save before this one went over the good file, this one goes to a new name. The first
    // must not spoil the bytes in a, the second must not make b the file of the tank.
    EXPECT_FALSE(save(tank, path("b")));
    expectNoChange();

    // Nobody could read so deep a tree again.
    Gauge::sOnHook = nullptr;
    QvObject* owner = tank->toObject();
    // Each tank holds the next, so the tree gets 300 levels deeper. The save has to refuse it
    // without replacing the good file.
    for (int i = 0; i < 300; ++i) {
        auto const inner = make<Tank>("Inner");
        owner->add(inner.get());
        owner = inner->toObject();
    }
    EXPECT_FALSE(save(tank, path("a")));
    expectNoChange();
}

TEST_F(QvObjectSerializerTest, AProcessThatDiesWhileItSavesLosesNothing)
{
    auto tank = make<Tank>("Tank");
    for (char const* const name : {"a", "b"}) {
        tank->toObject()->add(make<Gauge>(name).get());
    }
    for (int const flags : {0, int(QvPersistence::QvArchive::eXml), int(QvPersistence::QvArchive::eJson)}) {
        ASSERT_TRUE(save(tank, path("a"), flags));
        std::string const bytes = readFile(path("a"));
        auto const dieWhileSaving = [&] {
            // Allows a file half as long as the good one, such as 500 bytes instead of 1000. The
            // write that goes beyond raises SIGXFSZ, which ends the process in the middle of the
            // save.
            rlimit const limit{bytes.size() / 2, RLIM_INFINITY};
            ::setrlimit(RLIMIT_FSIZE, &limit);
            save(tank, path("a"), flags);
        };
        // The statement runs in a child process, so neither the limit nor the signal reaches the
        // test itself. The old bytes survive only if the save leaves the target alone until the
        // new contents are complete.
        EXPECT_EXIT(dieWhileSaving(), testing::KilledBySignal(SIGXFSZ), "");
        EXPECT_EQ(readFile(path("a")), bytes);
    }
    // What it has left behind is in nobody's way.
    EXPECT_TRUE(save(tank, path("a")));
    tank = nullptr;
    EXPECT_TRUE(load(path("a")));
}

/// A plug-in that writes a number as text.
struct Odometer : IObject
{
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b0d"), "Test", "Odometer", ""};

    explicit Odometer(QvObject* proxy)
        : IObject(proxy, 1)
        , speed("speed", 0.0, proxy->getOutputContainer())
        , limits("limits", proxy->getParameterContainer())
    {
    }

    bool isCompatible(QvExtension*) const override { return true; }

    // Writes digits as the locale of the stream wants them: with grouping, 1234567 could become
    // 1.234.567, and reading it elsewhere would stop early. Whoever passes the stream in has to
    // prevent that, as a plug-in does not think of it.
    void onSaving(std::ostream& stream) override { stream << distance; }

    void onLoaded(std::istream& stream, int) override { stream >> distance; }

    QvData::Field<double> speed;
    QvData::FieldArray<QvData::Field<int>> limits;
    int distance = 0;
};

TEST_F(QvObjectSerializerTest, FilesAreTheSameWhateverTheLocaleOfTheHost)
{
    // The extra parentheses keep the comma between the template arguments from splitting the
    // argument of the macro.
    ASSERT_TRUE((registerType<QvObject, Odometer>(Odometer::kKey)));
    int const json = QvPersistence::QvArchive::eJson;
    for (int const flags : {0, int{QvPersistence::QvArchive::eXml}, json}) {
        // Bit 1 sets the other locale for writing and bit 2 for reading, so round 1 writes with it
        // and reads without, and round 2 does the reverse.
        for (int const hosts : {0, 1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << "flags " << flags << ", hosts " << hosts);
            auto odometer = QvExtensionFactory::create(Odometer::kKey);
            auto* written = implementationAs<Odometer>(odometer.get());
            // The values have something that a locale could change: a decimal point in -0.0012345,
            // and more than three digits in the array size, the index 1000 and the whole numbers.
            written->speed = -1234.5e-6;
            written->limits.resize(1200);
            written->limits[1000] = 1234567;
            written->distance = 1234567;
            {
                // Ends with this block, so the load below runs under the locale that its own bit
                // chooses.
                auto const locale = hosts & 1 ? std::make_unique<DecimalCommas>() : nullptr;
                ASSERT_TRUE(save(odometer, path("a"), flags));
            }
            odometer = nullptr;
            auto const locale = hosts & 2 ? std::make_unique<DecimalCommas>() : nullptr;
            auto const loaded = load(path("a"));
            ASSERT_TRUE(loaded);
            auto const& read = *implementationAs<Odometer>(loaded.get());
            EXPECT_EQ(read.speed.getValue(), -1234.5e-6);
            ASSERT_EQ(read.limits.size(), 1200u);
            EXPECT_EQ(read.limits[1000].getValue(), 1234567);
            // The JSON form has no place for private data.
            EXPECT_EQ(read.distance, flags == json ? 0 : 1234567);
        }
    }
    QvExtensionFactory::unregisterType(Odometer::kKey);
}

TEST_F(QvObjectSerializerTest, ADumpNeedsNoOtherFile)
{
    auto scene = make<Tank>("Scene");
    {
        auto const definition = make<Tank>("Tank");
        auto const gauge = make<Gauge>("Gauge");
        gauge->getParameter("scale").setValue(3.0);
        definition->toObject()->add(gauge.get());
        ASSERT_TRUE(save(definition, path("definition")));
        scene->toObject()->add(definition->toObject()->instantiate().get());
        // Unlike save, dump writes the contents of the instance in full. That must not show in the
        // scene itself, whose instance still has its definition afterwards.
        EXPECT_TRUE(QvObjectSerializer(scene->toObject()).dump(path("dump"), 0));
        EXPECT_TRUE(scene->toObject()->getExtension(0)->toObject()->getDefinition().isSet());
    }
    scene = nullptr;
    // The definition is closed already. With its file removed too, the gauge and its scale of 3.0
    // can only come from the dump, where the former instance is an object without a definition.
    QvPlatform::Filesystem::remove(m_folder.directory().file("definition"));
    auto const dump = load(path("dump"));
    ASSERT_TRUE(dump);
    QvObject* const tank = dump->getExtension(0)->toObject();
    EXPECT_FALSE(tank->getDefinition().isSet());
    ASSERT_EQ(tank->getExtensionCount(), 1u);
    EXPECT_EQ(tank->getExtension(0)->getParameter("scale").getValue<double>(), 3.0);
    EXPECT_EQ(gaugeOf(tank->getExtension(0)).loadedVersion, 7);
}

} // namespace
