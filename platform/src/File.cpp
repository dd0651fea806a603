#include "QvPlatform/File.h"

#include <algorithm>
#include <filesystem>

namespace QvPlatform {

File::File(std::string const& path)
    : mPath(path)
{
    std::replace(mPath.begin(), mPath.end(), '\\', '/');
}

bool File::exists() const
{
    std::error_code error;
    auto const status = std::filesystem::status(mPath, error);
    return std::filesystem::exists(status) && !std::filesystem::is_directory(status);
}

std::string File::getBaseName() const
{
    return std::filesystem::path(mPath).stem().string();
}

std::string File::getExtension() const
{
    return std::filesystem::path(mPath).extension().string();
}

} // namespace QvPlatform
