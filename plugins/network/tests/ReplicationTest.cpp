/*
 * Runs a master and slaves as separate processes and compares their content, at the end and frame
 * by frame. In the first test a Director changes tanks on the master while one slave is killed and
 * another takes its place; then the master stops changing them and publishes a fingerprint, and
 * all run on until each slave has matched it. In the second the master writes frame numbers into
 * the tanks for the slave to compare. Milestone and Shared objects carry the signals between the
 * processes.
 */
#include "Member.h"
#include "Processes.h"
#include "Qv/QvConnectionFactory.h"
#include "QvData/Vector.h"
#include "distribution/ExtensionBroadcaster.h"
#include "extensions/IAutoManaged.h"
#include "extensions/RegisterType.h"
#include "objects/TestContent.h"

#include <array>
#include <map>
#include <random>
#include <string_view>

using QvSim::eApplicationMode;
using QvSim::eCommunicationModel;
using QvSim::QvExtension;

namespace {

constexpr std::size_t kItems = 10000;

/// Its outputs are connected to its own inputs, because an output that nothing uses is not replicated. IAutoManaged
/// makes it active.
struct Tank : QvSim::IExtension, QvSim::IAutoManaged
{
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a0b"), "Test", "Tank", ""};

    explicit Tank(QvExtension* proxy)
        : IExtension(proxy, 1)
        , level("level", 0, proxy->getOutputContainer())
        , label("label", std::string(), proxy->getOutputContainer())
        , surface("surface", proxy->getOutputContainer())
        , shownLevel("level", 0, proxy->getInputContainer())
        , shownLabel("label", std::string(), proxy->getInputContainer())
        , shownSurface("surface", proxy->getInputContainer())
    {
        surface.resize(kItems);
        Qv::QvConnectionFactory::_create(&level, &shownLevel, true);
        Qv::QvConnectionFactory::_create(&label, &shownLabel, true);
        Qv::QvConnectionFactory::_create(&surface, &shownSurface, true);
    }

    QvData::Field<int> level;
    QvData::Field<std::string> label;
    QvData::Vector<double> surface;
    QvData::Field<int> shownLevel;
    QvData::Field<std::string> shownLabel;
    QvData::Vector<double> shownSurface;
};

void registerTypes()
{
    TestContent::registerTypes();
    // Both tests call this, so in one run the key may already be there.
    if (!QvSim::QvExtensionFactory::isValid(Tank::kKey)) {
        QvSim::registerType<QvExtension, Tank>(Tank::kKey);
    }
}

template <class Visit>
void visitTanks(QvSim::QvApplication const& application, Visit const& visit)
{
    for (QvExtension* const extension : application.findExtensionsByKey(Tank::kKey, true)) {
        visit(extension->getName(), *QvSim::implementationAs<Tank>(extension));
    }
}

/// The same number on processes with the same mode and equal tanks.
std::uint64_t fingerprintOf(QvSim::QvApplication const& application)
{
    // Sorted by name, so the order in which an application finds its tanks does not matter.
    std::map<std::string, std::string> tanks;
    visitTanks(application, [&](std::string const& name, Tank& tank) {
        std::string& text = tanks[name];
        text = std::to_string(tank.shownLevel.getValue()) + tank.shownLabel.getValue();
        text.append(static_cast<char const*>(tank.shownSurface.getRawMemory()), tank.shownSurface.getRawMemorySize());
    });
    std::string all = std::to_string(static_cast<int>(application.getApplicationMode()));
    for (auto const& [name, text] : tanks) {
        all += name + text;
    }
    return std::hash<std::string>()(all);
}

/// Changes values in every frame, and now and then adds or removes content.
class Director
{
public:
    explicit Director(QvSim::QvApplication& application)
        : m_application(application)
        , m_broadcaster(&application)
        , m_site(TestContent::makeBox("Site"))
    {
        m_application.add(m_site.get());
        m_broadcaster.pushExtension(m_site.get());
        for (int i = 0; i < 3; ++i) {
            addTank();
        }
    }

    void direct()
    {
        ++m_frame;
        visitTanks(m_application, [&](std::string const&, Tank& tank) {
            tank.level = m_frame;
            tank.surface.setValue(m_random() % tank.surface.size(), m_frame);
            if (m_random() % 50 == 0) {
                // Gives 9901 to 10000 items, so a surface may shrink or grow.
                tank.surface.resize(kItems - m_random() % 100);
            }
        });
        if (m_frame % 40 == 0) {
            // One in, one out keeps three tanks: frame 40 adds Tank 4 and then removes the first.
            addTank();
            removeOldestTank();
        }
        if (m_frame % 100 == 0) {
            m_application._setApplicationMode(
                m_frame % 200 == 0 ? eApplicationMode::kSimulating : eApplicationMode::kEditing);
        }
    }

private:
    void addTank()
    {
        auto const tank = QvSim::QvExtensionFactory::create(Tank::kKey);
        // The counter only goes up, so no name comes twice and a new tank cannot pass for a
        // removed one in the fingerprint.
        tank->setName(("Tank " + std::to_string(++m_tanks)).c_str());
        m_site->add(tank);
        m_broadcaster.pushExtension(tank.get());
    }

