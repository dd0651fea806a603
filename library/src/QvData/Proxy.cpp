/*
 * Forwards calls on a proxy to the fields it links, and keeps those links in order. Writes run
 * through forEachField, which allows for observers that change the links or destroy the proxy;
 * isEqual asks the first linked field. Added, copied and replaced links pass through watchLinks,
 * which cuts rings, binds the callbacks and enters the proxy in the watcher list of each linked
 * field. The walk's position, m_nextLink, is shared with _removeLink and _clearLinks, which
 * correct it when links go.
 */
#include "QvData/Proxy.h"

#include "FieldWatchers.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldVisitor.h"
#include "QvData/NotificationScope.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/QvAssert.h"
#include "extensions/QvExtension.h"

#include <algorithm>
#include <memory>

namespace QvData {

namespace {

/// False while the proxy forwards a call already, and when an observer of a linked field has destroyed the proxy.
class Forwarding : NotificationScope
{
public:
    // m_isOutermost keeps what the flag said before the body raises it, so a nested call on the
    // same proxy converts to false and forwards nothing.
    Forwarding(Proxy const& proxy, bool& active)
        : NotificationScope(&proxy)
        , m_active(active)
        , m_isOutermost(!active)
    {
        m_active = true;
    }

    ~Forwarding()
    {
        // The flag belongs to the proxy, so it must not be written once the proxy is destroyed. A
        // nested guard leaves it raised; the outermost one lowers it.
        if (goesOn()) {
            m_active = !m_isOutermost;
        }
    }

