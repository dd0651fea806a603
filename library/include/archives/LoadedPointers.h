#pragma once

#include "Qv/FlagGuard.h"
#include "Qv/QvArray.h"
#include "archives/LoadedObjects.h"

#include <boost/serialization/nvp.hpp>

#include <algorithm>
#include <cstddef>
#include <functional>
#include <iterator>
#include <memory>
#include <unordered_set>
#include <utility>
#include <vector>

namespace QvPersistence {

/// For a serialize function that reads pointers and will own their objects: reads them into `pointers`, and take() then
/// answers the objects. A damaged file may hold a pointer twice, or one to an object that has another owner and may be
/// destroyed: take() does not hand out these. When an exception passes, this guard deletes the objects that have been
/// read.
template <class T>
class LoadedPointers
{
public:
    template <class Archive>
    explicit LoadedPointers(Archive& archive)
        : m_owningPointers(archive.getLoadedObjects().getOwningPointers())
        , m_firstOwning(m_owningPointers.size())
    {
    }

    LoadedPointers(LoadedPointers const&) = delete;
    LoadedPointers& operator=(LoadedPointers const&) = delete;

    ~LoadedPointers() { takeOwned(); }

    /// An entry for every pointer; null for a null pointer and for an object that came with another pointer. If that
    /// other pointer stands in this list too, copy(object) makes the entry.
    template <class Copy>
    std::vector<std::unique_ptr<T>> take(Copy copy)
    {
        std::vector<std::unique_ptr<T>> objects = takeOwned();
        std::unordered_set<T const*> known;
        for (std::size_t index = 0; index < objects.size(); ++index) {
            if (objects[index] || !pointers[index]) {
                continue;
            }
            if (known.empty()) {
                std::transform(objects.begin(), objects.end(), std::inserter(known, known.end()),
                    [](std::unique_ptr<T> const& object) { return object.get(); });
            }
            if (known.contains(pointers[index])) {
                objects[index].reset(copy(*pointers[index]));
            }
        }
        pointers.clear();
        return objects;
    }

    std::vector<std::unique_ptr<T>> take()
    {
        return take([](T const&) { return nullptr; });
    }

    Qv::QvArray<T*> pointers;

private:
    std::vector<std::unique_ptr<T>> takeOwned()
    {
        std::vector<std::unique_ptr<T>> objects(pointers.size());
        // Other pointers may have been read meanwhile, such as those inside the objects: only the ones in this list
        // count.
        for (std::size_t owning = m_firstOwning; owning < m_owningPointers.size(); ++owning) {
            auto const* const pointer = static_cast<T* const*>(m_owningPointers[owning]);
            if (!std::less<>()(pointer, pointers.begin()) && std::less<>()(pointer, pointers.end())) {
                objects[static_cast<std::size_t>(pointer - pointers.begin())].reset(*pointer);
            }
        }
        m_owningPointers.resize(m_firstOwning);
        return objects;
    }

    std::vector<void const*>& m_owningPointers;
    std::size_t m_firstOwning;
};

/// Reads a single pointer whose object the caller will own. Null when the file has no object for it.
template <class T, class Archive>
std::unique_ptr<T> loadOwned(Archive& archive, char const* name)
{
    struct Loaded
    {
        ~Loaded() { take(); }

        std::unique_ptr<T> take()
        {
            bool const isOwner = owningPointers.size() > firstOwning && owningPointers.back() == &pointer;
            owningPointers.resize(firstOwning);
            return std::unique_ptr<T>(isOwner ? std::exchange(pointer, nullptr) : nullptr);
        }

        std::vector<void const*>& owningPointers;
        std::size_t const firstOwning = owningPointers.size();
        T* pointer = nullptr;
    } loaded{archive.getLoadedObjects().getOwningPointers()};
    archive >> boost::serialization::make_nvp(name, loaded.pointer);
    return loaded.take();
}

/// Reads a pointer to the object that contains this one and is still being read. Any other object is refused: a new one
/// would have no owner, and one that was read before may be destroyed.
template <class Archive, class T>
void loadHolder(Archive& archive, char const* name, T*& holder)
{
    Qv::FlagGuard<bool> const onlyHolders(archive.getLoadedObjects().takesOnlyHolders());
    archive >> boost::serialization::make_nvp(name, holder);
}

} // namespace QvPersistence
