#include "JSONOutArchiveInternalData.h"

#include "JsonForm.h"

#include <json/writer.h>

#include <algorithm>
#include <stdexcept>

namespace QvPersistence {
namespace {

bool isReserved(Json::Value const& object)
{
    return object.isMember(JsonForm::kFieldValue) ||
           std::ranges::any_of(JsonForm::kClassInformation, [&](char const* name) { return object.isMember(name); });
}

} // namespace

JSONOutArchiveInternalData::JSONOutArchiveInternalData()
    : m_open{Json::Value(Json::objectValue)}
{
}

void JSONOutArchiveInternalData::setMember(char const* name, Json::Value value)
{
    if (!m_open.back().isObject()) {
        throw std::logic_error("JSON archive: cannot add the member '" + std::string(name) + "' to a plain value.");
    }
    m_open.back()[name] = std::move(value);
}

void JSONOutArchiveInternalData::append(Json::Value value)
{
    if (!m_open.back().isArray()) {
        throw std::logic_error("JSON archive: cannot append to a value that is no array.");
    }
    m_open.back().append(std::move(value));
}

void JSONOutArchiveInternalData::open()
{
    // Readers refuse a deeper document.
    if (m_open.size() >= JsonForm::kDeepestNesting) {
        throw std::runtime_error("JSON archive: the content is nested too deep.");
    }
    m_open.emplace_back(Json::objectValue);
}

Json::Value JSONOutArchiveInternalData::close()
{
    Json::Value value = std::move(m_open.back());
    m_open.pop_back();
    return value;
}

void JSONOutArchiveInternalData::closeAsMember(char const* name)
{
    setMember(name, close());
}

void JSONOutArchiveInternalData::closeAsItem()
{
    append(close());
}

void JSONOutArchiveInternalData::closeAsFieldValue()
{
    Json::Value value = close();
    if (!value.isObject() || isReserved(value)) {
        setMember(JsonForm::kFieldValue, std::move(value));
        return;
    }
    // Moves the members of the record into the value, not the other way: the record has a handful, the value may have
    // many.
    Json::Value& record = m_open.back();
    for (char const* name : JsonForm::kClassInformation) {
        if (Json::Value information; record.removeMember(name, &information)) {
            value[name] = std::move(information);
        }
    }
    record = std::move(value);
}

std::string JSONOutArchiveInternalData::toText() const
{
    Json::Value const& document = m_open.front();
    if (document.isObject() && document.empty()) {
        return {};
    }
    Json::StreamWriterBuilder writer;
    writer["indentation"] = "   ";
    writer["commentStyle"] = "None"; // Short arrays stay on one line.
    // Texts are bytes. Escapes stand for characters, and would change what is not in UTF-8, such as the symbol "m\xB3".
    writer["emitUTF8"] = true;
    return Json::writeString(writer, document) + "\n";
}

} // namespace QvPersistence
