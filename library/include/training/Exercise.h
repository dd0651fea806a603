#pragma once

#include "Qv/QvString.h"
#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

#include <cstdint>
#include <string>

namespace QvContent {

class ExerciseList;

/// One training task: what tools show of it, and the scene that it runs in. Belongs to the simulation thread.
class Exercise : public QvSim::IExtension
{
public:
    /// The numbers stand in files.
    enum class eDifficultyLevel : std::int32_t
    {
        kUnspecified = 0,
        kEasy = 1,
        kMedium = 2,
        kHard = 3
    };

    /// For the tools that play the exercise as a sequence.
    class SequenceParameters : public QvData::Container
    {
    public:
        SequenceParameters(Qv::QvID const& id, QvData::Container* parent);
        ~SequenceParameters() override;

        QvData::Field<bool> useSequenceData;
        QvData::Field<Qv::QvString<512>> imageFile;
        QvData::Field<std::string> folder;
        QvData::Field<std::string> path;
    };

    static QvSim::QvFactoryKey const kFactoryKey;

    explicit Exercise(QvSim::QvExtension* proxy);
    ~Exercise() override;

    /// Empty while the exercise is in no list.
    QvSim::QvSmartInterface<ExerciseList> getParentExerciseList() const;

    /// The name to show: the extension's own when the content gives no other.
    std::string const& getDisplayName() const;

    QvData::Field<std::string> displayName;
    QvData::Field<std::string> description;
    QvData::Field<Qv::QvString<512>> thumbnail;
    QvData::Field<Qv::QvString<512>> sceneFile;
    QvData::Field<double> frameRate;
    QvData::Field<eDifficultyLevel> difficultyLevel;
    SequenceParameters sequence;
};

} // namespace QvContent