    void removeOldestTank()
    {
        QvExtension* const oldest = m_site->getExtension(0);
        // Done while m_site still holds the tank; after remove() the plain pointer may point to
        // nothing.
        m_broadcaster.popExtension(oldest);
        m_site->remove(oldest);
    }

    QvSim::QvApplication& m_application;
    QvSim::ExtensionBroadcaster m_broadcaster;
    Qv::QvSmartPtr<QvSim::QvObject> const m_site;
    // A fixed seed, so each run draws the same numbers.
    std::mt19937 m_random{1};
    int m_frame = 0;
    int m_tanks = 0;
};

} // namespace

TEST(Replication, AllProcessesEndWithTheSameContent)
{
    registerTypes();
    constexpr int kSlaves = 3;
    // One more than there are slaves at a time: the last is for the one that replaces the third.
    std::array<Milestone, kSlaves + 1> follows;
    Milestone isOver;
    Shared<std::uint64_t> expected;
    std::array<Milestone, kSlaves> isEqual;
    auto const areEqual = [&] {
        return std::all_of(isEqual.begin(), isEqual.end(), [](Milestone const& slave) { return slave.isReached(); });
    };

    Process const master([&] {
        Member member(eCommunicationModel::kMaster);
        Director director(*member.application);
        member.runUntil([&] {
            if (isOver.isReached()) {
                *expected = fingerprintOf(*member.application);
            } else {
                director.direct();
            }
            // The master runs on until all slaves have agreed, for they can only catch up while it
            // sends.
            return areEqual();
        });
    });
    auto const follow = [&](int number, Milestone& isFollowing) {
        Member member(eCommunicationModel::kSlave);
        int frame = 0;
        int largestLevel = 0;
        member.runUntil([&] {
            ++frame;
            visitTanks(*member.application, [&](std::string const& name, Tank& tank) {
                largestLevel = std::max(largestLevel, tank.shownLevel.getValue());
                // Slaves 1 and 2 write labels too, and all processes must still agree on them in
                // the end. Writing stops with isOver so that the content can settle.
                if (number != 0 && frame % 20 == 0 && !isOver.isReached()) {
                    tank.label = name + " of slave " + std::to_string(number) + " in " + std::to_string(frame);
                }
            });
            // Levels are the Director's frame count, so above 50 the slave has values from after
            // the exchange of tanks at frame 40.
            if (largestLevel > 50) {
                isFollowing.reach();
            }
            // 0 stands for a fingerprint not yet published.
            if (*expected != 0 && fingerprintOf(*member.application) == *expected) {
                isEqual[number].reach();
            }
            return areEqual();
        });
    };
    Process const first([&] { follow(0, follows[0]); });
    Process const second([&] { follow(1, follows[1]); });
    Process third([&] { follow(2, follows[2]); });
    for (int slave = 0; slave < kSlaves; ++slave) {
        follows[slave].wait();
    }
    // Killed only when all three follow. Its successor takes over number 2 but has its own
    // milestone, and joins when tanks have already come and gone.
    third.kill();
    Process const next([&] { follow(2, follows[kSlaves]); });
    follows[kSlaves].wait();
    isOver.reach();
}

TEST(Replication, AValueArrivesWithItsFrame)
{
    registerTypes();
    Milestone isOver;
    Process const master([&] {
        Member member(eCommunicationModel::kMaster);
        // Only its constructor counts here: it makes the three tanks, and direct() is not called.
        Director const director(*member.application);
        auto const fillForNextFrame = [&] {
            visitTanks(*member.application, [&](std::string const&, Tank& tank) {
                // With getFrame() at 11 this writes 12, the number of the frame that is to bring
                // it.
                tank.level = static_cast<int>(member.application->getFrame()) + 1;
            });
        };
        // A slave that is there first sees the first frame too.
        fillForNextFrame();
        member.runUntil([&] {
            fillForNextFrame();
            return isOver.isReached();
        });
    });
    Process const slave([&] {
        Member member(eCommunicationModel::kSlave);
        int frame = 0;
        int comparisons = 0;
        member.runUntil([&] {
            if (std::exchange(frame, static_cast<int>(member.application->getFrame())) != frame) {
                visitTanks(*member.application, [&](std::string const&, Tank& tank) {
                    // A value that came one frame late would be 11 in frame 12.
                    EXPECT_EQ(tank.level.getValue(), frame);
                    ++comparisons;
                });
            }
            return comparisons > 300;
        });
        // Reached even if runUntil() gives up, as its ASSERT leaves only that function; the master
        // would otherwise run on to its own deadline.
        isOver.reach();
    });
}
