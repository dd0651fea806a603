// How files hold pointers to extensions: by the extension's id and, in case no extension has the id, by its place. They
// are resolved when the whole file has been read, because the extension may come later in it.
#include "FieldStorage.inl"

#include "Qv/QvBaseReference.h"
#include "QvData/ExtensionFieldArray.h"
#include "QvData/FieldProducers.h"
#include "archives/ContentIDStorage.h"
#include "archives/IsStored.h"
#include "files/QvFile.h"
#include "objects/DerivedIDs.h"
#include "objects/QvObject.h"

#include <functional>

namespace QvData {
namespace {

using FindExtension = std::function<QvSim::QvExtension*()>;

QvSim::QvExtension* findInFile(Qv::QvBaseReference const& place, QvPersistence::QvFile* file)
{
    return dynamic_cast<QvSim::QvExtension*>(place.parse(file));
}

/// A pointer in a JSON document: the place in the file, which people edit, and the id for an extension that is not in
/// the file, or is part of an instance there.
struct PlaceAndID
{
    Qv::QvBaseReference place;
    QvSim::QvContentID id;

    template <class Archive>
    void serialize(Archive& archive, unsigned int version)
    {
        place.serialize(archive, version);
        if (Archive::is_loading::value || !id.isNull()) {
            QvSim::QvContentReference reference(id);
            archive& make_nvp("Reference", reference);
            id = reference.getContentID();
        }
    }

    bool isNull() const { return place.getPath() == Qv::QvBaseReference::kBaseNullPath; }
};

/// Observers are told only if the target changes.
void setFieldValue(Field<QvSim::QvExtension*>& field, PlaceAndID const& stored, QvPersistence::QvFile* file)
{
    QvSim::QvExtension* extension = findInFile(stored.place, file);
    // The parts of an instance have their names from another file, which may have given them to others since.
    bool const isInFile = extension && extension->getContentID().getAncestors().empty();
    bool const isElsewhere = !isInFile && !stored.isNull() && !stored.id.isNull();
    if (QvSim::QvExtension* const known = isElsewhere ? QvSim::findContent(stored.id) : nullptr) {
        extension = known;
    }
    // Setting null would end the waiting of a field whose extension is missing.
    if (extension || field.getValue()) {
        field.setValue(extension);
    }
    if (isElsewhere && !extension) {
        field._takeReference(QvSim::QvContentReference(stored.id));
    }
}

} // namespace

template <class Archive, class T>
struct FieldValueSerializationImplementation;

template <class Archive>
struct FieldValueSerializationImplementation<Archive, QvSim::QvExtension*>
{
    using Value = ValuePointer<QvSim::QvExtension>;

    static void serialize(Archive& archive, Value& value, unsigned int version)
    {
        if constexpr (Archive::is_saving::value) {
            std::string const path = QvSim::QvContentPath(value.getTarget(), archive.getCurrentObject()).getPath();
            QvSim::QvContentReference const& reference = value;
            archive& make_nvp("value", path);
            archive& make_nvp("Reference", reference);
        } else {
            load(archive, value, version);
        }
    }

private:
    /// Calls no observers: they have not seen another value yet.
    static void load(Archive& archive, Value& value, unsigned int version)
    {
        constexpr unsigned int lastVersionWithoutID = 620141027;
        FindExtension const findByPlace = loadPlace(archive, value.getTarget(), version);
        QvSim::QvContentReference reference(value.getContentID());
        if (version > lastVersionWithoutID) {
            archive& make_nvp("Reference", reference);
        }
        QvSim::QvContentID const& id = reference.getContentID();
        bool const isLeftToFile = QvPersistence::whenLoaded(archive, value.getOwner(), 0, [&value, id, findByPlace] {
            value = id;
            if (value.getTarget()) {
                return;
            }
            QvSim::QvExtension* const found = QvSim::findContent(id);
            if (QvSim::QvExtension* const target = found ? found : findByPlace()) {
                value = target;
            }
        });
        if (!isLeftToFile) {
            value = id;
        }
    }

    /// Reads the place and answers a function that finds the extension there. Without a place in the document, that of
    /// the present target is used. The function may only be called while the archive exists.
    static FindExtension loadPlace(Archive& archive, QvSim::QvExtension* target, unsigned int version)
    {
        constexpr unsigned int lastVersionWithPlaceInFile = 620161103;
        if (version > lastVersionWithPlaceInFile) {
            std::string path = QvSim::QvContentPath(target, archive.getCurrentObject()).getPath();
            archive& make_nvp("value", path);
            return [&archive, path] { return QvSim::QvContentPath(path, archive.getCurrentObject()).getExtension(); };
        }
        Qv::QvBaseReference place;
        archive& make_nvp("value", place);
        return [place, file = archive.getCurrentFile()] { return findInFile(place, file); };
    }
};

template <>
template <class Archive>
void Field<QvSim::QvExtension*>::serialize(Archive& archive, unsigned int version)
{
    constexpr unsigned int lastVersionWithoutInterface = 620170119;
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    FieldValueSerializationImplementation<Archive, QvSim::QvExtension*>::serialize(archive, m_value, version);
    serializeNoRange(archive, version);
    if (version > lastVersionWithoutInterface) {
        Qv::QvID interfaceId = getInterfaceId();
        archive& make_nvp("interfaceType", interfaceId);
        setInterfaceId(interfaceId);
    } else if (char const* const interface = Types::interfaceOf(getType())) {
        setInterfaceId(Qv::QvID(interface));
        _setType(Types::kExtensionType);
    }
}

template <class Archive>
void serializeFieldValue(Archive& archive, std::string const& name, Field<QvSim::QvExtension*>& field)
{
    QvPersistence::QvFile* const file = archive.getCurrentFile();
    PlaceAndID stored;
    // The other forms hold nothing but the place here.
    auto const serializeStored = [&] {
        if constexpr (isJson<Archive>) {
            QvPersistence::serializeCopy(archive, name.c_str(), stored);
        } else {
            QvPersistence::serializeCopy(archive, name.c_str(), stored.place);
        }
    };
    if constexpr (Archive::is_saving::value) {
        QvSim::QvContentID const& id = field.getContentId();
        if (field.getValue() || id.isNull()) {
            stored.place = Qv::QvBaseReference(field.getValue(), file, true);
        }
        stored.id = id;
        serializeStored();
    } else if (QvPersistence::isStored(archive, name.c_str())) {
        serializeStored();
        QvPersistence::whenLoaded(archive, field, 0, [&field, stored, file] { setFieldValue(field, stored, file); });
    }
}

} // namespace QvData

QV_STORE_FIELDS(QvSim::QvExtension*)
