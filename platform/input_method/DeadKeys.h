// Signs that take two keys or more: on some keyboards " is a dead key and the space bar, é the same key and e. The toolkit ignores dead keys.
#pragma once

#include <optional>

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/Utf8Locale.h"

namespace platform
{

class DeadKeys
{
public:
    explicit DeadKeys (Window anyWindow) : window (anyWindow) {}

    // Returns the complete sign with its last key, as é after ' and e, and an empty text before. Nothing: the key counts by itself.
    std::optional<juce::String> take (const XEvent& press)
    {
        auto event = press;
        KeySym symbol = 0;
        XLookupString (&event.xkey, nullptr, 0, &symbol, nullptr);
        if (context == nullptr && beginsSign (symbol))
            openContext();
        const int eventsBefore = XQLength (getDisplay());
        const bool belongsToSign = context != nullptr && XFilterEvent (&event, window) != 0;
        if (! belongsToSign)
            return {};
        const bool followsDeadKey = isAfterDeadKey;
        isAfterDeadKey = isDeadKey (symbol);
        const bool hasSignArrived = XQLength (getDisplay()) != eventsBefore;
        if (hasSignArrived)
            return readSign();
        const bool countsByItself = followsDeadKey && ! isDeadKey (symbol) && symbol != XK_BackSpace;
        return countsByItself ? std::nullopt : std::optional (juce::String());
    }

private:
    static bool isDeadKey (KeySym symbol) { return symbol >= XK_dead_grave && symbol <= XK_dead_greek; }
    static bool beginsSign (KeySym symbol) { return isDeadKey (symbol) || symbol == XK_Multi_key; }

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
    bool isAfterDeadKey = false;
};

}
