#pragma once

#include <locale>
#include <utility>

namespace Qv {

/// A standard stream for text that goes to files, states and other processes. Numbers look the same in it whatever
/// locale the host has set. Plug-ins get no other streams:
///
///     Qv::PortableStream<std::ostringstream> stream(std::ios::binary);
///     implementation.onSaving(stream);
template <class Stream>
class PortableStream : public Stream
{
public:
    template <class... Arguments>
    explicit PortableStream(Arguments&&... arguments)
        : Stream(std::forward<Arguments>(arguments)...)
    {
        this->imbue(std::locale::classic());
    }
};

} // namespace Qv
