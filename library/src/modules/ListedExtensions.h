#pragma once

#include "Qv/QvWeakPtr.h"
#include "extensions/QvExtension.h"

#include <map>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace QvSim {

class QvContentDispatcher;

} // namespace QvSim

namespace QvContent {

class Configuration;

/// Knows what the configurations of an application do to extensions at present, and hides the extensions that they keep
/// out of the simulation from the dispatchers. Belongs to the simulation thread.
///
/// Hooks that are told that an extension is hidden or shown may change the configurations again: the last change
/// decides.
class ListedExtensions
{
public:
    enum class Use
    {
        kNone,
        kModifies,
        kRemoves,
        kAdds,
        /// It would add the extension if it were active: until then the extension stays out.
        kWouldAdd
    };

    using Uses = std::map<QvSim::QvExtension*, Use>;

    /// Not owned: a dispatcher has to be removed before it is destroyed.
    void addDispatcher(QvSim::QvContentDispatcher const* dispatcher);
    void removeDispatcher(QvSim::QvContentDispatcher const* dispatcher);

    /// What the configuration does to the extension from now on.
    void set(Configuration* configuration, QvSim::QvExtension* extension, Use use);
    /// The same for all extensions at once. The configuration does nothing to extensions that are not in `uses`.
    void setAll(Configuration* configuration, Uses const& uses);
    std::vector<Configuration*> find(QvSim::QvExtension const* extension, Use use) const;

    /// Starts the count of changes anew and makes those that were postponed. An extension is hidden or shown only some
    /// times in a frame, so that configurations that act on each other in a circle do not block it.
    void startFrame();

private:
    struct Entry
    {
        bool isToBeHidden() const;

        /// Empty when the extension has been destroyed. Its address, the key of the entry, may then belong to another
        /// one.
        Qv::QvWeakPtr<QvSim::QvExtension> extension;
        std::map<Configuration*, Use> uses;
        std::vector<QvSim::QvContentDispatcher const*> hiddenFrom;
    };

    Entry const* findEntry(QvSim::QvExtension const* extension) const;
    void enter(Configuration* configuration, QvSim::QvExtension* extension, Use use);
    void updateHiding(QvSim::QvExtension* extension, bool accumulate);
    bool mayChange(QvSim::QvExtension* extension);

    std::unordered_map<QvSim::QvExtension const*, Entry> m_entries;
    std::unordered_map<Configuration const*, std::unordered_set<QvSim::QvExtension*>> m_extensionsOf;
    std::vector<QvSim::QvContentDispatcher const*> mDispatchers;
    /// How often each extension was hidden or shown.
    std::unordered_map<QvSim::QvExtension const*, int> m_changesInFrame;
    std::vector<Qv::QvWeakPtr<QvSim::QvExtension>> m_postponed;
};

} // namespace QvContent
