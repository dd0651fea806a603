/*
 * Checks the XML archives by comparing the exact text of small objects and numbers, by reading
 * written values back, and by feeding them failing streams, a bad header and wrong names. Most
 * tests write to a string stream and compare or reread it. The archives sit in blocks of their own
 * or are temporaries where their destructors matter, since the closing root tag has to be in the
 * stream before the text is compared.
 */
#include "Toys.h"

#include <boost/archive/xml_archive_exception.hpp>
#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <sstream>
#include <string>

namespace {

using boost::serialization::make_nvp;
using QvPersistence::XmlInArchive;
using QvPersistence::XmlOutArchive;

std::string const kPrologue = "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\" ?>\n"
                              "<!DOCTYPE boost_serialization>\n"
                              "<boost_serialization signature=\"serialization::archive\" version=\"14\">\n";

TEST(XmlArchiveTest, WritesObjectsAsElements)
{
    Box box;
    box.name = "a<b";
    auto ball = std::make_unique<Ball>();
    ball->name = "red";
    ball->size = 7;
    // The box points to itself, so the holder must come out as a reference to object _0 instead of
    // a second element with the same content.
    box.holder = &box;
    box.toys.push_back(std::move(ball));
    std::ostringstream stream;
    {
        XmlOutArchive archive(stream, 0, 0);
        archive << make_nvp("box", static_cast<Box const&>(box));
    }
    EXPECT_EQ(stream.str(), kPrologue + R"(<box class_id="0" tracking_level="1" version="0" object_id="_0">
	<Toy class_id="1" tracking_level="0" version="0">
		<name>a&lt;b</name>
	</Toy>
	<toys class_id="2" tracking_level="0" version="0">
		<size>1</size>
		<item class_id="3" class_name="Toys::Ball" tracking_level="1" version="620160428" object_id="_1">
			<Toy>
				<name>red</name>
			</Toy>
			<size>7</size>
		</item>
	</toys>
	<holder class_id_reference="0" object_id_reference="_0"></holder>
</box>
</boost_serialization>

)");
}

TEST(XmlArchiveTest, WritesNumbersThatReadBack)
{
    // JSON-like gaps exist here too: the text has no form for NaN or infinity, so the writer puts
    // the largest finite number with the sign kept. Finite doubles get 17 digits after the point
    // and floats 9, enough to give back the same value: 0.1 becomes 1.00000000000000006e-01.
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    struct Case
    {
        double value;
        char const* text;
    };
    for (auto const& [value, text] : std::initializer_list<Case>{
             {0.1, "1.00000000000000006e-01"},
             {1.0, "1.00000000000000000e+00"},
             {std::numeric_limits<double>::quiet_NaN(), "1.79769313486231571e+308"},
             {kInfinity, "1.79769313486231571e+308"},
             {-kInfinity, "-1.79769313486231571e+308"},
         }) {
        std::stringstream stream;
        XmlOutArchive(stream, 0, boost::archive::no_header) << make_nvp("x", value);
        EXPECT_EQ(stream.str(), "<x>" + std::string(text) + "</x>\n\n");
        double readBack = 0;
        XmlInArchive(stream, 0, boost::archive::no_header) >> make_nvp("x", readBack);
        // For the values that are not finite the expected number is built from the sign alone, so
        // minus infinity has to come back as the lowest finite double.
        EXPECT_EQ(readBack, std::isfinite(value) ? value : std::copysign(std::numeric_limits<double>::max(), value));
    }
    std::ostringstream floats;
    for (float const value : {0.1f, 1.5f, -std::numeric_limits<float>::infinity()}) {
        XmlOutArchive(floats, 0, boost::archive::no_header) << make_nvp("x", value);
    }
    EXPECT_EQ(floats.str(), "<x>1.000000015e-01</x>\n\n<x>1.500000000e+00</x>\n\n<x>-3.402823466e+38</x>\n\n");
}

TEST(XmlArchiveTest, KeepsEveryCharacterOfATextThatXmlCanHold)
{
    // Holds each of the 256 byte values once, with zero and the control characters among them.
    std::string every;
    for (int character = 0; character < 256; ++character) {
        every += static_cast<char>(character);
    }
    for (std::string const& text : {every, std::string(), std::string("  \n"), std::string("</x>")}) {
        std::stringstream stream;
        XmlOutArchive(stream, 0, 0) << make_nvp("x", text);
        // Starts with other content, so that an empty text proves that reading replaces the
        // string.
        std::string readBack = "old";
        XmlInArchive(stream, 0, 0) >> make_nvp("x", readBack);
        EXPECT_EQ(readBack, text);
    }
}

/// Boost's own archives end the process here, because their destructors still write or read.
TEST(XmlArchiveTest, SurvivesStreamsThatFail)
{
    int value = 5;
    std::ostringstream out;
    {
        XmlOutArchive archive(out, 0, 0);
        // The stream fails while the archive is alive, so both the write and the destructor at the
        // end of the block meet the failure. The destructor must not throw, as that would end the
        // process.
        out.setstate(std::ios::failbit);
        EXPECT_THROW(archive << make_nvp("x", value), boost::archive::archive_exception);
    }
    // The closing root tag is left out, so the input archive's destructor finds the text at its
    // end.
    std::istringstream in(kPrologue + "<x>6</x>");
    {
        XmlInArchive archive(in, 0, 0);
        archive >> make_nvp("x", value);
    }
    EXPECT_EQ(value, 6);
}

TEST(XmlArchiveTest, RefusesAHeaderThatTheLibraryCannotHold)
{
    std::string header = kPrologue;
    // Boost keeps the library version in 16 bits, which end at 65535, so 147777 would be cut to
    // another number if it were accepted.
    header.replace(header.find("\"14\""), 4, "\"147777\"");
    std::istringstream stream(header);
    EXPECT_THROW(XmlInArchive(stream, 0, 0), boost::archive::archive_exception);
}

TEST(XmlArchiveTest, RefusesWrongNames)
{
    int value = 5;
    std::ostringstream out;
    XmlOutArchive outArchive(out, 0, 0);
    // The colons make this name unfit for a tag, and the writer has to say so instead of writing
    // it.
    EXPECT_THROW(outArchive << make_nvp("Qv::x", value), boost::archive::xml_archive_exception);

    std::istringstream in(kPrologue + "<x><a>6</a></x>");
    XmlInArchive inArchive(in, 0, 0);
    struct Outer
    {
        // The outer name x matches. The element inside is called a in the text and b here, so the
        // refusal comes from a nested name.
        void serialize(XmlInArchive& archive, unsigned int)
        {
            int inner;
            archive >> make_nvp("b", inner);
        }
    } outer;
    EXPECT_THROW(inArchive >> make_nvp("x", outer), boost::archive::archive_exception);
}

} // namespace
