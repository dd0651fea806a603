#include "files/QvResourceGroup.h"

#include <algorithm>
#include <mutex>
#include <utility>

// Removed resources are destroyed only after the lock is released: observers of their fields may call the group.

namespace QvSim {

QvResourceGroup::QvResourceGroup(std::string const& name)
    : m_name(name)
{
}

QvResourceGroup::QvResourceGroup(QvResourceGroup const& other)
{
    std::lock_guard const lock(other.m_lock);
    m_name = other.m_name;
    m_resources.reserve(other.m_resources.size());
    for (auto const& resource : other.m_resources) {
        m_resources.push_back(std::make_unique<QvResource>(*resource));
    }
}

QvResourceGroup& QvResourceGroup::operator=(QvResourceGroup const& other)
{
    if (this != &other) {
        // Never holds both locks: two threads may assign two groups to each other.
        QvResourceGroup copy(other);
        std::lock_guard const lock(m_lock);
        m_name.swap(copy.m_name);
        m_resources.swap(copy.m_resources);
    }
    return *this;
}

QvResourceGroup::Resources::iterator QvResourceGroup::find(std::string const& name)
{
    return std::find_if(
        m_resources.begin(), m_resources.end(), [&](auto const& resource) { return resource->getName() == name; });
}

QvResource const* QvResourceGroup::getResource(std::string const& type, std::string const& name) const
{
    std::lock_guard const lock(m_lock);
    auto const found = std::find_if(m_resources.begin(), m_resources.end(),
        [&](auto const& resource) { return resource->getName() == name && resource->getType() == type; });
    return found == m_resources.end() ? nullptr : found->get();
}

QvResource const* QvResourceGroup::getResource(std::string const& name) const
{
    std::lock_guard const lock(m_lock);
    auto const found = const_cast<QvResourceGroup*>(this)->find(name);
    return found == m_resources.end() ? nullptr : found->get();
}

Qv::QvArray<QvResource const*> QvResourceGroup::getAllResources() const
{
    std::lock_guard const lock(m_lock);
    Qv::QvArray<QvResource const*> resources;
    for (auto const& resource : m_resources) {
        resources.push_back(resource.get());
    }
    return resources;
}

Qv::QvArray<QvResource const*> QvResourceGroup::getAllResources(std::string const& type) const
{
    std::lock_guard const lock(m_lock);
    Qv::QvArray<QvResource const*> resources;
    for (auto const& resource : m_resources) {
        if (resource->getType() == type) {
            resources.push_back(resource.get());
        }
    }
    return resources;
}

bool QvResourceGroup::add(QvResource const& resource)
{
    std::lock_guard const lock(m_lock);
    bool const isNew = find(resource.getName()) == m_resources.end();
    if (isNew) {
        m_resources.push_back(std::make_unique<QvResource>(resource));
    }
    return isNew;
}

QvResource* QvResourceGroup::_replace(QvResource const& resource, std::string const& sourceFilename)
{
    std::lock_guard const lock(m_lock);
    auto found = find(resource.getName());
    if (found == m_resources.end()) {
        found = m_resources.insert(found, std::make_unique<QvResource>(resource));
    } else {
        **found = resource;
    }
    (*found)->_setSourceFile(sourceFilename);
    return found->get();
}

QvResource* QvResourceGroup::_replace(QvResource const& resource)
{
    return _replace(resource, resource.getSourceFilename());
}

void QvResourceGroup::_merge(QvResourceGroup&& other)
{
    Resources resources;
    {
        std::lock_guard const lock(other.m_lock);
        resources.swap(other.m_resources);
    }
    std::lock_guard const lock(m_lock);
    for (auto& resource : resources) {
        auto const found = find(resource->getName());
        if (found == m_resources.end()) {
            m_resources.push_back(std::move(resource));
        } else {
            found->swap(resource);
        }
    }
}

void QvResourceGroup::remove(QvResource const* resource)
{
    std::unique_ptr<QvResource> removed;
    std::lock_guard const lock(m_lock);
    auto const found = std::find_if(
        m_resources.begin(), m_resources.end(), [&](auto const& entry) { return entry.get() == resource; });
    if (found != m_resources.end()) {
        removed = std::move(*found);
        m_resources.erase(found);
    }
}

void QvResourceGroup::clear()
{
    Resources removed;
    std::lock_guard const lock(m_lock);
    m_resources.swap(removed);
}

} // namespace QvSim
