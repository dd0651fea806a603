/*
 * Holds sub-equipment as child extensions. Adding and removing goes through add and remove, while
 * the two callbacks are what keeps m_subEquipments up to date, so nothing else here writes to that
 * list.
 */
#include "training/SubEquipmentType.h"

#include "ContentTexts.h"
#include "extensions/TypeUuids.h"
#include "objects/IHierarchyView.h"

namespace QvContent {

QvSim::QvFactoryKey const SubEquipmentType::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kSubEquipmentType), "Content", "SubEquipmentType", "QvFoundationPlugin"};

SubEquipmentType::SubEquipmentType(QvSim::QvObject* proxy)
    : IObject(proxy, 0)
    , displayName("Display Name", proxy->getParameterContainer())
{
    describeDisplayName(displayName);
}

SubEquipmentType::~SubEquipmentType() = default;

// Lets in hierarchy views besides sub-equipment, so a compatible extension is not necessarily a
// SubEquipment.
bool SubEquipmentType::isCompatible(QvSim::QvExtension* extension) const
{
    return QvSim::implementationAs<SubEquipment>(extension) ||
           QvSim::implementationAs<QvSim::IHierarchyView>(extension);
}

bool SubEquipmentType::onExtensionAdded(QvSim::QvExtension* extension)
{
    // The result of the insertion is passed on, so a refused insertion is reported to the caller.
    return m_subEquipments.insert(extension);
}

void SubEquipmentType::onExtensionRemoved(QvSim::QvExtension* extension)
{
    m_subEquipments.remove(extension);
}

bool SubEquipmentType::addSubEquipment(QvSim::QvSmartInterface<SubEquipment> const& subEquipment)
{
    // An empty interface gives false before add is reached.
    return subEquipment && add(subEquipment);
}

void SubEquipmentType::removeSubEquipment(QvSim::QvSmartInterface<SubEquipment> const& subEquipment)
{
    remove(subEquipment);
}

std::string const& SubEquipmentType::getDisplayName() const
{
    return chooseDisplayName(displayName, *this);
}

} // namespace QvContent
