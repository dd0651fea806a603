#pragma once

#include <boost/serialization/level_enum.hpp>
#include <boost/serialization/serialization.hpp>
#include <boost/serialization/tracking_enum.hpp>
#include <boost/serialization/traits.hpp>
#include <boost/serialization/version.hpp>

namespace boost::serialization {

/// Stores a value in full each time, although archives recognise objects of its class by their address and store them
/// once. For copies on the stack: two different ones may have the same address, one after the other.
template <class T>
struct NoTracking : traits<NoTracking<T>, object_class_info, track_never, version<T>::value>
{
    NoTracking() = default;

    explicit NoTracking(T const& value)
        : value(value)
    {
    }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version)
    {
        serialize_adl(archive, value, version);
    }

    T value{};
};

} // namespace boost::serialization
