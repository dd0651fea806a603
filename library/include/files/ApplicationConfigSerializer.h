#pragma once

#include "QvPlatform/QvVersion.h"
#include "application/ApplicationConfig.h"
#include "extensions/QvSmartInterface.h"

#include <iosfwd>
#include <string>

namespace QvSim {

/// Reads setups from files and writes them. Setup files are object files; the former JSON format is read as well.
///
/// Made where it is needed. One thread at a time loads setups: the one on which objects are loaded, see
/// QvObjectSerializer. On failure the operations answer false and log a warning; getLastErrorMessage() says why.
class ApplicationConfigSerializer
{
public:
    ApplicationConfigSerializer() = default;
    /// To save the setup.
    explicit ApplicationConfigSerializer(QvSmartInterface<ApplicationConfig> const& setup);

    bool load(std::string const& fileName);
    /// Reads from where the stream stands. The name is that to which file names inside are relative.
    bool load(std::istream& stream, std::string const& fileName);

    /// Replaces the file only when everything is written.
    bool save(std::string const& fileName);
    bool save(std::ostream& stream, std::string const& fileName);

    /// True when the text is JSON, as setups in the former format are. Otherwise `error`, unless null, says where it is
    /// not.
    static bool validateSyntax(std::string const& fileName, std::string* error);
    static bool validateSyntax(std::istream& stream, std::string* error);

    QvSmartInterface<ApplicationConfig> const& getApplicationConfig() const { return m_setup; }

    void setApplicationConfig(QvSmartInterface<ApplicationConfig> const& setup) { m_setup = setup; }

    bool isValid() const { return m_setup.isValid(); }

    /// The version of the last setup that was read in the former format.
    Qv::QvVersion const& getVersion() const { return m_version; }

    /// Empty when the last operation succeeded.
    std::string const& getLastErrorMessage() const { return m_lastErrorMessage; }

    /// Setups are always written in full: has no effect.
    void enableFullFormat(bool) {}

    bool isFullFormatEnabled() const { return true; }

    bool _loadObject(std::istream& stream, std::string const& fileName);
    bool _loadJSON(std::istream& stream, std::string const& fileName);

private:
    /// Keeps and logs the message; answers false.
    bool fail(std::string const& message);

    QvSmartInterface<ApplicationConfig> m_setup;
    Qv::QvVersion m_version;
    std::string m_lastErrorMessage;
};

} // namespace QvSim
