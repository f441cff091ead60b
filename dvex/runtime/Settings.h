// dvex.ini: everything about the simulated exchange and its servers that can be chosen.
#pragma once

#include <string>
#include <vector>

#include "market/Exchange.h"

namespace runtime
{
struct Settings
{
    market::Settings market;
    int  shortestDelay = 40, longestDelay = 150;         // milliseconds before an answer
    bool control = false;                                // dvexctl may talk to this program
    std::vector<std::string> unreadable;                 // one sentence per skipped line
};

Settings readSettings (const std::string& text);
}
