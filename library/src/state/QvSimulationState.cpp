#include "state/QvSimulationState.h"

#include "Qv/AllSteps.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/ThreadPool.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvSmartInterface.h"
#include "extensions/TypeUuids.h"
#include "modules/Configuration.h"
#include "objects/SharedReference.h"
#include "state/QvExtensionState.h"

#include <algorithm>
#include <cstddef>
#include <span>
#include <utility>
#include <vector>

namespace QvSim {

/// Captures one extension on a thread of the pool.
class Task : public QvPlatform::ThreadPool::WorkUnit
{
public:
    explicit Task(std::shared_ptr<QvContentReference> extension)
        : mExtension(std::move(extension))
    {
    }

    void process() override { mState = std::make_unique<QvExtensionState>(std::move(mExtension)); }

    std::unique_ptr<QvExtensionState> takeState() { return std::move(mState); }

private:
    std::shared_ptr<QvContentReference> mExtension;
    std::unique_ptr<QvExtensionState> mState;
};

namespace {

using QvContent::Configuration;

/// Extensions of this type use an interpreter that runs on the simulation thread only, so worker threads must not
/// capture them.
QvFactoryKey const kPythonScriptingKey{
    QvUuid(TypeUuids::kDynamicsPython), "Scripting", "Dynamics Python", "QvSimPython"};

/// The priority that configurations report.
constexpr std::int32_t kConfigurationPriority = 1;

void _addReason(std::string* reasons, std::string const& reason)
{
    if (reasons) {
        *reasons += (reasons->empty() ? "" : "\n") + reason;
    }
}

bool isScripted(QvExtension const& extension)
{
    return extension.getCreationKey().uuid == kPythonScriptingKey.uuid;
}

/// Finds out on a thread of the pool whether the fields of an extension have their captured values.
class Comparison : public QvPlatform::ThreadPool::WorkUnit
{
public:
    explicit Comparison(std::unique_ptr<QvExtensionState> const& state)
        : m_state(state.get())
    {
    }

    void process() override
    {
        m_hasSameFields = false;
        try {
            QvExtension const* const extension = m_state->getExtension();
            m_hasSameFields = extension && !isScripted(*extension) && m_state->hasSameFields();
        } catch (...) {
            // A field whose value cannot be read counts as different: the others must be restored all the same.
        }
    }

    bool hasSameFields() const { return m_hasSameFields; }

