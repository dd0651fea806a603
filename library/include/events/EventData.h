#pragma once

#include "QvMath/Matrix44.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace QvSim {

class QvContentID;
class QvContentReference;
class QvUuid;

/// The payload of an event: values written one after the other and read back in the same order. The bytes go to other
/// processes as they are; they hold no types, so writer and reader agree on the order of values.
///
/// Reading past the end takes nothing, leaves the target as it is and logs an error, which throws while an application
/// exists. A plain value: one thread at a time.
class EventData
{
public:
    EventData() = default;
    explicit EventData(std::vector<std::uint8_t> bytes);
    /// A copy starts reading at its beginning.
    EventData(EventData const& other);
    EventData(EventData&& other) noexcept;
    EventData& operator=(EventData const& other);
    EventData& operator=(EventData&& other) noexcept;
    virtual ~EventData();

    void setData(std::vector<std::uint8_t> bytes);
    void clear();

    std::vector<std::uint8_t> const& data() const { return m_bytes; }

    EventData& operator<<(signed char value) { return insert(value); }

    EventData& operator<<(unsigned char value) { return insert(value); }

    EventData& operator<<(bool value) { return insert(value); }

    EventData& operator<<(short value) { return insert(value); }

    EventData& operator<<(unsigned short value) { return insert(value); }

    EventData& operator<<(int value) { return insert(value); }

    EventData& operator<<(unsigned int value) { return insert(value); }

    EventData& operator<<(long value) { return insert(value); }

    EventData& operator<<(unsigned long value) { return insert(value); }

    EventData& operator<<(float value) { return insert(value); }

    EventData& operator<<(double value) { return insert(value); }

    EventData& operator<<(QvMath::Matrix44T<double> const& value);
    EventData& operator<<(std::string const& value);
    /// Null is written as an empty text.
    EventData& operator<<(char const* value);
    EventData& operator<<(QvUuid const& value);
    EventData& operator<<(QvContentID const& value);
    EventData& operator<<(QvContentReference const& value);

    EventData const& operator>>(signed char& value) const { return get(value); }

    EventData const& operator>>(unsigned char& value) const { return get(value); }

    EventData const& operator>>(bool& value) const;

    EventData const& operator>>(short& value) const { return get(value); }

    EventData const& operator>>(unsigned short& value) const { return get(value); }

    EventData const& operator>>(int& value) const { return get(value); }

    EventData const& operator>>(unsigned int& value) const { return get(value); }

    EventData const& operator>>(long& value) const { return get(value); }

    EventData const& operator>>(unsigned long& value) const { return get(value); }

    EventData const& operator>>(float& value) const { return get(value); }

    EventData const& operator>>(double& value) const { return get(value); }

    EventData const& operator>>(QvMath::Matrix44T<double>& value) const;
    EventData const& operator>>(std::string& value) const;
    EventData const& operator>>(QvUuid& value) const;
    EventData const& operator>>(QvContentID& value) const;
    EventData const& operator>>(QvContentReference& value) const;

    void _insertData(void const* bytes, std::size_t count);
    /// False when fewer bytes are left: then nothing is read.
    bool _getData(void* bytes, std::size_t count) const;

    std::size_t _getRemainingSize() const { return m_bytes.size() - m_readCursor; }

    /// Reads from the beginning again.
    void _rewind() const { m_readCursor = 0; }

    /// Moves the bytes out of this payload.
    std::vector<std::uint8_t> _takeData();

private:
    template <class T>
    EventData& insert(T value)
    {
        _insertData(&value, sizeof value);
        return *this;
    }

    template <class T>
    EventData const& get(T& value) const
    {
        _getData(&value, sizeof value);
        return *this;
    }

    std::vector<std::uint8_t> m_bytes;
    std::size_t m_writeCursor = 0;
    mutable std::size_t m_readCursor = 0;
};

} // namespace QvSim
