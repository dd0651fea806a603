// The state of an extension: captured for key frames and simulation files, and restored from them.

#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"
#include "Qv/FlagGuard.h"
#include "Qv/PortableStream.h"
#include "QvData/WholeWork.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/CallPlugin.h"
#include "extensions/CapturedFields.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvWeakInterface.h"
#include "objects/IMobile.h"
#include "state/QvExtensionState.h"
#include "state/QvSimulationState.h"

#include <algorithm>
#include <ostream>
#include <sstream>

namespace QvSim {
namespace {

/// Reads the records of the field containers in the order in which they were written.
class FieldReader
{
public:
    // The length is the smaller of the recorded size and the buffer's capacity: a recorded 500
    // with a capacity of 256 gives 256 bytes. Members are initialised in the order of their
    // declaration, so m_records must stay declared before m_bytes, which is built on its data.
    explicit FieldReader(QvExtensionState const& state)
        : m_records(state.getFieldBuffer().c_str(),
              std::min<std::size_t>(state.getFieldBufferSize(), state.getFieldBuffer().capacity()))
        , m_bytes(m_records.data(), m_records.size())
    {
        // Both values must be taken in the order in which writeCapturedFields puts them, or the
        // records behind them are read from the wrong offset. The first is skipped, the second
        // goes to deserializeFieldTree with each container.
        m_bytes.get<std::uint32_t>(); // the version of the implementation
        m_version = m_bytes.get<std::int32_t>();
    }

    /// Once a record cannot be read, those behind it are lost: nothing is guessed from their bytes.
    void readInto(QvData::Container& container, QvSerializationUtils::FieldFilter const& filter)
    {
        // The && skips the call once the flag is false, so the containers after a failed one keep
        // the values they have.
        m_isReadable = m_isReadable && QvSerializationUtils::deserializeFieldTree(container,
                                           QvData::Types::kContainerType, m_bytes, m_version, nullptr, filter, true);
    }

private:
    /// A copy: an observer of a restored value may capture the state anew.
    std::string const m_records;
    ByteReader m_bytes;
    std::int32_t m_version = 0;
    bool m_isReadable = true;
};

// The filter for containers that are restored whole.
bool acceptAll(QvData::FieldBase&, QvData::Types::DataTypeEnum)
{
    return true;
}

// Notifies the observers of each value below the container, depth first; a nested container is
// only walked through. The size is read anew on each pass, so that the index stays in range if an
// observer changes the children.
void refreshValues(QvData::Container const& container)
{
    for (std::size_t i = 0; i < container.getChildren().size(); ++i) {
        QvData::FieldBase const& field = *container.getChildren()[i];
        if (field.getType() == QvData::Types::kContainerType) {
            refreshValues(static_cast<QvData::Container const&>(field));
        } else {
            field.refreshObservers();
        }
    }
}

} // namespace

// The layout is the implementation version, the version of the field serialization, then the
// input, output and parameter containers. FieldReader depends on exactly this order. The
// containers are dereferenced without a check, so the extension must have all three.
void writeCapturedFields(QvExtension const& extension, std::ostream& stream)
{
    ByteWriter bytes(stream);
    bytes.put(extension.getImplementationVersion());
    bytes.put<std::int32_t>(QvSerializationUtils::getVersion());
    for (QvData::Container const* const container :
        {extension.getInputContainer(), extension.getOutputContainer(), extension.getParameterContainer()}) {
        QvSerializationUtils::serializeFieldTree(*container, bytes, nullptr, nullptr, true);
    }
}

void QvExtension::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const
{
    // The state looks for the extension again when it is restored.
    state->add(std::make_unique<QvExtensionState>(const_cast<QvExtension*>(this)));
}

// Writes the fields from the start of the state's buffer and records psize() as the length that
// FieldReader takes later. The plug-in's own data is kept apart from the fields, and is asked for
// only if there is an implementation.
void QvExtension::_fillState(QvExtensionState& state)
{
    StringStreamBuffer& buffer = state.getFieldBuffer();
    buffer.rewind();
    std::ostream stream(&buffer);
    writeCapturedFields(*this, stream);
    state.setFieldBufferSize(buffer.psize());

    if (hasImplementation()) {
        Qv::PortableStream<std::ostringstream> additionalData(std::ios::out | std::ios::binary);
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onStateSave() [%s]\n",
            "QvExtension: unhandled exception in '%s' onStateSave()\n"};
        // The stream is stored only when callPlugin returns true, so that what a failed
        // onStateSave() has written up to then does not get into the state.
        if (callPlugin(
                kFault, [&] { m_implementation->onStateSave(additionalData); }, *this)) {
            state.setAdditionalData(additionalData.str());
        }
    }
}

// Restores all three containers in the order of their records, then hands the plug-in its own
// data, so that onStateRestore() already finds the restored fields. The guard on m_restoring lasts
// until the function returns, and the work is finished only after the plug-in has had its turn.
void QvExtension::_restoreState(QvExtensionState const& state)
{
    Qv::FlagGuard const restoring(m_restoring);
    QvData::WholeWork work;
    FieldReader reader(state);
    for (QvData::Container* const container : {getInputContainer(), getOutputContainer(), getParameterContainer()}) {
        reader.readInto(*container, acceptAll);
    }
    _restoreAdditionalData(state);
    work.finish();
}

// A partial restore: of the inputs only the two transforms of a mobile come back, the outputs come
// back whole, and the parameters stay as they are. Their record is the last one, so it can simply
// be left unread.
void QvExtension::_restorePositionsAndOutputs(QvExtensionState const& state)
{
    Qv::FlagGuard const restoring(m_restoring);
    QvData::WholeWork work;
    FieldReader reader(state);
    QvWeakInterface<IMobile> const mobile(this);
    // The input record has to be read even if nothing in it is accepted, because the outputs lie
    // behind it. Fields are recognised by their address, not by name, and an extension without
    // IMobile accepts none.
    reader.readInto(*getInputContainer(), [&](QvData::FieldBase& field, QvData::Types::DataTypeEnum) {
        return mobile && (&field == &mobile->getLocalTransformField() || &field == &mobile->getParentTransformField());
    });
    reader.readInto(*getOutputContainer(), acceptAll);
    _restoreAdditionalData(state);
    // Reaches the observers of all input values, including those that were not restored, and runs
    // after the plug-in has restored its data.
    refreshValues(*getInputContainer());
    work.finish();
}

// Gives the plug-in a binary stream of the bytes that its onStateSave() wrote, which may be empty.
// The result of callPlugin is ignored: if the plug-in fails, the fields restored before stay
// restored.
void QvExtension::_restoreAdditionalData(QvExtensionState const& state)
{
    Qv::FlagGuard const restoring(m_restoring);
    if (hasImplementation()) {
        Qv::PortableStream<std::istringstream> additionalData(
            state.getAdditionalData(), std::ios::in | std::ios::binary);
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onStateRestore() [%s]\n",
            "QvExtension: unhandled exception in '%s' onStateRestore()\n"};
        callPlugin(
            kFault, [&] { m_implementation->onStateRestore(additionalData); }, *this);
    }
}

} // namespace QvSim
