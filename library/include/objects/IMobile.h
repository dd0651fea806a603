#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvID.h"
#include "QvData/Field.h"
#include "QvData/FieldListener.h"
#include "QvMath/Matrix44.h"
#include "objects/QvObject.h"

#include <memory>

namespace QvSim {

/// Gives an implementation a placement: its class derives from it beside IExtension. The world transform is the parent
/// transform times the local one. In an application that simulates it follows changes only while a module manages the
/// extension. The world transform of an object is the parent transform of its mobile children, unless a connection
/// feeds that.
///
/// An instance of an object keeps its placement when it is saved and loaded only if its class marks the local transform
/// with QvObject::setInstanceData().
///
/// Belongs to the thread that changes the extension's fields, normally the simulation thread.
class IMobile
{
public:
    using Matrix = QvMath::Matrix44T<double>;
    using MatrixField = QvData::Field<Matrix>;

    /// Names the interface for fields that point at mobile extensions only.
    static Qv::QvID const kFieldTypeId;

    explicit IMobile(QvExtension* extension);
    IMobile(IMobile const&) = delete;
    IMobile& operator=(IMobile const&) = delete;
    virtual ~IMobile();

    // False when a connection feeds the transform: it stays as it is.
    virtual bool setLocalTransform(Matrix const& transform);
    virtual bool setParentTransform(Matrix const& transform);
    /// Recomputes the world transform and passes it on to the mobile children.
    virtual void _onIMobileInputChanged();
    virtual Matrix _computeWorldTransform() const;

    /// Sets the local transform so that the world transform becomes the given one.
    bool setWorldTransform(Matrix const& transform);

    MatrixField& getLocalTransformField() { return m_localTransform; }

    MatrixField const& getLocalTransformField() const { return m_localTransform; }

    MatrixField& getParentTransformField() { return m_parentTransform; }

    MatrixField const& getParentTransformField() const { return m_parentTransform; }

    MatrixField& getWorldTransformField() { return m_worldTransform; }

    MatrixField const& getWorldTransformField() const { return m_worldTransform; }

private:
    class FieldListener;
    class ObjectImpl;

    static bool setUnconnected(MatrixField& field, Matrix const& transform);

    MatrixField m_localTransform;
    MatrixField m_parentTransform;
    MatrixField m_worldTransform;
    std::unique_ptr<ObjectImpl> m_objectListener;
    std::unique_ptr<FieldListener> m_fieldListener;
};

} // namespace QvSim
