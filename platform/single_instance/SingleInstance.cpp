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

// Some processes, such as those of another copy of this program, have been told to end. This waits until all of them
// have done so. False: some still run after the given time.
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

// The system calls this when a signal, such as SIGTERM, asks the program to quit. That may interrupt any function, so
// hardly anything is allowed here. This only wakes the message thread, which handles all windows and ends the program.
void handleQuitSignal (int)
{
    // The interrupted function may still need its `errno`, which eventfd_write() can change.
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

    // The system has a folder for each process in /proc. Its name is the number of the process.
    for (const auto& entry : juce::RangedDirectoryIterator (juce::File ("/proc"), false, "*", juce::File::findDirectories))
    {
        // Other folders there have names without a number, which give 0.
        const auto folder = entry.getFile();
        const int process = folder.getFileName().getIntValue();
        if (process == 0 || process == getpid())
            continue;

        // The process has just ended, or it belongs to another user.
        struct stat information {};
        if (stat (folder.getFullPathName().toRawUTF8(), &information) != 0 || information.st_uid != getuid())
            continue;

        // "exe" is a link to the file that the process runs. If an update has replaced this file since the process
        // started, the system adds a mark to the path.
        const auto path = folder.getChildFile ("exe").getNativeLinkedTarget();
        if (path == programPath || path == programPath + " (deleted)")
            processes.push_back (process);
    }
    return processes;
}

enum class FolderLock { ours, ofAnotherCopy, none };

// Two running copies of the program would write the same files in its folder. So the first copy locks the folder until
// it ends. This tries to do so, and tells who has the lock.
static FolderLock tryToLockRunFolder()
{
    // The lock lasts as long as the folder is open. So it is never closed, and processes that the program starts don't
    // inherit it (O_CLOEXEC), as they may outlive the program.
    const auto path = runFolder().getFullPathName();
    static const int openFolder = open (path.toRawUTF8(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);

    // A copy that can't write there needs no lock.
    const bool mayWrite = access (path.toRawUTF8(), W_OK) == 0;
    if (! mayWrite)
        return FolderLock::none;

    // This also succeeds if this copy has the lock already.
    if (flock (openFolder, LOCK_EX | LOCK_NB) == 0)
        return FolderLock::ours;

    // Any other error means that this folder can't be locked at all.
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

// Asks processes to quit, so that they can save their data, and kills those that still run after the given time. False:
// some of them can't be ended.
bool endProcesses (const std::vector<int>& processes, int millisecondsToQuit)
{
    // kill() only sends a signal: SIGTERM asks a process to quit. A stopped process does so only after SIGCONT, which
    // lets it go on.
    for (const int process : processes)
    {
        kill (process, SIGTERM);
        kill (process, SIGCONT);
    }
    if (waitForEndOf (processes, millisecondsToQuit))
        return true;

    // SIGKILL really ends a process, but even that takes a moment.
    for (const int process : processes)
        if (isAlive (process))
            kill (process, SIGKILL);
    constexpr int longestWaitAfterKill = 1000;
    return waitForEndOf (processes, longestWaitAfterKill);
}

// Ends this user's other copies of the program. False: a copy still runs, perhaps that of another user.
bool terminateOtherInstances()
{
    // The web pages in the program's windows run in processes of their own, from a file beside the program.
    const auto program = thisProgram();
    const bool haveBrowsersEnded = endProcesses (findOtherProcessesOf (program.getSiblingFile ("QZ_Browser")));
    const bool haveCopiesEnded = endProcesses (findOtherProcessesOf (program));

    // Another user's copy can't be ended. It is noticed by its lock on the program's folder.
    return haveBrowsersEnded && haveCopiesEnded && ! doesAnotherCopyKeepLock();
}

// From now on, `onQuit` is called when a signal of the system asks the program to quit. The call comes on the message
// thread, which handles all that happens in the program's windows.
QuitRequests::QuitRequests (std::function<void()> onQuit)
{
    // There may be only one such object.
    jassert (quitSignalEvent < 0);

    // A signal may interrupt any function, so handleQuitSignal() does nothing but write to this descriptor. The message
    // thread watches it.
    quitSignalEvent = eventfd (0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (quitSignalEvent < 0)
        return;
    watch = std::make_unique<ReadableWatch> (quitSignalEvent, [onQuit = std::move (onQuit)]
    {
        // Unless the descriptor is read, this is called again at once.
        eventfd_t signalCount = 0;
        eventfd_read (quitSignalEvent, &signalCount);
        onQuit();
    });
    for (const int quitSignal : quitSignals)
        std::signal (quitSignal, handleQuitSignal);
}

// So far, signals that ask the program to quit, such as SIGTERM, have woken the message thread through
// `quitSignalEvent`, so that the program could end in good order. From now on, they end it at once.
QuitRequests::~QuitRequests()
{
    // This comes first, so that no signal uses the event after it has been closed.
    for (const int number : quitSignals)
        std::signal (number, SIG_DFL);

    // The message thread stops waiting for the event.
    watch = nullptr;
    close (quitSignalEvent);
    quitSignalEvent = -1;
}
}
