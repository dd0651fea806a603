/// How files are written and read.

#include "Qv/QvBaseReference.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/File.h"
#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Process.h"
#include "QvPlatform/QvVersion.h"
#include "archives/FileStackHelper.h"
#include "archives/LoadedPointers.h"
#include "archives/Storable.h"
#include "files/QvFile.h"
#include "files/QvFileSection.h"
#include "files/QvMagicTag.h"
#include "files/QvObjectUpgrade.h"
#include "files/Scramble.h"

#include <boost/filesystem.hpp>

#include <ctime>
#include <exception>
#include <fstream>
#include <limits>
#include <sstream>

QV_CLASS_VERSION(QvPersistence::QvFile, 620160428)

namespace QvPersistence {

namespace {

/// Later than all functions that are added while the file is written.
constexpr int kLastPriority = std::numeric_limits<int>::max();

/// Gives the cache of paths its former state back at the end of a save. The cache holds plain pointers, which must not
/// be used after the save, also when that throws.
class PathCacheGuard
{
public:
    // Only remembers the state; prepareBeforeSaving enables the cache. The guard has to exist
    // before that call, otherwise it would take the enabled state for the former one.
    PathCacheGuard()
        : m_wasEnabled(Qv::QvBaseReference::isCacheEnabled())
    {
    }

    PathCacheGuard(PathCacheGuard const&) = delete;
    PathCacheGuard& operator=(PathCacheGuard const&) = delete;

