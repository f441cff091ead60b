#include "platform/desktop_windows/WindowKeys.h"

#include <cstdlib>

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"

namespace juce { unsigned long juce_getCurrentFocusWindow (ComponentPeer* peer); }

namespace platform
{

static Window getFocused() { Window focused = 0; int unused = 0; XGetInputFocus (getDisplay(), &focused, &unused); return focused; }

// The X window that receives the keys for a window: a child window made for this if the window shows web pages, or else the window itself.
static Window findKeyReceiver (Window window)
{
    const Window childForKeys = juce::juce_getCurrentFocusWindow (findPeer (window));
    return childForKeys != 0 ? childForKeys : window;
}

// Whether a web page gets the keys that the user types for the window around it.
static bool doesPageGetKeys (Window window) { return findKeyReceiver (window) != window && getFocused() == window; }

static bool isOpenPopUp (Window window) { return findPeer (window) != nullptr && isPopUp (*findPeer (window)); }
static bool isOnWayland() { return std::getenv ("WAYLAND_DISPLAY") != nullptr; }
static bool hasWaylandMissedKeyboard() { return isOnWayland() && getActiveWindow() == Window { 0 }; }

// Gives the keyboard to a window, if the window takes keys. `time` is when the user asked for that, or CurrentTime.
// `revert` tells X11 who gets the keyboard when the window disappears.
void WindowKeys::giveFocus (Window window, int revert, Time time)
{
    const auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;
    const auto timeOfRequest = chooseTimeOfRequest (window, time);
    XSetInputFocus (getDisplay(), findKeyReceiver (window), revert, timeOfRequest);
}

// The time to name when asking X11 for the keyboard. X11 refuses if another window has got the keyboard since then. So
// no window takes the keyboard away from a program in which the user types by now.
Time WindowKeys::chooseTimeOfRequest (Window window, Time time)
{
    if (time != CurrentTime)
        lastFocusTime = time;

    // X11 never refuses CurrentTime, which the toolkit mostly names. So the toolkit would take the keyboard from a
    // window that is just opening. Only pop-ups may use CurrentTime, as the desktop never gives them the keyboard itself.
    const bool mustGetKeyboard = time == CurrentTime && isOpenPopUp (window);
    return mustGetKeyboard ? time : lastFocusTime;
}

// Passes on the keyboard of a call-out that closes. The window manager doesn't know that the call-out has it, and some would leave it to nobody.
void WindowKeys::giveFocusBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        giveFocus (opener, RevertToParent, lastPress);
}

// Makes the desktop notice which window has the keyboard: the keyboard goes to another window, and at once back.
static void moveKeyboardAwayAndBack (Window window, Window other)
{
    XSetInputFocus (getDisplay(), other, RevertToParent, CurrentTime);
    XSetInputFocus (getDisplay(), window, RevertToParent, CurrentTime);
}

// A call-out is a small window that pops up beside a button, for instance. X11 gives the keyboard to a call-out, but a
// desktop that uses Wayland may not notice that. This makes the desktop notice. `opener` is the window with the button.
void WindowKeys::ensureCallOutGetsKeys (Window opener)
{
    if (opener == 0 || ! hasWaylandMissedKeyboard())
        return;

    // Call-outs are pop-ups. If another window has the keyboard, nothing is to be done.
    const auto focusedWindow = getFocused();
    const bool isDone = focusedWindow == latestRefocusedCallOut;
    if (! isOpenPopUp (focusedWindow) || isDone)
        return;

    // Moving the keyboard leads to another call of this function. To prevent an endless loop, the keyboard is moved
    // only once for each call-out.
    latestRefocusedCallOut = focusedWindow;
    moveKeyboardAwayAndBack (focusedWindow, opener);
}

// Tells the former window that it has lost the keyboard to a new one, while the toolkit still knows which component had it.
void WindowKeys::tellFormerWindow (Window newWindow)
{
    const auto* newPeer = findPeer (newWindow);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    auto* formerPeer = focused != nullptr ? focused->getPeer() : nullptr;
    if (formerPeer != nullptr && newPeer != nullptr && formerPeer != newPeer)
        formerPeer->handleFocusLoss();
}

