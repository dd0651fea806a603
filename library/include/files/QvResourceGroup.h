#pragma once

#include "Qv/QvArray.h"
#include "QvPlatform/Mutex.h"
#include "files/QvResource.h"

#include <memory>
#include <string>
#include <vector>

namespace QvSim {

/// Resources in the order in which they came, which the group owns; files hold one group each. Any thread may call.
///
/// The resources that it hands out stay where they are until they are removed or a file that is loaded replaces them.
class QvResourceGroup
{
public:
    QvResourceGroup() = default;
    explicit QvResourceGroup(std::string const& name);
    QvResourceGroup(QvResourceGroup const& other);
    QvResourceGroup& operator=(QvResourceGroup const& other);
    ~QvResourceGroup() = default;

    std::string const& getName() const { return m_name; }

    bool empty() const { return m_resources.empty(); }

    /// The first one that fits; null without one.
    QvResource const* getResource(std::string const& type, std::string const& name) const;
    QvResource const* getResource(std::string const& name) const;
    Qv::QvArray<QvResource const*> getAllResources() const;
    Qv::QvArray<QvResource const*> getAllResources(std::string const& type) const;

    /// Adds a copy. False when there is a resource of that name, whatever its type.
    bool add(QvResource const& resource);
    /// Assigns to the resource of that name, or adds a copy, and notes the file that holds it now. Answers the group's
    /// own resource.
    QvResource* _replace(QvResource const& resource, std::string const& sourceFilename);
    QvResource* _replace(QvResource const& resource);
    /// Takes the other group's resources. They replace those of the same names, in their places.
    void _merge(QvResourceGroup&& other);
    void remove(QvResource const* resource);
    void clear();

    /// To be called only while a QvFile is read or written. The group gets the resources when the whole file has been
    /// read, behind its present ones.
    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    friend class QvResourceFileManager;

    using Resources = std::vector<std::unique_ptr<QvResource>>;

    Resources::iterator find(std::string const& name);

    std::string m_name;
    Resources m_resources;
    mutable QvPlatform::Mutex m_lock;
};

} // namespace QvSim
