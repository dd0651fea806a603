#pragma once

#include <json/value.h>

#include <iosfwd>
#include <string>
#include <utility>
#include <vector>

namespace QvPersistence {

/// The document that a JSON archive reads, and the way into it: the current value, those around it, and the arrays that
/// are walked.
class JSONInArchiveInternalData
{
public:
    /// Reads the whole stream. Throws the reader's messages when the text is no JSON.
    explicit JSONInArchiveInternalData(std::istream& stream);

    /// On failure the messages tell why. Answers the length of the text, too.
    static std::pair<bool, std::size_t> parse(std::istream& stream, Json::Value& document, std::string& messages);

    /// A limit for counts: no document holds more elements than characters.
    std::size_t getTextLength() const { return m_textLength; }

    Json::Value const& current() const { return *m_entered.back().value; }

    /// Null when the current value has no such member, also because it is no object.
    Json::Value const* findMember(char const* name) const;
    /// The member, or an exception that tells where it is missing.
    Json::Value const& getMember(char const* name) const;

    /// Makes the member the current value; false, and no change, when there is none.
    bool enterMember(char const* name);
    /// True once enterMember() has not found a member.
    bool isPartial() const { return m_isPartial; }

    void leaveMember() { m_entered.pop_back(); }

    /// Makes the value of a field the current one, when the current value is the field's record.
    void enterFieldValue();
    void leaveFieldValue() { m_entered.pop_back(); }

    /// The members of the current value in the order of their names; none when it is no object.
    std::vector<std::string> getMemberNames() const;

    /// Begins to walk the current value and answers how many elements it has. Objects count by their members.
    unsigned int beginItems();
    /// Makes the next element the current value.
    void enterItem();
    void leaveItem() { m_entered.pop_back(); }
    void endItems() { m_walks.pop_back(); }

private:
    struct Entered
    {
        Json::Value const* value;
        /// Empty for elements of arrays.
        std::string name;
        /// The value is a field's record: members that tell the class of the field stand between those of its value.
        bool isRecord = false;
    };

    struct Walk
    {
        Json::Value::const_iterator next;
        Json::Value::const_iterator end;
    };

    std::string getPath() const;

    Json::Value m_document;
    std::size_t m_textLength = 0;
    bool m_isPartial = false;
    std::vector<Entered> m_entered;
    std::vector<Walk> m_walks;
};

} // namespace QvPersistence
