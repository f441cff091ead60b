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
// Waits until a process has ended. Its id stays reserved.
static void waitForExit (pid_t process)
{
    siginfo_t unused;
    while (waitid (P_PID, static_cast<id_t> (process), &unused, WEXITED | WNOWAIT) != 0 && errno == EINTR) {}
}

static void releaseProcessId (pid_t process) { waitpid (process, nullptr, 0); }

// The arguments with which a program starts, in the form that the system expects.
static std::vector<char*> makeCommandLine (const std::string& program, const std::vector<std::string>& arguments)
{
    std::vector<char*> commandLine { const_cast<char*> (program.c_str()) };
    for (const auto& argument : arguments)
        commandLine.push_back (const_cast<char*> (argument.c_str()));
    commandLine.push_back (nullptr);
    return commandLine;
}

// The process of a helper. One thread waits for its end, and another thread kills it if it doesn't end in time.
struct HelperProcess::Process
{
    // Starts the program, and hands it one end of the channel. All other open files stay closed to it.
    bool start (const std::string& program, const std::vector<std::string>& arguments, int channelEnd)
    {
        const auto commandLine = makeCommandLine (program, arguments);
        posix_spawn_file_actions_t openFiles;
        posix_spawn_file_actions_init (&openFiles);
        posix_spawn_file_actions_adddup2 (&openFiles, channelEnd, helperDescriptor);
        posix_spawn_file_actions_addclosefrom_np (&openFiles, helperDescriptor + 1);
        const int error = posix_spawn (&id, program.c_str(), &openFiles, nullptr, commandLine.data(), environ);
        posix_spawn_file_actions_destroy (&openFiles);
        return error == 0;
    }

    // Waits until the helper has ended. Then gives its process id back to the system, which may give the id to another process.
    void waitForEnd()
    {
        waitForExit (id);
        const std::lock_guard lock (mutex);
        hasEnded = true;
        releaseProcessId (id);                           // under the lock, so that killUnlessEndedWithin() can't kill another process with this id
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

// Starts a helper program and opens a channel to it. Returns null if that fails.
std::unique_ptr<HelperProcess> HelperProcess::start (const std::string& program, const std::vector<std::string>& arguments)
{
    int channelEnds[2];
    if (socketpair (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, channelEnds) != 0)
        return nullptr;
    const int ownEnd = channelEnds[0], helperEnd = channelEnds[1];
    const auto process = std::make_shared<Process>();
    const bool isStarted = process->start (program, arguments, helperEnd);
    close (helperEnd);
    if (! isStarted)
    {
        close (ownEnd);
        return nullptr;
    }
    std::thread ([process] { process->waitForEnd(); }).detach();
    return std::unique_ptr<HelperProcess> (new HelperProcess (ownEnd, process));
}

HelperProcess::HelperProcess (int descriptor, std::shared_ptr<Process> itsProcess) : channel (descriptor), process (std::move (itsProcess)) {}

// The helper ends by itself once the channel is closed. If it still runs two seconds later, it is killed. Nobody waits for this.
HelperProcess::~HelperProcess()
{
    std::thread ([process = process] { process->killUnlessEndedWithin (std::chrono::seconds (2)); }).detach();
}

} // namespace platform
