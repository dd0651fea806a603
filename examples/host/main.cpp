// A small host: it makes the application, fills it with content from a plug-in, runs it at 60 frames a second and says
// what happened.
//
//     example-host [seconds]

#include "QvData/FieldBase.h"
#include "QvMath/Transformation.h"
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "extensions/QvExtensionFactory.h"
#include "objects/IMobile.h"
#include "objects/QvObject.h"
#include "orbits/Keys.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

namespace {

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

/// Distances in thousands of kilometres, periods in seconds: a month passes in ten.
Qv::QvSmartPtr<QvExtension> createBody(char const* name, double distance, double period)
{
    Qv::QvSmartPtr<QvExtension> body = create(Orbits::kBodyKey);
    body->setName(name);
    body->getParameter("Distance").setValue(distance);
    body->getParameter("Period").setValue(period);
    return body;
}

/// How well the frames keep to their pace.
class Pace
{
public:
    void onFrame()
    {
        auto const now = Clock::now();
        if (m_frames++ > 0) {
            double const deviation = std::abs(seconds(now - m_last) - 1 / kFrameRate);
            m_largest = std::max(m_largest, deviation);
            m_sum += deviation;
        } else {
            m_first = now;
        }
        m_last = now;
    }

    void print() const
    {
        int const periods = m_frames - 1;
        if (periods < 1) {
            return;
        }
        std::printf("\n%d frames in %.3f s: %.3f a second\n", periods, seconds(m_last - m_first),
            periods / seconds(m_last - m_first));
        std::printf(
            "A frame was %.3f ms off its time on average, %.3f ms at most\n", 1000 * m_sum / periods, 1000 * m_largest);
    }

private:
    using Clock = std::chrono::steady_clock;

    static double seconds(Clock::duration duration) { return std::chrono::duration<double>(duration).count(); }

    Clock::time_point m_first;
    Clock::time_point m_last;
    int m_frames = 0;
    double m_sum = 0;
    double m_largest = 0;
};

void printPositions(QvObject const& object, double time)
{
    auto const& mobile = *QvSim::implementationAs<QvSim::IMobile>(&object);
    auto const position = QvMath::Transformation::getTranslationT(mobile.getWorldTransformField().getValue());
    std::printf("%6.2f s  %-5s %8.1f %8.1f\n", time, object.getName().c_str(), position.x(), position.y());
    for (std::size_t index = 0; index < object.getExtensionCount(); ++index) {
        printPositions(*object.getExtension(index)->toObject(), time);
    }
}

void run(double duration)
{
    // Without this the library also tells which optional plug-ins it did not find.
    Qv::LogSetLevel(Qv::eLogError);
    auto const application = QvSim::QvApplication::create();
    application->setSimulationFrameRate(kFrameRate);

    Qv::QvSmartPtr<QvExtension> const earth = createBody("Earth", 0, 1);
    Qv::QvSmartPtr<QvExtension> const moon = createBody("Moon", 384.4, 10);
    earth->toObject()->add(moon.get());
    moon->toObject()->add(createBody("Probe", 1.8, 0.5).get());
    application->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(create(Orbits::kModuleKey)));
    application->add(earth.get());

    std::printf("The moon circles the earth in 10 seconds, a probe circles the moon in half a second.\n"
                "Running for %g seconds at %g frames a second; positions are in thousands of kilometres.\n\n"
                "    time  body         x        y\n",
        duration, kFrameRate);
    Pace pace;
    double nextReport = 0;
    while (application->getSimulationTime() < duration && application->update()) {
        pace.onFrame();
        if (application->getSimulationTime() >= nextReport) {
            printPositions(*earth->toObject(), application->getSimulationTime());
            nextReport += 1;
        }
    }
    pace.print();
}

/// Not a number when the text is none.
double readSeconds(char const* text)
{
    char* end = nullptr;
    double const seconds = std::strtod(text, &end);
    return *text != '\0' && *end == '\0' ? seconds : std::nan("");
}

} // namespace

int main(int argumentCount, char** arguments)
{
    double const duration = argumentCount > 1 ? readSeconds(arguments[1]) : 5;
    if (!(duration > 0)) {
        std::fprintf(stderr, "Usage: %s [seconds]\n", arguments[0]);
        return EXIT_FAILURE;
    }
    try {
        run(duration);
    } catch (std::exception const& problem) {
        std::fprintf(stderr, "%s\n", problem.what());
        return EXIT_FAILURE;
    }
    return EXIT_SUCCESS;
}
