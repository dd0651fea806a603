#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvBase.h"
#include "Qv/QvID.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "QvData/DataTypes.h"
#include "QvData/DelegateConnection.h"
#include "application/eApplicationMode.h"
#include "extensions/QvFactoryKey.h"
#include "objects/QvContentID.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <typeinfo>
#include <utility>

namespace Qv {

class QvInputOutputContainer;

} // namespace Qv

namespace QvData {

class Container;
class FieldBase;

} // namespace QvData

namespace QvSim {

class ApplicationContext;
class ExtensionGraph;
class IExtension;
class QvExtensionState;
class QvObject;
class QvSimulationState;

/// The framework's node of every piece of content: a module, an object, a device, a seat. It has a name, a content id,
/// a tree of fields and one implementation, which a plug-in provides (IExtension).
///
/// Owners hold it by QvSmartPtr, observers by QvWeakPtr; it is registered in the content registry for its whole life.
/// It belongs to the thread that builds it until it joins an application, then to the simulation thread; only its
/// errors and information texts may be used on any thread. Any thread may drop the last handle: an extension that has
/// been in an application still lives until the simulation thread deletes it, before or after the modules of a frame.
/// Operations that begin with an underscore serve the framework.
class QvExtension : public Qv::QvBase, public Qv::QvRefCount
{
public:
    using CloneMap = std::map<QvExtension const*, Qv::QvWeakPtr<QvExtension>>;
    /// Returns whether an extension is to be cloned. An empty filter accepts all.
    using CloneFilter = std::function<bool(QvExtension const*)>;
    using DynamicFields = Qv::QvArray<std::pair<std::string, Qv::QvID>>;

    /// As a position: behind the last field. As a result: no field.
    static constexpr unsigned long kLastIndex = ~0UL;

    QvExtension();
    QvExtension(QvExtension const&) = delete;
    QvExtension& operator=(QvExtension const&) = delete;
    ~QvExtension() override;

    // Virtual functions. Never add, remove or reorder any: compiled plug-ins call them by their position in the vtable.

    char const* getClassName() const override;
    /// Restricted characters are replaced, and the owner makes the name unique among its children. An empty name brings
    /// back the default one.
    void setName(char const* name) override;
    /// The extension as an object; null for everything else.
    virtual QvObject* toObject();
    virtual QvObject const* toObject() const;
    /// Removes a field that was added at run time. Returns its former position, or kLastIndex when there is no such
    /// field.
    virtual unsigned long removeInput(Qv::QvID const& id);
    virtual unsigned long removeOutput(Qv::QvID const& id);
    virtual unsigned long removeParameter(Qv::QvID const& id);
    /// Adds the state of the extension and of everything below it.
    virtual void fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const;
    // With `recursive` true the children of an object are included.
    virtual std::string getAllErrors(bool recursive) const;
    /// False while the extension has an implementation and is not active.
    virtual bool hasError(bool recursive) const;
    virtual bool hasInfo(bool recursive) const;
    virtual std::string getAllInfos(bool recursive) const;
    /// A copy without owner, with ids of its own; null when the extension cannot be cloned.
    virtual Qv::QvSmartPtr<QvExtension> clone() const;
    virtual Qv::QvSmartPtr<QvExtension> clone(QvContentID const& id) const;
    virtual Qv::QvSmartPtr<QvExtension> clone(CloneFilter const& filter) const;
    virtual eApplicationMode getApplicationMode() const;
    virtual void _fillState(QvExtensionState& state);
    virtual void _restoreState(QvExtensionState const& state);
    virtual void _restorePositionsAndOutputs(QvExtensionState const& state);
    /// Returns whether the loaded values are to be copied into the fields.
    virtual bool _onPreLoadImplementation(QvData::Container* loaded);
    virtual void _onPostLoadImplementation(QvData::Container* loaded);
    virtual void _setContentID(QvContentID const& id);
    virtual void _copyTo(QvExtension* target, bool copyFields) const;
    /// Makes a copy with this id and adds it to `owner`, which may be null. `registerClone` brings the copy into the
    /// content registry; `copyData` copies field values, too; with `pathIDs` the ids of the children follow from their
    /// paths. `clones` receives each extension with its copy. Null when the filter or the owner refuses.
    virtual Qv::QvSmartPtr<QvExtension> _clone(QvContentID const& id, QvObject* owner, bool registerClone,
        CloneMap& clones, CloneFilter const& filter, bool copyData, bool pathIDs) const;
    /// Gives an extension that has no implementation one that does nothing.
    virtual void _createUnknownImplementation();

