/*
 * Keeps extensions alike in the processes of a distributed application: local pushes, pops and ID
 * changes go out as events, and those of other processes are applied here. The entries, keyed by
 * content ID, record what was pushed from here, received, followed or adopted. A received push may
 * have to wait first; then Receiver decodes it, builds the tree and fills in the values. Popped
 * IDs are remembered for a while, so that a late message for a newcomer does not revive an
 * extension.
 */
#include "distribution/ExtensionBroadcasterImplementation.h"

#include "FieldTreeReader.h"
#include "PushedExtension.h"
#include "Qv/AllSteps.h"
#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"
#include "Qv/FlagGuard.h"
#include "Qv/PortableStream.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Process.h"
#include "WaitingPushes.h"
#include "application/AnnouncedProcess.h"
#include "application/QvApplication.h"
#include "distribution/QvSerializationUtils.h"
#include "events/EventManagerInternal.h"
#include "extensions/CallPlugin.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <sstream>
#include <unordered_set>

namespace QvSim {

EventId const ExtensionBroadcasterImplementation::kPushExtensionEvent =
    EventManagerInternal::createInternalEventId("QvApplication: Push Extension");
// Unlike a push, which each receiving process applies, this is ignored by processes that have the
// extension, except for the one newcomer it names.
EventId const ExtensionBroadcasterImplementation::kBringExtensionEvent =
    EventManagerInternal::createInternalEventId("QvApplication: Bring Extension");
EventId const ExtensionBroadcasterImplementation::kPopExtensionEvent =
    EventManagerInternal::createInternalEventId("QvApplication: Pop Extension");
EventId const ExtensionBroadcasterImplementation::kUpdateExtensionIdEvent =
    EventManagerInternal::createInternalEventId("QvApplication: Update Extension Id");

namespace {

/// Seconds after which all processes have heard that an extension was popped.
constexpr double kLongestPopDelay = 60.0;

template <class Record>
std::vector<std::uint8_t> bytesOf(Record const& record)
{
    std::ostringstream stream(std::ios::out | std::ios::binary);
    {
        // The inner scope ends the writer before the text is taken from the stream.
        ByteWriter bytes(stream);
        record.write(bytes);
    }
    std::string const text = stream.str();
    return {text.begin(), text.end()};
}

/// Makes the extensions of one payload, or finds those that are here already.
class Receiver
{
public:
    /// `onMade` hears of each extension that is new here.
    explicit Receiver(std::function<void(QvExtension*)> onMade)
        : m_onMade(std::move(onMade))
    {
    }

    // Works in two passes: the whole tree is made and linked first, then values and implementation
    // data are filled in. So an extension that looks for its children while it loads finds them in
    // place.
    Qv::QvSmartPtr<QvExtension> receive(std::vector<std::uint8_t> const& payload)
    {
        PushedExtension pushed;
        if (!read(pushed, payload)) {
            Qv::LogWarn("ExtensionBroadcaster: Received an extension that cannot be read.\n");
            return {};
        }
        make(pushed, nullptr);
        if (pushed.extension) {
            Qv::LogDebug("ExtensionBroadcaster: Processing push of %s\n", pushed.extension->getName().c_str());
            fill(pushed);
        }
        return pushed.extension;
    }

    // False once an extension of the tree could not be made, even a deeply nested one. The root
    // may exist all the same.
    bool hasMadeAll() const { return m_hasMadeAll; }

private:
    /// The payload does not say which extensions are objects, and a type without a plug-in cannot be asked. So this
    /// tries the combinations of answers, 64 at most, until the payload can be read to its end.
    bool read(PushedExtension& pushed, std::vector<std::uint8_t> const& payload)
    {
        // Enough for all combinations of six unknown types.
        constexpr int kMostAttempts = 64;
        std::vector<bool> guesses;
        for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
            std::vector<QvFactoryKey> unknown;
            auto const isObject = [&](PushedExtension const& extension) {
                // An extension or prototype at hand gives a certain answer and uses up no guess.
                if (QvExtension const* const known = findLike(extension)) {
                    return known->toObject() != nullptr;
                }
                // Unknown types are numbered by first appearance, so a type gets the same answer
                // throughout one attempt.
                std::size_t const place = std::find(unknown.begin(), unknown.end(), extension.key) - unknown.begin();
                if (place == unknown.size()) {
                    unknown.push_back(extension.key);
                }
                // A type met for the first time is taken for no object, since new places are
                // filled with false.
                guesses.resize(std::max(guesses.size(), unknown.size()));
                return bool(guesses[place]);
            };
            // A failed attempt may have read part of the tree, so each one starts blank.
            pushed = PushedExtension();
            if (pushed.read(payload, isObject)) {
                return true;
            }
            // Steps to the next combination like a binary counter whose last place runs fastest.
            // With two unknown types: false false, false true, then the trailing true is dropped
            // and the first turns true, true false, true true. When nothing but true was left, all
            // are tried.
            while (!guesses.empty() && guesses.back()) {
                guesses.pop_back();
            }
            if (guesses.empty()) {
                return false;
            }
            guesses.back() = true;
        }
        return false;
    }

