#pragma once

#include "PushedExtension.h"
#include "objects/QvContentRegistry.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace QvSim {

/// Keeps what other processes have pushed into objects that are not here yet, as a process has it that joins while
/// these are still being loaded. The broadcaster owns it and tries again when an owner has come. Belongs to the
/// simulation thread, but owners may come on any.
class WaitingPushes : public QvContentRegistry::Listener
{
public:
    using Payload = std::vector<std::uint8_t>;

    /// An owner is called present while it is still being made: what is called here can only note that.
    explicit WaitingPushes(std::function<void()> onOwnerCame);
    WaitingPushes(WaitingPushes const&) = delete;
    WaitingPushes& operator=(WaitingPushes const&) = delete;
    ~WaitingPushes() override;

    /// False when the owner is here, or none is needed: then nothing has to wait.
    bool keep(Payload const& payload);
    /// The extension has gone on the other processes, whether it waits here or others wait for it.
    void forget(PushedIDs::RawID const& extension);
    /// All, in the order in which they came.
    std::vector<Payload> take();

    void onExtensionRegistered(QvExtension* extension) override;

private:
    struct Push
    {
        PushedIDs ids;
        Payload payload;
    };

    std::function<void()> m_onOwnerCame;
    std::vector<Push> m_pushes;
};

} // namespace QvSim
