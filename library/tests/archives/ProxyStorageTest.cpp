/*
 * Checks that a proxy's links survive being written and read. A link goes into a file as a
 * reference to an extension and the path of a field in it, and is looked up again on reading, so
 * the copies find the very fields of the fixture's extension, which stays alive meanwhile. A link
 * that finds no field yet keeps its path and is resolved later.
 */
#include "QvData/Proxy.h"

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "StoredForms.h"
#include "archives/FieldStorage.h"
#include "archives/LoadedPointers.h"
#include "extensions/QvExtension.h"

#include <gmock/gmock.h>

#include <stdexcept>

using namespace QvData;
using boost::serialization::make_nvp;
using testing::HasSubstr;

namespace {

/// Proxies among the inputs of an extension, and a field that they link.
class ProxyStorageTest : public testing::Test
{
protected:
    // The field comes from new with its parent already given to its constructor; the tests never
    // delete it themselves.
    template <class T>
    static T& add(T* field)
    {
        field->_setDeletable(true);
        return *field;
    }

    Proxy& addProxy(char const* id) { return add(new Proxy(id, Types::kUnknownType, m_inputs)); }

    /// JSON has no form for proxies.
    template <class Write, class Read>
    static void throughBinaryAndXml(Write write, Read read)
    {
        // Both files are complete before either is read, since the read callbacks change the
        // fields around the proxies that are written. The function of the same name in
        // StoredForms.h, which this one hides, reads binary before it writes XML.
        std::stringstream binary;
        std::stringstream xml;
        {
            // The XML archive writes its closing tag when it is destroyed, hence the block.
            QvPersistence::BinaryOutArchive binaryArchive(binary, 0);
            write(binaryArchive);
            QvPersistence::XmlOutArchive xmlArchive(xml, 0, 0);
            write(xmlArchive);
        }
        QvPersistence::BinaryInArchive binaryArchive(binary, 0);
        read(binaryArchive);
        QvPersistence::XmlInArchive xmlArchive(xml, 0, 0);
        read(xmlArchive);
    }

    Qv::QvSmartPtr<QvSim::QvExtension> m_extension{new QvSim::QvExtension};
    // Order matters: the container comes from the extension, and the field needs the container.
    Container* m_inputs = m_extension->getInputContainer();
    Field<int>& m_field = add(new Field<int>("field", m_inputs));
};

TEST_F(ProxyStorageTest, FormIsFixed)
{
    m_extension->_setContentID(QvSim::QvContentID::createFromWords(1, 255));
    Proxy& proxy = addProxy("proxy");
    proxy.addLink(&m_field);
    proxy.addLink(m_extension, "Inputs.late");
    std::ostringstream stream;
    QvPersistence::XmlOutArchive(stream, 0, boost::archive::no_header) << make_nvp("v", proxy);
    std::string xml = stream.str();
    std::erase_if(xml, [](char c) { return c == '\n' || c == '\t'; });
    EXPECT_THAT(xml,
        HasSubstr(R"(</FieldBase><ProxyDataType>1</ProxyDataType><Links class_id="4" tracking_level="0" version="0">)"
                  R"(<size>2</size><item class_id="5" tracking_level="0" version="0">)"
                  R"(<Reference class_id="6" tracking_level="0" version="620141219">)"));
    EXPECT_THAT(xml, HasSubstr("</Reference><FieldPath>Inputs.field</FieldPath></item><item><Reference><ContentID>"));
    EXPECT_THAT(xml, HasSubstr("</Reference><FieldPath>Inputs.late</FieldPath></item></Links></v>"));
    EXPECT_THROW(toJson([&](auto& archive) { archive << make_nvp("v", proxy); }), std::runtime_error);
}

TEST_F(ProxyStorageTest, LinksFindTheirFields)
{
    Proxy& proxy = addProxy("proxy");
    proxy.addLink(&m_field);
    proxy.addLink(m_extension, "Inputs.late");
    // The link was made under the former name; it can lead to the field again only if the file
    // holds the present one.
    m_field.setID("renamed");
    throughBinaryAndXml(
        [&](auto& archive) {
            FieldBase* const pointer = &proxy;
            archive << make_nvp("v", pointer);
        },
        [&](auto& archive) {
            auto const read = QvPersistence::loadOwned<FieldBase>(archive, "v");
            auto* const copy = dynamic_cast<Proxy*>(read.get());
            ASSERT_TRUE(copy);
            EXPECT_EQ(copy->getProxyDataType(), Types::kIntegerType);
            ASSERT_EQ(copy->getLinks().size(), 2u);
            EXPECT_EQ(copy->getLinks()[0].getField(), &m_field);
            EXPECT_FALSE(copy->getLinks()[1].getField());

            int reports = 0;
            copy->addPropertyObserver([&](FieldBase const&) { ++reports; });
            add(new Field<int>("late", m_inputs));
            m_inputs->refreshObservers();
            EXPECT_EQ(copy->getLinks()[1].getField(), &(*m_inputs)["late"]);
            // One report is due when "late" appears and one when it goes. Removing it also lets
            // the XML pass start with the link unresolved, as the binary pass did.
            m_inputs->removeField("late");
            EXPECT_EQ(reports, 2);
        });
}

/// Links from a file replace the former ones. A file that would link proxies in a ring is refused a link: a value would
/// run through the ring without end.
TEST_F(ProxyStorageTest, FilesReplaceLinksAndFormNoRing)
{
    Proxy& first = addProxy("first");
    Proxy& second = addProxy("second");
    Qv::QvSmartPtr<QvSim::QvExtension> const other(new QvSim::QvExtension);
    // Its file would make second link to first, which links to second already. In another
    // extension the same link forms no ring, so it can be written.
    Proxy& source = add(new Proxy("second", Types::kUnknownType, other->getInputContainer()));
    first.addLink(&second);
    source.addLink(&first);
    throughBinaryAndXml([&](auto& archive) { archive << make_nvp("v", source); },
        [&](auto& archive) {
            // Each pass starts with one link to m_field, so a reader that added to the links
            // instead of replacing them would end with two.
            second.removeAllLinks();
            second.addLink(&m_field);
            archive >> make_nvp("v", second);
            ASSERT_EQ(second.getLinks().size(), 1u);
            EXPECT_EQ(second.getLinks()[0].getFieldPath(), "Inputs.first");
            EXPECT_FALSE(second.getLinks()[0].getField());
        });
}

} // namespace
