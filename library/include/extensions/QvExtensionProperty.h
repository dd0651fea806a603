#pragma once

#include "Qv/QvArray.h"
#include "extensions/QvFactoryKey.h"

#include <cstdint>
#include <string>

namespace QvSim {

/// Named properties of extension types, each an integer or a text: set and read by plug-ins and hosts, also for types
/// that are not registered. A property belongs to the uuid of its key.
///
/// One store for the process, without a lock: nobody may read or set properties while another thread sets them.
class QvExtensionProperty
{
public:
    QvExtensionProperty() = delete;

    /// The value, or the default when there is no such property or it is of the other kind.
    static std::int32_t getFactoryProperty(QvFactoryKey const& key, std::string const& name, std::int32_t defaultValue);
    static std::string getFactoryProperty(
        QvFactoryKey const& key, std::string const& name, std::string const& defaultValue);

    /// Sets the property, whatever kind it had. True when it existed already.
    static bool setFactoryProperty(QvFactoryKey const& key, std::string const& name, std::int32_t value);
    static bool setFactoryProperty(QvFactoryKey const& key, std::string const& name, std::string const& value);

    /// The types whose integer property of that name has a bit of the mask, in the order in which they were set.
    static Qv::QvArray<QvFactoryKey> getFactories(std::string const& name, std::int32_t mask);

    /// The keys without those whose property of that name has no bit of the mask. Keys without the property stay.
    static Qv::QvArray<QvFactoryKey> filterFactories(
        Qv::QvArray<QvFactoryKey> const& keys, std::string const& name, std::int32_t mask);

    enum _Kind : std::int32_t
    {
        kIntegerProperty = 0,
        kTextProperty = 1
    };

    struct _Property
    {
        QvFactoryKey key;
        std::string name;
        _Kind kind = kIntegerProperty;
        std::int32_t integerValue = 0;
        std::string textValue;
    };

    static Qv::QvArray<_Property>& _getProperties();
};

} // namespace QvSim
