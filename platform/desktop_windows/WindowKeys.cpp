#include "platform/desktop_windows/WindowKeys.h"

#include "platform/desktop_windows/WindowManager.h"

namespace juce
{
unsigned long juce_getCurrentFocusWindow (ComponentPeer* peer);                  // where its keys belong; 0: it holds no web page
}

namespace platform
{

// A change "now" would defeat the window manager: the server drops what is older than the last change, and the keyboard of a window
// that is just opening comes with the time of the click. So this is never newer than what the manager told; call-outs and menus,
// which it leaves alone, take it at once.
void WindowKeys::give (Window window, int revert, Time time)
{
    auto* peer = findPeer (window);
    if (peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowIgnoresKeyPresses) != 0)
        return;                                          // the toolkit gives them to each window that is clicked, wanted or not
    const auto keys = peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0;
    if (time != CurrentTime)
        latest = time;
    else if (peer == nullptr || isManaged (*peer))
        time = latest;
    XSetInputFocus (getDisplay(), keys != 0 ? keys : window, revert, time);
}

// A window remembers who had its keyboard when it hears that it has lost it, which is too late when the next one has named a new owner
// at once.
void WindowKeys::foundIn (Window window)
{
    const auto* peer = findPeer (window);
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    if (auto* former = focused != nullptr ? focused->getPeer() : nullptr; former != nullptr && peer != nullptr && former != peer)
        former->handleFocusLoss();
}

void WindowKeys::arrived (Window window)
{
    keepFromPages (window);
    juce::MessageManager::callAsync ([window]
    {
        auto* peer = findPeer (window);
        if (peer == nullptr)
            return;
        // A busy window manager may carry out the click that opened a dialog only when the dialog is there.
        if (const auto* dialog = juce::Component::getCurrentlyModalComponent(); peer->getComponent().isCurrentlyBlockedByAnotherModalComponent() && peer->isFocused())
            if (auto* waiting = dialog->getPeer(); waiting != nullptr && isManaged (*waiting))
                return waiting->grabFocus();
        pass (*peer);
    });
}

void WindowKeys::keepFromPages (Window window)
{
    auto* peer = findPeer (window);
    if (const auto keys = peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0; keys == 0 || keys == window)
        return;
    Window focused = 0;
    int revert = 0;
    XGetInputFocus (getDisplay(), &focused, &revert);
    if (focused == window)
        give (window, RevertToParent, CurrentTime);
}

// It doesn't see a keyboard that comes back at once, or while the window still counts as minimised.
void WindowKeys::pass (juce::ComponentPeer& peer)
{
    if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
        peer.handleFocusGain();
}

}
