#include "platform/desktop_windows/WindowKeys.h"

#include <cstdlib>

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"

namespace juce
{
unsigned long juce_getCurrentFocusWindow (ComponentPeer* peer);
}

namespace platform
{

static Window getFocused()
{
    Window focused = 0;
    int revert = 0;
    XGetInputFocus (getDisplay(), &focused, &revert);
    return focused;
}

// The part of a window that gets its keys. In a window with web pages, the toolkit has a part for keys alone, otherwise it is the window itself.
static Window findPartForKeys (Window window)
{
    auto* peer = findPeer (window);
    const Window part = peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0;
    return part != 0 ? part : window;
}

// Whether a web page gets the keys that the user types for the window around it.
static bool doesPageGetKeys (Window window) { return findPartForKeys (window) != window && getFocused() == window; }

// Gives the keyboard to a window. The toolkit mostly names no time, and would then take the keyboard from a window that is just opening.
void WindowKeys::giveFocus (Window window, int revert, Time time)
{
    const auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;
    if (time != CurrentTime)
        lastFocusTime = time;
    const bool isForPopUp = peer != nullptr && isPopUp (*peer);
    XSetInputFocus (getDisplay(), findPartForKeys (window), revert, isForPopUp ? time : lastFocusTime);
}

// Passes on the keyboard of a call-out that closes. The window manager doesn't know that the call-out has it, and some would leave it to nobody.
void WindowKeys::giveFocusBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        giveFocus (opener, RevertToParent, lastPress);
}

// Gives a call-out the keyboard again if a Wayland desktop has overlooked that. Only once for each, as the desktop's answer calls this again.
void WindowKeys::ensureCallOutGetsKeys (Window opener)
{
    const bool isOnWayland = std::getenv ("WAYLAND_DISPLAY") != nullptr;
    if (! isOnWayland || opener == 0 || getActiveWindow() != Window { 0 })
        return;
    const auto callOut = getFocused();
    const auto* peer = findPeer (callOut);
    const bool isCallOut = peer != nullptr && isPopUp (*peer);
    if (! isCallOut || callOut == latestOverlookedCallOut)
        return;
    latestOverlookedCallOut = callOut;
    XSetInputFocus (getDisplay(), opener, RevertToParent, CurrentTime);
    XSetInputFocus (getDisplay(), callOut, RevertToParent, CurrentTime);
}

// Tells the former window at once that it has lost the keyboard. Later, it couldn't remember which of its components had it.
void WindowKeys::tellFormerWindow (Window newWindow)
{
    const auto* newPeer = findPeer (newWindow);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    auto* formerPeer = focused != nullptr ? focused->getPeer() : nullptr;
    if (formerPeer != nullptr && newPeer != nullptr && formerPeer != newPeer)
        formerPeer->handleFocusLoss();
}

// The open dialog that needs the keyboard more than this window, which has it. Null: there is none.
static juce::ComponentPeer* findWaitingDialog (juce::ComponentPeer& window)
{
    if (! window.getComponent().isCurrentlyBlockedByAnotherModalComponent() || ! window.isFocused())
        return nullptr;
    auto* dialog = juce::Component::getCurrentlyModalComponent()->getPeer();
    return dialog != nullptr && ! isPopUp (*dialog) ? dialog : nullptr;
}

// Passes the keyboard on from a window to its open dialog, or else to one of its components.
static void passKeyboardOn (juce::ComponentPeer& window, Window lastUsedWindow)
{
    auto* dialog = findWaitingDialog (window);
    if (dialog == nullptr)
        return WindowKeys::giveKeysToComponent (window);
    auto* lastUsedPeer = findPeer (lastUsedWindow);
    const bool wasUserInDialog = lastUsedPeer != nullptr && belongsTo (lastUsedWindow, getWindow (*dialog));
    (wasUserInDialog ? lastUsedPeer : dialog)->grabFocus();
}

// Passes the keyboard on to the right part of a window, as soon as the toolkit knows that the window has it.
void WindowKeys::keyboardArrived (Window window, Window lastUsedWindow)
{
    if (doesPageGetKeys (window))
        takeKeysFromPage (window);
    juce::MessageManager::callAsync ([window, lastUsedWindow]
    {
        if (auto* peer = findPeer (window))
            passKeyboardOn (*peer, lastUsedWindow);
    });
}

// The server tells its time only with an event. So this changes a property of a window of its own, and waits for the event that reports it.
static Time getServerTime()
{
    static const Window clock = XCreateSimpleWindow (getDisplay(), DefaultRootWindow (getDisplay()), 0, 0, 1, 1, 0, 0, 0);
    XSelectInput (getDisplay(), clock, PropertyChangeMask);
    XChangeProperty (getDisplay(), clock, XA_WM_NAME, XA_STRING, 8, PropModeAppend, nullptr, 0);
    XEvent change;
    XWindowEvent (getDisplay(), clock, PropertyChangeMask, &change);
    return change.xproperty.time;
}

