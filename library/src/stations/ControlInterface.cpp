/*
 * Sets up the base of a control interface: a control id that starts as the content id of its
 * object, and input and output containers marked as instance data. It also decides which data
 * types an input or output may have, and addProxy asks it before creating a field.
 */
#include "stations/ControlInterface.h"

#include "QvData/Container.h"
#include "extensions/TypeUuids.h"
#include "objects/QvObject.h"

namespace QvContent {

QvSim::QvFactoryKey const ControlInterface::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kControlInterface), "Content", "ControlInterface", "QvFoundationPlugin"};

ControlInterface::ControlInterface(QvSim::QvObject* proxy)
    : IObject(proxy, 0)
    , m_controlID("Control ID", proxy->getContentID().toString(), proxy->getParameterContainer())
{
    // Code can still assign the field: onSynchronized does so when a copy needs a new id.
    m_controlID.setReadOnlyHint(true);
    // Instances have links of their own.
    QvSim::QvObject::setInstanceData(*proxy->getInputContainer());
    QvSim::QvObject::setInstanceData(*proxy->getOutputContainer());
}

ControlInterface::~ControlInterface() = default;

bool ControlInterface::typeSupported(QvData::Types::DataTypeEnum type)
{
    using namespace QvData::Types;
    switch (type) {
    case kIntegerType:
    case kBooleanType:
    case kDoubleType:
    case kVector3Type:
    case kColorType:
    case kStringType:
    case kTransformType:
    case kUnsignedIntegerType:
    case kShortType:
    case kUnsignedShortType:
    case kEnumerationType:
    case kFilenameType:
    case kQuaternionType:
    case kVector2Type:
    case kMatrix44Type:
    case kVector4Type:
        return true;
    // A type added to the enumeration is refused until it is listed above.
    default:
        return false;
    }
}

} // namespace QvContent
