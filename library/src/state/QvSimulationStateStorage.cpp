/*
 * Writes and reads the extension states of a simulation state, followed by its time and frame
 * number. One serialize() serves both directions, so the names and the order of the elements are
 * the same in both. The version stored with the class decides what can be read from older files.
 */
#include "QvSimulationStateStorage.h"

#include "QvExtensionStateStorage.h"
#include "QvPlatform/Log.h"
#include "archives/LoadedPointers.h"
#include "archives/Storable.h"

#include <boost/serialization/traits.hpp>

using boost::serialization::make_nvp;

namespace QvSim {
namespace {

constexpr unsigned int kFirstReadable = 620150828;
constexpr unsigned int kFirstWithTime = 620190903;

using States = Qv::QvArray<QvExtensionState*>;

/// A named element around the array, without class information of its own.
struct ArrayElement : boost::serialization::traits<ArrayElement, boost::serialization::object_serializable,
                          boost::serialization::track_never>
{
    // Keeps a reference, so loading fills the caller's array. Such elements are short-lived
    // locals, which is why their addresses must not be tracked as object identities.
    explicit ArrayElement(States& states)
        : states(states)
    {
    }

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        archive& make_nvp("Array", states);
    }

    States& states;
};

} // namespace

template <class Archive>
void QvSimulationState::serialize(Archive& archive, unsigned int version)
{
    if (version < kFirstReadable) {
        Qv::LogError("This file is too old to be readable.\n");
        return;
    }
    if constexpr (Archive::is_loading::value) {
        QvPersistence::LoadedPointers<QvExtensionState> loaded(archive);
        ArrayElement element(loaded.pointers);
        archive& make_nvp("Ext", element);
        // add() sorts each state in by its restore priority, so the order in the file need not be
        // trusted. Null entries are skipped here, since add() would log an error for each.
        for (auto& state : loaded.take()) {
            if (state) {
                add(std::move(state));
            }
        }
    } else {
        States states;
        states.reserve(mExtensionStates.size());
        for (auto const& state : mExtensionStates) {
            // Borrowed for the time of writing: mExtensionStates remains the owner.
            states.push_back(state.get());
        }
        ArrayElement element(states);
        archive& make_nvp("Ext", element);
    }
    // A file of version 620180000, for example, is readable but has no time: both values then stay
    // as they were.
    if (version >= kFirstWithTime) {
        archive& make_nvp("SimulationTime", mSimulationTime);
        archive& make_nvp("FrameNumber", mFrameNumber);
    }
}

QV_INSTANTIATE_SERIALIZE(QvSimulationState)

} // namespace QvSim

BOOST_CLASS_EXPORT_IMPLEMENT(QvSim::QvSimulationState)
