#include "WaitingPushes.h"

#include "Qv/AllSteps.h"
#include "application/QvApplication.h"
#include "objects/QvContentRegistry.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace QvSim {
namespace {

/// As the id stands in a payload.
std::array<std::uint8_t, 2 * sizeof(std::uint64_t)> payloadBytesOf(PushedIDs::RawID const& id)
{
    std::array<std::uint8_t, 2 * sizeof(std::uint64_t)> bytes;
    std::memcpy(bytes.data(), &id.first, sizeof id.first);
    std::memcpy(bytes.data() + sizeof id.first, &id.second, sizeof id.second);
    return bytes;
}

} // namespace

WaitingPushes::WaitingPushes(QvApplication& application, std::function<void(Payload const&)> receive)
    : m_application(application)
    , m_receive(std::move(receive))
{
}

WaitingPushes::~WaitingPushes() = default;

bool WaitingPushes::keep(Payload const& payload)
{
    PushedIDs const ids = PushedIDs::from(payload);
    // Received later, a former push of the extension would bring back older values.
    std::erase_if(m_pushes, [&](Push const& former) { return former.ids.extension == ids.extension; });
    bool const mustWait = ids.owner != PushedIDs::RawID() && !QvContentRegistry::isInApplication(ids.owner) &&
                          QvContentRegistry::getExtensionsFromRawID(ids.extension).empty();
    if (mustWait) {
        m_pushes.push_back({ids, payload});
    }
    listenWhilePushesWait();
    return mustWait;
}

void WaitingPushes::forget(PushedIDs::RawID const& extension)
{
    std::erase_if(
        m_pushes, [&](Push const& push) { return push.ids.extension == extension || push.ids.owner == extension; });
    listenWhilePushesWait();
}

/// The payload may name the extension in several places: as the pushed one, as its owner, as one below it or in a field
/// that points at it. Ids are random, so equal bytes are always the id.
void WaitingPushes::changeID(PushedIDs::RawID const& previous, PushedIDs::RawID const& next)
{
    auto const former = payloadBytesOf(previous);
    auto const replacement = payloadBytesOf(next);
    for (Push& push : m_pushes) {
        auto place = push.payload.begin();
        while ((place = std::search(place, push.payload.end(), former.begin(), former.end())) != push.payload.end()) {
            place = std::copy(replacement.begin(), replacement.end(), place);
        }
        push.ids = PushedIDs::from(push.payload);
    }
}

void WaitingPushes::clear()
{
    m_pushes.clear();
    listenWhilePushesWait();
}

void WaitingPushes::listenWhilePushesWait()
{
    if (m_pushes.empty() == !m_dispatcher) {
        return;
    }
    if (auto const former = std::exchange(m_dispatcher, nullptr)) {
        former->unregisterListener(this);
    } else {
        m_dispatcher = m_application.getContentDispatcher();
        m_dispatcher->registerListener(this);
    }
}

/// The extension is still on its way into the application, and may get children meanwhile.
void WaitingPushes::onExtensionAdded(QvExtension*)
{
    if (!std::exchange(m_willReceive, true)) {
        m_application.getApplicationContext().executeLater(
            [self = Qv::QvSmartPtr<WaitingPushes>(this)] { self->receiveReady(); });
    }
}

std::optional<WaitingPushes::Payload> WaitingPushes::takeReady()
{
    auto const push = std::find_if(m_pushes.begin(), m_pushes.end(),
        [](Push const& waiting) { return QvContentRegistry::isInApplication(waiting.ids.owner); });
    if (push == m_pushes.end()) {
        return {};
    }
    Payload payload = std::move(push->payload);
    m_pushes.erase(push);
    return payload;
}

/// Takes one push at a time, since each may bring the owner for which others wait.
void WaitingPushes::receiveReady()
{
    m_willReceive = false;
    Qv::AllSteps steps;
    while (auto const payload = takeReady()) {
        steps.run([&] { m_receive(*payload); });
    }
    listenWhilePushesWait();
    steps.finish();
}

} // namespace QvSim
