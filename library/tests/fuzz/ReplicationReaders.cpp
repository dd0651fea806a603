#include "FuzzTarget.h"
#include "Qv/QvConnectionFactory.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"
#include "QvData/Vector.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/SlaveData.h"
#include "distribution/VectorRecords.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEventID.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvObject.h"

#include <cstring>
#include <stdexcept>

namespace {

using namespace QvData;
using namespace QvSim;

/// One of each kind of record.
struct Inputs : Container
{
    explicit Inputs(Container* parent)
        : Container(Qv::QvID("all"), parent)
    {
        setMetadata(kMetadataReplicated, true);
        array.resize(2);
        numbers.resize(3);
        texts.resize(2);
    }

    FieldArray<Field<double>> array{Qv::QvID("array"), this};
    Vector<double> numbers{Qv::QvID("numbers"), this};
    Vector<std::string> texts{Qv::QvID("texts"), this};
    Field<std::string> text{Qv::QvID("text"), this};
    Field<QvExtension*> target{Qv::QvID("target"), this};
};

/// The inputs of an extension that has only numbers: the reader takes these another way than numbers beside texts.
struct Numbers
{
    explicit Numbers(Container* parent)
        : a(Qv::QvID("a"), parent)
        , b(Qv::QvID("b"), parent)
        , c(Qv::QvID("c"), parent)
    {
        for (FieldBase* const field : parent->getChildren()) {
            field->setMetadata(kMetadataReplicated, true);
        }
    }

    void set(int value) { a = b = c = value; }

    bool hold(int value) const { return a.getValue() == value && b.getValue() == value && c.getValue() == value; }

    Field<int> a, b, c;
};

/// A process with two extensions, whose inputs are all replicated.
class Process
{
public:
    explicit Process(QvContentSerialization::eNetworkMode mode)
        : serialization(mode)
        , inputs(m_extension->getInputContainer())
        , last(Qv::QvID("last"), m_extension->getInputContainer())
        , numbers(m_other->getInputContainer())
    {
        last.setMetadata(kMetadataReplicated, true);
        std::uint64_t word = 0;
        for (auto const& extension : {m_extension, m_other}) {
            auto id = QvContentID::createFromWords(++word, 2);
            id.setFile(std::to_string(mode));
            extension->_setContentID(id);
            m_dispatcher->addExtension(extension.get());
        }
        serialization.setContent(m_dispatcher.get(), nullptr);
        // Readers set an input with several sources after all others.
        for (char const* const name : {"first source", "second source"}) {
            FieldBase* const source = m_other->addOutput(name, Types::kIntegerType, QvExtension::kLastIndex);
            Qv::QvConnectionFactory::_create(source, &numbers.b, false);
        }
    }

    ~Process() { serialization.setContent(nullptr, nullptr); }

    QvContentSerialization serialization;

private:
    Qv::QvSmartPtr<QvContentDispatcher> const m_dispatcher{new QvContentDispatcher};
    Qv::QvSmartPtr<QvExtension> const m_extension{new QvExtension};
    Qv::QvSmartPtr<QvExtension> const m_other{new QvExtension};

public:
    Inputs inputs;
    Field<int> last;
    Numbers numbers;
};

SlaveData frameOf(std::string const& payload)
{
    SlaveData frame;
    frame.mExtensionsBuffer.assign(payload.data(), payload.size());
    frame.mExtensionsBytes = payload.size();
    return frame;
}

std::string payloadOf(int value)
{
    Process master(QvContentSerialization::kMaster);
    master.last.setValue(value);
    master.numbers.set(value);
    master.inputs.text.setValue("text");
    SlaveData frame;
    master.serialization.saveContentState(frame);
    return std::string(frame.mExtensionsBuffer.c_str(), frame.mExtensionsBytes);
}

/// The broken frame comes between two good ones.
FuzzTarget const sFrames(
    "replicationFrames", [] { return std::vector<std::string>{payloadOf(7)}; },
    [](std::string const& input) {
        static std::string const good = payloadOf(5);
        Process slave(QvContentSerialization::kSlave);
        SlaveData goodFrame = frameOf(good);
        SlaveData brokenFrame = frameOf(input);
        slave.serialization.restoreContentState(goodFrame);
        slave.serialization.restoreContentState(brokenFrame);
        bool const isRead = slave.last.getValue() == 7 && slave.numbers.hold(7);
        // A slave that skips the broken frame takes only the vectors from it.
        VectorRecords passedOver;
        passedOver.add(input);
        passedOver.moveTo(goodFrame);
        slave.serialization.restoreContentState(goodFrame);
        if (slave.last.getValue() != 5 || !slave.numbers.hold(5)) {
            std::abort();
        }
        if (!isRead) {
            throw std::runtime_error("damaged");
        }
    });

/// A change looks like the first extension of a frame, but without the number of fields. The reader takes what follows
/// the field for a stamp.
std::string changeOf(int value)
{
    constexpr std::size_t kFirstExtension = 12;
    constexpr std::size_t kCount = kFirstExtension + 17 + 16;
    std::string const payload = payloadOf(value);
    return payload.substr(kFirstExtension, kCount - kFirstExtension) + payload.substr(kCount + 1);
}

FuzzTarget const sChanges(
    "replicationChanges", [] { return std::vector<std::string>{changeOf(7)}; },
    [](std::string const& input) {
        static std::int32_t const event = QvSimEventID::create("Extension Field Change Event", true);
        Process slave(QvContentSerialization::kSlave);
        QvEventDispatcher::sendEventLocallyImmediately(QvSimEvent(event, input.size(), input.data()));
        if (slave.last.getValue() != 7 && slave.inputs.text.getValue() != "text") {
            throw std::runtime_error("damaged");
        }
    });

} // namespace
