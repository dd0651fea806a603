// The state of an extension: captured for key frames and simulation files, and restored from them.

#include "Qv/FlagGuard.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/CallPlugin.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvWeakInterface.h"
#include "objects/IMobile.h"
#include "state/QvExtensionState.h"
#include "state/QvSimulationState.h"

#include <istream>
#include <ostream>
#include <sstream>

namespace QvSim {
namespace {

template <class T>
void write(std::ostream& stream, T value)
{
    stream.write(reinterpret_cast<char const*>(&value), sizeof value);
}

template <class T>
T read(std::istream& stream)
{
    T value = 0;
    stream.read(reinterpret_cast<char*>(&value), sizeof value);
    return stream ? value : 0;
}

/// Reads the records of the field containers in the order in which they were written.
class FieldReader
{
public:
    explicit FieldReader(QvExtensionState const& state)
        : m_stream(&rewound(state.getFieldBuffer()))
    {
        read<std::uint32_t>(m_stream); // the version of the implementation
        m_version = read<std::int32_t>(m_stream);
    }

    /// Once a record cannot be read, those behind it are lost: nothing is guessed from their bytes.
    void readInto(QvData::Container& container, QvSerializationUtils::FieldFilter const& filter)
    {
        m_isReadable = m_isReadable && QvSerializationUtils::deserializeFieldTree(container,
                                           QvData::Types::kContainerType, m_stream, m_version, nullptr, filter, true);
    }

private:
    static StringStreamBuffer& rewound(StringStreamBuffer& buffer)
    {
        buffer.rewind();
        return buffer;
    }

    std::istream m_stream;
    std::int32_t m_version = 0;
    bool m_isReadable = true;
};

bool acceptAll(QvData::FieldBase&, QvData::Types::DataTypeEnum)
{
    return true;
}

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

void QvExtension::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const
{
    // The state looks for the extension again when it is restored.
    state->add(std::make_unique<QvExtensionState>(const_cast<QvExtension*>(this)));
}

void QvExtension::_fillState(QvExtensionState& state)
{
    StringStreamBuffer& buffer = state.getFieldBuffer();
    buffer.rewind();
    std::ostream stream(&buffer);
    write(stream, m_implementationVersion);
    write(stream, static_cast<std::int32_t>(QvSerializationUtils::getVersion()));
    for (QvData::Container const* const container :
        {getInputContainer(), getOutputContainer(), getParameterContainer()}) {
        QvSerializationUtils::serializeFieldTree(*container, stream, nullptr, nullptr, true);
    }
    state.setFieldBufferSize(buffer.psize());

    if (hasImplementation()) {
        std::ostringstream additionalData(std::ios::out | std::ios::binary);
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onStateSave() [%s]\n",
            "QvExtension: unhandled exception in '%s' onStateSave()\n"};
        if (callPlugin(
                kFault, [&] { m_implementation->onStateSave(additionalData); }, *this)) {
            state.setAdditionalData(additionalData.str());
        }
    }
}

void QvExtension::_restoreState(QvExtensionState const& state)
{
    Qv::FlagGuard const restoring(m_restoring);
    FieldReader reader(state);
    for (QvData::Container* const container : {getInputContainer(), getOutputContainer(), getParameterContainer()}) {
        reader.readInto(*container, acceptAll);
    }
    _restoreAdditionalData(state);
}

void QvExtension::_restorePositionsAndOutputs(QvExtensionState const& state)
{
    Qv::FlagGuard const restoring(m_restoring);
    FieldReader reader(state);
    QvWeakInterface<IMobile> const mobile(this);
    reader.readInto(*getInputContainer(), [&](QvData::FieldBase& field, QvData::Types::DataTypeEnum) {
        return mobile && (&field == &mobile->getLocalTransformField() || &field == &mobile->getParentTransformField());
    });
    reader.readInto(*getOutputContainer(), acceptAll);
    _restoreAdditionalData(state);
    refreshValues(*getInputContainer());
}

void QvExtension::_restoreAdditionalData(QvExtensionState const& state)
{
    if (hasImplementation()) {
        std::istringstream additionalData(state.getAdditionalData(), std::ios::in | std::ios::binary);
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onStateRestore() [%s]\n",
            "QvExtension: unhandled exception in '%s' onStateRestore()\n"};
        callPlugin(
            kFault, [&] { m_implementation->onStateRestore(additionalData); }, *this);
    }
}

} // namespace QvSim
