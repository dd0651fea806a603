#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvID.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvString.h"
#include "extensions/QvFactoryKey.h"
#include "objects/QvContentID.h"
#include "objects/QvContentReference.h"
#include "objects/QvObject.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace QvData {

class Container;

} // namespace QvData

namespace QvSim {

/// A snapshot: what a file holds of one extension and everything below it.
///
/// To write an object, an object section captures it here. When a file is read, each snapshot makes its extension as
/// soon as it has its own data, before it reads the children; the extension gets the stored values when the whole file
/// has been read. Data that an extension cannot use because its plug-in is missing stay with it, and are written again
/// as they were.
///
/// The section owns the snapshot of the object, each snapshot owns those of the children. One thread captures, reads
/// and loads; the extensions must not be changed by others meanwhile.
class ExtensionData
{
public:
    /// What an extension is when no type can be made for it.
    enum eType : std::int32_t
    {
        kExtension = 0,
        kObject = 1,
        kSimulatorModule = 2,
        kUnknown = 3
    };

    using Definitions = std::vector<Qv::QvSmartPtr<QvObject>>;
    using Versions = std::map<std::string, std::int32_t>;

    // ExtensionData.cpp: capturing

    explicit ExtensionData(QvExtension* extension = nullptr);
    ExtensionData(ExtensionData const&) = delete;
    ExtensionData& operator=(ExtensionData const&) = delete;
    ~ExtensionData();

    /// Deletes everything but the file names and the id of the definition.
    void clear();
    /// Captures the extension, unless null. Exceptions of its implementation reach the caller.
    void reset(QvExtension* extension);

    /// The extension that was captured, or made from the stored data.
    QvExtension* getExtension() const { return m_extension.get(); }

    std::string const& getName() const { return m_name; }

    void _pullDataFrom(QvExtension* extension, ExtensionData* parent);
    /// Gives the extension the data that it needs to be written again without its plug-in.
    void pushDataTo(QvExtension* extension) const;

    // ExtensionDataStorage.cpp: writing and reading

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

    // ExtensionDataLoading.cpp: extensions from stored data

    /// Makes the extension and adds it to the parent's. The path is that of the file being read.
    void _createExtension(char const* filePath);
    void _loadFromKey(char const* filePath);
    void _loadFromDefinition(char const* filePath);
    /// The error text for an extension that could not be made.
    std::string _getErrorString() const;
    /// To be called when the whole file has been read: gives the stored data to the extensions and their
    /// implementations. Each step goes through the whole tree before the next one, children first.
    void _loadImplementation();

private:
    /// The input, output and parameter values of a high-level interface.
    struct QHLValues
    {
        QvContentReference reference;
        std::shared_ptr<QvData::Container> values;

        template <class Archive>
        void serialize(Archive& archive, unsigned int version);
    };

    /// The owner of an extension, with its id and name there.
    struct Place
    {
        Qv::QvSmartPtr<QvObject> owner;
        QvContentID id;
        std::string name;
    };

    /// True for an object that is defined in another file, as an instance or as a whole. This file then holds only the
    /// reference and the object's own values.
    bool isStoredElsewhere() const { return !m_definitionFileName.empty(); }

    /// Makes the content id name the file, unless it names one already.
    void bindContentID(std::string const& path);
    static void mergeReferencedDefinitions(Definitions& definitions, Definitions const& added);

    // ExtensionData.cpp

    bool isInInstance() const;
    void pullContentID();
    void pullFields();
    void pullVersions();
    void addInterfaceVersions();
    void takeInterfaceVersions();
    void pullImplementationData();
    void pullChildren(QvObject const& object);
    /// Gives a copy, and everything below it, the private data of the original.
    static void copyPrivateData(QvExtension& original, QvExtension& copy);

    // ExtensionDataStorage.cpp

    template <class Archive>
    void serializeFields(Archive& archive);
    template <class Archive>
    void serializeInstanceData(Archive& archive, unsigned int version);
    template <class Archive>
    void saveChildren(Archive& archive);
    template <class Archive>
    void loadExtensions(Archive& archive);

    // ExtensionDataLoading.cpp

    void addToParent();
    void claimID(std::string const& path);
    void createFromKey();
    void makePlaceholder();
    void takeObject(QvObject& object);
    Qv::QvSmartPtr<QvObject> findPresentDefinition() const;
    Qv::QvSmartPtr<QvObject> findKeptObject() const;
    Qv::QvSmartPtr<QvObject> findDefinition(char const* path);
    void _onLoadingImplementation();
    void restoreQHLValues();
    void restoreDynamicFields();
    void _onCopyData();
    void _onLoadedImplementation();
    void loadPrivateData();
    void _updateVersionInfoImplementation();
    void _onObsoleteImplementation();
    void replaceExtension(Qv::QvSmartPtr<QvExtension> const& replacement, Place const& place);

    Qv::QvSmartPtr<QvExtension> m_extension;
    std::int32_t m_type = kUnknown;
    std::string m_name;
    std::unique_ptr<QvData::Container> m_fields;
    /// The fields that were added at run time: the path of their container and their name.
    QvExtension::DynamicFields m_dynamicFields;
    ExtensionData* m_parent = nullptr;
    QvFactoryKey m_key;
    /// The private data of the implementation.
    std::string m_internalData;
    /// The version of the implementation that the stored data are from; -1 when the file does not say.
    std::int32_t m_loadedVersion = -1;
    Versions m_interfaceVersions;
    std::vector<std::unique_ptr<ExtensionData>> m_children;
    /// Empty for an extension that this file holds itself.
    Qv::QvString<512> m_definitionFileName;
    QvContentID m_definitionID;
    QvContentID m_contentID;
    /// True when the document that is read is in memory already.
    bool m_isInMemory = false;
    /// Owns its values until the object gets them.
    QvObject::InstanceData m_instanceData;
    /// Used by old files only.
    Qv::QvArray<QHLValues> m_qhlValues;

public:
    /// The definitions that the tree needed when it was read, each once. They live as long as this.
    Definitions referencedDefinitions;
    /// The file for which the tree is captured.
    std::string filePath;
};

} // namespace QvSim
