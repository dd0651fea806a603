#pragma once

#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvPlatform/Mutex.h"

#include <cstddef>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace QvSim {

/// The errors of an extension, or its information texts: each text once, in the order in which they were added. The
/// root of the extension's fields owns them.
///
/// Any thread may read and change the list. A field array shows it to observers, connections and copies, and belongs to
/// the extension's thread like all its fields: changes reach it when that thread calls show().
class ExtensionTexts
{
public:
    using Fields = QvData::FieldArray<QvData::Field<std::string>>;

    ExtensionTexts(Qv::QvID const& id, QvData::Container* parent);

    // Any thread

    /// False for an empty text, and for one that is in the list already.
    bool add(std::string const& text);
    /// Puts a text in the place of `former`, or at the end when `former` is not in the list. An empty text only removes
    /// `former`.
    void replace(std::string const& former, std::string const& text);
    void remove(std::size_t index);
    void removeIf(std::function<bool(std::string const&)> const& matches);
    void clear();
    std::size_t size() const;
    /// Empty beyond the end. The text may go as soon as another thread changes the list.
    std::string const& at(std::size_t index) const;
    /// One line for each text, with the same words before it.
    std::string toLines(std::string const& before) const;
    /// True while the fields do not show the list as it is.
    bool isOutdated() const;

    // The extension's thread

    Fields& getFields() { return m_fields; }

    Fields const& getFields() const { return m_fields; }

    bool hasField(QvData::FieldBase const& field) const
    {
        return &field == &m_fields || field.getParent() == &m_fields;
    }

    /// Brings the fields up to date. Their observers may change the list again.
    void show();
    /// Takes over into the list what others than show() have written to a field or to the array.
    void onFieldChanged(QvData::FieldBase const& field);

private:
    /// A multiset: several fields may have been given the same text.
    using Texts = std::multiset<std::string>;

    struct Lists
    {
        /// The texts of the list, for searches.
        Texts sorted;
        std::vector<Texts::const_iterator> inOrder;
        /// What the list has and the fields do not show yet.
        Texts added;
        /// What the fields still show and the list no longer has.
        Texts removed;
        /// List and fields are the same before that index.
        std::size_t firstDifference = 0;

        void enter(std::size_t index, std::string const& text);
        void leave(std::size_t index);
        void replace(std::string const& former, std::string const& text);

        bool isOutdated() const { return !added.empty() || !removed.empty(); }
    };

    Lists const& lists() const;
    Lists& makeLists();
    bool showNext();
    void adoptFields();

    /// Guards all but the fields. Nobody is called while it is held.
    mutable QvPlatform::Mutex m_lock;
    /// Null until there is a text: most extensions never have any.
    std::unique_ptr<Lists> m_lists;
    // The rest belongs to the extension's thread.
    bool m_isShowing = false;
    /// The number of fields after the change that show() is making. With any other number, an observer or a connection
    /// has added or removed fields.
    std::size_t m_expectedFieldCount = 0;
    Fields m_fields;
};

} // namespace QvSim
