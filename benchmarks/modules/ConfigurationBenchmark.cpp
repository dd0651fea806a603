/*
 * Times configurations in a running application: asking whether one can activate, switching one,
 * an idle frame, and adding and removing references. A shared fixture builds the application and
 * runs one frame, so that the work of taking in new content stays out of the timed loops. The
 * benchmarks then work on the first configuration, with either the number of configurations or the
 * number of its references as the argument.
 */
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "modules/Configuration.h"

#include <benchmark/benchmark.h>

#include <vector>

// What a configuration costs must depend on its own references, not on how many others there are.
namespace {

using Action = QvContent::eConfigurationAction;
using Extension = Qv::QvSmartPtr<QvSim::QvExtension>;

/// Configurations of ten extensions each, every second one active.
class Content
{
public:
    explicit Content(std::int64_t count, int references = 10)
    {
        Qv::LogSetLevel(Qv::eLogError);
        application->getApplicationContext().getData()->m_syncMode = QvSim::eSynchronizationMode::kSyncOff;
        application->_setApplicationMode(QvSim::eApplicationMode::kEditing);
        for (std::int64_t i = 0; i < count; ++i) {
            Extension const node(new QvSim::QvExtension);
            // The list holds plain pointers that nothing here deletes. The node is handed to the
            // application below, so the entries are meant for use while this fixture lives.
            configurations.push_back(new QvContent::Configuration(node.get()));
            for (int reference = 0; reference < references; ++reference) {
                configurations.back()->addReference(makeExtension(), Action::kModify);
            }
            // Odd indices start active, even ones inactive. Index 0, which the benchmarks use, is
            // therefore off at the start.
            configurations.back()->getActivateField() = i % 2 == 1;
            application->add(node.get());
        }
        application->update();
    }

    Extension makeExtension() const
    {
        Extension const extension(new QvSim::QvExtension);
        for (char const* const input : {"speed", "level", "pressure"}) {
            extension->addInput(input, QvData::Types::kDoubleType, QvSim::QvExtension::kLastIndex);
        }
        application->add(extension.get());
        return extension;
    }

    Qv::QvSmartPtr<QvSim::QvApplication> application = QvSim::QvApplication::create();
    std::vector<QvContent::Configuration*> configurations;
};

void evaluate(benchmark::State& state)
{
    Content const content(state.range(0));
    for (auto _ : state) {
        benchmark::DoNotOptimize(content.configurations[0]->canActivate(nullptr));
    }
}

BENCHMARK(evaluate)->Arg(10)->Arg(1000);

/// With the frames in which the configuration is switched.
void switchOnAndOff(benchmark::State& state)
{
    Content const content(state.range(0));
    for (auto _ : state) {
        // Switching on and then off returns to the state at the start, so each iteration does the
        // same work: two switches and two frames.
        for (bool const on : {true, false}) {
            content.configurations[0]->getActivateField() = on;
            content.application->update();
        }
    }
}

BENCHMARK(switchOnAndOff)->Arg(10)->Arg(1000)->Unit(benchmark::kMicrosecond);

void frameWithoutRequests(benchmark::State& state)
{
    Content const content(state.range(0));
    for (auto _ : state) {
        content.application->update();
    }
}

BENCHMARK(frameWithoutRequests)->Arg(10)->Arg(1000)->Unit(benchmark::kMicrosecond);

void addAndRemoveReference(benchmark::State& state)
{
    // Here the argument is the number of references in a single configuration, not the number of
    // configurations.
    Content const content(1, static_cast<int>(state.range(0)));
    Extension const extension = content.makeExtension();
    for (auto _ : state) {
        // The pair leaves the number of references as it was, so the cost doesn't drift over the
        // iterations. No frame runs in between.
        content.configurations[0]->addReference(extension, Action::kModify);
        content.configurations[0]->removeReference(extension);
    }
}

BENCHMARK(addAndRemoveReference)->Arg(10)->Arg(1000)->Unit(benchmark::kMicrosecond);

/// With the frame after the last reference.
void addReferences(benchmark::State& state)
{
    Content const content(1, 0);
    std::vector<Extension> extensions(static_cast<std::size_t>(state.range(0)));
    for (Extension& extension : extensions) {
        extension = content.makeExtension();
    }
    // Takes in the new extensions before the timing starts; otherwise the first measured frame
    // would bear that cost too.
    content.application->update();
    QvContent::Configuration& configuration = *content.configurations[0];
    for (auto _ : state) {
        for (Extension const& extension : extensions) {
            configuration.addReference(extension, Action::kModify);
        }
        content.application->update();
        // Clearing the references and the frame that follows are not timed. They bring the
        // configuration back to no references, so that each iteration adds the full number to an
        // empty list.
        state.PauseTiming();
        configuration.getExtensionConfigurations().clear();
        content.application->update();
        state.ResumeTiming();
    }
}

BENCHMARK(addReferences)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

} // namespace
