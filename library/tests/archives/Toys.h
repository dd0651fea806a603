/*
 * Supplies a small family of classes that can be stored through base pointers, for the archive
 * tests. Boxes own the toys in them but exchange plain pointers with the archive, and describe()
 * turns the whole tree into text, by which a copy can be compared with its original.
 */
#pragma once

#include "archives/LoadedPointers.h"
#include "archives/Storable.h"

#include <boost/serialization/string.hpp>

#include <memory>
#include <string>
#include <vector>

/// Small classes for archives: stored through pointers to their base, referring to one another, holding one another.
/// Counts the living toys, so that tests see whether a damaged file leaves any.
class Toy
{
public:
    Toy() { ++sAlive; }

    // An implicit copy would leave sAlive as it is, yet its destruction would count it off.
    Toy(Toy const&) = delete;

    virtual ~Toy() { --sAlive; }

    virtual std::string describe() const = 0;

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        archive& boost::serialization::make_nvp("name", name);
    }

    std::string name;

    static inline int sAlive = 0;
};

class Ball : public Toy
{
public:
    std::string describe() const override { return name + ":" + std::to_string(size); }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version)
    {
        using boost::serialization::make_nvp;
        archive& make_nvp("Toy", boost::serialization::base_object<Toy>(*this));
        archive& make_nvp("size", size);
        // On writing, this is the version given at the end of the header; on reading, the one in
        // the file.
        readVersion = version;
    }

    unsigned int size = 0;
    unsigned int readVersion = 0;
};

/// Owns the toys in it and knows the box in which it lies itself.
class Box : public Toy
{
public:
    std::string describe() const override
    {
        std::string text = name + "(";
        for (auto const& toy : toys) {
            text += toy->describe() + " ";
        }
        // A box b that holds a ball x of size 2 and lies in h gives "b(x:2 )in h".
        return text + ")" + (holder ? "in " + holder->name : "");
    }

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        using boost::serialization::make_nvp;
        archive& make_nvp("Toy", boost::serialization::base_object<Toy>(*this));
        if constexpr (Archive::is_loading::value) {
            QvPersistence::LoadedPointers<Toy> loaded(archive);
            archive& make_nvp("toys", loaded.pointers);
            toys = loaded.take();
            // Null pointers are dropped, because describe() dereferences each toy.
            std::erase(toys, nullptr);
        } else {
            Qv::QvArray<Toy*> pointers;
            for (auto const& toy : toys) {
                pointers.push_back(toy.get());
            }
            archive& make_nvp("toys", pointers);
        }
        // An archive is read in the order it was written, so both branches keep toys first and
        // holder last. The holder is not owned.
        if constexpr (Archive::is_loading::value) {
            QvPersistence::loadHolder(archive, "holder", holder);
        } else {
            archive& make_nvp("holder", holder);
        }
    }

    std::vector<std::unique_ptr<Toy>> toys;
    Toy* holder = nullptr;
};

QV_CLASS_VERSION(Ball, 620160428)
BOOST_CLASS_EXPORT_KEY2(Ball, "Toys::Ball")
BOOST_CLASS_EXPORT_KEY2(Box, "Toys::Box")
