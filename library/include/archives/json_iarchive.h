#pragma once

#include "QvData/FieldFwd.h"
#include "archives/BoostQv.h"
#include "archives/JsonArray.h"
#include "archives/LoadPointer.h"
#include "archives/LoadedObjects.h"
#include "archives/QvArchive.h"

#include <boost/archive/detail/common_iarchive.hpp>
#include <boost/serialization/collection_size_type.hpp>
#include <boost/serialization/detail/stack_constructor.hpp>
#include <boost/serialization/item_version_type.hpp>
#include <boost/serialization/nvp.hpp>
#include <boost/serialization/shared_ptr.hpp>
#include <boost/serialization/string.hpp>

#include <concepts>
#include <cstddef>
#include <iosfwd>
#include <memory>
#include <string>
#include <type_traits>
#include <unordered_map>
#include <utility>

namespace QvPersistence {
class JSONInArchiveInternalData;
}

namespace boost::archive {

/// Reads what json_oarchive writes, in the same two forms. The constructor parses the whole stream. A value whose
/// member the document lacks stays as it is. Borrows the stream.
class json_iarchive : public detail::common_iarchive<json_iarchive>,
                      public serialization::shared_ptr_helper<boost::shared_ptr>,
                      public QvPersistence::QvArchive
{
public:
    /// Throws std::runtime_error when the text is no JSON.
    json_iarchive(std::istream& stream, unsigned int flags);
    ~json_iarchive() override;

    /// True when the stream holds JSON. Otherwise `errors`, unless null, gets the messages of the reader.
    static bool validateSyntax(std::istream& stream, std::string* errors);

    /// To be called before the first value is read.
    void enableBoostPointerTracking(bool enable) { m_isTracking = enable; }

    bool isBoostPointerTrackingEnabled() const { return m_isTracking; }

    /// Opens the member of that name in the open value. False when there is none: then load_end() must not be called.
    /// With a null name the open value stays open.
    bool load_start(char const* name);
    void load_end(char const* name);
    /// The open value has a member of that name.
    bool hasMember(char const* name) const;

    // A sequence: startArrayValue, which answers the number of elements, then for each startArrayValueItem, its value
    // and endArrayValueItem, then endArrayValue.
    unsigned int startArrayValue();
    void startArrayValueItem();
    void endArrayValueItem();
    void endArrayValue();

    QvPersistence::LoadedObjects& getLoadedObjects() { return m_loadedObjects; }

    // What Boost requires of an archive. Callers use operator>> and operator&.

    template <class T>
    void load_override(T& value)
    {
        if constexpr (std::is_pointer_v<T>) {
            if (isReadingObjects()) {
                QvPersistence::loadPointer(*this, value);
            } else {
                value = nullptr;
            }
        } else if constexpr (QvPersistence::isJsonArray<T>) {
            value.resize(startArrayValue());
            for (auto& element : value) {
                startArrayValueItem();
                load_override(element);
                endArrayValueItem();
            }
            endArrayValue();
        } else if constexpr (QvPersistence::isWrittenAsJsonArray<T>) {
            // Older files have Boost's form.
            if (hasMember("count") || hasMember("elems")) {
                archive::load(*this, value);
            } else {
                loadElements(value);
            }
        } else {
            archive::load(*this, value);
        }
    }

    template <class T>
    void load_override(serialization::nvp<T> const& item)
    {
        if constexpr (std::is_base_of_v<QvData::FieldBase, T>) {
            // Boost passes no name when it reads the object behind a pointer.
            if (!item.name()) {
                using Serializer = detail::iserializer<json_iarchive, T>;
                auto const& serializer = serialization::singleton<Serializer>::get_const_instance();
                m_loadedObjects.startPending(&item.value(), serializer);
                // The pointer's reader will own the field.
                item.value()._setDeletable(true);
            }
            if (std::is_same_v<T, QvData::FieldBase> || std::is_same_v<T, QvData::Container> || !item.name()) {
                if (startFieldValue(item.name())) {
                    load(static_cast<QvData::FieldBase&>(item.value()));
                    endFieldValue();
                }
                return;
            }
        }
        if (load_start(item.name())) {
            load_override(item.value());
            load_end(item.name());
        }
    }

    void load_override(class_id_type& id);
    void load_override(class_id_optional_type& id);
    void load_override(class_id_reference_type& id);
    void load_override(object_id_type& id);
    void load_override(tracking_type& isTracked);
    void load_override(class_name_type& name);
    void load_override(version_type& version);

    void load(bool& value);
    void load(int& value);
    void load(unsigned int& value);
    void load(float& value);
    void load(double& value);
    void load(std::string& text);
    /// `text` must have room for the text and a final zero.
    void load(char* text);
    void load(version_type& version);
    void load(serialization::item_version_type& version);
    void load(serialization::collection_size_type& count);

    /// Other integers. The document holds 32 bits of each, also for 64-bit types.
    template <std::integral T>
    void load(T& value)
    {
        std::conditional_t<std::is_signed_v<T> || sizeof(T) < sizeof(int), int, unsigned int> number = 0;
        load(number);
        value = static_cast<T>(number);
    }

    /// Documents hold no raw bytes: does nothing.
    void load_binary(void* bytes, std::size_t count);

    /// Answers how many zeros may stand in memory for raw bytes that a document announces. No text in the document
    /// backs their number, so their sum is limited.
    std::size_t takeZeros(std::size_t count);

    void load(QvMath::Vector2T<double>& value);
    void load(QvMath::Vector3T<double>& value);
    void load(QvMath::Vector4T<double>& value);
    void load(QvMath::QuaternionT<double>& value);
    void load(QvMath::Matrix44T<double>& value);
    void load(Qv::QvTransform& value);
    void load(Qv::QvColor& value);

    /// Reads only the value of the field. It has the form without tracking, also in an archive with tracking.
    void load(QvData::FieldBase& field);
    void load(QvData::Container& container);
    void load(QvData::FieldArrayBase& array);
    void load(QvData::VectorBase& vector);
    template <class T>
    void loadDataVector(QvData::Vector<T>& vector, char const* tag);

    void register_basic_serializer(QvPersistence::LoadedObjects::Class const& serializer);
    void load_object(void* object, QvPersistence::LoadedObjects::Class const& serializer);
    QvPersistence::LoadedObjects::PointerClass const* load_pointer(void*& pointer,
        QvPersistence::LoadedObjects::PointerClass const* declared, QvPersistence::LoadedObjects::Finder find);
    void reset_object_address(void const* newAddress, void const* oldAddress);
    void delete_created_pointers();

private:
    template <class Array>
    requires QvPersistence::isJsonFixedArray<Array>
    void loadElements(Array& array)
    {
        unsigned int count = startArrayValue();
        for (auto& element : array) {
            if (count > 0) {
                --count;
                startArrayValueItem();
                load_override(element);
                endArrayValueItem();
            }
        }
        endArrayValue();
    }

    template <class Collection>
    void loadElements(Collection& collection)
    {
        collection.clear();
        for (unsigned int count = startArrayValue(); count > 0; --count) {
            startArrayValueItem();
            serialization::detail::stack_construct<json_iarchive, typename Collection::value_type> element(*this, 0);
            load_override(element.reference());
            auto const place = collection.insert(collection.end(), std::move(element.reference()));
            reset_object_address(&*place, element.address());
            endArrayValueItem();
        }
        endArrayValue();
    }

    /// Such a list has no end to which elements could be added.
    template <class T, class Allocator>
    void loadElements(std::forward_list<T, Allocator>& list)
    {
        std::list<T> elements;
        loadElements(elements);
        list.clear();
        for (; !elements.empty(); elements.pop_back()) {
            list.push_front(std::move(elements.back()));
            reset_object_address(&list.front(), &elements.back());
        }
    }

    bool isReadingObjects() const { return m_isTracking && !m_isInFieldValue; }

    /// With a null name the open value is the record of the field.
    bool startFieldValue(char const* name);
    void endFieldValue();

    version_type getClassVersion(unsigned int absent) const;
    /// True when the document is partial and the open value has no class information: only the first object of a class
    /// has it, and that may have been in a member that is missing.
    bool lacksClassInformation() const;

    std::unique_ptr<QvPersistence::JSONInArchiveInternalData> m_document;
    bool m_isTracking = false;
    bool m_isInFieldValue = false;
    std::size_t m_zerosLeft = std::size_t(16) << 20;
    QvPersistence::LoadedObjects m_loadedObjects;
    // The document's numbers of classes and objects, with those that m_loadedObjects gives them. The document's have
    // gaps where members are missing.
    std::unordered_map<int, class_id_type> m_classIDs;
    std::unordered_map<unsigned int, std::size_t> m_objectIDs;
};

/// Throws unless the open value has the member, which objects need when they are tracked.
void checkValidity(char const* key, QvPersistence::JSONInArchiveInternalData* document);

} // namespace boost::archive
