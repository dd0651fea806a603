/*
 * Counts memory allocations while frames are written and read again, and expects none once 100
 * frames have gone by. Content gathers fields of many kinds, and its change gives some of them new
 * values of the same size, so a frame keeps its shape. The first test drives FieldTreeWriter and
 * FieldTreeReader directly, with the same buffer over and over; the second one sends whole frames
 * from the serialization of a master to that of a slave, with producers alongside. Both compare
 * sAllocations before and after a frame.
 */
#include "FieldTreeReader.h"
#include "FieldTreeWriter.h"

#include "CountedAllocations.h"
#include "Qv/StringStreamBuffer.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"
#include "QvData/FilenameField.h"
#include "QvData/Vector.h"
#include "TwinContent.h"
#include "distribution/VectorSerializer.h"
#include "objects/QvObject.h"

#include <gtest/gtest.h>

#include <ostream>

namespace {

using namespace QvData;
using namespace QvSim;
using namespace QvSim::QvSerializationUtils;

struct Content : Container
{
    explicit Content(Container* parent)
        : Container(Qv::QvID("content"), parent)
        , number(Qv::QvID("number"), this)
        , pose(Qv::QvID("pose"), this)
        , text(Qv::QvID("text"), this)
        , file(Qv::QvID("file"), this)
        , array(Qv::QvID("array"), this)
        , target(Qv::QvID("target"), this)
        , vector(Qv::QvID("vector"), this)
        , texts(Qv::QvID("texts"), this)
    {
        array.resize(3);
        vector.resize(1000);
        texts.resize(2);
    }

    /// Every value is another one in every frame, but as large as before.
    void change(int frame)
    {
        number.setValue(frame);
        pose.setValue(Qv::QvTransform(QvMath::Matrix44T<double>::multiply(QvMath::Matrix44T<double>(), frame)));
        // With frames from 0 to 199 this gives 1000 to 1199, four digits each time, so the texts
        // never change their length.
        std::string const digits = std::to_string(1000 + frame);
        // Too long for the storage inside a std::string, so a copy that is made anew shows up as
        // an allocation.
        text.setValue("a text that no string holds in itself " + digits);
        file.setValue(Qv::QvString<512>("/some/where/" + digits));
        array[1].setValue(frame);
        vector.setValue(500, frame);
    }

    Field<int> number;
    Field<Qv::QvTransform> pose;
    Field<std::string> text;
    Field<Qv::QvString<512>> file;
    FieldArray<Field<double>> array;
    Field<QvExtension*> target;
    Vector<double> vector;
    Vector<std::string> texts;
};

TEST(FieldTreeAllocation, FramesThatKeepTheirShapeNeedNoMemory)
{
    Qv::QvSmartPtr<QvObject> const root(new QvObject);
    Qv::QvSmartPtr<QvExtension> const seat(new QvExtension);
    seat->setName("An extension with a long name");
    root->add(seat.get());
    Content sent(root->getInputContainer());
    Content received(nullptr);
    sent.target.setValue(seat.get());
    sent.texts.setValue(1, "another text that no string holds in itself");

    // The maps hold bare pointers to the serializers, which the test has to delete at its end.
    SerializerMap sentVectors, receivedVectors;
    FieldTreeWriter writer(&sentVectors, false);
    FieldTreeReader reader(&receivedVectors, true);
    // Extensions are looked up by name, which takes memory.
    FieldFilter const filter = [&](FieldBase& field, Types::DataTypeEnum) { return &field != &received.target; };
    std::vector<VectorReference> segmentedVectors;
    StringStreamBuffer buffer;
    std::ostream stream(&buffer);
    for (int frame = 0; frame < 200; ++frame) {
        sent.change(frame);
        // Taken after change, whose own allocations do not count.
        std::size_t const before = sAllocations;
        buffer.rewind();
        segmentedVectors.clear();
        {
            // The block ends before the buffer is read, so the ByteWriter is done by then.
            ByteWriter bytes(stream);
            writer.write(sent, bytes, &segmentedVectors);
        }
        ByteReader bytes(buffer.c_str(), buffer.psize());
        reader.read(received, Types::kContainerType, bytes, filter);
        // By then all of the vector has been refreshed once.
        EXPECT_TRUE(frame < 100 || sAllocations == before) << sAllocations - before << " in frame " << frame;
        EXPECT_EQ(bytes.countRemaining(), 0u);
    }
    // The filter kept target out of what was read, so it is set by hand before the comparison.
    received.target.setValue(seat.get());
    EXPECT_TRUE(received.isEqual(sent));
    for (auto const& serializers : {sentVectors, receivedVectors}) {
        for (auto const& [vector, serializer] : serializers) {
            delete serializer;
        }
    }
}

/// The same for whole frames, with what stands around the values.
TEST(FieldTreeAllocation, FramesOfTheSameContentNeedNoMemory)
{
    struct Producer : IExtension, ISlaveDataProducer
    {
        explicit Producer(QvExtension* proxy)
            : IExtension(proxy, 0)
            , ISlaveDataProducer(proxy)
        {
        }

        void publishSlaveData(std::ostream& stream) override { stream << "a text that no string holds in itself"; }

        // Takes a single character, which needs no memory, and leaves the rest of the text unread.
        void receiveSlaveData(std::istream& stream) override { stream.get(first); }

        char first = 0;
    };

    Side sides[2]{{QvContentSerialization::kMaster, nullptr}, {QvContentSerialization::kSlave, nullptr}};
    std::vector<std::unique_ptr<Content>> contents;
    for (Side& side : sides) {
        for (char const* const name : {"first", "second"}) {
            Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
            auto& producer = *new Producer(extension.get());
            // Sides come first and names second: contents 0 and 1 belong to the master, 2 and 3 to
            // the slave.
            contents.push_back(std::make_unique<Content>(producer.getProxy()->getInputContainer()));
            contents.back()->setMetadata(kMetadataReplicated, true);
            side.add(extension, name);
            contents.back()->target.setValue(extension.get());
        }
    }
    SlaveData data;
    for (int frame = 0; frame < 200; ++frame) {
        contents[0]->change(frame);
        contents[1]->change(frame);
        std::size_t const before = sAllocations;
        sides[0].serialization->saveContentState(data);
        sides[1].serialization->restoreContentState(data);
        EXPECT_TRUE(frame < 100 || sAllocations == before) << sAllocations - before << " in frame " << frame;
    }
    // The last change was made with 199, and content 3 is the slave's counterpart of content 1.
    EXPECT_EQ(contents[3]->number.getValue(), 199);
    for (Side& side : sides) {
        // contents was declared after sides and is destroyed before them, so the serializations
        // let go of the content first.
        side.serialization->setContent(nullptr, nullptr);
    }
}

} // namespace
