#pragma once

#include <cstdint>
#include <string>

/// What identifies and describes the running process. Any thread may ask.
namespace QvSim::Process {

std::string getHostName();
std::int32_t getProcessID();

/// Names this process among all of the simulation: "visual3:4711", the host name in lower case.
std::string getHostNameProcessID();

/// The full path of the running program.
std::string getProcessFileName();

/// The physical memory in use, in bytes.
std::uint64_t getProcessMemoryInfo();

} // namespace QvSim::Process