    /// The extension that is here already, or one of its type. Null when no plug-in provides that.
    QvExtension const* findLike(PushedExtension const& pushed)
    {
        Qv::QvSmartPtr<QvExtension> const present = QvContentRegistry::getOnlyExtension(pushed.ids.extension);
        return present ? present.get() : getPrototype(pushed.key).get();
    }

    /// Null when no plug-in provides the type.
    Qv::QvSmartPtr<QvExtension> const& getPrototype(QvFactoryKey const& key)
    {
        // A failure is stored as null too, so a missing type is asked for just once per payload.
        auto const [entry, isNew] = m_prototypes.try_emplace(key);
        if (isNew) {
            entry->second = QvExtensionFactory::tryCreate(key);
        }
        return entry->second;
    }

    // Leaves pushed.extension unset when the extension cannot be made or attached, and fill then
    // skips it together with its children.
    void make(PushedExtension& pushed, QvObject* parent)
    {
        Qv::QvSmartPtr<QvExtension> extension = QvContentRegistry::getOnlyExtension(pushed.ids.extension);
        if (!extension) {
            extension = makeNew(pushed);
        }
        if (!extension) {
            m_hasMadeAll = false;
            return; // Its children would have no owner.
        }
        // The fields must exist before fill reads values into them. The three lists belong to the
        // inputs, outputs and parameters, in this order.
        DynamicField::synchronize(*extension->getInputContainer(), pushed.dynamicFields[0]);
        DynamicField::synchronize(*extension->getOutputContainer(), pushed.dynamicFields[1]);
        DynamicField::synchronize(*extension->getParameterContainer(), pushed.dynamicFields[2]);
        QvObject* const object = extension->toObject();
        // Children are attached before this extension joins its own owner, so the owner receives a
        // new tree in one piece.
        for (PushedExtension& child : pushed.children) {
            make(child, object);
        }
        // An extension that was popped and is still held comes back without an owner, like a new one.
        bool const needsOwner = !extension->getOwner() && pushed.ids.owner != PushedIDs::RawID();
        if (needsOwner && !addToOwner(*extension, pushed.ids.owner, parent)) {
            return;
        }
        // Possible only after the extension was attached, since the file is taken from its owner.
        if (needsOwner) {
            nameFile(*extension);
        }
        if (object) {
            object->_setDefinitionFileName(pushed.definitionFileName);
        }
        pushed.extension = extension;
    }

    // The clone gets the ID that the sender uses, which is how later pops and ID changes find it.
    Qv::QvSmartPtr<QvExtension> makeNew(PushedExtension const& pushed)
    {
        Qv::QvSmartPtr<QvExtension> const prototype = getPrototype(pushed.key);
        if (!prototype) {
            return {};
        }
        // Set on the prototype, so that the clone bears its name from the start. The prototype
        // serves all extensions of its type in the payload and is renamed for each.
        prototype->setName(pushed.name.c_str());
        auto const [first, second] = pushed.ids.extension;
        Qv::QvSmartPtr<QvExtension> extension = prototype->clone(QvContentID::createFromWords(first, second));
        if (extension) {
            // Reported before the extension is attached, so its entry marks it as received by the
            // time an owner announces it.
            m_onMade(extension.get());
        }
        return extension;
    }

    // A child goes to the object just made or found for its parent. The root has no parent here,
    // so its owner is looked up by ID, and the push fails if that is absent, is no object or
    // refuses.
    static bool addToOwner(QvExtension& extension, PushedIDs::RawID const& ownerID, QvObject* parent)
    {
        Qv::QvSmartPtr<QvExtension> const owner =
            parent ? Qv::QvSmartPtr<QvExtension>(parent) : QvContentRegistry::getOnlyExtension(ownerID);
        return owner && owner->toObject() && owner->toObject()->add(&extension);
    }

