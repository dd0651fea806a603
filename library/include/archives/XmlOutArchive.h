#pragma once

#include "archives/BoostQv.h"
#include "archives/BoostXml.h"
#include "archives/QvArchive.h"

#include <iosfwd>

namespace QvPersistence {

/// Writes the XML form of files: an element for every named value. Numbers that are not finite become the largest
/// finite ones, which readers understand. Borrows the stream; the destructor writes the end of the text.
class XmlOutArchive : public QvArchive, public boostQv::archive::xml_oarchive_impl<XmlOutArchive>
{
public:
    /// `boostFlags` are Boost's no_header, no_codecvt and no_xml_tag_checking.
    XmlOutArchive(std::ostream& stream, unsigned int flags, unsigned int boostFlags);
    ~XmlOutArchive() override;

    // What Boost requires of an archive. Callers use operator<< and operator&.

    template <class T>
    void save(T const& value)
    {
        Base::save(value);
    }

    void save(double value);
    void save(float value);

    void save_object(void const* object, boostQv::archive::detail::basic_oserializer const& serializer);

private:
    using Base = boostQv::archive::xml_oarchive_impl<XmlOutArchive>;

    void writeNumber(double value, int precision);

    bool m_hasHeader;
    int m_exceptions;
    int m_depth = 0;
};

} // namespace QvPersistence
