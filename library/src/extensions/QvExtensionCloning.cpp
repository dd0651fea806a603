// Copies of an extension.

#include "QvData/WholeWork.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

namespace QvSim {

Qv::QvSmartPtr<QvExtension> QvExtension::clone() const
{
    return _cloneImplementation(QvContentID::createUnique(), {});
}

Qv::QvSmartPtr<QvExtension> QvExtension::clone(QvContentID const& id) const
{
    return _cloneImplementation(id, {});
}

Qv::QvSmartPtr<QvExtension> QvExtension::clone(CloneFilter const& filter) const
{
    return _cloneImplementation(QvContentID::createUnique(), filter);
}

// Works in two passes. _clone() first makes the copy and records it in the map, with copyData
// false, so that it neither copies fields nor calls onSynchronized(). Only then are the data and
// the implementations synchronised, with the map of originals and copies filled. Null when
// _clone() refuses.
Qv::QvSmartPtr<QvExtension> QvExtension::_cloneImplementation(QvContentID const& id, CloneFilter const& filter) const
{
    QvData::WholeWork const work;
    CloneMap clones;
    auto const copy = _clone(id, nullptr, true, clones, filter, false, false);
    if (copy) {
        QvObject::FieldList instanceFields;
        QvObject::FieldList connectedFields;
        QvObject::_syncDataRecursively(this, copy.get(), false, clones, instanceFields, connectedFields);
        // An object comes here with its children, which have private data as well.
        QvObject::_synchronizeImplementations(copy.get(), this, clones);
    }
    return copy;
}

// Null for an extension that implements IApplicationInternal, for one that the filter rejects, and
// when the owner does not take the copy. An empty filter accepts every other extension.
Qv::QvSmartPtr<QvExtension> QvExtension::_clone(QvContentID const& id, QvObject* owner, bool registerClone,
    CloneMap& clones, CloneFilter const& filter, bool copyData, bool) const
{
    if (implementationAs<IApplicationInternal>(this) || (filter && !filter(this))) {
        return {};
    }
    Qv::QvSmartPtr<QvExtension> copy;
    if (!m_creationKey->uuid.isNull()) {
        copy = QvExtensionFactory::tryCreate(*m_creationKey);
    }
    // Without a type uuid, or when the factory cannot make the type, a plain extension takes its
    // place, so that such content can still be copied.
    if (!copy) {
        copy = new QvExtension;
    }
    // The copy entered the registry under an id of its own when it was made.
    QvContentRegistry::unregisterExtension(copy.get());
    // The id is changed while the copy is out of the registry, and it goes back in only if the
    // caller asks for that.
    copy->_setContentID(id);
    _copyTo(copy.get(), copyData);
    if (registerClone) {
        QvContentRegistry::registerExtension(copy.get());
    }
    if (owner && !owner->add(copy.get())) {
        return {};
    }
    // Reached only by a copy that its owner, if there is one, has accepted.
    clones[this] = copy;
    if (copyData) {
        copy->_synchronizeImplementation(m_implementation);
    }
    return copy;
}

// The versions are copied too, since a plain target has no implementation that could supply them.
void QvExtension::_copyTo(QvExtension* target, bool copyFields) const
{
    target->setName(getName().c_str());
    target->_setCreationKey(*m_creationKey);
    if (copyFields) {
        m_fields->copyFieldsTo(target->m_fields);
    }
    target->m_loadedVersion = m_loadedVersion;
    target->m_implementationVersion = m_implementationVersion;
    target->m_interfaceVersions = m_interfaceVersions;
}

} // namespace QvSim
