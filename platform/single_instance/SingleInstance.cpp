#include "platform/single_instance/SingleInstance.h"

#include <csignal>

#include <fcntl.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <juce_events/juce_events.h>

#include "platform/paths/Paths.h"

namespace platform
{
namespace
{
// A process that has ended stays listed as a zombie, state Z, until its parent has noticed.
bool isAlive (int process)
{
    const auto status = juce::File ("/proc/" + juce::String (process) + "/status").loadFileAsString();
    return status.isNotEmpty() && ! status.contains ("\nState:\tZ");
}

// Waits until all of these processes have ended. False: some still run after this time.
bool waitForEndOf (const std::vector<int>& processes, int milliseconds)
{
    constexpr int pause = 20;
    const auto isAnyAlive = [&] { return std::any_of (processes.begin(), processes.end(), isAlive); };
    for (int waited = 0; waited < milliseconds && isAnyAlive(); waited += pause)
        juce::Thread::sleep (pause);
    return ! isAnyAlive();
}

constexpr std::array quitSignals { SIGTERM, SIGINT, SIGHUP };
int quitSignalEvent = -1;                                // can be read once such a signal has come

// A signal may interrupt any function, so its handler does next to nothing: it wakes the message thread, which ends the program.
void handleQuitSignal (int)
{
    const int errorOfInterruptedFunction = errno;
    eventfd_write (quitSignalEvent, 1);
    errno = errorOfInterruptedFunction;
}
}

// Finds the processes of this user that run a program file. This process is left out.
std::vector<int> findOtherProcessesOf (const juce::File& program)
{
    const auto programPath = program.getFullPathName();
    std::vector<int> processes;
    for (const auto& entry : juce::RangedDirectoryIterator (juce::File ("/proc"), false, "*", juce::File::findDirectories))
    {
        const auto folder = entry.getFile();
        const int process = folder.getFileName().getIntValue();          // 0: this folder isn't about a process
        if (process == 0 || process == getpid())
            continue;
        struct stat information {};
        if (stat (folder.getFullPathName().toRawUTF8(), &information) != 0 || information.st_uid != getuid())
            continue;
        // If an update has replaced the file since the process started, the system adds a mark to the path.
        const auto path = folder.getChildFile ("exe").getNativeLinkedTarget();
        if (path == programPath || path == programPath + " (deleted)")
            processes.push_back (process);
    }
    return processes;
}

enum class FolderLock { ours, ofAnotherCopy, none };

// Locks the program's folder until the program ends, unless another copy has locked it. Copies that can't write there need no lock.
static FolderLock tryToLockRunFolder()
{
    const auto path = runFolder().getFullPathName();
    static const int folderUntilProgramEnds = open (path.toRawUTF8(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool mayWrite = access (path.toRawUTF8(), W_OK) == 0;
    if (! mayWrite)
        return FolderLock::none;
    if (flock (folderUntilProgramEnds, LOCK_EX | LOCK_NB) == 0)
        return FolderLock::ours;
    return errno == EWOULDBLOCK ? FolderLock::ofAnotherCopy : FolderLock::none;
}

// A running copy of the program keeps the program's folder locked. Returns whether another copy still does so after a
// second. A copy that is just ending gives up its lock sooner.
static bool doesAnotherCopyKeepLock()
{
    // Try again and again to get the lock. If this succeeds, this copy of the program keeps the lock.
    constexpr int longestWaitInMilliseconds = 1000, pause = 20;
    for (int waited = 0; waited < longestWaitInMilliseconds; waited += pause)
    {
        if (tryToLockRunFolder() != FolderLock::ofAnotherCopy)
            return false;
        juce::Thread::sleep (pause);
    }

    // The second is over. This is the last attempt.
    return tryToLockRunFolder() == FolderLock::ofAnotherCopy;
}

// Whether another copy of the program runs, started by this user or by another one.
bool isAnotherInstanceRunning()
{
    // Each copy tries to lock the program's folder, and only one can have the lock. If this copy gets it, it is alone.
    if (tryToLockRunFolder() == FolderLock::ours)
        return false;

    // If the folder is read-only, no copy can lock it. So look for other copies among the user's processes.
    const bool hasUserStartedAnother = ! findOtherProcessesOf (thisProgram()).empty();

    // The processes of other users aren't searched. A copy that another user has started is only noticed by its lock.
    return hasUserStartedAnother || doesAnotherCopyKeepLock();
}

// Asks processes to quit, and kills those that still run after this time. False: some can't be ended.
bool endProcesses (const std::vector<int>& processes, int milliseconds)
{
    for (const int process : processes)
    {
        kill (process, SIGTERM);
        kill (process, SIGCONT);                         // A stopped process quits only after it has been continued.
    }
    if (waitForEndOf (processes, milliseconds))
        return true;
    for (const int process : processes)
        if (isAlive (process))
            kill (process, SIGKILL);
    constexpr int longestWaitAfterKill = 1000;
    return waitForEndOf (processes, longestWaitAfterKill);
}

// Ends this user's other copies of the program, and the processes of their web pages. False: a copy still runs, perhaps that of another user.
bool terminateOtherInstances()
{
    const auto program = thisProgram();
    const bool haveBrowsersEnded = endProcesses (findOtherProcessesOf (program.getSiblingFile ("QZ_Browser")));
    const bool haveCopiesEnded = endProcesses (findOtherProcessesOf (program));
    return haveBrowsersEnded && haveCopiesEnded && ! doesAnotherCopyKeepLock();
}

// From now on, `onQuit` is called on the message thread when a signal asks the program to quit.
QuitRequests::QuitRequests (std::function<void()> onQuit)
{
    jassert (quitSignalEvent < 0);                       // There may be only one such object.
    quitSignalEvent = eventfd (0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (quitSignalEvent < 0)
        return;
    watch = std::make_unique<ReadableWatch> (quitSignalEvent, [onQuit = std::move (onQuit)]
    {
        eventfd_t signalCount = 0;
        eventfd_read (quitSignalEvent, &signalCount);    // Otherwise, this would be called again at once.
        onQuit();
    });
    for (const int number : quitSignals)
        std::signal (number, handleQuitSignal);
}

QuitRequests::~QuitRequests()
{
    for (const int number : quitSignals)
        std::signal (number, SIG_DFL);
    watch = nullptr;
    close (quitSignalEvent);
    quitSignalEvent = -1;
}
}
