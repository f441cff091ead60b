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

// Puts together what posix_spawn() passes to a program that it starts: the program itself, its arguments, and a null at
// the end. The pointers lead into the two parameters, so those must exist as long as the result is used.
static std::vector<char*> makeCommandLine (const std::string& program, const std::vector<std::string>& arguments)
{
    // posix_spawn() wants pointers without `const`, but doesn't change the texts.
    std::vector<char*> commandLine { const_cast<char*> (program.c_str()) };
    for (const auto& argument : arguments)
        commandLine.push_back (const_cast<char*> (argument.c_str()));
    commandLine.push_back (nullptr);
    return commandLine;
}

// The process of a helper. One thread waits for its end, and another thread kills it if it doesn't end in time.
struct HelperProcess::Process
{
    // Starts a helper, a program that does something for this one, such as showing web pages. The two talk over a
    // channel, of which the helper gets one end.
    bool start (const std::string& program, const std::vector<std::string>& arguments, int channelEnd)
    {
        const auto commandLine = makeCommandLine (program, arguments);

        // The helper finds its end of the channel under the number `helperDescriptor`. It must not get the other files
        // that this program has open, so all higher numbers are closed.
        posix_spawn_file_actions_t openFiles;
        posix_spawn_file_actions_init (&openFiles);
        posix_spawn_file_actions_adddup2 (&openFiles, channelEnd, helperDescriptor);
        posix_spawn_file_actions_addclosefrom_np (&openFiles, helperDescriptor + 1);
        const int error = posix_spawn (&id, program.c_str(), &openFiles, nullptr, commandLine.data(), environ);
        posix_spawn_file_actions_destroy (&openFiles);
        return error == 0;
    }

    // Waits for the end of the helper, a program that this one has started. Then the system gets back its process id.
    void waitForEnd()
    {
        waitForExit (id);

        // The system may give the id to another process. The lock keeps killUnlessEndedWithin() from killing that one.
        const std::lock_guard lock (mutex);
        hasEnded = true;
        releaseProcessId (id);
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

// Starts a helper, a program that does something for this one, such as showing web pages. The two talk over a channel,
// a pair of connected sockets, of which each gets one end. Returns null if this fails.
std::unique_ptr<HelperProcess> HelperProcess::start (const std::string& program, const std::vector<std::string>& arguments)
{
    // SOCK_CLOEXEC: other programs that are started don't inherit the channel.
    int channelEnds[2];
    if (socketpair (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, channelEnds) != 0)
        return nullptr;
    const int ownEnd = channelEnds[0], helperEnd = channelEnds[1];
    const auto process = std::make_shared<Process>();
    const bool isStarted = process->start (program, arguments, helperEnd);

    // The helper has a copy of its end. If this one stayed open, the program wouldn't notice when the helper ends.
    close (helperEnd);
    if (! isStarted)
    {
        close (ownEnd);
        return nullptr;
    }

    // The system keeps a process that has ended until somebody has waited for it. A thread of its own does so.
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
