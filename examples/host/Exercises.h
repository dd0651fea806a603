/*
 * Loads an equipment file and searches all its categories for an exercise by its exact name,
 * throwing when the file or the name is no good.
 */
#pragma once

#include "files/QvObjectSerializer.h"
#include "training/Equipment.h"

#include <stdexcept>
#include <string>

/// The exercise of that name that the equipment in the file has. Otherwise the exception says which ones there are.
inline QvSim::QvSmartInterface<QvContent::Exercise> findExercise(std::string const& file, std::string const& name)
{
    QvSim::QvObjectSerializer serializer;
    bool const isLoaded = serializer.load(file, 0);
    auto const* const equipment = QvSim::implementationAs<QvContent::Equipment>(serializer.getObject());
    // A file that loads but holds something other than equipment fails here as well.
    if (!isLoaded || !equipment) {
        throw std::runtime_error("Cannot load the equipment in " + file + "\n" + serializer.getLastErrorMessage());
    }
    std::string known;
    for (auto const& category : equipment->getExerciseCategories()) {
        for (auto const& exercise : category->getExercises()) {
            if (exercise->getName() == name) {
                return exercise;
            }
            // Gathers the names passed on the way, which are used just when the search ends
            // without a match.
            known += "\n    " + exercise->getName() + ": " + exercise->description.getValue();
        }
    }
    throw std::runtime_error(equipment->getDisplayName() + " has no exercise '" + name + "', but these:" + known);
}
