#pragma once

#include "QvData/Field.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"
#include "objects/TypedChildren.h"
#include "training/Exercise.h"

#include <string>
#include <vector>

namespace QvContent {

/// A group of exercises, a category of an equipment. Changes on the thread that changes its object.
class ExerciseList : public QvSim::IObject
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    explicit ExerciseList(QvSim::QvObject* proxy);
    ~ExerciseList() override;

    bool isCompatible(QvSim::QvExtension* extension) const override;
    bool onExtensionAdded(QvSim::QvExtension* extension) override;
    void onExtensionRemoved(QvSim::QvExtension* extension) override;

    /// In the order of the object's children.
    std::vector<QvSim::QvSmartInterface<Exercise>> const& getExercises() const { return m_exercises.get(); }

    /// False when the object refuses the exercise.
    bool addExercise(QvSim::QvSmartInterface<Exercise> const& exercise);
    void removeExercise(QvSim::QvSmartInterface<Exercise> const& exercise);

    /// The name to show: the object's own when the content gives no other.
    std::string const& getDisplayName() const;

    QvData::Field<std::string> displayName;

private:
    QvSim::TypedChildren<Exercise> m_exercises;
};

} // namespace QvContent
