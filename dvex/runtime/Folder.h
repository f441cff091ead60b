// The folder of all the library's files: the one in which it starts, wherever the program goes afterwards. Paths lead from there.
#pragma once

#include <string>

namespace runtime
{
void stayInFolder();                                     // in the working directory of now
std::string absolute (const std::string& path);
}
