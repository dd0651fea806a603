#include "training/Exercise.h"

#include "ContentTexts.h"
#include "extensions/TypeUuids.h"
#include "training/ExerciseList.h"

namespace QvContent {

QvSim::QvFactoryKey const Exercise::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kExercise), "Content", "Exercise", "QvFoundationPlugin"};

namespace {

using eDifficultyLevel = Exercise::eDifficultyLevel;

Qv::QvEnum::Register const sDifficultyLevels(
    QvSim::QvEnumTable::EnumType(&typeid(eDifficultyLevel), "QvContent::Exercise::eDifficultyLevel")
        .addValue(eDifficultyLevel::kUnspecified, "Unspecified")
        .addValue(eDifficultyLevel::kEasy, "Easy")
        .addValue(eDifficultyLevel::kMedium, "Medium")
        .addValue(eDifficultyLevel::kHard, "Hard"));

constexpr char kReserved[] = "Reserved for internal use.";

} // namespace

Exercise::SequenceParameters::SequenceParameters(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , useSequenceData("Use Sequence Data", false, this)
    , imageFile("Sequence Image File", this)
    , folder("Sequence Folder", this)
    , path("Sequence Path", this)
{
    for (FieldBase* const field : getChildren()) {
        field->setDescription(kReserved);
    }
    filterImages(imageFile);
}

Exercise::SequenceParameters::~SequenceParameters() = default;

Exercise::Exercise(QvSim::QvExtension* proxy)
    : IExtension(proxy, 0)
    , displayName("Display Name", proxy->getParameterContainer())
    , description("Description", proxy->getParameterContainer())
    , thumbnail("Thumbnail Image File", proxy->getParameterContainer())
    , sceneFile("Scene File", proxy->getParameterContainer())
    , frameRate("Frame Rate", 60.0, proxy->getParameterContainer())
    , difficultyLevel("Difficulty Level", eDifficultyLevel::kUnspecified, proxy->getParameterContainer())
    , sequence("Sequence", proxy->getParameterContainer())
{
    describeDisplayName(displayName);
    describeShownText(description, "Description of the Exercise.");
    thumbnail.setDescription("Path to the thumbnail image file to be used to represent this exercise.");
    filterImages(thumbnail);
    sceneFile.setDescription("Path to the scene file that will be used for this exercise.");
    sceneFile.setNameFilters({"Scene (*.qvscene)", "Python (*.py)", "All Files (*.*)"});
    frameRate.setDescription("Frame rate of the simulation.");
    frameRate.setValidRange(1.0, 1000.0);
    difficultyLevel.getField()->setDescription("Difficulty level of exercise.");
    sequence.setDescription(kReserved);
}

Exercise::~Exercise() = default;

QvSim::QvSmartInterface<ExerciseList> Exercise::getParentExerciseList() const
{
    return ownerAs<ExerciseList>(*this);
}

std::string const& Exercise::getDisplayName() const
{
    return chooseDisplayName(displayName, *this);
}

} // namespace QvContent
