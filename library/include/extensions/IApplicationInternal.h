#pragma once

namespace QvSim {

class QvContentID;
struct QvFactoryKey;

/// Marks the modules and services that the application makes for itself; they are never cloned.
class IApplicationInternal
{
public:
    virtual ~IApplicationInternal() = 0;

    // Both act on the extension behind the implementation, if it is one.
    void setFactoryKey(QvFactoryKey const& key);
    void setContentID(QvContentID const& id);
};

} // namespace QvSim
