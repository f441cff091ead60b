#include "platform/desktop_windows/WindowKeys.h"

#include <cstdlib>

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"

namespace juce
{
unsigned long juce_getCurrentFocusWindow (ComponentPeer* peer);                  // where its keys belong; 0: it holds no web page
}

namespace platform
{

// The toolkit gives a window the keyboard, mostly with the time "now" (CurrentTime). That would take the keyboard from a window that is just
// opening, which gets it from the window manager with the earlier time of the click. The server drops what is older than its last change: so in
// place of "now", this sends the last time that was given. Only call-outs and menus, which the window manager leaves alone, get it at once.
void WindowKeys::give (Window window, int revert, Time time)
{
    auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;                                          // the toolkit gives the keys to each clicked window, even to one that ignores them

    if (time != CurrentTime)
        lastGiven = time;
    const bool isCallOut = peer != nullptr && ! isManagedByDesktop (*peer);
    const auto partForKeys = peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0;
    XSetInputFocus (getDisplay(), partForKeys != 0 ? partForKeys : window, revert, isCallOut ? time : lastGiven);
}

// A call-out that has the keyboard is about to close. The window manager doesn't know that the call-out has it, and some would leave it to nobody
// afterwards. With the time of the key or click that closes the call-out, this takes it from no window that is opening.
void WindowKeys::giveBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        give (opener, RevertToParent, lastPress);
}

// On Wayland, the desktop passes keys on only while it knows which window has them. It often overlooks that a call-out takes the keyboard
// while it opens, and then names no window as the active one. It hears of changes alone: so the keyboard goes back to the opener, and to the
// call-out again.
void WindowKeys::giveToOverlookedCallOut (Window opener)
{
    if (std::getenv ("WAYLAND_DISPLAY") == nullptr || opener == 0)
        return;
    const auto active = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_ACTIVE_WINDOW", XA_WINDOW);
    const bool isNoneActive = ! active.empty() && active[0] == 0;
    if (! isNoneActive)
        return;

    Window callOut = 0;
    int revert = 0;
    XGetInputFocus (getDisplay(), &callOut, &revert);
    const auto* peer = findPeer (callOut);
    if (peer == nullptr || isManagedByDesktop (*peer) || callOut == helpedCallOut)
        return;
    helpedCallOut = callOut;                             // only once, or it might never end
    XSetInputFocus (getDisplay(), opener, revert, CurrentTime);
    XSetInputFocus (getDisplay(), callOut, revert, CurrentTime);
}

// A window remembers which of its components had the keyboard when it is told of the loss. That is too late once the next window has
// given the keyboard to a component of its own, so the former one is told here.
void WindowKeys::tellFormerWindow (Window window)
{
    const auto* peer = findPeer (window);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    auto* former = focused != nullptr ? focused->getPeer() : nullptr;
    if (former != nullptr && peer != nullptr && former != peer)
        former->handleFocusLoss();
}

// A window has got the keyboard while a dialog waits for an answer and blocks it: a busy window manager may do so only after the dialog that a
// click opens is there. So the dialog gets the keyboard; or the window that was used last, if that belongs to the dialog: when all windows were
// minimised and come back, their user goes on where he was. False: nothing blocks the window.
static bool passToWaitingDialog (juce::ComponentPeer& window, Window lastUsed)
{
    if (! window.getComponent().isCurrentlyBlockedByAnotherModalComponent() || ! window.isFocused())
        return false;
    auto* dialog = juce::Component::getCurrentlyModalComponent()->getPeer();
    if (dialog == nullptr || ! isManagedByDesktop (*dialog))
        return false;
    auto* lastUsedPeer = findPeer (lastUsed);
    const bool wasInDialog = lastUsedPeer != nullptr && belongsTo (lastUsed, getWindow (*dialog));
    (wasInDialog ? lastUsedPeer : dialog)->grabFocus();
    return true;
}

