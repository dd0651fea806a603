#pragma once

#include "Qv/QvString.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"
#include "objects/TypedChildren.h"
#include "training/ExerciseList.h"
#include "training/SubEquipmentType.h"

#include <string>
#include <vector>

namespace QvContent {

/// What people train on: a machine with the parts that it can be fitted with and the exercises that are made for it.
/// Changes on the thread that changes its object.
class Equipment : public QvSim::IObject
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    explicit Equipment(QvSim::QvObject* proxy);
    ~Equipment() override;

    bool isCompatible(QvSim::QvExtension* extension) const override;
    bool onExtensionAdded(QvSim::QvExtension* extension) override;
    void onExtensionRemoved(QvSim::QvExtension* extension) override;

    // Both in the order of the object's children.
    std::vector<QvSim::QvSmartInterface<SubEquipmentType>> const& getSubEquipmentTypes() const
    {
        return m_subEquipmentTypes.get();
    }

    std::vector<QvSim::QvSmartInterface<ExerciseList>> const& getExerciseCategories() const
    {
        return m_exerciseCategories.get();
    }

    // False when the object refuses the child.
    bool addSubEquipmentType(QvSim::QvSmartInterface<SubEquipmentType> const& type);
    void removeSubEquipmentType(QvSim::QvSmartInterface<SubEquipmentType> const& type);
    bool addExerciseList(QvSim::QvSmartInterface<ExerciseList> const& list);
    void removeExerciseList(QvSim::QvSmartInterface<ExerciseList> const& list);

    /// The name to show: the object's own when the content gives no other.
    std::string const& getDisplayName() const;

    QvData::Field<std::string> displayName;
    QvData::Field<std::string> description;
    QvData::Field<Qv::QvString<512>> thumbnail;
    QvData::Field<Qv::QvString<512>> scriptFile;

private:
    QvSim::TypedChildren<SubEquipmentType> m_subEquipmentTypes;
    QvSim::TypedChildren<ExerciseList> m_exerciseCategories;
};

} // namespace QvContent
