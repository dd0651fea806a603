/*
 * Loads and saves setups, and keeps the current setup together with the last error message.
 * Loading goes by the type of the data: an object is passed to QvObjectSerializer, and everything
 * else is taken for the former JSON format. Saving goes through QvObjectSerializer in both cases,
 * so a setup that was read from JSON is not written as JSON again. The syntax checks apply to the
 * JSON format and leave the current setup alone.
 */
#include "files/ApplicationConfigSerializer.h"

#include "QvPlatform/Log.h"
#include "archives/PathUtilities.h"
#include "archives/json_iarchive.h"
#include "files/QvMagicTag.h"
#include "files/QvObjectSerializer.h"

#include <fstream>
#include <istream>

namespace QvSim {

using QvPersistence::QvFile;

namespace {

std::ifstream openFile(std::string const& fileName)
{
    return std::ifstream(makeFullPath(fileName), std::ios::in | std::ios::binary);
}

/// The stream goes back to where it stood, also when it is shorter than a tag.
QvFile::eFileType readFileType(std::istream& stream)
{
    auto const position = stream.tellg();
    QvPersistence::QvMagicTag tag(-1, -1);
    tag.load(stream);
    // A tag that was read only in part must not count. A stream that is too short for one is
    // eUnknown, and load() then treats it as JSON.
    QvFile::eFileType const type = stream.good() ? tag.getFileType() : QvFile::eUnknown;
    // The flags are cleared first, because seekg() does not move a stream that has failed.
    stream.clear();
    stream.seekg(position);
    return type;
}

} // namespace

ApplicationConfigSerializer::ApplicationConfigSerializer(QvSmartInterface<ApplicationConfig> const& setup)
    : m_setup(setup)
{
}

// The result is false in every case, so that callers can keep the message, log it and return in
// one statement.
bool ApplicationConfigSerializer::fail(std::string const& message)
{
    m_lastErrorMessage = message;
    Qv::LogWarn("%s", message.c_str());
    return false;
}

// Loading

bool ApplicationConfigSerializer::load(std::string const& fileName)
{
    m_lastErrorMessage.clear();
    if (fileName.empty()) {
        return fail("ApplicationConfigSerializer: no filename was given for loading.\n");
    }
    std::ifstream stream = openFile(fileName);
    if (!stream.good()) {
        return fail("ApplicationConfigSerializer: cannot open '" + fileName + "' for loading.\n");
    }
    Qv::LogInfo("ApplicationConfigSerializer: loading '%s'.\n", fileName.c_str());
    // The type is found through the file name and not through `stream`, which therefore still
    // stands at its start for the loading.
    bool const isObject = QvFile::GetFileType(makeFullPath(fileName)) == QvFile::eObject;
    return isObject ? _loadObject(stream, fileName) : _loadJSON(stream, fileName);
}

bool ApplicationConfigSerializer::load(std::istream& stream, std::string const& fileName)
{
    if (!stream.good()) {
        Qv::LogWarn("ApplicationConfigSerializer: cannot use the stream to load '%s'.\n", fileName.c_str());
        return false;
    }
    bool const isObject = readFileType(stream) == QvFile::eObject;
    Qv::LogInfo("ApplicationConfigSerializer: loading stream for '%s'.\n", fileName.c_str());
    return isObject ? _loadObject(stream, fileName) : _loadJSON(stream, fileName);
}

bool ApplicationConfigSerializer::_loadObject(std::istream& stream, std::string const& fileName)
{
    QvObjectSerializer serializer;
    bool const isLoaded = serializer.load(stream, fileName, 0);
    if (isLoaded) {
        // The file may hold an object of another kind, so a load that worked still has to pass
        // isValid() below.
        m_setup = serializer.getObject();
    }
    m_lastErrorMessage = serializer.getLastErrorMessage();
    if (isLoaded && isValid()) {
        return true;
    }
    if (!m_lastErrorMessage.empty()) {
        return false; // The serializer has logged this message.
    }
    // The reason for the failure is sought in three places: the message of the serializer, then
    // the errors of the loaded object, then a general text. The object is asked only if the load
    // worked.
    std::string const problems = isLoaded ? serializer.getObject()->getAllErrors(false) : "";
    return fail(problems.empty() ? "ApplicationConfigSerializer: '" + fileName + "' holds no setup.\n" : problems);
}

// Saving

bool ApplicationConfigSerializer::save(std::string const& fileName)
{
    m_lastErrorMessage.clear();
    if (!isValid()) {
        return fail("ApplicationConfigSerializer: no config to save!\n");
    }
    if (fileName.empty()) {
        return fail("ApplicationConfigSerializer: no filename was given for saving.\n");
    }
    QvObjectSerializer serializer(m_setup);
    bool const isSaved = serializer.save(fileName, 0);
    m_lastErrorMessage = serializer.getLastErrorMessage();
    return isSaved;
}

bool ApplicationConfigSerializer::save(std::ostream& stream, std::string const& fileName)
{
    m_lastErrorMessage.clear();
    if (!isValid()) {
        Qv::LogWarn("ApplicationConfigSerializer: no config to save!\n");
        return false;
    }
    QvObjectSerializer serializer(m_setup);
    bool const isSaved = serializer.save(stream, fileName, 0);
    m_lastErrorMessage = serializer.getLastErrorMessage();
    return isSaved;
}

// The former format

bool ApplicationConfigSerializer::validateSyntax(std::string const& fileName, std::string* error)
{
    auto const refuse = [&](std::string const& message) {
        // Callers that want only the answer may pass null.
        if (error) {
            *error = "ApplicationConfigSerializer: " + message;
        }
        return false;
    };
    if (fileName.empty()) {
        return refuse("no filename was given for loading.");
    }
    std::ifstream stream = openFile(fileName);
    return stream.good() ? validateSyntax(stream, error) : refuse("cannot open '" + fileName + "'.");
}

bool ApplicationConfigSerializer::validateSyntax(std::istream& stream, std::string* error)
{
    std::string messages;
    // The messages are collected in any case, but the caller's text changes only when the syntax
    // is wrong.
    bool const isValid = boostQv::archive::json_iarchive::validateSyntax(stream, &messages);
    if (!isValid && error) {
        *error = "ApplicationConfigSerializer: " + messages;
    }
    return isValid;
}

} // namespace QvSim
