#pragma once

namespace QvSim {

/// The server through which remote tools reach the application. A plug-in implements it; the application's context
/// answers it.
class RemoteAccessManager
{
public:
    virtual bool isServerRunning() = 0;
    virtual void enableServer(bool enable) = 0;
    virtual bool isServerEnabled() = 0;
    virtual void setListeningPort(unsigned short port) = 0;
    virtual unsigned short getListeningPort() = 0;
    virtual ~RemoteAccessManager() = default;
};

} // namespace QvSim
