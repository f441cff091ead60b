#include "platform/crash_record/CrashRecord.h"

#include <chrono>
#include <climits>
#include <csignal>
#include <cstring>
#include <ctime>
#include <execinfo.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <juce_core/juce_core.h>

namespace platform
{
namespace
{
constexpr int recordsKept = 10;
constexpr std::array crashSignals { SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT };

char pathStart[PATH_MAX];                                // up to the date, prepared while all is well
char versionLine[128];
char signalStack[64 * 1024];                             // a stack that has overflowed cannot be used

// Appends to a buffer without anything that a signal handler must not call.
struct Writer
{
    char* at;
    char* end;

    void add (const char* text)
    {
        while (*text != 0 && at < end)
            *at++ = *text++;
        *at = 0;
    }
    // With zeros in front of a number that has fewer digits.
    void add (long value, int fewestDigits = 1)
    {
        char reversed[24];
        int length = 0;
        for (; value > 0 || length < fewestDigits; value /= 10)
            reversed[length++] = (char) ('0' + value % 10);
        while (length > 0 && at < end)
            *at++ = reversed[--length];
        *at = 0;
    }
};

// The date and time in Beijing, as in 20260102-093000. The C library can't tell it here: its functions take a lock, which the crashed thread may
// hold. Those of std::chrono only compute.
void addTime (Writer& writer)
{
    using namespace std::chrono;
    const auto now = sys_seconds (seconds (time (nullptr))) + hours (8);
    const auto midnight = floor<days> (now);
    const year_month_day date (midnight);
    const hh_mm_ss timeOfDay (now - midnight);

    writer.add ((int) date.year(), 4);
    writer.add ((unsigned) date.month(), 2);
    writer.add ((unsigned) date.day(), 2);
    writer.add ("-");
    writer.add (timeOfDay.hours().count(), 2);
    writer.add (timeOfDay.minutes().count(), 2);
    writer.add (timeOfDay.seconds().count(), 2);
}

void writeText (int file, const char* text)
{
    [[maybe_unused]] const auto written = write (file, text, strlen (text));
}

void onCrash (int number, siginfo_t* information, void*)
{
    static volatile sig_atomic_t writing = 0;
    if (! writing)
    {
        writing = 1;
        char path[PATH_MAX + 64];
        Writer name { path, path + sizeof (path) - 1 };
        name.add (pathStart);
        addTime (name);
        name.add ("-");
        name.add ((long) getpid());
        name.add (".dmp");

        const int file = open (path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
        if (file >= 0)
        {
            char text[128];
            Writer line { text, text + sizeof (text) - 1 };
            line.add ("signal ");
            line.add ((long) number);
            line.add (" code ");
            line.add ((long) std::abs (information->si_code));
            line.add ("\n");
            writeText (file, text);
            writeText (file, versionLine);

            void* calls[64];
            backtrace_symbols_fd (calls, backtrace (calls, 64), file);

            // Where each library lay, so that the addresses can be read later.
            writeText (file, "\n");
            const int maps = open ("/proc/self/maps", O_RDONLY | O_CLOEXEC);
            char buffer[4096];
            for (ssize_t length; maps >= 0 && (length = read (maps, buffer, sizeof (buffer))) > 0;)
                if (write (file, buffer, (size_t) length) != length)
                    break;
            close (file);
        }
    }

    // The handler was installed for one call only: the signal now takes its usual course.
    raise (number);
}

void removeOldRecords (const juce::File& folder)
{
    auto records = folder.findChildFiles (juce::File::findFiles, false, "dump_*.dmp");
    std::sort (records.begin(), records.end(), [] (const auto& a, const auto& b)
    {
        return a.getLastModificationTime() > b.getLastModificationTime();
    });
    for (int i = recordsKept; i < records.size(); ++i)
        records.getReference (i).deleteFile();
}
}

void installCrashRecord (int build, const juce::String& version)
{
    const auto folder = juce::File::getCurrentWorkingDirectory().getChildFile ("dump");
    folder.createDirectory();
    removeOldRecords (folder);
    (folder.getFullPathName() + "/dump_" + juce::String (build) + "-").copyToUTF8 (pathStart, sizeof (pathStart));
    ("version " + version + "\n").copyToUTF8 (versionLine, sizeof (versionLine));

    void* first[1];
    backtrace (first, 1);                                // the first call loads a library, which isn't allowed during a crash

    const stack_t stack { .ss_sp = signalStack, .ss_flags = 0, .ss_size = sizeof (signalStack) };
    sigaltstack (&stack, nullptr);

    struct sigaction action {};
    action.sa_sigaction = onCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | (int) SA_RESETHAND | SA_NODEFER;
    for (const int number : crashSignals)
        sigaction (number, &action, nullptr);
}
}
