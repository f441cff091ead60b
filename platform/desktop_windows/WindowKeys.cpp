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

// When a window opens, the window manager gives it the keyboard with the time of the click, and the server drops what is older than the
// last change. So in place of CurrentTime, which means now, this uses the time that was given last. Only call-outs and menus, which the
// manager leaves alone, take the keyboard at once.
void WindowKeys::give (Window window, int revert, Time time)
{
    auto* peer = findPeer (window);
    if (peer != nullptr && ! takesKeys (*peer))
        return;                                          // the toolkit gives the keys to each clicked window, even to one that ignores them
    const auto partForKeys = peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0;
    if (time != CurrentTime)
        lastGiven = time;
    else if (peer == nullptr || isManaged (*peer))
        time = lastGiven;
    XSetInputFocus (getDisplay(), partForKeys != 0 ? partForKeys : window, revert, time);
}

// The window manager doesn't know that the call-out has the keyboard, and some leave it to nobody afterwards. With the time of the key or
// click that closes the call-out, this takes it from no window that is opening.
void WindowKeys::giveBack (Window callOut, Window window)
{
    if (juce::XWindowSystem::getInstance()->isFocused (callOut))
        give (window, RevertToParent, lastPress);
}

// On Wayland, the desktop passes keys on only while it knows which window has them. It often overlooks that a call-out takes the keyboard
// while it opens, and then names no window as the active one.
void WindowKeys::giveToOverlookedCallOut (Window opener)
{
    if (std::getenv ("WAYLAND_DISPLAY") == nullptr || opener == 0)
        return;
    if (const auto active = getNumbers (DefaultRootWindow (getDisplay()), "_NET_ACTIVE_WINDOW", XA_WINDOW); active.empty() || active[0] != 0)
        return;
    Window callOut = 0;
    int revert = 0;
    XGetInputFocus (getDisplay(), &callOut, &revert);
    const auto* peer = findPeer (callOut);
    if (peer == nullptr || isManaged (*peer) || std::exchange (givenAnew, callOut) == callOut)
        return;
    for (const auto next : { opener, callOut })          // the desktop hears of changes alone
        XSetInputFocus (getDisplay(), next, revert, CurrentTime);
}

// A window remembers which of its components had the keyboard when it is told of the loss. That is too late once the next window has
// given the keyboard to a component of its own, so the former one is told here.
void WindowKeys::tellFormer (Window window)
{
    const auto* peer = findPeer (window);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    if (auto* former = focused != nullptr ? focused->getPeer() : nullptr; former != nullptr && peer != nullptr && former != peer)
        former->handleFocusLoss();
}

void WindowKeys::arrived (Window window, Window lastUsed)
{
    keepFromPages (window);
    juce::MessageManager::callAsync ([window, lastUsed]
    {
        auto* peer = findPeer (window);
        if (peer == nullptr)
            return;
        // A busy window manager may give the clicked window the keyboard only after the dialog that the click opens is there. And when all windows
        // were minimised and came back in a busy moment, their user goes on where he was: perhaps in one that belongs to the dialog.
        if (peer->getComponent().isCurrentlyBlockedByAnotherModalComponent() && peer->isFocused())
            if (auto* waiting = juce::Component::getCurrentlyModalComponent()->getPeer(); waiting != nullptr && isManaged (*waiting))
            {
                auto* used = findPeer (lastUsed);
                return (used != nullptr && belongsTo (lastUsed, getWindow (*waiting)) ? used : waiting)->grabFocus();
            }
        passToComponent (*peer);
    });
}

static Window getFocused()
{
    Window focused = 0;
    int revert = 0;
    XGetInputFocus (getDisplay(), &focused, &revert);
    return focused;
}

static Time getServerTime()                              // the server tells it with an event only
{
    static const Window clock = XCreateSimpleWindow (getDisplay(), DefaultRootWindow (getDisplay()), 0, 0, 1, 1, 0, 0, 0);
    XSelectInput (getDisplay(), clock, PropertyChangeMask);
    XChangeProperty (getDisplay(), clock, XA_WM_NAME, XA_STRING, 8, PropModeAppend, nullptr, 0);
    XEvent change;
    XWindowEvent (getDisplay(), clock, PropertyChangeMask, &change);
    return change.xproperty.time;
}

// KWin gives a window that opens or comes back the keyboard once more, later than it tells, so the server drops what the page has asked
// for until then. By now the window is there, and its page takes the keyboard from no other.
void WindowKeys::pageShown (Window window)
{
    if (keepFromPages (window))
        return;
    lastGiven = getServerTime();
    keepFromPages (window);
}

// False: the server has dropped it.
bool WindowKeys::keepFromPages (Window window)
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

// Return and Space press buttons, where they aren't text. They do so once, however long they are held, and Escape closes one thing:
// otherwise they would answer the question, too, that the first press brings. Delete takes one thing away, not the whole list.
bool WindowKeys::isPressedAlready (const XEvent& event)
{
    if ((event.type != keyPress && event.type != keyRelease) || event.xkey.keycode == 0)        // 0: text of the input method
        return false;

    // An input method gives back the keys that it doesn't need: they come here a second time, perhaps after later ones.
    constexpr uint32_t longestWait = 5000;               // milliseconds
    auto& last = event.type == keyPress ? latestPress : latestRelease;
    const bool isGivenBack = static_cast<uint32_t> (last.time - event.xkey.time) < longestWait;
    if (! isGivenBack)
        last = event.xkey;
    if (event.type == keyRelease)
        return false;

    auto key = event.xkey;
    const auto symbol = XLookupKeysym (&key, 0);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    const auto* editor = dynamic_cast<const juce::TextEditor*> (focused);
    const bool isText = dynamic_cast<const juce::TextInputTarget*> (focused) != nullptr;
    const bool hasOneLine = editor != nullptr && ! editor->getReturnKeyStartsNewLine();
    const bool isReturn = symbol == XK_Return || symbol == XK_KP_Enter;
    const bool isSpaceOrDelete = symbol == XK_space || symbol == XK_Delete || symbol == XK_KP_Delete;
    const bool presses = (isSpaceOrDelete && ! isText) || (isReturn && (! isText || hasOneLine));
    if (! presses && symbol != XK_Escape)
    {
        char character = 0;
        if (XLookupString (&key, &character, 1, nullptr, nullptr) == 1 && character > ' ')
            isPressing = false;                          // the next Return is for what is typed now
        return false;
    }

    // The server repeats a held key by releasing and pressing it at the same time. And the toolkit presses its buttons only after all
    // keys that have come: two keys would press the same button.
    const bool isHeld = ! isGivenBack && key.keycode == latestRelease.keycode && key.time == latestRelease.time;
    if (isHeld || (presses && isPressing))
        return true;
    isPressing = presses;
    juce::MessageManager::callAsync ([] { isPressing = false; });
    return false;
}

// The toolkit doesn't see a keyboard that comes back at once, or while the window still counts as minimised.
void WindowKeys::passToComponent (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