// The window manager has given this window the keyboard. Once the toolkit knows it, too, one of the window's components gets the keys, or the dialog
// that the window waits for.
void WindowKeys::keyboardArrived (Window window, Window lastUsed)
{
    moveToPartForKeys (window);
    juce::MessageManager::callAsync ([window, lastUsed]
    {
        if (auto* peer = findPeer (window); peer != nullptr && ! passToWaitingDialog (*peer, lastUsed))
            passToComponent (*peer);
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

// A web page has appeared in this window and is to get its keys. KWin gives a window that opens or comes back the keyboard a second time, later
// than it tells: the server then drops the first request as older than that. The second one has the server's present time, and counts. By now the
// window is there, so it takes the keyboard from no other.
void WindowKeys::pageShown (Window window)
{
    if (moveToPartForKeys (window))
        return;
    lastGiven = getServerTime();
    moveToPartForKeys (window);
}

static Window getFocused()
{
    Window focused = 0;
    int revert = 0;
    XGetInputFocus (getDisplay(), &focused, &revert);
    return focused;
}

// X passes the keys of a window on to the web page under the mouse. So in a window with pages, the keyboard goes to a part that the toolkit has for
// keys alone. False: it is still with the window itself, because the server has dropped the request.
bool WindowKeys::moveToPartForKeys (Window window)
{
    auto* peer = findPeer (window);
    const auto partForKeys = peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0;
    if (partForKeys == 0 || partForKeys == window || getFocused() != window)
        return true;
    give (window, RevertToParent, CurrentTime);
    return getFocused() != window;
}

// The toolkit only counts presses and releases. A key that was released in another window, after Alt+Tab for instance, would stay down
// and make shortcuts of all that is typed, until the mouse moves.
void WindowKeys::readModifiers (const XKeyEvent& press)
{
    using Keys = juce::ModifierKeys;
    const auto flag = [&press] (unsigned mask, int modifier) { return (press.state & mask) != 0 ? modifier : 0; };
    const int held = flag (ShiftMask, Keys::shiftModifier) | flag (ControlMask, Keys::ctrlModifier) | flag (Mod1Mask, Keys::altModifier);

    // In a text, Return and Escape mean the same with all of them: a quick hand still holds Shift after a capital letter, and Ctrl after Ctrl+V.
    auto key = press;
    const auto symbol = XLookupKeysym (&key, 0);
    const bool endsText = (symbol == XK_Return || symbol == XK_KP_Enter || symbol == XK_Escape)
                       && dynamic_cast<const juce::TextInputTarget*> (juce::Component::getCurrentlyFocusedComponent()) != nullptr;
    Keys::currentModifiers = Keys::currentModifiers.withOnlyMouseButtons().withFlags (endsText ? 0 : held);
}

// An input method gives back the keys that it doesn't need: they come a second time, perhaps after later ones.
static bool isGivenBack (const XKeyEvent& event, const XKeyEvent& latest)
{
    constexpr uint32_t longestWait = 5000;               // milliseconds
    return static_cast<uint32_t> (latest.time - event.time) < longestWait;       // a newer key gives less than 0, which is a huge number here
}

// Return, Space and Delete press buttons or do something to a list, where they aren't text.
static bool pressesButton (KeySym symbol)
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

// True for a press that mustn't count, because the same key has done its work: Return and Space press a button once, however long they are held,
// and Escape closes one thing. Otherwise they would also answer the question that the first press brings. Delete takes one thing away, not the
// whole list.
bool WindowKeys::isPressedAlready (const XEvent& event)
{
    const bool isKey = (event.type == keyPress || event.type == keyRelease) && event.xkey.keycode != 0;          // 0: text of the input method
    if (! isKey)
        return false;
    auto& latest = event.type == keyPress ? latestPress : latestRelease;
    const bool isSecondTime = isGivenBack (event.xkey, latest);
    if (! isSecondTime)
        latest = event.xkey;
    if (event.type == keyRelease)
        return false;

    auto press = event.xkey;
    const auto symbol = XLookupKeysym (&press, 0);
    const bool isForButton = pressesButton (symbol);
    if (! isForButton && symbol != XK_Escape)
    {
        if (typesCharacter (press))
            isButtonPressed = false;                     // the next Return is for what is typed now
        return false;
    }

    // The server repeats a held key by releasing and pressing it at the same time. And the toolkit presses its buttons only after all
    // keys that have come: two keys would press the same button.
    const bool isHeld = ! isSecondTime && press.keycode == latestRelease.keycode && press.time == latestRelease.time;
    if (isHeld || (isForButton && isButtonPressed))
        return true;
    isButtonPressed = isForButton;
    juce::MessageManager::callAsync ([] { isButtonPressed = false; });
    return false;
}

// The toolkit doesn't see a keyboard that comes back at once, or while the window still counts as minimised.
void WindowKeys::passToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
