/*
 * Finds the plug-in that provides a type, looking it up by UUID in a table of the library's own
 * types. The table is built from text rows on the first call and then only read. A type without a
 * row falls back on the plug-in name in its key.
 */
#include "PluginTable.h"

#include "extensions/TypeUuids.h"

#include <map>

namespace QvSim {
namespace {

// Names that several rows share; a plug-in with a single row is written out in that row.
constexpr char kFoundation[] = "QvFoundationPlugin";
constexpr char kDynamics[] = "QvDynamicsPlugin";
constexpr char kNetwork[] = "QvSimNetworkOpenDDS";
constexpr char kPython[] = "QuorinPythonPlugin";

using PluginTable = std::map<QvUuid, char const*>;

PluginTable makePluginTable()
{
    // To add a type, add a row with its UUID and plug-in. The order of the rows does not matter as
    // long as each UUID occurs once.
    struct
    {
        char const* uuid;
        char const* pluginName;
    } const rows[] = {
        // Application
        {TypeUuids::kSetup, kFoundation},
        {TypeUuids::kSimulator, kFoundation},
        {TypeUuids::kSimulatorApplication, kFoundation},
        {TypeUuids::kControlPreset, kFoundation},
        {TypeUuids::kDeviceMapping, kFoundation},
        {TypeUuids::kRemoteAccessModule, "QvRemoteAccessPlugin"},
        // Simulation
        {TypeUuids::kSeat, kFoundation},
        {TypeUuids::kRole, kFoundation},
        {TypeUuids::kConfiguration, kFoundation},
        {TypeUuids::kHighLevelInterface, kFoundation},
        {TypeUuids::kMetrics, "QvSimMetrics"},
        // Content
        {TypeUuids::kConnections, kFoundation},
        {TypeUuids::kControlInterface, kFoundation},
        {TypeUuids::kContentLoader, kFoundation},
        {TypeUuids::kExerciseList, kFoundation},
        {TypeUuids::kExercise, kFoundation},
        {TypeUuids::kEquipment, kFoundation},
        {TypeUuids::kSubEquipmentType, kFoundation},
        {TypeUuids::kSubEquipment, kFoundation},
        {TypeUuids::kScenario, kFoundation},
        {TypeUuids::kScene, kFoundation},
        // Dynamics
        {TypeUuids::kMechanism, kDynamics},
        {TypeUuids::kDynamicsEngine, kDynamics},
        {TypeUuids::kMaterialTable, kDynamics},
        {TypeUuids::kMaterial, kDynamics},
        {TypeUuids::kMaterialSerializer, kDynamics},
        // Graphics
        {TypeUuids::kGraphicsModule, "QvGraphicsPlugin"},
        // Network
        {TypeUuids::kNetworkConfiguration, kNetwork},
        {TypeUuids::kNetworkBroker, kNetwork},
        {TypeUuids::kSlave, "QvSlaveModule"},
        // Scripting
        {TypeUuids::kPython3Module, kPython},
        {TypeUuids::kDynamicsScript, kPython},
        {TypeUuids::kDynamicsPython, "QvSimPython"},
    };

    PluginTable table;
    for (auto const& row : rows) {
        // emplace() keeps the entry that is already there, so of two rows with the same UUID the
        // first would count.
        table.emplace(QvUuid(row.uuid), row.pluginName);
    }
    return table;
}

} // namespace

std::string findPluginName(QvFactoryKey const& key)
{
    // Initialized once, even when several threads make the first call, and never destroyed, so
    // lookups still work while static objects are being destroyed.
    static auto& table = *new PluginTable(makePluginTable());
    auto const row = table.find(key.uuid);
    // A key with the UUID kScene and the plug-in name "Old" gives "QvFoundationPlugin"; with a
    // UUID that has no row it gives "Old".
    return row != table.end() ? row->second : key.pluginName;
}

} // namespace QvSim
