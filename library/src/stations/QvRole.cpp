/*
 * Keeps a role's list of features and derives its names from the role and its owners. Observers on
 * the list, on the role's name and on the owner's name keep the error and the preferred name
 * current; the last of them lives only while the role has an owner. The seat module asks
 * _getFeaturesForSeats() for what it may hide, and _getNamedInID() for the names whose change
 * alters the ID.
 */
#include "stations/QvRole.h"

#include "ExtensionPointers.h"
#include "QvData/WholeWork.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/TypeUuids.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <iterator>

namespace QvSim {

QvFactoryKey const QvRole::kFactoryKey{QvUuid(TypeUuids::kRole), "Simulation", "Role", "QvFoundationPlugin"};

namespace {

QvUuid const kMechanism(TypeUuids::kMechanism);
QvUuid const kScene(TypeUuids::kScene);

/// Null when the owner has another type, or when there is no owner.
QvObject const* ownerOfType(QvExtension const& extension, QvUuid const& type)
{
    QvObject const* const owner = extension.getOwner();
    return owner && owner->getCreationKey().uuid == type ? owner : nullptr;
}

QvData::Field<std::string> const& nameFieldOf(QvExtension& extension)
{
    return extension.getFieldsContainer()->getNameField();
}

} // namespace

QvRole::QvRole(QvExtension* proxy)
    : IExtension(proxy, 0)
    , m_preferredName("Preferred Name", proxy->getName(), proxy->getOutputContainer())
    , m_extensions("Extensions", proxy->getParameterContainer())
{
    ExtensionPointers& extensions = m_extensions.getArray();
    extensions.setMetadata(QvData::kMetadataFieldArray, true);
    // The role hides its features from the application's modules. Only strong references still find hidden extensions.
    auto prototype = makePrototype(extensions);
    prototype->enableStrongReference(true);
    extensions.setPrototype(std::move(prototype));

    m_extensionsObserver = extensions.addObserver([this](QvData::FieldBase const&) { _updateErrors(); });
    m_nameObserver = nameFieldOf(*proxy).addObserver([this](QvData::FieldBase const&) { _updatePreferredName(); });
}

QvRole::~QvRole()
{
    // All three observers capture this object and must end before it does.
    m_extensionsObserver.destroy();
    m_nameObserver.destroy();
    m_ownerNameObserver.destroy();
}

void QvRole::onAddToOwner(QvObject* owner)
{
    _updatePreferredName();
    // Drops the observer of a former owner before its handle is overwritten.
    m_ownerNameObserver.destroy();
    m_ownerNameObserver = nameFieldOf(*owner).addObserver([this](QvData::FieldBase const&) { _updatePreferredName(); });
}

void QvRole::onRemoveFromOwner(QvObject*)
{
    m_ownerNameObserver.destroy();
    // Set directly, because _updatePreferredName() would ask for an owner again.
    m_preferredName = getName();
}

void QvRole::onSynchronized(IExtension const&)
{
    _updateErrors();
}

// Features

bool QvRole::add(QvSmartInterface<IRoleFeature> const& feature)
{
    if (!feature) {
        return false;
    }
    QvData::WholeWork work;
    // There is no check for duplicates: remove() takes out each occurrence.
    m_extensions.getArray().add() = feature.getExtension();
    work.finish();
    return true;
}

void QvRole::remove(QvSmartInterface<IRoleFeature> const& feature)
{
    ExtensionPointers& extensions = m_extensions.getArray();
    // From [A, B, A], A is found at 0, then at 1 of [B, A], then at 1 of [B], which is the size
    // and ends the loop. Without the test of the feature, null would match the null elements of
    // the list.
    for (std::size_t index = 0; feature && (index = indexOf(extensions, feature.getExtension())) < extensions.size();) {
        // A refused removal leaves the element in place, and the loop would find it forever.
        if (!extensions.remove(index)) {
            return;
        }
    }
}

void QvRole::removeAt(unsigned long index)
{
    m_extensions.getArray().remove(index);
}

void QvRole::clear()
{
    m_extensions.getArray().clear();
}

unsigned long QvRole::getExtensionCount() const
{
    return m_extensions.size();
}

Qv::QvArray<QvExtension*> QvRole::getAll() const
{
    Qv::QvArray<QvExtension*> extensions;
    for (ExtensionPointer const* const item : m_extensions.getArray().items()) {
        // Null elements are kept, so positions match those of the array.
        extensions.push_back(item->getValue());
    }
    return extensions;
}

QvRole::Features QvRole::getAllExtensions() const
{
    Features features;
    for (QvExtension* const extension : getAll()) {
        features.emplace_back(extension);
    }
    return features;
}

QvRole::Features QvRole::_getFeaturesForSeats() const
{
    Features const all = getAllExtensions();
    Features features;
    std::copy_if(all.begin(), all.end(), std::back_inserter(features), [this](auto const& feature) {
        // A feature outside the application has nothing to be hidden from. One that is the role
        // itself, or holds it, would hide the role as well.
        return feature && feature->getApplicationContext().isInApplication() && !isAtOrBelow(getProxy(), feature.get());
    });
    return features;
}

void QvRole::_updateErrors()
{
    // Cleared first, so that the error goes away together with the last null element.
    getProxy()->clearErrors();
    if (indexOf(m_extensions.getArray(), nullptr) < m_extensions.size()) {
        getProxy()->addError("Role '" + getName() + "'  has at least one invalid extension.\n", false);
    }
}

// Names

std::string QvRole::getPreferredName() const
{
    return m_preferredName.getValue();
}

void QvRole::_updatePreferredName()
{
    QvObject const* const owner = getProxy()->getOwner();
    m_preferredName = (owner ? owner->getName() + "." : "") + getName();
}

Qv::QvID QvRole::getID() const
{
    std::string id;
    // Scene, mechanism and role may give "Hall.Robot.Driver". A role without an owner has just its
    // own name as ID.
    for (QvExtension const* const named : _getNamedInID()) {
        id += (id.empty() ? "" : ".") + named->getName();
    }
    return Qv::QvID(id);
}

std::vector<QvExtension const*> QvRole::_getNamedInID() const
{
    QvExtension const* const role = getProxy();
    std::vector<QvExtension const*> named{role};
    if (QvObject const* const owner = role->getOwner()) {
        named.insert(named.begin(), owner);
        QvObject const* const mechanism = ownerOfType(*role, kMechanism);
        // The scene counts only above a mechanism that owns the role directly. With an owner of
        // another type the ID has two parts.
        if (QvObject const* const scene = mechanism ? ownerOfType(*mechanism, kScene) : nullptr) {
            named.insert(named.begin(), scene);
        }
    }
    return named;
}

} // namespace QvSim
