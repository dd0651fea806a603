#pragma once

namespace QvSim {

/// Tells when the captured state of an extension is restored: by ascending priority.
class IExtensionState
{
public:
    /// The priority of extensions whose implementation does not offer this interface.
    static constexpr int kDefaultPriority = 8;

    virtual ~IExtensionState() = 0;

    virtual int getRestoreStatePriority() const = 0;
};

} // namespace QvSim
