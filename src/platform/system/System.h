#pragma once

// Information about the machine and the engine's installation.
namespace plat {

// Returns the file that contains this code: the engine's library, or a program that was linked with it.
std::u16string modulePath();
std::u16string moduleFolder(); // ends with its separator

// Whether the process may open many more files. The last eighth of those that the system allows it is for the host.
bool hasSpareFiles();

} // namespace plat
