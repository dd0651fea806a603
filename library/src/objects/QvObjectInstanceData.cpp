// The mark of the fields whose values an instance keeps when it is synchronised with its definition.

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/FieldInternal.h"
#include "objects/QvObject.h"

namespace QvSim {
namespace {

Qv::QvID const& markID()
{
    static Qv::QvID const id("InstanceData");
    return id;
}

} // namespace

void QvObject::setInstanceData(QvData::FieldBase const& field)
{
    auto* const mark = field.getInternal()->addField(markID(), QvData::Types::kBooleanType);
    if (auto* const flag = dynamic_cast<QvData::Field<bool>*>(mark)) {
        flag->setValue(true);
    }
}

void clearInstanceData(QvData::FieldBase const& field)
{
    if (field.hasInternal()) {
        field.getInternal()->removeField(markID());
    }
}

bool QvObject::isInstanceData(QvData::FieldBase const& field)
{
    for (QvData::FieldBase const* current = &field; current; current = current->getParent()) {
        if (current->hasInternal()) {
            auto const* const mark =
                dynamic_cast<QvData::Field<bool> const*>(&current->getInternal()->getField(markID()));
            if (mark && mark->getValue()) {
                return true;
            }
        }
    }
    return false;
}

} // namespace QvSim
