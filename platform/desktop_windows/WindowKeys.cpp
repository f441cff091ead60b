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

// The part of a window with web pages that the toolkit has for keys alone; 0: the window holds no web page.
static Window findPartForKeys (Window window)
{
    auto* peer = findPeer (window);
    return peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0;
}

// Whether a window with web pages has the keyboard itself, instead of its part for keys: X passes the keys on to the page under the mouse then.
static bool wouldPageGetKeys (Window window)
{
    const auto partForKeys = findPartForKeys (window);
    return partForKeys != 0 && partForKeys != window && getFocused() == window;
}

// Gives a window the keyboard. The server ignores this if another window has got the keyboard after the given time. The toolkit mostly says "now"
// (CurrentTime), which always counts, and would take the keyboard from a window that is just opening. So the latest known time replaces it.
void WindowKeys::giveFocus (Window window, int revert, Time time)
{
    auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;                                          // the toolkit gives the keys to each clicked window, even to one that ignores them

    const bool isForPopUp = peer != nullptr && isPopUp (*peer);
    if (time != CurrentTime)
        lastFocusTime = time;
    else if (! isForPopUp)                               // pop-ups get the keyboard at once
        time = lastFocusTime;
    const auto partForKeys = findPartForKeys (window);
    XSetInputFocus (getDisplay(), partForKeys != 0 ? partForKeys : window, revert, time);
}

// Passes on the keyboard of a call-out that closes. The window manager doesn't know that the call-out has it, and some would leave it to nobody.
void WindowKeys::giveFocusBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        giveFocus (opener, RevertToParent, lastPress);
}

// On Wayland, the desktop may overlook that a call-out has taken the keyboard, and pass no keys on. So the call-out loses it and takes it again.
void WindowKeys::ensureCallOutGetsKeys (Window opener)
{
    if (std::getenv ("WAYLAND_DISPLAY") == nullptr || opener == 0)
        return;
    if (getActiveWindow() != Window { 0 })               // the desktop knows which window has the keyboard
        return;

    const auto callOut = getFocused();
    const auto* peer = findPeer (callOut);
    if (peer == nullptr || ! isPopUp (*peer) || callOut == latestOverlookedCallOut)
        return;
    latestOverlookedCallOut = callOut;                   // the changes below call this function again, and it might never end
    XSetInputFocus (getDisplay(), opener, RevertToParent, CurrentTime);
    XSetInputFocus (getDisplay(), callOut, RevertToParent, CurrentTime);
}

// The keyboard has gone to a new window. If the former one heard of that later, it couldn't remember which of its components had the keyboard.
void WindowKeys::tellFormerWindow (Window newWindow)
{
    const auto* newPeer = findPeer (newWindow);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    auto* formerPeer = focused != nullptr ? focused->getPeer() : nullptr;
    if (formerPeer != nullptr && newPeer != nullptr && formerPeer != newPeer)
        formerPeer->handleFocusLoss();
}

// Passes the keyboard on from a window that waits for a dialog: to the dialog, or to a window of it that was used last. False: there is no dialog.
static bool passToWaitingDialog (juce::ComponentPeer& window, Window lastUsedWindow)
{
    if (! window.getComponent().isCurrentlyBlockedByAnotherModalComponent() || ! window.isFocused())
        return false;
    auto* dialog = juce::Component::getCurrentlyModalComponent()->getPeer();
    if (dialog == nullptr || isPopUp (*dialog))
        return false;

    auto* lastUsedPeer = findPeer (lastUsedWindow);
    const bool wasUserInDialog = lastUsedPeer != nullptr && belongsTo (lastUsedWindow, getWindow (*dialog));
    (wasUserInDialog ? lastUsedPeer : dialog)->grabFocus();
    return true;
}

