// The I/O service and the channels on it. Boost.Asio takes long to compile: what needs it for datagrams stands here.
#include "distribution/UdpChannelFactory.h"

#include "QvPlatform/Log.h"
#include "distribution/BoostIoServiceManager.h"
#include "distribution/UdpDataHandlerInterface.h"
#include "distribution/UdpRxChannelInterface.h"
#include "distribution/UdpTxChannelInterface.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/multicast.hpp>
#include <boost/asio/ip/udp.hpp>
#include <boost/thread/thread.hpp>

#include <array>
#include <cstddef>
#include <exception>
#include <memory>
#include <mutex>
#include <vector>

namespace QvSim {

// Runs the I/O service on a thread of its own. The order of the members matters: the thread comes
// last, since it starts to run the service as soon as it is made and needs the service and the
// work to exist.
struct BoostIoServiceManager::Impl
{
    boost::asio::io_context service;
    /// Without work the thread would end.
    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work{service.get_executor()};
    boost::thread thread{[this] { service.run(); }};
};

BoostIoServiceManager::BoostIoServiceManager()
    : m_impl(new Impl)
{
}

BoostIoServiceManager& BoostIoServiceManager::instance()
{
    // Made at the first call and never deleted, so the service and its thread outlast static
    // objects that still use a socket at the end of the process.
    static BoostIoServiceManager& manager = *new BoostIoServiceManager;
    return manager;
}

boost::asio::io_context& BoostIoServiceManager::getIoService()
{
    return m_impl->service;
}

namespace {

using boost::asio::ip::udp;

udp::endpoint endpoint(std::string const& address, unsigned short port)
{
    // make_address takes numeric addresses only and throws for anything else, a host name for
    // instance.
    return {boost::asio::ip::make_address(address), port};
}

void openAndBind(udp::socket& socket, udp::endpoint const& local)
{
    socket.open(local.protocol());
    // Has to come before bind to have an effect. It lets several sockets on this machine share the
    // port.
    socket.set_option(udp::socket::reuse_address(true));
    socket.bind(local);
}

/// Linux gives a socket the datagrams of every group that anybody on the machine has joined, unless told not to: two
/// simulations side by side would share their clocks.
void hearOnlyOwnGroups(udp::socket& socket, udp const& protocol)
{
    int const no = 0;
    if (protocol == udp::v4()) {
        ::setsockopt(socket.native_handle(), IPPROTO_IP, IP_MULTICAST_ALL, &no, sizeof no);
    } else {
        ::setsockopt(socket.native_handle(), IPPROTO_IPV6, IPV6_MULTICAST_ALL, &no, sizeof no);
    }
}

void joinGroup(udp::socket& socket, udp::endpoint const& group, udp::endpoint const& local)
{
    using boost::asio::ip::multicast::join_group;
    // IPv4 names the interface by its address, IPv6 by its index, which is taken from the scope id
    // of the group; 0 leaves the choice to the system. A group of the other address family makes
    // the conversion throw.
    if (local.protocol() == udp::v4()) {
        socket.set_option(join_group(group.address().to_v4(), local.address().to_v4()));
    } else {
        socket.set_option(join_group(group.address().to_v6(), group.address().to_v6().scope_id()));
    }
}

/// The receiving end. The receive that is under way shares it with the channel, since the I/O thread may hear of the
/// channel's end only later.
class Reception : public std::enable_shared_from_this<Reception>
{
public:
    Reception(udp::endpoint const& group, udp::endpoint const& local)
        : m_group(group)
        , m_socket(BoostIoServiceManager::instance().getIoService())
        , m_local(local)
    {
    }

    // Not part of the constructor: receiveNext calls shared_from_this, which needs a shared_ptr
    // that already owns the object.
    void start()
    {
        std::lock_guard const lock(m_mutex);
        // A socket bound to one address hears no group.
        openAndBind(m_socket, udp::endpoint(m_local.protocol(), m_local.port()));
        hearOnlyOwnGroups(m_socket, m_local.protocol());
        joinGroup(m_socket, m_group, m_local);
        receiveNext();
    }

    /// Waits for a handler that is being called; afterwards none is called any more.
    void stop()
    {
        std::lock_guard const lock(m_mutex);
        // Ends the receive under way with an error; its completion then lets go of the Reception.
        m_socket.close();
    }

    // Keeps the bare pointer, so the handler has to live until remove has returned. One added
    // twice is called twice for each datagram.
    void add(UdpDataHandlerInterface* handler)
    {
        std::lock_guard const lock(m_mutex);
        m_handlers.push_back(handler);
    }

