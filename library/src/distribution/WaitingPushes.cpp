#include "WaitingPushes.h"

#include "Qv/ByteReader.h"

#include <utility>

namespace QvSim {
namespace {

bool isPresent(PushedIDs::RawID const& id)
{
    return !QvContentRegistry::getExtensionsFromRawID(id).empty();
}

QvContentID toContentID(PushedIDs::RawID const& id)
{
    return QvContentID::createFromWords(id.first, id.second);
}

} // namespace

WaitingPushes::WaitingPushes(std::function<void()> onOwnerCame)
    : m_onOwnerCame(std::move(onOwnerCame))
{
}

WaitingPushes::~WaitingPushes()
{
    take();
}

bool WaitingPushes::keep(Payload const& payload)
{
    ByteReader bytes(payload.data(), payload.size());
    PushedIDs ids;
    ids.read(bytes);
    if (ids.owner == PushedIDs::RawID() || isPresent(ids.owner) || isPresent(ids.extension)) {
        return false;
    }
    std::erase_if(m_pushes, [&](Push const& former) { return former.ids.extension == ids.extension; });
    m_pushes.push_back({ids, payload});
    QvContentRegistry::addListener(this, toContentID(ids.owner));
    return true;
}

void WaitingPushes::forget(PushedIDs::RawID const& extension)
{
    std::erase_if(
        m_pushes, [&](Push const& push) { return push.ids.extension == extension || push.ids.owner == extension; });
    QvContentRegistry::removeListener(this, toContentID(extension));
}

std::vector<WaitingPushes::Payload> WaitingPushes::take()
{
    std::vector<Payload> payloads;
    for (Push& push : std::exchange(m_pushes, {})) {
        QvContentRegistry::removeListener(this, toContentID(push.ids.owner));
        payloads.push_back(std::move(push.payload));
    }
    return payloads;
}

void WaitingPushes::onExtensionRegistered(QvExtension*)
{
    m_onOwnerCame();
}

} // namespace QvSim