    /// The payload names no files, but references in the document that wait for the extension do.
    static void nameFile(QvExtension& extension)
    {
        QvContentID id = extension.getContentID();
        id.setFile(extension.getOwner()->getContentID().getFile());
        // If another extension already holds the ID with the file, this one keeps its ID without
        // it.
        if (!QvContentRegistry::isRegistered(id)) {
            extension._setContentID(id);
        }
    }

    // Goes from the root down: an extension has its values before onLoaded runs, and its children
    // are filled after that.
    static void fill(PushedExtension& pushed)
    {
        if (!pushed.extension) {
            return;
        }
        QvExtension& extension = *pushed.extension;
        static constexpr PluginFault kObserverFault{Qv::LogWarn,
            "Extension Broadcaster: '%s' fatal error in an observer of its fields [%s]\n",
            "Extension Broadcaster: '%s' unhandled exception in an observer of its fields\n"};
        // Setting values runs observers, which may be plug-in code, so this is guarded like
        // onLoaded below.
        callPlugin(
            kObserverFault, [&] { setValues(extension, pushed.fieldValues); }, extension);
        static constexpr PluginFault kFault{Qv::LogWarn, "Extension Broadcaster: '%s' fatal error onLoaded() [%s]\n",
            "Extension Broadcaster: '%s' unhandled exception in onLoaded()\n"};
        auto const load = [&] {
            Qv::PortableStream<std::istringstream> data(pushed.implementationData, std::ios::in | std::ios::binary);
            implementationOf(&extension)->onLoaded(data, static_cast<int>(extension.getImplementationVersion()));
        };
        callPlugin(kFault, load, extension);
        for (PushedExtension& child : pushed.children) {
            fill(child);
        }
    }

    static void setValues(QvExtension& extension, std::string const& record)
    {
        Qv::QvInputOutputContainer& fields = *extension.getFieldsContainer();
        ByteReader bytes(record.data(), record.size());
        // A new extension has its name already, and one that was here keeps its own.
        QvSerializationUtils::FieldTreeReader(nullptr, true)
            .read(fields, QvData::Types::kContainerType, bytes,
                [&](QvData::FieldBase const& field, QvData::Types::DataTypeEnum) {
                    return &field != &fields.getNameField();
                });
    }

    std::function<void(QvExtension*)> m_onMade;
    bool m_hasMadeAll = true;
    // Null where no plug-in provides the type. The map lives as long as its Receiver, which serves
    // one payload.
    std::map<QvFactoryKey, Qv::QvSmartPtr<QvExtension>> m_prototypes;
};

} // namespace

// A push that has finished waiting enters through the same handler as one that has just arrived.
ExtensionBroadcasterImplementation::ExtensionBroadcasterImplementation(QvApplication* application)
    : m_application(application)
    , m_waitingPushes(new WaitingPushes(
          *application, [this](WaitingPushes::Payload const& payload) { _onPushExtension(EventData(payload)); }))
{
    using Self = ExtensionBroadcasterImplementation;
    EventManager& events = *application->getApplicationContext().getEventManager();
    m_eventListeners << events.registerListener(
                            QvApplication::kNewNetworkApplicationAddedEvent, this, &Self::_onNewNetworkApplicationAdded)
                     << events.registerListener(kPushExtensionEvent, this, &Self::_onPushExtension)
                     << events.registerListener(kBringExtensionEvent, this, &Self::onBringExtension)
                     << events.registerListener(kPopExtensionEvent, this, &Self::_onPopExtension)
                     << events.registerListener(kUpdateExtensionIdEvent, this, &Self::_onUpdateId);
}

ExtensionBroadcasterImplementation::~ExtensionBroadcasterImplementation()
{
    // Events stop first, so that none can create a new entry while the entries are cleared.
    m_eventListeners.unregister();
    clear();
}

void ExtensionBroadcasterImplementation::clear()
{
    // The registry knows the listener by ID, so it must be removed while the keys still exist.
    for (auto const& [id, entry] : m_entries) {
        QvContentRegistry::removeListener(this, id);
    }
    m_entries.clear();
    m_popped.clear();
    m_waitingPushes->clear();
}

