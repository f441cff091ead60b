#include "platform/desktop_windows/WindowManager.h"

#include <algorithm>
#include <iterator>

namespace juce
{
ComponentPeer* getPeerFor (Window window);
}

namespace platform
{

namespace
{
constexpr auto lastUseProperty = "_NET_WM_USER_TIME";

Atom getAtom (const char* name) { return XInternAtom (getDisplay(), name, False); }

bool hasAtom (Window window, const char* property, const char* atom)
{
    const auto atoms = getWindowProperty (window, property, XA_ATOM);
    return std::find (atoms.begin(), atoms.end(), getAtom (atom)) != atoms.end();
}

void askWindowManager (Window window, const char* message, std::initializer_list<unsigned long> data)
{
    XEvent request {};
    request.xclient.type = ClientMessage;
    request.xclient.window = window;
    request.xclient.message_type = getAtom (message);
    request.xclient.format = 32;
    std::copy (data.begin(), data.end(), request.xclient.data.l);
    XSendEvent (getDisplay(), DefaultRootWindow (getDisplay()), False, SubstructureRedirectMask | SubstructureNotifyMask, &request);
}

// Adds or ends a state of the window, "always on top" for instance. The window manager reads the property _NET_WM_STATE once while the window
// opens, and only wants to be asked from then on. Nobody knows when that is: so until the window is open, this asks and writes the property.
void changeState (Window window, bool add, const char* state, const char* otherState = nullptr)
{
    constexpr unsigned long fromProgram = 1;
    const Atom atom = getAtom (state), other = otherState != nullptr ? getAtom (otherState) : 0;
    askWindowManager (window, "_NET_WM_STATE", { add, atom, other, fromProgram });
    const bool isOpen = getMapState (window) != IsUnmapped || isMinimised (window);
    if (isOpen)
        return;

    auto atoms = getWindowProperty (window, "_NET_WM_STATE", XA_ATOM);
    std::erase_if (atoms, [&] (Atom former) { return former == atom || former == other; });
    if (add)
        atoms.push_back (atom);
    if (add && other != 0)
        atoms.push_back (other);
    setWindowProperty (window, "_NET_WM_STATE", XA_ATOM, atoms);
}

// Some window managers keep only what calls itself a dialog above a maximised owner. GNOME, though, refuses to maximise dialogs.
void setWindowType (Window window, bool hasOwner)
{
    const auto* peer = findPeer (window);
    const bool canBeMaximised = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    const bool isDialog = hasOwner && ! canBeMaximised;
    setWindowProperty (window, "_NET_WM_WINDOW_TYPE", XA_ATOM, { getAtom (isDialog ? "_NET_WM_WINDOW_TYPE_DIALOG" : "_NET_WM_WINDOW_TYPE_NORMAL") });
}

// A dialog is kept above other programs only together with the window that it belongs to, directly or by way of other dialogs. One without
// an owner isn't, even if it asks for that: it stands alone because all other windows are minimised, and would cover the program in use.
bool shouldStayOnTop (Window window)
{
    auto outermost = window;
    while (const auto owner = getOwner (outermost))
        outermost = owner;
    auto* peer = findPeer (outermost);
    const bool canBeMinimised = peer != nullptr                                  // unlike a dialog
                                && (peer->getStyleFlags() & juce::ComponentPeer::windowHasMinimiseButton) != 0;
    return canBeMinimised && peer->getComponent().isAlwaysOnTop();
}
}

// What a property of the window holds; nothing if there is none. This asks the server itself: to the same question of the toolkit, DesktopWindows
// sometimes gives another answer.
std::vector<unsigned long> getWindowProperty (Window window, const char* property, Atom type)
{
    constexpr long mostNumbers = 1000;
    Atom foundType = 0;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty (getDisplay(), window, getAtom (property), 0, mostNumbers, False, type, &foundType, &format, &count, &left, &data);
    const auto* first = reinterpret_cast<const unsigned long*> (data);
    std::vector<unsigned long> numbers (first, first + (data != nullptr ? count : 0));
    if (data != nullptr)
        XFree (data);
    return numbers;
}

void setWindowProperty (Window window, const char* property, Atom type, const std::vector<unsigned long>& numbers)
{
    constexpr int bitsPerNumber = 32;                    // that reach the server, although Xlib takes each as a long
    XChangeProperty (getDisplay(), window, getAtom (property), type, bitsPerNumber, PropModeReplace,
                     reinterpret_cast<const unsigned char*> (numbers.data()), static_cast<int> (numbers.size()));
}

::Display* getDisplay() { return juce::XWindowSystem::getInstance()->getDisplay(); }

juce::ComponentPeer* findPeer (Window window) { return juce::getPeerFor (window); }
Window getWindow (const juce::ComponentPeer& peer) { return reinterpret_cast<Window> (peer.getNativeHandle()); }
bool isManagedByDesktop (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIsTemporary) == 0; }
bool takesKeys (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIgnoresKeyPresses) == 0; }

std::vector<Window> getWindowOrder()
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

void setOwner (Window window, Window owner)
{
    if (owner != 0)
        XSetTransientForHint (getDisplay(), window, owner);
    else
        XDeleteProperty (getDisplay(), window, XA_WM_TRANSIENT_FOR);

    setWindowType (window, owner != 0);
    const bool isOnTop = shouldStayOnTop (window);
    if (isOnTop != hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_ABOVE"))     // some window managers bring the window forward with each request
        keepOnTop (window, isOnTop);
}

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

void keepOnTop (Window window, bool onTop) { changeState (window, onTop, "_NET_WM_STATE_ABOVE"); }

bool isMaximised (Window window)
{
    return hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_MAXIMIZED_HORZ") && hasAtom (window, "_NET_WM_STATE", "_NET_WM_STATE_MAXIMIZED_VERT");
}

bool canMaximise() { return hasAtom (DefaultRootWindow (getDisplay()), "_NET_SUPPORTED", "_NET_WM_STATE_MAXIMIZED_HORZ"); }

void maximise (Window window, bool maximised) { changeState (window, maximised, "_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_MAXIMIZED_VERT"); }

void activate (Window window)
{
    constexpr unsigned long fromPanel = 2;               // a panel's request is never refused
    askWindowManager (window, "_NET_ACTIVE_WINDOW", { fromPanel });
}

// Tells the window manager when this program was used last, so that an opening window doesn't take the keyboard from another program that has
// been used since. Nothing is told while this program is in use: the time would be too old after a click into a web page, which the desktop
// doesn't count as a use of this program, and new windows could stay without the keyboard.
void setLastUse (Window window, Time time)
{
    const auto active = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_ACTIVE_WINDOW", XA_WINDOW);
    const bool isStillOpen = ! active.empty() && getMapState (active[0]) == IsViewable;          // it may be a dialog that has just closed
    const bool isOtherProgramInUse = isStillOpen && findPeer (active[0]) == nullptr && findPeer (getOwner (active[0])) == nullptr;
    if (isOtherProgramInUse && time != CurrentTime)
        setWindowProperty (window, lastUseProperty, XA_CARDINAL, { time });
    else
        forgetLastUse (window);
}

void forgetLastUse (Window window) { XDeleteProperty (getDisplay(), window, getAtom (lastUseProperty)); }

void bringForward (Window window)
{
    XRaiseWindow (getDisplay(), window);
    XFlush (getDisplay());
}

void putAbove (Window window, Window other)
{
    XWindowChanges place {};
    place.sibling = other;
    place.stack_mode = Above;
    XReconfigureWMWindow (getDisplay(), window, DefaultScreen (getDisplay()), CWSibling | CWStackMode, &place);
}

}
