/*
 * Points at a field by an address, made of an extension reference and a path, and keeps pointer
 * and address in step. _updateField() resolves the address into m_field and tells the owner if the
 * target changed; if the path leads nowhere, a waiter starts a new search when fields appear in
 * the extension. In the other direction followField() rewrites the address when the field is
 * renamed or moved. When the field is destroyed, the address stays and serves to find a successor.
 */
#include "QvData/Link.h"

#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

namespace QvData {

Link::Link()
{
    // The other constructors delegate to this one, so the callbacks are in place before anything
    // is linked.
    bindCallbacks();
}

Link::Link(QvSim::QvContentReference const& reference, std::string const& path)
    : Link()
{
    link(reference, path);
}

Link::Link(FieldBase const* field)
    : Link()
{
    link(field);
}

Link::Link(Link const& other)
    : Link()
{
    // Takes the present path, which may be newer than the stored one, and searches for the field
    // itself.
    m_fieldPath = other.getFieldPath();
    m_reference = other.m_reference;
    _updateField();
}

Link::~Link()
{
    // The observer's callback holds this, so it has to go before the members that it uses.
    m_placeObserver.destroy();
    m_reference._disconnectFromRegistry();
}

Link& Link::operator=(Link const& other)
{
    if (this == &other) {
        return *this;
    }
    // Dropped first, so that an old search cannot run on a half-assigned link.
    m_waiter = nullptr;
    m_reference = other.m_reference;
    m_fieldPath = other.m_fieldPath;
    setField(other.m_field.get());
    if (other.m_waiter) {
        // A waiter calls back into the link that made it, so the copy needs its own.
        searchAtNextChange();
    }
    m_onChanged = other.m_onChanged;
    return *this;
}

void Link::bindCallbacks()
{
    m_reference.extensionChangedCallback = [this](QvSim::QvExtension* former, QvSim::QvExtension*) {
        // The reference may already lead to the new extension, so the path is taken from the
        // former one. The same path is then searched in the new one.
        m_fieldPath = findPathIn(former);
        _updateField();
    };
    m_field.setInvalidNotifier([this](FieldBase*) { _onFieldInvalid(); });
}

Qv::QvSmartPtr<QvSim::QvExtension> Link::liveExtension() const
{
    QvSim::QvExtension* const extension = m_reference.getTarget();
    // With a count of 0 nobody owns the extension, and taking and dropping a reference here could
    // destroy it.
    bool const isOwned = extension && extension->_getRefCountData()->getRefCount() > 0;
    return isOwned ? Qv::QvSmartPtr<QvSim::QvExtension>(extension) : nullptr;
}

/// The field may have got another name since it was linked, or another index in an array.
std::string Link::findPathIn(QvSim::QvExtension const* extension) const
{
    FieldBase const* const field = m_field.get();
    // The field is asked only while it still belongs to this extension; otherwise the stored path
    // is the best answer.
    return field && extension && field->getOwnerExtension() == extension ? field->getPath() : m_fieldPath;
}

std::string Link::getFieldPath() const
{
    return findPathIn(m_reference.getTarget());
}

// Swaps the field together with its place observer, so that a field no longer linked cannot
// rewrite the address.
void Link::setField(FieldBase* field)
{
    if (field == m_field.get()) {
        return;
    }
    m_placeObserver.destroy();
    m_field = field;
    if (field) {
        m_placeObserver = field->_addPlaceObserver([this](FieldBase const&) { followField(); });
    }
}

/// Files, copies and a successor of the field are found by the address, so that has to lead to the field's present
/// place.
void Link::followField()
{
    // A field that has left an extension belongs to none until it is added to another one.
    if (QvSim::QvExtension* const extension = m_field->getOwnerExtension()) {
        m_fieldPath = m_field->getPath();
        if (extension != m_reference.getTarget()) {
            m_reference = extension;
        }
    }
}

void Link::searchAtNextChange()
{
    if (auto const extension = liveExtension()) {
        auto& fields = *extension->getFieldsContainer();
        // Waits for a change instead of searching at once, because the field being destroyed might
        // still be found.
        m_waiter = fields.getMissingFields().waitForNextChange([this, &fields] { _onUpdateExtension(fields); });
    }
}

void Link::tellOwner()
{
    // Calls a copy, because the owner may replace the callback or destroy the link during the
    // call.
    if (auto const onChanged = m_onChanged) {
        onChanged(this);
    }
}

void Link::link(QvSim::QvContentReference const& reference, std::string const& path)
{
    // Compares with the present path, so a link to a renamed field is recognised as unchanged.
    if (reference.getContentID() == m_reference.getContentID() && path == getFieldPath()) {
        return;
    }
    m_reference = reference;
    m_fieldPath = path;
    _updateField();
}

void Link::link(FieldBase const* field)
{
    if (field) {
        if (field != m_field.get()) {
            m_reference = field->getOwnerExtension();
            m_fieldPath = field->getPath();
            _updateField();
        }
    } else if (m_field.get() || !m_fieldPath.empty() || m_reference.isSet()) {
        // The cast selects the assignment from an extension pointer, as a bare nullptr does not
        // name a type.
        m_reference = static_cast<QvSim::QvExtension*>(nullptr);
        m_fieldPath.clear();
        _updateField();
    }
}

void Link::_updateField()
{
    // Serves just for the comparison of addresses at the end and is not dereferenced.
    FieldBase const* const oldField = m_field.get();
    m_waiter = nullptr;
    auto const extension = liveExtension();
    if (extension && !m_fieldPath.empty()) {
        setField(extension->findFieldFromPath(m_fieldPath));
        if (!m_field.get()) {
            auto& fields = *extension->getFieldsContainer();
            // The path was not found, so the search is repeated when the extension reports new
            // fields. Calling _updateField() again replaces this waiter.
            m_waiter = fields.getMissingFields().wait([this, &fields] { _onUpdateExtension(fields); });
        }
    } else {
        setField(nullptr);
    }
    if (m_field.get() != oldField) {
        tellOwner();
    }
}

void Link::_onUpdateExtension(FieldBase const& field)
{
    // Fields appear in containers: the values of the others do not matter.
    if (field.getType() == Types::kContainerType) {
        _updateField();
    }
}

void Link::_onFieldInvalid()
{
    // The field is still being destroyed: its successor will be found through the extension.
    if (!m_waiter) {
        searchAtNextChange();
    }
    // This runs in the destructor of the field, which must not throw.
    std::string const path = m_fieldPath;
    // The path was copied before because the owner may destroy this link in its callback, and the
    // message needs it afterwards.
    try {
        tellOwner();
    } catch (...) {
        Qv::LogErrorNoThrow("Link: an observer failed when the linked field %s was deleted.\n", path.c_str());
    }
}

std::string Link::toString() const
{
    std::string text = "Extension: ";
    std::string const id = m_reference.getContentID().toString();
    if (auto const extension = liveExtension()) {
        text += extension->getName() + " - " + id + " - " + extension->getCreationKey().toString();
    } else {
        text += "(invalid object) - " + id;
    }
    // A link can have a live extension and still be invalid, while it waits for its field.
    return text + " Field: " + getFieldPath() + (m_field.get() ? " (valid)" : " (invalid)");
}

} // namespace QvData
