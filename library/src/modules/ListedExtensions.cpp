/*
 * Records which configuration uses which extension and how, and hides extensions from the
 * registered dispatchers accordingly. m_entries maps an extension to its uses and to the
 * dispatchers it is hidden from; m_extensionsOf is the reverse index by configuration. Changes are
 * first entered in both maps, then updateHiding() brings each dispatcher in line with them.
 * Dispatchers may call back into this object, so state is updated before they are called.
 * startFrame() has to be called for each frame, as it resets the change counts and retries what
 * was postponed.
 */
#include "ListedExtensions.h"

#include "Qv/AllSteps.h"
#include "Qv/ForEachRemaining.h"
#include "objects/QvContentDispatcher.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace QvContent {

using QvSim::QvContentDispatcher;
using QvSim::QvExtension;

namespace {

/// How often an extension may be hidden or shown in a frame. Only configurations that act on each other in a circle
/// reach this.
constexpr int kMostChangesInFrame = 100;

} // namespace

// What configurations do

void ListedExtensions::set(Configuration* configuration, QvExtension* extension, Use use)
{
    enter(configuration, extension, use);
    updateHiding(extension, true);
}

void ListedExtensions::setAll(Configuration* configuration, Uses const& uses)
{
    // Collected in a vector because enter() changes the set that is walked here. If the
    // configuration listed A and B and now gives B and C, A is entered as kNone and all three are
    // updated.
    std::vector<QvExtension*> changed;
    if (auto const listed = m_extensionsOf.find(configuration); listed != m_extensionsOf.end()) {
        std::copy_if(listed->second.begin(), listed->second.end(), std::back_inserter(changed),
            [&](QvExtension* extension) { return !uses.contains(extension); });
    }
    for (QvExtension* const extension : changed) {
        enter(configuration, extension, Use::kNone);
    }
    for (auto const& [extension, use] : uses) {
        enter(configuration, extension, use);
        changed.push_back(extension);
    }
    // Hiding starts only after all uses are entered, so that hooks of the dispatchers never meet a
    // half replaced configuration.
    Qv::AllSteps steps;
    for (QvExtension* const extension : changed) {
        steps.run([&] { updateHiding(extension, true); });
    }
    steps.finish();
}

void ListedExtensions::enter(Configuration* configuration, QvExtension* extension, Use use)
{
    auto entry = m_entries.find(extension);
    // A new extension may have the address of a destroyed one. The old entry must go, or its uses
    // and hidden state would pass to the newcomer.
    if (entry != m_entries.end() && !entry->second.extension.valid()) {
        m_entries.erase(entry);
        entry = m_entries.end();
    }
    if (use != Use::kNone) {
        if (entry == m_entries.end()) {
            entry = m_entries.try_emplace(extension).first;
            entry->second.extension = extension;
        }
        entry->second.uses[configuration] = use;
        m_extensionsOf[configuration].insert(extension);
        return;
    }
    // The entry stays even without uses, since hiddenFrom is still needed to show the extension
    // again; updateHiding() erases it afterwards.
    if (entry != m_entries.end()) {
        entry->second.uses.erase(configuration);
    }
    auto const listed = m_extensionsOf.find(configuration);
    if (listed != m_extensionsOf.end()) {
        listed->second.erase(extension);
        if (listed->second.empty()) {
            m_extensionsOf.erase(listed);
        }
    }
}

/// Null also when the extension of the entry has been destroyed.
ListedExtensions::Entry const* ListedExtensions::findEntry(QvExtension const* extension) const
{
    auto const entry = m_entries.find(extension);
    return entry != m_entries.end() && entry->second.extension.valid() ? &entry->second : nullptr;
}

std::vector<Configuration*> ListedExtensions::find(QvExtension const* extension, Use use) const
{
    std::vector<Configuration*> configurations;
    if (Entry const* const entry = findEntry(extension)) {
        for (auto const& [configuration, itsUse] : entry->uses) {
            if (itsUse == use) {
                configurations.push_back(configuration);
            }
        }
    }
    return configurations;
}

// Hiding

bool ListedExtensions::Entry::isToBeHidden() const
{
    // A single kRemoves outweighs everything. Otherwise kWouldAdd hides the extension unless
    // another configuration has kAdds: kWouldAdd alone hides, kWouldAdd with kAdds shows, and no
    // uses at all show.
    auto const isUsed = [this](Use wanted) {
        return std::any_of(uses.begin(), uses.end(), [wanted](auto const& use) { return use.second == wanted; });
    };
    return isUsed(Use::kRemoves) || (isUsed(Use::kWouldAdd) && !isUsed(Use::kAdds));
}

