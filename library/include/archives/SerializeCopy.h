#pragma once

#include <boost/archive/detail/oserializer.hpp>
#include <boost/serialization/level.hpp>
#include <boost/serialization/nvp.hpp>
#include <boost/serialization/singleton.hpp>

#include <type_traits>

namespace QvPersistence {

/// Whether archives know objects of the class again by their address. For most classes they do as soon as any code in
/// the process, be it never called, can save such an object through a pointer.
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

/// Stores a value that is about to end, such as a local variable. The next one may get its address: an archive that
/// tracks the class would take both for one object, and lose the second value. What it writes lives as long as the
/// archive then.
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
