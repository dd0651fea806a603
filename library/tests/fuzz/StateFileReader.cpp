#include "../files/StoredContent.h"
#include "FuzzTarget.h"
#include "archives/QvArchive.h"
#include "state/QvExtensionState.h"
#include "state/QvSimulationStateSerializer.h"

#include <sstream>
#include <stdexcept>

namespace {

using namespace QvSim;
using namespace StoredContent;

/// The content of which the files hold the state.
QvExtension* getTank()
{
    static auto const& tank = *new Qv::QvSmartPtr<QvExtension>([] {
        auto made = make<Tank>("T");
        made->_setContentID(QvContentID::createFromWords(1, 2));
        made->addInput("a", QvData::Types::kStringType, QvExtension::kLastIndex);
        return made;
    }());
    return tank.get();
}

std::string write(int flags)
{
    Qv::QvSmartPtr<QvSimulationState> const state(new QvSimulationState);
    auto extension = std::make_unique<QvExtensionState>(getTank());
    if (flags & QvPersistence::QvArchive::eJson) {
        extension = std::make_unique<QvExtensionState>();
    } else {
        extension->setAdditionalData("x");
    }
    state->add(std::move(extension));
    std::ostringstream stream;
    QvSimulationStateSerializer(state.get()).save(stream, "x", flags);
    return stream.str();
}

void read(std::string const& input)
{
    std::istringstream stream(input);
    QvSimulationStateSerializer serializer;
    if (!serializer.load(stream, "x", 0)) {
        throw std::runtime_error("not loaded");
    }
    serializer.getSimulationState()->restore();
    serializer.getSimulationState()->restorePositionsAndOutputs();
}

FuzzTarget const sStateFile(
    "state file",
    [] {
        using QvPersistence::QvArchive;
        return std::vector<std::string>{write(0), write(QvArchive::eJson), write(QvArchive::eXml)};
    },
    &read);

} // namespace
