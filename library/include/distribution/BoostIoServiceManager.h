#pragma once

namespace boost::asio {

class io_context;

} // namespace boost::asio

namespace QvSim {

/// The I/O service of the process, for sockets and timers, with a thread of its own that runs until the process ends.
/// Any thread may ask for it.
class BoostIoServiceManager
{
public:
    /// Made by the first call. Throws when no thread can be started.
    static BoostIoServiceManager& instance();

    BoostIoServiceManager(BoostIoServiceManager const&) = delete;
    BoostIoServiceManager& operator=(BoostIoServiceManager const&) = delete;

    boost::asio::io_context& getIoService();

private:
    struct Impl;

    BoostIoServiceManager();
    ~BoostIoServiceManager() = default;

    Impl* m_impl;
};

} // namespace QvSim