void ExtensionBroadcasterImplementation::forgetWaitingPushes()
{
    m_waitingPushes->clear();
}

void ExtensionBroadcasterImplementation::forgetPops()
{
    m_popped.clear();
}

void ExtensionBroadcasterImplementation::_forgetOwner(QvContentID const& id)
{
    m_waitingPushes->forget(id.getRawIDAsWords());
}

bool ExtensionBroadcasterImplementation::_isReplicated(QvExtension const* extension) const
{
    auto const entry = m_entries.find(extension->getContentID());
    return entry != m_entries.end() && entry->second.isReplicated;
}

// An entry alone does not mean shared: a received extension gets one as soon as it is made, but is
// followed only once it is in the application.
bool ExtensionBroadcasterImplementation::isShared(QvExtension const* extension) const
{
    auto const entry = m_entries.find(extension->getContentID());
    return entry != m_entries.end() && entry->second.isFollowed;
}

bool ExtensionBroadcasterImplementation::isPartial(QvExtension const* extension) const
{
    auto const entry = m_entries.find(extension->getContentID());
    return entry != m_entries.end() && entry->second.isPartial;
}

// New entries are created only here, because each entry needs a registry listener under the same
// ID. Without it, an ID change would leave the entry behind under the old key.
ExtensionBroadcasterImplementation::Entry& ExtensionBroadcasterImplementation::entryOf(QvExtension const* extension)
{
    auto const [entry, isNew] = m_entries.try_emplace(extension->getContentID());
    if (isNew) {
        QvContentRegistry::addListener(this, entry->first);
    }
    return entry->second;
}

void ExtensionBroadcasterImplementation::forgetTree(QvExtension* extension)
{
    visitExtensions(extension, [this](QvExtension* forgotten) {
        auto const entry = m_entries.find(forgotten->getContentID());
        if (entry == m_entries.end()) {
            return;
        }
        if (entry->second.isReplicated) {
            // The mark of origin outlives the pop: an extension that came from another process
            // must not be mistaken for one made here while it is still held. Push number,
            // following and adoption are reset.
            entry->second = {.isReplicated = true};
        } else {
            QvContentRegistry::removeListener(this, entry->first);
            m_entries.erase(entry);
        }
    });
}

void ExtensionBroadcasterImplementation::notePopped(PushedIDs::RawID const& rawID)
{
    Timer::Time const now;
    // Old pops are cleared out at most once per delay, so a burst of pops does not search the map
    // each time.
    if (now - m_lastPoppedCheck >= kLongestPopDelay) {
        m_lastPoppedCheck = now;
        std::erase_if(m_popped, [&](auto const& popped) { return now - popped.second >= kLongestPopDelay; });
    }
    m_popped.insert_or_assign(rawID, now);
}

// An outdated pop can stay in the map until the next clearing, so its age is tested here: one from
// 59 seconds ago counts, one from 60 seconds ago does not.
bool ExtensionBroadcasterImplementation::wasPopped(PushedIDs::RawID const& rawID) const
{
    auto const popped = m_popped.find(rawID);
    return popped != m_popped.end() && Timer::Time() - popped->second < kLongestPopDelay;
}

// Sending

bool ExtensionBroadcasterImplementation::canBePushed(QvExtension const* extension)
{
    // Receivers rebuild a content ID from its two words alone, so an ID with ancestors could not
    // be named to them.
    return extension && extension->getApplicationContext().isInApplication() &&
           extension->getContentID().getAncestors().empty() && extension->getOwner();
}

void ExtensionBroadcasterImplementation::answerFor(QvExtension* extension)
{
    visitExtensions(extension, [this](QvExtension* pushed) {
        Entry& entry = entryOf(pushed);
        // A number once given is kept, so a repeated push does not change the order in which
        // newcomers receive the extensions.
        if (entry.pushNumber == 0) {
            entry.pushNumber = ++m_lastPushNumber;
        }
        entry.isFollowed = true;
    });
}

// True means that the event was handed over for sending, not that another process has applied it.
bool ExtensionBroadcasterImplementation::pushExtension(QvExtension* extension)
{
    if (!canBePushed(extension)) {
        return false;
    }
    // The new push revokes an earlier pop. Otherwise the ID would count as popped for up to a
    // minute, and messages that bring it would be dropped here.
    m_popped.erase(extension->getContentID().getRawIDAsWords());
    _sendPushExtensionEvent(extension);
    answerFor(extension);
    Qv::LogDebug("ExtensionBroadcaster: Pushing %s\n", extension->getName().c_str());
    return true;
}

