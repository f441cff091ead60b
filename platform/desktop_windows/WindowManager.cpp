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

// Asks the window manager, which arranges the windows of all programs, to do something with a window. `request` is the
// name of what it should do, and up to five numbers tell the details.
void askWindowManager (Window window, const char* request, std::initializer_list<unsigned long> numbers)
{
    // The request is an event that is sent to the desktop. These masks stand for the events that the window manager
    // gets from there.
    constexpr long toWindowManager = SubstructureRedirectMask | SubstructureNotifyMask;
    constexpr int bitsPerNumber = 32;
    XEvent event {};
    event.xclient = { .type = ClientMessage, .window = window, .message_type = getAtom (request), .format = bitsPerNumber };
    std::ranges::copy (numbers, event.xclient.data.l);
    XSendEvent (getDisplay(), DefaultRootWindow (getDisplay()), False, toWindowManager, &event);
}

// Each window has a list of states, such as "maximised". The window manager reads the list when it opens the window.
// Before that, this adds states to the list, or removes them.
void changeStatesForOpening (Window window, bool isAdded, const std::vector<Atom>& changedStates)
{
    // States that are to be added are removed first, too, so that the list doesn't have them twice.
    auto states = getWindowProperty (window, "_NET_WM_STATE", XA_ATOM);
    for (const Atom state : changedStates)
        std::erase (states, state);
    if (isAdded)
        states.insert (states.end(), changedStates.begin(), changedStates.end());
    setWindowProperty (window, "_NET_WM_STATE", XA_ATOM, states);
}

// Adds one or two states to a window, "always on top" for instance, or removes them. The window manager, the program
// that arranges all windows on the desktop, is asked to do this.
void changeStates (Window window, bool isAdded, const std::vector<Atom>& states)
{
    constexpr unsigned long removal = 0, addition = 1, fromProgram = 1;
    const Atom secondState = states.size() > 1 ? states[1] : 0;
    askWindowManager (window, "_NET_WM_STATE", { isAdded ? addition : removal, states[0], secondState, fromProgram });

    // The window manager ignores requests about closed windows. But it reads the states of a window when it opens it.
    const bool isClosed = getMapState (window) == IsUnmapped && ! isMinimised (window);
    if (isClosed)
        changeStatesForOpening (window, isAdded, states);
}

// Tells the window manager, the program that arranges all windows on the desktop, whether a window is a dialog.
void setWindowType (Window window, bool hasOwner)
{
    // A window that can be maximised is never called a dialog, because GNOME doesn't maximise dialogs.
    const auto* peer = findPeer (window);
    const bool canBeMaximised = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    const bool isDialog = hasOwner && ! canBeMaximised;
    const auto* type = isDialog ? "_NET_WM_WINDOW_TYPE_DIALOG" : "_NET_WM_WINDOW_TYPE_NORMAL";
    setWindowProperty (window, "_NET_WM_WINDOW_TYPE", XA_ATOM, { getAtom (type) });
}

// Whether a window should stay in front of other programs. The user can choose that for a main window, and the dialogs
// that belong to this window follow it.
bool shouldStayOnTop (Window window)
{
    // The owner is the window to which a dialog belongs.
    const auto owner = getOwner (window);
    if (owner != 0)
        return shouldStayOnTop (owner);

    // A window that belongs to no other is a main window if it has a button to minimise it. A "peer" is the toolkit's
    // object for a window.
    auto* peer = findPeer (window);
    const bool isMainWindow = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowHasMinimiseButton) != 0;
    return isMainWindow && peer->getComponent().isAlwaysOnTop();
}
}

// X keeps "properties" of each window, which all programs can read. A property has a name, and holds for instance a
// list of numbers. Returns these numbers, or none if the window hasn't got the property.
std::vector<unsigned long> getWindowProperty (Window window, const char* property, Atom type)
{
    constexpr long firstNumber = 0, mostNumbers = 1000;
    constexpr Bool isDeletedAfterwards = False;
    Atom foundType = 0;
    int format = 0;
    unsigned long count = 0, unreadBytes = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty (getDisplay(), window, getAtom (property), firstNumber, mostNumbers, isDeletedAfterwards, type,
                        &foundType, &format, &count, &unreadBytes, &data);
    if (data == nullptr)
        return {};

    // Xlib, the library of X, returns numbers as bytes, but has stored each of them as a long.
    const auto* values = reinterpret_cast<const unsigned long*> (data);
    std::vector<unsigned long> numbers (values, values + count);
    XFree (data);
    return numbers;
}

// Writes numbers into a property of a window, for other programs to read. `type` says what the numbers stand for.
void setWindowProperty (Window window, const char* property, Atom type, const std::vector<unsigned long>& numbers)
{
    // X keeps 32 bits of each number, although its library takes each one as a `long`.
    constexpr int bitsPerNumber = 32;
    XChangeProperty (getDisplay(), window, getAtom (property), type, bitsPerNumber, PropModeReplace,
                     reinterpret_cast<const unsigned char*> (numbers.data()), static_cast<int> (numbers.size()));
}

::Display* getDisplay() { return juce::XWindowSystem::getInstance()->getDisplay(); }

juce::ComponentPeer* findPeer (Window window) { return juce::getPeerFor (window); }
Window getWindow (const juce::ComponentPeer& peer) { return reinterpret_cast<Window> (peer.getNativeHandle()); }
bool isPopUp (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIsTemporary) != 0; }
bool takesKeys (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIgnoresKeyPresses) == 0; }
bool isOfThisProgram (Window window) { return findPeer (window) != nullptr || findPeer (getOwner (window)) != nullptr; }

bool isOpenWindow (juce::ComponentPeer& peer)
{
    const auto* window = dynamic_cast<juce::TopLevelWindow*> (&peer.getComponent());
    return window != nullptr && window->isVisible() && ! isPopUp (peer);
}

// The desktop has settings for all programs, for instance how large texts should be. Returns the number that is set
// under this name, or 0 if there is none.
int readDesktopSetting (const char* name)
{
    // Some desktops have no such settings at all.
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

// Tells the desktop's window manager to which owner a window belongs, or that it has none (0). The window then lies
// above its owner, and is minimised with it. If the owner stays on top of all windows, so does the window.
void setOwner (Window window, Window owner)
{
    // X has another word for this: the window is "transient for" its owner.
    const bool hasOwner = owner != 0;
    if (hasOwner)
        XSetTransientForHint (getDisplay(), window, owner);
    else
        XDeleteProperty (getDisplay(), window, XA_WM_TRANSIENT_FOR);

    // A window with an owner is usually a dialog.
    setWindowType (window, hasOwner);

    // Asks only for a real change, because some window managers bring the window forward at each request.
    const bool isOnTop = hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_ABOVE");
    const bool shouldBeOnTop = shouldStayOnTop (window);
    if (shouldBeOnTop != isOnTop)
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
        letTakeKeyboard (openingWindow);
}

// The window manager keeps the keyboard from a window only if it knows when the user last pressed something. This takes that time away.
void letTakeKeyboard (Window window) { XDeleteProperty (getDisplay(), window, getAtom (lastPressProperty)); }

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
