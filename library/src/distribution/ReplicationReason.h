#pragma once

#include <cstdint>

namespace QvSim {

/// Why a field is replicated. It stays so until the last of its reasons is removed.
enum class ReplicationReason : std::uint8_t
{
    /// A connection takes its value to another field.
    kFeedsOthers = 1,
    /// It belongs to the interface of an object (QvQHLInterface). A master adds it only when it changes.
    kInterface = 2,
    /// It carries kMetadataReplicated.
    kMarked = 4,
    /// Its device is being calibrated.
    kDeviceTransfer = 8,
    /// Another process has changed it.
    kOwnedElsewhere = 16,
    /// It belongs to a device, and the master's frames carry it: a mapping may be connected there and not here.
    kNeededByMaster = 32,
    /// A control interface leads to it. The master alone drives machines, and the slaves follow.
    kControlled = 64,
    /// Several connections feed it, and it has the value of the source that changed last. Slaves cannot tell which one
    /// that was: they set the sources in the order of the frame.
    kFedBySeveral = 128
};

class ReplicationReasons
{
public:
    void add(ReplicationReason reason) { m_bits |= static_cast<std::uint8_t>(reason); }

    void remove(ReplicationReason reason) { m_bits &= static_cast<std::uint8_t>(~static_cast<std::uint8_t>(reason)); }

    bool contains(ReplicationReason reason) const { return (m_bits & static_cast<std::uint8_t>(reason)) != 0; }

    bool isOnly(ReplicationReason reason) const { return m_bits == static_cast<std::uint8_t>(reason); }

    void clear() { m_bits = 0; }

    bool empty() const { return m_bits == 0; }

private:
    std::uint8_t m_bits = 0;
};

} // namespace QvSim
