#pragma once

#include "archives/SavedObjects.h"

#include <boost/archive/detail/archive_serializer_map.hpp>
#include <boost/archive/detail/oserializer.hpp>
#include <boost/serialization/singleton.hpp>
#include <boost/serialization/type_info_implementation.hpp>

#include <type_traits>

namespace QvPersistence {

/// Writes a pointer as Boost does. Boost searches its tables for the class of every object; here the search is made
/// once for each class.
template <class Archive, class T>
void savePointer(Archive& archive, T* pointer)
{
    using Boost = boost::archive::detail::save_pointer_type<Archive>;
    // For any other declared type Boost has to do something each time.
    if constexpr (std::is_abstract_v<T>) {
        using Type = typename boost::serialization::type_info_implementation<std::remove_const_t<T>>::type;
        using Classes = boost::archive::detail::archive_serializer_map<Archive>;
        if (pointer) {
            SavedObjects& objects = archive.getSavedObjects();
            std::type_info const& type = typeid(*pointer);
            if (auto const* const known = objects.findPointerClass(typeid(T), type)) {
                archive.save_pointer(dynamic_cast<void const*>(pointer), known);
                return;
            }
            Boost::invoke(archive, pointer);
            auto const* const stored =
                boost::serialization::singleton<Type>::get_const_instance().get_derived_extended_type_info(*pointer);
            objects.rememberPointerClass(typeid(T), type,
                *static_cast<SavedObjects::PointerClass const*>(
                    boost::serialization::singleton<Classes>::get_const_instance().find(*stored)));
            return;
        }
    }
    Boost::invoke(archive, pointer);
}

} // namespace QvPersistence
