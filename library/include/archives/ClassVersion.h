#pragma once

#include <boost/mpl/int.hpp>
#include <boost/mpl/integral_c_tag.hpp>
#include <boost/serialization/version.hpp>

/// Gives a class its version in files, usually a date such as 620160428. Boost's own macro refuses numbers above 255.
/// Use this one outside of any namespace, where every source file that archives the class sees it.
#define QV_CLASS_VERSION(Type, Version)                                                                                \
    template <>                                                                                                        \
    struct boost::serialization::version<Type>                                                                         \
    {                                                                                                                  \
        typedef boost::mpl::integral_c_tag tag;                                                                        \
        typedef boost::mpl::int_<Version> type;                                                                        \
        static constexpr int value = Version;                                                                          \
    };
