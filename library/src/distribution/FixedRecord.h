#pragma once

#include "QvData/MatrixElements.h"
#include "QvData/ValueTraits.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace QvSim::QvSerializationUtils {

/// The record of a value whose record always has the same size: Bytes, as they stand in memory. There is none for other
/// values.
template <class T>
struct FixedRecord;

template <class T>
concept HasFixedRecord = requires
{
    typename FixedRecord<T>::Bytes;
};

template <class T>
requires std::is_arithmetic_v<T>
struct FixedRecord<T>
{
    using Bytes = T;

    static Bytes pack(T value) { return value; }

    static T unpack(Bytes bytes) { return bytes; }
};

template <>
struct FixedRecord<bool>
{
    using Bytes = std::uint8_t;

    static Bytes pack(bool value) { return value; }

    static bool unpack(Bytes byte) { return byte != 0; }
};

/// Vectors and quaternions.
template <class T>
requires(QvData::ValueTraits<T>::kComponents > 1) struct FixedRecord<T>
{
    using Bytes = std::array<double, QvData::ValueTraits<T>::kComponents>;

    static Bytes pack(T const& value)
    {
        Bytes components;
        for (std::size_t i = 0; i < components.size(); ++i) {
            components[i] = value[i];
        }
        return components;
    }

    static T unpack(Bytes const& components)
    {
        T value;
        for (std::size_t i = 0; i < components.size(); ++i) {
            value[i] = components[i];
        }
        return value;
    }
};

template <>
struct FixedRecord<Qv::QvColor>
{
    using Bytes = std::array<float, 4>;

    static Bytes pack(Qv::QvColor const& color) { return {color.r, color.g, color.b, color.a}; }

    static Qv::QvColor unpack(Bytes const& bytes) { return Qv::QvColor(bytes[0], bytes[1], bytes[2], bytes[3]); }
};

/// Row by row, while the storage is column by column. The last row of a transform says nothing.
template <class T, std::size_t Rows>
struct MatrixRecord
{
    using Bytes = std::array<double, 4 * Rows>;

    static Bytes pack(T const& value)
    {
        double const* const storage = QvData::elementsOf(value);
        Bytes elements;
        for (std::size_t i = 0; i < elements.size(); ++i) {
            elements[i] = storage[i / 4 + i % 4 * 4];
        }
        return elements;
    }

    static T unpack(Bytes const& elements)
    {
        T value = QvData::ValueTraits<T>::defaultValue();
        double* const storage = QvData::elementsOf(value);
        for (std::size_t i = 0; i < elements.size(); ++i) {
            storage[i / 4 + i % 4 * 4] = elements[i];
        }
        return value;
    }
};

template <>
struct FixedRecord<Qv::QvTransform> : MatrixRecord<Qv::QvTransform, 3>
{
};

template <>
struct FixedRecord<QvMath::Matrix44T<double>> : MatrixRecord<QvMath::Matrix44T<double>, 4>
{
};

} // namespace QvSim::QvSerializationUtils