// Keeps a new web page from taking the keys that the user types for the window around it.
void WindowKeys::pageShown (Window window)
{
    if (! doesPageGetKeys (window))
        return;
    takeKeysFromPage (window);
    const bool wasRequestOutdated = doesPageGetKeys (window);
    if (! wasRequestOutdated)
        return;
    lastFocusTime = getServerTime();
    if (doesPageGetKeys (window))
        takeKeysFromPage (window);
}

// Whether a key counts without Shift, Ctrl and Alt: Return and Escape do in a text, where a quick hand may still hold Shift after a capital letter.
static bool ignoresModifiers (XKeyEvent press)
{
    const auto symbol = XLookupKeysym (&press, 0);
    const bool endsText = symbol == XK_Return || symbol == XK_KP_Enter || symbol == XK_Escape;
    return endsText && dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent()) != nullptr;
}

// Tells the toolkit which of Shift, Ctrl and Alt count for this key.
void WindowKeys::updateModifiers (const XKeyEvent& press)
{
    using Keys = juce::ModifierKeys;
    const int shift = (press.state & ShiftMask) != 0 ? Keys::shiftModifier : 0;
    const int ctrl = (press.state & ControlMask) != 0 ? Keys::ctrlModifier : 0;
    const int alt = (press.state & Mod1Mask) != 0 ? Keys::altModifier : 0;
    const auto mouseButtons = Keys::currentModifiers.withOnlyMouseButtons();
    Keys::currentModifiers = ignoresModifiers (press) ? mouseButtons : mouseButtons.withFlags (shift | ctrl | alt);
}

// Whether a key comes for the second time: an input method gives back the keys that it doesn't need, perhaps after later ones have come.
static bool hasComeBefore (const XKeyEvent& key, const XKeyEvent& latestKey)
{
    constexpr uint32_t longestWait = 5000;               // milliseconds
    return static_cast<uint32_t> (latestKey.time - key.time) < longestWait;      // a newer key gives less than 0, which is a huge number here
}

// Whether a key is a command, such as pressing a button, and not part of a text.
static bool isCommand (KeySym symbol)
{
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    const auto* editor = dynamic_cast<const juce::TextEditor*> (focused);
    const bool isReturn = symbol == XK_Return || symbol == XK_KP_Enter;
    const bool confirmsText = isReturn && editor != nullptr && ! editor->getReturnKeyStartsNewLine();
    const bool isInText = dynamic_cast<const juce::TextInputTarget*> (focused) != nullptr;
    return confirmsText || (! isInText && (isReturn || symbol == XK_space || symbol == XK_Delete || symbol == XK_KP_Delete));
}

static bool typesCharacter (XKeyEvent press)
{
    char character = 0;
    return XLookupString (&press, &character, 1, nullptr, nullptr) == 1 && character > ' ';
}

// Notes whether the user holds a key down: the server then releases and presses it again and again, both at the same moment.
void WindowKeys::noteKey (const XKeyEvent& key)
{
    auto& latest = key.type == keyPress ? latestPress : latestRelease;
    const bool isNew = ! hasComeBefore (key, latest);
    if (isNew)
        latest = key;
    isHeldDown = isNew && latestPress.keycode == latestRelease.keycode && latestPress.time == latestRelease.time;
}

// Whether a pressed key repeats a command: it is held down, or the toolkit hasn't carried out the last command yet.
bool WindowKeys::repeatsCommand (KeySym symbol) const
{
    if (symbol == XK_Escape)
        return isHeldDown;
    return isCommand (symbol) && (isHeldDown || isCommandPending);
}

// Whether the toolkit must not see a key, because it would carry out a command twice.
bool WindowKeys::shouldIgnore (const XEvent& event)
{
    const bool isKey = (event.type == keyPress || event.type == keyRelease) && event.xkey.keycode != 0;
    if (! isKey)
        return false;
    noteKey (event.xkey);
    if (event.type == keyRelease)
        return false;
    auto key = event.xkey;
    const auto symbol = XLookupKeysym (&key, 0);
    if (repeatsCommand (symbol))
        return true;
    if (isCommand (symbol))
        commandBegins();
    else if (symbol == XK_Escape || typesCharacter (key))
        isCommandPending = false;
    return false;
}

// Notes that a command is pending, until the toolkit has carried it out.
void WindowKeys::commandBegins()
{
    isCommandPending = true;
    juce::MessageManager::callAsync ([] { isCommandPending = false; });
}

// The toolkit doesn't see a keyboard that comes back at once, or while the window still counts as minimised.
void WindowKeys::giveKeysToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
