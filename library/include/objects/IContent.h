#pragma once

namespace QvSim {

/// Marks the implementations whose extensions, with all that is below them, are content: what a simulation state
/// captures. Ask for it with implementationAs.
class IContent
{
};

} // namespace QvSim
