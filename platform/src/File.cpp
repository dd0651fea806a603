/*
 * Keeps a path with forward slashes and answers questions about it: the name parts come from the
 * text alone, while the existence check asks the file system.
 */
#include "QvPlatform/File.h"

#include <algorithm>
#include <filesystem>

namespace QvPlatform {

File::File(std::string const& path)
    : m_path(path)
{
    std::replace(m_path.begin(), m_path.end(), '\\', '/');
}

bool File::exists() const
{
    std::error_code error;
    auto const status = std::filesystem::status(m_path, error);
    // A link is judged by its target, and a folder does not count as a file.
    return std::filesystem::exists(status) && !std::filesystem::is_directory(status);
}

std::string File::getBaseName() const
{
    // Only the last extension is cut off: "a/b.tar.gz" gives "b.tar" here and ".gz" in
    // getExtension.
    return std::filesystem::path(m_path).stem().string();
}

std::string File::getExtension() const
{
    return std::filesystem::path(m_path).extension().string();
}

} // namespace QvPlatform
