#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <mutex>
#include <thread>

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/helper_process/HelperChannel.h"

namespace platform
{
// The process of a helper. One thread waits for its end, and another thread kills it if it doesn't end in time.
struct HelperProcess::Process
{
    // Waits until the helper has ended. Then, waitpid() removes it from the system's list of processes, and a new process may get the same id. The
    // lock keeps killUnlessEndedWithin() from killing that new process.
    void waitForEnd()
    {
        siginfo_t unused;
        while (waitid (P_PID, static_cast<id_t> (id), &unused, WEXITED | WNOWAIT) != 0 && errno == EINTR) {}
        const std::lock_guard lock (mutex);
        waitpid (id, nullptr, 0);
        hasEnded = true;
        ended.notify_all();
    }

    void killUnlessEndedWithin (std::chrono::seconds longestWait)
    {
        std::unique_lock lock (mutex);
        if (! ended.wait_for (lock, longestWait, [this] { return hasEnded; }))
            kill (id, SIGKILL);
    }

    pid_t id = 0;
    std::mutex mutex;
    std::condition_variable ended;
    bool hasEnded = false;
};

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

    auto process = std::make_shared<Process>();
    const int error = posix_spawn (&process->id, program.c_str(), &descriptorChanges, nullptr, commandLine.data(), environ);
    posix_spawn_file_actions_destroy (&descriptorChanges);
    close (helperEnd);
    if (error != 0)
    {
        close (ownEnd);
        return nullptr;
    }
    std::thread ([process] { process->waitForEnd(); }).detach();
    return std::unique_ptr<HelperProcess> (new HelperProcess (ownEnd, std::move (process)));
}

HelperProcess::HelperProcess (int descriptor, std::shared_ptr<Process> itsProcess) : channel (descriptor), process (std::move (itsProcess)) {}

// The helper ends by itself once the channel is closed. If it still runs two seconds later, it is killed. Nobody waits for this.
HelperProcess::~HelperProcess()
{
    std::thread ([process = process] { process->killUnlessEndedWithin (std::chrono::seconds (2)); }).detach();
}

} // namespace platform
