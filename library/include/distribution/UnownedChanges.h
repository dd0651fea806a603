#pragma once

namespace QvSim {

/// Stands around what a process writes without anybody's decision, such as the value of a device that has just been
/// connected. A slave that changes replicated fields meanwhile does not take them over: the others hear nothing of it,
/// and the next frame brings the master's values back. What a master writes reaches everybody all the same.
///
///     {
///         UnownedChanges const scope;
///         input.setValue(device.getValue());
///     }
///
/// Counts for the thread that makes it.
class UnownedChanges
{
public:
    UnownedChanges();
    ~UnownedChanges();
    UnownedChanges(UnownedChanges const&) = delete;
    UnownedChanges& operator=(UnownedChanges const&) = delete;

    static bool areBeingMade();
};

} // namespace QvSim
