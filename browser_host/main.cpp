// The browser host: shows one web page for the program that started it, and ends with it.
#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include <sys/prctl.h>

#include "browser_host/Browser.h"

namespace
{
// What stands behind "name=" among the arguments of this program. Empty: it isn't among them.
std::string valueOf (int argc, char** argv, const std::string& name)
{
    for (int i = 1; i < argc; ++i)
        if (std::string (argv[i]).starts_with (name + "="))
            return argv[i] + name.size() + 1;
    return {};
}
}

int main (int argc, char** argv)
{
    prctl (PR_SET_PDEATHSIG, SIGTERM);                   // ends with the program also when it hangs
    setenv ("GDK_BACKEND", "x11", 1);                    // a window of ours lives inside one of the program
    setenv ("NO_AT_BRIDGE", "1", 1);
    setenv ("GDK_SCALE", "1", 1);                        // the program's scale counts, below, not the desktop's
    setenv ("GDK_DPI_SCALE", "1", 1);
    // Else a film that leaves the full screen for a minimised window stands still there.
    setenv ("WEBKIT_GST_ALLOW_PLAYBACK_OF_INVISIBLE_VIDEOS", "1", 1);
    if (! gtk_init_check (&argc, &argv))
        return 1;

    const double scale = std::max (1.0, g_ascii_strtod (valueOf (argc, argv, "--scale").c_str(), nullptr));
    g_object_set (gtk_settings_get_default(), "gtk-xft-dpi", static_cast<int> (scale * 96 * 1024), nullptr);

    std::error_code error;
    browser_host::Browser browser ({ .browserId = static_cast<uint32_t> (std::strtoul (valueOf (argc, argv, "--msgWindowID").c_str(), nullptr, 10)),
                                     .hosts = valueOf (argc, argv, "--hosts"),
                                     .skin = valueOf (argc, argv, "--style"),
                                     .folder = std::filesystem::current_path (error),
                                     .hostFolder = std::filesystem::read_symlink ("/proc/self/exe", error).parent_path() });
    gtk_main();
    return 0;
}