    QvExtensionState const& getState() const { return *m_state; }

private:
    QvExtensionState const* m_state;
    bool m_hasSameFields = false;
};

/// Restores states of one priority in their order.
void restoreTogether(std::span<std::unique_ptr<QvExtensionState> const> states, Qv::AllSteps& steps)
{
    auto const pool = QvPlatform::ThreadPool::instance(0);
    std::vector<Comparison> comparisons(states.begin(), states.end());
    QvPlatform::ThreadPoolExecute(*pool, comparisons);
    for (Comparison const& comparison : comparisons) {
        QvExtensionState const& state = comparison.getState();
        steps.run([&] { comparison.hasSameFields() ? state.restoreAdditionalData() : state.restore(); });
    }
    // A value that was right may have changed since: connections, observers and plug-ins follow what was restored.
    std::erase_if(comparisons, [](Comparison const& done) { return !done.hasSameFields(); });
    QvPlatform::ThreadPoolExecute(*pool, comparisons);
    for (Comparison const& comparison : comparisons) {
        if (!comparison.hasSameFields()) {
            steps.run([&] { comparison.getState().restore(); });
        }
    }
}

/// Makes a configuration for findDifference(): a captured one is restored into it, to be compared with the live one.
QvSmartInterface<Configuration> makeScratchConfiguration()
{
    QvSmartInterface<Configuration> configuration(QvExtensionFactory::create(Configuration::kFactoryKey));
    if (!configuration) {
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        new Configuration(extension.get());
        configuration = extension.get();
    }
    return configuration;
}

using IdentifiedAction = std::pair<std::pair<std::uint64_t, std::uint64_t>, QvContent::eConfigurationAction>;

/// The references of a configuration, sorted, because their order does not matter. Identified by the raw id alone, as
/// captured references are: the same content may have been loaded from another file.
std::vector<IdentifiedAction> sortedReferences(Configuration const& configuration)
{
    std::vector<IdentifiedAction> references;
    for (auto const& reference : configuration.getReferencedExtensions()) {
        references.emplace_back(reference.extension.getContentID().getRawIDAsWords(), reference.action);
    }
    std::sort(references.begin(), references.end());
    return references;
}

/// Empty when the live configuration is as it was captured.
std::string findDifference(Configuration& captured, Configuration& live)
{
    QvObject const* const owner = live.getProxy()->getOwner();
    std::string const place = live.getName() + " ( in " + (owner ? owner->getName() : std::string()) + " ) ";
    bool const wasActive = captured.getActivateField().getValue();
    if (wasActive != live.getActivateField().getValue()) {
        return place + "needs to be " + (wasActive ? "activated." : "deactivated.");
    }
    return sortedReferences(captured) == sortedReferences(live) ? "" : place + "has changed.";
}

} // namespace

bool QvSimulationState::ExtensionStatePrioritySorter::operator()(
    std::unique_ptr<QvExtensionState> const& left, std::unique_ptr<QvExtensionState> const& right) const
{
    return left->getRestorePriority() < right->getRestorePriority();
}

QvSimulationState::QvSimulationState() = default;

QvSimulationState::QvSimulationState(QvSimulationState const& other)
    : QvRefCount(other)
    , mSimulationTime(other.mSimulationTime)
    , mFrameNumber(other.mFrameNumber)
{
    mExtensionStates.reserve(other.mExtensionStates.size());
    for (auto const& state : other.mExtensionStates) {
        mExtensionStates.emplace_back(state->clone());
    }
}

QvSimulationState::QvSimulationState(QvSimulationState&& other) noexcept
    : mExtensionStates(std::move(other.mExtensionStates))
    , mSimulationTime(other.mSimulationTime)
    , mFrameNumber(other.mFrameNumber)
{
    other.mExtensionStates.clear();
}

QvSimulationState& QvSimulationState::operator=(QvSimulationState const& other)
{
    if (this != &other) {
        *this = QvSimulationState(other);
    }
    return *this;
}

QvSimulationState& QvSimulationState::operator=(QvSimulationState&& other) noexcept
{
    if (this != &other) {
        mExtensionStates = std::move(other.mExtensionStates);
        other.mExtensionStates.clear();
        mSimulationTime = other.mSimulationTime;
        mFrameNumber = other.mFrameNumber;
    }
    return *this;
}

QvSimulationState::~QvSimulationState() = default;

void QvSimulationState::add(std::unique_ptr<QvExtensionState> state)
{
    if (!state) {
        Qv::LogError("QvSimulationState::add: state can't be nullptr.\n");
        return;
    }
    ExtensionStatePrioritySorter const isBefore;
    if (mExtensionStates.empty() || !isBefore(state, mExtensionStates.back())) {
        mExtensionStates.push_back(std::move(state)); // The usual case: most states have the same priority.
        return;
    }
    auto const place = std::upper_bound(mExtensionStates.begin(), mExtensionStates.end(), state, isBefore);
    mExtensionStates.insert(place, std::move(state));
}

void QvSimulationState::add(Qv::QvArray<QvExtension*> const& extensions)
{
    std::vector<Task> tasks;
    tasks.reserve(extensions.size());
    for (QvExtension* const extension : extensions) {
        if (isScripted(*extension)) {
            add(std::make_unique<QvExtensionState>(extension));
        } else {
            tasks.emplace_back(getSharedReference(*extension));
        }
    }
    QvPlatform::ThreadPoolExecute(*QvPlatform::ThreadPool::instance(0), tasks);
    auto const formerCount = static_cast<std::ptrdiff_t>(mExtensionStates.size());
    mExtensionStates.reserve(mExtensionStates.size() + tasks.size());
    for (Task& task : tasks) {
        mExtensionStates.push_back(task.takeState());
    }
    ExtensionStatePrioritySorter const isBefore;
    auto const added = mExtensionStates.begin() + formerCount;
    if (!std::is_sorted(added, mExtensionStates.end(), isBefore)) { // Most states have the same priority.
        std::stable_sort(added, mExtensionStates.end(), isBefore);
    }
    std::inplace_merge(mExtensionStates.begin(), added, mExtensionStates.end(), isBefore);
}

bool QvSimulationState::canRestore(std::string* reasons) const
{
    QvSmartInterface<Configuration> scratch;
    bool fits = true;
    for (auto const& state : mExtensionStates) {
        if (state->getRestorePriority() > kConfigurationPriority) {
            break;
        }
        if (state->getRestorePriority() < kConfigurationPriority) {
            continue;
        }
        std::string reason = "A configuration has been removed from the content.";
        if (auto* const live = implementationAs<Configuration>(state->getExtension())) {
            if (!scratch) {
                scratch = makeScratchConfiguration();
            }
            state->restore(scratch.getExtension());
            reason = findDifference(*scratch, *live);
        }
        if (!reason.empty()) {
            _addReason(reasons, reason);
            fits = false;
        }
    }
    return fits;
}

void QvSimulationState::restore() const
{
    if (!canRestore(nullptr)) {
        return;
    }
    // All are restored, also when observers of one of them throw.
    Qv::AllSteps steps;
    for (auto first = mExtensionStates.begin(); first != mExtensionStates.end();) {
        auto const last = std::upper_bound(first, mExtensionStates.end(), *first, ExtensionStatePrioritySorter());
        restoreTogether({first, last}, steps);
        first = last;
    }
    steps.finish();
}

void QvSimulationState::restorePositionsAndOutputs() const
{
    if (!canRestore(nullptr)) {
        return;
    }
    Qv::AllSteps steps;
    for (auto const& state : mExtensionStates) {
        // The outputs of a configuration tell whether it is active, which this restore does not change.
        if (!implementationAs<Configuration>(state->getExtension())) {
            steps.run([&] { state->restorePositionsAndOutputs(); });
        }
    }
    steps.finish();
}

void QvSimulationState::reset()
{
    mSimulationTime = 0;
    mFrameNumber = 0;
    mExtensionStates.clear();
}

} // namespace QvSim
