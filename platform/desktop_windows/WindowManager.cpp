#include "platform/desktop_windows/WindowManager.h"

#include <algorithm>

namespace juce { ComponentPeer* getPeerFor (Window window); }

namespace platform
{

namespace
{
constexpr auto lastPressProperty = "_NET_WM_USER_TIME";

Atom getAtom (const char* name) { return XInternAtom (getDisplay(), name, False); }

bool hasAtom (Window window, const char* property, const char* atom)
{
    const auto atoms = getWindowProperty (window, property, XA_ATOM);
    return std::find (atoms.begin(), atoms.end(), getAtom (atom)) != atoms.end();
}

// Sends the window manager a request about a window, with up to five numbers.
void askWindowManager (Window window, const char* request, std::initializer_list<unsigned long> numbers)
{
    constexpr long toWindowManager = SubstructureRedirectMask | SubstructureNotifyMask;
    XEvent event {};
    event.xclient = { .type = ClientMessage, .window = window, .message_type = getAtom (request), .format = 32 };
    std::ranges::copy (numbers, event.xclient.data.l);
    XSendEvent (getDisplay(), DefaultRootWindow (getDisplay()), False, toWindowManager, &event);
}

// Adds states to those that the window manager reads when it opens a window, or removes them.
void changeStatesForOpening (Window window, bool isAdded, const std::vector<Atom>& changedStates)
{
    auto states = getWindowProperty (window, "_NET_WM_STATE", XA_ATOM);
    for (const Atom state : changedStates)
        std::erase (states, state);
    if (isAdded)
        states.insert (states.end(), changedStates.begin(), changedStates.end());
    setWindowProperty (window, "_NET_WM_STATE", XA_ATOM, states);
}

// Adds one or two states to a window, "always on top" for instance, or removes them.
void changeStates (Window window, bool isAdded, const std::vector<Atom>& states)
{
    constexpr unsigned long removal = 0, addition = 1, fromProgram = 1;
    const Atom secondState = states.size() > 1 ? states[1] : 0;
    askWindowManager (window, "_NET_WM_STATE", { isAdded ? addition : removal, states[0], secondState, fromProgram });
    const bool isClosed = getMapState (window) == IsUnmapped && ! isMinimised (window);
    if (isClosed)                                        // the window manager ignores requests about closed windows
        changeStatesForOpening (window, isAdded, states);
}

// Tells the window manager whether a window is a dialog: some keep only dialogs above a maximised owner. GNOME doesn't
// maximise dialogs, so a window that can be maximised is none.
void setWindowType (Window window, bool hasOwner)
{
    const auto* peer = findPeer (window);
    const bool canBeMaximised = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    const bool isDialog = hasOwner && ! canBeMaximised;
    setWindowProperty (window, "_NET_WM_WINDOW_TYPE", XA_ATOM, { getAtom (isDialog ? "_NET_WM_WINDOW_TYPE_DIALOG" : "_NET_WM_WINDOW_TYPE_NORMAL") });
}

// Whether a window is, or belongs to, a main window that the user keeps above other programs. A dialog without an owner
// would cover the program that is in use.
bool shouldStayOnTop (Window window)
{
    const auto owner = getOwner (window);
    if (owner != 0)
        return shouldStayOnTop (owner);
    auto* peer = findPeer (window);
    const bool isMainWindow = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowHasMinimiseButton) != 0;
    return isMainWindow && peer->getComponent().isAlwaysOnTop();
}
}

// Reads the numbers that a property of a window holds: none if the window hasn't got this property.
std::vector<unsigned long> getWindowProperty (Window window, const char* property, Atom type)
{
    constexpr long mostNumbers = 1000;
    Atom foundType = 0;
    int format = 0;
    unsigned long count = 0, unreadBytes = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty (getDisplay(), window, getAtom (property), 0, mostNumbers, False, type, &foundType, &format, &count, &unreadBytes, &data);
    if (data == nullptr)
        return {};
    const auto* firstNumber = reinterpret_cast<const unsigned long*> (data);
    std::vector<unsigned long> numbers (firstNumber, firstNumber + count);
    XFree (data);
    return numbers;
}

void setWindowProperty (Window window, const char* property, Atom type, const std::vector<unsigned long>& numbers)
{
    constexpr int bitsPerNumber = 32;                    // in the server; Xlib takes each number as a long
    XChangeProperty (getDisplay(), window, getAtom (property), type, bitsPerNumber, PropModeReplace,
                     reinterpret_cast<const unsigned char*> (numbers.data()), static_cast<int> (numbers.size()));
}

::Display* getDisplay() { return juce::XWindowSystem::getInstance()->getDisplay(); }

juce::ComponentPeer* findPeer (Window window) { return juce::getPeerFor (window); }
Window getWindow (const juce::ComponentPeer& peer) { return reinterpret_cast<Window> (peer.getNativeHandle()); }
bool isPopUp (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIsTemporary) != 0; }
bool takesKeys (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIgnoresKeyPresses) == 0; }
bool isOfThisProgram (Window window) { return findPeer (window) != nullptr || findPeer (getOwner (window)) != nullptr; }

