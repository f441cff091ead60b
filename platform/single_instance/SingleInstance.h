// Other running copies of this program, which write the same files.
#pragma once

#include <functional>
#include <vector>

#include <juce_core/juce_core.h>

#include "platform/readable_watch/ReadableWatch.h"

namespace platform
{
// Processes of this user that run the given file, this process left out.
std::vector<int> findOtherProcessesOf (const juce::File& program);

// Another user's copy counts, too. To tell such a copy from one that was killed just now takes a second.
bool isAnotherInstanceRunning();

// Asks the processes to quit, so that they save their data, and kills those that still run after this time. False: some can't be ended.
bool endProcesses (const std::vector<int>& processes, int milliseconds = 5000);

// Ends this user's other copies and the browser hosts that lie beside the program. False when a copy still runs.
bool terminateOtherInstances();

// A request of the system or of another copy to quit (SIGTERM, SIGINT, SIGHUP) arrives as a call on the message thread.
class QuitRequests
{
public:
    explicit QuitRequests (std::function<void()> onQuit);
    ~QuitRequests();

private:
    std::unique_ptr<ReadableWatch> watch;
    JUCE_DECLARE_NON_COPYABLE (QuitRequests)
};
}
