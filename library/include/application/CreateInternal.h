#pragma once

#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvSmartInterface.h"

#include <type_traits>

namespace QvSim {

/// Makes one of the application's own modules or services on a node of its own. Modules start with the default
/// priorities.
template <class T>
QvSmartInterface<T> createInternal()
{
    auto const attachTo = [](auto const& node) {
        auto* const service = new T(node.get());
        service->setFactoryKey(T::kInternalFactoryKey);
        return QvSmartInterface<T>(service);
    };
    if constexpr (std::is_base_of_v<ISimulatorModule, T>) {
        constexpr auto kPriority = QvSimulatorModule::kDefaultPriority;
        return attachTo(Qv::QvSmartPtr<QvSimulatorModule>(new QvSimulatorModule(kPriority, kPriority, kPriority)));
    } else {
        return attachTo(Qv::QvSmartPtr<QvExtension>(new QvExtension));
    }
}

} // namespace QvSim
