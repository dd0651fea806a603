/*
 * Connects a callback to a field through a table that maps type codes to functions. The first call
 * of create() fills the table by init(), and each call then looks up the type of the field. The
 * listed types share one function, which hands the callback to addObserver().
 */
#include "QvData/FieldObserverFactory.h"

#include "QvData/DataTypes.h"

#include <mutex>

namespace QvData {

std::map<int, FieldObserverFactory::Functor>& FieldObserverFactory::functors()
{
    // Lives on the heap without being deleted, so it can be used until the process ends.
    static auto& functors = *new std::map<int, Functor>;
    return functors;
}

void FieldObserverFactory::init()
{
    // Every value type is followed in the same way: the observer gets the field that was notified.
    Functor const observeValue = [](FieldBase& field, std::function<void(FieldBase const&)> callback) {
        return field.addObserver(std::move(callback));
    };
    using namespace Types;
    for (DataTypeEnum const type :
        {kIntegerType, kUnsignedIntegerType, kShortType, kUnsignedShortType, kBooleanType, kQuaternionType, kDoubleType,
            kVector2Type, kVector3Type, kTransformType, kColorType, kStringType, kMaterialType, kEnumerationType,
            kFilenameType, kExtensionType, kPartType, kAssemblyType, kAttachmentType, kAttachmentPointType,
            kConstraintType, kCollisionGeometryType, kMechanismType, kGraphicsNodeType, kGraphicsGeometryType,
            kGraphicsMaterialType, kTextureType, kSkeletonType, kSimulatorModuleType, kMatrix44Type, kVector4Type}) {
        functors()[type] = observeValue;
    }
}

DelegateConnection FieldObserverFactory::create(FieldBase& field, std::function<void(FieldBase const&)> callback)
{
    static std::once_flag filled;
    // Threads that arrive during the first call wait here until the table is complete.
    std::call_once(filled, init);
    auto const functor = functors().find(field.getType());
    // For a type without an entry the callback is dropped and the caller gets a
    // default-constructed connection.
    return functor == functors().end() ? DelegateConnection() : functor->second(field, std::move(callback));
}

} // namespace QvData
