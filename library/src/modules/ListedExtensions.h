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

/// Knows what the configurations of an application do to extensions by now, and hides from the dispatchers those that
/// are to stay out of the simulation. Belongs to the simulation thread.
///
/// Whoever hears that an extension is hidden or comes back may change all of this: the extension ends up as the last
/// change wants it.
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

    /// Neither owned nor kept alive: a dispatcher is removed before it goes.
    void addDispatcher(QvSim::QvContentDispatcher const* dispatcher);
    void removeDispatcher(QvSim::QvContentDispatcher const* dispatcher);

    /// What the configuration does to the extension from now on.
    void set(Configuration* configuration, QvSim::QvExtension* extension, Use use);
    /// The same for all extensions: it does nothing to those that are not named.
    void setAll(Configuration* configuration, Uses const& uses);
    std::vector<Configuration*> find(QvSim::QvExtension const* extension, Use use) const;

    /// Configurations may take each other out and bring each other back without end: they go on in the next frame.
    void startFrame();

private:
    struct Entry
    {
        bool isToBeHidden() const;

        /// Dies before the entry: the address may then belong to another extension.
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
    /// How often each has gone or come.
    std::unordered_map<QvSim::QvExtension const*, int> m_changesInFrame;
    std::vector<Qv::QvWeakPtr<QvSim::QvExtension>> m_postponed;
};

} // namespace QvContent
