#pragma once

#include "Qv/DepthGuard.h"

#include <stdexcept>

namespace QvPersistence {

/// Goes one object deeper for as long as it lives. Objects that lie inside more others than the stack has room for are
/// refused: when they are read, and before that when they are written, so that nobody is left with such a file.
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