juce::ComponentPeer* findOrdinaryWindow (Window window)
{
    auto* peer = findPeer (window);
    return peer != nullptr && ! isPopUp (*peer) ? peer : nullptr;
}

bool isOpenWindow (juce::ComponentPeer& peer)
{
    const auto* window = dynamic_cast<juce::TopLevelWindow*> (&peer.getComponent());
    return window != nullptr && window->isVisible() && ! isPopUp (peer);
}

// A number among the desktop's settings for all programs; 0: it isn't set.
int readDesktopSetting (const char* name)
{
    const auto* settings = juce::XWindowSystem::getInstance()->getXSettings();
    const auto setting = settings != nullptr ? settings->getSetting (name) : juce::XWindowSystemUtilities::XSetting();
    return setting.isValid() ? std::max (0, setting.integerValue) : 0;
}

std::optional<Window> getActiveWindow()
{
    const auto active = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_ACTIVE_WINDOW", XA_WINDOW);
    return active.empty() ? std::nullopt : std::optional (active[0]);
}

// The windows of all programs.
std::vector<Window> getWindowsFrontToBack()
{
    auto windows = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_CLIENT_LIST_STACKING", XA_WINDOW);
    std::reverse (windows.begin(), windows.end());
    return windows;
}

Window getOwner (Window window)
{
    Window owner = 0;
    return XGetTransientForHint (getDisplay(), window, &owner) != 0 ? owner : 0;
}

// Has the window manager keep a window above its owner, and minimise both together. If the owner stays on top of all windows, so does the window.
void setOwner (Window window, Window owner)
{
    if (owner != 0)
        XSetTransientForHint (getDisplay(), window, owner);
    else
        XDeleteProperty (getDisplay(), window, XA_WM_TRANSIENT_FOR);
    setWindowType (window, owner != 0);                  // a window with an owner is usually a dialog
    const bool isOnTop = hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_ABOVE");
    const bool shouldBeOnTop = shouldStayOnTop (window);
    if (shouldBeOnTop != isOnTop)                        // each request makes some window managers bring the window forward
        setStaysOnTop (window, shouldBeOnTop);
}

// Whether the window is this owner, or belongs to it, directly or by way of other windows.
bool belongsTo (Window window, Window owner)
{
    while (window != owner && window != 0)
        window = getOwner (window);
    return window != 0;
}

int getMapState (Window window)
{
    XWindowAttributes attributes;
    return XGetWindowAttributes (getDisplay(), window, &attributes) != 0 ? attributes.map_state : IsUnmapped;
}

bool isMinimised (Window window) { return hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_HIDDEN"); }

bool staysOnTop (Window window)
{
    return hasAtom (window, "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_DOCK") || hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_ABOVE");
}

void setStaysOnTop (Window window, bool onTop) { changeStates (window, onTop, { getAtom ("_NET_WM_STATE_ABOVE") }); }

bool isMaximised (Window window)
{
    return hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_MAXIMIZED_HORZ") && hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_MAXIMIZED_VERT");
}

bool canMaximise() { return hasAtom (DefaultRootWindow (getDisplay()), "_NET_SUPPORTED", "_NET_WM_STATE_MAXIMIZED_HORZ"); }

void requestMaximised (Window window, bool maximised)
{
    changeStates (window, maximised, { getAtom ("_NET_WM_STATE_MAXIMIZED_HORZ"), getAtom ("_NET_WM_STATE_MAXIMIZED_VERT") });
}

void activate (Window window)
{
    constexpr unsigned long fromPanel = 2;               // a panel's request is never refused
    askWindowManager (window, "_NET_ACTIVE_WINDOW", { fromPanel });
}

static bool isOtherProgramInUse()
{
    const auto active = getActiveWindow().value_or (0);
    return active != 0 && getMapState (active) == IsViewable && ! isOfThisProgram (active);
}

// Keeps an opening window from taking the keyboard while the user works in another program. The desktop's window
// manager sees that from the time when he last pressed a key or a mouse button in this program.
void preventFocusStealing (Window openingWindow, Time lastPress)
{
    // The time is told only while another program is in use. Otherwise, an old time would keep the keyboard from a
    // window that the user has just opened: lastPress doesn't count what he presses in this program's web pages.
    const bool isLastPressKnown = lastPress != 0;
    if (isOtherProgramInUse() && isLastPressKnown)
        setWindowProperty (openingWindow, lastPressProperty, XA_CARDINAL, { lastPress });
    else
        letUserActivate (openingWindow);
}

// The window manager keeps the keyboard from a window only if it knows when the user last pressed something. This takes that time away.
void letUserActivate (Window window) { XDeleteProperty (getDisplay(), window, getAtom (lastPressProperty)); }

void bringForward (Window window)
{
    XRaiseWindow (getDisplay(), window);
    XFlush (getDisplay());
}

void putDirectlyAbove (Window window, Window other)
{
    XWindowChanges place { .sibling = other, .stack_mode = Above };
    XReconfigureWMWindow (getDisplay(), window, DefaultScreen (getDisplay()), CWSibling | CWStackMode, &place);
}

}
