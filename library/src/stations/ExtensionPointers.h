#pragma once

#include "QvData/ExtensionFieldArray.h"
#include "QvData/Metadata.h"

#include <algorithm>
#include <cstddef>
#include <memory>

namespace QvSim {

using ExtensionPointer = QvData::Field<QvExtension*>;
using ExtensionPointers = QvData::FieldArray<ExtensionPointer>;

/// A prototype for the array: new elements become copies of it.
inline std::unique_ptr<ExtensionPointer> makePrototype(ExtensionPointers const& array)
{
    auto prototype = std::make_unique<ExtensionPointer>("default", nullptr);
    prototype->setInterfaceId(array.getInterfaceId());
    return prototype;
}

/// The index of the first element that points at the extension, or the number of elements.
inline std::size_t indexOf(ExtensionPointers const& array, QvExtension const* extension)
{
    auto const& items = array.items();
    auto const item =
        std::find_if(items.begin(), items.end(), [&](auto const* field) { return field->getValue() == extension; });
    return static_cast<std::size_t>(item - items.begin());
}

} // namespace QvSim
