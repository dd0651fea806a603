#pragma once

#include <boost/archive/detail/register_archive.hpp>

// The library's headers register its own XML archives, for which every stored class would have to be built as well.
#pragma push_macro("BOOST_SERIALIZATION_REGISTER_ARCHIVE")
#undef BOOST_SERIALIZATION_REGISTER_ARCHIVE
#define BOOST_SERIALIZATION_REGISTER_ARCHIVE(Archive)

#include <boost/archive/xml_iarchive.hpp>
#include <boost/archive/xml_oarchive.hpp>

#pragma pop_macro("BOOST_SERIALIZATION_REGISTER_ARCHIVE")
