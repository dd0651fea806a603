#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"

#include <algorithm>
#include <cstddef>

namespace QvSim {

/// The modules or the listeners of a content dispatcher, in the order of their registration. Members may be added and
/// removed while callAll() runs, also the member that is being called.
template <class Member>
class Audience
{
public:
    using Members = Qv::QvArray<Qv::QvSmartPtr<Member>>;

    Audience() = default;

    explicit Audience(Member* only)
        : m_oldCount(1)
    {
        add(only);
    }

    Members const& getMembers() const { return m_members; }

    bool contains(Member const* member) const { return std::find(begin(), end(), member) != end(); }

    /// True from the moment on at which getNextNew() has returned the member: callAll() calls it from then on.
    bool takesPart(Member const* member) const
    {
        return std::find(begin(), begin() + m_oldCount, member) != begin() + m_oldCount;
    }

    void add(Member* member) { m_members.emplace_back(member); }

    /// The next added member that does not take part yet; it does from now on. Null when there is none.
    Qv::QvSmartPtr<Member> getNextNew()
    {
        return m_oldCount < m_members.size() ? m_members[m_oldCount++] : Qv::QvSmartPtr<Member>();
    }

    /// Returns whether the member took part. It must be registered.
    bool remove(Member const* member)
    {
        auto const position = static_cast<std::size_t>(std::find(begin(), end(), member) - begin());
        for (Walk* walk = m_walk; walk; walk = walk->outer) {
            if (position + 1 == walk->next && !walk->leaving) {
                walk->leaving = m_members[position];
            }
            walk->next -= position < walk->next;
        }
        m_members.erase(m_members.begin() + position);
        bool const isOld = position < m_oldCount;
        m_oldCount -= isOld;
        return isOld;
    }

    /// Calls all members that take part, except `stranger`, which may be null. `call` must not throw; it may lead to
    /// another callAll().
    template <class Call>
    void callAll(void const* stranger, Call const& call)
    {
        Walk walk{0, {}, m_walk};
        m_walk = &walk;
        while (walk.next < m_oldCount) {
            Member* const member = m_members[walk.next++].get();
            if (member != stranger) {
                call(*member);
            }
            // The end of the removed member may remove other members.
            walk.leaving = nullptr;
        }
        m_walk = walk.outer;
    }

private:
    struct Walk
    {
        /// The position behind the member that is being called.
        std::size_t next;
        /// Keeps the member that is being called alive when it was removed meanwhile.
        Qv::QvSmartPtr<Member> leaving;
        Walk* outer;
    };

    Qv::QvSmartPtr<Member> const* begin() const { return m_members.begin(); }

    Qv::QvSmartPtr<Member> const* end() const { return m_members.end(); }

    Members m_members;
    std::size_t m_oldCount = 0;
    Walk* m_walk = nullptr;
};

} // namespace QvSim
