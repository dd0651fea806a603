#include "training/ExerciseList.h"

#include "ContentTexts.h"
#include "extensions/TypeUuids.h"
#include "objects/IHierarchyView.h"

namespace QvContent {

QvSim::QvFactoryKey const ExerciseList::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kExerciseList), "Content", "ExerciseList", "QvFoundationPlugin"};

ExerciseList::ExerciseList(QvSim::QvObject* proxy)
    : IObject(proxy, 0)
    , displayName("Display Name", proxy->getParameterContainer())
{
    describeDisplayName(displayName);
}

ExerciseList::~ExerciseList() = default;

bool ExerciseList::isCompatible(QvSim::QvExtension* extension) const
{
    return QvSim::implementationAs<Exercise>(extension) || QvSim::implementationAs<QvSim::IHierarchyView>(extension);
}

bool ExerciseList::onExtensionAdded(QvSim::QvExtension* extension)
{
    return m_exercises.insert(extension);
}

void ExerciseList::onExtensionRemoved(QvSim::QvExtension* extension)
{
    m_exercises.remove(extension);
}

bool ExerciseList::addExercise(QvSim::QvSmartInterface<Exercise> const& exercise)
{
    return exercise && add(exercise);
}

void ExerciseList::removeExercise(QvSim::QvSmartInterface<Exercise> const& exercise)
{
    remove(exercise);
}

std::string const& ExerciseList::getDisplayName() const
{
    return chooseDisplayName(displayName, *this);
}

} // namespace QvContent
