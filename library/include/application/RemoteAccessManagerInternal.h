#pragma once

#include "application/RemoteAccessManager.h"

namespace QvSim {

/// The part of the remote access that only the application calls, when it starts and ends. The plug-in gives the codes
/// their meaning.
class RemoteAccessManagerInternal : public RemoteAccessManager
{
public:
    virtual void attach(int code) = 0;
    virtual void detach(int code) = 0;
};

} // namespace QvSim
