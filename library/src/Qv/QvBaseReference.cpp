/*
 * Translates between an object and a text path that leads to it from a root by pairs of class name
 * and name. A path is resolved by walking down from the root; an object's path comes from the
 * cache, from climbing its parents or, failing that, from a search downwards. Each object is
 * navigated through the interface that QvNamePathBaseInterface finds for it. The cache is per
 * thread and keyed by plain pointers; renaming, moving or deleting objects does not update it, so
 * it has to be cleared then.
 */
#include "Qv/QvBaseReference.h"

#include "Qv/QvBase.h"
#include "Qv/QvNamePathBaseInterface.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/StringUtils.h"

#include <map>
#include <string_view>
#include <tuple>
#include <utility>

namespace Qv {
namespace {

using PathCache = std::map<std::pair<QvBase*, QvBase*>, std::string>;

thread_local bool sCacheEnabled = false;

/// Paths by object and root.
PathCache& pathCache()
{
    thread_local PathCache cache;
    return cache;
}

std::string pathStep(QvBase const& object)
{
    std::string step = QvBaseReference::kPathSep;
    step += object.getClassName();
    step += QvBaseReference::kPathSep;
    step += object.getName();
    return step;
}

/// Enters what lies below the parent, whose own path is given.
void fillCacheBelow(QvBase* parent, std::string const& parentPath, QvBase* root)
{
    QvArray<QvBase*> children;
    QvNamePathBaseInterface::find(parent)->getChildren(parent, children);
    for (QvBase* child : children) {
        if (child) {
            // The path grows on the way down, so no object has to climb back to the root.
            std::string const path = parentPath + pathStep(*child);
            pathCache()[{child, root}] = path;
            fillCacheBelow(child, path, root);
        }
    }
}

} // namespace

QvBaseReference::QvBaseReference(QvArray<QvBase*> const& chain)
{
    constructPath(chain);
}

QvBaseReference::QvBaseReference(char const* path, QvBase* root)
    : m_path(path ? path : "")
    , m_root(root)
{
    parse(root);
}

QvBaseReference::QvBaseReference(QvBase* object, QvBase* root, bool log)
    : m_base(object)
    , m_root(root)
{
    constructBasePath(log);
}

QvBase* QvBaseReference::getBase() const
{
    // An object that was not found before may exist by now, so the path is tried again on each
    // call until it resolves.
    if (!m_base && !m_path.empty()) {
        parse(m_root);
    }
    return m_base;
}

QvBase* QvBaseReference::parse(QvBase* root) const
{
    m_base = nullptr;
    std::size_t const prefixLength = std::string_view(kBasePrefix).size();
    if (m_path == kBaseNullPath || m_path.size() < prefixLength) {
        return nullptr;
    }
    m_root = root;
    std::string const steps = m_path.substr(prefixLength);
    if (steps == kBaseNullPath) {
        return nullptr;
    }
    m_base = resolve(steps);
    if (!m_base) {
        LogDebug("QvBaseReference: Could not locate object with path %s.\n", m_path.c_str());
    }
    return m_base;
}

/// Walks down from the root by pairs of class name and name.
QvBase* QvBaseReference::resolve(std::string const& steps) const
{
    auto const names = QvSim::StringUtils::split(steps, kPathSep, false, false);
    QvBase* object = m_root;
    for (std::size_t index = 0; object && index + 1 < names.size(); index += 2) {
        object = QvNamePathBaseInterface::find(object)->findChild(object, names[index], names[index + 1]);
    }
    return object;
}

void QvBaseReference::constructPath(QvArray<QvBase*> const& chain)
{
    if (chain.empty()) {
        m_path = kBaseNullPath;
        return;
    }
    m_path.clear();
    // Objects are put in front one after the other, so the chain must start with the lowest one:
    // c, b gives the steps of b, then those of c.
    for (QvBase* object : chain) {
        prepend(object);
    }
    m_path.insert(0, kBasePrefix);
}

void QvBaseReference::prepend(QvBase* object)
{
    m_path.insert(0, pathStep(*object));
}

// Leaves the path empty when the climb misses the root, which constructBasePath() takes as not
// found. With a null root, the climb ends in null at the top and so counts as arrived.
void QvBaseReference::constructBasePathFromChildToRoot()
{
    if (!m_base) {
        return;
    }
    m_path.clear();
    QvBase* object = m_base;
    while (object && object != m_root) {
        prepend(object);
        object = QvNamePathBaseInterface::find(object)->getParent(object);
    }
    if (object == m_root) {
        m_path.insert(0, kBasePrefix);
    } else {
        m_path.clear();
    }
}

void QvBaseReference::constructBasePath(bool log)
{
    if (!m_base) {
        m_path = kBaseNullPath;
        return;
    }
    if (sCacheEnabled) {
        if (auto const cached = pathCache().find({m_base, m_root}); cached != pathCache().end()) {
            m_path = cached->second;
            return;
        }
    }
    constructBasePathFromChildToRoot();
    if (m_path.empty()) {
        // Some kinds know their children but not their parents.
        QvArray<QvBase*> chain;
        if (!QvNamePathBaseInterface::find(m_root)->findChild(chain, m_root, m_base)) {
            if (log) {
                LogDebug("QvBaseReference: No path found for %s.\n", m_base->getName().c_str());
            }
            // The failure is not cached, so a later attempt searches again.
            return;
        }
        constructPath(chain);
    }
    if (sCacheEnabled) {
        pathCache()[{m_base, m_root}] = m_path;
    }
}

bool operator<(QvBaseReference const& left, QvBaseReference const& right)
{
    // The path comes last and tells apart references whose object is not resolved. Resolving one
    // in getBase() changes m_base, and with it the place in this order.
    return std::tie(left.m_root, left.m_base, left.m_path) < std::tie(right.m_root, right.m_base, right.m_path);
}

void QvBaseReference::enableCache(bool enable)
{
    // Emptied on switching either way, so no path from an earlier use comes back.
    clearCache();
    sCacheEnabled = enable;
}

bool QvBaseReference::isCacheEnabled()
{
    return sCacheEnabled;
}

void QvBaseReference::clearCache()
{
    pathCache().clear();
}

// Enters what lies below the root, not the root itself. Call it after enableCache(true), which
// empties the cache; until the cache is enabled, the entries are not consulted.
void QvBaseReference::fillCache(QvBase* root)
{
    fillCacheBelow(root, kBasePrefix, root);
}

} // namespace Qv
