#pragma once

#include <string>

namespace QvSim {

/// Brings files of earlier releases up to date. Holds nothing; never instantiated.
class QvObjectUpgrade
{
public:
    QvObjectUpgrade() = delete;

    /// Empty when this release reads files of that version, else the message that says why not.
    static std::string validateVersion(unsigned int major, unsigned int minor, std::string const& filename);
};

} // namespace QvSim
