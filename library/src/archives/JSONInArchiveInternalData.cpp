/*
 * Parses a whole JSON text in the constructor and then serves it through a stack of pointers into
 * the parsed document. The root is the bottom entry; the enter functions push a value and the
 * matching leave functions pop it, and lookups see only the innermost one. A second stack holds
 * iterator pairs for walks over elements, so that walks can nest. The pointers hold only while the
 * document is neither changed nor moved.
 */
#include "JSONInArchiveInternalData.h"

#include "DecimalPoints.h"
#include "JsonForm.h"

#include <json/reader.h>

#include <algorithm>
#include <cstring>
#include <locale>
#include <memory>
#include <sstream>
#include <stdexcept>

namespace QvPersistence {

JSONInArchiveInternalData::JSONInArchiveInternalData(std::istream& stream)
    : m_entered{{&m_document, {}}}
{
    std::string messages;
    auto const [isValid, length] = parse(stream, m_document, messages);
    if (!isValid) {
        throw std::runtime_error("Invalid JSON file : " + messages);
    }
    m_textLength = length;
}

std::pair<bool, std::size_t> JSONInArchiveInternalData::parse(
    std::istream& stream, Json::Value& document, std::string& messages)
{
    std::ostringstream content;
    content << stream.rdbuf();
    std::string text = std::move(content).str();
    // A default-constructed std::locale is a copy of the global one, so the text is adapted only
    // when the program runs with another decimal point, such as a comma.
    if (std::use_facet<std::numpunct<char>>(std::locale()).decimal_point() != '.') {
        text = removeDecimalPoints(text);
    }

    Json::CharReaderBuilder settings;
    settings["collectComments"] = false;
    settings["allowTrailingCommas"] = false;
    // The innermost numbers lie one level below the array that holds them.
    settings["stackLimit"] = JsonForm::kDeepestNesting + 1;
    std::unique_ptr<Json::CharReader> const reader(settings.newCharReader());
    // JsonCpp throws when the text is nested deeper than stackLimit instead of returning false.
    // Both kinds of failure leave here as false with a message.
    try {
        return {reader->parse(text.data(), text.data() + text.size(), &document, &messages), text.size()};
    } catch (Json::Exception const& error) {
        messages = error.what();
        return {false, text.size()};
    }
}

Json::Value const* JSONInArchiveInternalData::findMember(char const* name) const
{
    return current().isObject() ? current().find(name, name + std::strlen(name)) : nullptr;
}

Json::Value const& JSONInArchiveInternalData::getMember(char const* name) const
{
    if (Json::Value const* const member = findMember(name)) {
        return *member;
    }
    throw std::runtime_error(std::string(name) + " is not found. JSON stack is " + getPath());
}

bool JSONInArchiveInternalData::enterMember(char const* name)
{
    Json::Value const* const member = findMember(name);
    if (!member) {
        // Nothing resets this flag. findMember() does not set it, so a lookup alone leaves the
        // document complete.
        m_isPartial = true;
        return false;
    }
    m_entered.push_back({member, name});
    return true;
}

void JSONInArchiveInternalData::enterFieldValue()
{
    Json::Value const* const value = findMember(JsonForm::kFieldValue);
    // Without that member the record itself is entered a second time, so leaveFieldValue() has an
    // entry to pop in both cases. The mark makes getMemberNames() drop the class information that
    // stands among the value's members.
    m_entered.push_back({value ? value : &current(), {}, !value});
}

std::vector<std::string> JSONInArchiveInternalData::getMemberNames() const
{
    if (!current().isObject()) {
        return {};
    }
    std::vector<std::string> names = current().getMemberNames();
    if (m_entered.back().isRecord) {
        for (char const* reserved : JsonForm::kClassInformation) {
            std::erase(names, reserved);
        }
    }
    return names;
}

unsigned int JSONInArchiveInternalData::beginItems()
{
    m_walks.push_back({current().begin(), current().end()});
    return current().size();
}

void JSONInArchiveInternalData::enterItem()
{
    Walk& walk = m_walks.back();
    if (walk.next == walk.end) {
        throw std::runtime_error("JSON archive: an array has fewer elements than were asked for.");
    }
    m_entered.push_back({&*walk.next++, {}});
}

/// The names from the current value outwards, as "child/parent/".
std::string JSONInArchiveInternalData::getPath() const
{
    std::string path;
    std::for_each(m_entered.rbegin(), m_entered.rend(), [&](Entered const& entered) {
        if (!entered.name.empty()) {
            path += entered.name + '/';
        }
    });
    return path;
}

} // namespace QvPersistence
