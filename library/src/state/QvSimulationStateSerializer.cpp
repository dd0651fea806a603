/*
 * Saves a simulation state to a file or stream and loads it back, by way of a QvFile that carries
 * the state in a QvSimulationStateSection. Saving puts mSimulationState into a new section before
 * the file is written. Loading goes the other way: the file reads its sections, and
 * takeLoadedState() fetches the state from them.
 */
#include "state/QvSimulationStateSerializer.h"

#include "files/FirstSection.h"
#include "state/QvSimulationStateSection.h"

namespace QvSim {

using QvPersistence::QvFile;

QvSimulationStateSerializer::QvSimulationStateSerializer(QvFile* file)
    : mFile(file)
{
    if (!mFile) {
        // Without a file from the caller an own one is made, so that the other methods can use
        // mFile unchecked.
        mFile = new QvFile;
    }
    if (isValid()) {
        mFile->setFileType(QvFile::eSimulationState);
    }
}

QvSimulationStateSerializer::QvSimulationStateSerializer(QvSimulationState* state)
    : QvSimulationStateSerializer()
{
    mSimulationState = state;
}

QvSimulationStateSerializer::~QvSimulationStateSerializer() = default;

bool QvSimulationStateSerializer::isValid() const
{
    return QvPersistence::getFirstSection<QvSimulationStateSection>(*mFile) != nullptr;
}

QvSimulationState* QvSimulationStateSerializer::getSimulationState() const
{
    // A section in the file wins over mSimulationState, which counts only while there is none, as
    // after construction from a state.
    auto const* const section = QvPersistence::getFirstSection<QvSimulationStateSection>(*mFile);
    return section ? section->getSimulationState() : mSimulationState.get();
}

void QvSimulationStateSerializer::setSimulationState(QvSimulationState* state)
{
    mSimulationState = state;
    _createSections();
}

void QvSimulationStateSerializer::_createSections()
{
    QvPersistence::setFirstSection(*mFile, std::make_unique<QvSimulationStateSection>(mSimulationState.get()));
    mFile->setFileType(QvFile::eSimulationState);
}

bool QvSimulationStateSerializer::save(std::string const& fileName, int flags, std::string const& referenceName)
{
    // The constructor that takes a state makes no section, so saving has to.
    _createSections();
    return mFile->save(fileName, flags, referenceName);
}

bool QvSimulationStateSerializer::save(std::ostream& stream, std::string const& fileName, int flags)
{
    _createSections();
    return mFile->save(stream, fileName, flags);
}

bool QvSimulationStateSerializer::load(std::string const& fileName, int flags, std::string const& referenceName)
{
    // getSimulationState() falls back to this member: if it kept the former state, a failed load
    // would return that one and report success.
    mSimulationState = nullptr;
    return takeLoadedState(mFile->load(fileName, flags, referenceName));
}

bool QvSimulationStateSerializer::load(std::istream& stream, std::string const& fileName, int flags)
{
    mSimulationState = nullptr;
    return takeLoadedState(mFile->load(stream, fileName, flags));
}

/// After a failed load mFile may still have the sections of the file before: their state must not pass for the wanted
/// one.
bool QvSimulationStateSerializer::takeLoadedState(bool isLoaded)
{
    if (!isLoaded) {
        mFile->clearSections();
    }
    mSimulationState = getSimulationState();
    return static_cast<bool>(mSimulationState);
}

} // namespace QvSim
