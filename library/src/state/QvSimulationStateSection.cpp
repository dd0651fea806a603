/*
 * Stores a simulation state as one section of a file: a single serialize() handles the data of the
 * base section first and then the state, for writing and for reading.
 */
#include "state/QvSimulationStateSection.h"

#include "QvSimulationStateStorage.h"
#include "archives/LoadedPointers.h"
#include "archives/Storable.h"

BOOST_CLASS_EXPORT_KEY2(QvSim::QvSimulationStateSection, "QvSim::QvSimulationStateSection")

using boost::serialization::make_nvp;

namespace QvSim {

QvSimulationStateSection::QvSimulationStateSection(QvSimulationState* state)
    : mSimulationState(state)
{
}

template <class Archive>
void QvSimulationStateSection::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("QvFileSection", boost::serialization::base_object<QvPersistence::QvFileSection>(*this));
    if constexpr (Archive::is_loading::value) {
        // release() gives up the ownership that loadOwned() returned, because mSimulationState
        // takes over the loaded state.
        mSimulationState = QvPersistence::loadOwned<QvSimulationState>(archive, "SimulationState").release();
    } else {
        // The archive gets a plain pointer, under the same name that loading asks for.
        QvSimulationState* state = mSimulationState.get();
        archive& make_nvp("SimulationState", state);
    }
}

QV_INSTANTIATE_SERIALIZE(QvSimulationStateSection)

} // namespace QvSim

BOOST_CLASS_EXPORT_IMPLEMENT(QvSim::QvSimulationStateSection)
