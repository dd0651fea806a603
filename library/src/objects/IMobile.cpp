/*
 * Keeps the world transform of a mobile extension equal to its parent transform times its local
 * one, and passes it down the tree. A change of either input leads to _onIMobileInputChanged(),
 * which sets the output and has ObjectImpl write it into the parent transforms of the mobile
 * children, whose own observers go on from there. A connection into an input takes precedence over
 * the setters. Connections saved before there were transforms are led to the present fields by
 * IMobileVersioning.
 */
#include "objects/IMobile.h"

#include "Qv/QvPhysicalDimension.h"
#include "QvData/RegisterInterfaceFieldType.h"
#include "extensions/ImplementationAs.h"
#include "objects/QvVersioningRegistry.h"

#include <algorithm>
#include <string_view>

namespace QvSim {
namespace {

/// Since this version the interface has transforms; before, it had a position and an orientation.
constexpr int kVersion = 620141030;

/// Binds the connections of the former fields to those of today.
class IMobileVersioning : public QvVersioningBase
{
public:
    /// Former field values are loaded as they are.
    void onLoadingPreviousVersion(QvExtension*, QvData::Container&, int) override {}

    // Each end is looked up by itself, also when only one of them has a former version. An end
    // that is no IMobile, or whose path names none of the former fields, comes back null.
    std::pair<QvData::FieldBase*, QvData::FieldBase*> restoreConnection(QvExtension* source,
        std::string const& sourcePath, int sourceVersion, QvExtension* sink, std::string const& sinkPath,
        int sinkVersion) override
    {
        if (sourceVersion >= kVersion && sinkVersion >= kVersion) {
            return {nullptr, nullptr};
        }
        return {findSource(source, sourcePath), findSink(sink, sinkPath)};
    }

private:
    static bool names(std::string_view path, std::string_view prefix, std::string_view suffix)
    {
        return path.starts_with(prefix) && path.ends_with(suffix);
    }

    static QvData::FieldBase* findSource(QvExtension* extension, std::string const& path)
    {
        IMobile* const mobile = implementationAs<IMobile>(extension);
        if (mobile && names(path, "Outputs.", "Position")) {
            return &mobile->getWorldTransformField();
        }
        // An orientation has no field of its own any more. It gets the invalid field instead of
        // null, which sets it apart from a path that is not known here.
        return mobile && names(path, "Outputs.", "Orientation") ? &QvData::FieldBase::getInvalidField() : nullptr;
    }

    // This lookup also changes the mobile: for a former position it overwrites the local transform
    // that was loaded.
    static QvData::FieldBase* findSink(QvExtension* extension, std::string const& path)
    {
        IMobile* const mobile = implementationAs<IMobile>(extension);
        if (mobile && names(path, "Inputs.", "Position")) {
            // The connection brings a position in the world, to which the local transform must add nothing.
            mobile->getLocalTransformField().setValue(IMobile::Matrix::kIdentity);
            return &mobile->getParentTransformField();
        }
        return mobile && names(path, "Inputs.", "Orientation") ? &QvData::FieldBase::getInvalidField() : nullptr;
    }
};

QvVersioningRegistry::Registration<IMobile, IMobileVersioning> const sVersioning("IMobile", kVersion);
QvData::Types::RegisterInterfaceFieldType<IMobile> const sFieldType("QvSim::IMobile", "IMobile");

} // namespace

// Relies on sFieldType being defined above: within one source file, such static objects are
// initialised in the order of their definitions.
Qv::QvID const IMobile::kFieldTypeId = sFieldType.getID();

/// A connection into the parent transform takes the place of the owner's transform.
class IMobile::FieldListener : public QvData::FieldListener
{
public:
    FieldListener(IMobile* mobile, QvExtension* extension)
        : m_mobile(mobile)
        , m_extension(extension)
    {
        m_mobile->m_parentTransform.registerListener(this);
    }

    // Reaches the field through the mobile, so this listener must be destroyed before
    // m_parentTransform.
    ~FieldListener() override { m_mobile->m_parentTransform.unregisterListener(this); }

    void onIncomingConnectionAdded(Qv::QvConnectionBase*) override { m_mobile->_onIMobileInputChanged(); }

    void onIncomingConnectionRemoved(Qv::QvConnectionBase*) override
    {
        // Without a mobile owner there is nothing to fall back on, and the parent transform keeps
        // its last value.
        if (IMobile const* const owner = implementationAs<IMobile>(m_extension->getOwner())) {
            m_mobile->setParentTransform(owner->m_worldTransform.getValue());
            m_mobile->_onIMobileInputChanged();
        }
    }

private:
    IMobile* m_mobile;
    QvExtension* m_extension;
};

/// Hands the object's transform on to its mobile children.
class IMobile::ObjectImpl : public QvObject::Listener
{
public:
    ObjectImpl(IMobile* mobile, QvObject* object)
        : m_mobile(mobile)
        , m_object(object)
    {
        m_object->registerListener(this);
    }

