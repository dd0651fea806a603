/*
 * Times saving and loading of fields in binary, XML and JSON form, with plain objects in Boost's
 * binary archive as the measure. makeContainer(), makeArray() and makeVector() each supply a field
 * to store; write() and read() open the archive for a Form and pass it to a function, so one
 * save() and one load() serve all combinations. The streams are in memory: saving fills a new one
 * in each pass, while loading writes one ahead of the loop and rewinds it for each pass.
 */
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/Vector.h"
#include "archives/FieldStorage.h"
#include "archives/LoadedPointers.h"
#include "archives/Storable.h"

#include <benchmark/benchmark.h>
#include <boost/archive/binary_iarchive.hpp>
#include <boost/archive/binary_oarchive.hpp>
#include <boost/serialization/string.hpp>

#include <memory>
#include <sstream>
#include <string>
#include <vector>

/// A container with 100,000 fields in every kind of archive, beside Boost's own binary archive with plain objects that
/// hold the same values. The smaller ones show that no step grows faster than the number of fields.

/// The data that a file holds of each field, in a plain object.
class PlainBase
{
public:
    virtual ~PlainBase() = default;

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        // Boost's binary archives ignore the names and store the bare values, so the order of
        // these lines is the format, for saving and loading alike.
        archive& boost::serialization::make_nvp("name", name);
        archive& boost::serialization::make_nvp("dataType", dataType);
        archive& boost::serialization::make_nvp("isMinimal", isMinimal);
        archive& boost::serialization::make_nvp("dimension", dimension);
        archive& boost::serialization::make_nvp("isVisible", isVisible);
        archive& boost::serialization::make_nvp("description", description);
        archive& boost::serialization::make_nvp("internals", internals);
    }

    std::string name;
    int dataType = 0;
    bool isMinimal = false;
    int dimension = 0;
    bool isVisible = true;
    std::string description;
    // Nothing here sets it, so the archive stores a mark for a null pointer and no further object.
    PlainBase* internals = nullptr;
};

class PlainField : public PlainBase
{
public:
    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        // Besides storing the base part, base_object tells Boost how the two classes are related,
        // which loading through a PlainBase pointer needs.
        archive& boost::serialization::make_nvp("PlainBase", boost::serialization::base_object<PlainBase>(*this));
        archive& boost::serialization::make_nvp("value", value);
        archive& boost::serialization::make_nvp("hasRange", hasRange);
    }

    double value = 0;
    bool hasRange = false;
};

// Registered so that the export creates code for both archives. The text given as key is what the
// stream holds to find the class again on loading.
BOOST_SERIALIZATION_REGISTER_ARCHIVE(boost::archive::binary_oarchive)
BOOST_SERIALIZATION_REGISTER_ARCHIVE(boost::archive::binary_iarchive)
BOOST_CLASS_EXPORT_KEY2(PlainField, "PlainField")
BOOST_CLASS_EXPORT_IMPLEMENT(PlainField)

namespace {

using namespace QvData;
using boost::serialization::make_nvp;

struct PlainFields
{
    explicit PlainFields(long count)
    {
        for (long index = 0; index < count; ++index) {
            auto field = std::make_unique<PlainField>();
            field->name = "Field" + std::to_string(index);
            field->value = static_cast<double>(index);
            fields.push_back(std::move(field));
        }
    }

    void save(std::ostream& stream) const
    {
        boost::archive::binary_oarchive archive(stream);
        for (auto const& field : fields) {
            // Stored as a pointer to the base, so the archive has to record the class of the
            // object too, as it must for a FieldBase pointer.
            PlainBase const* const pointer = field.get();
            archive << pointer;
        }
    }

    // Reads one object for each entry that the vector already has, so the stream must hold at
    // least as many. Each reset() destroys the object that the entry held before.
    void load(std::istream& stream)
    {
        boost::archive::binary_iarchive archive(stream);
        for (auto& field : fields) {
            PlainBase* pointer = nullptr;
            archive >> pointer;
            field.reset(pointer);
        }
    }