    // QvExtension.cpp: identity

    QvContentID const& getContentID() const { return m_contentID; }

    /// What the factory made the extension from.
    QvFactoryKey const& getCreationKey() const { return *m_creationKey; }

    /// Also names an extension that has no name yet after its type.
    void _setCreationKey(QvFactoryKey const& key);

    QvObject* getOwner() const { return m_owner.load(std::memory_order_relaxed); }

    void _setOwner(QvObject* owner);

    // QvExtension.cpp: fields. The tree and its parts are there as long as the extension.

    Qv::QvInputOutputContainer* getFieldsContainer() { return m_fields; }

    Qv::QvInputOutputContainer const* getFieldsContainer() const { return m_fields; }

    QvData::Container* getInputContainer();
    QvData::Container const* getInputContainer() const;
    QvData::Container* getOutputContainer();
    QvData::Container const* getOutputContainer() const;
    QvData::Container* getParameterContainer();
    QvData::Container const* getParameterContainer() const;

    // Without such a field these answer the invalid one: ask isValid().
    QvData::FieldBase& getInput(Qv::QvID const& id);
    QvData::FieldBase const& getInput(Qv::QvID const& id) const;
    QvData::FieldBase& getOutput(Qv::QvID const& id);
    QvData::FieldBase const& getOutput(Qv::QvID const& id) const;
    QvData::FieldBase& getParameter(Qv::QvID const& id);
    QvData::FieldBase const& getParameter(Qv::QvID const& id) const;

    /// Null when there is no field at the path.
    QvData::FieldBase* findFieldFromPath(std::string const& path) const;

    // A taken id gets a number. Null when the position lies beyond the end or the type is unknown. The kind is a data
    // type, a value type or, for a pointer to an extension, the interface that the extension has to have.
    QvData::FieldBase* addInput(Qv::QvID const& id, QvData::Types::DataTypeEnum type, unsigned long position);
    QvData::FieldBase* addInput(Qv::QvID const& id, std::type_info const& type, unsigned long position);
    QvData::FieldBase* addInput(Qv::QvID const& id, Qv::QvID const& interfaceID, unsigned long position);
    QvData::FieldBase* addOutput(Qv::QvID const& id, QvData::Types::DataTypeEnum type, unsigned long position);
    QvData::FieldBase* addOutput(Qv::QvID const& id, std::type_info const& type, unsigned long position);
    QvData::FieldBase* addOutput(Qv::QvID const& id, Qv::QvID const& interfaceID, unsigned long position);
    QvData::FieldBase* addParameter(Qv::QvID const& id, QvData::Types::DataTypeEnum type, unsigned long position);
    QvData::FieldBase* addParameter(Qv::QvID const& id, std::type_info const& type, unsigned long position);
    QvData::FieldBase* addParameter(Qv::QvID const& id, Qv::QvID const& interfaceID, unsigned long position);

    /// Called with the field that changed, while the extension is active or the application is in editing mode. In an
    /// application that simulates, an extension that no simulator module manages is silent, and so are its fields.
    QvData::DelegateConnection addObserver(std::function<void(QvData::FieldBase const&)> observer);
    /// Called when a property of a field changes, and with the name field after every renaming.
    QvData::DelegateConnection addPropertyObserver(std::function<void(QvData::FieldBase const&)> observer);

    // QvExtension.cpp: errors and information texts. Any thread may call. Each text stands in its list once. With `log`
    // an error is also logged as a warning, an information text as information. The fields that show the lists, and
    // with them their observers, follow on the thread that the extension belongs to.

    void addError(std::string const& text, bool log);
    void removeError(unsigned long index);
    /// Removes the texts that equal the given one or, when `exact` is false, contain it.
    void removeError(std::string const& text, bool exact);
    void clearErrors();
    void _removeErrorsEndingWith(std::string const& ending);
    /// Puts an error in the place of `former`, or at the end when there is no such error. An empty text only removes
    /// `former`.
    void _replaceError(std::string const& former, std::string const& error);
    unsigned long getErrorCount() const;
    /// Empty beyond the end. The text may change or go as soon as another thread changes the list.
    std::string const& getError(unsigned long index) const;
    /// One line for each error: the extension's name and the text.
    std::string getError() const;
    void addInfo(std::string const& text, bool log);
    void removeInfo(unsigned long index);
    void removeInfo(std::string const& text, bool exact);
    void clearInfos();
    unsigned long getInfoCount() const;
    std::string const& getInfo(unsigned long index) const;