// Takes over an extension whose sender has gone: from now on this process describes it to
// newcomers and may pop it.
bool ExtensionBroadcasterImplementation::adoptExtension(QvExtension* extension)
{
    if (!canBePushed(extension)) {
        return false;
    }
    // Processes that have joined since the sender had gone lack the extension.
    bringExtension(*extension, kNoNewcomer);
    answerFor(extension);
    // This lifts the refusal in popExtension, which otherwise turns away received extensions.
    visitExtensions(extension, [this](QvExtension* adopted) { entryOf(adopted).isAdopted = true; });
    return true;
}

// A received extension can be popped here only after adoption. The extension is not removed from
// its owner in this process; that is left to the caller.
bool ExtensionBroadcasterImplementation::popExtension(QvExtension* extension)
{
    if (!extension || !extension->getOwner() || (_isReplicated(extension) && !entryOf(extension).isAdopted)) {
        return false;
    }
    // Must be sent while the extension still has its owner, whose ID tells the receivers where to
    // remove it.
    EventManagerInternal::sendEventRemotely(kPopExtensionEvent, EventData(_getPopData(extension)));
    notePopped(extension->getContentID().getRawIDAsWords());
    forgetTree(extension);
    return true;
}

void ExtensionBroadcasterImplementation::popAllBelow(QvObject& object)
{
    // Collected first, since popping changes the entries. The smart pointers keep the extensions
    // alive until their turn.
    std::vector<Qv::QvSmartPtr<QvExtension>> pushed;
    visitChildren(
        &object,
        [&](QvExtension* below) {
            auto const entry = m_entries.find(below->getContentID());
            bool const isPushed = entry != m_entries.end() && entry->second.pushNumber != 0;
            if (isPushed) {
                pushed.emplace_back(below);
            }
            // Nothing below a pushed extension is visited, because its pop covers the whole tree.
            return !isPushed;
        },
        false);
    for (auto const& extension : pushed) {
        popExtension(extension.get());
    }
}

std::vector<std::uint8_t> ExtensionBroadcasterImplementation::_getPushData(QvExtension* extension) const
{
    return bytesOf(PushedExtension::describe(*extension));
}

std::vector<std::uint8_t> ExtensionBroadcasterImplementation::_getPopData(QvExtension const* extension) const
{
    return bytesOf(PushedIDs::of(*extension));
}

void ExtensionBroadcasterImplementation::_sendPushExtensionEvent(QvExtension* extension) const
{
    EventManagerInternal::sendEventRemotely(kPushExtensionEvent, EventData(_getPushData(extension)));
}

void ExtensionBroadcasterImplementation::_onNewNetworkApplicationAdded(EventData const& data)
{
    auto const process = AnnouncedProcess::from(data);
    Qv::LogTrace(
        "ExtensionBroadcasterImplementation:: processing New Application Event for process %u \n", process.number);
    // A process that was cut off may still hold its extensions, so it is not named as a newcomer
    // and keeps the values it has.
    _pushAllExtensions(process.wasCutOff ? kNoNewcomer : process.number);
}

void ExtensionBroadcasterImplementation::bringExtension(QvExtension& extension, std::uint32_t newcomer) const
{
    EventData data(_getPushData(&extension));
    // The number goes behind the payload, where onBringExtension cuts it off again.
    data << newcomer;
    EventManagerInternal::sendEventRemotely(kBringExtensionEvent, data);
}

void ExtensionBroadcasterImplementation::_pushAllExtensions(std::uint32_t newcomer) const
{
    // Extensions write their data meanwhile and may push others.
    std::map<std::uint64_t, Qv::QvSmartPtr<QvExtension>> extensions;
    for (auto const& [id, entry] : m_entries) {
        // Without a push number, an extension was not pushed or adopted here, and another process
        // may have to answer for it. The map sorts by number, so an owner pushed earlier arrives
        // before what was pushed into it later.
        if (entry.pushNumber != 0) {
            extensions.emplace(entry.pushNumber, QvContentRegistry::getExtension(id));
        }
    }
    std::unordered_set<QvContentID> covered;
    for (auto const& [number, extension] : extensions) {
        // For a newcomer, the payload of an extension already contains its children. If an object
        // was pushed as number 1 and a child of it as number 2, sending the first covers the
        // second.
        if (!extension || !extension->getOwner() || covered.contains(extension->getContentID())) {
            continue;
        }
        Qv::LogTrace("ExtensionBroadcaster: Re-pushing %s to applications\n", extension->getName().c_str());
        bringExtension(*extension, newcomer);
        if (newcomer == kNoNewcomer) {
            continue; // A process may have the extension, but lack what was pushed into it.
        }
        visitChildren(
            extension.get(),
            [&](QvExtension* below) {
                covered.insert(below->getContentID());
                return true;
            },
            false);
    }
}

