#include "extensions/ExtensionTexts.h"

#include "Qv/AllSteps.h"
#include "Qv/FindFromEnds.h"
#include "QvData/NotificationScope.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <mutex>

namespace QvSim {

ExtensionTexts::ExtensionTexts(Qv::QvID const& id, QvData::Container* parent)
    : m_fields(id, parent)
{
    // As for a connection: every change reaches the root, and with it onFieldChanged(), whether somebody observes or
    // not.
    m_fields._setParentHasConnections(true);
}

ExtensionTexts::~ExtensionTexts()
{
    clear();
    for (Text* const text : m_shown) {
        leaveField(text);
    }
}

// The list

void ExtensionTexts::enter(std::size_t index, std::string const& text)
{
    auto* const entry = new Text{text};
    m_texts.insert(m_texts.begin() + static_cast<std::ptrdiff_t>(index), entry);
    m_byText.emplace(entry->text, entry);
    ++m_differences;
    m_firstDifference = std::min(m_firstDifference, index);
}

void ExtensionTexts::drop(std::size_t index)
{
    Text* const entry = m_texts[index];
    m_texts.erase(m_texts.begin() + static_cast<std::ptrdiff_t>(index));
    // Somebody may have written the same text to another field as well.
    if (auto const known = m_byText.find(entry->text); known != m_byText.end() && known->second == entry) {
        m_byText.erase(known);
    }
    m_firstDifference = std::min(m_firstDifference, index);
    entry->isListed = false;
    if (entry->isShown) {
        ++m_differences;
    } else {
        --m_differences;
        delete entry;
    }
}

void ExtensionTexts::leaveField(Text* text)
{
    text->isShown = false;
    if (!text->isListed) {
        delete text;
    }
}

bool ExtensionTexts::add(std::string const& text)
{
    std::lock_guard const lock(m_lock);
    bool const isNew = !text.empty() && !m_byText.contains(text);
    if (isNew) {
        enter(m_texts.size(), text);
    }
    return isNew;
}

void ExtensionTexts::replace(std::string const& former, std::string const& text)
{
    std::lock_guard const lock(m_lock);
    if (text.empty() && m_byText.size() < m_texts.size()) {
        // Somebody has written a text to several fields.
        removeIf([&](std::string const& listed) { return listed == former; });
        return;
    }
    std::size_t index = m_texts.size();
    if (auto const known = m_byText.find(former); known != m_byText.end()) {
        auto const place = Qv::findFromEnds(m_texts.begin(), m_texts.end(), known->second);
        index = static_cast<std::size_t>(place - m_texts.begin());
        drop(index);
    }
    if (!text.empty() && !m_byText.contains(text)) {
        enter(index, text);
    }
}

void ExtensionTexts::remove(std::size_t index)
{
    std::lock_guard const lock(m_lock);
    if (index < m_texts.size()) {
        drop(index);
    }
}

void ExtensionTexts::removeIf(std::function<bool(std::string const&)> const& matches)
{
    std::lock_guard const lock(m_lock);
    for (std::size_t i = m_texts.size(); i-- > 0;) {
        if (matches(m_texts[i]->text)) {
            drop(i);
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
    return m_texts.size();
}

std::string const& ExtensionTexts::at(std::size_t index) const
{
    static std::string const& noText = *new std::string;
    std::lock_guard const lock(m_lock);
    return index < m_texts.size() ? m_texts[index]->text : noText;
}

std::string ExtensionTexts::toLines(std::string const& before) const
{
    std::lock_guard const lock(m_lock);
    std::string lines;
    for (Text const* const entry : m_texts) {
        lines.append(before).append(entry->text).push_back('\n');
    }
    return lines;
}

bool ExtensionTexts::isOutdated() const
{
    std::lock_guard const lock(m_lock);
    return m_differences > 0;
}

// The fields

void ExtensionTexts::show()
{
    // Somebody who hears of a step changes the list: the call under way goes on until all is shown.
    if (m_isShowing) {
        return;
    }
    m_isShowing = true;
    QvData::NotificationScope const scope(&m_fields);
    Qv::AllSteps steps;
    for (Step step; scope.goesOn() && takeStep(step);) {
        steps.run([&] { apply(step); });
    }
    if (scope.goesOn()) {
        m_isShowing = false;
        // He may have changed the array itself, too.
        if (m_fields.size() != m_shown.size()) {
            adoptFields();
        }
    }
    steps.finish();
}

/// Answers the first thing that the fields lack, which counts as done from then on. False when they lack nothing.
bool ExtensionTexts::takeStep(Step& step)
{
    std::lock_guard const lock(m_lock);
    if (m_differences == 0) {
        m_firstDifference = std::numeric_limits<std::size_t>::max();
        return false;
    }
    std::size_t index = m_firstDifference;
    while (index < m_texts.size() && index < m_shown.size() && m_texts[index] == m_shown[index]) {
        ++index;
    }
    m_firstDifference = index;
    takeStepAt(index, step);
    return true;
}

void ExtensionTexts::takeStepAt(std::size_t index, Step& step)
{
    step = {index, {}, index == m_texts.size()};
    auto const place = m_shown.begin() + static_cast<std::ptrdiff_t>(index);
    if (step.isLast) {
        std::for_each(place, m_shown.end(), &leaveField);
        m_shown.erase(place, m_shown.end());
        m_differences = 0;
        return;
    }
    Text* const text = m_texts[index];
    if (place == m_shown.end()) {
        m_shown.push_back(text);
    } else {
        leaveField(*place);
        --m_differences;
        if (text->isShown) {
            // It has its field further on: the text before it is gone.
            m_shown.erase(place);
            return;
        }
        *place = text;
    }
    text->isShown = true;
    --m_differences;
    step.text = text->text;
}

void ExtensionTexts::apply(Step const& step)
{
    if (step.isLast) {
        m_fields.resize(step.index);
        return;
    }
    if (step.text.empty()) {
        m_fields.remove(step.index);
        return;
    }
    QvData::NotificationScope const scope(&m_fields);
    Qv::AllSteps steps;
    if (step.index >= m_fields.size()) {
        // Whoever hears of the new field may fail, which leaves none without text behind.
        steps.run([&] { m_fields.resize(step.index + 1); });
    }
    if (scope.goesOn() && step.index < m_fields.size()) {
        steps.run([&] { m_fields[step.index] = step.text; });
    }
    steps.finish();
}

void ExtensionTexts::onFieldChanged(QvData::FieldBase const& field)
{
    std::size_t const index = &field == &m_fields ? m_fields.size() : m_fields.indexOf(field);
    bool const isAdopted = index < m_fields.size() && adoptText(index, m_fields[index].getValue());
    if (!isAdopted && !m_isShowing && &field != &m_fields.getSizeField()) {
        adoptFields();
    }
}

/// False when the list has changed there as well.
bool ExtensionTexts::adoptText(std::size_t index, std::string const& text)
{
    std::lock_guard const lock(m_lock);
    if (index >= m_shown.size()) {
        return false;
    }
    if (m_shown[index]->text == text) {
        return true;
    }
    if (index >= m_texts.size() || m_texts[index] != m_shown[index]) {
        return false;
    }
    Text* const former = m_shown[index];
    drop(index);
    enter(index, text);
    m_shown[index] = m_texts[index];
    m_shown[index]->isShown = true;
    leaveField(former);
    m_differences -= 2;
    return true;
}

/// The fields have the say, but for the texts that other threads have added or removed and that no field has shown yet.
void ExtensionTexts::adoptFields()
{
    std::lock_guard const lock(m_lock);
    Texts shown;
    for (std::size_t i = 0; i < m_fields.size(); ++i) {
        std::string const& text = m_fields[i].getValue();
        bool const isSame = i < m_shown.size() && m_shown[i]->text == text;
        shown.push_back(isSame ? m_shown[i] : new Text{text});
    }
    Texts texts;
    std::copy_if(shown.begin(), shown.end(), std::back_inserter(texts), [](auto* text) { return text->isListed; });
    std::copy_if(m_texts.begin(), m_texts.end(), std::back_inserter(texts), [](auto* text) { return !text->isShown; });
    m_differences = shown.size() + texts.size();
    m_firstDifference = 0;

    for (Text* const text : m_shown) {
        text->isShown = false;
    }
    for (Text* const text : shown) {
        text->isShown = true;
        m_differences -= text->isListed ? 2 : 0;
    }
    m_byText.clear();
    for (Text* const text : texts) {
        m_byText.emplace(text->text, text);
    }
    for (Text const* const text : m_shown) {
        if (!text->isShown) {
            delete text;
        }
    }
    m_texts = std::move(texts);
    m_shown = std::move(shown);
}

} // namespace QvSim
