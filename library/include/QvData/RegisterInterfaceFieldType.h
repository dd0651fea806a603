#pragma once

#include "QvData/FieldProducers.h"
#include "extensions/IExtension.h"

namespace QvData::Types {

/// Registers an extension interface as long as it lives: one static instance beside each interface's kFieldTypeId.
template <class T>
class RegisterInterfaceFieldType
{
public:
    /// The name is not copied.
    RegisterInterfaceFieldType(char const* name, char const* displayName)
        : m_name(name)
        , m_id(_registerInterfaceFieldType(
              name, displayName, [](QvSim::IExtension* extension) { return dynamic_cast<T*>(extension) != nullptr; }))
    {
    }

    RegisterInterfaceFieldType(RegisterInterfaceFieldType const&) = delete;
    RegisterInterfaceFieldType& operator=(RegisterInterfaceFieldType const&) = delete;

    ~RegisterInterfaceFieldType() { _unregisterInterfaceFieldType(m_name); }

    Qv::QvID const& getID() const { return m_id; }

private:
    char const* m_name;
    Qv::QvID m_id;
};

} // namespace QvData::Types
