// The mark of the fields whose values an instance keeps when it is synchronised with its definition.

#include "QvData/FieldInternal.h"
#include "objects/QvObject.h"

namespace QvSim {

void QvObject::setInstanceData(QvData::FieldBase const& field)
{
    field.getInternal()->setInstanceData();
}

void clearInstanceData(QvData::FieldBase const& field)
{
    if (field.hasInternal()) {
        field.getInternal()->removeField("InstanceData");
    }
}

bool QvObject::isInstanceData(QvData::FieldBase const& field)
{
    for (QvData::FieldBase const* current = &field; current; current = current->getParent()) {
        if (current->hasInternal() && current->getInternal()->isInstanceData()) {
            return true;
        }
    }
    return false;
}

} // namespace QvSim
