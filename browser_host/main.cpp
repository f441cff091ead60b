// The browser host: shows one web page for the program that started it, and ends with it.
#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include <sys/prctl.h>

#include "browser_host/Browser.h"

// The value of an argument of this program: "black" for the name "--style" and the argument "--style=black". Empty: there is no such argument.
static std::string valueOf (int argc, char** argv, const std::string& name)
{
    for (int i = 1; i < argc; ++i)
        if (std::string (argv[i]).starts_with (name + "="))
            return argv[i] + name.size() + 1;
    return {};
}

// Shows web pages for the main program, which starts this program and puts its window into one of its own.
int main (int argc, char** argv)
{
    // Ends this process together with the main program, even if this process hangs.
    prctl (PR_SET_PDEATHSIG, SIGTERM);

    // Only under the display system X11 can a window lie inside a window of another program.
    setenv ("GDK_BACKEND", "x11", 1);

    // The link to screen readers is switched off.
    setenv ("NO_AT_BRIDGE", "1", 1);

    // The scale comes from the main program, by the argument --scale, and not from the desktop.
    setenv ("GDK_SCALE", "1", 1);
    setenv ("GDK_DPI_SCALE", "1", 1);

    // A video in a minimised window plays on.
    setenv ("WEBKIT_GST_ALLOW_PLAYBACK_OF_INVISIBLE_VIDEOS", "1", 1);

    // Without a display, there is nothing to do.
    if (! gtk_init_check (&argc, &argv))
        return 1;

    // GTK takes the scale as a number of dots per inch, usually 96, and counts in 1024ths of a dot.
    const double scale = std::max (1.0, g_ascii_strtod (valueOf (argc, argv, "--scale").c_str(), nullptr));
    constexpr int usualDpi = 96 * 1024;
    g_object_set (gtk_settings_get_default(), "gtk-xft-dpi", static_cast<int> (scale * usualDpi), nullptr);

    // The main program may have several browsers, and tells them apart by this number.
    const auto browserId = std::strtoul (valueOf (argc, argv, "--msgWindowID").c_str(), nullptr, 10);

    // This program was started in the working folder of the main program. Its own file is where "/proc/self/exe" leads.
    std::error_code ignoredError;
    browser_host::Browser browser ({ .browserId = static_cast<uint32_t> (browserId),
                                     .trustedHosts = valueOf (argc, argv, "--hosts"),
                                     .skin = valueOf (argc, argv, "--style"),
                                     .mainProgramFolder = std::filesystem::current_path (ignoredError),
                                     .ownFolder = std::filesystem::read_symlink ("/proc/self/exe", ignoredError).parent_path() });

    // Handles all events until the browser is closed.
    gtk_main();
    return 0;
}
