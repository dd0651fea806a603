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

ExtensionTexts::Lists const& ExtensionTexts::lists() const
{
    static Lists const& none = *new Lists;
    return m_lists ? *m_lists : none;
}

ExtensionTexts::Lists& ExtensionTexts::makeLists()
{
    if (!m_lists) {
        m_lists = std::make_unique<Lists>();
    }
    return *m_lists;
}

void ExtensionTexts::Lists::enter(std::size_t index, std::string const& text)
{
    inOrder.insert(inOrder.begin() + static_cast<std::ptrdiff_t>(index), sorted.insert(text));
    added.insert(text);
    firstDifference = std::min(firstDifference, index);
}

void ExtensionTexts::Lists::leave(std::size_t index)
{
    auto const text = inOrder[index];
    inOrder.erase(inOrder.begin() + static_cast<std::ptrdiff_t>(index));
    auto node = sorted.extract(text);
    if (added.extract(node.value()).empty()) {
        removed.insert(std::move(node));
    }
    firstDifference = std::min(firstDifference, index);
}

void ExtensionTexts::Lists::replace(std::string const& former, std::string const& text)
{
    std::size_t index = inOrder.size();
    for (auto known = sorted.find(former); known != sorted.end(); known = sorted.find(former)) {
        auto const place = Qv::findFromEnds(inOrder.begin(), inOrder.end(), known);
        index = static_cast<std::size_t>(place - inOrder.begin());
        leave(index);
    }
    if (!text.empty() && !sorted.contains(text)) {
        enter(index, text);
    }
}

bool ExtensionTexts::add(std::string const& text)
{
    std::lock_guard const lock(m_lock);
    bool const isNew = !text.empty() && !lists().sorted.contains(text);
    if (isNew) {
        makeLists().enter(lists().inOrder.size(), text);
    }
    return isNew;
}

void ExtensionTexts::replace(std::string const& former, std::string const& text)
{
    std::lock_guard const lock(m_lock);
    if (m_lists || !text.empty()) {
        makeLists().replace(former, text);
    }
}

void ExtensionTexts::remove(std::size_t index)
{
    std::lock_guard const lock(m_lock);
    if (index < lists().inOrder.size()) {
        m_lists->leave(index);
    }
}

void ExtensionTexts::removeIf(std::function<bool(std::string const&)> const& matches)
{
    std::lock_guard const lock(m_lock);
    for (std::size_t i = lists().inOrder.size(); i-- > 0;) {
        if (matches(*m_lists->inOrder[i])) {
            m_lists->leave(i);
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
    return lists().inOrder.size();
}

std::string const& ExtensionTexts::at(std::size_t index) const
{
    static std::string const& noText = *new std::string;
    std::lock_guard const lock(m_lock);
    return index < lists().inOrder.size() ? *m_lists->inOrder[index] : noText;
}

std::string ExtensionTexts::toLines(std::string const& before) const
{
    std::lock_guard const lock(m_lock);
    std::string lines;
    for (auto const& text : lists().inOrder) {
        lines.append(before).append(*text).push_back('\n');
    }
    return lines;
}

bool ExtensionTexts::isOutdated() const
{
    std::lock_guard const lock(m_lock);
    return lists().isOutdated();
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
    if (!m_lists) {
        return false;
    }
    auto& [sorted, inOrder, added, removed, firstDifference] = *m_lists;
    if (!m_lists->isOutdated()) {
        firstDifference = inOrder.size();
        return false;
    }
    std::size_t const common = std::min<std::size_t>(inOrder.size(), m_fields.size());
    std::size_t index = std::min(firstDifference, common);
    while (index < common && *inOrder[index] == m_fields[index].getValue()) {
        ++index;
    }
    firstDifference = index;

    if (index == inOrder.size()) {
        added.clear();
        removed.clear();
        lock.unlock();
        m_expectedFieldCount = index;
        return m_fields.resize(index);
    }
    if (index == m_fields.size()) {
        // The new field is empty: that is the next difference.
        removed.emplace();
        lock.unlock();
        m_expectedFieldCount = index + 1;
        return m_fields.resize(index + 1);
    }

    std::string const text = *inOrder[index];
    removed.extract(m_fields[index].getValue());
    if (added.extract(text).empty()) {
        // The text has its field further on: those before it go.
        lock.unlock();
        m_expectedFieldCount = m_fields.size() - 1;
        return m_fields.remove(index);
    }
    ++firstDifference;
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
    Lists& lists = makeLists();
    if (index < lists.firstDifference && *lists.inOrder[index] == text) {
        // The text comes from show().
        return;
    }
    if (index < lists.firstDifference && !lists.isOutdated()) {
        lists.sorted.erase(std::exchange(lists.inOrder[index], lists.sorted.insert(text)));
    } else {
        adoptFields();
    }
}

/// Called when others than show() have written to the fields. Copies the fields into the list, then repeats the
/// additions and removals that the fields had not shown yet.
void ExtensionTexts::adoptFields()
{
    if (!m_lists && m_fields.empty()) {
        return;
    }
    auto former = std::exchange(makeLists(), {});
    std::vector<std::string> added;
    for (auto const& text : former.inOrder) {
        if (former.added.contains(*text)) {
            added.push_back(*text);
        }
    }
    for (auto const* const field : m_fields.items()) {
        // A text that stays keeps its address: another thread may be reading it.
        auto known = former.sorted.extract(field->getValue());
        m_lists->inOrder.push_back(
            known ? m_lists->sorted.insert(std::move(known)) : m_lists->sorted.insert(field->getValue()));
    }
    m_lists->firstDifference = m_lists->inOrder.size();
    m_expectedFieldCount = m_lists->inOrder.size();

    // An observer has removed the empty field that showNext() had just appended. The new texts are dropped: to append
    // them again would repeat this for ever.
    if (former.removed.contains({}) && !m_lists->sorted.contains({})) {
        added.clear();
    }
    for (std::string const& text : former.removed) {
        replace(text, {});
    }
    for (std::string const& text : added) {
        add(text);
    }
}

} // namespace QvSim
