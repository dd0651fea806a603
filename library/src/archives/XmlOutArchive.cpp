#include "archives/XmlOutArchive.h"

#include "BoostHeader.h"
#include "NestedObject.h"

#include <boost/archive/impl/archive_serializer_map.ipp>
#include <boost/archive/impl/basic_xml_oarchive.ipp>
#include <boost/archive/impl/xml_oarchive_impl.ipp>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <exception>
#include <limits>
#include <locale>

template class boost::archive::detail::archive_serializer_map<QvPersistence::XmlOutArchive>;
template class boost::archive::basic_xml_oarchive<QvPersistence::XmlOutArchive>;
template class boost::archive::xml_oarchive_impl<QvPersistence::XmlOutArchive>;

namespace QvPersistence {

namespace {

/// Readers cannot read infinity or NaN.
template <class Real>
Real makeFinite(Real value)
{
    constexpr Real kGreatest = std::numeric_limits<Real>::max();
    return std::isnan(value) ? kGreatest : std::clamp(value, -kGreatest, kGreatest);
}

} // namespace

// Boost's destructor writes the closing tag even to a stream that has failed, and its exception would end the process.
// So Boost is told that there is no header, and this class writes header and closing tag itself.
XmlOutArchive::XmlOutArchive(std::ostream& stream, unsigned int flags, unsigned int boostFlags)
    : QvArchive(flags)
    , Base(stream, boostFlags | boost::archive::no_header)
    , m_hasHeader((boostFlags & boost::archive::no_header) == 0)
    , m_exceptions(std::uncaught_exceptions())
{
    // Boost gives the stream its own locale back at the end.
    os.imbue(std::locale::classic());
    if (m_hasHeader) {
        put("<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\" ?>\n");
        put("<!DOCTYPE boost_serialization>\n");
        put("<boost_serialization");
        write_attribute("signature", kBoostSignature);
        write_attribute("version", kBoostVersion);
        put(">\n");
    }
}

XmlOutArchive::~XmlOutArchive()
{
    if (m_hasHeader && os.good() && std::uncaught_exceptions() == m_exceptions) {
        put("</boost_serialization>\n");
    }
}

void XmlOutArchive::save(double value)
{
    writeNumber(makeFinite(value), 17);
}

void XmlOutArchive::save(float value)
{
    writeNumber(makeFinite(value), 9);
}

void XmlOutArchive::save_object(void const* object, boost::archive::detail::basic_oserializer const& serializer)
{
    NestedObject const deeper(m_depth);
    Base::save_object(object, serializer);
}

void XmlOutArchive::writeNumber(double value, int precision)
{
    if (os.fail()) {
        throw boost::archive::archive_exception(boost::archive::archive_exception::output_stream_error);
    }
    char text[32];
    char const* const end =
        std::to_chars(std::begin(text), std::end(text), value, std::chars_format::scientific, precision).ptr;
    os.write(text, end - text);
}

} // namespace QvPersistence
