#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

namespace Qv {

/// Gives equal values one copy in common, which ends with its last user: for what very many objects have, and few of
/// them differently. Any thread may ask.
template <class T, class Less = std::less<T>>
class SharedValues
{
public:
    std::shared_ptr<T const> share(T const& value)
    {
        std::lock_guard const lock(m_mutex);
        auto const entry = m_values.try_emplace(value).first;
        auto shared = entry->second.lock();
        if (!shared) {
            entry->second = shared = std::make_shared<T const>(value);
            dropUnused();
        }
        return shared;
    }

private:
    /// Values that nobody has any more are looked for when the table has doubled.
    void dropUnused()
    {
        if (m_values.size() > m_sizeBeforeCleanUp) {
            std::erase_if(m_values, [](auto const& entry) { return entry.second.expired(); });
            m_sizeBeforeCleanUp = std::max<std::size_t>(16, 2 * m_values.size());
        }
    }

    std::mutex m_mutex;
    std::map<T, std::weak_ptr<T const>, Less> m_values;
    std::size_t m_sizeBeforeCleanUp = 16;
};

} // namespace Qv