// Moves the entry with all its marks to the new ID, and the registry listener with it. Without an
// entry nothing happens.
void ExtensionBroadcasterImplementation::moveEntry(QvContentID const& previousID, QvContentID const& id)
{
    if (auto entry = m_entries.extract(previousID); !entry.empty()) {
        QvContentRegistry::removeListener(this, previousID);
        QvContentRegistry::addListener(this, id);
        entry.key() = id;
        m_entries.insert(std::move(entry));
    }
}

// The replacing extension inherits the push number and the marks, so it stays shared in place of
// the old one.
void ExtensionBroadcasterImplementation::onExtensionReplaced(QvExtension* replaced, QvExtension* replacing)
{
    moveEntry(replaced->getContentID(), replacing->getContentID());
}

void ExtensionBroadcasterImplementation::onExtensionIDChanged(QvExtension* extension, QvContentID const& previousID)
{
    QvContentID const& id = extension->getContentID();
    Qv::LogTrace("ExtensionBroadcaster: onExtensionIDChanged content Id %s to Id %s\n", previousID.toString().c_str(),
        id.toString().c_str());
    // Comes before the lookup, which uses the new ID, and happens even if the change is not sent
    // on.
    moveEntry(previousID, id);
    auto const entry = m_entries.find(id);
    // A change that came from another process must not be sent back, or it would circulate.
    // Extensions that are not followed are unknown to the others by ID.
    if (m_applyingReceivedId || entry == m_entries.end() || !entry->second.isFollowed) {
        return;
    }
    EventData data;
    // The old ID goes first, then the new one, two words each, and the file name only for objects.
    // _onUpdateId reads in this order.
    for (auto const& [first, second] : {previousID.getRawIDAsWords(), id.getRawIDAsWords()}) {
        data << first << second;
    }
    if (QvObject const* const object = extension->toObject()) {
        data << object->getDefinitionFileName().c_str();
    }
    EventManagerInternal::sendEventRemotely(kUpdateExtensionIdEvent, data);
}

// Receiving

void ExtensionBroadcasterImplementation::_onPushExtension(EventData const& data)
{
    // A push shows that the extension is wanted again, so an earlier pop no longer counts.
    m_popped.erase(PushedIDs::from(data.data()).extension);
    // A push that is kept comes back through this method when its wait is over.
    if (m_waitingPushes->keep(data.data())) {
        return;
    }
    Qv::FlagGuard const receiving(m_isReceiving);
    Qv::QvSmartPtr<QvExtension> const extension = _processPushEvent(data.data());
    // A tree attached to an owner is usually in the application by now; one that is not is added
    // directly. Only extensions made from a payload are marked here, and only if they found a
    // place.
    if (extension && _isReplicated(extension.get()) &&
        (extension->getApplicationContext().isInApplication() || m_application->add(extension.get()))) {
        visitExtensions(extension.get(), [this](QvExtension* followed) { entryOf(followed).isFollowed = true; });
    }
}

/// A process that has the extension keeps it: it may have been changed since the sender described it. Only the process
/// that has joined takes the values of the sender, when it has read the extension from a file itself.
void ExtensionBroadcasterImplementation::onBringExtension(EventData const& data)
{
    std::vector<std::uint8_t> payload = data.data();
    std::uint32_t newcomer = 0;
    // Too short to hold both an ID and the number at the end, so nothing can be read from it.
    if (payload.size() < sizeof(PushedIDs::RawID) + sizeof newcomer) {
        return;
    }
    // Copied byte by byte, since the number may lie at an address that is not aligned for its
    // type.
    std::memcpy(&newcomer, payload.data() + payload.size() - sizeof newcomer, sizeof newcomer);
    payload.resize(payload.size() - sizeof newcomer);
    PushedIDs const ids = PushedIDs::from(payload);
    // The sender may have described the extension before it heard of the pop.
    if (wasPopped(ids.extension)) {
        return;
    }
    bool const isForMe = newcomer == static_cast<std::uint32_t>(Process::getProcessID());
    Qv::QvSmartPtr<QvExtension> const present = QvContentRegistry::getOnlyExtension(ids.extension);
    // An absent extension is made in any process that receives this. A present one is overwritten
    // only in the newcomer, and only if it was not made from a payload, for then it already has
    // values from a sender.
    if (!present || (isForMe && !_isReplicated(present.get()))) {
        _onPushExtension(EventData(std::move(payload)));
    }
}

