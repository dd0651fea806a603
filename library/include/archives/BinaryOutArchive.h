#pragma once

#include "archives/BoostQv.h"
#include "archives/QvArchive.h"
#include "archives/SavePointer.h"
#include "archives/SavedObjects.h"

#include <boost/archive/binary_oarchive_impl.hpp>

#include <cstdint>
#include <iosfwd>
#include <string>
#include <type_traits>

namespace Qv {
class QvTransform;
}

namespace QvPersistence {

/// Writes the binary form of files: its own header, then the values as they lie in memory, all unsigned integers and
/// counts in 8 bytes. Borrows the stream and writes straight into its buffer.
class BinaryOutArchive : public QvArchive,
                         public boostQv::archive::binary_oarchive_impl<BinaryOutArchive, char, std::char_traits<char>>
{
public:
    /// The compact form stores doubles as floats, writes an object again each time it comes, and drops all pointers.
    /// The archive does not say so: its reader has to be given the same mode.
    enum OptimizationMode : std::uint32_t
    {
        eNormal = 0,
        eCompact = 1
    };

    BinaryOutArchive(std::ostream& stream, unsigned int flags);
    BinaryOutArchive(std::ostream& stream, unsigned int flags, OptimizationMode mode);
    /// Of Boost's flags no_header and no_codecvt have an effect.
    BinaryOutArchive(std::ostream& stream, unsigned int flags, OptimizationMode mode, unsigned int boostFlags);
    ~BinaryOutArchive() override;

    SavedObjects& getSavedObjects() { return m_savedObjects; }

    // What Boost requires of an archive. Callers use operator<< and operator&.

    template <class T>
    void save_override(T& value)
    {
        if constexpr (std::is_pointer_v<T>) {
            savePointer(*this, value);
        } else {
            Base::save_override(value);
        }
    }

    void save_override(boostQv::archive::version_type const& version);

    template <class T>
    void save(T const& value)
    {
        Base::save(value);
    }

    void save(unsigned int const& value);
    void save(boostQv::serialization::collection_size_type const& count);
    void save(double const& value);
    void save(Qv::QvTransform const& transform);

    void register_basic_serializer(SavedObjects::Class const& serializer);
    void save_object(void const* object, SavedObjects::Class const& serializer);
    void save_pointer(void const* object, SavedObjects::PointerClass const* serializer);

    template <class T>
    void save_array(boostQv::serialization::array_wrapper<T> const& array, unsigned int version)
    {
        Base::save_array(array, version);
    }

    void save_array(boostQv::serialization::array_wrapper<double> const& array, unsigned int version);

private:
    using Base = boostQv::archive::binary_oarchive_impl<BinaryOutArchive, char, std::char_traits<char>>;

    void _init(unsigned int boostFlags);

    OptimizationMode m_mode;
    int m_depth = 0;
    SavedObjects m_savedObjects;
};

} // namespace QvPersistence
