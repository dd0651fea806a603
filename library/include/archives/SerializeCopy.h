#pragma once

#include <boost/archive/detail/oserializer.hpp>
#include <boost/serialization/level.hpp>
#include <boost/serialization/nvp.hpp>
#include <boost/serialization/singleton.hpp>

#include <type_traits>

namespace QvPersistence {

/// True when archives recognise objects of the class by their address and store them once. For most classes that is so
/// as soon as any code in the process, even if never called, can save such an object through a pointer.
template <class Archive, class T>
bool isTracked()
{
    if constexpr (boost::serialization::implementation_level<T>::value != boost::serialization::primitive_type) {
        constexpr unsigned int kNoFlags = 0; // No class looks at them.
        using Serializer = boost::archive::detail::oserializer<Archive, T>;
        return boost::serialization::singleton<Serializer>::get_const_instance().tracking(kNoFlags);
    }
    return false;
}

/// Stores a value that is about to end, such as a local variable. The next local variable may get the same address: an
/// archive that tracks the class would take both for one object, and lose the second value. So it writes a copy, which
/// lives as long as the archive.
template <class Archive, class T>
void serializeCopy(Archive& archive, char const* name, T& value)
{
    if constexpr (Archive::is_saving::value) {
        if (isTracked<Archive, std::remove_const_t<T>>()) {
            archive << boost::serialization::make_nvp(name, archive.keep(value));
            return;
        }
    }
    archive& boost::serialization::make_nvp(name, value);
}

} // namespace QvPersistence
