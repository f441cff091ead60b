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
static bool doesDesktopMissFocus() { return getActiveWindow() == Window { 0 }; }

// Gives the keyboard to a window, if the window takes keys. `time` is when the user asked for that: if another window
// has got the keyboard since then, X11 refuses. With CurrentTime instead of a real time, X11 never refuses.
void WindowKeys::giveFocus (Window window, int revert, Time time)
{
    const auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;

    // With CurrentTime, a window could take the keyboard away from another program in which the user types by now. So
    // the time of the last request replaces CurrentTime. Only a menu or another pop-up must get the keyboard in any
    // case, as the desktop's window manager never gives it to a pop-up.
    if (time != CurrentTime)
        lastFocusTime = time;
    else if (! isOpenPopUp (window))
        time = lastFocusTime;

    // `revert` tells X11 who gets the keyboard when the window disappears.
    XSetInputFocus (getDisplay(), findKeyReceiver (window), revert, time);
}

// Passes on the keyboard of a call-out that closes. The window manager doesn't know that the call-out has it, and some would leave it to nobody.
void WindowKeys::giveFocusBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        giveFocus (opener, RevertToParent, lastPress);
}

// A call-out is a small window that pops up beside a button, for instance. When a call-out gets the keyboard, a desktop
// that uses Wayland may not notice. The desktop does notice if the keyboard goes to another window and back, so this
// gives the keyboard to `opener`, the window with the button, and at once to the call-out again.
void WindowKeys::ensureCallOutGetsKeys (Window opener)
{
    if (opener == 0 || ! isOnWayland() || ! doesDesktopMissFocus())
        return;

    // Each change of the keyboard makes the program call this function again. So each call-out is handled only once.
    const auto callOut = getFocused();
    if (! isOpenPopUp (callOut) || callOut == latestRefocusedCallOut)
        return;
    latestRefocusedCallOut = callOut;
    XSetInputFocus (getDisplay(), opener, RevertToParent, CurrentTime);
    XSetInputFocus (getDisplay(), callOut, RevertToParent, CurrentTime);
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

// The dialog that waits for the user's answer, or null.
static juce::ComponentPeer* findWaitingDialog()
{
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

// A window has got the keyboard. But if the user must answer a dialog first, the keyboard goes on to the dialog, or to
// a window opened from the dialog if he was there last.
static void passKeyboardOn (juce::ComponentPeer& window, Window lastUsedWindow)
{
    auto* blockingDialog = window.getComponent().isCurrentlyBlockedByAnotherModalComponent() ? findWaitingDialog() : nullptr;
    if (blockingDialog == nullptr)
        return WindowKeys::giveKeysToComponent (window);

    // If the user has already gone on to another window, the keyboard stays there.
    if (window.isFocused())
        findWindowInUse (*blockingDialog, lastUsedWindow).grabFocus();
}

static void callWhenToolkitIsDone (std::function<void()> action) { juce::MessageManager::callAsync (std::move (action)); }

// A window has got the keyboard. This makes sure that the keys go where the user expects them. `lastUsedWindow` is the
// window of this program in which he was last.
void WindowKeys::keyboardArrived (Window window, Window lastUsedWindow)
{
    // If the mouse is over a web page in the window, X11 would give the keys to the page.
    if (doesPageGetKeys (window))
        takeKeysFromPage (window);

    // If the user must answer a dialog before he can use this window, the dialog gets the keyboard instead.
    callWhenToolkitIsDone ([window, lastUsedWindow]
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

// A web page has appeared in a window. If the mouse is over the page, X11 gives the page the keys that the user types
// for the window. This takes the keys from the page, and gives them to the window again.
void WindowKeys::pageShown (Window window)
{
    if (! doesPageGetKeys (window))
        return;

    // takeKeysFromPage() asks X11 with an old time, lastFocusTime. If the page has got the keys later, X11 refuses.
    takeKeysFromPage (window);
    if (! doesPageGetKeys (window))
        return;

    // With the present time, X11 accepts the same request. But while getServerTime() waits for the time, the user may
    // go to another window, which then keeps the keys.
    lastFocusTime = getServerTime();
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

// The input method is the program that makes Chinese characters of the user's keys. Returns whether a key comes from
// there, and not straight from the user: it brings finished text, or the input method hasn't used it and gives it back.
static bool isFromInputMethod (const XKeyEvent& key, const XKeyEvent& latestKeyOfUser)
{
    // Finished text comes as a key without a key code.
    const bool isText = key.keycode == 0;

    // Each key bears the time when the user pressed it. A new key is later than his last one, latestKeyOfUser. A key
    // that the input method gives back isn't new, so it is as late as his last one, or up to a few seconds earlier.
    constexpr int32_t longestDelay = 5000;
    const auto millisecondsEarlier = static_cast<int32_t> (latestKeyOfUser.time - key.time);
    const bool isGivenBack = millisecondsEarlier >= 0 && millisecondsEarlier < longestDelay;
    return isText || isGivenBack;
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

// The toolkit is about to handle a key. If this carries out a command, such as pressing a button, the command is
// pending until the toolkit is done. Meanwhile, repeatsCommand() rejects further commands.
void WindowKeys::willHandle (const XKeyEvent& press)
{
    const auto key = getSymbol (press);
    if (isCommand (key))
    {
        isCommandPending = true;
        callWhenToolkitIsDone ([] { isCommandPending = false; });
        return;
    }

    // Somebody may type faster than the toolkit works: Return, a letter, and Return again. The letter shows that the
    // second Return isn't the first one pressed twice by mistake. So repeatsCommand() must accept both.
    if (key == XK_Escape || typesCharacter (press))
        isCommandPending = false;
}

// Tells a window that it has the keyboard, if the toolkit has overlooked that.
void WindowKeys::giveKeysToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
