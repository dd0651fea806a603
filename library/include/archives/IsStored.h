#pragma once

namespace QvPersistence {

/// Whether the file has the member that is read next. Only a document may lack one.
template <class Archive>
bool isStored(Archive& archive, char const* name)
{
    if constexpr (requires { archive.hasMember(name); }) {
        if (!archive.load_start(name)) {
            return false;
        }
        archive.load_end(name);
    }
    return true;
}

} // namespace QvPersistence