    ~ObjectImpl() override { m_object->unregisterListener(this); }

    void onExtensionAdded(QvObject*, QvExtension* child) override
    {
        if (IMobile* const mobileChild = implementationAs<IMobile>(child)) {
            mobileChild->setParentTransform(m_mobile->m_worldTransform.getValue());
            m_children.push_back(mobileChild);
        }
    }

    void onExtensionRemoved(QvObject*, QvExtension* child) override
    {
        IMobile* const mobileChild = implementationAs<IMobile>(child);
        auto* const entry = std::find(m_children.begin(), m_children.end(), mobileChild);
        if (entry == m_children.end()) {
            return;
        }
        // The children before m_next have been served. If child 0 goes while m_next is 2, the
        // former child 2 moves to place 1, and m_next must follow it there or that child would be
        // left out.
        if (static_cast<std::size_t>(entry - m_children.begin()) < m_next) {
            --m_next;
        }
        m_children.erase(entry);
        mobileChild->setParentTransform(Matrix::kIdentity);
        // No module manages the child any more: in an application that simulates, its observers are not called.
        mobileChild->_onIMobileInputChanged();
    }

    /// The observers of the children may change the list, or move this object again: the inner call then reaches all
    /// children with the newest transform, and the outer one finds nothing left to do.
    void moveChildren()
    {
        for (m_next = 0; m_next < m_children.size();) {
            // m_next moves on before the call, because the call may remove the very child it
            // serves: onExtensionRemoved() then sets m_next back to the place that the next child
            // has taken.
            m_children[m_next++]->setParentTransform(m_mobile->m_worldTransform.getValue());
        }
    }

private:
    IMobile* m_mobile;
    Qv::QvArray<IMobile*> m_children;
    QvObject* m_object;
    std::size_t m_next = 0;
};

IMobile::IMobile(QvExtension* extension)
    : m_localTransform("Local Transform", extension->getInputContainer())
    , m_parentTransform("Parent Transform", extension->getInputContainer())
    , m_worldTransform("World Transform", extension->getOutputContainer())
{
    for (MatrixField* const input : {&m_localTransform, &m_parentTransform}) {
        input->addObserver([this](QvData::FieldBase const&) { _onIMobileInputChanged(); });
    }
    m_fieldListener = std::make_unique<FieldListener>(this, extension);
    for (MatrixField* const field : {&m_localTransform, &m_parentTransform, &m_worldTransform}) {
        field->setPhysicalDimension(Qv::QvPhysicalDimension::kTransformationMatrix);
    }
    m_parentTransform.setReadOnlyHint(true);
    if (QvObject* const object = extension->toObject()) {
        m_objectListener = std::make_unique<ObjectImpl>(this, object);
    }
}

IMobile::~IMobile() = default;

bool IMobile::setLocalTransform(Matrix const& transform)
{
    return setUnconnected(m_localTransform, transform);
}

bool IMobile::setParentTransform(Matrix const& transform)
{
    return setUnconnected(m_parentTransform, transform);
}

// Returns false and leaves the field untouched when a connection feeds it.
bool IMobile::setUnconnected(MatrixField& field, Matrix const& transform)
{
    if (!field._getIncomingConnections().empty()) {
        return false;
    }
    field.setValue(transform);
    return true;
}

// Solves world = parent * local for the local transform, so the parent transform must have an
// inverse. With plain shifts, a parent at 10 and a wanted world position of 15 give a local shift
// of 5. When the local transform is connected, the result is false and the world transform stays
// what the inputs yield.
bool IMobile::setWorldTransform(Matrix const& transform)
{
    Matrix const local = Matrix::multiply(m_parentTransform.getValue().inverse(), transform);
    bool const isSet = setLocalTransform(local);
    // The observer of the local transform may have updated the output already. If the output is
    // not exactly the wanted value, be it through rounding or because no observer ran, it is
    // computed again here.
    if (!(m_worldTransform.getValue() == transform)) {
        _onIMobileInputChanged();
    }
    return isSet;
}

IMobile::Matrix IMobile::_computeWorldTransform() const
{
    return Matrix::multiply(m_parentTransform.getValue(), m_localTransform.getValue());
}

void IMobile::_onIMobileInputChanged()
{
    // The output has to be set first, because moveChildren() reads it for each child.
    m_worldTransform.setValue(_computeWorldTransform());
    if (m_objectListener) {
        m_objectListener->moveChildren();
    }
}

} // namespace QvSim
