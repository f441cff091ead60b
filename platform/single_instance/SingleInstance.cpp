#include "platform/single_instance/SingleInstance.h"

#include <csignal>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <juce_events/juce_events.h>

#include "platform/paths/Paths.h"

namespace platform
{
namespace
{
// A process that has ended but was not yet collected by its parent does not count: its state is Z.
bool isAlive (int process)
{
    const auto status = juce::File ("/proc/" + juce::String (process) + "/stat").loadFileAsString();
    return status.isNotEmpty() && ! status.fromLastOccurrenceOf (")", false, false).trimStart().startsWithChar ('Z');
}

int pipeEnds[2] = { -1, -1 };

// A signal handler may do next to nothing. So a byte goes through a pipe to the message thread, which does the rest (QuitRequests).
void onSignal (int)
{
    const auto savedError = errno;
    const char byte = 0;
    [[maybe_unused]] const auto written = write (pipeEnds[1], &byte, 1);
    errno = savedError;
}

constexpr std::array quitSignals { SIGTERM, SIGINT, SIGHUP };
}

std::vector<int> findProcessesOf (const juce::File& executable)
{
    std::vector<int> found;
    for (const auto& entry : juce::RangedDirectoryIterator (juce::File ("/proc"), false, "*", juce::File::findDirectories))
    {
        const int process = entry.getFile().getFileName().getIntValue();
        if (process <= 0 || process == getpid())
            continue;

        const auto folder = "/proc/" + juce::String (process);
        struct stat information {};
        if (stat (folder.toRawUTF8(), &information) != 0 || information.st_uid != getuid())
            continue;

        char target[4096] {};
        if (readlink ((folder + "/exe").toRawUTF8(), target, sizeof (target) - 1) <= 0)
            continue;

        // A program that was replaced while it runs keeps its path with this mark.
        if (juce::String::fromUTF8 (target).upToLastOccurrenceOf (" (deleted)", false, false) == executable.getFullPathName())
            found.push_back (process);
    }
    return found;
}

enum class FolderLock { ours, ofAnotherCopy, impossible };

// Each copy keeps its run folder locked until it ends. So another user's copy is noticed, too, although the system doesn't tell which program
// that user's processes run; and of two copies that start at once, only one goes on.
static FolderLock lockRunFolder()
{
    const auto path = runFolder().getFullPathName();
    static const int folder = access (path.toRawUTF8(), W_OK) == 0 ? open (path.toRawUTF8(), O_RDONLY | O_DIRECTORY | O_CLOEXEC) : -1;
    if (flock (folder, LOCK_EX | LOCK_NB) == 0)
        return FolderLock::ours;
    return errno == EWOULDBLOCK ? FolderLock::ofAnotherCopy
                                : FolderLock::impossible;        // the folder can't be written, or its file system has no locks
}

// Waits for the lock of a copy that has just ended: a process counts as ended a moment before its last thread has gone, and the lock with it.
static FolderLock waitForFolderLock()
{
    constexpr int longestWait = 1000, pause = 20;        // milliseconds
    auto lock = lockRunFolder();
    for (int waited = 0; lock == FolderLock::ofAnotherCopy && waited < longestWait; waited += pause)
    {
        juce::Thread::sleep (pause);
        lock = lockRunFolder();
    }
    return lock;
}

// Answers at once if a copy of this user runs.
bool isAnotherInstanceRunning()
{
    if (lockRunFolder() == FolderLock::ours)
        return false;
    if (! findProcessesOf (thisProgram()).empty())
        return true;
    return waitForFolderLock() == FolderLock::ofAnotherCopy;                  // it still runs: another user has started it
}

bool endProcesses (const std::vector<int>& processes, int milliseconds)
{
    auto anyAlive = [&] { return std::any_of (processes.begin(), processes.end(), isAlive); };
    auto wait = [&] (int time)
    {
        for (; time > 0 && anyAlive(); time -= 20)
            juce::Thread::sleep (20);
        return ! anyAlive();
    };

    for (const int process : processes)
    {
        kill (process, SIGTERM);
        kill (process, SIGCONT);                         // Ctrl+Z in its terminal may have stopped it
    }
    if (wait (milliseconds))
        return true;

    for (const int process : processes)
        if (isAlive (process))
            kill (process, SIGKILL);
    return wait (1000);
}

bool terminateOtherInstances()
{
    const auto program = thisProgram();
    const bool hostsEnded = endProcesses (findProcessesOf (program.getSiblingFile ("QZ_Browser")));
    if (! endProcesses (findProcessesOf (program)) || ! hostsEnded)
        return false;

    return waitForFolderLock() != FolderLock::ofAnotherCopy;
}

QuitRequests::QuitRequests (std::function<void()> quit) : onQuit (std::move (quit))
{
    jassert (pipeEnds[0] < 0);                           // one object per program
    if (pipe2 (pipeEnds, O_CLOEXEC | O_NONBLOCK) != 0)
        return;

    watch = std::make_unique<ReadableWatch> (pipeEnds[0], [this]
    {
        char bytes[16];
        while (read (pipeEnds[0], bytes, sizeof (bytes)) > 0) {}
        onQuit();
    });
    for (const int number : quitSignals)
        std::signal (number, onSignal);
}

QuitRequests::~QuitRequests()
{
    for (const int number : quitSignals)
        std::signal (number, SIG_DFL);
    watch = nullptr;
    if (pipeEnds[0] < 0)
        return;
    for (auto& end : pipeEnds)
        close (std::exchange (end, -1));
}
}
