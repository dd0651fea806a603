#pragma once

#include "QvPlatform/Directory.h"
#include "extensions/QvSmartInterface.h"
#include "training/Equipment.h"
#include "training/Exercise.h"
#include "training/ExerciseList.h"
#include "training/SubEquipmentType.h"

#include <string>
#include <vector>

/// Makes training content of what older installations kept in resource files. For tools and hosts, on the simulation
/// thread; nothing is kept between calls but the resources, which stay in the resource manager.
namespace QvContent {

/// Reads the resource files of a folder and writes the equipment and the exercise lists that they describe beside them,
/// as object files. Image, scene and script names are resolved in the root folder. What is incomplete is left out.
std::vector<QvSim::QvSmartInterface<Equipment>> createEquipmentsFromResources(
    std::string const& resourcePath, std::string const& root);

/// The text as the name of an extension, which has one line: line breaks become blanks.
std::string _extensionName(std::string const& text);

std::vector<QvSim::QvSmartInterface<Equipment>> _createAllEquipmentsFromResources(
    QvPlatform::Directory const& resourceDirectory, QvPlatform::Directory const& rootDirectory);
std::vector<QvSim::QvSmartInterface<ExerciseList>> _createAllExerciseListsFromResourceGroup(
    std::string const& groupName, QvPlatform::Directory const& rootDirectory);
QvSim::QvSmartInterface<ExerciseList> _createExerciseList(
    QvData::Container const* record, QvPlatform::Directory const& rootDirectory);
QvSim::QvSmartInterface<Exercise> _createExercise(
    QvData::Container const* record, QvPlatform::Directory const& rootDirectory);
std::vector<QvSim::QvSmartInterface<SubEquipmentType>> _createAllSubEquipmentTypesFromResourceGroup(
    std::string const& groupName, QvPlatform::Directory const& rootDirectory);

} // namespace QvContent
