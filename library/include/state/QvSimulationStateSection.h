#pragma once

#include "Qv/QvSmartPtr.h"
#include "files/QvFileSection.h"
#include "state/QvSimulationState.h"

namespace QvSim {

/// The section of a state file that holds the state. The file owns it.
class QvSimulationStateSection : public QvPersistence::QvFileSection
{
public:
    /// Null for a section that will be read.
    explicit QvSimulationStateSection(QvSimulationState* state = nullptr);

    char const* getClassName() const override { return "QvSimulationStateSection"; }

    void declareReferencableObjects(QvPersistence::QvFile*) override {}

    QvSimulationState* getSimulationState() const { return mSimulationState.get(); }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    Qv::QvSmartPtr<QvSimulationState> mSimulationState;
};

} // namespace QvSim
