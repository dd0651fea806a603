// A small host: it makes the application, configures it by a setup file, loads a simulation file, runs it and says what
// happened.
//
//     example-host [--setup file] [--simulation file | --exercise name] [seconds]
//     example-host [--setup file] [--simulation file] --master [seconds]    for slaves to follow
//     example-host [--setup file] --slave        follows the master of this machine until that ends

#include "Exercises.h"
#include "Pace.h"
#include "Qv/QvEnum.h"
#include "QvData/FieldBase.h"
#include "QvMath/Transformation.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationConfig.h"
#include "application/QvApplication.h"
#include "files/ApplicationConfigSerializer.h"
#include "files/QvObjectSerializer.h"
#include "objects/IMobile.h"
#include "objects/QvObject.h"
#include "state/QvSimulationFileManager.h"

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using QvSim::QvExtension;
using QvSim::QvObject;

/// The files of this project lie beside the program.
std::string pathOf(char const* name)
{
    return QvPlatform::Directory(QvPlatform::Directory::kProgram).file(name).toNativePath();
}

struct Options
{
    std::string setupFile = pathOf("orbits.qvc");
    /// The file that comes with the project has distances in thousands of kilometres and periods in seconds: a month
    /// passes in ten.
    std::string simulationFile = pathOf("earth.qvobject");
    /// The node of the setup that this process is. None without a network.
    std::string node;
    double duration = 5;
    /// An exercise says itself what is simulated, and how fast.
    std::string exercise;
};

/// Prints where the bodies are, once a second.
class Positions
{
public:
    void onFrame(QvSim::QvApplication const& application)
    {
        double const time = application.getSimulationTime();
        // A master that follows another one starts from 0 again.
        if (std::floor(time) == m_second) {
            return;
        }
        if (m_second < 0) {
            std::printf("\n    time  body         x        y\n");
        }
        m_second = std::floor(time);
        for (std::size_t index = 0; index < application.getExtensionCount(); ++index) {
            if (QvObject const* const object = application.getExtension(index)->toObject()) {
                print(*object, time);
            }
        }
    }

private:
    static void print(QvObject const& object, double time)
    {
        if (auto const* const mobile = QvSim::implementationAs<QvSim::IMobile>(&object)) {
            auto const position = QvMath::Transformation::getTranslationT(mobile->getWorldTransformField().getValue());
            std::printf("%6.2f s  %-5s %8.1f %8.1f\n", time, object.getName().c_str(), position.x(), position.y());
        }
        for (std::size_t index = 0; index < object.getExtensionCount(); ++index) {
            if (QvObject const* const child = object.getExtension(index)->toObject()) {
                print(*child, time);
            }
        }
    }

    double m_second = -1;
};

/// With a setup that lacks one of these the host would run without end, and nothing would move.
void requireTimeToPass(QvSim::ApplicationConfig const& setup, std::string const& path)
{
    if (setup.m_applicationMode.getValue() != QvSim::eApplicationMode::kSimulating) {
        throw std::runtime_error(
            path + " does not start in simulating mode (\"ApplicationMode\" 0): no time would pass");
    }
    if (!(setup.m_simulationFrameRate.getValue() > 0)) {
        throw std::runtime_error(path + " wants no frames (\"SimulationFrameRate\"): no time would pass");
    }
}

/// A file loads without the plug-ins that it needs, but the content of these would do nothing.
void requirePlugins(QvExtension const& content, std::string const& path)
{
    if (content.hasError(true)) {
        throw std::runtime_error(path + " needs what is not installed:\n" + content.getAllErrors(true));
    }
}

QvSim::ApplicationConfig::Handle loadSetup(std::string const& path)
{
    QvSim::ApplicationConfigSerializer serializer;
    if (!serializer.load(path)) {
        throw std::runtime_error("Cannot load " + path + "\n" + serializer.getLastErrorMessage());
    }
    requirePlugins(*serializer.getApplicationConfig().getExtension(), path);
    return serializer.getApplicationConfig();
}

/// The library does not report folders that are missing.
void reportMissingFolders(QvSim::ApplicationConfig const& setup)
{
    for (auto const* const folders : {&setup.m_pluginDirectories, &setup.m_resourcesDirectories}) {
        for (auto const* const folder : folders->items()) {
            std::string const path = folder->toString();
            if (!QvPlatform::Directory(path).exists()) {
                std::fprintf(stderr, "The setup names the folder %s, which does not exist.\n", path.c_str());
            }
        }
    }
}

void applySetup(QvSim::QvApplication& application, Options const& options)
{
    auto const setup = loadSetup(options.setupFile);
    requireTimeToPass(*setup, options.setupFile);
    reportMissingFolders(*setup);
    auto const applied = options.node.empty() ? setup : setup->getNode(options.node);
    if (!applied) {
        throw std::runtime_error(options.setupFile + " has no node '" + options.node + "'");
    }
    applied->apply(&application);
}

/// Says how far all processes together have come with loading.
class Progress : public QvSim::QvSimulationFileManager::Listener
{
public:
    explicit Progress(QvSim::QvSimulationFileManager& manager)
        : m_manager(manager)
    {
        m_manager.registerListener(this);
    }

