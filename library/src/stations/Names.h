#pragma once

#include "QvData/FieldBase.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"

#include <string>

/// How records and logs name extensions and fields.
namespace QvSim {

/// The name of the object that owns the extension, or the text for one that has no owner.
inline std::string parentNameOf(IExtension const& extension, char const* none)
{
    auto const parent = extension.getParent();
    return parent ? parent->getName() : none;
}

/// Empty for null.
inline std::string pathOf(QvData::FieldBase const* field)
{
    return field ? field->getPath() : std::string();
}

} // namespace QvSim
