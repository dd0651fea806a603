// A small host: it makes the application, fills it with content from an object file, runs it at 60 frames a second and
// says what happened.
//
//     example-host [seconds]
//     example-host --master [seconds]    for slaves to follow
//     example-host --slave               follows the master of this machine until that ends

#include "Pace.h"
#include "QvData/FieldBase.h"
#include "QvMath/Transformation.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "distribution/ExtensionBroadcaster.h"
#include "distribution/NetworkConfiguration.h"
#include "extensions/QvExtensionFactory.h"
#include "files/QvObjectSerializer.h"
#include "objects/IMobile.h"
#include "objects/QvObject.h"
#include "orbits/Keys.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using QvSim::eCommunicationModel;
using QvSim::QvExtension;
using QvSim::QvObject;

constexpr double kFrameRate = 60.0;

Qv::QvSmartPtr<QvExtension> create(QvSim::QvFactoryKey const& key)
{
    Qv::QvSmartPtr<QvExtension> extension = QvSim::QvExtensionFactory::create(key);
    if (!extension) {
        throw std::runtime_error("No plug-in provides " + key.toString());
    }
    return extension;
}

void printPositions(QvObject const& object, double time)
{
    if (auto const* const mobile = QvSim::implementationAs<QvSim::IMobile>(&object)) {
        auto const position = QvMath::Transformation::getTranslationT(mobile->getWorldTransformField().getValue());
        std::printf("%6.2f s  %-5s %8.1f %8.1f\n", time, object.getName().c_str(), position.x(), position.y());
    }
    for (std::size_t index = 0; index < object.getExtensionCount(); ++index) {
        if (QvObject const* const child = object.getExtension(index)->toObject()) {
            printPositions(*child, time);
        }
    }
}

/// The file lies beside the program. Distances in it are in thousands of kilometres and periods in seconds: a month
/// passes in ten.
Qv::QvSmartPtr<QvObject> loadContent()
{
    std::string const path =
        QvPlatform::Directory(QvPlatform::Directory::kProgram).file("earth.qvobject").toNativePath();
    QvSim::QvObjectSerializer serializer;
    if (!serializer.load(path, 0)) {
        throw std::runtime_error("Cannot load " + path + "\n" + serializer.getLastErrorMessage());
    }
    return serializer.getObject();
}

/// The content of all processes is this one's. Without a network it stays alone.
void addContent(QvSim::QvApplication& application)
{
    Qv::QvSmartPtr<QvObject> const earth = loadContent();
    application.add(earth.get());
    QvSim::ExtensionBroadcaster(&application).pushExtension(earth.get());
}

/// With its first settings the network reaches the processes of this machine.
void joinNetwork(QvSim::QvApplication& application, eCommunicationModel role)
{
    application.setCommunicationModel(role);
    application.add(create(QvSim::NetworkConfiguration::kFactoryKey).get());
}

struct Options
{
    /// None without a network.
    std::optional<eCommunicationModel> role;
    double duration = 5;
};

void run(Options const& options)
{
    // Without this the library also tells which optional plug-ins it did not find.
    Qv::LogSetLevel(Qv::eLogError);
    auto const application = QvSim::QvApplication::create();
    application->setSimulationFrameRate(kFrameRate);
    if (options.role) {
        joinNetwork(*application, *options.role);
    }
    application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(create(Orbits::kModuleKey)));
    if (application->isMaster()) {
        addContent(*application);
        std::printf("The moon circles the earth in 10 seconds, a probe circles the moon in half a second.\n"
                    "Running for %g seconds at %g frames a second; positions are in thousands of kilometres.\n\n",
            options.duration, kFrameRate);
    } else {
        std::printf("Waiting for a master; its content follows within some seconds.\n\n");
    }
    std::printf("    time  body         x        y\n");

    Pace pace(kFrameRate);
    double nextReport = 0;
    while (application->update()) {
        pace.onFrame();
        double const time = application->getSimulationTime();
        if (time >= nextReport) {
            for (std::size_t index = 0; index < application->getExtensionCount(); ++index) {
                if (QvObject const* const object = application->getExtension(index)->toObject()) {
                    printPositions(*object, time);
                }
            }
            nextReport = std::floor(time) + 1;
        }
        if (application->isMaster() && time >= options.duration) {
            application->sendExitApplicationRequest(QvSim::QvApplication::kExitAll);
        }
    }
    pace.print();
}

/// Nothing when they make no sense.
std::optional<Options> readOptions(std::vector<std::string> arguments)
{
    Options options;
    if (!arguments.empty() && arguments[0] == "--slave" && arguments.size() == 1) {
        options.role = eCommunicationModel::kSlave;
        return options;
    }
    if (!arguments.empty() && arguments[0] == "--master") {
        options.role = eCommunicationModel::kMaster;
        options.duration = 60;
        arguments.erase(arguments.begin());
    }
    if (!arguments.empty()) {
        char* end = nullptr;
        options.duration = std::strtod(arguments[0].c_str(), &end);
        if (arguments.size() > 1 || *end != '\0' || !(options.duration > 0)) {
            return {};
        }
    }
    return options;
}

} // namespace

int main(int argumentCount, char** arguments)
{
    std::optional<Options> const options = readOptions({arguments + 1, arguments + argumentCount});
    if (!options) {
        std::fprintf(stderr, "Usage: %s [--master] [seconds]\n       %s --slave\n", arguments[0], arguments[0]);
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