    explicit operator bool() const { return m_isOutermost && goesOn(); }

private:
    bool& m_active;
    bool const m_isOutermost;
};

} // namespace

Proxy::Proxy()
    : FieldBase(Types::kProxyType)
{
}

Proxy::Proxy(Qv::QvID const& id, Types::DataTypeEnum type, Container* parent)
    : FieldBase(id, Types::kProxyType, parent)
    , m_proxyDataType(type)
{
    if (type == Types::kProxyType) {
        Qv::QvAssertImplementation(
            "library/src/QvData/Proxy", 39, false, "Proxy::CTOR: cannot create a proxy of proxy\n", 999);
    }
}

Proxy::Proxy(Proxy const& other)
    : FieldBase(other)
{
    *this = other;
}

Proxy::~Proxy()
{
    // Linked fields hold plain pointers to this proxy in their watcher lists, which would dangle
    // without this.
    _clearLinks();
}

Proxy& Proxy::operator=(Proxy const& other)
{
    if (this != &other) {
        m_proxyDataType = other.m_proxyDataType;
        _cloneLinks(other);
        _notifyPropertyChangedToParents(*this);
    }
    return *this;
}

void Proxy::accept(FieldVisitor& visitor)
{
    // The cast selects the visitor's overload for a plain FieldBase.
    visitor.visit(static_cast<FieldBase&>(*this));
}

// Values

template <class Call>
void Proxy::forEachField(Call call)
{
    Forwarding const forwarding(*this, m_forwarding);
    // This must come before the reset of m_nextLink, or a nested call would send the outer walk
    // back to the start.
    if (!forwarding) {
        return;
    }
    m_nextLink = 0;
    WholeWork work;
    // The guard is asked first because the members are gone when an observer has destroyed the
    // proxy. The size is read anew each time, so links added during the walk are reached too.
    while (forwarding && m_nextLink < m_links.size()) {
        // The position moves on before the call, so that _removeLink can correct it while an
        // observer runs.
        if (FieldBase* const field = m_links[m_nextLink++].getField()) {
            call(*field);
        }
    }
    work.finish();
}

bool Proxy::copyValue(FieldBase const& source)
{
    bool copied = false;
    // The |= lets every linked field get the value even after one has taken it; the result is true
    // if at least one did.
    forEachField([&](FieldBase& field) { copied |= field.copyValue(source); });
    return copied;
}

void Proxy::reset()
{
    forEachField([](FieldBase& field) { field.reset(); });
}

bool Proxy::isEqual(FieldBase const& other) const
{
    Forwarding const forwarding(*this, m_forwarding);
    auto const first = std::find_if(m_links.begin(), m_links.end(), [](Link const& link) { return link.getField(); });
    // False when no link has a field, and also when the comparison comes back to this proxy while
    // it is forwarding.
    return forwarding && first != m_links.end() && first->getField()->isEqual(other);
}

bool Proxy::initializeFrom(FieldBase const& source)
{
    auto const* const proxy = dynamic_cast<Proxy const*>(&source);
    if (!proxy) {
        return false;
    }
    FieldInternal::copyFieldInternals(&source, this, false);
    _cloneLinks(*proxy);
    _notifyPropertyChangedToParents(*this);
    return true;
}

FieldBase* Proxy::clone(Container* parent) const
{
    return clone(getID(), parent);
}

FieldBase* Proxy::clone(Qv::QvID const& id, Container* parent) const
{
    // The unique_ptr frees the copy if one of the following steps throws; after release() the raw
    // pointer is all that refers to it here.
    auto copy = std::make_unique<Proxy>(id, m_proxyDataType, parent);
    copy->_cloneLinks(*this);
    copy->_cloneFrom(*this);
    return copy.release();
}

// What may be linked

bool Proxy::setProxyDataType(Types::DataTypeEnum type)
{
    // The type can be chosen once: after it has left kUnknownType, by this call or by
    // takeDataTypeOf, further calls return false.
    if (m_proxyDataType != Types::kUnknownType || type == Types::kProxyType) {
        return false;
    }
    m_proxyDataType = type;
    return true;
}

bool Proxy::canLink(FieldBase const* field) const
{
    if (!field || field == this) {
        return false;
    }
    Types::FieldTypeEnum const role = field->getFieldType();
    bool const isOfExtension = role == Types::kInput || role == Types::kOutput || role == Types::kParameter;
    bool const isLinked =
        std::any_of(m_links.begin(), m_links.end(), [&](Link const& link) { return link.getField() == field; });
    // The field must have the same role as the proxy, so an input proxy links inputs but no
    // outputs, and a field is linked once at most.
    return isOfExtension && role == getFieldType() && !isLinked && _validateType(field);
}

bool Proxy::_validateType(FieldBase const* field) const
{
    // An untyped proxy takes a field of any type, and one for containers also takes field arrays
    // that canConvertTo would refuse.
    bool const converts = m_proxyDataType == Types::kUnknownType || field->canConvertTo(*this) ||
                          (m_proxyDataType == Types::kContainerType && dynamic_cast<FieldArrayBase const*>(field));
    // A ring needs a proxy that links this one already.
    bool const isLinked = m_watchers && !m_watchers->proxies.empty();
    auto const* const proxy = isLinked ? dynamic_cast<Proxy const*>(field) : nullptr;
    // If A links B already, B finds A among its watchers, and A reaches B, so B may not link A.
    return converts && !(proxy && proxy->reaches(*this));
}

bool Proxy::reaches(Proxy const& other) const
{
    // Follows linked proxies depth first. This ends because addLink and cutRing keep rings out; a
    // ring that cutRing is just testing leads back to other, where the search stops.
    return this == &other || std::any_of(m_links.begin(), m_links.end(), [&](Link const& link) {
        auto const* const next = dynamic_cast<Proxy const*>(link.getField());
        return next && next->reaches(other);
    });
}

void Proxy::cutRing(Link& link) const
{
    auto const* const proxy = dynamic_cast<Proxy const*>(link.getField());
    // A link that resolves later has not passed canLink, so the ring is looked for here. A proxy
    // that links itself counts as one, since reaches() begins with the proxy itself.
    if (proxy && proxy->reaches(*this)) {
        link._clearField();
    }
}

void Proxy::takeDataTypeOf(FieldBase const& field)
{
    if (m_proxyDataType == Types::kUnknownType) {
        auto const* const proxy = dynamic_cast<Proxy const*>(&field);
        // A linked proxy hands on the type it stands for, not kProxyType.
        m_proxyDataType = proxy ? proxy->m_proxyDataType : field.getType();
    }
}

// Links

void Proxy::watchLinks()
{
    // Goes over all links, not just new ones, and may be repeated: callbacks are set again and
    // enterList skips what is entered. The ring is cut first, so that the proxy does not enter the
    // list of a field it drops.
    for (Link& link : m_links) {
        cutRing(link);
        link.setOnChanged([this](Link* changed) { _onLinkChanged(changed); });
        enterList(link);
    }
}

void Proxy::enterList(Link const& link)
{
    if (FieldBase* const field = link.getField()) {
        auto& proxies = field->watchers().proxies;
        // One entry per field is enough, even if several links lead to it.
        if (std::find(proxies.begin(), proxies.end(), this) == proxies.end()) {
            proxies.push_back(this);
        }
    }
}

void Proxy::leaveList(Link const& link)
{
    FieldBase* const field = link.getField();
    // A field without watchers has no list to leave, so none is asked for through watchers().
    if (field && field->m_watchers) {
        std::erase(field->m_watchers->proxies, this);
    }
}

bool Proxy::addLink(FieldBase* field)
{
    if (!canLink(field)) {
        return false;
    }
    NotificationScope const scope(this, field);
    WholeWork work;
    // The new field takes the value of the first linked field before it joins, so the proxy's
    // fields agree from the start.
    for (Link const& link : m_links) {
        if (FieldBase const* const linked = link.getField()) {
            field->copyValue(*linked);
            break;
        }
    }
    // An observer of the field's new value may have destroyed the field or this proxy.
    if (!scope.goesOn()) {
        return false;
    }
    m_links.push_back(Link(field));
    watchLinks();
    takeDataTypeOf(*field);
    _notifyPropertyChangedToParents(*this);
    work.finish();
    return true;
}

bool Proxy::addLink(QvSim::QvContentReference const& reference, std::string const& path)
{
    // A field that can be found now is linked directly and must pass canLink; a refusal there is
    // final and leaves no link by path behind.
    if (Qv::QvSmartPtr<QvSim::QvExtension> const extension = reference.getExtension()) {
        if (FieldBase* const field = extension->findFieldFromPath(path)) {
            return addLink(field);
        }
    }
    if (path.empty()) {
        return false;
    }
    // The field is not there yet: the link keeps reference and path, and _onLinkChanged does the
    // rest when the link reports a change.
    m_links.push_back(Link(reference, path));
    watchLinks();
    _notifyPropertyChangedToParents(*this);
    return true;
}

void Proxy::_onLinkChanged(Link* link)
{
    // The ring goes first here as well; a cut link then neither enters a list nor gives the proxy
    // its type.
    cutRing(*link);
    enterList(*link);
    if (FieldBase const* const field = link->getField()) {
        takeDataTypeOf(*field);
    }
    _notifyPropertyChangedToParents(*this);
}

bool Proxy::_removeLink(std::function<bool(Link const&)> const& matches)
{
    Link* const link = std::find_if(m_links.begin(), m_links.end(), matches);
    if (link == m_links.end()) {
        return false;
    }
    // Keeps forEachField in step. With links A, B, C and B being served, m_nextLink is 2; removing
    // A makes it 1, where C now stands, so C is not skipped.
    if (link < m_links.begin() + m_nextLink) {
        --m_nextLink;
    }
    // The list must be left while the link still exists, for the link is what leads to the field.
    leaveList(*link);
    m_links.erase(link);
    // Another link may lead to the same field.
    watchLinks();
    _notifyPropertyChangedToParents(*this);
    return true;
}

bool Proxy::removeLink(FieldBase const* field)
{
    return field && _removeLink([&](Link const& link) { return link.getField() == field; });
}

bool Proxy::removeLink(QvSim::QvContentReference const& reference, std::string const& path)
{
    return _removeLink([&](Link const& link) {
        return link.getReference().getContentID() == reference.getContentID() && link.getFieldPath() == path;
    });
}

unsigned int Proxy::removeInvalidLinks()
{
    NotificationScope const scope(this);
    unsigned int count = 0;
    // Each removal notifies the parents, which may destroy the proxy, so the scope is asked before
    // the links are touched again. Links by path that have found no field yet are removed too.
    while (scope.goesOn() && _removeLink([](Link const& link) { return !link.getField(); })) {
        ++count;
    }
    return count;
}

void Proxy::removeAllLinks()
{
    _clearLinks();
    _notifyPropertyChangedToParents(*this);
}

void Proxy::_setLinks(Qv::QvArray<Link> links)
{
    // The old links leave their fields' lists before the swap puts the new ones in their place.
    _clearLinks();
    m_links.swap(links);
    watchLinks();
    for (Link const& link : m_links) {
        if (FieldBase const* const field = link.getField()) {
            // An untyped proxy takes its type from the first link that has a field; further calls
            // then change nothing.
            takeDataTypeOf(*field);
        }
    }
    _notifyPropertyChangedToParents(*this);
}

void Proxy::_clearLinks()
{
    // A walk that is under way starts again at the front of whatever links come next.
    m_nextLink = 0;
    for (Link const& link : m_links) {
        leaveList(link);
    }
    m_links.clear();
}

void Proxy::_cloneLinks(Proxy const& other)
{
    // Clearing the links of the proxy itself would empty the source before it is copied.
    if (&other == this) {
        return;
    }
    _clearLinks();
    m_links.reserve(other.m_links.size());
    for (Link const& link : other.m_links) {
        m_links.push_back(link);
    }
    watchLinks();
}

} // namespace QvData
