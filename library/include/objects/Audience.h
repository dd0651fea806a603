#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"

#include <algorithm>
#include <cstddef>

namespace QvSim {

/// The modules or the listeners of a content dispatcher, in the order of their registration. Whoever is called may come
/// and go, and send others away.
template <class Member>
class Audience
{
public:
    using Members = Qv::QvArray<Qv::QvSmartPtr<Member>>;

    Members const& getMembers() const { return m_members; }

    bool contains(Member const* member) const { return std::find(begin(), end(), member) != end(); }

    /// Members take part from the moment on at which getNextNew() answers them.
    bool takesPart(Member const* member) const
    {
        return std::find(begin(), begin() + m_oldCount, member) != begin() + m_oldCount;
    }

    void add(Member* member) { m_members.emplace_back(member); }

    /// Null when there is nobody new.
    Qv::QvSmartPtr<Member> getNextNew()
    {
        return m_oldCount < m_members.size() ? m_members[m_oldCount++] : Qv::QvSmartPtr<Member>();
    }

    /// Answers whether the member took part.
    bool remove(Member const* member)
    {
        auto const position = static_cast<std::size_t>(std::find(begin(), end(), member) - begin());
        m_members.erase(m_members.begin() + position);
        if (position < m_next) {
            --m_next;
        }
        bool const isOld = position < m_oldCount;
        m_oldCount -= isOld;
        return isOld;
    }

    /// One call at a time goes through the members.
    template <class Call>
    void callAll(Call const& call)
    {
        for (m_next = 0; m_next < m_oldCount;) {
            // Its own hook may send it away.
            Qv::QvSmartPtr<Member> const member = m_members[m_next++];
            call(*member);
        }
    }

private:
    Qv::QvSmartPtr<Member> const* begin() const { return m_members.begin(); }

    Qv::QvSmartPtr<Member> const* end() const { return m_members.end(); }

    Members m_members;
    std::size_t m_oldCount = 0;
    /// The position behind the member that is being called.
    std::size_t m_next = 0;
};

} // namespace QvSim
