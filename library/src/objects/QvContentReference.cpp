#include "objects/QvContentReference.h"

#include "QvData/NotificationScope.h"
#include "extensions/QvExtension.h"
#include "objects/ContentRegistryLock.h"

#include <algorithm>

namespace QvSim {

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
    QvData::NotificationScope::reportEnd(this);
    // The last to hold a captured state may be the thread that has written it to a file.
    ContentRegistryLock const lock;
    _disconnectFromRegistry();
}

QvContentReference& QvContentReference::operator=(QvContentID const& id)
{
    _disconnectFromRegistry();
    m_id = id;
    setTarget(findTarget());
    _connectToRegistry();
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
        _disconnectFromRegistry();
        setTarget(other.getTarget());
        m_id = other.m_id;
        m_path = other.m_path;
        m_strong = other.m_strong;
        _connectToRegistry();
    }
    return *this;
}

void QvContentReference::enableStrongReference(bool strong)
{
    _disconnectFromRegistry();
    m_strong = strong;
    _connectToRegistry();
}

Qv::QvSmartPtr<QvExtension> QvContentReference::getExtension() const
{
    return m_id.isNull() ? Qv::QvSmartPtr<QvExtension>() : m_liveTarget.lock();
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

QvExtension* QvContentReference::findTarget() const
{
    // Damaged content may be registered under the null id, which names nothing here.
    return m_id.isNull() ? nullptr : QvContentRegistry::getExtension(m_id);
}

void QvContentReference::setTarget(QvExtension* extension)
{
    m_target = extension;
    m_liveTarget = extension;
}

bool QvContentReference::_updateExtension(QvExtension* extension)
{
    // A target that died unnoticed may have left its address to the new one.
    if (extension == m_target && (!extension || m_liveTarget.valid())) {
        return true;
    }
    QvExtension* const old = m_target;
    setTarget(extension);
    if (auto const callback = extensionChangedCallback) {
        QvData::NotificationScope const scope(this);
        callback(old, extension);
        return scope.goesOn();
    }
    return true;
}

void QvContentReference::resolveTo(QvExtension* extension)
{
    if (_updateExtension(extension)) {
        _connectToRegistry();
    }
}

// The registry

void QvContentReference::_connectToRegistry()
{
    QvContentRegistry::addListener(this, m_id);
    if (!getTarget()) {
        for (QvContentID const& ancestor : m_id.getAncestors()) {
            QvContentRegistry::addListener(this, ancestor);
        }
        if (m_strong) {
            _updateExtension(findTarget());
        }
    } else if (!m_strong && QvContentRegistry::isIgnored(m_target)) {
        _updateExtension(nullptr);
    }
}

void QvContentReference::_disconnectFromRegistry()
{
    QvContentRegistry::removeListener(this, m_id);
    for (QvContentID const& ancestor : m_id.getAncestors()) {
        QvContentRegistry::removeListener(this, ancestor);
    }
}

void QvContentReference::onExtensionRegistered(QvExtension* extension)
{
    if (!getTarget() && extension->getContentID() == m_id) {
        _disconnectFromRegistry();
        resolveTo(extension);
    }
}

void QvContentReference::onExtensionUnregistered(QvExtension* extension)
{
    // By address: the weak pointer to a dying extension is null already.
    if (extension == m_target) {
        _disconnectFromRegistry();
        resolveTo(nullptr);
    }
}

void QvContentReference::onIgnoreChanged(QvExtension* extension, bool ignored)
{
    if (!m_strong && extension->getContentID() == m_id) {
        _updateExtension(ignored ? nullptr : extension);
    }
}

void QvContentReference::onExtensionReplaced(QvExtension* replaced, QvExtension* replacing)
{
    if (replaced->getContentID() == m_id) {
        _disconnectFromRegistry();
        m_id = replacing->getContentID();
        resolveTo(replacing);
    }
}

void QvContentReference::onExtensionIDChanged(QvExtension* extension, QvContentID const& previousID)
{
    QvContentID const& newID = extension->getContentID();
    if (previousID == m_id || newID == m_id) {
        _disconnectFromRegistry();
        if (previousID == m_id) {
            m_id = newID;
        }
        resolveTo(extension);
        return;
    }
    if (getTarget()) {
        return;
    }
    auto& ancestors = m_id._getAncestors();
    auto const ancestor = std::find(ancestors.begin(), ancestors.end(), previousID);
    if (ancestor == ancestors.end()) {
        return;
    }
    // An instance above the awaited extension has a new id, and so will the extension have.
    QvContentRegistry::removeListener(this, m_id);
    QvContentRegistry::removeListener(this, previousID);
    *ancestor = newID;
    m_id._computeIDsWithAncestry();
    QvContentRegistry::addListener(this, m_id);
    QvContentRegistry::addListener(this, newID);
    if (QvExtension* const awaited = QvContentRegistry::getExtension(m_id)) {
        _disconnectFromRegistry();
        resolveTo(awaited);
    }
}

} // namespace QvSim
