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
Atom getAtom (const char* name) { return XInternAtom (getDisplay(), name, False); }

void setAtoms (Window window, const char* property, const std::vector<Atom>& atoms)
{
    XChangeProperty (getDisplay(), window, getAtom (property), XA_ATOM, 32, PropModeReplace,
                     reinterpret_cast<const unsigned char*> (atoms.data()), static_cast<int> (atoms.size()));
}

bool hasAtom (Window window, const char* property, const char* atom)
{
    const auto atoms = getNumbers (window, property, XA_ATOM);
    return std::find (atoms.begin(), atoms.end(), getAtom (atom)) != atoms.end();
}

void ask (Window window, const char* message, std::initializer_list<unsigned long> data)
{
    XEvent request {};
    request.xclient.type = ClientMessage;
    request.xclient.window = window;
    request.xclient.message_type = getAtom (message);
    request.xclient.format = 32;
    std::copy (data.begin(), data.end(), request.xclient.data.l);
    XSendEvent (getDisplay(), DefaultRootWindow (getDisplay()), False, SubstructureRedirectMask | SubstructureNotifyMask, &request);
}

// The window manager reads _NET_WM_STATE at some moment while the window opens, and wants to be asked from then on. So until the window
// is open, this asks and also writes the property.
void changeState (Window window, bool add, const char* state, const char* otherState = nullptr)
{
    constexpr unsigned long fromProgram = 1;
    const Atom atom = getAtom (state), other = otherState != nullptr ? getAtom (otherState) : 0;
    ask (window, "_NET_WM_STATE", { add, atom, other, fromProgram });
    if (getMapState (window) != IsUnmapped || isMinimised (window))
        return;
    auto atoms = getNumbers (window, "_NET_WM_STATE", XA_ATOM);
    std::erase_if (atoms, [&] (Atom former) { return former == atom || former == other; });
    if (add)
        atoms.push_back (atom);
    if (add && other != 0)
        atoms.push_back (other);
    setAtoms (window, "_NET_WM_STATE", atoms);
}
}

std::vector<unsigned long> getNumbers (Window window, const char* property, Atom type)
{
    Atom foundType = 0;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    // The toolkit gets other answers.
    XGetWindowProperty (getDisplay(), window, getAtom (property), 0, 1000, False, type, &foundType, &format, &count, &left, &data);
    const auto* first = reinterpret_cast<const unsigned long*> (data);
    std::vector<unsigned long> numbers (first, first + (data != nullptr ? count : 0));
    if (data != nullptr)
        XFree (data);
    return numbers;
}

::Display* getDisplay() { return juce::XWindowSystem::getInstance()->getDisplay(); }

juce::ComponentPeer* findPeer (Window window) { return juce::getPeerFor (window); }
Window getWindow (const juce::ComponentPeer& peer) { return reinterpret_cast<Window> (peer.getNativeHandle()); }
bool isManaged (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIsTemporary) == 0; }
bool takesKeys (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIgnoresKeyPresses) == 0; }

std::vector<Window> getWindowOrder()
{
    auto windows = getNumbers (DefaultRootWindow (getDisplay()), "_NET_CLIENT_LIST_STACKING", XA_WINDOW);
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

    // Some window managers keep only what calls itself a dialog above a maximised owner. GNOME refuses to maximise dialogs.
    const auto* own = findPeer (window);
    const bool canBeMaximised = own != nullptr && (own->getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    setAtoms (window, "_NET_WM_WINDOW_TYPE",
              { getAtom (owner != 0 && ! canBeMaximised ? "_NET_WM_WINDOW_TYPE_DIALOG" : "_NET_WM_WINDOW_TYPE_NORMAL") });

    // What has an owner is above that one by itself. It is always on top only together with a main window, else it would cover other
    // programs, too. So would a dialog that has no owner because all others are minimised.
    auto outermost = window;
    while (const auto next = getOwner (outermost))
        outermost = next;
    auto* peer = findPeer (outermost);
    const bool canBeMinimised = peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowHasMinimiseButton) != 0;
    const bool isOnTop = canBeMinimised && peer->getComponent().isAlwaysOnTop();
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
    ask (window, "_NET_ACTIVE_WINDOW", { fromPanel });
}

// Says so only while another program is in use: the desktop doesn't count clicks into web pages as a use of this one, and could leave its
// new windows without the keyboard. A dialog that has just closed may still be named as the active window.
void setLastUse (Window window, Time time)
{
    const auto property = getAtom ("_NET_WM_USER_TIME");
    const auto active = getNumbers (DefaultRootWindow (getDisplay()), "_NET_ACTIVE_WINDOW", XA_WINDOW);
    const bool isElsewhere = ! active.empty() && getMapState (active[0]) == IsViewable
                             && findPeer (active[0]) == nullptr && findPeer (getOwner (active[0])) == nullptr;
    if (isElsewhere && time != CurrentTime)
        XChangeProperty (getDisplay(), window, property, XA_CARDINAL, 32, PropModeReplace, reinterpret_cast<const unsigned char*> (&time), 1);
    else
        XDeleteProperty (getDisplay(), window, property);
}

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
