#pragma once

#include "extensions/ImplementationAs.h"
#include "objects/QvVersioningBase.h"

#include <map>
#include <string>
#include <utility>

namespace QvSim {

/// Knows the current version of every versioned interface and who upgrades content that was saved with an older one.
///
/// Interfaces are registered while libraries load, through a static Registration, and removed while they unload;
/// otherwise the registry is only read, by the thread that loads content. It has no lock.
class QvVersioningRegistry
{
public:
    using Versions = std::map<std::string, int>;
    using Fields = std::pair<QvData::FieldBase*, QvData::FieldBase*>;

    struct InterfaceInfo
    {
        QvVersioningBase* handler;
        /// Date-coded, as the versions of classes: 620141030 is 30 October 2014.
        int version;
        bool (*isImplementing)(QvExtension* extension);
    };

    /// Registers the interface T as long as it lives. H is the class of its handler.
    template <class T, class H>
    class Registration
    {
    public:
        Registration(std::string const& name, int version)
            : m_name(name)
        {
            registerInterface<T, H>(name, version);
        }

        Registration(Registration const&) = delete;
        Registration& operator=(Registration const&) = delete;

        ~Registration() { unregisterInterface(m_name); }

    private:
        std::string m_name;
    };

    static QvVersioningRegistry& instance();

    /// The first registration of a name holds; a second one is an error.
    template <class T, class H>
    static void registerInterface(std::string const& name, int version)
    {
        _register(name, {&handlerOf<H>(), version, &isImplementing<T>});
    }

    static void unregisterInterface(std::string const& name);

    template <class T>
    static bool isImplementing(QvExtension* extension)
    {
        return implementationAs<T>(extension) != nullptr;
    }

    /// The current versions of the interfaces that the extension implements.
    static Versions getVersions(QvExtension* extension);

    /// Upgrades what is being loaded into the extension, by the versions that the extension records. Versions that it
    /// does not record count as 0. `savedVersions` is not used.
    static void onLoadingExtension(QvExtension* extension, QvData::Container& container, Versions const& savedVersions);

    /// Finds the ends of a stored connection whose paths are those of older versions: (source, sink), null for an end
    /// that no handler recognises.
    static Fields restoreConnection(
        QvExtension* source, std::string const& sourcePath, QvExtension* sink, std::string const& sinkPath);

    void _upgrade(std::string const& name, QvExtension* extension, QvData::Container& container) const;
    Fields _findFields(std::string const& name, QvExtension* source, std::string const& sourcePath, QvExtension* sink,
        std::string const& sinkPath) const;

private:
    QvVersioningRegistry() = default;

    /// The one instance of a class of handlers, which may serve several interfaces.
    template <class H>
    static QvVersioningBase& handlerOf()
    {
        static H handler;
        return handler;
    }

    static void _register(std::string const& name, InterfaceInfo const& info);

    std::map<std::string, InterfaceInfo> m_interfaces;
};

} // namespace QvSim
