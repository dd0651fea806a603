#pragma once

#include "Qv/LivePointer.h"
#include "Qv/QvString.h"
#include "QvData/Reference.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentReference.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Qv {

class AllSteps;

} // namespace Qv

namespace QvSim {

class IObject;
template <class T>
class QvSmartInterface;

namespace StringUtils {

class UniqueNamesCollection;

} // namespace StringUtils

/// The extension that holds other extensions. It owns its children, keeps them in a stable order and gives each a name
/// that no sibling has.
///
/// An object is a definition, or an instance: a copy that stays bound to its definition and takes over the changes of
/// that with sync().
///
/// Children change on the simulation thread, between the walks of the modules: at any other moment add() and remove()
/// leave all of their work to that thread, even the check whether the object can take the extension. So a module moves
/// an extension in its update as it would between the frames: remove() here, add() there. Outside an application the
/// calling thread makes every change at once, unless earlier ones of the same extensions still wait. Lookups are for
/// the thread that changes the children.
class QvObject : public QvExtension
{
public:
    /// Follows the children of objects. It unregisters itself before it is destroyed. An exception from a listener
    /// reaches the caller that changes the children, after all listeners were called.
    class Listener
    {
    public:
        virtual ~Listener();
        virtual void onExtensionAdded(QvObject* object, QvExtension* extension) = 0;
        virtual void onExtensionRemoved(QvObject* object, QvExtension* extension) = 0;

        /// The listener also follows every object below, those that come later included.
        bool recursive = false;
    };

    /// What a child of an instance keeps through a synchronisation with the definition.
    struct InstanceDataItem
    {
        QvContentReference reference;
        /// From which the child can be made again.
        QvFactoryKey key;
        /// Inside the child; empty for all its fields.
        std::string fieldPath;
        std::string name;
        /// A detached copy of the field. Not owned: _restoreInternalInstanceData deletes it.
        QvData::FieldBase* data = nullptr;

        template <class Archive>
        void serialize(Archive& archive, unsigned int version);
    };

    using InstanceData = Qv::QvArray<InstanceDataItem>;
    using FieldList = std::vector<QvData::Reference<QvData::FieldBase>>;
    /// The extensions among which a synchronisation looks for the counterparts of the definition's children.
    class Pool;

    // QvObject.cpp: the children, who follows them, and searches among them

    QvObject();
    ~QvObject() override;

    char const* getClassName() const override;
    QvObject* toObject() override;
    QvObject const* toObject() const override;
    void _createUnknownImplementation() override;
    /// Never null: an object without implementation gets one that does nothing.
    IObject* getIObject() const;

    /// False when the extension is refused: it has an owner, or the implementation does not accept it. True for an
    /// addition that is left to the simulation thread, which may still refuse it, with a warning.
    bool add(QvExtension* extension);
    bool add(QvSmartInterface<IExtension> const& extension);
    void remove(QvExtension* extension);
    void remove(QvSmartInterface<IExtension> const& extension);

    std::size_t getExtensionCount() const { return m_children.size(); }

    /// Null beyond the end.
    QvExtension* getExtension(std::size_t index) const
    {
        return index < m_children.size() ? m_children[index].extension.get() : nullptr;
    }

    /// The object is being destroyed, and its children leave it one after the other.
    bool _isDying() const { return m_isDying; }

    /// Changes of the children have to wait for the simulation thread.
    bool _isBusy() const;
    /// A change of this child has to wait: while the object is busy, and behind earlier changes of the child or in it.
    bool _hasToWait(QvExtension const* child) const;
    // The additions and removals themselves, at once: for the simulation thread, whatever is still waiting there.
    void _addExtension(QvExtension* extension);
    void _removeExtension(QvExtension* extension);

    void registerListener(Listener* listener);
    void unregisterListener(Listener* listener);

    /// A child that is renamed asks for the name to use: the wanted one, or one like it when a sibling has that.
    std::string _takeName(QvExtension* child, std::string const& name);
    void _releaseName(std::string const& name);

    // Recursive searches go through the subtree of one child after the other, each extension before its children.
    QvExtension* findExtensionByName(std::string const& name, bool recursive) const;
    /// Compares the uuids of the keys.
    Qv::QvArray<QvExtension*> findExtensionsByKey(QvFactoryKey const& key, bool recursive) const;
    /// The extensions whose implementation is a T. Include extensions/QvSmartInterface.h, which defines it.
    template <class T>
    Qv::QvArray<QvSmartInterface<T>> findExtensionsByType(bool recursive) const;

    // The children that are QHL interfaces. The list is built at every call.
    std::size_t getQHLInterfaceCount() const;
    QvExtension* getQHLInterface(std::size_t index) const;
    Qv::QvArray<QvExtension*> getAllQHLInterfaces() const;
    QvExtension* findInterface(std::string const& name) const;

    bool hasError(bool recursive) const override;
    std::string getAllErrors(bool recursive) const override;
    bool hasInfo(bool recursive) const override;
    std::string getAllInfos(bool recursive) const override;

    // QvObjectCloning.cpp: copies and captured states, which take the children along

    using QvExtension::_cloneImplementation;
    using QvExtension::clone;

    Qv::QvSmartPtr<QvExtension> clone() const override;
    Qv::QvSmartPtr<QvExtension> clone(CloneFilter const& filter) const override;
    Qv::QvSmartPtr<QvObject> _cloneImplementation(CloneFilter const& filter, bool pathIDs) const;
    Qv::QvSmartPtr<QvExtension> _clone(QvContentID const& id, QvObject* owner, bool registerClone, CloneMap& clones,
        CloneFilter const& filter, bool copyData, bool pathIDs) const override;
    void _copyTo(QvExtension* target, bool copyFields) const override;
    void fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const override;

