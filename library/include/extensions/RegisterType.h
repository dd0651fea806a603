#pragma once

#include "application/QvSimulatorModule.h"
#include "extensions/QvExtensionFactory.h"
#include "objects/QvObject.h"

#include <memory>
#include <type_traits>
#include <typeinfo>

namespace QvSim {

/// Registers a type of content with the factory: a plug-in calls it for each of its types while it is initialised, and
/// does nothing else then (see QvPlugin.h). Node is QvExtension, QvObject or QvSimulatorModule; the implementation is
/// made from a pointer to it.
///
/// False when the type is registered already.
template <class Node, class Implementation>
bool registerType(QvFactoryKey const& key)
{
    constexpr auto type = std::is_base_of_v<QvSimulatorModule, Node> ? QvExtensionFactory::kSimulatorModule
                          : std::is_base_of_v<QvObject, Node>        ? QvExtensionFactory::kObject
                                                                     : QvExtensionFactory::kExtension;
    auto const create = [](QvFactoryKey const& registeredKey) -> QvExtension* {
        // The node is deleted when the implementation's constructor throws.
        auto node = std::make_unique<Node>();
        // The key gives the node its name, which the constructor may read.
        node->_setCreationKey(registeredKey);
        new Implementation(node.get());
        return node.release();
    };
    auto const initialize = [](QvExtension* extension, QvFactoryKey const&) {
        if (auto* const node = dynamic_cast<Node*>(extension)) {
            new Implementation(node);
        }
    };
    return QvExtensionFactory::_registerType(key, create, initialize, type, typeid(Implementation));
}

} // namespace QvSim
