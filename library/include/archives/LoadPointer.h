#pragma once

#include "archives/LoadedObjects.h"

#include <boost/archive/detail/iserializer.hpp>
#include <boost/serialization/singleton.hpp>
#include <boost/serialization/type_info_implementation.hpp>

namespace QvPersistence {

/// Reads a pointer as Boost does, but refuses an object that is no T, and changes `pointer` only when everything has
/// succeeded.
template <class Archive, class T>
void loadPointer(Archive& archive, T*& pointer)
{
    using Boost = boost::archive::detail::load_pointer_type<Archive>;
    using Type = typename boost::serialization::type_info_implementation<T>::type;
    Boost::check_load(pointer);
    auto const& type = boost::serialization::singleton<Type>::get_const_instance();
    auto const* const declared = Boost::register_type(archive, pointer);
    LoadedObjects& objects = archive.getLoadedObjects();
    LoadedObjects::Target const target = objects.loadPointer(archive, declared, &Boost::find, &type);
    pointer = static_cast<T*>(target.object);
    if (target.isNew) {
        objects.getOwningPointers().push_back(&pointer);
    }
}

} // namespace QvPersistence
