#pragma once

#include <compare>
#include <string>

namespace QvPlatform {

/// The path of a file that may exist or not. A plain value; it keeps the path as given, but with "/" between folders
/// (content written on other systems brings "\\" along). Files are equal and ordered by that text.
class File
{
public:
    File() = default;
    explicit File(std::string const& path);

    bool exists() const;

    /// The name without folder and extension.
    std::string getBaseName() const;

    /// The ending with its dot and its case kept, as ".qvc"; empty when there is none.
    std::string getExtension() const;

    /// The text to open the file with.
    std::string const& toNativePath() const { return m_path; }

    /// The text to store or send.
    std::string const& toUniversalPath() const { return m_path; }

    auto operator<=>(File const&) const = default;

private:
    std::string m_path;
};

} // namespace QvPlatform
