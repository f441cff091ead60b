// The library's log, market/log.txt. Nothing secret is ever written to it.
#pragma once

#include <string>

namespace runtime
{
void log (const std::string& line);                      // any thread; lost when the folder cannot be written
}
