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

// Whether the window itself has the keyboard instead of its part for keys. X would then pass the keys on to the web page under the mouse.
static bool areKeysMisplaced (Window window)
{
    const auto partForKeys = findPartForKeys (window);
    return partForKeys != 0 && partForKeys != window && getFocused() == window;
}

// Gives a window the keyboard. The toolkit mostly names the time "now" (CurrentTime), which would take the keyboard from a window that is just
// opening. This names the latest known time instead: the server ignores it if that window has got the keyboard since.
void WindowKeys::giveFocus (Window window, int revert, Time time)
{
    auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;                                          // the toolkit gives the keys to each clicked window, even to one that ignores them

    if (time != CurrentTime)
        lastFocusTime = time;
    const auto partForKeys = findPartForKeys (window);
    const bool isForPopUp = peer != nullptr && isPopUp (*peer);                  // pop-ups get the keyboard "now"
    XSetInputFocus (getDisplay(), partForKeys != 0 ? partForKeys : window, revert, isForPopUp ? time : lastFocusTime);
}

// Passes on the keyboard of a call-out that closes. The window manager doesn't know that the call-out has it, and some would leave it to nobody.
void WindowKeys::giveFocusBack (Window callOut, Window opener)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        giveFocus (opener, RevertToParent, lastPress);
}

// On Wayland, the desktop may overlook that a call-out has taken the keyboard, and pass no keys on. So the call-out loses it and takes it again.
void WindowKeys::repeatFocusOfCallOut (Window opener)
{
    if (std::getenv ("WAYLAND_DISPLAY") == nullptr || opener == 0)
        return;
    if (getActiveWindow() != Window { 0 })               // the desktop knows which window has the keyboard
        return;

    const auto callOut = getFocused();
    const auto* peer = findPeer (callOut);
    if (peer == nullptr || ! isPopUp (*peer) || callOut == callOutWithRepeatedFocus)
        return;
    callOutWithRepeatedFocus = callOut;                  // each change of the keyboard calls this function again
    XSetInputFocus (getDisplay(), opener, RevertToParent, CurrentTime);
    XSetInputFocus (getDisplay(), callOut, RevertToParent, CurrentTime);
}

// Tells the window that had the keyboard before this one of the loss, so that it remembers which of its components had the keyboard.
void WindowKeys::tellFormerWindow (Window window)
{
    const auto* peer = findPeer (window);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    auto* former = focused != nullptr ? focused->getPeer() : nullptr;
    if (former != nullptr && peer != nullptr && former != peer)
        former->handleFocusLoss();
}

// Passes the keyboard on from a window that waits for a dialog: to the dialog, or to a window of it that was used last. False: there is no dialog.
static bool passToWaitingDialog (juce::ComponentPeer& window, Window lastUsed)
{
    if (! window.getComponent().isCurrentlyBlockedByAnotherModalComponent() || ! window.isFocused())
        return false;
    auto* dialog = juce::Component::getCurrentlyModalComponent()->getPeer();
    if (dialog == nullptr || isPopUp (*dialog))
        return false;

    auto* lastUsedPeer = findPeer (lastUsed);
    const bool wasUserInDialog = lastUsedPeer != nullptr && belongsTo (lastUsed, getWindow (*dialog));
    if (wasUserInDialog)
        lastUsedPeer->grabFocus();
    else
        dialog->grabFocus();
    return true;
}

// This window has got the keyboard. Once the toolkit knows it, too, one of the window's components gets the keys, or a dialog that blocks it.
void WindowKeys::keyboardArrived (Window window, Window lastUsed)
{
    if (areKeysMisplaced (window))
        giveFocus (window, RevertToParent, CurrentTime);
    juce::MessageManager::callAsync ([window, lastUsed]
    {
        if (auto* peer = findPeer (window); peer != nullptr && ! passToWaitingDialog (*peer, lastUsed))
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

// A web page has appeared in this window. So the window's keys have to go to a part of it where they don't reach the page. The server drops the first
// request if KWin has given the window the keyboard once more in the meantime. The second request has the server's present time, and counts.
void WindowKeys::pageShown (Window window)
{
    if (! areKeysMisplaced (window))
        return;
    giveFocus (window, RevertToParent, CurrentTime);
    if (! areKeysMisplaced (window))
        return;

    lastFocusTime = getServerTime();
    if (areKeysMisplaced (window))
        giveFocus (window, RevertToParent, CurrentTime);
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

// An input method gives back the keys that it doesn't need: they come a second time, perhaps after later ones.
static bool isGivenBack (const XKeyEvent& event, const XKeyEvent& latest)
{
    constexpr uint32_t longestWait = 5000;               // milliseconds
    return static_cast<uint32_t> (latest.time - event.time) < longestWait;       // a newer key gives less than 0, which is a huge number here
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

// Whether the server repeats a key that the user holds down: it releases and presses the key again at the same time.
bool WindowKeys::isRepeat (const XKeyEvent& key)
{
    auto& latest = key.type == keyPress ? latestPress : latestRelease;
    if (isGivenBack (key, latest))
        return false;
    latest = key;
    return latestPress.keycode == latestRelease.keycode && latestPress.time == latestRelease.time;
}

// Whether the toolkit must not see a key press, because the key has done its work: Return and Space press a button once, however long the user holds
// them, Escape closes one thing, and Delete takes one thing away. Otherwise the key would also answer the question that its first press has brought.
bool WindowKeys::shouldIgnore (const XEvent& event)
{
    const bool isKey = (event.type == keyPress || event.type == keyRelease) && event.xkey.keycode != 0;          // 0: text of the input method
    if (! isKey)
        return false;
    const bool isHeldDown = isRepeat (event.xkey);
    if (event.type == keyRelease)
        return false;

    auto press = event.xkey;
    const auto symbol = XLookupKeysym (&press, 0);
    const bool isCommandKey = isCommand (symbol);
    if (! isCommandKey && symbol != XK_Escape)
    {
        if (typesCharacter (press))
            isCommandPending = false;                    // the next Return is for what is typed now
        return false;
    }
    if (isHeldDown || (isCommandKey && isCommandPending))
        return true;

    // The toolkit presses its buttons only after all keys that have come. Until then, another key would press the same button.
    isCommandPending = isCommandKey;
    juce::MessageManager::callAsync ([] { isCommandPending = false; });
    return false;
}

// The toolkit doesn't see a keyboard that comes back at once, or while the window still counts as minimised.
void WindowKeys::giveKeysToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
