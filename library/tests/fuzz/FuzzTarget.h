#pragma once

#include <string>
#include <vector>

/// A reader of bytes that come from outside. A static object enters it in the program: a new source file in this folder
/// is all that a new reader needs.
class FuzzTarget
{
public:
    /// Inputs that the reader accepts: the changed ones are made of them. Short ones find more.
    using Seeds = std::vector<std::string> (*)();
    /// May throw std::exception, and has to leave nothing behind.
    using Reader = void (*)(std::string const& input);

    FuzzTarget(char const* name, Seeds makeSeeds, Reader read)
        : name(name)
        , makeSeeds(makeSeeds)
        , read(read)
    {
        all().push_back(this);
    }

    FuzzTarget(FuzzTarget const&) = delete;
    FuzzTarget& operator=(FuzzTarget const&) = delete;

    static std::vector<FuzzTarget const*>& all()
    {
        static std::vector<FuzzTarget const*> targets;
        return targets;
    }

    char const* const name;
    Seeds const makeSeeds;
    Reader const read;
};
