// Entry of the program.
#include <clocale>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include <langinfo.h>

#include <dvex/records.h>

#include "Application.h"
#include "platform/display/Display.h"
#include "platform/paths/Paths.h"

int main (int argc, char* argv[])
{
    // Times are the market's, and numbers have a decimal point in every country: the toolkit uses the locale in these
    // variables for a moment at each key press, and the browser host all the time.
    setenv ("TZ", "Asia/Shanghai", 1);
    tzset();                                             // a library may have asked for the time before
    if (const char* locale = std::getenv ("LC_ALL"); locale != nullptr && *locale != 0)
    {
        setenv ("LANG", locale, 1);
        setenv ("LC_CTYPE", locale, 1);
        unsetenv ("LC_ALL");                             // it would override LC_NUMERIC
    }
    setenv ("LC_NUMERIC", "C", 1);

    // What this program tells other programs, and hears from them, is UTF-8: without it no file dialog would take a Chinese title.
    if (std::setlocale (LC_ALL, "") == nullptr)
        setenv ("LC_ALL", "C.UTF-8", 1);                 // the locale isn't installed: file dialogs would take no title at all
    else if (std::strcmp (nl_langinfo (CODESET), "UTF-8") != 0)
        setenv ("LC_CTYPE", "C.UTF-8", 1);
    setenv ("_XKB_CHARSET", "UTF-8", 1);                 // of what keys type: the toolkit would take each sign beyond ASCII for another one, £ for #
    std::setlocale (LC_ALL, "C");

    std::signal (SIGPIPE, SIG_IGN);                      // a server that hangs up is no reason to end

    if (v1::getSizeOfKline() != sizeof (v1::HisQuote))
    {
        std::fprintf (stderr, "Tarnwick and its market data library are of different versions: install both from one build.\n");
        return 1;
    }
    if (! platform::prepareDisplay())
    {
        std::fprintf (stderr, "Tarnwick needs a display: start it from a desktop session, or set DISPLAY.\n");
        return 1;
    }
    if (! platform::enterRunFolder())
    {
        std::fprintf (stderr, "Tarnwick cannot open its own folder %s.\n", platform::runFolder().getFullPathName().toRawUTF8());
        return 1;
    }

    juce::JUCEApplicationBase::createInstance = [] () -> juce::JUCEApplicationBase* { return new TarnwickApplication; };
    return juce::JUCEApplicationBase::main (argc, (const char**) argv);
}
