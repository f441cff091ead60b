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

// Gives the keyboard to a window. X refuses if another window has got the keyboard after `time`. With CurrentTime, X never refuses.
void WindowKeys::giveFocus (Window window, int revert, Time time)
{
    const auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;
    if (time != CurrentTime)
        lastFocusTime = time;
    else if (! isOpenPopUp (window))                     // menus and call-outs get the keyboard in any case
        time = lastFocusTime;                            // X refuses if another window has got the keyboard since then
    XSetInputFocus (getDisplay(), findKeyReceiver (window), revert, time);
}

// Passes on the keyboard of a call-out that closes. The window manager doesn't know that the call-out has it, and some would leave it to nobody.
void WindowKeys::giveFocusBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        giveFocus (opener, RevertToParent, lastPress);
}

// A Wayland desktop may miss that a call-out has got the keyboard. Then this gives it to the call-out's opener, and at once to the call-out again.
void WindowKeys::ensureCallOutGetsKeys (Window opener)
{
    if (opener == 0 || ! isOnWayland() || ! doesDesktopMissFocus())
        return;
    const auto callOut = getFocused();
    if (! isOpenPopUp (callOut) || callOut == latestRefocusedCallOut)
        return;
    latestRefocusedCallOut = callOut;                    // only once for each call-out: the next two lines make the program call this function again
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

// A window has got the keyboard. If a dialog must be answered first, the keyboard goes on to the dialog, or to a window opened from the dialog.
static void passKeyboardOn (juce::ComponentPeer& window, Window lastUsedWindow)
{
    auto* blockingDialog = window.getComponent().isCurrentlyBlockedByAnotherModalComponent() ? findWaitingDialog() : nullptr;
    if (blockingDialog == nullptr)
        WindowKeys::giveKeysToComponent (window);
    else if (window.isFocused())                         // the user may have gone on to another window by now
        findWindowInUse (*blockingDialog, lastUsedWindow).grabFocus();
}

static void callWhenToolkitIsDone (std::function<void()> action) { juce::MessageManager::callAsync (std::move (action)); }

// A window has got the keyboard. A web page in the window must not take it. If a dialog must be answered first, the keyboard goes on to the dialog.
void WindowKeys::keyboardArrived (Window window, Window lastUsedWindow)
{
    if (doesPageGetKeys (window))
        takeKeysFromPage (window);
    callWhenToolkitIsDone ([window, lastUsedWindow]
    {
        if (auto* peer = findPeer (window))
            passKeyboardOn (*peer, lastUsedWindow);      // if a dialog must be answered: to it, or to lastUsedWindow if opened from the dialog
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
    takeKeysFromPage (window);                           // X ignores this if the page has got the keys after lastFocusTime
    if (! doesPageGetKeys (window))
        return;
    lastFocusTime = getServerTime();                     // the present time, with which X accepts the second try
    if (doesPageGetKeys (window))                        // another window may have got the keys while getServerTime() waited
        takeKeysFromPage (window);
}

static KeySym getSymbol (XKeyEvent key) { return XLookupKeysym (&key, 0); }
static bool isReturn (KeySym symbol) { return symbol == XK_Return || symbol == XK_KP_Enter; }
static bool isUserInText() { return dynamic_cast<juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent()) != nullptr; }

// Tells the toolkit which of Shift, Ctrl and Alt are held, because it misses the release of a key in another window, as after Alt+Tab.
// When Return or Escape ends a text, none counts as held: a fast typist may still hold Shift, and the toolkit ignores Return with Shift.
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

// Whether a key comes from the input method: a text, which has no key code, or a key that it hasn't used and gives back with its old time.
static bool isFromInputMethod (const XKeyEvent& key, const XKeyEvent& latestKeyOfUser)
{
    constexpr int32_t greatestAge = 5000;                // milliseconds; the input method gives keys back sooner
    const auto age = static_cast<int32_t> (latestKeyOfUser.time - key.time);     // negative: the user has pressed or released the key just now
    const bool isText = key.keycode == 0, isGivenBack = age >= 0 && age < greatestAge;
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

// Notes a key that was pressed or released, and whether the user holds it down.
void WindowKeys::noteKey (const XKeyEvent& key)
{
    isHeldDown = false;
    auto& latest = key.type == keyPress ? latestPress : latestRelease;
    if (isFromInputMethod (key, latest))                 // such a key has an old time, and doesn't show what the user holds down
        return;
    latest = key;
    // X reports a held key again and again as released and pressed at the same moment. A first press has another time than the last release.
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

// Notes whether the toolkit is about to carry out a command, such as pressing a button. Until that is done, repeatsCommand() rejects further ones.
void WindowKeys::willHandle (const XKeyEvent& press)
{
    const auto symbol = getSymbol (press);
    if (isCommand (symbol))
    {
        isCommandPending = true;
        callWhenToolkitIsDone ([] { isCommandPending = false; });
    }
    else if (symbol == XK_Escape || typesCharacter (press))
        isCommandPending = false;                        // the user has done something else, so the next command is no mistake
}

// Tells a window that it has the keyboard, if the toolkit has overlooked that.
void WindowKeys::giveKeysToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
