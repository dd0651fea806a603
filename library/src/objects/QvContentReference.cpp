#include "objects/QvContentReference.h"

#include "ContentRegistryImplementation.h"
#include "extensions/QvExtension.h"
#include "objects/DerivedIDs.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

namespace QvSim {
namespace {

/// The instances in which the content lies, the outermost first. The last ancestor is none of them: it is the original,
/// whose own id may change without the content's, as when it is read and takes its place.
std::span<QvContentID const> getInstancesAround(QvContentID const& id)
{
    std::span<QvContentID const> const ancestors = id.getAncestors();
    return ancestors.first(ancestors.size() - !ancestors.empty());
}

} // namespace

QvContentReference::QvContentReference(QvExtension* extension)
{
    *this = extension;
}

QvContentReference::QvContentReference(Qv::QvSmartPtr<QvExtension> const& extension)
{
    *this = extension;
}

QvContentReference::QvContentReference(QvContentID const& id)
{
    *this = id;
}

QvContentReference::QvContentReference(QvContentReference const& other)
    : QvContentRegistry::Listener()
{
    *this = other;
}

QvContentReference::~QvContentReference()
{
    _disconnectFromRegistry();
}

QvContentReference& QvContentReference::operator=(QvContentID const& id)
{
    update([&] {
        m_id = id;
        setTarget(findRegistered());
    });
    return *this;
}

QvContentReference& QvContentReference::operator=(QvExtension* extension)
{
    return *this = extension ? extension->getContentID() : QvContentID();
}

QvContentReference& QvContentReference::operator=(Qv::QvSmartPtr<QvExtension> const& extension)
{
    return *this = extension.get();
}

QvContentReference& QvContentReference::operator=(QvContentReference const& other)
{
    if (this != &other) {
        update([&] {
            m_id = other.m_id;
            m_path = other.m_path;
            m_strong = other.m_strong;
            setTarget(findRegistered());
        });
    }
    return *this;
}

void QvContentReference::enableStrongReference(bool strong)
{
    update([&] { m_strong = strong; });
}

Qv::QvSmartPtr<QvExtension> QvContentReference::getExtension() const
{
    std::lock_guard const lock(m_targetMutex);
    return m_id.isNull() ? nullptr : m_target.lock();
}

QvContentPath const& QvContentReference::getContentPath() const
{
    _updateBaseReference();
    return m_path;
}

void QvContentReference::_updateBaseReference() const
{
    if (QvExtension* const target = getTarget()) {
        m_path = QvContentPath(target, nullptr);
    } else if (m_id.isNull()) {
        m_path = QvContentPath();
    }
}

/// All that changes a reference goes through here. What it resolves to afterwards is what the registry holds by then,
/// so news from several threads may come in any order.
template <class Change>
void QvContentReference::update(Change const& change)
{
    auto& registry = ContentRegistryImplementation::instance();
    auto lock = registry.lock();
    registry.waitForOthers(lock, this);
    _disconnectFromRegistry();
    change();
    Qv::LivePointer<QvExtension> const former = m_target;
    QvExtension* const registered = findRegistered();
    setTarget(m_strong || !QvContentRegistry::isIgnored(registered) ? registered : nullptr);
    _connectToRegistry();
    // The new target may have the address of the former one, when that has died meanwhile.
    bool const isSame = m_target.getAddress() == former.getAddress() && (!former.getAddress() || former.get());
    if (!isSame && extensionChangedCallback) {
        // A copy, as the callback may end the reference.
        registry.call(lock, this, [callback = extensionChangedCallback, former, target = m_target] {
            callback(former.getAddress(), target.getAddress());
        });
    }
}

QvExtension* QvContentReference::findRegistered() const
{
    // Damaged content may be registered under the null id, which names nothing here.
    return m_id.isNull() ? nullptr : QvContentRegistry::getExtension(m_id);
}

void QvContentReference::setTarget(QvExtension* extension)
{
    std::lock_guard const lock(m_targetMutex);
    m_target = Qv::LivePointer(extension);
}

// The registry

/// Where the registry tells of content whose id isFormerID() may take for the awaited one. Null when there is none.
QvContentID QvContentReference::getAwaitedID() const
{
    auto const& registry = ContentRegistryImplementation::instance();
    bool const isOfFile = m_id.getAncestors().empty() && !m_id.getFile().empty();
    if (m_id.isNull() || (isOfFile && !registry.isOfMovedContent(m_id))) {
        return {};
    }
    auto const [first, second] = ContentRegistryImplementation::awaitedByRawID(m_id.getRawIDAsWords());
    return QvContentID::createFromWords(first, second);
}

std::shared_ptr<QvContentReference> QvContentReference::_makeUnconnected(QvExtension& extension)
{
    // No make_shared: a weak pointer would keep the memory of the whole reference.
    std::shared_ptr<QvContentReference> reference(new QvContentReference);
    reference->m_strong = true;
    reference->m_id = extension.getContentID();
    reference->setTarget(&extension);
    return reference;
}

void QvContentReference::_connectToRegistry()
{
    QvContentRegistry::addListener(this, m_id);
    m_isWaiting = !m_target.getAddress();
    if (m_isWaiting) {
        for (QvContentID const& instance : getInstancesAround(m_id)) {
            QvContentRegistry::addListener(this, instance);
        }
        QvContentRegistry::addListener(this, getAwaitedID());
    }
}

void QvContentReference::_disconnectFromRegistry()
{
    auto& registry = ContentRegistryImplementation::instance();
    auto lock = registry.lock();
    // All registrations end in one step: news that comes in between would connect the reference again.
    registry.waitForOthers(lock, this);
    QvContentRegistry::removeListener(this, m_id);
    if (std::exchange(m_isWaiting, false)) {
        for (QvContentID const& instance : getInstancesAround(m_id)) {
            QvContentRegistry::removeListener(this, instance);
        }
        QvContentRegistry::removeListener(this, getAwaitedID());
    }
}

void QvContentReference::onExtensionRegistered(QvExtension* extension)
{
    follow(extension->getContentID(), extension->getContentID());
}

void QvContentReference::onExtensionUnregistered(QvExtension* extension)
{
    // By address: the extension is dying.
    if (extension == m_target.getAddress()) {
        update([] {});
    }
}

void QvContentReference::onIgnoreChanged(QvExtension* extension, bool)
{
    if (extension->getContentID() == m_id) {
        update([] {});
    }
}

void QvContentReference::onExtensionReplaced(QvExtension* replaced, QvExtension* replacing)
{
    if (replaced->getContentID() == m_id) {
        update([&] { m_id = replacing->getContentID(); });
    }
}

void QvContentReference::onExtensionIDChanged(QvExtension* extension, QvContentID const& previousID)
{
    if (!isKeptWaiting(extension->getContentID())) {
        follow(previousID, extension->getContentID());
    }
}

/// True while the content that the reference waits for only seems to be there, see LentIDs. Decided once, when the
/// content gets the ids: when it gets back its own, these references look like those that lead to it.
bool QvContentReference::isKeptWaiting(QvContentID const& presentID)
{
    LentIDs* const lentIDs = LentIDs::getCurrent();
    if (!lentIDs) {
        return false;
    }
    if (m_lentIDs != lentIDs->getNumber()) {
        auto const instances = getInstancesAround(m_id);
        bool const isAwaited =
            m_id == presentID || std::find(instances.begin(), instances.end(), presentID) != instances.end();
        m_lentIDs = lentIDs->getNumber();
        m_isKeptWaiting = isAwaited && !m_target.getAddress();
    }
    if (m_isKeptWaiting) {
        lentIDs->noteWaiting();
    }
    return m_isKeptWaiting;
}

/// An extension has got the id `presentID`. It may be the awaited one, or an instance with the awaited one inside.
void QvContentReference::follow(QvContentID const& previousID, QvContentID const& presentID)
{
    bool const isWaiting = !m_target.getAddress();
    auto const isMeant = [&](QvContentID const& id) {
        return id == previousID || (isWaiting && isFormerID(id, presentID));
    };
    auto const instances = getInstancesAround(m_id);
    if (m_id == presentID && m_id.isRawIDSame(presentID)) {
        update([] {}); // The id is not written again: other threads may be reading it.
    } else if (m_id == presentID || isMeant(m_id)) {
        update([&] { m_id = presentID; });
    } else if (isWaiting && std::any_of(instances.begin(), instances.end(), isMeant)) {
        // An instance above the awaited extension has a new id, and so will the extension have.
        update([&] {
            auto changed = m_id.getAncestors();
            std::replace_if(changed.begin(), std::prev(changed.end()), isMeant, presentID);
            m_id._setAncestors(std::move(changed));
        });
    }
}

} // namespace QvSim
