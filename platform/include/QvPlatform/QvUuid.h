#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace QvSim {

/// A 128-bit unique id. A plain value of 17 bytes that events, frames and files carry as it lies in memory: the id in
/// the usual byte order, then a byte that is always 0.
class QvUuid
{
public:
    /// A new id that no other process has either. For "no id yet" write NullUuid().
    QvUuid();

    /// Reads "3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf", in either case, with or without braces around it. Any other text
    /// gives the null uuid.
    explicit QvUuid(std::string_view text);

    static constexpr QvUuid NullUuid() { return QvUuid(Bytes{}); }

    /// The same text gives the same id in every process and every run.
    static QvUuid createFromName(std::string_view name);

    bool isNull() const { return *this == NullUuid(); }

    /// Lower case, without braces.
    std::string toString() const;

    std::array<std::uint8_t, 16> const& getBytes() const { return m_bytes; }

    auto operator<=>(QvUuid const&) const = default;

    /// Stores the text. Defined in the room archives/ of the library.
    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    using Bytes = std::array<std::uint8_t, 16>;

    explicit constexpr QvUuid(Bytes const& bytes)
        : m_bytes(bytes)
    {
    }

    Bytes m_bytes;
    std::uint8_t m_alwaysZero = 0;
};

static_assert(sizeof(QvUuid) == 17);

} // namespace QvSim