    std::vector<std::unique_ptr<PlainBase>> fields;
};

std::unique_ptr<FieldBase> makeContainer(long count)
{
    auto container = std::make_unique<Container>("fields", nullptr);
    for (long index = 0; index < count; ++index) {
        // The field is not deleted here: it gets the container as its parent and is marked as
        // deletable below.
        auto* const field = new Field<double>("Field" + std::to_string(index), container.get());
        field->setValue(static_cast<double>(index));
        field->_setDeletable(true);
    }
    return container;
}

std::unique_ptr<FieldBase> makeArray(long count)
{
    auto array = std::make_unique<FieldArray<Field<double>>>("array", nullptr);
    // The elements keep the values that resize() gives them, whereas makeContainer() numbers its
    // fields.
    array->resize(static_cast<std::size_t>(count));
    return array;
}

std::unique_ptr<FieldBase> makeVector(long count)
{
    auto vector = std::make_unique<Vector<double>>("vector", nullptr);
    vector->resize(static_cast<std::size_t>(count));
    return vector;
}

using Make = std::unique_ptr<FieldBase> (*)(long count);

enum class Form
{
    eBinary,
    eXml,
    eJson
};

/// Calls the function with an archive for writing in the form.
template <Form form, class Function>
void write(std::ostream& stream, Function function)
{
    // The archives are different types, so the form is chosen at compile time, and the function, a
    // generic lambda, is instantiated for the chosen archive alone.
    if constexpr (form == Form::eBinary) {
        QvPersistence::BinaryOutArchive archive(stream, 0);
        function(archive);
    } else if constexpr (form == Form::eXml) {
        // An archive may write its end in the destructor, as Boost's XML archives do with the
        // closing tag. It is local to the branch, so the stream is complete when write() returns.
        QvPersistence::XmlOutArchive archive(stream, 0, 0);
        function(archive);
    } else {
        boost::archive::json_oarchive archive(stream, 0);
        // Set before anything is written; read() sets the same on its side, so both ends treat
        // pointers alike.
        archive.enableBoostPointerTracking(true);
        function(archive);
    }
}

template <Form form, class Function>
void read(std::istream& stream, Function function)
{
    if constexpr (form == Form::eBinary) {
        QvPersistence::BinaryInArchive archive(stream, 0);
        function(archive);
    } else if constexpr (form == Form::eXml) {
        QvPersistence::XmlInArchive archive(stream, 0, 0);
        function(archive);
    } else {
        boost::archive::json_iarchive archive(stream, 0);
        archive.enableBoostPointerTracking(true);
        function(archive);
    }
}

template <Form form>
void saveField(std::ostream& stream, FieldBase* field)
{
    // make_nvp() keeps a reference, so it needs a named pointer such as this parameter. load()
    // asks for the same name, "field".
    write<form>(stream, [&](auto& archive) { archive << make_nvp("field", field); });
}

// The maker is a template argument, so every pair of form and maker is a function of its own that
// BENCHMARK can register.
template <Form form, Make make>
void save(benchmark::State& state)
{
    auto const field = make(state.range(0));
    for (auto _ : state) {
        std::stringstream stream;
        saveField<form>(stream, field.get());
        benchmark::DoNotOptimize(stream);
    }
}

template <Form form, Make make>
void load(benchmark::State& state)
{
    std::stringstream stream;
    // The temporary owner lives to the end of the statement, so the pointer is valid while saving,
    // and the field is gone before the loop starts.
    saveField<form>(stream, make(state.range(0)).get());
    for (auto _ : state) {
        std::unique_ptr<FieldBase> field;
        // Must come before seekg(), which does nothing on a stream whose last read has failed.
        stream.clear();
        stream.seekg(0);
        read<form>(stream, [&](auto& archive) { field = QvPersistence::loadOwned<FieldBase>(archive, "field"); });
        state.PauseTiming();
        // Destroyed while the clock is stopped, so that loading alone is timed.
        field = nullptr;
        state.ResumeTiming();
    }
}

void savePlain(benchmark::State& state)
{
    PlainFields const fields(state.range(0));
    for (auto _ : state) {
        std::stringstream stream;
        fields.save(stream);
        benchmark::DoNotOptimize(stream);
    }
}

void loadPlain(benchmark::State& state)
{
    // The same object is saved and loaded, so its vector has the right length for load().
    PlainFields fields(state.range(0));
    std::stringstream stream;
    fields.save(stream);
    for (auto _ : state) {
        stream.clear();
        stream.seekg(0);
        // Empties the entries outside the time; otherwise the resets in load() would destroy the
        // former objects within it. In the first pass these are the originals, which are already
        // in the stream.
        state.PauseTiming();
        for (auto& field : fields.fields) {
            field = nullptr;
        }
        state.ResumeTiming();
        fields.load(stream);
    }
}

void setUp(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
}

BENCHMARK(savePlain)->Name("save, plain objects")->Apply(setUp);
BENCHMARK(loadPlain)->Name("load, plain objects")->Apply(setUp);

// The second argument must be a string literal, as it is joined to the one before it: "save, XML "
// and "array" become "save, XML array".
#define BENCHMARK_FORMS(make, what)                                                                                    \
    BENCHMARK(save<Form::eBinary, make>)->Name("save, binary " what)->Apply(setUp);                                    \
    BENCHMARK(load<Form::eBinary, make>)->Name("load, binary " what)->Apply(setUp);                                    \
    BENCHMARK(save<Form::eXml, make>)->Name("save, XML " what)->Apply(setUp);                                          \
    BENCHMARK(load<Form::eXml, make>)->Name("load, XML " what)->Apply(setUp);                                          \
    BENCHMARK(save<Form::eJson, make>)->Name("save, JSON " what)->Apply(setUp);                                        \
    BENCHMARK(load<Form::eJson, make>)->Name("load, JSON " what)->Apply(setUp);

BENCHMARK_FORMS(makeContainer, "container")
BENCHMARK_FORMS(makeArray, "array")
BENCHMARK_FORMS(makeVector, "vector")

} // namespace
