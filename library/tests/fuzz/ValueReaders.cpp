#include "FuzzTarget.h"
#include "archives/ContentIDStorage.h"
#include "archives/Storable.h"

#include <sstream>

namespace {

/// One of every plain value that files hold.
struct Values
{
    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        using boost::serialization::make_nvp;
        archive& make_nvp("box", box);
        archive& make_nvp("transform", transform);
        archive& make_nvp("color", color);
        archive& make_nvp("id", id);
        archive& make_nvp("fileName", fileName);
        archive& make_nvp("gear", gear);
        archive& make_nvp("uuid", uuid);
        archive& make_nvp("content", content);
        archive& make_nvp("texts", texts);
    }

    QvMath::BoundingBoxT<double> box;
    Qv::QvTransform transform;
    Qv::QvColor color;
    Qv::QvID id = "speed";
    Qv::QvString<512> fileName = "/tmp/a.png";
    Qv::QvEnum gear;
    QvSim::QvUuid uuid = QvSim::QvUuid::NullUuid();
    QvSim::QvContentReference content;
    Qv::QvArray<std::string> texts{"a", "b"};
};

template <class Archive, class Stream, class... Arguments>
void transfer(Stream& stream, Values& values, Arguments... arguments)
{
    Archive archive(stream, 0, arguments...);
    archive.setCurrentPath("/tmp/scene");
    archive& boost::serialization::make_nvp("values", values);
}

template <class OutArchive, class... Arguments>
std::vector<std::string> write(Arguments... arguments)
{
    auto const inner = QvSim::QvContentID::createFromWords(1, 2);
    Values values;
    values.content = QvSim::QvContentID::createFromParentInstance(inner, inner);
    std::ostringstream stream;
    transfer<OutArchive>(stream, values, arguments...);
    return {stream.str()};
}

template <class InArchive, class... Arguments>
void read(std::string const& input, Arguments... arguments)
{
    std::istringstream stream(input);
    Values values;
    transfer<InArchive>(stream, values, arguments...);
}

FuzzTarget const sBinary(
    "binaryValues", [] { return write<QvPersistence::BinaryOutArchive>(); },
    [](std::string const& input) { read<QvPersistence::BinaryInArchive>(input); });

FuzzTarget const sXml(
    "xmlValues", [] { return write<QvPersistence::XmlOutArchive>(0u); },
    [](std::string const& input) { read<QvPersistence::XmlInArchive>(input, 0u); });

FuzzTarget const sJson(
    "jsonValues", [] { return write<boost::archive::json_oarchive>(); },
    [](std::string const& input) { read<boost::archive::json_iarchive>(input); });

} // namespace
