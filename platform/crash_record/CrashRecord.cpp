#include "platform/crash_record/CrashRecord.h"

#include <charconv>
#include <chrono>
#include <climits>
#include <csignal>
#include <cstring>
#include <ctime>
#include <execinfo.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform
{
namespace
{
constexpr int recordsKept = 10;
constexpr std::array crashSignals { SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT };

char pathStart[PATH_MAX];                                // up to the date, prepared while all is well
char versionLine[128];
char signalStack[64 * 1024];                             // a stack that has overflowed cannot be used

// A text in a buffer of fixed size, since a signal handler must not allocate memory.
struct FixedText
{
    char text[PATH_MAX + 64] {};
    size_t length = 0;

    void add (const char* added)
    {
        for (; *added != 0 && length + 1 < sizeof (text); ++added)               // the last character stays 0
            text[length++] = *added;
    }

    // Adds a number, with zeros in front if it has too few digits.
    void addNumber (long number, int fewestDigits = 1)
    {
        char digits[24] {};
        const char* end = std::to_chars (digits, digits + sizeof (digits) - 1, number).ptr;
        for (auto count = end - digits; count < fewestDigits; ++count)
            add ("0");
        add (digits);
    }
};

// The time in Beijing, as in 20260102-093000. localtime_r isn't allowed here: it takes a lock, which the crashed thread may hold.
void addTime (FixedText& text)
{
    using namespace std::chrono;
    const auto now = sys_seconds (seconds (time (nullptr))) + hours (8);
    const auto midnight = floor<days> (now);
    const year_month_day date (midnight);
    const hh_mm_ss timeOfDay (now - midnight);
    text.addNumber (static_cast<int> (date.year()), 4);
    text.addNumber (static_cast<unsigned> (date.month()), 2);
    text.addNumber (static_cast<unsigned> (date.day()), 2);
    text.add ("-");
    text.addNumber (timeOfDay.hours().count(), 2);
    text.addNumber (timeOfDay.minutes().count(), 2);
    text.addNumber (timeOfDay.seconds().count(), 2);
}

void writeText (int file, const char* text)
{
    [[maybe_unused]] const auto written = write (file, text, strlen (text));
}

int createRecordFile()
{
    FixedText path;
    path.add (pathStart);
    addTime (path);
    path.add ("-");
    path.addNumber (getpid());
    path.add (".dmp");
    return open (path.text, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
}

// Where each library lies in memory: with this list, the addresses of the calls can be read later.
void writeMemoryMap (int record)
{
    const int map = open ("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    char buffer[4096];
    ssize_t length = read (map, buffer, sizeof (buffer));
    while (length > 0 && write (record, buffer, static_cast<size_t> (length)) == length)
        length = read (map, buffer, sizeof (buffer));
    close (map);
}

// Writes the record of a crash: the signal, the calls and the memory map. This runs in a signal handler, which may not allocate memory.
void writeRecord (int signal, int code)
{
    const int record = createRecordFile();
    if (record < 0)
        return;
    FixedText reason;
    reason.add ("signal ");
    reason.addNumber (signal);
    reason.add (" code ");
    reason.addNumber (std::abs (code));                  // negative if a program has sent the signal
    reason.add ("\n");
    reason.add (versionLine);
    writeText (record, reason.text);
    void* calls[64];
    backtrace_symbols_fd (calls, backtrace (calls, 64), record);
    writeText (record, "\n");
    writeMemoryMap (record);
    close (record);
}

// The system calls this when the program crashes. It writes a record of the crash, and then lets the program end.
void onCrash (int signal, siginfo_t* information, void*)
{
    // Writing the record may crash, too. If that sends another signal, the system calls this function again, and no
    // second record is written. The same signal ends the program at once.
    static volatile sig_atomic_t hasCrashedBefore = 0;
    if (! hasCrashedBefore)
    {
        hasCrashedBefore = 1;
        writeRecord (signal, information->si_code);
    }

    // `signal` says what kind of crash this is. For each kind, the system calls this function only once. So when the
    // same signal is sent again here, it ends the program as usual.
    raise (signal);
}

void removeOldRecords (const juce::File& folder)
{
    auto records = folder.findChildFiles (juce::File::findFiles, false, "dump_*.dmp");
    std::ranges::sort (records, std::greater(), &juce::File::getLastModificationTime);
    for (int i = recordsKept; i < records.size(); ++i)
        records.getReference (i).deleteFile();
}
}

// The first call of backtrace() loads a library, which isn't possible during a crash.
static void prepareBacktrace() { void* calls[1]; backtrace (calls, 1); }

// Calls onCrash() when the program crashes.
static void catchCrashes()
{
    const stack_t stack { .ss_sp = signalStack, .ss_flags = 0, .ss_size = sizeof (signalStack) };
    sigaltstack (&stack, nullptr);
    struct sigaction action {};
    action.sa_sigaction = onCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | (int) SA_RESETHAND | SA_NODEFER;
    for (const int signal : crashSignals)
        sigaction (signal, &action, nullptr);
}

// From now on, a crash writes a record of what happened into the folder dump.
void installCrashRecord (int build, const juce::String& version)
{
    const auto folder = juce::File::getCurrentWorkingDirectory().getChildFile ("dump");
    folder.createDirectory();
    removeOldRecords (folder);
    (folder.getFullPathName() + "/dump_" + juce::String (build) + "-").copyToUTF8 (pathStart, sizeof (pathStart));
    ("version " + version + "\n").copyToUTF8 (versionLine, sizeof (versionLine));
    prepareBacktrace();
    catchCrashes();
}
}
