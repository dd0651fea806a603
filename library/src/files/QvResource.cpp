#include "files/QvResource.h"

namespace QvSim {

QvResource::QvResource(std::string const& type, std::string const& name)
    : m_type(type)
    , m_name(name)
{
}

QvResource::QvResource(QvResource const& other)
    : m_type(other.m_type)
    , m_name(other.m_name)
    , m_sourceFilename(other.m_sourceFilename)
{
    other.m_data.copyFieldsTo(&m_data);
}

QvResource& QvResource::operator=(QvResource const& other)
{
    if (this != &other) {
        m_type = other.m_type;
        m_name = other.m_name;
        setResourceData(other.m_data);
        m_sourceFilename = other.m_sourceFilename;
    }
    return *this;
}

void QvResource::setResourceData(QvData::Container const& data)
{
    if (&data != &m_data) {
        m_data.clear();
        data.copyFieldsTo(&m_data);
    }
}

} // namespace QvSim