QvContentID ExtensionBroadcasterImplementation::getPushedID(std::vector<std::uint8_t> const& payload)
{
    auto const [first, second] = PushedIDs::from(payload).extension;
    return QvContentID::createFromWords(first, second);
}

Qv::QvSmartPtr<QvExtension> ExtensionBroadcasterImplementation::_processPushEvent(
    std::vector<std::uint8_t> const& payload)
{
    Receiver receiver([this](QvExtension* made) { entryOf(made).isReplicated = true; });
    Qv::QvSmartPtr<QvExtension> const extension = receiver.receive(payload);
    if (extension && !receiver.hasMadeAll()) {
        // The mark goes to the root of the payload, however deep the missing extension lies.
        entryOf(extension.get()).isPartial = true;
    }
    return extension;
}

void ExtensionBroadcasterImplementation::_onPopExtension(EventData const& data)
{
    // The smart pointer keeps the extension alive after its owner and the application have let go
    // of it, as forgetTree still walks through its children.
    if (Qv::QvSmartPtr<QvExtension> const extension = _processPopEvent(data.data())) {
        m_application->remove(extension.get());
        forgetTree(extension.get());
    }
}

Qv::QvSmartPtr<QvExtension> ExtensionBroadcasterImplementation::_processPopEvent(
    std::vector<std::uint8_t> const& payload)
{
    PushedIDs const ids = PushedIDs::from(payload);
    // Noted even if the extension is not here, since a message that brings it may still be under
    // way. A push that waits for its turn is dropped for the same reason.
    notePopped(ids.extension);
    m_waitingPushes->forget(ids.extension);
    Qv::QvSmartPtr<QvExtension> const extension = QvContentRegistry::getOnlyExtension(ids.extension);
    if (extension && ids.owner != PushedIDs::RawID()) {
        Qv::QvSmartPtr<QvExtension> const owner = QvContentRegistry::getOnlyExtension(ids.owner);
        if (owner && owner->toObject()) {
            owner->toObject()->remove(extension.get());
        }
    }
    // Returned even without an owner to remove it from, so that the caller can take it out of the
    // application and forget it.
    return extension;
}

void ExtensionBroadcasterImplementation::_onUpdateId(EventData const& data)
{
    std::uint64_t words[4] = {};
    for (std::uint64_t& word : words) {
        data >> word;
    }
    auto const previousID = QvContentID::createFromWords(words[0], words[1]);
    auto const id = QvContentID::createFromWords(words[2], words[3]);
    Qv::LogTrace("ExtensionBroadcaster: Updating content Id %s to Id %s\n", previousID.toString().c_str(),
        id.toString().c_str());
    // A waiting push has no extension yet, so its ID is changed before the lookup, which may end
    // the method.
    m_waitingPushes->changeID(previousID.getRawIDAsWords(), id.getRawIDAsWords());
    Qv::QvSmartPtr<QvExtension> const extension = QvContentRegistry::getOnlyExtension(previousID.getRawIDAsWords());
    if (!extension) {
        Qv::LogDebug(
            "ExtensionBroadcaster: Trying to update Id %s, extension not found\n", previousID.toString().c_str());
        return;
    }
    {
        // Setting the ID calls onExtensionIDChanged, which would send the change out again without
        // this flag. The scope ends the flag right after the call.
        Qv::FlagGuard const applying(m_applyingReceivedId);
        extension->_setContentID(id);
    }
    if (QvObject* const object = extension->toObject()) {
        std::string definitionFileName;
        // The sender adds the file name only for an object, so it is read only for one.
        data >> definitionFileName;
        object->_setDefinitionFileName(definitionFileName);
    }
}

} // namespace QvSim
