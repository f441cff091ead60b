#include "platform/crash_record/CrashRecord.h"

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
    void add (long value, int digits = 1)
    {
        char buffer[24];
        int length = 0;
        for (; value > 0 || length < digits; value /= 10)
            buffer[length++] = (char) ('0' + value % 10);
        while (length > 0 && at < end)
            *at++ = buffer[--length];
        *at = 0;
    }
};

// Beijing date and time; the C library's conversion is not allowed here. Years are counted from March, so that a leap day ends one.
void addTime (Writer& writer)
{
    const long seconds = (long) time (nullptr) + 8 * 3600;
    const long days = seconds / 86400 + 719468, era = days / 146097, dayOfEra = days % 146097;
    const long yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    const long dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    const long monthsSinceMarch = (5 * dayOfYear + 2) / 153, month = monthsSinceMarch < 10 ? monthsSinceMarch + 3 : monthsSinceMarch - 9;

    writer.add (yearOfEra + era * 400 + (month <= 2 ? 1 : 0), 4);
    writer.add (month, 2);
    writer.add (dayOfYear - (153 * monthsSinceMarch + 2) / 5 + 1, 2);
    writer.add ("-");
    writer.add (seconds / 3600 % 24, 2);
    writer.add (seconds / 60 % 60, 2);
    writer.add (seconds % 60, 2);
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
