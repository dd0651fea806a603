// Copies and captured states of an object, which take its children along.

#include "InstanceRoot.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtensionFactory.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"
#include "state/QvSimulationState.h"

namespace QvSim {

Qv::QvSmartPtr<QvExtension> QvObject::clone() const
{
    return _cloneImplementation(CloneFilter(), false);
}

Qv::QvSmartPtr<QvExtension> QvObject::clone(CloneFilter const& filter) const
{
    return _cloneImplementation(filter, false);
}

Qv::QvSmartPtr<QvObject> QvObject::_cloneImplementation(CloneFilter const& filter, bool pathIDs) const
{
    QvData::WholeWork const work;
    CloneMap clones;
    QvContentID const id = pathIDs ? idFromPath(*this) : QvContentID::createUnique();
    auto const copy = _clone(id, nullptr, true, clones, filter, false, pathIDs);
    Qv::QvSmartPtr<QvObject> const object(copy ? copy->toObject() : nullptr);
    if (object) {
        FieldList instanceFields;
        FieldList connectedFields;
        _syncDataRecursively(this, object.get(), false, clones, instanceFields, connectedFields);
        if (!m_definition.isSet()) {
            // A new definition, which no file holds yet.
            object->m_definitionFileName = "";
        }
        _synchronizeImplementations(object.get(), this, clones);
    }
    return object;
}

Qv::QvSmartPtr<QvExtension> QvObject::_clone(QvContentID const& id, QvObject* owner, bool registerClone,
    CloneMap& clones, CloneFilter const& filter, bool copyData, bool pathIDs) const
{
    if (implementationAs<IApplicationInternal>(this) || (filter && !filter(this))) {
        return {};
    }
    // Hooks of the copies may change this object, and even bring the copies into it.
    auto const children = holdChildren(*this);
    auto const copy = makeSibling("Trying to clone a QvObject to a QvExtension created by factory key: %s.\n");
    if (!copy) {
        return {};
    }
    _copyTo(copy.get(), copyData);
    copy->_setContentID(id);
    if (registerClone) {
        QvContentRegistry::registerExtension(copy.get());
    }
    if (owner && !owner->add(copy.get())) {
        return {};
    }
    clones[this] = copy;

    QvObject* const root = _findInstanceRoot(copy.get());
    auto const makeID = [&](QvExtension const& child) {
        if (root) {
            return QvContentID::createFromParentInstance(root->getContentID(), child.getContentID());
        }
        return pathIDs ? idFromPath(child)
                       : findFreeID(makePartID(copy->getContentID(), getContentID(), child.getContentID()));
    };
    for (auto const& child : children) {
        if (_isCopyAbove(child.get(), this, clones)) {
            continue;
        }
        QvContentID childID = makeID(*child);
        // Children that came from other instances of the definition have the same place in it.
        if (root && isAtOrBelow(QvContentRegistry::getExtension(childID), root)) {
            childID = findFreeID(childID);
        }
        child->_clone(childID, copy.get(), true, clones, filter, copyData, pathIDs);
    }
    if (copyData) {
        copy->_synchronizeImplementation(getIExtension());
    }
    return copy;
}

/// A new object of the same type, which the registry does not know yet. When the factory makes something else, the
/// error is logged, with the key in the place of its %s.
Qv::QvSmartPtr<QvObject> QvObject::makeSibling(char const* errorFormat) const
{
    Qv::QvSmartPtr<QvExtension> made;
    if (!getCreationKey().uuid.isNull()) {
        made = QvExtensionFactory::tryCreate(getCreationKey());
    }
    if (!made) {
        made = new QvObject;
    }
    QvContentRegistry::unregisterExtension(made.get());
    if (!made->toObject()) {
        Qv::LogError(errorFormat, getCreationKey().toString().c_str());
    }
    return made->toObject();
}

void QvObject::_copyTo(QvExtension* target, bool copyFields) const
{
    if (QvObject* const object = target->toObject()) {
        QvExtension::_copyTo(target, copyFields);
        object->m_definitionFileName = m_definitionFileName;
        object->m_definition = m_definition;
    }
}

void QvObject::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const
{
    QvExtension::fillSimulationState(state);
    for (std::size_t i = 0; i < getExtensionCount(); ++i) {
        getExtension(i)->fillSimulationState(state);
    }
}

} // namespace QvSim
