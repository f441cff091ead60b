#include <csignal>
#include <chrono>
#include <thread>

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/helper_process/HelperChannel.h"

namespace platform
{
// Starts a program as a helper, to which a channel leads; null: the program can't be started.
std::unique_ptr<HelperProcess> HelperProcess::start (const std::string& program, const std::vector<std::string>& arguments)
{
    int channelEnds[2];
    if (socketpair (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, channelEnds) != 0)
        return nullptr;
    const auto [ownEnd, helperEnd] = channelEnds;

    std::vector<char*> commandLine { const_cast<char*> (program.c_str()) };
    for (const auto& argument : arguments)
        commandLine.push_back (const_cast<char*> (argument.c_str()));
    commandLine.push_back (nullptr);

    // The helper gets its end of the channel as helperDescriptor, and no other files or sockets of this program.
    posix_spawn_file_actions_t descriptorChanges;
    posix_spawn_file_actions_init (&descriptorChanges);
    posix_spawn_file_actions_adddup2 (&descriptorChanges, helperEnd, helperDescriptor);
    posix_spawn_file_actions_addclosefrom_np (&descriptorChanges, helperDescriptor + 1);

    pid_t processId = 0;
    const int error = posix_spawn (&processId, program.c_str(), &descriptorChanges, nullptr, commandLine.data(), environ);
    posix_spawn_file_actions_destroy (&descriptorChanges);
    close (helperEnd);
    if (error != 0)
    {
        close (ownEnd);
        return nullptr;
    }
    return std::unique_ptr<HelperProcess> (new HelperProcess (ownEnd, processId));
}

HelperProcess::HelperProcess (int descriptor, int itsProcessId) : channel (descriptor), processId (itsProcessId) {}

// The helper ends by itself once the channel is closed. If it still runs two seconds later, it is killed. Nobody waits for this.
HelperProcess::~HelperProcess()
{
    std::thread ([processId = processId]
    {
        const auto latestEnd = std::chrono::steady_clock::now() + std::chrono::seconds (2);
        while (std::chrono::steady_clock::now() < latestEnd)
        {
            const bool hasEnded = waitpid (processId, nullptr, WNOHANG) != 0;
            if (hasEnded)
                return;
            std::this_thread::sleep_for (std::chrono::milliseconds (20));
        }
        kill (processId, SIGKILL);
        waitpid (processId, nullptr, 0);
    }).detach();
}

} // namespace platform
