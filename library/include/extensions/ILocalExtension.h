#pragma once

namespace QvSim {

/// Marks the implementations whose extensions stay local to each process: their field changes are not sent, and their
/// connections replicate nothing.
class ILocalExtension
{
public:
    virtual ~ILocalExtension() = 0;
};

} // namespace QvSim
