// Entry of the program.
#include <clocale>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>

#include <langinfo.h>

#include <dvex/records.h>

#include "Application.h"
#include "platform/display/Display.h"
#include "platform/paths/Paths.h"

namespace
{
// The program shows the market's time, wherever the computer stands.
void useMarketTime()
{
    setenv ("TZ", "Asia/Shanghai", 1);
    tzset();                                             // the C library may have read the former time zone already
}

// Moves the user's locale from LC_ALL, which would override LC_NUMERIC, to variables that don't.
void moveLocaleFromLcAll()
{
    const char* locale = std::getenv ("LC_ALL");
    if (locale == nullptr || *locale == 0)
        return;
    setenv ("LANG", locale, 1);
    setenv ("LC_CTYPE", locale, 1);
    unsetenv ("LC_ALL");
}

// Gives numbers a decimal point, also in countries that write a comma.
void useDecimalPoint()
{
    moveLocaleFromLcAll();
    setenv ("LC_NUMERIC", "C", 1);
}

// The encoding of texts in the user's locale. Empty: this locale isn't installed.
std::string getEncodingOfUser()
{
    const bool isInstalled = std::setlocale (LC_ALL, "") != nullptr;
    const std::string encoding = isInstalled ? nl_langinfo (CODESET) : "";
    std::setlocale (LC_ALL, "C");
    return encoding;
}

// Makes the program exchange texts with the desktop in the encoding UTF-8. With another one, file dialogs would refuse
// Chinese titles.
void useUtf8()
{
    // The locale is the user's choice of language and encoding. If it isn't installed, LC_ALL replaces the whole of it.
    // Otherwise LC_CTYPE replaces only the encoding, and the user keeps his language.
    const auto encoding = getEncodingOfUser();
    const bool isLocaleInstalled = ! encoding.empty();
    if (! isLocaleInstalled)
        setenv ("LC_ALL", "C.UTF-8", 1);
    else if (encoding != "UTF-8")
        setenv ("LC_CTYPE", "C.UTF-8", 1);

    // This is for what keys type. Otherwise, the toolkit would take each sign beyond ASCII for another one, such as £ for #.
    setenv ("_XKB_CHARSET", "UTF-8", 1);
}

// Writes why the program can't start, and returns its exit code.
int failToStart (const std::string& reason) { std::fputs ((reason + "\n").c_str(), stderr); return 1; }
}

int main (int argc, char* argv[])
{
    useMarketTime();
    useDecimalPoint();
    useUtf8();

    std::signal (SIGPIPE, SIG_IGN);                      // otherwise a server that closes its connection would end the program

    if (v1::getSizeOfKline() != sizeof (v1::HisQuote))
        return failToStart ("Tarnwick and its market data library are of different versions: install both from one build.");
    if (! platform::prepareDisplay())
        return failToStart ("Tarnwick needs a display: start it from a desktop session, or set DISPLAY.");
    if (! platform::enterRunFolder())
        return failToStart ("Tarnwick cannot open its own folder " + platform::runFolder().getFullPathName().toStdString() + ".");

    juce::JUCEApplicationBase::createInstance = [] () -> juce::JUCEApplicationBase* { return new TarnwickApplication; };
    return juce::JUCEApplicationBase::main (argc, (const char**) argv);
}
