/*
 * Feeds arbitrary input to the readers of data fields in binary, XML and JSON form. write produces
 * one seed per group of field kinds, and read loads an input into a container, lets the file
 * finish its callbacks and passes the result to use, which copies, compares and saves it. Fields
 * are loaded either through a pointer, where the archive creates the container, or into a
 * container that exists already. Only JSON is run in both ways.
 */
#include "FuzzTarget.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DeprecatedField.h"
#include "QvData/ExtensionFieldArray.h"
#include "QvData/FieldArray.h"
#include "QvData/FilenameField.h"
#include "QvData/Proxy.h"
#include "QvData/Vector.h"
#include "archives/FileStackHelper.h"
#include "archives/LoadedPointers.h"
#include "archives/Storable.h"
#include "files/QvFile.h"
#include "objects/QvObject.h"

#include <memory>
#include <sstream>

namespace {

using namespace QvData;
using boost::serialization::make_nvp;

/// Deletable, as fields that a file brings: others are not stored.
template <class FieldType>
FieldType& add(Container& container, char const* id)
{
    auto* const field = new FieldType(id, &container);
    field->_setDeletable(true);
    return *field;
}

void addNumbers(Container& container)
{
    // Range and visibility are set so that the seed also covers attributes besides the value.
    auto& speed = add<Field<double>>(container, "a");
    speed.setValidRange(0, 300);
    speed.setVisible(false);
    add<Field<unsigned int>>(container, "b");
    add<Field<QvMath::Vector3T<double>>>(container, "c").setValidRange({}, {1, 1, 1});
    add<Field<Qv::QvTransform>>(container, "d");
}

void addTexts(Container& container)
{
    add<Field<std::string>>(container, "a") = "text";
    add<Field<Qv::QvString<512>>>(container, "b") = "/tmp/a.png";
    add<Field<Qv::QvEnum>>(container, "c");
    add<Field<Qv::QvColor>>(container, "d").setDescription("d");
    add<Container>(container, "e").addField("f", Types::kBooleanType);
}

void addSequences(Container& container)
{
    // Sequences get a length above zero, as empty ones would leave the reading of elements out of
    // the seeds.
    add<FieldArray<Field<int>>>(container, "a").resize(2);
    // The element is itself a container and gets its field at run time, so a reader has to create
    // that field from the file.
    add<FieldArray<Container>>(container, "b").add().addField("c", Types::kShortType);
    add<Vector<int>>(container, "d").resize(3);
    add<Vector<std::string>>(container, "e").resize(2);
    add<Vector<QvMath::Vector3T<double>>>(container, "f").resize(2);
}

void addPointers(Container& container)
{
    add<Field<QvSim::QvExtension*>>(container, "a").setInterfaceId("I");
    add<FieldArray<Field<QvSim::QvExtension*>>>(container, "b").resize(1);
}

/// Not for JSON, which has no form for these two fields.
void addLinks(Container& container)
{
    // Built by hand because the constructor also takes a type, which the helper add does not pass.
    auto* const proxy = new Proxy("a", Types::kIntegerType, &container);
    proxy->_setDeletable(true);
    proxy->addLink(QvSim::QvContentReference(), "Inputs.b");
    add<DeprecatedLongField>(container, "c");
}

/// Short seeds, each with a few kinds of fields.
template <class OutArchive, class... Arguments>
std::vector<std::string> write(bool withPointers, Arguments... arguments)
{
    std::vector<std::string> seeds;
    constexpr bool isJson = std::is_same_v<OutArchive, boost::archive::json_oarchive>;
    for (auto const& addFields : {&addNumbers, &addTexts, &addSequences, &addPointers, &addLinks}) {
        // JSON thus gets four seeds and the other formats five.
        if (isJson && addFields == &addLinks) {
            continue;
        }
        Container fields("f", nullptr);
        // Matches the field that read declares beforehand when it loads by value.
        add<Field<int>>(fields, "number");
        addFields(fields);
        std::ostringstream stream;
        {
            // The block ends the archive before the text of the stream is taken.
            OutArchive archive(stream, 0, arguments...);
            // Only the JSON archive has this method, so the call must not be compiled for the
            // others.
            if constexpr (isJson) {
                archive.enableBoostPointerTracking(withPointers);
            }
            // A pointer to the base class makes the archive store the actual type, which the
            // reader needs to create the object.
            FieldBase* const pointer = &fields;
            if (withPointers) {
                archive << make_nvp("fields", pointer);
            } else {
                archive << make_nvp("fields", fields);
            }
        }
        seeds.push_back(stream.str());
    }
    return seeds;
}

/// What a program does with content that it has loaded.
void use(FieldBase& field)
{
    // The copy has no parent container, so the pointer here is its owner.
    std::unique_ptr<FieldBase> const copy(field.clone(nullptr));
    // The result does not matter: the fields are run through the operation just to see whether it
    // copes with them.
    field.isEqual(*copy);
    copy->copyValue(field);
    std::ostringstream stream;
    // Written in binary whatever format the input had, and the output is discarded.
    QvPersistence::BinaryOutArchive archive(stream, 0);
    FieldBase* const pointer = copy.get();
    archive << pointer;
}

template <class InArchive, class... Arguments>
void read(std::string const& input, bool withPointers, Arguments... arguments)
{
    std::istringstream stream(input);
    InArchive archive(stream, 0, arguments...);
    if constexpr (std::is_same_v<InArchive, boost::archive::json_iarchive>) {
        archive.enableBoostPointerTracking(withPointers);
    }
    Qv::QvSmartPtr<QvPersistence::QvFile> const file(new QvPersistence::QvFile);
    // Makes the file available to what is being read. It is declared after the file and so goes
    // before it.
    QvPersistence::FileStackHelper const inProgress(archive, file.get());
    if (withPointers) {
        auto const fields = QvPersistence::loadOwned<FieldBase>(archive, "fields");
        // Runs what was put off during the read, so it has to come after the read and before the
        // fields are used.
        file->processCallbacks();
        // An input may hold a null pointer, which leaves nothing to use.
        if (fields) {
            use(*fields);
        }
    } else {
        Container fields("f", nullptr);
        // number exists before the read, so the stored value meets a declared field, while the
        // other fields of the input have no counterpart yet.
        Field<int> const declared("number", &fields);
        archive >> make_nvp("fields", fields);
        file->processCallbacks();
        use(fields);
    }
}

FuzzTarget const sBinary(
    "binaryFields", [] { return write<QvPersistence::BinaryOutArchive>(true); },
    [](std::string const& input) { read<QvPersistence::BinaryInArchive>(input, true); });

FuzzTarget const sXml(
    "xmlFields", [] { return write<QvPersistence::XmlOutArchive>(true, 0u); },
    [](std::string const& input) { read<QvPersistence::XmlInArchive>(input, true, 0u); });

FuzzTarget const sJson(
    "jsonFields", [] { return write<boost::archive::json_oarchive>(true); },
    [](std::string const& input) { read<boost::archive::json_iarchive>(input, true); });

// Loads by value and without pointer tracking, which takes the other branch in read.
FuzzTarget const sJsonValues(
    "jsonFieldValues", [] { return write<boost::archive::json_oarchive>(false); },
    [](std::string const& input) { read<boost::archive::json_iarchive>(input, false); });

} // namespace
