#include "../files/StoredContent.h"
#include "FuzzTarget.h"
#include "archives/QvArchive.h"
#include "files/QvObjectSerializer.h"

#include <cstdlib>
#include <sstream>
#include <stdexcept>

namespace {

using namespace QvSim;
using namespace StoredContent;

/// A tank with a gauge, one of whose fields was added. The shortest form has an instance, too, whose definition's file
/// is missing.
std::string write(int flags)
{
    auto const tank = make<Tank>("T");
    auto const gauge = make<Gauge>("G");
    gauge->addInput("a", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    implementationAs<Gauge>(gauge.get())->serial = flags & QvPersistence::QvArchive::eJson ? "" : "s";
    tank->toObject()->add(gauge.get());
    if (flags == 0) {
        auto const definition = make<Tank>("D");
        definition->toObject()->_setDefinitionFileName("d");
        tank->toObject()->add(definition->toObject()->instantiate().get());
    }
    std::ostringstream stream;
    QvObjectSerializer(tank->toObject()).save(stream, "x", flags);
    return stream.str();
}

void read(std::string const& input)
{
    std::istringstream stream(input);
    bool const isLoaded = QvObjectSerializer().load(stream, "x", 0);
    if (Gauge::sAlive != 0) {
        std::abort();
    }
    if (!isLoaded) {
        throw std::runtime_error("not loaded");
    }
}

FuzzTarget const sObjectFile(
    "object file",
    [] {
        using QvPersistence::QvArchive;
        return std::vector<std::string>{write(0), write(QvArchive::eJson), write(QvArchive::eXml)};
    },
    &read);

} // namespace
