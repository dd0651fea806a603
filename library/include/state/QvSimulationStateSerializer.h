#pragma once

#include "Qv/QvSmartPtr.h"
#include "files/QvFile.h"
#include "state/QvSimulationState.h"

#include <iosfwd>
#include <string>

namespace QvSim {

/// Saves simulation states to files and loads them. States that go through JSON come back without their values: that
/// form has no place for bytes.
///
/// Made where it is needed, one for a file, and used by one thread. On failure the operations answer false; the file
/// logs a warning.
class QvSimulationStateSerializer
{
public:
    /// To load a state. Without a file the serializer has its own.
    explicit QvSimulationStateSerializer(QvPersistence::QvFile* file = nullptr);
    /// To save the state.
    explicit QvSimulationStateSerializer(QvSimulationState* state);
    QvSimulationStateSerializer(QvSimulationStateSerializer const&) = delete;
    QvSimulationStateSerializer& operator=(QvSimulationStateSerializer const&) = delete;
    virtual ~QvSimulationStateSerializer();

    /// True when the file has a section for a state.
    bool isValid() const;
    /// The state that was loaded or is to be saved. Hold it to keep it longer than the serializer.
    QvSimulationState* getSimulationState() const;
    void setSimulationState(QvSimulationState* state);

    // The flags and names are those of QvFile: 0 writes the binary form, and reads every form.

    /// Replaces the file only when everything is written.
    bool save(std::string const& fileName, int flags, std::string const& referenceName);
    bool save(std::ostream& stream, std::string const& fileName, int flags);

    /// False also when the file holds something else.
    bool load(std::string const& fileName, int flags, std::string const& referenceName);
    bool load(std::istream& stream, std::string const& fileName, int flags);

private:
    void _createSections();
    bool takeLoadedState(bool isLoaded);

    Qv::QvSmartPtr<QvPersistence::QvFile> mFile;
    Qv::QvSmartPtr<QvSimulationState> mSimulationState;
};

} // namespace QvSim