/// Finds the entry anew for each dispatcher, because hooks may change what is wanted.
void ListedExtensions::updateHiding(QvExtension* extension, bool accumulate)
{
    Qv::AllSteps steps;
    Qv::forEachRemaining(mDispatchers, [&](QvContentDispatcher const* dispatcher) {
        auto* const entry = const_cast<Entry*>(findEntry(extension));
        if (!entry) {
            return;
        }
        auto const hidden = std::find(entry->hiddenFrom.begin(), entry->hiddenFrom.end(), dispatcher);
        bool const isHidden = hidden != entry->hiddenFrom.end();
        // mayChange() comes last because it counts: only a change that is really due may use up
        // the limit.
        if (isHidden == entry->isToBeHidden() || !mayChange(extension)) {
            return;
        }
        // hiddenFrom is changed before the dispatcher is called, so a nested call sees the new
        // state and does not repeat the change. Entry and iterator may be invalid after the call.
        if (isHidden) {
            entry->hiddenFrom.erase(hidden);
            steps.run([&] { dispatcher->unignoreExtension(extension); });
        } else {
            entry->hiddenFrom.push_back(dispatcher);
            steps.run([&] { dispatcher->ignoreExtension(extension, accumulate); });
        }
    });
    // Looked up again, as a hook may have erased the entry. One that is still hidden somewhere,
    // such as after a postponed change, is kept.
    auto const entry = m_entries.find(extension);
    if (entry != m_entries.end() && entry->second.uses.empty() && entry->second.hiddenFrom.empty()) {
        m_entries.erase(entry);
    }
    steps.finish();
}

bool ListedExtensions::mayChange(QvExtension* extension)
{
    // Counts per extension over all dispatchers. The 100th change still passes; the 101st is
    // postponed to the next startFrame(), which breaks endless circles.
    if (++m_changesInFrame[extension] <= kMostChangesInFrame) {
        return true;
    }
    m_postponed.emplace_back(extension);
    return false;
}

void ListedExtensions::startFrame()
{
    m_changesInFrame.clear();
    Qv::AllSteps steps;
    // The list is taken out first, so an extension postponed again during the loop waits for the
    // next frame.
    for (auto const& postponed : std::exchange(m_postponed, {})) {
        if (postponed.valid()) {
            steps.run([&] { updateHiding(postponed.get(), true); });
        }
    }
    steps.finish();
}

void ListedExtensions::addDispatcher(QvContentDispatcher const* dispatcher)
{
    mDispatchers.push_back(dispatcher);
    std::vector<QvExtension*> extensions;
    for (auto const& [extension, entry] : m_entries) {
        // Collected first, because updateHiding() may erase entries of the map walked here.
        if (entry.extension.valid() && entry.isToBeHidden()) {
            extensions.push_back(entry.extension.get());
        }
    }
    Qv::AllSteps steps;
    for (QvExtension* const extension : extensions) {
        steps.run([&] { updateHiding(extension, false); });
    }
    steps.finish();
}

void ListedExtensions::removeDispatcher(QvContentDispatcher const* dispatcher)
{
    auto const registered = std::find(mDispatchers.begin(), mDispatchers.end(), dispatcher);
    if (registered == mDispatchers.end()) {
        return;
    }
    mDispatchers.erase(registered);
    // A dispatcher may be registered more than once; its extensions stay hidden until the last
    // registration is gone.
    if (std::find(mDispatchers.begin(), mDispatchers.end(), dispatcher) != mDispatchers.end()) {
        return;
    }
    // Weak pointers, because showing one extension may destroy another that is still waiting in
    // this list.
    std::vector<Qv::QvWeakPtr<QvExtension>> extensions;
    for (auto& [extension, entry] : m_entries) {
        if (std::erase(entry.hiddenFrom, dispatcher) > 0) {
            extensions.push_back(entry.extension);
        }
    }
    Qv::AllSteps steps;
    for (auto const& hidden : extensions) {
        if (hidden.valid()) {
            steps.run([&] { dispatcher->unignoreExtension(hidden.get()); });
        }
    }
    steps.finish();
}

} // namespace QvContent
