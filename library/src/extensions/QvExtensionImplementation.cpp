// How an extension gets its implementation, and how that gets the data that a file holds for it.

#include "Qv/PortableStream.h"
#include "extensions/CallPlugin.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvVersioningRegistry.h"

#include <sstream>

namespace QvSim {
namespace {

/// Stands in for a missing plug-in, so that everything that needs an implementation finds one.
class UnknownExtension : public IExtension
{
public:
    explicit UnknownExtension(QvExtension* proxy)
        : IExtension(proxy, kUnknownVersion)
    {
    }

    ~UnknownExtension() override = default;
};

} // namespace

void QvExtension::_setIExtension(IExtension* implementation)
{
    if (implementation == m_implementation) {
        return;
    }
    if (m_implementation) {
        m_implementationVersion = 0;
        m_interfaceVersions.clear();
        m_internalData.clear();
        m_dynamicFields.clear();
        // m_implementation stays set during the delete: if it were null, code that the destructor calls could make a
        // stand-in (implementationOf()), which would leak.
        delete m_implementation;
    }
    m_implementation = implementation;
    m_hasRealImplementation = implementation && implementation->getInterfaceVersion() != IExtension::kUnknownVersion;
    _updateVersionInfo();
}

void QvExtension::_createUnknownImplementation()
{
    if (!m_implementation) {
        new UnknownExtension(this); // attaches itself
    }
}

void QvExtension::_updateVersionInfo()
{
    // Without a plug-in the versions that a file gave are kept for saving.
    if (hasImplementation()) {
        m_implementationVersion = static_cast<std::uint32_t>(m_implementation->getInterfaceVersion());
        m_interfaceVersions = QvVersioningRegistry::getVersions(this);
    }
}

void QvExtension::_loadImplementation(QvData::Container* loaded)
{
    if (loaded) {
        try {
            if (_onPreLoadImplementation(loaded)) {
                // Errors are those of the running content: stored ones never come back.
                loaded->removeField(m_fields->getErrors().getID());
                loaded->removeField(m_fields->getInformations().getID());
                m_fields->copyValue(*loaded);
            }
            _onPostLoadImplementation(loaded);
        } catch (...) {
            _onNoLoadPossible(loaded);
        }
    }
    if (!hasImplementation()) {
        addError("Unable to create " + m_creationKey->toString(), false);
    }
}

bool QvExtension::_onPreLoadImplementation(QvData::Container* loaded)
{
    if (hasImplementation()) {
        QvVersioningRegistry::onLoadingExtension(this, *loaded, m_interfaceVersions);
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onLoading() [%s]\n",
            "QvExtension: unhandled exception in '%s' onLoading()\n"};
        callPlugin(
            kFault, [&] { m_implementation->onLoading(*loaded, m_loadedVersion); }, *this);
        return true;
    }
    if (!m_creationKey->uuid.isNull()) {
        _onNoLoadPossible(loaded);
        return false;
    }
    return true;
}

void QvExtension::_onNoLoadPossible(QvData::Container* loaded)
{
    if (!loaded) {
        return;
    }
    for (QvData::Container* const target : {getInputContainer(), getOutputContainer(), getParameterContainer()}) {
        auto const source = loaded->findField(target->getID());
        if (source != loaded->end() && (*source)->getType() == QvData::Types::kContainerType) {
            static_cast<QvData::Container const*>(*source)->copyFieldsTo(target);
        }
    }
}

void QvExtension::_onPostLoadImplementation(QvData::Container*)
{
    if (!hasImplementation()) {
        return;
    }
    Qv::PortableStream<std::istringstream> stream(m_internalData, std::ios::in | std::ios::binary);
    static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onLoaded() [%s]\n",
        "QvExtension: unhandled exception in '%s' onLoaded()\n"};
    if (callPlugin(
            kFault, [&] { m_implementation->onLoaded(stream, m_loadedVersion); }, *this)) {
        m_internalData.clear();
    }
}

void QvExtension::_synchronizeImplementation(IExtension const* other)
{
    if (hasImplementation() && other && other->hasImplementation()) {
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' ::onSynchronized() [%s]\n",
            "QvExtension: unhandled exception in '%s' ::onSynchronized()\n"};
        callPlugin(
            kFault, [&] { m_implementation->onSynchronized(*other); }, *this);
    }
}

} // namespace QvSim
