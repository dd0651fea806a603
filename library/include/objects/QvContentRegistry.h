#pragma once

#include "objects/QvContentID.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace QvSim {

class QvExtension;
class QvObject;

/// The process-wide index of live content: finds the extension behind a content id and tells listeners what happens to
/// whatever extension holds an id. Extensions enter it when they are constructed and leave it when they are destroyed;
/// it owns neither extensions nor listeners.
///
/// Any thread may call. Listeners are called at once, on the calling thread and under no lock. Only one thread at a
/// time calls a listener. So the news may be outdated when the call comes: ask the registry for the present state.
class QvContentRegistry
{
public:
    /// Is told of the extensions that hold the ids for which the listener was added. It removes every registration of
    /// its own before it is destroyed.
    class Listener
    {
    public:
        virtual ~Listener() = 0;

        virtual void onExtensionRegistered(QvExtension* extension);
        /// The extension carries its new id already.
        virtual void onExtensionIDChanged(QvExtension* extension, QvContentID const& previousID);
        /// The extension may be half destroyed: use nothing but its address.
        virtual void onExtensionUnregistered(QvExtension* extension);
        virtual void onIgnoreChanged(QvExtension* extension, bool ignored);
        virtual void onExtensionReplaced(QvExtension* replaced, QvExtension* replacing);
    };

    QvContentRegistry() = delete;

    /// Registers an extension and everything below it. False when another extension holds one of the ids; the holder
    /// keeps it, and the others are registered all the same. A refused extension is registered when it gets another id.
    static bool registerExtension(QvExtension* extension);
    /// Takes out an extension and everything below it. An error is logged when it still has an owner.
    static void unregisterExtension(QvExtension* extension);
    /// Moves the entry of the previous id to the extension's current id. True when the extension entered under a free
    /// id.
    static bool updateExtensionId(QvExtension* extension, QvContentID const& previousID);
    /// Tells the listeners to the id of the replaced extension that another one stands in its place. Both stay
    /// registered as they are.
    static void replaceExtension(QvExtension* replaced, QvExtension* replacing);

    /// Counts how often an extension, with everything below it, is to be treated as absent. An extension shares the
    /// counts of the objects above it while it lies in them. Lookups still find ignored extensions.
    static void ignoreExtension(QvExtension* extension);
    static void unignoreExtension(QvExtension* extension);
    static bool isIgnored(QvExtension* extension);
    /// An extension has come into an object, or has left one.
    static void _updateOwner(QvExtension* extension, QvObject const* formerOwner);

    static bool isRegistered(QvContentID const& id);
    /// Null when no extension has the id.
    static QvExtension* getExtension(QvContentID const& id);
    /// In no particular order. Content that has left its instance gets another raw id when its document is saved, which
    /// other processes may do at another time or never: it is found by both, while no other content has the one asked
    /// for.
    static std::vector<QvExtension*> getExtensionsFromRawID(std::pair<std::uint64_t, std::uint64_t> const& rawID);
    /// Null when no extension has the raw id, or several have it: nobody can tell then which one is meant.
    static QvExtension* getOnlyExtension(std::pair<std::uint64_t, std::uint64_t> const& rawID);
    /// True when an extension with the raw id is in an application. The registry also knows extensions that are still
    /// being loaded, or that were removed and are held somewhere.
    static bool isInApplication(std::pair<std::uint64_t, std::uint64_t> const& rawID);
    /// The other raw id of content that has left its instance. For all other content the same one.
    static std::pair<std::uint64_t, std::uint64_t> getOtherRawID(std::pair<std::uint64_t, std::uint64_t> const& rawID);

    /// A listener that is added during a notification is told from the next one on. Null ids are ignored.
    static void addListener(Listener* listener, QvContentID const& id);
    /// Waits for the calls that other threads are making to the listener. A call on this thread goes on, and is the
    /// last one.
    static void removeListener(Listener* listener, QvContentID const& id);
};

} // namespace QvSim
