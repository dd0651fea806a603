/*
 * Encodes the properties of a file as single characters at fixed places of a short XML comment
 * that precedes the content, and decodes them again. Setters for version, type, format and sign
 * change the buffer at once; save adds the marks for the marketing name and writes the name behind
 * the tag. After load, the stream stands where the content begins. The getters for version, type
 * and format look for former beginnings first, because those have plain text where newer tags have
 * values.
 */
#include "files/QvMagicTag.h"

#include "QvPlatform/Log.h"
#include "QvPlatform/QvVersion.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <string_view>

namespace QvPersistence {

namespace {

constexpr std::string_view kTemplate = "<!--Qv000000000000000001-->";
/// All tags, the former ones too, begin with these.
constexpr std::string_view kBeginning = kTemplate.substr(0, 5);

// Indices into the buffer, the first one right behind "<!--Qv". Existing files depend on them, so
// none may move.
enum Position
{
    eMajor = 6,
    eMinor = 7,
    eType = 8,
    eFormat = 9,
    eVersionWidth = 10,
    eReserved = 11,
    eHasName = 12,
    eNameLength = 13,
    eSign = 14
};

// The index is the distance from kMajorBase: 2016 is '7', 2019 is 'A' and 2022 is 'D'. The letter
// '6' is missing because release 6 stands for itself.
constexpr std::string_view kMajorLetters = "@789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr std::string_view kMinorLetters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
/// A type's letter stands at the type's number, a format's likewise.
constexpr std::string_view kTypeLetters = "FMmsTWPAXaSGUOK";
constexpr std::string_view kFormatLetters = "BXJ";

/// Letters count the years from here; the first one stands for development versions.
constexpr unsigned int kMajorBase = 2015;
constexpr unsigned int kDevelopmentMajor = 9999;
// Later years could be read, but setQuorinVersion refuses to write them until this is raised.
constexpr unsigned int kLastWrittenMajor = 2022;
constexpr unsigned int kFirstReleaseMajor = 6;

constexpr std::size_t kLongestName = 255;

/// How files of earlier releases begin. They hold class versions of one byte.
struct FormerBeginning
{
    std::string_view text;
    QvMagicTag::eFileFormat format;
    unsigned int minorVersion;
};

constexpr unsigned int kFormerMajor = 4;
// Each text must be as long as kTemplate, since it is compared with the whole buffer.
constexpr std::array<FormerBeginning, 3> kFormerBeginnings = {{
    {"<!--QuorinBinaryFile0001-->", QvMagicTag::eBinary, 9},
    {"<!--QuorinXMLFile0000001-->", QvMagicTag::eXml, 9},
    {"<?xml version=\"1.0\" encodin", QvMagicTag::eXml, 2},
}};

FormerBeginning const* findFormerBeginning(std::string const& buffer)
{
    auto const found = std::find_if(kFormerBeginnings.begin(), kFormerBeginnings.end(),
        [&](FormerBeginning const& former) { return former.text == buffer; });
    return found == kFormerBeginnings.end() ? nullptr : &*found;
}

bool isTag(std::string const& buffer)
{
    return buffer.starts_with(kBeginning);
}

/// The names of releases whose files did not carry one yet.
struct ReleaseName
{
    unsigned int major;
    unsigned int minor;
    char const* name;
};

constexpr ReleaseName kReleaseNames[] = {
    {2017, 0, "2017"},
    {2017, 1, "2017 Update 1"},
    {2017, 2, "2017 Update 2"},
    {2017, 3, "2017 Update 3"},
    {2017, 4, "2017 Update 4"},
    {2017, 5, "2017 Update 5"},
    {2017, 6, "2017 Update 6"},
    {2018, 2, "2018"},
    {2018, 3, "2018 Update 1"},
    {2018, 4, "2018 Update 2"},
    {2018, 5, "2018 Update 3"},
};

// The minor number is not always the number of the update: 2018 with 3 gives "2018 Update 1". A
// pair that is not listed, such as 2018 with 1, becomes "2018.1".
std::string makeName(unsigned int major, unsigned int minor)
{
    for (ReleaseName const& release : kReleaseNames) {
        if (release.major == major && release.minor == minor) {
            return release.name;
        }
    }
    return std::to_string(major) + "." + std::to_string(minor);
}

} // namespace

// One negative number is enough to select the current version with its marketing name. With
// explicit numbers the name stays empty.
QvMagicTag::QvMagicTag(int major, int minor)
    : m_buffer(kTemplate)
{
    _setVersionSavedAsChar(false);
    if (major < 0 || minor < 0) {
        Qv::QvVersion const& current = Qv::QvVersion::QuorinVersion;
        setQuorinVersion(current.getMajor(), current.getMinor());
        setMarketingName(current.getMarketingName());
    } else {
        setQuorinVersion(major, minor);
    }
}

// If the file cannot be opened, the tag has the current version, but its type and format are still
// '0' from the template and read as eUnknown.
QvMagicTag QvMagicTag::createFromFile(std::string const& filename)
{
    QvMagicTag tag(-1, -1);
    if (std::ifstream file(filename, std::ios::binary); file) {
        tag.load(file);
    }
    return tag;
}

// A number without a letter leaves its place in the buffer as it was. Minor versions go from 0 to
// 61, for example 12 is written as 'C'.
void QvMagicTag::setQuorinVersion(unsigned int major, unsigned int minor)
{
    bool const isMinorKnown = minor < kMinorLetters.size();
    if (isMinorKnown) {
        m_buffer[eMinor] = kMinorLetters[minor];
    }
    bool isMajorKnown = true;
    if (major == kFirstReleaseMajor) {
        m_buffer[eMajor] = '6';
    } else if (major == kDevelopmentMajor) {
        m_buffer[eMajor] = kMajorLetters[0];
    } else if (major > kMajorBase && major <= kLastWrittenMajor) {
        m_buffer[eMajor] = kMajorLetters[major - kMajorBase];
    } else {
        isMajorKnown = false;
    }
    // Reported when both are done: the first report may throw.
    if (!isMinorKnown) {
        Qv::LogError("QvMagicTag: Problem with QUORIN_MINOR: Developer must fix this before release Quorin.\n");
    }
    if (!isMajorKnown) {
        Qv::LogError("QvMagicTag: Problem with QUORIN_MAJOR: Developer must fix this before release Quorin.\n");
    }
}

void QvMagicTag::getQuorinVersion(unsigned int& major, unsigned int& minor) const
{
    if (auto const* const former = findFormerBeginning(m_buffer)) {
        major = kFormerMajor;
        minor = former->minorVersion;
        return;
    }
    if (!isTag(m_buffer)) {
        major = 0;
        minor = 0;
        return;
    }
    char const letter = m_buffer[eMajor];
    std::size_t const year = kMajorLetters.find(letter);
    // A character outside the table counts as a digit, so '6' gives 6. Otherwise the index
    // decides: '@' is the development version, and 'A' at index 4 gives 2019.
    if (year == std::string_view::npos) {
        major = static_cast<unsigned int>(letter - '0');
    } else {
        major = year == 0 ? kDevelopmentMajor : kMajorBase + static_cast<unsigned int>(year);
    }
    std::size_t const digit = kMinorLetters.find(m_buffer[eMinor]);
    minor = digit == std::string_view::npos ? 0 : static_cast<unsigned int>(digit);
}

// A type without a letter is written as '?', which getFileType reads as eUnknown. A negative value
// ends there too, as the conversion makes it very large.
void QvMagicTag::setFileType(QvFile::eFileType type)
{
    auto const index = static_cast<std::size_t>(type);
    m_buffer[eType] = index < kTypeLetters.size() ? kTypeLetters[index] : '?';
}

QvFile::eFileType QvMagicTag::getFileType() const
{
    if (findFormerBeginning(m_buffer)) {
        return QvFile::eGeneral;
    }
    std::size_t const index = isTag(m_buffer) ? kTypeLetters.find(m_buffer[eType]) : std::string_view::npos;
    return index == std::string_view::npos ? QvFile::eUnknown : static_cast<QvFile::eFileType>(index);
}

void QvMagicTag::setFileFormat(eFileFormat format)
{
    auto const index = static_cast<std::size_t>(format);
    m_buffer[eFormat] = index < kFormatLetters.size() ? kFormatLetters[index] : '?';
}

QvMagicTag::eFileFormat QvMagicTag::getFileFormat() const
{
    if (auto const* const former = findFormerBeginning(m_buffer)) {
        return former->format;
    }
    std::size_t const index = isTag(m_buffer) ? kFormatLetters.find(m_buffer[eFormat]) : std::string_view::npos;
    return index == std::string_view::npos ? eUnknown : static_cast<eFileFormat>(index);
}

void QvMagicTag::_setVersionSavedAsChar(bool asChar)
{
    m_buffer[eVersionWidth] = asChar ? '0' : '1';
}

// Files with a former beginning or without a tag hold one-byte class versions, so for them the
// character at this place is not consulted.
bool QvMagicTag::getVersionSavedAsChar() const
{
    return findFormerBeginning(m_buffer) || !isTag(m_buffer) || m_buffer[eVersionWidth] == '0';
}

void QvMagicTag::setSigned(char sign)
{
    // '0' is 48, and 48 + 79 = 127 is the greatest value of a signed char. A sign of 5 is stored
    // as '5', one of 100 as 127.
    constexpr signed char kGreatestSign = 79;
    m_buffer[eSign] = static_cast<char>('0' + std::min(static_cast<signed char>(sign), kGreatestSign));
}

int QvMagicTag::getSign() const
{
    return m_buffer[eSign] - '0';
}

bool QvMagicTag::isSigned() const
{
    return m_buffer[eSign] != '0';
}

// The length is stored in one byte, hence the limit. A name that is too long leaves the former one
// unchanged.
void QvMagicTag::setMarketingName(std::string const& name)
{
    if (name.size() > kLongestName) {
        Qv::LogFatal("QvMagicTag: Marketing name cannot be longer than 255 characters. '%s' is too long", name.c_str());
        return;
    }
    m_marketingName = name;
}

void QvMagicTag::save(std::ostream& stream)
{
    m_buffer[eReserved] = '2';
    m_buffer[eHasName] = m_marketingName.empty() ? '0' : '1';
    if (!m_marketingName.empty()) {
        // Lengths above 127 can become negative as a char; load converts the byte to unsigned
        // before it uses it, so 200 is read as 200 again.
        m_buffer[eNameLength] = static_cast<char>(m_marketingName.size());
    }
    stream.write(m_buffer.data(), static_cast<std::streamsize>(m_buffer.size()));
    stream.write(m_marketingName.data(), static_cast<std::streamsize>(m_marketingName.size()));
}

void QvMagicTag::load(std::istream& stream)
{
    stream.read(m_buffer.data(), static_cast<std::streamsize>(m_buffer.size()));
    if (!isTag(m_buffer)) {
        // Without a tag, what was read belongs to the content, such as the XML declaration of a
        // former file, so the archive must see it again.
        stream.seekg(0);
    } else if (m_buffer[eHasName] == '1') {
        m_marketingName.assign(static_cast<unsigned char>(m_buffer[eNameLength]), '\0');
        stream.read(m_marketingName.data(), static_cast<std::streamsize>(m_marketingName.size()));
        // If the stream ends within the name, only the characters that were really read are kept.
        m_marketingName.resize(static_cast<std::size_t>(stream.gcount()));
    } else {
        // The tag carries no name, so one is made from the version. The former binary beginning
        // also comes here, because it has an 'n' at eHasName, and gets the name "4.9".
        unsigned int major;
        unsigned int minor;
        getQuorinVersion(major, minor);
        m_marketingName = makeName(major, minor);
    }
}

} // namespace QvPersistence
