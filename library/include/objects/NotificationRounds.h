#pragma once

#include <cstddef>
#include <vector>

namespace QvSim {

class QvExtension;

/// The steps by which many hear of extensions that come and go.
///
/// Whoever is called may send the extension away at once, or bring it back: the others then first hear the rest of what
/// came before. So all hear the same in the same order. Belongs to one thread.
class NotificationRounds
{
public:
    NotificationRounds() = default;
    NotificationRounds(NotificationRounds const&) = delete;
    NotificationRounds& operator=(NotificationRounds const&) = delete;

    /// Calls `step` with 0, 1, 2 ... until it answers false, which has to be a call that does nothing. An exception
    /// ends the round.
    template <class Step>
    void run(QvExtension const* extension, Step const& step)
    {
        finish(extension);
        RoundOf<Step> round(*this, extension, step);
        round.finish();
    }

    /// Completes what is going on with the extension.
    void finish(QvExtension const* extension)
    {
        for (std::size_t i = 0; i < m_running.size(); ++i) {
            if (m_running[i]->extension == extension) {
                m_running[i]->finish();
            }
        }
    }

private:
    struct Round
    {
        Round(NotificationRounds& owner, QvExtension const* about)
            : rounds(owner)
            , extension(about)
        {
            rounds.m_running.push_back(this);
        }

        Round(Round const&) = delete;
        Round& operator=(Round const&) = delete;

        virtual ~Round() { rounds.m_running.pop_back(); }

        virtual void finish() = 0;

        NotificationRounds& rounds;
        QvExtension const* extension;
    };

    template <class Step>
    struct RoundOf final : Round
    {
        RoundOf(NotificationRounds& owner, QvExtension const* about, Step const& call)
            : Round(owner, about)
            , step(call)
        {
        }

        void finish() override
        {
            // A step may have the others finished from inside.
            while (!isFinished && step(next++)) {
            }
            isFinished = true;
        }

        Step const& step;
        std::size_t next = 0;
        bool isFinished = false;
    };

    /// Each was started from inside the one before.
    std::vector<Round*> m_running;
};

} // namespace QvSim