// The dialog that the user must answer before he can use this window, or null.
static juce::ComponentPeer* findDialogBlocking (juce::ComponentPeer& window)
{
    if (! window.getComponent().isCurrentlyBlockedByAnotherModalComponent())
        return nullptr;
    const auto* modal = juce::Component::getCurrentlyModalComponent();
    auto* dialog = modal != nullptr ? modal->getPeer() : nullptr;
    return dialog != nullptr && ! isPopUp (*dialog) ? dialog : nullptr;
}

// The window that the user was in last, if it belongs to this dialog, or else the dialog itself.
static juce::ComponentPeer& findWindowInUse (juce::ComponentPeer& dialog, Window lastUsedWindow)
{
    auto* lastUsedPeer = findPeer (lastUsedWindow);
    const bool belongsToDialog = lastUsedPeer != nullptr && belongsTo (lastUsedWindow, getWindow (dialog));
    return belongsToDialog ? *lastUsedPeer : dialog;
}

static bool hasUserGoneOn (const juce::ComponentPeer& window) { return ! window.isFocused(); }

// Lets the user type in a window that has got the keyboard. If he must answer a dialog first, the dialog gets the
// keyboard, or a window opened from the dialog if he was there last.
static void letUserTypeIn (juce::ComponentPeer& window, Window lastUsedWindow)
{
    auto* dialog = findDialogBlocking (window);
    if (dialog == nullptr)
        return WindowKeys::giveKeysToComponent (window);
    if (hasUserGoneOn (window))
        return;
    findWindowInUse (*dialog, lastUsedWindow).grabFocus();
}

static void callWhenToolkitIsDone (std::function<void()> action) { juce::MessageManager::callAsync (std::move (action)); }

