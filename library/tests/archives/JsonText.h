#pragma once

#include "archives/json_iarchive.h"
#include "archives/json_oarchive.h"

#include <sstream>
#include <string>

enum class JsonForm
{
    eValues,
    eObjects
};

/// The text without the white space between values, which has no meaning.
inline std::string withoutSpaces(std::string text)
{
    bool isInText = false;
    bool isEscaped = false;
    std::erase_if(text, [&](char c) {
        isInText ^= c == '"' && !isEscaped;
        isEscaped = c == '\\' && !isEscaped;
        return !isInText && (c == ' ' || c == '\n' || c == '\t');
    });
    return text;
}

/// What a JSON archive writes when `write(archive)` is done.
template <class Write>
std::string toJson(Write write, JsonForm form = JsonForm::eValues)
{
    std::ostringstream stream;
    {
        boost::archive::json_oarchive archive(stream, 0);
        archive.enableBoostPointerTracking(form == JsonForm::eObjects);
        write(archive);
    }
    return withoutSpaces(stream.str());
}

/// Lets `read(archive)` read the text.
template <class Read>
void fromJson(std::string const& text, Read read, JsonForm form = JsonForm::eValues)
{
    std::istringstream stream(text);
    boost::archive::json_iarchive archive(stream, 0);
    archive.enableBoostPointerTracking(form == JsonForm::eObjects);
    read(archive);
}
