#pragma once

#include <json/value.h>

#include <string>
#include <vector>

namespace QvPersistence {

/// The document that a JSON archive builds, and the values in it that are still open. The innermost is the current one:
/// it is written to. Values are moved to their place when they are closed, never copied.
class JSONOutArchiveInternalData
{
public:
    JSONOutArchiveInternalData();

    void setCurrent(Json::Value value) { m_open.back() = std::move(value); }

    /// Adds a member to the current value, which has to be an object. A second member of the same name replaces the
    /// first.
    void setMember(char const* name, Json::Value value);
    /// Appends to the current value, which has to be an array.
    void append(Json::Value value);

    /// Opens an empty object inside the current value.
    void open();
    void closeAsMember(char const* name);
    void closeAsItem();
    /// Closes the value of a field, whose record is the value around it.
    void closeAsFieldValue();

    /// Empty when nothing has been written.
    std::string toText() const;

private:
    Json::Value close();

    // The document first, the current value last.
    std::vector<Json::Value> m_open;
};

} // namespace QvPersistence
