#pragma once

namespace QvSim {

/// Lives while a process writes values that no user or plug-in has decided on, such as the fields of configurations
/// that it switches off for a moment. A slave does not own the replicated fields that it changes meanwhile: the other
/// processes are not told, and the next frame brings the master's values back. What a master writes reaches the slaves
/// all the same.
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
