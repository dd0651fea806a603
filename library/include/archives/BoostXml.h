#pragma once

#include <boost/archive/detail/register_archive.hpp>

// Boost's headers register Boost's own XML archives, and every stored class would then be compiled for these, too.
#pragma push_macro("BOOST_SERIALIZATION_REGISTER_ARCHIVE")
#undef BOOST_SERIALIZATION_REGISTER_ARCHIVE
#define BOOST_SERIALIZATION_REGISTER_ARCHIVE(Archive)

#include <boost/archive/xml_iarchive.hpp>
#include <boost/archive/xml_oarchive.hpp>

#pragma pop_macro("BOOST_SERIALIZATION_REGISTER_ARCHIVE")
