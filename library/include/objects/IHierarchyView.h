#pragma once

namespace QvSim {

/// Marks an implementation that shows content of the tree in another order. Equipment, its parts and exercise lists
/// take such extensions among their children, but list them nowhere. The framework calls nothing on it.
class IHierarchyView
{
public:
    virtual ~IHierarchyView() = default;
};

} // namespace QvSim
