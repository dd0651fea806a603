/*
 * Moves the release of an extension's last reference to the simulation thread of its application.
 * leaveLastReference() notes the reference and queues drop(); dropLeftReferences() does the same
 * work at once for the calling thread.
 */
#include "extensions/LastReferences.h"

#include "Qv/QvRefCount.h"
#include "QvPlatform/Mutex.h"
#include "QvPlatform/QvThread.h"
#include "application/ApplicationContext.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace QvSim {
namespace {

using References = std::shared_ptr<Qv::QvRefCount::RefCountData>;

/// The extensions whose last reference is left to the simulation thread of their application.
struct LeftReferences
{
    QvPlatform::Mutex mutex;
    std::map<References, ApplicationContext> applications;
};

LeftReferences& left()
{
    static auto& references = *new LeftReferences;
    return references;
}

void drop(References const& extension)
{
    std::unique_lock lock(left().mutex);
    // The queued call and dropLeftReferences() may both get here; only the one that erases the
    // entry releases the reference.
    bool const isLeft = left().applications.erase(extension) != 0;
    lock.unlock();
    if (isLeft) {
        extension->_unrefHere();
    }
}

} // namespace

bool leaveLastReference(Qv::QvRefCount& extension)
{
    ApplicationContext const application =
        static_cast<QvExtension&>(extension).getFieldsContainer()->_getLastApplicationOnAnyThread();
    if (application.getSimulationThreadID() == Qv::QvThreadGetID()) {
        // Already on the right thread: nothing is noted, and the release stays with the caller.
        return false;
    }
    References const references = extension._getRefCountData();
    {
        std::lock_guard const lock(left().mutex);
        // Entered before the call is queued, because drop() does nothing when it finds no entry.
        left().applications.emplace(references, application);
    }
    application.executeLater([references] { drop(references); });
    return true;
}

void dropLeftReferences()
{
    // Collected first, since drop() locks the same mutex.
    std::vector<References> dropped;
    {
        std::lock_guard const lock(left().mutex);
        for (auto const& [extension, application] : left().applications) {
            if (application.getSimulationThreadID() == Qv::QvThreadGetID()) {
                dropped.push_back(extension);
            }
        }
    }
    for (References const& extension : dropped) {
        drop(extension);
    }
}

} // namespace QvSim
