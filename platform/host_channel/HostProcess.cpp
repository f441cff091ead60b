#include <csignal>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/host_channel/HostChannel.h"

namespace platform
{
struct HostProcess::Child
{
    pid_t id = 0;
    std::mutex mutex;
    std::condition_variable change;
    bool ended = false;
};

std::unique_ptr<HostProcess> HostProcess::start (const std::string& program, const std::vector<std::string>& arguments)
{
    int ends[2];
    if (socketpair (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return nullptr;

    std::vector<char*> words { const_cast<char*> (program.c_str()) };
    for (const auto& argument : arguments)
        words.push_back (const_cast<char*> (argument.c_str()));
    words.push_back (nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init (&actions);
    posix_spawn_file_actions_adddup2 (&actions, ends[1], hostDescriptor);
    posix_spawn_file_actions_addclosefrom_np (&actions, hostDescriptor + 1);

    auto child = std::make_shared<Child>();
    const int error = posix_spawn (&child->id, program.c_str(), &actions, nullptr, words.data(), environ);
    posix_spawn_file_actions_destroy (&actions);
    close (ends[1]);
    if (error != 0)
    {
        close (ends[0]);
        return nullptr;
    }

    std::thread ([child]
    {
        siginfo_t info;
        while (waitid (P_PID, static_cast<id_t> (child->id), &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) {}
        const std::lock_guard lock (child->mutex);       // else ~HostProcess could kill another process that has got the same number
        waitpid (child->id, nullptr, 0);
        child->ended = true;
        child->change.notify_all();
    }).detach();
    return std::unique_ptr<HostProcess> (new HostProcess (ends[0], std::move (child)));
}

HostProcess::HostProcess (int descriptor, std::shared_ptr<Child> itsChild) : channel (descriptor), child (std::move (itsChild)) {}

// The closed line ends the host; one that hangs is ended after two seconds.
HostProcess::~HostProcess()
{
    std::thread ([child = child]
    {
        std::unique_lock lock (child->mutex);
        if (! child->change.wait_for (lock, std::chrono::seconds (2), [&] { return child->ended; }))
            kill (child->id, SIGKILL);
    }).detach();
}

} // namespace platform
