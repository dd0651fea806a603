/*
 * Checks that the deprecated long fields read numbers from older documents and still write their
 * own form. To get an older document, read writes the field as XML, then exchanges the version and
 * the members behind the common part. Through expectRead, a table of such members is compared with
 * the value and range they should give.
 */
#include "QvData/DeprecatedField.h"

#include "QvData/Container.h"
#include "StoredForms.h"
#include "archives/FieldStorage.h"

#include <gmock/gmock.h>

#include <sstream>

using namespace QvData;
using boost::serialization::make_nvp;
using testing::EndsWith;

namespace {

// The archive is a temporary, so it is finished before the text is taken. Without line breaks and
// tabs the result can be searched and compared as one line.
template <class FieldType>
std::string toXml(FieldType const& field)
{
    std::ostringstream stream;
    QvPersistence::XmlOutArchive(stream, 0, boost::archive::no_header) << make_nvp("v", field);
    std::string xml = stream.str();
    std::erase_if(xml, [](char c) { return c == '\n' || c == '\t'; });
    return xml;
}

/// Reads a field with these members behind the common part.
template <class FieldType>
void read(FieldType& field, unsigned int version, std::string const& members)
{
    // The field must be written with version 620170120 and a value element. If either were
    // missing, find would return npos and replace would throw.
    std::string xml = toXml(field);
    xml.replace(xml.find("620170120"), 9, std::to_string(version));
    std::size_t const start = xml.find("<value>");
    xml.replace(start, xml.find("</v>") - start, members);
    std::istringstream stream(xml);
    QvPersistence::XmlInArchive(stream, 0, boost::archive::no_header) >> make_nvp("v", field);
}

// Equal limits mean that no range is expected. The numbers are converted to the field's type, so
// -2 stands for 4294967294 in an unsigned field.
struct Case
{
    unsigned int version;
    char const* members;
    int value;
    /// The valid range, when the field has one.
    int minimum;
    int maximum;
};

template <class FieldType>
void expectRead(std::initializer_list<Case> cases)
{
    for (Case const& c : cases) {
        SCOPED_TRACE(c.members);
        FieldType field("f", nullptr);
        read(field, c.version, c.members);
        decltype(field.getValue()) minimum = 0;
        decltype(field.getValue()) maximum = 0;
        EXPECT_EQ(field.getValue(), static_cast<decltype(minimum)>(c.value));
        EXPECT_EQ(field.getValidRange(minimum, maximum), c.minimum != c.maximum);
        EXPECT_EQ(minimum, static_cast<decltype(minimum)>(c.minimum));
        EXPECT_EQ(maximum, static_cast<decltype(minimum)>(c.maximum));
    }
}

TEST(DeprecatedFieldStorage, TheLowBitsOfOldNumbersAreRead)
{
    // Only the low 32 bits count, so 4294967297 is read as 1. A value of 20 is limited to the
    // maximum 10, but a range from 5 to 3 is dropped and leaves 20 as it is.
    expectRead<DeprecatedLongField>({
        {620131126, "<value>4294967297</value><forceObservers>0</forceObservers>", 1, 0, 0},
        {620131127, "<value>-1</value><forceObservers>1</forceObservers><Has_Range>0</Has_Range>", -1, 0, 0},
        {620140717, "<value>20</value><Has_Range>1</Has_Range><Minimum>0</Minimum><Maximum>10</Maximum>", 10, 0, 10},
        {620170120, "<value>20</value><Has_Range>1</Has_Range><Minimum>5</Minimum><Maximum>3</Maximum>", 20, 0, 0},
    });
    expectRead<DeprecatedUnsignedLongField>({
        {620170120, "<value>4294967301</value><Has_Range>0</Has_Range>", 5, 0, 0},
        {620170120,
            "<value>4294967295</value><Has_Range>1</Has_Range><Minimum>1</Minimum><Maximum>4294967294</Maximum>", -2, 1,
            -2},
    });
}

TEST(DeprecatedFieldStorage, FieldsAreWrittenAsTheyWere)
{
    DeprecatedLongField field(-3, "f", nullptr);
    field.setValidRange(-5, 5);
    EXPECT_THAT(toXml(field),
        EndsWith("<value>-3</value><Has_Range>1</Has_Range><Minimum>-5</Minimum><Maximum>5</Maximum></v>"));

    Container container("c", nullptr);
    (new DeprecatedUnsignedLongField(4294967295u, "u", &container))->_setDeletable(true);
    std::stringstream stream;
    QvPersistence::BinaryOutArchive(stream, 0) << make_nvp("v", container);
    Container copy;
    QvPersistence::BinaryInArchive(stream, 0) >> make_nvp("v", copy);
    // The copy began empty, so reading had to create the field. The cast throws if it has another
    // type.
    auto const& read = dynamic_cast<DeprecatedUnsignedLongField const&>(copy["u"]);
    EXPECT_EQ(read.getValue(), 4294967295u);
}

} // namespace
