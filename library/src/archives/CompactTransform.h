#pragma once

#include "NumbersIn.h"
#include "Qv/QvTransform.h"

#include <boost/archive/detail/basic_serializer.hpp>
#include <boost/serialization/singleton.hpp>
#include <boost/serialization/type_info_implementation.hpp>

#include <cmath>

/// What both binary archives know of transforms: their compact form keeps translation and rotation only.
namespace QvPersistence {

inline bool isTransform(boost::archive::detail::basic_serializer const& serializer)
{
    using Type = boost::serialization::type_info_implementation<Qv::QvTransform>::type;
    return serializer.get_eti() == boost::serialization::singleton<Type>::get_const_instance();
}

/// The last number of each column is not checked: it is not stored.
inline bool isFinite(Qv::QvTransform const& transform)
{
    int index = 0;
    for (double const number : numbersIn(transform)) {
        if (index++ % 4 != 3 && !std::isfinite(number)) {
            return false;
        }
    }
    return true;
}

} // namespace QvPersistence