// The window manager has given this window the keyboard. If the window waits for a dialog, that gets it, otherwise one of the window's components.
void WindowKeys::keyboardArrived (Window window, Window lastUsedWindow)
{
    if (wouldPageGetKeys (window))
        takeKeysFromPage (window);
    juce::MessageManager::callAsync ([window, lastUsedWindow]                    // by then, the toolkit knows that the window has the keyboard
    {
        if (auto* peer = findPeer (window); peer != nullptr && ! passToWaitingDialog (*peer, lastUsedWindow))
            giveKeysToComponent (*peer);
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

// A web page has appeared in this window. If it would get the keys that the user types for the window, they are taken from it.
void WindowKeys::pageShown (Window window)
{
    if (! wouldPageGetKeys (window))
        return;
    takeKeysFromPage (window);
    if (! wouldPageGetKeys (window))
        return;

    // The server has ignored the request as outdated: it names lastFocusTime, and the window manager has given the window the keyboard after that.
    lastFocusTime = getServerTime();
    if (wouldPageGetKeys (window))                       // the user hasn't gone to another window meanwhile
        takeKeysFromPage (window);
}

// Tells the toolkit which of Shift, Ctrl and Alt are down: one that was released in another window, after Alt+Tab for instance, would stay down.
void WindowKeys::updateModifiers (const XKeyEvent& press)
{
    using Keys = juce::ModifierKeys;
    const int shift = (press.state & ShiftMask) != 0 ? Keys::shiftModifier : 0;
    const int ctrl = (press.state & ControlMask) != 0 ? Keys::ctrlModifier : 0;
    const int alt = (press.state & Mod1Mask) != 0 ? Keys::altModifier : 0;

    // In a text, Return and Escape count without these keys: a quick hand still holds Shift after a capital letter, and Ctrl after Ctrl+V.
    auto key = press;
    const auto symbol = XLookupKeysym (&key, 0);
    const bool endsText = (symbol == XK_Return || symbol == XK_KP_Enter || symbol == XK_Escape)
                          && dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent()) != nullptr;
    const int modifiers = endsText ? 0 : shift | ctrl | alt;
    Keys::currentModifiers = Keys::currentModifiers.withOnlyMouseButtons().withFlags (modifiers);
}

// Whether a key comes for the second time: an input method gives back the keys that it doesn't need, perhaps after later ones have come.
static bool hasComeBefore (const XKeyEvent& key, const XKeyEvent& latestKey)
{
    constexpr uint32_t longestWait = 5000;               // milliseconds
    return static_cast<uint32_t> (latestKey.time - key.time) < longestWait;      // a newer key gives less than 0, which is a huge number here
}

// Whether a key presses a button or does something to a list: Return, Space and Delete do where they aren't text.
static bool isCommand (KeySym symbol)
{
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    const auto* editor = dynamic_cast<const juce::TextEditor*> (focused);
    const bool isText = dynamic_cast<const juce::TextInputTarget*> (focused) != nullptr;
    const bool hasOneLine = editor != nullptr && ! editor->getReturnKeyStartsNewLine();          // Return then ends the text
    if (symbol == XK_Return || symbol == XK_KP_Enter)
        return ! isText || hasOneLine;
    return ! isText && (symbol == XK_space || symbol == XK_Delete || symbol == XK_KP_Delete);
}

static bool typesCharacter (XKeyEvent press)
{
    char character = 0;
    return XLookupString (&press, &character, 1, nullptr, nullptr) == 1 && character > ' ';
}

// Whether the user holds this key down: the server repeats the key then, by releasing and pressing it at the same time.
bool WindowKeys::isRepeat (const XKeyEvent& key)
{
    auto& latest = key.type == keyPress ? latestPress : latestRelease;
    if (hasComeBefore (key, latest))
        return false;
    latest = key;
    return latestPress.keycode == latestRelease.keycode && latestPress.time == latestRelease.time;
}

// Whether the toolkit must not see a key press. Held down, Return and Space still press a button once, Escape closes one thing, and Delete takes one
// thing away. Otherwise the key would also answer the question that its first press has brought.
bool WindowKeys::shouldIgnore (const XEvent& event)
{
    const bool isKey = (event.type == keyPress || event.type == keyRelease) && event.xkey.keycode != 0;          // 0: text of the input method
    if (! isKey)
        return false;
    const bool isHeldDown = isRepeat (event.xkey);       // compares each press with the release before it, and so has to see both
    if (event.type == keyRelease)
        return false;

    auto press = event.xkey;
    const auto symbol = XLookupKeysym (&press, 0);
    if (isHeldDown && (symbol == XK_Escape || isCommand (symbol)))
        return true;
    if (isCommand (symbol))
        return ! beginCommand();                         // false: an earlier key is still about to press the same button
    if (symbol == XK_Escape || typesCharacter (press))
        isCommandPending = false;                        // the next Return is for what has changed by this key
    return false;
}

// Notes that a key will press a button. False: another key will already. The toolkit first takes in all keys, so both would press the same button.
bool WindowKeys::beginCommand()
{
    if (isCommandPending)
        return false;
    isCommandPending = true;
    juce::MessageManager::callAsync ([] { isCommandPending = false; });
    return true;
}

// The toolkit doesn't see a keyboard that comes back at once, or while the window still counts as minimised.
void WindowKeys::giveKeysToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
