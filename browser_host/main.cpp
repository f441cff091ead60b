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
    prctl (PR_SET_PDEATHSIG, SIGTERM);                   // ends this process with the main program, even if this process hangs
    setenv ("GDK_BACKEND", "x11", 1);                    // only X windows can lie inside windows of another program
    setenv ("NO_AT_BRIDGE", "1", 1);                     // no link to screen readers
    setenv ("GDK_SCALE", "1", 1);                        // the scale comes from the main program, not from the desktop
    setenv ("GDK_DPI_SCALE", "1", 1);
    setenv ("WEBKIT_GST_ALLOW_PLAYBACK_OF_INVISIBLE_VIDEOS", "1", 1);            // a video in a minimised window plays on
    if (! gtk_init_check (&argc, &argv))
        return 1;
    const double scale = std::max (1.0, g_ascii_strtod (valueOf (argc, argv, "--scale").c_str(), nullptr));
    constexpr int usualDpi = 96 * 1024;                  // GTK counts in 1024ths of a dot
    g_object_set (gtk_settings_get_default(), "gtk-xft-dpi", static_cast<int> (scale * usualDpi), nullptr);
    std::error_code error;
    browser_host::Browser browser ({ .browserId = static_cast<uint32_t> (std::strtoul (valueOf (argc, argv, "--msgWindowID").c_str(), nullptr, 10)),
                                     .trustedHosts = valueOf (argc, argv, "--hosts"),
                                     .skin = valueOf (argc, argv, "--style"),
                                     .mainProgramFolder = std::filesystem::current_path (error),
                                     .ownFolder = std::filesystem::read_symlink ("/proc/self/exe", error).parent_path() });
    gtk_main();
    return 0;
}
