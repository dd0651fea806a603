#pragma once

#include "QvData/FieldFwd.h"

namespace QvData {

/// Walks a field tree: FieldBase::accept calls the operation that fits the field; a container is visited, then its
/// children between beginChildren() and endChildren(). A field array is visited as an array first, then as a container.
class FieldVisitor
{
public:
    virtual ~FieldVisitor() = default;

    /// Fields without an operation of their own: proxies and value vectors.
    virtual void visit(FieldBase& field) = 0;
    virtual void visit(Container& container) = 0;
    virtual void visit(FieldArrayBase& array) = 0;
    virtual void visit(Field<int>& field) = 0;
    virtual void visit(Field<unsigned int>& field) = 0;
    virtual void visit(Field<short>& field) = 0;
    virtual void visit(Field<unsigned short>& field) = 0;
    virtual void visit(Field<bool>& field) = 0;
    virtual void visit(Field<QvMath::QuaternionT<double>>& field) = 0;
    virtual void visit(Field<double>& field) = 0;
    virtual void visit(Field<QvMath::Vector2T<double>>& field) = 0;
    virtual void visit(Field<QvMath::Vector3T<double>>& field) = 0;
    virtual void visit(Field<Qv::QvTransform>& field) = 0;
    virtual void visit(Field<Qv::QvColor>& field) = 0;
    virtual void visit(Field<std::string>& field) = 0;
    virtual void visit(Field<Qv::QvMaterial*>& field) = 0;
    virtual void visit(Field<Qv::QvEnum>& field) = 0;
    virtual void visit(Field<Qv::QvString<512>>& field) = 0;
    virtual void visit(Field<QvSim::QvExtension*>& field) = 0;
    virtual void visit(Field<QvMath::Matrix44T<double>>& field) = 0;
    virtual void visit(Field<QvMath::Vector4T<double>>& field) = 0;
    virtual void beginChildren(Container& container) = 0;
    virtual void endChildren(Container& container) = 0;
};

} // namespace QvData
