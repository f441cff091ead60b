// The program's log. Passwords, tokens and codes never go into it; addresses without their query.
#pragma once

#include <juce_core/juce_core.h>
#include <spdlog/spdlog.h>

// A new file each day at 02:30. Levels: 0 trace, 1 debug, 2 info, 3 warn, 4 err, 5 critical, 6 off.
// A folder that cannot be written to leaves the program without a log.
void createLogger (const juce::String& name, const juce::File& file, int level);

spdlog::logger& getLogger();                             // silent before createLogger