    ~PathCacheGuard() { Qv::QvBaseReference::enableCache(m_wasEnabled); }

private:
    bool m_wasEnabled;
};

// A relative name is completed with the current directory of the process, so the result depends on
// when this is called.
std::string makeAbsolute(std::string const& filename)
{
    return QvPlatform::File(boost::filesystem::system_complete(filename).string()).toNativePath();
}

// XML wins when both flags are set, and binary is what remains when neither is. The tag and the
// choice of the archive both use this function, so they cannot disagree.
QvMagicTag::eFileFormat getFormat(int flags)
{
    if (flags & QvArchive::eXml) {
        return QvMagicTag::eXml;
    }
    return flags & QvArchive::eJson ? QvMagicTag::eJson : QvMagicTag::eBinary;
}

/// Reads or writes the file through the archive, whose destructor completes the work.
template <class Archive>
void transfer(Archive&& archive, std::string const& filename, QvFile& file)
{
    // An archive without this switch skips the call at compile time, so one template serves all
    // formats.
    if constexpr (requires { archive.enableBoostPointerTracking(true); }) {
        archive.enableBoostPointerTracking(true);
    }
    // The path has to be known before the content is transferred: QvObjectSection asks the archive
    // for it while it is written.
    archive.setCurrentPath(makeAbsolute(filename));
    archive& boost::serialization::make_nvp("File", file);
}

// Called inside the try block of save, which turns the exception into a message and the result
// false.
[[noreturn]] void reportFailedStream()
{
    throw boost::archive::archive_exception(boost::archive::archive_exception::output_stream_error);
}

// The key is created at first use, so static initializers of other sources can already call this.
// It is returned by reference because setSigningKey replaces it in place.
QvSim::QvUuid& signingKey()
{
    static QvSim::QvUuid key("5e1d8c3a-94b7-4f60-a2d9-70c6b31f58e4");
    return key;
}

} // namespace

// The key is shared by all QvFile objects of the process. loadBody reads it anew for each signed
// file, so a change affects the loads that follow.
void QvFile::setSigningKey(QvSim::QvUuid const& key)
{
    signingKey() = key;
}

QvSim::QvUuid const& QvFile::getSigningKey()
{
    return signingKey();
}

// Returns false so that callers can report and leave in one statement. The message is passed as an
// argument, not as the format, because file names in it may contain percent signs.
bool QvFile::fail(std::string const& message)
{
    m_lastErrorMessage = message;
    Qv::LogWarn("%s", message.c_str());
    return false;
}

std::string QvFile::makeInformation() const
{
    std::string const program = QvPlatform::File(QvSim::Process::getProcessFileName()).getBaseName();
    std::time_t const now = std::time(nullptr);
    // The smallest buffer that ctime_r accepts. The text it writes ends with a line break, which
    // becomes the end of the information.
    char time[26];
    return std::string("Ostrim Kalvenworks Inc. Quorin Tavrel ") + Qv::QvVersion::QuorinVersion.getMarketingName() +
           " " + Qv::QvGetVersion() + " " + program + " " + ::ctime_r(&now, time);
}

// Runs before the archive exists. The sections prepare themselves first, then declare their
// objects, and the cache of paths is filled last, because it needs the complete list of objects.
void QvFile::prepareBeforeSaving(int flags)
{
    bool const wasEnabled = Qv::QvBaseReference::isCacheEnabled();
    Qv::QvBaseReference::enableCache(true);
    m_information = makeInformation();
    clearReferencableObjects();
    // The loop runs over a copy, so a section may add or remove sections meanwhile. The second
    // loop copies the list again and thus sees the result.
    for (QvFileSection* const section : Qv::QvArray<QvFileSection*>(m_sections)) {
        section->prepareBeforeSaving(this, flags);
    }
    for (QvFileSection* const section : Qv::QvArray<QvFileSection*>(m_sections)) {
        section->declareReferencableObjects(this);
    }
    Qv::QvBaseReference::fillCache(this);
    // Runs in processCallbacks at the end of the transfer, after functions of lower priority that
    // may still need cached paths. When the save throws earlier, PathCacheGuard restores the state
    // instead.
    addPostProcess([wasEnabled] { Qv::QvBaseReference::enableCache(wasEnabled); }, kLastPriority);
}

bool QvFile::save(std::ostream& stream, std::string const& filename, int flags)
{
    m_lastErrorMessage.clear();
    PathCacheGuard const cacheGuard;
    try {
        prepareBeforeSaving(flags);
        // Negative numbers select the version and the marketing name of the running program.
        QvMagicTag tag(-1, -1);
        tag.setFileType(m_fileType);
        tag.setFileFormat(getFormat(flags));
        tag.save(stream);
        // If the stream's buffer cannot be emptied, an archive leaves it without its locale, and then ends the process.
        if (!stream.flush()) {
            reportFailedStream();
        }
        switch (getFormat(flags)) {
        case QvMagicTag::eXml:
            // The archive is a temporary that dies at the end of this statement. What its
            // destructor writes is therefore in the stream before the flush below checks for
            // errors.
            transfer(XmlOutArchive(stream, flags, 0), filename, *this);
            break;
        case QvMagicTag::eJson:
            transfer(boost::archive::json_oarchive(stream, flags), filename, *this);
            break;
        default:
            transfer(BinaryOutArchive(stream, flags), filename, *this);
            break;
        }
        if (!stream.flush()) {
            reportFailedStream();
        }
        return true;
    } catch (std::exception const& error) {
        return fail(std::string("QvPersistence: error ") + error.what() + " when saving.\n");
    } catch (...) {
        return fail("QvPersistence: exception when saving.\n");
    }
}

// The name given here becomes the file's current name even when saving fails. The reference name
// replaces it only as the path that the archive sees, for example when the content is written to
// one place but belongs to another.
bool QvFile::save(std::string const& filename, int flags, std::string const& referenceName)
{
    m_lastErrorMessage.clear();
    if (!filename.empty()) {
        m_currentFilename = filename;
    }
    if (m_currentFilename.empty()) {
        return fail("QvFile: no filename was given for saving.\n");
    }
    using QvPlatform::Filesystem::Replacement;
    Replacement const replacement =
        QvPlatform::Filesystem::replace(QvPlatform::File(makeAbsolute(m_currentFilename)), [&](std::ostream& stream) {
            return save(stream, referenceName.empty() ? m_currentFilename : referenceName, flags);
        });
    switch (replacement.result) {
    case Replacement::kDone:
        Qv::LogInfo("QvFile: saved '%s'.\n", m_currentFilename.c_str());
        return true;
    case Replacement::kNotCreated:
        return fail("QvFile: cannot create a temporary file to save " + m_currentFilename + ".\n");
    case Replacement::kNotWritten:
        // The inner save leaves a message whenever it fails, and that one is kept. If there is
        // none, the content was written without an error and the stream failed afterwards, so a
        // general message is set.
        return m_lastErrorMessage.empty() ? fail("QvPersistence: error output stream error when saving.\n") : false;
    case Replacement::kNotOverwritten:
        return fail("QvFile: cannot overwrite existing " + m_currentFilename + ".\n" + replacement.error.message());
    default:
        return fail("QvFile: cannot save to " + m_currentFilename + ".\n" + replacement.error.message());
    }
}

// The former content is dropped before the tag is read, so it is gone even when the file is then
// refused. The current filename survives, as clear does not touch it.
bool QvFile::load(std::istream& stream, std::string const& filename, int flags)
{
    m_lastErrorMessage.clear();
    clear();
    try {
        QvMagicTag tag(-1, -1);
        tag.load(stream);
        // Must be set before loadBody, which decides by the type whether a sign counts.
        m_fileType = tag.getFileType();
        unsigned int major;
        unsigned int minor;
        tag.getQuorinVersion(major, minor);
        // An empty text means that the version is accepted. The check comes before the body, so
        // nothing of a refused file is deserialized.
        std::string const refusal = QvSim::QvObjectUpgrade::validateVersion(major, minor, filename);
        if (!refusal.empty()) {
            return fail(refusal);
        }
        if (tag.getFileFormat() == QvMagicTag::eUnknown) {
            return fail("QvPersistence: Cannot load " + m_currentFilename + ", invalid format.\n");
        }
        QvData::WholeWork const work;
        loadBody(stream, filename, flags, tag);
        // Takes effect only if the file has no name yet, as when it is loaded straight from a
        // stream. A name set by the other load stays.
        setCurrentFilename(filename);
        return true;
    } catch (std::exception const& error) {
        // Sections that were already read are deleted, so a failed load leaves an empty file, not
        // half of one.
        clear();
        return fail(std::string("QvPersistence: An error occurred while loading:\n\n") + error.what() + "\n");
    } catch (...) {
        clear();
        return fail("QvPersistence: exception when loading\".\n" + filename + "\"\n");
    }
}

void QvFile::loadBody(std::istream& stream, std::string const& filename, int flags, QvMagicTag const& tag)
{
    // The type is tested as well, because former beginnings have ordinary letters at the place of
    // the sign. They count as eGeneral and so never get here.
    if (m_fileType == eObject && tag.isSigned()) {
        auto const key = getSigningKey().getBytes();
        std::stringstream plain(std::ios::in | std::ios::out | std::ios::binary);
        QvPersistance::Scramble(stream, plain, reinterpret_cast<char const*>(key.data()), key.size(),
            static_cast<unsigned long>(tag.getSign()));
        QvMagicTag unsignedTag = tag;
        // The type is still eObject in the inner call, so the cleared sign is what ends the
        // recursion after one step.
        unsignedTag.setSigned(0);
        loadBody(plain, filename, flags, unsignedTag);
        return;
    }
    // The flag has to be added before the archive is constructed, since the archive receives its
    // flags there.
    if (tag.getVersionSavedAsChar()) {
        flags |= QvArchive::eOneByteClassVersions;
    }
    switch (tag.getFileFormat()) {
    case QvMagicTag::eXml:
        transfer(XmlInArchive(stream, flags, 0), filename, *this);
        break;
    case QvMagicTag::eJson:
        transfer(boost::archive::json_iarchive(stream, flags), filename, *this);
        break;
    default:
        transfer(BinaryInArchive(stream, flags), filename, *this);
        break;
    }
}

// The name is stored before the file is opened, so messages can show it even if opening fails. It
// is also what the archive sees as path unless a reference name is given.
bool QvFile::load(std::string const& filename, int flags, std::string const& referenceName)
{
    m_lastErrorMessage.clear();
    if (!filename.empty()) {
        m_currentFilename = filename;
    }
    if (m_currentFilename.empty()) {
        return fail("QvFile: no filename was given for loading.\n");
    }
    std::ifstream stream(makeAbsolute(m_currentFilename), std::ios::binary);
    if (!stream) {
        return fail("QvFile: cannot open " + m_currentFilename + " for loading.\n");
    }
    Qv::LogInfo("QvFile: loading '%s'.\n", m_currentFilename.c_str());
    return load(stream, referenceName.empty() ? m_currentFilename : referenceName, flags);
}

// Reads just the tag, neither checking the version nor touching the body, so it also answers for
// files that load would refuse. If the file cannot be opened, the result is a default Info.
QvFile::Info QvFile::GetFileInfo(std::string const& filename)
{
    std::ifstream stream(filename, std::ios::binary);
    if (!stream) {
        Qv::LogWarn("QvFile::GetFileVersion() cannot open file '%s'.\n", filename.c_str());
        return {};
    }
    QvMagicTag tag(-1, -1);
    tag.load(stream);
    Info info;
    info.type = tag.getFileType();
    tag.getQuorinVersion(info.majorVersion, info.minorVersion);
    info.marketingName = tag.getMarketingName();
    return info;
}

QvFile::eFileType QvFile::GetFileType(std::string const& filename)
{
    return GetFileInfo(filename).type;
}

template <class Archive>
void QvFile::serialize(Archive& archive, unsigned int)
{
    using boost::serialization::make_nvp;
    constexpr bool isLoading = Archive::is_loading::value;
    if constexpr (isLoading) {
        clearReferencableObjects();
    }
    FileStackHelper const inProgress(archive, this);
    archive& make_nvp("Description", m_description);
    archive& make_nvp("QuorinInformation", m_information);
    archive& make_nvp("Qv__QvBase", boost::serialization::base_object<Qv::QvBase>(*this));
    if constexpr (isLoading) {
        // The loaded sections belong to this helper until take hands them over one by one; from
        // then on m_sections owns them. Null entries are skipped, so the other methods can use
        // each section without a test.
        LoadedPointers<QvFileSection> sections(archive);
        archive& make_nvp("Sections", sections.pointers);
        for (std::unique_ptr<QvFileSection>& section : sections.take()) {
            if (section) {
                m_sections.push_back(section.release());
            }
        }
        // Objects are declared once all sections are in the list, and over a copy, so a section
        // may change the list while it declares.
        for (QvFileSection* const section : Qv::QvArray<QvFileSection*>(m_sections)) {
            section->declareReferencableObjects(this);
        }
    } else {
        archive& make_nvp("Sections", m_sections);
    }
    // Waits until the sections are complete, because functions such as the one that calls
    // QvObjectSection::finishLoading work on what was read. When saving, the former state of the
    // path cache returns here.
    processCallbacks();
    if constexpr (isLoading) {
        _cleanupAfterLoading();
    }
}

QV_INSTANTIATE_SERIALIZE(QvFile)

} // namespace QvPersistence