    // QvExtension.cpp: the application

    ApplicationContext getApplicationContext() const;
    /// In an application: at least one simulator module manages the extension.
    bool isActive() const;

    // QvExtensionImplementation.cpp: the implementation, and what a file holds for it

    /// May be null: implementationOf() first makes the one that stands in for a missing plug-in.
    IExtension* getIExtension() const { return m_implementation; }

    /// False while a plug-in is missing.
    bool hasImplementation() const { return m_implementation && m_hasRealImplementation; }

    /// Attaches an implementation and deletes the one before it, with everything that was kept for it.
    void _setIExtension(IExtension* implementation);
    void _updateVersionInfo();
    /// Completes the loading: hands stored field values and private data to the fields and the implementation.
    void _loadImplementation(QvData::Container* loaded);
    /// Keeps the stored fields, also unknown ones, when the plug-in is missing or the loading has failed.
    void _onNoLoadPossible(QvData::Container* loaded);
    void _synchronizeImplementation(IExtension const* other);

    std::uint32_t getImplementationVersion() const { return m_implementationVersion; }

    void _setImplementationVersion(std::uint32_t version) { m_implementationVersion = version; }

    /// The version with which the implementation's stored data were written; -1 when nothing was loaded.
    std::int32_t getLoadedVersion() const { return m_loadedVersion; }

    void _setLoadedVersion(std::int32_t version) { m_loadedVersion = version; }

    /// The versions of the versioned interfaces that the implementation has, or had when it was stored.
    std::map<std::string, std::int32_t> const& getInterfaceVersions() const { return m_interfaceVersions; }

    void _setInterfaceVersions(std::map<std::string, std::int32_t> versions)
    {
        m_interfaceVersions = std::move(versions);
    }

    /// The implementation's private data, kept from the file until an implementation has read them.
    std::string const& getInternalData() const { return m_internalData; }

    void _setInternalData(std::string data) { m_internalData = std::move(data); }

    /// Kept by the readers of object files for their writers.
    DynamicFields const& getDynamicFields() const { return m_dynamicFields; }

    DynamicFields& _getDynamicFields() { return m_dynamicFields; }

    // QvExtensionCloning.cpp: copies

    /// A copy with the fields, the private data and, of an object, the children.
    Qv::QvSmartPtr<QvExtension> _cloneImplementation(QvContentID const& id, CloneFilter const& filter) const;

    // QvExtensionCapture.cpp: the state, captured and restored

    void _restoreAdditionalData(QvExtensionState const& state);

    /// True while a state is restored into the extension.
    bool isRestoring() const { return m_restoring; }

protected:
    /// Ends the connections and takes the extension out of the content registry, whatever its state: for destructors,
    /// while the fields are whole.
    void _unregisterForDestruction() noexcept;

private:
    void endConnections() noexcept;

    friend class ExtensionGraph;
    friend class IExtension;

    /// Owned. No smart pointer: fields that leave the tree while it is deleted still ask for it.
    Qv::QvInputOutputContainer* m_fields = nullptr;
    /// Changes on the simulation thread. Other threads read it before they queue their additions and removals there.
    std::atomic<QvObject*> m_owner{nullptr};
    /// The extensions of one type share its key. Never null.
    std::shared_ptr<QvFactoryKey const> m_creationKey;
    QvContentID m_contentID;
    IExtension* m_implementation = nullptr;
    std::uint32_t m_implementationVersion = 0;
    std::int32_t m_loadedVersion = -1;
    std::map<std::string, std::int32_t> m_interfaceVersions;
    std::string m_internalData;
    DynamicFields m_dynamicFields;
    bool m_hasRealImplementation = false;
    bool m_restoring = false;
    /// The extension's number in the sorter's graph, which alone uses it.
    std::uint32_t m_sorterNode = ~std::uint32_t();
};

} // namespace QvSim
