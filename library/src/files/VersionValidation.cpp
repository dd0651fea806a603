#include "QvPlatform/QvVersion.h"
#include "files/QvObjectUpgrade.h"

namespace QvSim {

namespace {

constexpr Qv::QvVersion kOldestReadable(2017, 0, 0, 0, "");
constexpr unsigned int kUnsupportedMajor = 2016;

std::string toText(unsigned int major, unsigned int minor)
{
    return std::to_string(major) + "." + std::to_string(minor);
}

} // namespace

std::string QvObjectUpgrade::validateVersion(unsigned int major, unsigned int minor, std::string const& filename)
{
    Qv::QvVersion const& current = Qv::QvVersion::QuorinVersion;
    Qv::QvVersion const version(static_cast<int>(major), static_cast<int>(minor), 0, 0, "");
    std::string const refusal = ", it cannot be used in the current version " + std::to_string(current.getMajor()) +
                                "." + std::to_string(current.getMinor()) + ".";
    std::string const file = "File '" + filename + "' was saved ";
    if (Qv::QvVersion::compare(current, version) < 0) {
        return file + "using Quorin version " + toText(major, minor) + refusal + "\n";
    }
    if (Qv::QvVersion::compare(version, kOldestReadable) < 0) {
        return file + "using Quorin version " + toText(major, minor) + refusal +
               " Please use a previous version of the Quorin Tavrel Editor to load and save your file before using it "
               "in the current version.\n";
    }
    if (major == kUnsupportedMajor) {
        return file + "with an unsupported version of Quorin (Version " + toText(major, minor) + ")" + refusal + "\n";
    }
    return "";
}

} // namespace QvSim