    // Takes out every entry of this handler. The lock waits for a handler that is running, so
    // afterwards this one is not called again.
    void remove(UdpDataHandlerInterface* handler)
    {
        std::lock_guard const lock(m_mutex);
        std::erase(m_handlers, handler);
    }

private:
    /// Any datagram fits.
    static constexpr std::size_t kBufferSize = 65536;

    void receiveNext()
    {
        // The buffer and the sender are written while the receive is under way; self keeps them
        // alive until it has completed.
        m_socket.async_receive_from(boost::asio::buffer(m_buffer), m_sender,
            [self = shared_from_this()](
                boost::system::error_code const& error, std::size_t size) { self->handleReceive(error, size); });
    }

    void handleReceive(boost::system::error_code const& error, std::size_t size)
    {
        std::lock_guard const lock(m_mutex);
        // A receive may have completed without error just before stop closed the socket, with this
        // call still waiting for the lock; the second test catches that. Without a new receive,
        // the reference held for this one goes away.
        if (error || !m_socket.is_open()) {
            return;
        }
        // An empty datagram says nothing.
        if (size > 0) {
            // The mutex is held and is not recursive: a handler that calls add or remove from
            // here, or destroys the channel, would block itself.
            for (UdpDataHandlerInterface* const handler : m_handlers) {
                handler->handleData(m_buffer.data(), size);
            }
        }
        // Only now, since the next datagram overwrites the buffer that the handlers have just
        // read.
        receiveNext();
    }

    udp::endpoint const m_group;
    udp::socket m_socket;
    udp::endpoint const m_local;
    udp::endpoint m_sender;
    std::vector<UdpDataHandlerInterface*> m_handlers;
    std::array<char, kBufferSize> m_buffer{};
    /// Guards all of it, also while handlers run.
    std::mutex m_mutex;
};

class QvSimUdpRxChannel : public UdpRxChannelInterface
{
public:
    QvSimUdpRxChannel(udp::endpoint const& group, udp::endpoint const& local)
        : m_reception(std::make_shared<Reception>(group, local))
    {
        // When start throws, the channel exists but receives nothing.
        try {
            m_reception->start();
        } catch (std::exception const& error) {
            Qv::LogErrorNoThrow("QvSimUdpRxChannel::QvSimUdpRxChannel() catched exception: %s\n", error.what());
        }
    }

    ~QvSimUdpRxChannel() override
    {
        try {
            m_reception->stop();
        } catch (std::exception const& error) {
            Qv::LogErrorNoThrow("QvSimUdpRxChannel::~QvSimUdpRxChannel() catched exception: %s\n", error.what());
        }
    }

    void registerHandler(UdpDataHandlerInterface* handler) override { m_reception->add(handler); }

    void unregisterHandler(UdpDataHandlerInterface* handler) override { m_reception->remove(handler); }

private:
    std::shared_ptr<Reception> m_reception;
};

class QvSimUdpTxChannel : public UdpTxChannelInterface
{
public:
    QvSimUdpTxChannel(udp::endpoint const& group, udp::endpoint const& local)
        : m_group(group)
        , m_socket(BoostIoServiceManager::instance().getIoService())
    {
        try {
            openAndBind(m_socket, local);
        } catch (std::exception const& error) {
            Qv::LogErrorNoThrow("QvSimUdpTxChannel::QvSimUdpTxChannel() catched exception: %s\n", error.what());
        }
    }

    bool send(char* data, unsigned long size) override
    {
        try {
            // Sends on the calling thread. More bytes than a datagram can carry, 70000 for
            // instance, make send_to throw, and the result is false.
            return m_socket.send_to(boost::asio::buffer(data, size), m_group) == size;
        } catch (std::exception const& error) {
            Qv::LogWarn("QvSimUdpTxChannel::send() caught exception: %s\n", error.what());
            return false;
        }
    }

private:
    udp::endpoint const m_group;
    udp::socket m_socket;
};

} // namespace

// The caller owns the channel. An address that cannot be parsed throws from here, while errors in
// opening the socket are only logged.
UdpRxChannelInterface* UdpChannelFactory::createRxChannel(
    std::string const& address, unsigned short port, std::string const& interfaceAddress)
{
    return new QvSimUdpRxChannel(endpoint(address, port), endpoint(interfaceAddress, port));
}

UdpTxChannelInterface* UdpChannelFactory::createTxChannel(
    std::string const& address, unsigned short port, std::string const& interfaceAddress)
{
    return new QvSimUdpTxChannel(endpoint(address, port), endpoint(interfaceAddress, port));
}

} // namespace QvSim
