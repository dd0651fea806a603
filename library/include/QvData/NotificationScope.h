#pragma once

#include <utility>

namespace QvData {

/// Tells code that calls observers whether one of them has destroyed an object that the code goes on to use: ask
/// goesOn() before you touch the object again. A scope lives on the stack of that code.
///
/// Works only for fields, delegates and connections, whose destructors report to the scopes of their own thread. Any
/// other object seems to live for ever.
class NotificationScope
{
public:
    /// The owner calls the observers, the subject is what they hear of.
    NotificationScope(void const* owner, void const* subject) noexcept
        : m_owner(owner)
        , m_subject(subject)
        , m_outer(std::exchange(s_innermost, this))
    {
    }

    /// For an object that calls its own observers and is what they hear of.
    explicit NotificationScope(void const* object) noexcept
        : NotificationScope(object, object)
    {
    }

    NotificationScope(NotificationScope const&) = delete;
    NotificationScope& operator=(NotificationScope const&) = delete;

    ~NotificationScope() { s_innermost = m_outer; }

    bool ownerLives() const { return m_owner != nullptr; }

    bool subjectLives() const { return m_subject != nullptr; }

    /// Both live.
    bool goesOn() const { return m_owner && m_subject; }

    static void reportEnd(void const* object) noexcept
    {
        for (NotificationScope* scope = s_innermost; scope; scope = scope->m_outer) {
            scope->forget(object);
        }
    }

private:
    void forget(void const* object) noexcept
    {
        if (m_owner == object) {
            m_owner = nullptr;
        }
        if (m_subject == object) {
            m_subject = nullptr;
        }
    }

    // Every notification reads it. This model needs no call to find it, and eight of the bytes that the loader keeps
    // for libraries that are loaded late.
    [[gnu::tls_model("initial-exec")]] static constinit thread_local NotificationScope* s_innermost;

    void const* m_owner;
    void const* m_subject;
    NotificationScope* const m_outer;
};

} // namespace QvData
