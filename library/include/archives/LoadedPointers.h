#pragma once

#include "Qv/QvArray.h"
#include "archives/LoadedObjects.h"

#include <cstddef>
#include <memory>
#include <utility>

namespace QvPersistence {

/// For a serialize function that reads pointers and will own their objects: reads them into `pointers`, then takes one
/// after the other. What it has not taken goes with this guard, so that a file that cannot be read leaves nothing
/// behind.
template <class T>
class LoadedPointers
{
public:
    template <class Archive>
    explicit LoadedPointers(Archive& archive)
        : m_objects(archive.getLoadedObjects())
    {
    }

    LoadedPointers(LoadedPointers const&) = delete;
    LoadedPointers& operator=(LoadedPointers const&) = delete;

    ~LoadedPointers()
    {
        for (std::size_t index = 0; index < pointers.size(); ++index) {
            take(index);
        }
    }

    /// Null when the pointer is, and also when the object has an owner already: the pointer is still there then, to
    /// make a copy from.
    std::unique_ptr<T> take(std::size_t index)
    {
        T*& pointer = pointers[index];
        if (!pointer || !m_objects.takeOver(dynamic_cast<void const*>(pointer))) {
            return nullptr;
        }
        return std::unique_ptr<T>(std::exchange(pointer, nullptr));
    }

    Qv::QvArray<T*> pointers;

private:
    LoadedObjects& m_objects;
};

} // namespace QvPersistence
