#include "PluginTable.h"

#include <map>

namespace QvSim {
namespace {

constexpr char kFoundation[] = "QvFoundationPlugin";
constexpr char kDynamics[] = "QvDynamicsPlugin";
constexpr char kNetwork[] = "QvSimNetworkOpenDDS";
constexpr char kPython[] = "QuorinPythonPlugin";

using PluginTable = std::map<QvUuid, char const*>;

PluginTable makePluginTable()
{
    struct
    {
        char const* uuid;
        char const* pluginName;
    } const rows[] = {
        // Application
        {"D77ED27D-D486-4D73-8433-6B258F638707", kFoundation},            // setup
        {"73493879-28C8-4FA4-BFAB-C21ACF08CBF7", kFoundation},            // simulator
        {"D2008ACA-9406-46E7-A36C-10530D6FC635", kFoundation},            // simulator application
        {"01669740-B1F5-468A-B321-2860A58D539B", kFoundation},            // control preset
        {"35180985-96A4-421A-B5CC-73E1F40CDB24", kFoundation},            // device mapping
        {"3DE748B9-23A3-4CF5-9997-DD8B470ACEE3", "QvRemoteAccessPlugin"}, // remote access module
        // Simulation
        {"2af5f045-d4e6-495a-acba-567a455b6c54", kFoundation},    // seat
        {"2e28c388-82a6-4942-a147-fc25e50485cc", kFoundation},    // role
        {"48e129a4-935b-4ead-8d55-6cb58c6bad92", kFoundation},    // configuration
        {"51A92D19-ABCB-41FD-AE79-7F1EAAFDCE47", kFoundation},    // high-level interface
        {"D9D96672-72E2-42F5-80D5-BEA1FE3D3A84", "QvSimMetrics"}, // metrics
        // Content
        {"9D11BBF0-6C2D-4028-B9A5-E02D28AAA907", kFoundation}, // connections
        {"0659B31B-2423-4FAD-82CC-BDB597F1706B", kFoundation}, // control interface
        {"B024F1A3-0F39-4546-BFD7-7686DD20A41C", kFoundation}, // content loader
        {"E1923F66-EECE-45D3-AFE8-FD3E255F6AED", kFoundation}, // exercise list
        {"FC844EC2-6269-4E23-A924-2D168037E226", kFoundation}, // exercise
        {"DE8E2C90-D450-4E32-A6A8-EE023A4F21B5", kFoundation}, // equipment
        {"CEACF2F7-3351-4CC6-990D-B62AC822B699", kFoundation}, // sub-equipment type
        {"5ED65D41-C168-483F-8C4B-9C57598E9262", kFoundation}, // sub-equipment
        {"28CDBBF7-477A-4AD9-888B-9AEC816049C9", kFoundation}, // scenario
        {"CB0B453A-390E-4BBD-A6BE-69563841E94A", kFoundation}, // scene
        // Dynamics
        {"A1925E56-1A20-4056-A71F-0C9044E65102", kDynamics}, // mechanism
        {"3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf", kDynamics}, // engine
        {"278b2748-90c2-5b5e-9aab-fa8c44bd4c82", kDynamics}, // material table
        {"CE743BF3-0348-4D77-A383-6E5F59742808", kDynamics}, // material
        {"FD8189E2-A32F-4156-B324-37ADFA8C7D24", kDynamics}, // material serializer
        // Graphics
        {"bf5b2902-675c-5b1d-b7f7-88d16c78db5a", "QvGraphicsPlugin"}, // graphics module
        // Network
        {"a4a1d9c2-dddc-559a-8da3-7075cd2efc0c", kNetwork},        // configuration
        {"3BEA3C04-8E09-417D-931C-6AB633D40B6B", kNetwork},        // broker
        {"55425c73-43d9-5a99-a68b-3005a35cd11c", "QvSlaveModule"}, // slave
        // Scripting
        {"39A21E59-DE88-447F-B7BC-82138716D158", kPython},       // Python 3 module
        {"DC93F40B-8141-4C75-928C-B06A2EDA2963", kPython},       // dynamics script
        {"723526ba-8f84-54e7-84a9-1be34d842ef3", "QvSimPython"}, // dynamics Python
    };

    PluginTable table;
    for (auto const& row : rows) {
        table.emplace(QvUuid(row.uuid), row.pluginName);
    }
    return table;
}

} // namespace

std::string findPluginName(QvFactoryKey const& key)
{
    static auto& table = *new PluginTable(makePluginTable());
    auto const row = table.find(key.uuid);
    return row != table.end() ? row->second : key.pluginName;
}

} // namespace QvSim
