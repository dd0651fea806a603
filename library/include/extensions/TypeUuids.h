/*
 * Holds fixed uuid texts, one constant for each content type, with no functions or state. Each is
 * 36 characters, hexadecimal digits grouped 8-4-4-4-12 without braces, plus the terminating null.
 * Being inline, a constant is one object however many source files include it. QvFactoryKey
 * compares types by uuid alone, so changing a digit here names a different type, whatever the
 * constant is called.
 */
#pragma once

/// The uuids of the content types that the library itself knows, as texts. By them it makes such content, recognises
/// it, and finds its plug-in, also for a key that names an older plug-in.
namespace QvSim::TypeUuids {

// Application
inline constexpr char kSetup[] = "D77ED27D-D486-4D73-8433-6B258F638707";
// The array decays to a pointer in an expression: == against another text compares addresses, not
// characters.
inline constexpr char kSimulator[] = "73493879-28C8-4FA4-BFAB-C21ACF08CBF7";
inline constexpr char kSimulatorApplication[] = "D2008ACA-9406-46E7-A36C-10530D6FC635";
inline constexpr char kControlPreset[] = "01669740-B1F5-468A-B321-2860A58D539B";
inline constexpr char kDeviceMapping[] = "35180985-96A4-421A-B5CC-73E1F40CDB24";
inline constexpr char kRemoteAccessModule[] = "3DE748B9-23A3-4CF5-9997-DD8B470ACEE3";

// Simulation
inline constexpr char kSeat[] = "2af5f045-d4e6-495a-acba-567a455b6c54";
inline constexpr char kRole[] = "2e28c388-82a6-4942-a147-fc25e50485cc";
inline constexpr char kConfiguration[] = "48e129a4-935b-4ead-8d55-6cb58c6bad92";
// Upper-case digits here, lower-case in the three entries above. As uuids, 51A9 and 51a9 are the
// same value, but a comparison character by character tells them apart, so convert both sides to
// uuids first.
inline constexpr char kHighLevelInterface[] = "51A92D19-ABCB-41FD-AE79-7F1EAAFDCE47";
inline constexpr char kMetrics[] = "D9D96672-72E2-42F5-80D5-BEA1FE3D3A84";

// Content
inline constexpr char kConnections[] = "9D11BBF0-6C2D-4028-B9A5-E02D28AAA907";
inline constexpr char kControlInterface[] = "0659B31B-2423-4FAD-82CC-BDB597F1706B";
inline constexpr char kContentLoader[] = "B024F1A3-0F39-4546-BFD7-7686DD20A41C";
inline constexpr char kExerciseList[] = "E1923F66-EECE-45D3-AFE8-FD3E255F6AED";
inline constexpr char kExercise[] = "FC844EC2-6269-4E23-A924-2D168037E226";
inline constexpr char kEquipment[] = "DE8E2C90-D450-4E32-A6A8-EE023A4F21B5";
inline constexpr char kSubEquipmentType[] = "CEACF2F7-3351-4CC6-990D-B62AC822B699";
inline constexpr char kSubEquipment[] = "5ED65D41-C168-483F-8C4B-9C57598E9262";
inline constexpr char kScenario[] = "28CDBBF7-477A-4AD9-888B-9AEC816049C9";
inline constexpr char kScene[] = "CB0B453A-390E-4BBD-A6BE-69563841E94A";

// Dynamics
inline constexpr char kMechanism[] = "A1925E56-1A20-4056-A71F-0C9044E65102";
inline constexpr char kDynamicsEngine[] = "3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf";
inline constexpr char kMaterialTable[] = "278b2748-90c2-5b5e-9aab-fa8c44bd4c82";
inline constexpr char kMaterial[] = "CE743BF3-0348-4D77-A383-6E5F59742808";
inline constexpr char kMaterialSerializer[] = "FD8189E2-A32F-4156-B324-37ADFA8C7D24";

// Graphics
inline constexpr char kGraphicsModule[] = "bf5b2902-675c-5b1d-b7f7-88d16c78db5a";

// Network
inline constexpr char kNetworkConfiguration[] = "a4a1d9c2-dddc-559a-8da3-7075cd2efc0c";
inline constexpr char kNetworkBroker[] = "3BEA3C04-8E09-417D-931C-6AB633D40B6B";
inline constexpr char kSlave[] = "55425c73-43d9-5a99-a68b-3005a35cd11c";

// Scripting
inline constexpr char kPython3Module[] = "39A21E59-DE88-447F-B7BC-82138716D158";
inline constexpr char kDynamicsScript[] = "DC93F40B-8141-4C75-928C-B06A2EDA2963";
// Differs from kDynamicsScript, so keys with these two uuids are unequal. A new entry needs a
// value of its own too: keys sharing a uuid compare equal even when category and type differ.
inline constexpr char kDynamicsPython[] = "723526ba-8f84-54e7-84a9-1be34d842ef3";

} // namespace QvSim::TypeUuids
