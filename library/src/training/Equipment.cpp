#include "training/Equipment.h"

#include "ContentTexts.h"
#include "extensions/TypeUuids.h"
#include "objects/IHierarchyView.h"

namespace QvContent {

QvSim::QvFactoryKey const Equipment::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kEquipment), "Content", "Equipment", "QvFoundationPlugin"};

Equipment::Equipment(QvSim::QvObject* proxy)
    : IObject(proxy, 0)
    , displayName("Display Name", proxy->getParameterContainer())
    , description("Description", proxy->getParameterContainer())
    , thumbnail("Thumbnail Image File", proxy->getParameterContainer())
    , scriptFile("Script File", proxy->getParameterContainer())
{
    describeDisplayName(displayName);
    describeShownText(description, "Description of the equipment.");
    thumbnail.setDescription("Path to the thumbnail image file to be used to represent this equipment.");
    filterImages(thumbnail);
    scriptFile.setDescription("Reserved for internal use.");
    filterScripts(scriptFile);
}

Equipment::~Equipment() = default;

bool Equipment::isCompatible(QvSim::QvExtension* extension) const
{
    return QvSim::implementationAs<SubEquipmentType>(extension) || QvSim::implementationAs<ExerciseList>(extension) ||
           QvSim::implementationAs<QvSim::IHierarchyView>(extension);
}

bool Equipment::onExtensionAdded(QvSim::QvExtension* extension)
{
    return m_subEquipmentTypes.insert(extension) || m_exerciseCategories.insert(extension);
}

void Equipment::onExtensionRemoved(QvSim::QvExtension* extension)
{
    if (!m_subEquipmentTypes.remove(extension)) {
        m_exerciseCategories.remove(extension);
    }
}

bool Equipment::addSubEquipmentType(QvSim::QvSmartInterface<SubEquipmentType> const& type)
{
    return type && add(type);
}

void Equipment::removeSubEquipmentType(QvSim::QvSmartInterface<SubEquipmentType> const& type)
{
    remove(type);
}

bool Equipment::addExerciseList(QvSim::QvSmartInterface<ExerciseList> const& list)
{
    return list && add(list);
}

void Equipment::removeExerciseList(QvSim::QvSmartInterface<ExerciseList> const& list)
{
    remove(list);
}

std::string const& Equipment::getDisplayName() const
{
    return chooseDisplayName(displayName, *this);
}

} // namespace QvContent
