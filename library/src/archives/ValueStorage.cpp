// Names, ids, texts and enumeration values.
#include "Qv/QvBase.h"
#include "Qv/QvEnum.h"
#include "Qv/QvID.h"
#include "Qv/QvString.h"
#include "archives/SerializeFilename.h"
#include "archives/Storable.h"

#include <cstdint>
#include <cstdlib>
#include <limits>

using boost::serialization::make_nvp;

namespace {

/// The counter for the next default name, "default_..._N": a new object must not get a name that was read from a file.
std::uint32_t nextDefaultNameCounter(std::string const& name, std::uint32_t counter)
{
    constexpr std::size_t lengthOfPrefix = 8;
    std::size_t const last = name.rfind('_');
    if (!name.starts_with("default_") || last <= lengthOfPrefix) {
        return counter;
    }
    auto const number = static_cast<std::uint32_t>(std::strtol(name.c_str() + last + 1, nullptr, 10));
    return counter <= number && number != std::numeric_limits<std::uint32_t>::max() ? number + 1 : counter;
}

} // namespace

namespace Qv {

template <class Archive>
void QvBase::serialize(Archive& archive, unsigned int)
{
    std::string name = Archive::is_saving::value ? getName() : std::string();
    archive& make_nvp("Name", name);
    if constexpr (Archive::is_loading::value) {
        setName(name.c_str());
        std::uint32_t counter = s_defaultQvBaseCounter;
        while (!s_defaultQvBaseCounter.compare_exchange_weak(counter, nextDefaultNameCounter(name, counter))) {
        }
    }
}

template <class Archive>
void QvID::serialize(Archive& archive, unsigned int)
{
    std::string text = str();
    archive& make_nvp("id", text);
    if constexpr (Archive::is_loading::value) {
        _init(text.c_str());
    }
}

/// A QvString<512> is a file name and is stored relative to the file. Others are plain texts.
template <std::size_t N>
template <class Archive>
void QvString<N>::serialize(Archive& archive, unsigned int version)
{
    constexpr bool isFileName = N == 512;
    constexpr unsigned int lastVersionWithPlainNames = 520121030;

    std::string text = isFileName && Archive::is_loading::value ? "" : m_text;
    if (isFileName && version > lastVersionWithPlainNames) {
        QvPersistence::serializeFilename(archive, text, "filename");
    } else {
        archive& make_nvp("txt", text);
    }
    if constexpr (Archive::is_loading::value) {
        *this = text;
    }
}

template <class Archive>
void QvEnum::serialize(Archive& archive, unsigned int)
{
    if constexpr (Archive::is_saving::value) {
        // Readers use the text, because their enumeration may have other numbers.
        bool const isRegistered = m_type && enumeration().isValid();
        std::string typeName = isRegistered ? enumeration().getTypeName() : m_typeName;
        std::string text = isRegistered ? toString() : m_text;
        archive& make_nvp("typeId", typeName);
        archive& make_nvp("valueString", text);
        archive& make_nvp("value", m_value);
    } else {
        archive& make_nvp("typeId", m_typeName);
        archive& make_nvp("valueString", m_text);
        archive& make_nvp("value", m_value);
        m_type = nullptr;
        _validate();
    }
}

QV_INSTANTIATE_SERIALIZE(QvBase)
QV_INSTANTIATE_SERIALIZE(QvID)
QV_INSTANTIATE_SERIALIZE(QvString<256>)
QV_INSTANTIATE_SERIALIZE(QvString<512>)
QV_INSTANTIATE_SERIALIZE(QvEnum)

} // namespace Qv
