#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvMath/Matrix44.h"
#include "QvPlatform/QvUuid.h"
#include "objects/QvObject.h"

#include <cstdint>
#include <string>
#include <vector>

namespace QvSim {

/// Loads content files into the running simulation, on all processes, and takes them out again. The application holds
/// it; everything runs on the simulation thread.
class QvSimulationFileManager
{
public:
    /// The numbers cross processes and stand in files.
    enum class eLoadingStatus : std::int32_t
    {
        kUnknown = 0,
        kInProgress = 1,
        kLoaded = 2,
        kLoadingFailed = 3,
        kUnloaded = 4
    };

    struct LoadedObject
    {
        /// As read from the file.
        Qv::QvSmartPtr<QvObject> definition;
        /// The instance that is in the application.
        Qv::QvSmartPtr<QvObject> object;
        /// The modules are offered the object.
        bool active = false;
    };

    class Listener
    {
    public:
        virtual ~Listener() = default;

        /// `globalStatus` is that of the request on all processes together.
        virtual void onLoadingStatusChanged(QvUuid const& requestId, std::string const& file,
            std::string const& objectName, eLoadingStatus globalStatus);
        virtual void onLocalLoadingStatusChanged(std::string const& process, QvUuid const& requestId,
            std::string const& file, std::string const& objectName, eLoadingStatus status);
    };

    virtual ~QvSimulationFileManager() = default;

    /// Unloads all loaded objects.
    virtual void clean() = 0;
    /// Null when the file cannot be loaded, and also when the name is taken: a loaded object has it or was loaded under
    /// it, or somebody still holds an unloaded one of another type. Without a name the object gets the one in its file,
    /// with a number when a loaded object has that.
    virtual QvObject* loadObject(
        std::string const& file, std::string const& name, QvMath::Matrix44T<double> const& transform) = 0;
    virtual bool unloadObject(std::string const& name) = 0;
    virtual bool unloadObject(QvObject* object) = 0;
    virtual bool unloadObject(QvUuid const& requestId) = 0;
    virtual QvObject* getObject(std::string const& name) = 0;
    virtual std::vector<LoadedObject> const& getAllObjects() const = 0;
    virtual bool hasOperationInProgress() const = 0;
    virtual eLoadingStatus getLoadingStatus(QvUuid const& requestId) const = 0;
    virtual eLoadingStatus getLoadingStatus(std::string const& file) const = 0;
    /// Listeners are not owned.
    virtual void registerListener(Listener* listener) = 0;
    virtual void unregisterListener(Listener* listener) = 0;
    virtual bool cancelLoading(QvUuid const& requestId) = 0;
};

inline void QvSimulationFileManager::Listener::onLoadingStatusChanged(
    QvUuid const&, std::string const&, std::string const&, eLoadingStatus)
{
}

inline void QvSimulationFileManager::Listener::onLocalLoadingStatusChanged(
    std::string const&, QvUuid const&, std::string const&, std::string const&, eLoadingStatus)
{
}

} // namespace QvSim
