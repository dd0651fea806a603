#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace QvSim {

class QvExtension;

/// The versions by which names of an extension's fields are to be understood: those of its implementation and of the
/// versioned interfaces that this has. Files keep them as a text, "2;IMobile=620141030", with what they say of an
/// extension that lies in another file.
struct RecordedVersions
{
    /// Without its plug-in an extension has the names that its file gave it.
    static RecordedVersions of(QvExtension& extension);

    /// An empty text gives no versions.
    static RecordedVersions fromText(std::string const& text);
    std::string toText() const;

    std::int32_t implementation = -1;
    std::map<std::string, std::int32_t> interfaces;
};

} // namespace QvSim
