#pragma once

#include <cstddef>
#include <set>
#include <utility>

namespace QvSim {

class QvExtension;

} // namespace QvSim

namespace QvContent {

class ConfigurationContainer;

/// The references of one configuration by their extensions: a configuration may have thousands. Each reference keeps
/// its own entry up to date, also while its observers are not called.
struct ReferenceIndex
{
    std::set<std::pair<QvSim::QvExtension const*, ConfigurationContainer const*>> references;
    /// The number of references to other configurations.
    std::size_t configurationCount = 0;
    /// The number of references that lack fields of their extension, see ConfigurationContainer::lacksFields().
    std::size_t incompleteCount = 0;
};

} // namespace QvContent
