#pragma once

namespace QvSim {

/// Stands around what a process writes without anybody's decision, such as the fields of configurations that it
/// switches off for a moment. A slave that changes replicated fields meanwhile does not take them over: the others hear
/// nothing of it, and the next frame brings the master's values back. What a master writes reaches everybody all the
/// same.
///
///     {
///         UnownedChanges const scope;
///         field.setValue(formerValue);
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
