#include <csignal>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/helper_process/HelperChannel.h"

namespace platform
{
struct HelperProcess::Child
{
    // Waits on a thread of its own until the process has ended. Nobody else gets its number before waitpid has been called, which happens under the
    // lock: otherwise ~HelperProcess could kill another process that has this number by then.
    static void followUntilEnd (std::shared_ptr<Child> child)
    {
        std::thread ([child]
        {
            siginfo_t info;
            while (waitid (P_PID, static_cast<id_t> (child->id), &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) {}
            const std::lock_guard lock (child->mutex);
            waitpid (child->id, nullptr, 0);
            child->ended = true;
            child->change.notify_all();
        }).detach();
    }

    pid_t id = 0;
    std::mutex mutex;
    std::condition_variable change;
    bool ended = false;
};

// Starts a program that talks with this one over a line of its own; null: it couldn't be started.
std::unique_ptr<HelperProcess> HelperProcess::start (const std::string& program, const std::vector<std::string>& arguments)
{
    int ends[2];
    if (socketpair (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return nullptr;
    const auto [ownEnd, helperEnd] = ends;

    std::vector<char*> words { const_cast<char*> (program.c_str()) };
    for (const auto& argument : arguments)
        words.push_back (const_cast<char*> (argument.c_str()));
    words.push_back (nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init (&actions);
    posix_spawn_file_actions_adddup2 (&actions, helperEnd, helperDescriptor);
    posix_spawn_file_actions_addclosefrom_np (&actions, helperDescriptor + 1);

    auto child = std::make_shared<Child>();
    const int error = posix_spawn (&child->id, program.c_str(), &actions, nullptr, words.data(), environ);
    posix_spawn_file_actions_destroy (&actions);
    close (helperEnd);
    if (error != 0)
    {
        close (ownEnd);
        return nullptr;
    }

    Child::followUntilEnd (child);
    return std::unique_ptr<HelperProcess> (new HelperProcess (ownEnd, std::move (child)));
}

HelperProcess::HelperProcess (int descriptor, std::shared_ptr<Child> itsChild) : channel (descriptor), child (std::move (itsChild)) {}

// The closed line ends the helper; one that hangs is ended after two seconds.
HelperProcess::~HelperProcess()
{
    std::thread ([child = child]
    {
        std::unique_lock lock (child->mutex);
        if (! child->change.wait_for (lock, std::chrono::seconds (2), [&] { return child->ended; }))
            kill (child->id, SIGKILL);
    }).detach();
}

} // namespace platform