// A window has got the keyboard. Makes sure that the user's keys arrive there, and not in a web page under the mouse.
// If he must answer a dialog first, the keys go to the dialog. But if he was in a window opened from that dialog before
// (`lastUsedWindow`), the keys go to this window.
void WindowKeys::keyboardArrived (Window window, Window lastUsedWindow)
{
    if (doesPageGetKeys (window))
        takeKeysFromPage (window);
    callWhenToolkitIsDone ([window, lastUsedWindow]
    {
        if (auto* peer = findPeer (window))
            letUserTypeIn (*peer, lastUsedWindow);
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

// A web page has appeared in a window. If the page gets the keys that the user types for the window, this gives the
// window its keys back.
void WindowKeys::pageShown (Window window)
{
    if (! doesPageGetKeys (window))
        return;
    takeKeysFromPage (window);

    // X11 refuses a request whose time is older than the moment when the window got the keyboard. Then a second request
    // names the present time.
    const bool hasFailed = doesPageGetKeys (window);
    if (hasFailed)
        takeKeysFromPageWithPresentTime (window);
}

// Takes a window's keys from a web page with the present time. X11 refuses an older time, such as lastFocusTime, if the
// window has got the keyboard since then: KWin gives it to an opening window once more, later than it tells.
void WindowKeys::takeKeysFromPageWithPresentTime (Window window)
{
    lastFocusTime = getServerTime();

    // While getServerTime() waited, the user may have gone to another window, which then keeps the keyboard.
    if (doesPageGetKeys (window))
        takeKeysFromPage (window);
}

static KeySym getSymbol (XKeyEvent key) { return XLookupKeysym (&key, 0); }
static bool isReturn (KeySym symbol) { return symbol == XK_Return || symbol == XK_KP_Enter; }
static bool isUserInText() { return dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent()) != nullptr; }

// Tells the toolkit which of the keys Shift, Ctrl and Alt are held. The toolkit doesn't notice when the user releases
// one of them in another window, as after Alt+Tab.
void WindowKeys::updateModifiers (const XKeyEvent& press)
{
    using Keys = juce::ModifierKeys;
    const int shift = (press.state & ShiftMask) != 0 ? Keys::shiftModifier : 0;
    const int ctrl = (press.state & ControlMask) != 0 ? Keys::ctrlModifier : 0;
    const int alt = (press.state & Mod1Mask) != 0 ? Keys::altModifier : 0;
    const auto mouseButtons = Keys::currentModifiers.withOnlyMouseButtons();

    // When Return or Escape ends a text, none of the three counts as held: somebody who types fast may still hold
    // Shift, and the toolkit ignores Return with Shift.
    const bool endsText = isUserInText() && (isReturn (getSymbol (press)) || getSymbol (press) == XK_Escape);
    Keys::currentModifiers = endsText ? mouseButtons : mouseButtons.withFlags (shift | ctrl | alt);
}

// Whether the input method gives back a key that it hasn't used. Such a key still bears the time when the user pressed
// it. So it isn't later than his latest key, as a new one would be, but as late or a few seconds earlier.
static bool isGivenBack (const XKeyEvent& key, const XKeyEvent& latestKeyOfUser)
{
    constexpr int32_t longestDelay = 5000;               // milliseconds
    const auto delay = static_cast<int32_t> (latestKeyOfUser.time - key.time);
    return delay >= 0 && delay < longestDelay;
}

// Whether a key comes from the input method, the program that makes Chinese characters of the user's keys, and not
// straight from the user.
static bool isFromInputMethod (const XKeyEvent& key, const XKeyEvent& latestKeyOfUser)
{
    const bool isFinishedText = key.keycode == 0;
    return isFinishedText || isGivenBack (key, latestKeyOfUser);
}

// Whether the Return key ends the text that the user is in, and doesn't start a new line.
static bool doesReturnEndText()
{
    const auto* editor = dynamic_cast<const juce::TextEditor*> (juce::Component::getCurrentlyFocusedComponent());
    return editor != nullptr && ! editor->getReturnKeyStartsNewLine();
}

// Whether a key carries out a command, such as pressing a button, deleting a row or ending a text, and writes nothing.
static bool isCommand (KeySym symbol)
{
    if (isUserInText())
        return isReturn (symbol) && doesReturnEndText();
    return isReturn (symbol) || symbol == XK_space || symbol == XK_Delete || symbol == XK_KP_Delete;
}

static bool typesCharacter (XKeyEvent press)
{
    char character = 0;
    return XLookupString (&press, &character, 1, nullptr, nullptr) == 1 && character > ' ';
}

// Notes a key that was pressed or released, and whether the user holds it down. A key that is held down is reported
// again and again, but mustn't carry out a command, such as pressing a button, more than once.
void WindowKeys::noteKey (const XKeyEvent& key)
{
    isHeldDown = false;
    auto& latestOfSameType = key.type == keyPress ? latestPress : latestRelease;

    // The input method, which makes Chinese characters, also sends keys. They don't show what the user holds down.
    if (isFromInputMethod (key, latestOfSameType))
        return;
    latestOfSameType = key;

    // While the user holds a key down, X11 reports again and again that the key was released, and then that it was
    // pressed in the same millisecond. No user is that quick. So at each of these presses, isHeldDown becomes true.
    isHeldDown = latestPress.keycode == latestRelease.keycode && latestPress.time == latestRelease.time;
}

// Whether a key would carry out a command again by mistake, because the user holds it down, or because the last command isn't done yet.
bool WindowKeys::repeatsCommand (const XEvent& event) const
{
    if (event.type != keyPress)
        return false;
    const auto symbol = getSymbol (event.xkey);
    if (isHeldDown)
        return isCommand (symbol) || symbol == XK_Escape;        // a held Escape would also close the question that it has opened
    return isCommandPending && isCommand (symbol);
}

// Whether a key shows that the user means the next command, and doesn't repeat the last one by mistake. Somebody may
// type Return, a letter, and Return again, faster than the toolkit works.
static bool separatesCommands (const XKeyEvent& press) { return getSymbol (press) == XK_Escape || typesCharacter (press); }

// The toolkit is about to handle a key. If that is Return on a button, for instance, the toolkit presses the button only
// after handling all keys that have come. A second Return among them would press the same button again, so it is
// ignored, unless the user types a letter or Escape in between.
void WindowKeys::willHandle (const XKeyEvent& press)
{
    if (isCommand (getSymbol (press)))
        rejectCommandsUntilToolkitIsDone();
    else if (separatesCommands (press))
        acceptNextCommand();
}

void WindowKeys::rejectCommandsUntilToolkitIsDone()
{
    isCommandPending = true;
    callWhenToolkitIsDone (&acceptNextCommand);
}

// Tells a window that it has the keyboard, if the toolkit has overlooked that.
void WindowKeys::giveKeysToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
