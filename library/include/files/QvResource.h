#pragma once

#include "QvData/Container.h"

#include <string>

namespace QvSim {

/// A named bundle of field values that content looks up while it runs. A plain value; the groups hold copies.
///
/// Resource files are JSON, which holds values only: an array of three numbers comes back as a vector, an unsigned
/// number above 2147483647 as a negative one, and dimensions and descriptions are lost.
class QvResource
{
public:
    QvResource() = default;
    QvResource(std::string const& type, std::string const& name);
    QvResource(QvResource const& other);
    QvResource& operator=(QvResource const& other);
    ~QvResource() = default;

    /// What kind of resource this is: free text of its author.
    std::string const& getType() const { return m_type; }

    void setType(std::string const& type) { m_type = type; }

    std::string const& getName() const { return m_name; }

    void setName(std::string const& name) { m_name = name; }

    QvData::Container const& getResourceData() const { return m_data; }

    QvData::Container& getResourceData() { return m_data; }

    /// Replaces the fields by copies of those of the container.
    void setResourceData(QvData::Container const& data);

    /// The file that the resource was last loaded from or saved to, by the name that the caller gave. May be empty.
    std::string const& getSourceFilename() const { return m_sourceFilename; }

    void _setSourceFile(std::string const& filename) { m_sourceFilename = filename; }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    std::string m_type;
    std::string m_name;
    QvData::Container m_data{"Resource Data", nullptr};
    std::string m_sourceFilename;
};

} // namespace QvSim
