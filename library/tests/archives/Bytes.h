#pragma once

#include <string>

/// The parts of binary archives, for tests that write them down.

inline std::string number(unsigned long value, std::size_t size)
{
    return std::string(reinterpret_cast<char const*>(&value), size);
}

inline std::string text(std::string const& characters)
{
    return number(characters.size(), 8) + characters;
}

/// Bytes are easier to compare and to read in a report as text.
inline std::string toHex(std::string const& bytes)
{
    static constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    for (unsigned char const byte : bytes) {
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

/// What every archive begins with, in parts that tests replace.
struct Header
{
    std::string signature = std::string("QuorinTavrelFileArchiveID") + '\0';
    std::string archiveVersion = number(620131212, 8);
    std::string boostPart = text("serialization::archive") + number(14, 2);
    std::string sizes = "\4\10\4\10";
    std::string byteOrder = number(1, 4);

    std::string bytes() const { return signature + archiveVersion + boostPart + sizes + byteOrder; }
};
