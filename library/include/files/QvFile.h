#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvBase.h"
#include "Qv/QvRefCount.h"
#include "QvPlatform/QvUuid.h"

#include <functional>
#include <iosfwd>
#include <list>
#include <map>
#include <string>

namespace QvPersistence {

class QvFileSection;
class QvMagicTag;

/// The container of everything that is kept on disk: a tag that says what the file is, then a description and sections
/// with the payload, in one of three forms (binary, XML, JSON).
///
/// Sections and fields that are read or written may add functions, which run when the body is complete. Hold a file by
/// a QvSmartPtr before it is loaded or saved: archives share its ownership meanwhile. One thread at a time uses a file;
/// several files may be in progress on several threads.
class QvFile : public Qv::QvBase, public Qv::QvBase::Subscriber, public Qv::QvRefCount
{
public:
    /// What a file is for. Stored as a letter; the types without a name have no use in this system.
    enum eFileType
    {
        eLetterF = 0,
        eLetterM = 1,
        eLetterSmallM = 2,
        eLetterSmallS = 3,
        eMaterial = 4,
        eLetterW = 5,
        eLetterP = 6,
        eLetterA = 7,
        eLetterX = 8,
        eLetterSmallA = 9,
        eLetterS = 10,
        eLetterG = 11,
        eGeneral = 12,
        eObject = 13,
        eSimulationState = 14,
        eUnknown = 15
    };

    /// What the tag of a file says.
    struct Info
    {
        eFileType type = eUnknown;
        unsigned int majorVersion = 0;
        unsigned int minorVersion = 0;
        std::string marketingName;
    };

    QvFile();
    ~QvFile() override;

    char const* getClassName() const override { return "QvFile"; }

    void notify(int event, Qv::QvBase* object) override;
    virtual void _cleanupAfterLoading();

    /// The file owns the section from now on.
    void addSection(QvFileSection* section);
    /// The caller owns the section again.
    void removeSection(QvFileSection* section);
    bool contains(QvFileSection* section) const;

    Qv::QvArray<QvFileSection*> const& getSections() const { return m_sections; }

    /// True when the file has a section.
    bool isValid() const { return !m_sections.empty(); }

    void clearSections();
    /// Clears everything but the name, the type and the last error.
    void clear();

    /// References in the file may point to the object, or to what lies below it. Not owned.
    void registerReferencableObject(Qv::QvBase* object);
    void clearReferencableObjects();

    Qv::QvArray<Qv::QvBase*> const& getReferencableObjects() const { return m_referencableObjects; }

    /// Runs the function when the whole body has been read or written. Lower priorities run first, equal ones in the
    /// order of these calls. 0 resolves references, 1000 finishes the loading of objects.
    void addPostProcess(std::function<void()> function, int priority);
    /// Runs the added functions, also those that they add. After an exception all of them stay until clear().
    void processCallbacks();

    std::string const& getCurrentFilename() const { return m_currentFilename; }

    /// Does nothing when there is a name already.
    void setCurrentFilename(std::string const& filename);
    /// Sets the name in any case.
    void _replaceCurrentFilename(std::string const& filename) { m_currentFilename = filename; }

    eFileType getFileType() const { return m_fileType; }

    void setFileType(eFileType type) { m_fileType = type; }

    /// Why the last load or save answered false.
    std::string const& getLastErrorMessage() const { return m_lastErrorMessage; }

    void prepareBeforeSaving(int flags);

    /// The flags are those of QvArchive: binary without one, JSON or XML. The name is that to which file names inside
    /// are relative. False, and a warning, when something failed; see getLastErrorMessage().
    bool save(std::ostream& stream, std::string const& filename, int flags);
    /// Replaces the file only when everything is written. An empty file name stands for the current one, an empty
    /// reference name for the file's.
    bool save(std::string const& filename, int flags, std::string const& referenceName);

    /// Replaces the sections by those of the stream; after a failure there are none.
    bool load(std::istream& stream, std::string const& filename, int flags);
    bool load(std::string const& filename, int flags, std::string const& referenceName);

    /// Reads the tag only.
    static Info GetFileInfo(std::string const& filename);
    static eFileType GetFileType(std::string const& filename);

    /// The key with which the bodies of signed object files are scrambled. To be set before any file is loaded.
    /// Programs that write signed files need the same key.
    static void setSigningKey(QvSim::QvUuid const& key);
    static QvSim::QvUuid const& getSigningKey();

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    std::string makeInformation() const;
    void loadBody(std::istream& stream, std::string const& filename, int flags, QvMagicTag const& tag);
    /// Keeps and logs the message; answers false.
    bool fail(std::string const& message);

    std::map<int, std::list<std::function<void()>>> m_callbacks;
    Qv::QvArray<QvFileSection*> m_sections;
    std::string m_currentFilename;
    Qv::QvArray<Qv::QvBase*> m_referencableObjects;
    eFileType m_fileType = eGeneral;
    std::string m_description;
    std::string m_information;
    std::string m_lastErrorMessage;
};

} // namespace QvPersistence
