#pragma once

#include "Qv/QvSmartPtr.h"
#include "extensions/QvSmartInterface.h"
#include "files/ExtensionData.h"
#include "files/QvFile.h"
#include "objects/QvObject.h"

#include <iosfwd>
#include <string>
#include <typeinfo>

namespace QvSim {

class IObject;
class QvObjectSection;

/// Saves definitions to object files and loads them: everything that the system keeps as an object goes through here.
///
/// All serializers share a record of which object came from which file, or went there. Loading a file whose object
/// still lives gives that object, and no other one can be saved to its file.
///
/// An object belongs to the file that it was last saved to or loaded from, and so does the content that is added to it.
/// Saving a part of an object on its own, or writing to a stream for undo or a clipboard, does not change that.
///
/// Made where it is needed. Objects are loaded and saved by one thread at a time: the simulation thread or, before
/// there is an application, the one that builds the content. On failure the operations answer false and log a warning;
/// see getLastErrorMessage().
class QvObjectSerializer
{
public:
    /// To load an object. Without a file the serializer has its own.
    explicit QvObjectSerializer(QvPersistence::QvFile* file = nullptr);
    /// To save the object.
    explicit QvObjectSerializer(QvObject* object);
    explicit QvObjectSerializer(IObject* object);
    /// The implementation has to be one of an object: else an error is logged.
    template <class T>
    explicit QvObjectSerializer(QvSmartInterface<T> object)
        : QvObjectSerializer()
    {
        if (object) {
            holdObjectOf(*object.getExtension(), typeid(*object));
        }
    }

    QvObjectSerializer(QvObjectSerializer const&) = delete;
    QvObjectSerializer& operator=(QvObjectSerializer const&) = delete;
    virtual ~QvObjectSerializer();

    /// True when the file has a section with an object.
    bool isValid() const;
    /// The object that was loaded or is to be saved. Hold it to keep it longer than the serializer.
    QvObject* getObject() const;
    void setObject(QvObject* object);

    /// Why the last operation on the file has failed. Empty when it has succeeded.
    std::string const& getLastErrorMessage() const;

    /// The definitions of other files that the loaded object needed. Hold them as long as they are used: there may be
    /// no other reference to them.
    ExtensionData::Definitions getReferencedDefinitions() const;

    // Every form is read. The flags say which one is written: 0 for binary, QvPersistence::QvArchive::eJson or eXml.
    // JSON holds values only: where no plug-in declares the field, an array of three numbers comes back as a vector,
    // and the field's dimension and description are lost. The private data of plug-ins have no form there.

    bool load(std::string const& fileName, int flags);
    /// Reads the object also when its file has been loaded already. If the written object still exists, the new one
    /// gets an error that says so. File names in the stream are relative to `fileName`.
    bool load(std::istream& stream, std::string const& fileName, int flags);

    /// Replaces the file only when everything is written. An empty name stands for the last file of this serializer.
    bool save(std::string const& fileName, int flags);
    bool save(std::ostream& stream, std::string const& fileName, int flags);
    /// Writes a copy of the object that needs no other file: its instances become definitions. Changes neither the
    /// object nor the record of the files.
    bool dump(std::string const& fileName, int flags);

    /// True if the file that the id names held the object with this id when it was last loaded or saved.
    static bool isObjectOfFile(QvContentID const& id);

    void _createSections();

private:
    void holdObjectOf(QvExtension& extension, std::type_info const& type);
    QvObjectSection* getSection() const;
    bool canSave(std::string const& fileName) const;
    bool saveWithIDsOfFile(std::string const& path, int flags, QvContentID& storedID);

    Qv::QvSmartPtr<QvPersistence::QvFile> m_file;
    Qv::QvSmartPtr<QvObject> m_object;
};

} // namespace QvSim
