#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace QvSim {

class QvExtension;
class QvExtensionState;

/// The captured states of many extensions, with the simulation time and frame of the capture. Restores them in the
/// order of their priorities. Shared through QvSmartPtr; belongs to the simulation thread.
class QvSimulationState : public Qv::QvRefCount
{
public:
    struct ExtensionStatePrioritySorter
    {
        bool operator()(
            std::unique_ptr<QvExtensionState> const& left, std::unique_ptr<QvExtensionState> const& right) const;
    };

    /// In the order of their priorities; those of one priority in the order of addition.
    using ExtensionStates = std::vector<std::unique_ptr<QvExtensionState>>;

    QvSimulationState();
    QvSimulationState(QvSimulationState const& other);
    QvSimulationState(QvSimulationState&& other) noexcept;
    QvSimulationState& operator=(QvSimulationState const& other);
    QvSimulationState& operator=(QvSimulationState&& other) noexcept;
    ~QvSimulationState() override;

    /// Seconds.
    void setSimulationTime(double time) { mSimulationTime = time; }

    double getSimulationTime() const { return mSimulationTime; }

    void setFrameNumber(std::uint32_t frame) { mFrameNumber = frame; }

    std::uint32_t getFrameNumber() const { return mFrameNumber; }

    void add(std::unique_ptr<QvExtensionState> state);
    /// Captures the extensions, many at a time on worker threads, and returns when all are done.
    void add(Qv::QvArray<QvExtension*> const& extensions);

    /// False when the content no longer fits the state; the reasons are appended to the text, if there is one.
    bool canRestore(std::string* reasons) const;
    /// Callers restore in two passes: this one first. Neither does anything when the state cannot be restored. Fields
    /// that have their captured values already are left alone.
    void restore() const;
    void restorePositionsAndOutputs() const;

    void reset();

    ExtensionStates const& getExtensionStates() const { return mExtensionStates; }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    ExtensionStates mExtensionStates;
    double mSimulationTime = 0;
    std::uint32_t mFrameNumber = 0;
};

} // namespace QvSim
