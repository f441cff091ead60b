#include "QZ_Common/Platform.h"

#include <thread>

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

juce::String getOSVersionName()
{
    static const auto name = []
    {
        juce::StringArray lines;
        juce::File ("/etc/os-release").readLines (lines);
        for (auto& line : lines)
            if (line.startsWith ("PRETTY_NAME="))
                return line.fromFirstOccurrenceOf ("=", false, false).unquoted();
        return "未知操作系统"_s;
    }();
    return name;
}

bool openInBrowser (const juce::String& address)
{
    if (! address.startsWithIgnoreCase ("http://") && ! address.startsWithIgnoreCase ("https://"))
        return false;

    // The address may come from a server, so it isn't given to a shell, which would carry out commands in it.
    auto program = std::string ("xdg-open"), argument = address.toStdString();
    char* arguments[] = { program.data(), argument.data(), nullptr };
    pid_t process = 0;
    const bool isStarted = ::posix_spawnp (&process, program.c_str(), nullptr, nullptr, arguments, environ) == 0;
    if (isStarted)
        std::thread ([process] { ::waitpid (process, nullptr, 0); }).detach();           // else it would stay as a zombie
    return isStarted;
}
