#pragma once

// Information about the machine and the engine's installation.
namespace plat {

// Returns the file that contains this code: the engine's library, or a program that was linked with it.
std::u16string modulePath();
std::u16string moduleFolder(); // ends with its separator

} // namespace plat
