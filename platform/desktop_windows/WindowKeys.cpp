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

// Gives a window the keyboard, unless another one has got it since. The toolkit mostly names no time, so the last time that it named counts.
void WindowKeys::giveFocus (Window window, int revert, Time time)
{
    const auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;
    if (time != CurrentTime)
        lastFocusTime = time;
    const bool getsKeyboardAtOnce = peer != nullptr && isPopUp (*peer);
    XSetInputFocus (getDisplay(), findPartForKeys (window), revert, getsKeyboardAtOnce ? time : lastFocusTime);
}

// Passes on the keyboard of a call-out that closes. The window manager doesn't know that the call-out has it, and some would leave it to nobody.
void WindowKeys::giveFocusBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        giveFocus (opener, RevertToParent, lastPress);
}

// Wayland desktops may overlook that a call-out has the keyboard. So it loses the keyboard and takes it again: once, or this might never end.
void WindowKeys::ensureCallOutGetsKeys (Window opener)
{
    const bool isOnWayland = std::getenv ("WAYLAND_DISPLAY") != nullptr;
    constexpr Window none = 0;
    if (! isOnWayland || opener == none || getActiveWindow() != none)
        return;
    const auto callOut = getFocused();
    const auto* peer = findPeer (callOut);
    if (peer == nullptr || ! isPopUp (*peer) || callOut == latestOverlookedCallOut)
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

// Passes the keyboard on to the dialog that a window waits for, or to a newer window of that dialog, or else to one of the window's components.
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
    const bool wasRefused = doesPageGetKeys (window);
    if (wasRefused)
        takeKeysFromPageNow (window);
}

// The server refuses the keyboard if the window got it after the time that the request names. So this request names the present time.
void WindowKeys::takeKeysFromPageNow (Window window)
{
    lastFocusTime = getServerTime();
    if (doesPageGetKeys (window))
        takeKeysFromPage (window);
}

static KeySym getSymbol (XKeyEvent key) { return XLookupKeysym (&key, 0); }
static bool isReturn (KeySym symbol) { return symbol == XK_Return || symbol == XK_KP_Enter; }
static bool isUserInText() { return dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent()) != nullptr; }

// Tells the toolkit which of Shift, Ctrl and Alt are held. They don't count for a key that ends a text: a quick hand may still hold them.
void WindowKeys::updateModifiers (const XKeyEvent& press)
{
    using Keys = juce::ModifierKeys;
    const int shift = (press.state & ShiftMask) != 0 ? Keys::shiftModifier : 0;
    const int ctrl = (press.state & ControlMask) != 0 ? Keys::ctrlModifier : 0;
    const int alt = (press.state & Mod1Mask) != 0 ? Keys::altModifier : 0;
    const auto mouseButtons = Keys::currentModifiers.withOnlyMouseButtons();
    const bool endsText = isUserInText() && (isReturn (getSymbol (press)) || getSymbol (press) == XK_Escape);
    Keys::currentModifiers = endsText ? mouseButtons : mouseButtons.withFlags (shift | ctrl | alt);
}

// Whether a key comes from the input method: as a text, which has no key code, or as an earlier key that the input method didn't need.
static bool isFromInputMethod (const XKeyEvent& key, const XKeyEvent& latestKey)
{
    constexpr uint32_t longestWait = 5000;               // milliseconds
    const auto age = static_cast<uint32_t> (latestKey.time - key.time);          // of a newer key: a huge number
    return key.keycode == 0 || age < longestWait;
}

// Whether a key is a command, such as pressing a button, and not part of a text.
static bool isCommand (KeySym symbol)
{
    if (! isUserInText())
        return isReturn (symbol) || symbol == XK_space || symbol == XK_Delete || symbol == XK_KP_Delete;
    const auto* editor = dynamic_cast<const juce::TextEditor*> (juce::Component::getCurrentlyFocusedComponent());
    const bool returnEndsText = editor != nullptr && ! editor->getReturnKeyStartsNewLine();
    return isReturn (symbol) && returnEndsText;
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
    isHeldDown = false;
    if (isFromInputMethod (key, latest))
        return;
    latest = key;
    isHeldDown = latestPress.keycode == latestRelease.keycode && latestPress.time == latestRelease.time;
}

// Whether a key would carry out a command twice: the user holds it down, or the toolkit hasn't carried out the last command yet.
bool WindowKeys::repeatsCommand (const XEvent& event) const
{
    if (event.type != keyPress)
        return false;
    const auto symbol = getSymbol (event.xkey);
    if (symbol == XK_Escape)
        return isHeldDown;
    return isCommand (symbol) && (isHeldDown || isCommandPending);
}

// Notes whether the toolkit is about to carry out a command. After a typed character or Escape, the next command is another one.
void WindowKeys::willHandle (const XKeyEvent& press)
{
    const auto symbol = getSymbol (press);
    if (isCommand (symbol))
    {
        isCommandPending = true;
        juce::MessageManager::callAsync ([] { isCommandPending = false; });
    }
    else if (symbol == XK_Escape || typesCharacter (press))
        isCommandPending = false;
}

// The toolkit doesn't see a keyboard that comes back at once, or while the window still counts as minimised.
void WindowKeys::giveKeysToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