    // QvObjectIDs.cpp: the ids of the children follow that of their object

    void _setContentID(QvContentID const& id) override;
    /// Gives new ids to the object and everything below it, except inside instances.
    void _regenerateIDs();

    // QvObjectInstances.cpp: instances and their synchronisation with the definition

    /// Makes an instance of this definition. Fields that it is to keep for itself have to be marked with
    /// setInstanceData(). All other values, but those of its high-level interfaces, come from the definition again when
    /// the instance is loaded.
    Qv::QvSmartPtr<QvObject> instantiate() const;
    Qv::QvSmartPtr<QvObject> instantiate(QvContentID const& id) const;
    /// Brings this instance up to date with its definition. False when that is not loaded; nothing has changed then.
    bool sync();
    /// Binds this instance to another definition and brings it up to date with that.
    void replaceDefinition(QvObject* definition);

    /// Unset in definitions.
    QvContentReference const& getDefinition() const { return m_definition; }

    void _setDefinition(QvContentReference const& definition) { m_definition = definition; }

    /// The object file from which the definition came.
    Qv::QvString<512> const& getDefinitionFileName() const { return m_definitionFileName; }

    void _setDefinitionFileName(Qv::QvString<512> const& fileName) { m_definitionFileName = fileName; }

    /// Takes the counterparts of the definition's children from the pool, and makes those that it does not have.
    void _syncChildren(QvObject const* definition, Pool& pool, CloneMap& clones);
    /// Copies the fields of the source and, into the counterparts that `clones` has, of all below it. With
    /// `keepInstanceData` true the marked fields of the target itself keep their values: `instanceFields` receives
    /// them. `connectedFields` receives the copied fields into which a connection leads.
    static void _syncDataRecursively(QvExtension const* source, QvExtension* target, bool keepInstanceData,
        CloneMap& clones, FieldList& instanceFields, FieldList& connectedFields);
    /// Has the implementations of the target and of all below it take over the private data of their originals.
    static void _synchronizeImplementations(QvExtension* target, QvExtension const* source, CloneMap& clones);

    /// Copies what this instance keeps in its high-level interfaces and configurations.
    InstanceData _getInternalInstanceData() const;
    void _restoreInternalInstanceData(InstanceData& items);
    /// Makes the interfaces and configurations again that the definition has lost, and gives all of them their data.
    void _createLostExtensionsFromInternalInstanceData(InstanceData& items);

    // QvObjectInstanceData.cpp: the fields whose values belong to the instance

    /// Marks a field of an object whose value each instance of that object keeps for itself: through a synchronisation,
    /// and when it is saved and loaded. In the parts inside an instance the mark has no effect.
    static void setInstanceData(QvData::FieldBase const& field);
    /// The field or a container above it is marked.
    static bool isInstanceData(QvData::FieldBase const& field);

protected:
    // QvObject.cpp: the steps of an addition

    bool _isCompatible(QvExtension* extension);
    void _addExtensionToList(QvExtension* extension);

private:
    struct Child
    {
        std::uint64_t ordinal;
        Qv::QvSmartPtr<QvExtension> extension;
    };

    enum class Stay
    {
        /// The child has left. When it returns, it gets its place back.
        kFormer,
        /// The listeners were not told of the child yet.
        kNew,
        kChild,
        /// The removal has begun, and its hooks are being called.
        kLeaving
    };

    /// The place of a child, or of a former one, which gets it back when it returns.
    struct Place
    {
        std::uint64_t ordinal;
        Stay stay;
        /// The former child. A dead one has no place: its address may belong to another extension by now.
        Qv::LivePointer<QvExtension> former;
    };

    /// The time in which the listeners are told that a child comes or goes.
    struct Round
    {
        QvExtension* child;
        bool comes;
        Qv::AllSteps& steps;
        /// Listeners that are unregistered meanwhile are skipped.
        std::vector<Listener*> listeners;
        std::size_t next;
        /// The round from inside which this one was started.
        Round* outer;
    };

    /// By ordinal. No vector: an object that is destroyed removes its children from the first to the last.
    using Children = std::deque<Child>;

    // QvObject.cpp

    Children::const_iterator findChild(QvExtension const* extension) const;
    std::uint64_t takePlace(QvExtension const* extension);
    void leavePlace(QvExtension* extension);
    void removeAllChildren() noexcept;
    std::optional<ApplicationContext> findBusyApplication() const;
    std::optional<ApplicationContext> findQueue(QvExtension const& child) const;
    bool isFree(QvExtension const* extension) const;
    bool nameNewChild(QvExtension* extension);
    void tellListeners(QvExtension* child, bool comes, Qv::AllSteps& steps);
    void finish(Round& round);
    bool isRegistered(Listener const* listener) const;

    // QvObjectCloning.cpp

    Qv::QvSmartPtr<QvObject> makeSibling(char const* errorFormat) const;

    Children m_children;
    mutable QvPlatform::Mutex m_childrenLock;
    std::unique_ptr<StringUtils::UniqueNamesCollection> m_childNames;
    /// For searches only: an entry may be outdated, so a search has to check that the extension still is a child.
    std::unordered_map<std::string, QvExtension*> m_childrenByName;
    std::uint64_t m_nextOrdinal = 0;
    std::unordered_map<QvExtension const*, Place> m_places;
    std::size_t m_placesBeforeCleanUp = 16;
    bool m_isDying = false;
    Qv::QvString<512> m_definitionFileName;
    QvContentReference m_definition;
    std::vector<Listener*> m_listeners;
    Round* m_round = nullptr;
    mutable QvPlatform::Mutex m_listenerLock;
};

} // namespace QvSim
