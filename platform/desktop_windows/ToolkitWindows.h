// X together with the toolkit's own access to it: some names of the two clash.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xresource.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/Xinerama.h>
#include <X11/extensions/Xrandr.h>
#include <X11/Xcursor/Xcursor.h>

inline constexpr int keyPress = KeyPress, keyRelease = KeyRelease;
#undef KeyPress
#undef KeyRelease

#if JUCE_MAJOR_VERSION >= 8
 #include <juce_events/native/juce_EventLoopInternal_linux.h>
 #include <juce_gui_basics/native/juce_XSymbols_linux.h>
 #include <juce_gui_basics/native/juce_XWindowSystem_linux.h>
#else
 #include <juce_events/native/juce_linux_EventLoopInternal.h>
 #include <juce_gui_basics/native/x11/juce_linux_X11_Symbols.h>
 #include <juce_gui_basics/native/x11/juce_linux_XWindowSystem.h>
#endif
#undef None

namespace platform
{

// An entry of the toolkit's table of X functions, with another one in its place.
template <typename Function>
struct Replaced
{
    Replaced (Function& tableEntry, Function replacement) : entry (tableEntry), formerFunction (std::exchange (entry, replacement)) {}
    ~Replaced() { entry = formerFunction; }

    Function& entry;
    const Function formerFunction;
};

}
