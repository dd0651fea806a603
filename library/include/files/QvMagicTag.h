#pragma once

#include "files/QvFile.h"

#include <iosfwd>
#include <string>

namespace QvPersistence {

/// The first 27 characters of every file, an XML comment that any editor shows: which version wrote the file, what it
/// is and in which form the rest is. The marketing name of the version may follow. A plain value.
class QvMagicTag
{
public:
    enum eFileFormat
    {
        eBinary = 0,
        eXml = 1,
        eJson = 2,
        eUnknown = 3
    };

    /// A negative number stands for the version of this release, with its name.
    QvMagicTag(int major, int minor);

    /// The tag of the file, or that of this release when the file cannot be opened.
    static QvMagicTag createFromFile(std::string const& filename);

    void setQuorinVersion(unsigned int major, unsigned int minor);
    void getQuorinVersion(unsigned int& major, unsigned int& minor) const;

    void setFileType(QvFile::eFileType type);
    QvFile::eFileType getFileType() const;

    void setFileFormat(eFileFormat format);
    eFileFormat getFileFormat() const;

    void _setVersionSavedAsChar(bool asChar);
    /// The body holds class versions in one byte each.
    bool getVersionSavedAsChar() const;

    /// The body of an object file with a sign other than 0 is scrambled, see Scramble().
    void setSigned(char sign);
    int getSign() const;
    bool isSigned() const;

    void setMarketingName(std::string const& name);

    std::string const& getMarketingName() const { return m_marketingName; }

    std::string getInternalBuffer() const { return m_buffer; }

    void save(std::ostream& stream);
    /// A stream without a tag is rewound. One that is too short fails.
    void load(std::istream& stream);

private:
    std::string m_buffer;
    std::string m_marketingName;
};

} // namespace QvPersistence
