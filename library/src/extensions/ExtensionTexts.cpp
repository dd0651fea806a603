#include "extensions/ExtensionTexts.h"

#include "Qv/AllSteps.h"
#include "Qv/FindFromEnds.h"
#include "QvData/NotificationScope.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace QvSim {

ExtensionTexts::ExtensionTexts(Qv::QvID const& id, QvData::Container* parent)
    : m_fields(id, parent)
{
    // With this flag every change of the fields reaches the root, which calls onFieldChanged(), also where no observer
    // is registered.
    m_fields._setParentHasConnections(true);
}

// The list

void ExtensionTexts::enter(std::size_t index, std::string const& text)
{
    m_list.insert(m_list.begin() + static_cast<std::ptrdiff_t>(index), m_sorted.insert(text));
    m_added.insert(text);
    m_firstDifference = std::min(m_firstDifference, index);
}

void ExtensionTexts::leave(std::size_t index)
{
    auto const text = m_list[index];
    m_list.erase(m_list.begin() + static_cast<std::ptrdiff_t>(index));
    auto node = m_sorted.extract(text);
    if (m_added.extract(node.value()).empty()) {
        m_removed.insert(std::move(node));
    }
    m_firstDifference = std::min(m_firstDifference, index);
}

bool ExtensionTexts::add(std::string const& text)
{
    std::lock_guard const lock(m_lock);
    bool const isNew = !text.empty() && !m_sorted.contains(text);
    if (isNew) {
        enter(m_list.size(), text);
    }
    return isNew;
}

void ExtensionTexts::replace(std::string const& former, std::string const& text)
{
    std::lock_guard const lock(m_lock);
    std::size_t index = m_list.size();
    for (auto known = m_sorted.find(former); known != m_sorted.end(); known = m_sorted.find(former)) {
        auto const place = Qv::findFromEnds(m_list.begin(), m_list.end(), known);
        index = static_cast<std::size_t>(place - m_list.begin());
        leave(index);
    }
    if (!text.empty() && !m_sorted.contains(text)) {
        enter(index, text);
    }
}

void ExtensionTexts::remove(std::size_t index)
{
    std::lock_guard const lock(m_lock);
    if (index < m_list.size()) {
        leave(index);
    }
}

void ExtensionTexts::removeIf(std::function<bool(std::string const&)> const& matches)
{
    std::lock_guard const lock(m_lock);
    for (std::size_t i = m_list.size(); i-- > 0;) {
        if (matches(*m_list[i])) {
            leave(i);
        }
    }
}

void ExtensionTexts::clear()
{
    removeIf([](std::string const&) { return true; });
}

std::size_t ExtensionTexts::size() const
{
    std::lock_guard const lock(m_lock);
    return m_list.size();
}

std::string const& ExtensionTexts::at(std::size_t index) const
{
    static std::string const& noText = *new std::string;
    std::lock_guard const lock(m_lock);
    return index < m_list.size() ? *m_list[index] : noText;
}

std::string ExtensionTexts::toLines(std::string const& before) const
{
    std::lock_guard const lock(m_lock);
    std::string lines;
    for (auto const& text : m_list) {
        lines.append(before).append(*text).push_back('\n');
    }
    return lines;
}

bool ExtensionTexts::isOutdated() const
{
    std::lock_guard const lock(m_lock);
    return !m_added.empty() || !m_removed.empty();
}

// The fields

void ExtensionTexts::show()
{
    // An observer has changed the list again: the call of show() that is under way shows that, too.
    if (m_isShowing) {
        return;
    }
    m_isShowing = true;
    QvData::NotificationScope const scope(&m_fields);
    Qv::AllSteps steps;
    for (bool goesOn = true; goesOn && scope.goesOn();) {
        steps.run([&] { goesOn = showNext(); });
    }
    if (scope.goesOn()) {
        m_isShowing = false;
    }
    steps.finish();
}

/// Changes the first field that differs from the list. False when none does, or when the array refuses.
bool ExtensionTexts::showNext()
{
    std::unique_lock lock(m_lock);
    if (!isOutdated()) {
        m_firstDifference = m_list.size();
        return false;
    }
    std::size_t const common = std::min<std::size_t>(m_list.size(), m_fields.size());
    std::size_t index = std::min(m_firstDifference, common);
    while (index < common && *m_list[index] == m_fields[index].getValue()) {
        ++index;
    }
    m_firstDifference = index;

    if (index == m_list.size()) {
        m_added.clear();
        m_removed.clear();
        lock.unlock();
        m_expectedFieldCount = index;
        return m_fields.resize(index);
    }
    if (index == m_fields.size()) {
        // The new field is empty: that is the next difference.
        m_removed.emplace();
        lock.unlock();
        m_expectedFieldCount = index + 1;
        return m_fields.resize(index + 1);
    }

    std::string const text = *m_list[index];
    m_removed.extract(m_fields[index].getValue());
    if (m_added.extract(text).empty()) {
        // The text has its field further on: those before it go.
        lock.unlock();
        m_expectedFieldCount = m_fields.size() - 1;
        return m_fields.remove(index);
    }
    ++m_firstDifference;
    lock.unlock();
    m_fields[index] = text;
    return true;
}

void ExtensionTexts::onFieldChanged(QvData::FieldBase const& field)
{
    std::lock_guard const lock(m_lock);
    std::size_t const index = &field == &m_fields ? m_fields.size() : m_fields.indexOf(field);
    if (index == m_fields.size()) {
        bool const isChangedByShow = m_isShowing && m_fields.size() == m_expectedFieldCount;
        if (!isChangedByShow) {
            adoptFields();
        }
        return;
    }
    std::string const& text = m_fields[index].getValue();
    if (index < m_firstDifference && *m_list[index] == text) {
        // The text comes from show().
        return;
    }
    if (index < m_firstDifference && !isOutdated()) {
        m_sorted.erase(std::exchange(m_list[index], m_sorted.insert(text)));
    } else {
        adoptFields();
    }
}

/// Called when others than show() have written to the fields. Copies the fields into the list, then repeats the
/// additions and removals that the fields had not shown yet.
void ExtensionTexts::adoptFields()
{
    std::vector<std::string> added;
    for (auto const& text : m_list) {
        if (m_added.contains(*text)) {
            added.push_back(*text);
        }
    }
    Texts const removed = std::exchange(m_removed, {});
    Texts former = std::exchange(m_sorted, {});
    m_added.clear();
    m_list.clear();
    for (auto const* const field : m_fields.items()) {
        // A text that stays keeps its address: another thread may be reading it.
        auto known = former.extract(field->getValue());
        m_list.push_back(known ? m_sorted.insert(std::move(known)) : m_sorted.insert(field->getValue()));
    }
    m_firstDifference = m_list.size();
    m_expectedFieldCount = m_list.size();

    // An observer has removed the empty field that showNext() had just appended. The new texts are dropped: to append
    // them again would repeat this for ever.
    if (removed.contains({}) && !m_sorted.contains({})) {
        added.clear();
    }
    for (std::string const& text : removed) {
        replace(text, {});
    }
    for (std::string const& text : added) {
        add(text);
    }
}

} // namespace QvSim
