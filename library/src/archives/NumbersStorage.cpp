// Vectors, quaternions, matrices, transforms and colours: files hold their numbers one by one.
#include "NumbersIn.h"

#include "QvPlatform/Log.h"
#include "archives/Storable.h"

#include <array>

namespace boost::serialization {
namespace {

using Name = std::array<char, 4>;

// Shorter vectors use the front of this list: one with two numbers is stored as "x" and "y".
constexpr std::array<Name, 4> kVectorNames{{{"x"}, {"y"}, {"z"}, {"w"}}};
// Names go by position in memory, so the first number of a quaternion is its "w".
constexpr std::array<Name, 4> kQuaternionNames{{{"w"}, {"x"}, {"y"}, {"z"}}};
constexpr std::array<Name, 4> kColorNames{{{"r"}, {"g"}, {"b"}, {"a"}}};

/// "m00", "m01" to "m33".
constexpr std::array<Name, 16> matrixNames(char letter)
{
    std::array<Name, 16> names{};
    for (int i = 0; i < 16; ++i) {
        // Row digit, then column digit: i = 7 gives 7 / 4 = 1 and 7 % 4 = 3, hence "m13". The
        // fourth character stays zero and ends the string.
        names[i] = {letter, static_cast<char>('0' + i / 4), static_cast<char>('0' + i % 4)};
    }
    return names;
}

constexpr std::array<Name, 16> kMatrixNames = matrixNames('m');
constexpr std::array<Name, 16> kTransformNames = matrixNames('a');

// Pairs the numbers with the names by position, and the same code reads and writes because the
// numbers are references. N must be no less than the count of numbers in T, or the iterator runs
// past the names.
template <class Archive, class T, std::size_t N>
void serializeNumbers(Archive& archive, T& value, std::array<Name, N> const& names)
{
    auto name = names.begin();
    for (auto& number : QvPersistence::numbersIn(value)) {
        archive& make_nvp((name++)->data(), number);
    }
}

/// Version 1 of some classes had another form, which is no longer supported.
bool isReadable(unsigned int version)
{
    // Only version 1 is turned down; callers then leave the value as it was and take no numbers
    // from the archive.
    if (version == 1) {
        Qv::LogError("File format is no longer supported.\n");
    }
    return version != 1;
}

} // namespace

template <class Archive>
void serialize(Archive& archive, Qv::QvColor& color, unsigned int)
{
    serializeNumbers(archive, color, kColorNames);
}

template <class Archive>
void serialize(Archive& archive, Qv::QvTransform& transform, unsigned int version)
{
    if (isReadable(version)) {
        serializeNumbers(archive, transform, kTransformNames);
    }
}

template <class Archive, class T>
void serialize(Archive& archive, QvMath::Vector2T<T>& vector, unsigned int)
{
    serializeNumbers(archive, vector, kVectorNames);
}

// Unlike the vectors of two and four numbers, this one has to look at the version before it
// touches the archive.
template <class Archive, class T>
void serialize(Archive& archive, QvMath::Vector3T<T>& vector, unsigned int version)
{
    if (isReadable(version)) {
        serializeNumbers(archive, vector, kVectorNames);
    }
}

template <class Archive, class T>
void serialize(Archive& archive, QvMath::Vector4T<T>& vector, unsigned int)
{
    serializeNumbers(archive, vector, kVectorNames);
}

template <class Archive, class T>
void serialize(Archive& archive, QvMath::QuaternionT<T>& quaternion, unsigned int)
{
    serializeNumbers(archive, quaternion, kQuaternionNames);
}

template <class Archive, class T>
void serialize(Archive& archive, QvMath::Matrix44T<T>& matrix, unsigned int)
{
    serializeNumbers(archive, matrix, kMatrixNames);
}

// A box is stored as two nested values, not as a flat row of numbers. Archives that read in
// sequence need "Min" before "Max" on both sides.
template <class Archive, class T>
void serialize(Archive& archive, QvMath::BoundingBoxT<T>& box, unsigned int)
{
    archive& make_nvp("Min", box.getMin());
    archive& make_nvp("Max", box.getMax());
}

// The template bodies are visible in this source file only, so another number type, such as a
// float matrix of a new kind, needs its own line here.
QV_INSTANTIATE_SERIALIZE_FUNCTION(Qv::QvColor)
QV_INSTANTIATE_SERIALIZE_FUNCTION(Qv::QvTransform)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::Vector2T<double>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::Vector3T<double>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::Vector3T<float>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::Vector4T<double>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::QuaternionT<double>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::QuaternionT<float>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::Matrix44T<double>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::Matrix44T<float>)
QV_INSTANTIATE_SERIALIZE_FUNCTION(QvMath::BoundingBoxT<double>)

} // namespace boost::serialization
