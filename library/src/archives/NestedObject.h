#pragma once

#include "Qv/DepthGuard.h"

#include <stdexcept>

namespace QvPersistence {

/// Counts the objects inside one another, in reading and in writing, and throws when they are more than the stack has
/// room for. Writers refuse them too, so that no file is written that cannot be read.
class NestedObject
{
public:
    explicit NestedObject(int& depth)
        : m_deeper(check(depth))
    {
    }

private:
    /// A container in a container counts twice, with the list between them. Frames between processes carry 256 of them;
    /// the stack ends somewhere behind 1000.
    static constexpr int kDeepestNesting = 600;

    static int& check(int& depth)
    {
        if (depth == kDeepestNesting) {
            throw std::runtime_error("objects are nested too deeply");
        }
        return depth;
    }

    Qv::DepthGuard m_deeper;
};

} // namespace QvPersistence
