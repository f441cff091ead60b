// Signs that take two keys or more: on some keyboards " is a dead key and the space bar, é the same key and e. The toolkit ignores dead keys.
#pragma once

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/Utf8Locale.h"

namespace platform
{

class DeadKeys
{
public:
    explicit DeadKeys (Window anyWindow) : window (anyWindow) {}

    // Takes the keys of a sign, as ' and e of é, and writes the sign when its last key has come. False: this key belongs to no sign.
    bool take (XEvent press, juce::String& sign)
    {
        KeySym key = NoSymbol;
        XLookupString (&press.xkey, nullptr, 0, &key, nullptr);
        if (context == nullptr && beginsSign (key))
            openContext();
        const int eventsBefore = XQLength (getDisplay());
        const bool isTaken = context != nullptr && XFilterEvent (&press, window) != 0;
        if (! isTaken)
            return false;
        const auto formerKey = std::exchange (latestKey, key);
        const bool isSignComplete = XQLength (getDisplay()) != eventsBefore;
        if (isSignComplete)
            sign = readSign();
        return isSignComplete || ! endsWithoutSign (formerKey, key);
    }

private:
    static bool isDeadKey (KeySym key) { return key >= XK_dead_grave && key <= XK_dead_greek; }
    static bool beginsSign (KeySym key) { return isDeadKey (key) || key == XK_Multi_key; }

    // After the dead key ', a t makes no sign and is typed as usual. Backspace only takes back the '.
    static bool endsWithoutSign (KeySym formerKey, KeySym key) { return isDeadKey (formerKey) && ! isDeadKey (key) && key != XK_BackSpace; }

    // Opens Xlib's own input method, which knows the signs that dead keys make.
    void openContext()
    {
        const ScopedUtf8Locale locale;
        XSetLocaleModifiers ("@im=none");                // instead of the desktop's input method
        if (auto* method = XOpenIM (getDisplay(), nullptr, nullptr, nullptr))
            context = XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window, XNFocusWindow, window, nullptr);
    }

    // Reads the complete sign, which has arrived as the next event.
    juce::String readSign() const
    {
        XEvent event;
        XNextEvent (getDisplay(), &event);
        char text[32] {};
        const int length = Xutf8LookupString (context, &event.xkey, text, sizeof (text), nullptr, nullptr);
        return juce::String::fromUTF8 (text, length);
    }

    const Window window;
    XIC context = nullptr;
    KeySym latestKey = NoSymbol;                         // of a sign
};

}
