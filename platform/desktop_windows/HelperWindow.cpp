#include "platform/desktop_windows/HelperWindow.h"

#include <unistd.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace platform
{
namespace
{
std::vector<long> readNumbers (::Display* display, Window window, const char* property, Atom type)
{
    Atom actualType = 0;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    std::vector<long> numbers;
    if (XGetWindowProperty (display, window, XInternAtom (display, property, False), 0, 1000, False, type, &actualType, &format, &count, &left, &data) == Success && format == 32)
        numbers.assign (reinterpret_cast<const long*> (data), reinterpret_cast<const long*> (data) + count);
    if (data != nullptr)
        XFree (data);
    return numbers;
}

bool isOfHelper (::Display* display, Window window)
{
    const auto processes = readNumbers (display, window, "_NET_WM_PID", XA_CARDINAL);
    if (processes.empty())
        return false;
    const auto status = juce::File ("/proc/" + juce::String (processes[0]) + "/stat").loadFileAsString();        // number (name) state parent
    return status.fromLastOccurrenceOf (") ", false, false).substring (2).getIntValue() == getpid();
}
}

bool putHelperAbove (const juce::Component& owner)
{
    static ::Display* const display = XOpenDisplay (nullptr);
    const auto* peer = owner.getPeer();
    if (display == nullptr || peer == nullptr)
        return false;
    for (const auto number : readNumbers (display, DefaultRootWindow (display), "_NET_CLIENT_LIST", XA_WINDOW))
    {
        const auto window = static_cast<Window> (number);
        Window former = 0;
        if (XGetTransientForHint (display, window, &former) != 0 || ! isOfHelper (display, window))
            continue;
        XSetTransientForHint (display, window, reinterpret_cast<Window> (peer->getNativeHandle()));
        XFlush (display);
        return true;
    }
    return false;
}

}
