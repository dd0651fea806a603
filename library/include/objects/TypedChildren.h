#pragma once

#include "extensions/QvSmartInterface.h"

#include <algorithm>
#include <cstddef>
#include <vector>

namespace QvSim {

/// The children of one kind that an object has, in the order of the object's own list, already cast to T. The object's
/// implementation owns the list, and calls insert() in onExtensionAdded and remove() in onExtensionRemoved.
template <class T, class List = std::vector<QvSmartInterface<T>>>
class TypedChildren
{
public:
    /// The live list: it changes as children come and go.
    List const& get() const { return m_list; }

    /// False when the extension is of another kind or has no owner.
    bool insert(QvExtension* child)
    {
        QvObject* const owner = implementationAs<T>(child) ? child->getOwner() : nullptr;
        if (!owner) {
            return false;
        }
        // From the end, where most children are added.
        auto position = m_list.end();
        for (std::size_t index = owner->getExtensionCount(); index > 0; --index) {
            QvExtension const* const sibling = owner->getExtension(index - 1);
            if (sibling == child) {
                m_list.insert(position, QvSmartInterface<T>(child));
                return true;
            }
            // Children that are just leaving the object may still be in the list.
            position = std::find_if(
                m_list.begin(), position, [&](auto const& listed) { return listed.getExtension() == sibling; });
        }
        return false;
    }

    /// False when the extension is of another kind.
    bool remove(QvExtension* child)
    {
        T const* const implementation = implementationAs<T>(child);
        if (!implementation) {
            return false;
        }
        auto const position = std::find_if(
            m_list.begin(), m_list.end(), [&](auto const& listed) { return listed.get() == implementation; });
        if (position != m_list.end()) {
            m_list.erase(position);
        }
        return true;
    }

private:
    List m_list;
};

} // namespace QvSim
