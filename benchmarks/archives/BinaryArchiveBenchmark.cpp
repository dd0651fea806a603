/*
 * Times saving and loading of Number objects through pointers to Item, once with Boost's binary
 * archives and once with those of QvPersistence. save() and load() take the archive types as
 * template arguments, so both run the same steps: makeItems() builds the objects, saveItems()
 * writes their pointers one by one, and load() reads as many back from the same stream. Storing
 * through the base pointer depends on the export of Number, by which the archive names the class
 * and finds it again.
 */
#include "archives/Storable.h"

#include <benchmark/benchmark.h>
#include <boost/archive/binary_iarchive.hpp>
#include <boost/archive/binary_oarchive.hpp>
#include <boost/serialization/string.hpp>

#include <memory>
#include <sstream>
#include <string>
#include <vector>

/// 100,000 small objects behind pointers to their base, as the fields of a file are stored, beside Boost's own binary
/// archives.

namespace {

constexpr unsigned int kCount = 100000;

} // namespace

// The virtual functions make the class polymorphic, without which Boost could not tell from an
// Item pointer that it points to a Number.
class Item
{
public:
    virtual ~Item() = default;
    virtual double get() const = 0;

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        archive& boost::serialization::make_nvp("name", name);
    }

    std::string name;
};

class Number : public Item
{
public:
    double get() const override { return value; }

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        // base_object also records that Number derives from Item. Boost needs that to convert
        // pointers between them; a direct call of Item::serialize() would leave it out.
        archive& boost::serialization::make_nvp("Item", boost::serialization::base_object<Item>(*this));
        archive& boost::serialization::make_nvp("value", value);
        archive& boost::serialization::make_nvp("flags", flags);
    }

    double value = 0;
    unsigned int flags = 0;
};

// Makes the export below create the code for these two archives. The macros open namespaces of
// Boost, so they must stand at global scope, outside the unnamed namespace.
BOOST_SERIALIZATION_REGISTER_ARCHIVE(boost::archive::binary_oarchive)
BOOST_SERIALIZATION_REGISTER_ARCHIVE(boost::archive::binary_iarchive)
BOOST_CLASS_EXPORT_KEY2(Number, "Number")
BOOST_CLASS_EXPORT_IMPLEMENT(Number)

namespace {

using Items = std::vector<std::unique_ptr<Item>>;

Items makeItems()
{
    Items items;
    for (unsigned int index = 0; index < kCount; ++index) {
        auto number = std::make_unique<Number>();
        number->name = "Field" + std::to_string(index);
        number->value = index;
        items.push_back(std::move(number));
    }
    return items;
}

template <class Archive>
void saveItems(std::stringstream& stream, Items const& items)
{
    Archive archive(stream, 0);
    for (auto const& item : items) {
        Item const* const pointer = item.get();
        archive << pointer;
    }
}

template <class Archive>
void save(benchmark::State& state)
{
    Items const items = makeItems();
    for (auto _ : state) {
        std::stringstream stream;
        saveItems<Archive>(stream, items);
        benchmark::DoNotOptimize(stream);
    }
}

template <class OutArchive, class InArchive>
void load(benchmark::State& state)
{
    std::stringstream stream;
    saveItems<OutArchive>(stream, makeItems());
    for (auto _ : state) {
        stream.seekg(0);
        InArchive archive(stream, 0);
        // Must not be longer than the number of saved pointers, or reading would run past the end.
        // The destruction of the items is part of each pass.
        Items items(kCount);
        for (auto& item : items) {
            Item* pointer = nullptr;
            // The archive creates the object and the unique_ptr takes it over. All saved pointers
            // differ; one saved twice could come back as the same object for two owners.
            archive >> pointer;
            item.reset(pointer);
        }
        benchmark::DoNotOptimize(items);
    }
}

BENCHMARK(save<boost::archive::binary_oarchive>)->Name("save, library's archive")->Unit(benchmark::kMillisecond);
BENCHMARK(save<QvPersistence::BinaryOutArchive>)->Name("save, BinaryOutArchive")->Unit(benchmark::kMillisecond);
BENCHMARK(load<boost::archive::binary_oarchive, boost::archive::binary_iarchive>)
    ->Name("load, library's archive")
    ->Unit(benchmark::kMillisecond);
BENCHMARK(load<QvPersistence::BinaryOutArchive, QvPersistence::BinaryInArchive>)
    ->Name("load, BinaryInArchive")
    ->Unit(benchmark::kMillisecond);

} // namespace