    ~Progress() override { m_manager.unregisterListener(this); }

    Progress(Progress const&) = delete;
    Progress& operator=(Progress const&) = delete;

    /// No process has the simulation any more.
    bool isUnloaded() const { return m_status == Status::kUnloaded; }

private:
    using Status = QvSim::QvSimulationFileManager::eLoadingStatus;

    void onLoadingStatusChanged(
        QvSim::QvUuid const&, std::string const& file, std::string const&, Status status) override
    {
        m_status = status;
        std::printf("%s: %s\n", QvPlatform::File(file).getBaseName().c_str(),
            Qv::QvEnum(&typeid(Status), static_cast<int>(status)).toString().c_str());
    }

    QvSim::QvSimulationFileManager& m_manager;
    Status m_status = Status::kUnknown;
};

/// Slaves load the file, too, as soon as they have joined. A slave that has it already, from a master that was killed,
/// knows it by its name.
void loadSimulation(QvSim::QvSimulationFileManager& manager, std::string const& path)
{
    // The manager does not say what is wrong with a file.
    QvSim::QvObjectSerializer serializer;
    if (!serializer.load(path, 0)) {
        std::string const problem = serializer.getLastErrorMessage();
        throw std::runtime_error("Cannot load " + path + "\n" + (problem.empty() ? "It holds no object." : problem));
    }
    requirePlugins(*serializer.getObject(), path);
    std::string const name = QvPlatform::File(path).getBaseName();
    if (!manager.loadObject(path, name, QvMath::Matrix44T<double>::kIdentity)) {
        throw std::runtime_error("There can be no instance of the object in " + path);
    }
}

void startExercise(QvSim::QvApplication& application, Options& options)
{
    auto const exercise = findExercise(pathOf("telescope.qvequipment"), options.exercise);
    std::printf("%s\n", exercise->description.getValue().c_str());
    options.simulationFile = exercise->sceneFile.getValue().c_str();
    application.setSimulationFrameRate(exercise->frameRate.getValue());
}

/// Ctrl-C ends the run in order, so that no other process waits for this one. The second one ends it at once.
volatile std::sig_atomic_t sIsInterrupted = 0;

void interrupt(int signal)
{
    sIsInterrupted = 1;
    std::signal(signal, SIG_DFL);
}

void run(Options options)
{
    // Without this the library also tells which optional plug-ins it did not find.
    Qv::LogSetLevel(Qv::eLogError);
    auto const application = QvSim::QvApplication::create();
    applySetup(*application, options);
    if (!options.exercise.empty()) {
        startExercise(*application, options);
    }
    double const frameRate = application->getSimulationFrameRate();
    Progress const progress(*application->getSimulationFileManager());
    if (application->isMaster()) {
        loadSimulation(*application->getSimulationFileManager(), options.simulationFile);
        std::printf("Running for %g seconds at %g frames a second; positions are in thousands of kilometres.\n",
            options.duration, frameRate);
    } else {
        std::printf("Waiting for a master; its simulation follows within some seconds.\n");
    }
    Pace pace(frameRate);
    Positions positions;
    double end = options.duration;
    std::signal(SIGINT, interrupt);
    while (application->update()) {
        pace.onFrame();
        positions.onFrame(*application);
        double const time = application->getSimulationTime();
        if (sIsInterrupted) {
            end = std::min(end, time);
        }
        if (application->isMaster() && time >= end) {
            // All processes hear how the unloading goes before they end, but nobody waits long for one that hangs.
            application->clean();
            if (progress.isUnloaded() || time >= end + 1) {
                application->sendExitApplicationRequest(QvSim::QvApplication::kExitAll);
            }
        } else if (sIsInterrupted) {
            application->sendExitApplicationRequest(QvSim::QvApplication::kExitLocal);
        }
    }
    pace.print();
}

/// Empty when the arguments make no sense.
std::optional<Options> readOptions(std::vector<std::string> const& arguments)
{
    Options options;
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        if (*argument == "--setup" && argument + 1 != arguments.end()) {
            options.setupFile = *++argument;
        } else if (*argument == "--simulation" && argument + 1 != arguments.end()) {
            options.simulationFile = *++argument;
        } else if (*argument == "--exercise" && argument + 1 != arguments.end()) {
            options.exercise = *++argument;
        } else if (*argument == "--slave") {
            options.node = "slave";
        } else if (*argument == "--master") {
            options.node = "master";
            options.duration = 60;
        } else {
            char* end = nullptr;
            options.duration = std::strtod(argument->c_str(), &end);
            if (*end != '\0' || !(options.duration > 0)) {
                return {};
            }
        }
    }
    return options;
}

} // namespace

int main(int argumentCount, char** arguments)
{
    std::optional<Options> const options = readOptions({arguments + 1, arguments + argumentCount});
    if (!options) {
        std::fprintf(stderr,
            "Usage: %s [--setup file] [--simulation file | --exercise name] [--master | --slave] [seconds]\n",
            arguments[0]);
        return EXIT_FAILURE;
    }
    try {
        run(*options);
    } catch (std::exception const& problem) {
        std::fprintf(stderr, "%s\n", problem.what());
        return EXIT_FAILURE;
    }
    return EXIT_SUCCESS;
}
