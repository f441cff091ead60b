#include "platform/desktop_windows/DesktopWindows.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xresource.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/Xinerama.h>
#include <X11/extensions/Xrandr.h>
#include <X11/Xcursor/Xcursor.h>

static constexpr int keyPress = KeyPress;
// Names of the toolkit that Xlib takes for itself.
#undef KeyPress
#undef KeyRelease

#include <juce_gui_basics/native/x11/juce_linux_X11_Symbols.h>
#include <juce_gui_basics/native/x11/juce_linux_XWindowSystem.h>
#undef None

namespace juce
{
unsigned long juce_getCurrentFocusWindow (ComponentPeer* peer);                  // where its keys belong; 0: it holds no web page
}

namespace platform
{

namespace
{
juce::ComponentPeer* findPeer (Window window)
{
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
        if (auto* peer = juce::ComponentPeer::getPeer (i); reinterpret_cast<Window> (peer->getNativeHandle()) == window)
            return peer;
    return nullptr;
}

// Menus, tips and the like, which the window manager leaves alone.
bool isManaged (const juce::ComponentPeer& peer) { return (peer.getStyleFlags() & juce::ComponentPeer::windowIsTemporary) == 0; }

bool isWaiting (juce::ComponentPeer& peer) { return peer.getComponent().isCurrentlyModal (false); }

// Whether it belongs to another window, which must never hide it: what waits for an answer, and what can't be minimised. Not what
// can fill the screen, where the other would stay out of reach.
bool isDialog (juce::ComponentPeer& peer)
{
    return isWaiting (peer) || (peer.getStyleFlags() & (juce::ComponentPeer::windowHasMinimiseButton | juce::ComponentPeer::windowHasMaximiseButton)) == 0;
}

// Windows that belonged to each other would confuse the window manager.
bool belongsTo (::Display* display, Window window, Window owner)
{
    while (window != owner)
        if (XGetTransientForHint (display, window, &window) == 0)
            return false;
    return true;
}

// Then it comes back with that one, not the other way round.
bool isMinimisedWithOwner (::Display* display, Window window)
{
    XWindowAttributes attributes;
    if (XGetWindowAttributes (display, window, &attributes) == 0 || attributes.map_state != IsUnmapped)
        return false;
    while (XGetTransientForHint (display, window, &window) != 0)
        if (const auto* owner = findPeer (window); owner != nullptr && owner->isMinimised())
            return true;
    return false;
}

// The window that a dialog belongs to: the foremost of the others. What doesn't wait outlives others of its kind, and belongs to a
// waiting one only when it was opened from there.
Window findOwner (::Display* display, juce::ComponentPeer& dialog, Window opener)
{
    const auto& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;)
    {
        auto* other = dynamic_cast<juce::TopLevelWindow*> (desktop.getComponent (i));
        auto* peer = other != nullptr && other->isVisible() ? other->getPeer() : nullptr;
        if (peer == nullptr || ! isManaged (*peer) || peer->isMinimised())
            continue;
        const auto window = reinterpret_cast<Window> (peer->getNativeHandle());
        if (isWaiting (dialog) || ! isDialog (*peer) || (isWaiting (*peer) && window == opener))
            if (! belongsTo (display, window, reinterpret_cast<Window> (dialog.getNativeHandle())))
                return window;
    }
    return 0;
}

// As the window manager has them, the foremost one first.
std::vector<Window> getWindows (::Display* display)
{
    const juce::XWindowSystemUtilities::GetXProperty windows (display, DefaultRootWindow (display), XInternAtom (display, "_NET_CLIENT_LIST_STACKING", False), 0, 1000, false, XA_WINDOW);
    const auto* first = reinterpret_cast<const Window*> (windows.data);
    return { std::reverse_iterator (first + windows.numItems), std::reverse_iterator (first) };
}

// Of those that are minimised with the main window.
juce::Component* findForemost (::Display* display)
{
    for (const auto window : getWindows (display))
        if (auto* peer = findPeer (window); peer != nullptr && (isDialog (*peer) || ! peer->getComponent().isAlwaysOnTop()))
            return &peer->getComponent();
    return nullptr;
}

void changeState (::Display* display, Window window, bool add, const char* state, const char* otherState = nullptr)
{
    XEvent request {};
    request.xclient.type = ClientMessage;
    request.xclient.window = window;
    request.xclient.message_type = XInternAtom (display, "_NET_WM_STATE", False);
    request.xclient.format = 32;
    request.xclient.data.l[0] = add;                     // or remove
    request.xclient.data.l[1] = static_cast<long> (XInternAtom (display, state, False));
    if (otherState != nullptr)
        request.xclient.data.l[2] = static_cast<long> (XInternAtom (display, otherState, False));
    request.xclient.data.l[3] = 1;                       // asked by a program
    XSendEvent (display, DefaultRootWindow (display), False, SubstructureRedirectMask | SubstructureNotifyMask, &request);
}

void maximise (::Display* display, Window window, bool maximised)
{
    changeState (display, window, maximised, "_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_MAXIMIZED_VERT");
}

bool fillsScreen (juce::Rectangle<int> bounds)
{
    const auto& displays = juce::Desktop::getInstance().getDisplays();
    return std::any_of (displays.displays.begin(), displays.displays.end(), [&] (const auto& display) { return bounds == displays.logicalToPhysical (display.totalArea); });
}
}

struct DesktopWindows::Watch
{
    Watch()
    {
        instance = this;
        juce::Desktop::getInstance();                    // loads the table below
        auto& symbols = *juce::X11Symbols::getInstance();
        nextEvent = std::exchange (symbols.xNextEvent, [] (::Display* display, XEvent* event)
        {
            const int result = instance->nextEvent (display, event);
            instance->eventArrived (display, *event);
            return result;
        });
        moveWindow = std::exchange (symbols.xMoveResizeWindow, [] (::Display* display, Window window, int x, int y, unsigned width, unsigned height)
        {
            instance->willMove (display, window, { x, y, static_cast<int> (width), static_cast<int> (height) });
            instance->moveWindow (display, window, x, y, width, height);
        });
        destroyWindow = std::exchange (symbols.xDestroyWindow, [] (::Display* display, Window window)
        {
            instance->places.erase (window);
            instance->destroyWindow (display, window);
        });
        mapWindow = std::exchange (symbols.xMapWindow, [] (::Display* display, Window window)
        {
            if (isMinimisedWithOwner (display, window))
                return;
            instance->willOpen (display, window);
            instance->shown = window;
            instance->mapWindow (display, window);
        });
        findPlace = std::exchange (symbols.xTranslateCoordinates, [] (::Display* display, Window from, Window to, int x, int y, int* newX, int* newY, Window* child) -> Bool
        {
            const auto result = instance->findPlace (display, from, to, x, y, newX, newY, child);
            if (const auto place = instance->places.find (from); place != instance->places.end() && place->second.isOpening && to == DefaultRootWindow (display))
            {
                *newX = place->second.position.x + x;
                *newY = place->second.position.y + y;
            }
            return result;
        });
        giveFocus = std::exchange (symbols.xSetInputFocus, [] (::Display* display, Window window, int revert, Time time)
        {
            instance->giveKeys (display, window, revert, time);
        });
        sendEvent = std::exchange (symbols.xSendEvent, [] (::Display* display, Window window, Bool propagate, long mask, XEvent* event) -> Status
        {
            bringForward (display, *event);
            if (instance->isWithoutKeys (display, *event))
                return 1;
            return instance->sendEvent (display, window, propagate, mask, event);
        });
        // With each click beside the waiting dialog, the toolkit orders those that wait for it. They belong to each other, which keeps
        // them in order, and some window managers would put them below all others, together with the main window.
        stackWindows = std::exchange (symbols.xRestackWindows, [] (::Display*, Window*, int) {});
        setHints = std::exchange (symbols.xSetWMNormalHints, [] (::Display* display, Window window, XSizeHints* hints)
        {
            if (! isPassing (window, *hints))
                instance->setHints (display, window, hints);
        });
        // The toolkit ends a dialog that it finds minimised, and a dialog is minimised with the window that it belongs to.
        readProperty = std::exchange (symbols.xGetWindowProperty, [] (::Display* display, Window window, Atom property, long offset, long length, Bool remove,
                                                                     Atom wanted, Atom* type, int* format, unsigned long* count, unsigned long* left, unsigned char** data) -> int
        {
            const auto result = instance->readProperty (display, window, property, offset, length, remove, wanted, type, format, count, left, data);
            if (result == Success && *count > 0 && property == XInternAtom (display, "WM_STATE", False))
                if (auto* peer = findPeer (window); peer != nullptr && peer->getComponent().isCurrentlyModal (false))
                    *reinterpret_cast<long*> (*data) = NormalState;
            return result;
        });
    }

    ~Watch()
    {
        auto& symbols = *juce::X11Symbols::getInstance();
        symbols.xNextEvent = nextEvent;
        symbols.xMoveResizeWindow = moveWindow;
        symbols.xDestroyWindow = destroyWindow;
        symbols.xMapWindow = mapWindow;
        symbols.xTranslateCoordinates = findPlace;
        symbols.xSetInputFocus = giveFocus;
        symbols.xSendEvent = sendEvent;
        symbols.xRestackWindows = stackWindows;
        symbols.xSetWMNormalHints = setHints;
        symbols.xGetWindowProperty = readProperty;
        instance = nullptr;
    }

    // While the window manager puts a new window into its frame, the window stands in the screen's corner for a moment. The
    // toolkit would read that, take it for a move, and write it back: until the window is there, its place is the wanted one.
    void willOpen (::Display* display, Window window)
    {
        if (std::exchange (shownOn, display) != display)
            XSelectInput (display, DefaultRootWindow (display), SubstructureNotifyMask | StructureNotifyMask | PropertyChangeMask);        // the first is the toolkit's
        auto* peer = findPeer (window);
        XWindowAttributes attributes;
        if (peer == nullptr || ! isManaged (*peer) || XGetWindowAttributes (display, window, &attributes) == 0)
            return;
        const bool isOpen = attributes.map_state != IsUnmapped;
        if (! isOpen)
        {
            places[window].isOpening = true;
            const auto above = XInternAtom (display, "_NET_WM_STATE_ABOVE", False);
            if (peer->getComponent().isAlwaysOnTop())    // the window manager forgets it with each hiding
                XChangeProperty (display, window, XInternAtom (display, "_NET_WM_STATE", False), XA_ATOM, 32, PropModeAppend, reinterpret_cast<const unsigned char*> (&above), 1);
        }
        // What is open may be shown for something else now, or came while the others were minimised, and belongs to none.
        Window former = 0;
        const bool isShownAgain = ! isWaiting (*peer) && used != window && front == nullptr;
        if (isDialog (*peer) && (! isOpen || isShownAgain || XGetTransientForHint (display, window, &former) == 0))
            if (const auto owner = findOwner (display, *peer, used); owner != 0)
                XSetTransientForHint (display, window, owner);
    }

    // Keys of the window itself would go to whatever part of it lies under the mouse, and a page is one.
    // A change "now" would defeat the window manager: the server drops what is older than the last change, and the keyboard of
    // a window that is just opening comes with the time of the click. So this is never newer than what the manager told; call-outs
    // and menus, which it leaves alone, take it at once.
    void giveKeys (::Display* display, Window window, int revert, Time time)
    {
        auto* peer = findPeer (window);
        const auto keys = peer != nullptr ? juce::juce_getCurrentFocusWindow (peer) : 0;
        if (time != CurrentTime)
            focusTime = time;
        else if (peer == nullptr || isManaged (*peer))
            time = focusTime;
        if (! takesKeys (window))
            return;
        giveFocus (display, keys != 0 ? keys : window, revert, time);

        // A window remembers who had its keyboard when it hears that it has lost it, which is too late when the next one has
        // named a new owner at once.
        const auto* focused = juce::Component::getCurrentlyFocusedComponent();
        if (auto* former = focused != nullptr ? focused->getPeer() : nullptr; former != nullptr && peer != nullptr && former != peer && peer->isFocused())
            former->handleFocusLoss();
    }

    // The toolkit gives the keyboard to each window that is clicked, wanted or not.
    static bool takesKeys (Window window)
    {
        for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
            if (auto* peer = juce::ComponentPeer::getPeer (i); (peer->getStyleFlags() & juce::ComponentPeer::windowIgnoresKeyPresses) != 0)
                if (window == reinterpret_cast<Window> (peer->getNativeHandle()) || window == juce::juce_getCurrentFocusWindow (peer))
                    return false;
        return true;
    }

    // The toolkit asks the window manager, which doesn't know menus, lists and notices.
    static void bringForward (::Display* display, const XEvent& event)
    {
        if (event.type == ClientMessage && event.xclient.message_type == XInternAtom (display, "_NET_ACTIVE_WINDOW", False))
            if (auto* peer = findPeer (event.xclient.window); peer != nullptr && ! isManaged (*peer) && ! peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
                XRaiseWindow (display, event.xclient.window);
    }

    // The toolkit brings the waiting dialog forward with each other window. It doesn't want the keyboard for it, but the window manager
    // gives that along, and keeps the dialog above its owner by itself. Where the keyboard is wanted, the toolkit shows the window first.
    bool isWithoutKeys (::Display* display, const XEvent& event)
    {
        return event.type == ClientMessage && event.xclient.message_type == XInternAtom (display, "_NET_ACTIVE_WINDOW", False)
            && std::exchange (shown, 0) != event.xclient.window;
    }

    // What waits over another window is not to be covered by this one, but comes forward with it when it belongs to it.
    void uncover (::Display* display)
    {
        if (uncovered == nullptr || ! uncovered->isVisible() || uncovered->getPeer() == nullptr)
            return;
        const auto window = reinterpret_cast<Window> (uncovered->getPeer()->getNativeHandle());
        if (uncovered->isCurrentlyBlockedByAnotherModalComponent())
            if (const auto* dialog = juce::Component::getCurrentlyModalComponent()->getPeer(); dialog == nullptr || ! belongsTo (display, reinterpret_cast<Window> (dialog->getNativeHandle()), window))
                return;
        const auto windows = getWindows (display);
        if (std::exchange (order, windows) == windows)   // the window manager wants it so
            return;
        for (const auto other : windows)
            if (other == window)
                return;
            else if (findPeer (other) != nullptr && ! belongsTo (display, other, window))
                return raise (window);
    }

    void raise (Window window)
    {
        XRaiseWindow (shownOn, window);
        XFlush (shownOn);
    }

    // Before each place the toolkit tells limits that hold the window at its present size, and then replaces them. A window
    // manager that reads between the two takes the window for one that can't be maximised, and without a place of its own.
    static bool isPassing (Window window, const XSizeHints& hints)
    {
        const auto* peer = findPeer (window);
        return peer != nullptr && (peer->getStyleFlags() & juce::ComponentPeer::windowHasTitleBar) == 0 && (hints.flags & USPosition) == 0;
    }

    // Window managers take a plain window of the screen's size for a film or a game, above all that is "always on top".
    void willMove (::Display* display, Window window, juce::Rectangle<int> bounds)
    {
        auto& place = places[window];
        place.position = bounds.getPosition();
        if (juce::Point (bounds.getWidth(), bounds.getHeight()) == place.size)   // the toolkit repeats itself; panels may have taken a part
            return;
        if (findPeer (window) != nullptr && std::exchange (place.isMaximised, fillsScreen (bounds)) != place.isMaximised)
            maximise (display, window, place.isMaximised);
    }

    void eventArrived (::Display* display, const XEvent& event)
    {
        shown = 0;                                       // what the toolkit wants of it, it asks for at once
        if (event.type == ButtonPress || event.type == keyPress)
        {
            front = nullptr;
            if (const auto* peer = findPeer (event.xany.window); peer != nullptr && isManaged (*peer))
                used = event.xany.window;
        }
        if (event.type == MapNotify)
            windowOpened (display, event.xmap.window);
        else if ((event.type == ConfigureNotify && event.xconfigure.window == DefaultRootWindow (display))
                 || (event.type == PropertyNotify && event.xproperty.atom == XInternAtom (display, "_NET_WORKAREA", False)))
            juce::MessageManager::callAsync (screensChanged);
        else if (event.type == ConfigureNotify && event.xconfigure.event == event.xconfigure.window)
        {
            if (const auto place = places.find (event.xconfigure.window); place != places.end())
                place->second.size = { event.xconfigure.width, event.xconfigure.height };
        }
        else if (event.type == PropertyNotify && event.xproperty.atom == XInternAtom (display, "WM_STATE", False))
            stateChanged (event.xproperty.window);
        else if (event.type == PropertyNotify && event.xproperty.atom == XInternAtom (display, "_NET_CLIENT_LIST_STACKING", False))
            uncover (display);
        else if (event.type == FocusIn)
        {
            keepKeysFromPages (display, event.xfocus.window);
            keepKeysInDialog (event.xfocus.window);
            juce::MessageManager::callAsync ([window = event.xfocus.window]
            {
                if (auto* peer = findPeer (window))
                    giveKeysOn (*peer);
            });
        }
    }

    // The toolkit looks at the screens only once.
    static void screensChanged()
    {
        auto& desktop = juce::Desktop::getInstance();
        const_cast<juce::Displays&> (desktop.getDisplays()).refresh();
        for (int i = desktop.getNumComponents(); --i >= 0;)
        {
            auto* window = dynamic_cast<juce::TopLevelWindow*> (desktop.getComponent (i));
            if (window == nullptr || ! window->isVisible() || window->getPeer() == nullptr || window->getPeer()->isFullScreen())
                continue;
            const auto bounds = window->getBounds();
            if (const auto* screen = desktop.getDisplays().getDisplayForRect (bounds))
                window->setTopLeftPosition (bounds.constrainedWithin (screen->userArea).getPosition());
        }
    }

    void windowOpened (::Display* display, Window window)
    {
        auto* peer = findPeer (window);
        if (peer == nullptr || ! isManaged (*peer))
            return;
        auto& place = places[window];
        place.isOpening = false;
        if (place.isMaximised)
            maximise (display, window, true);
        if (peer->getComponent().isCurrentlyModal())
            putAboveOthers (display, window);
    }

    // The window manager leaves call-outs and menus where they are, above all that it knows: the question that one of them
    // asks would open below it.
    static void putAboveOthers (::Display* display, Window dialog)
    {
        XWindowChanges below {};
        below.sibling = findFrame (display, dialog);
        below.stack_mode = Below;
        for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
            if (auto* peer = juce::ComponentPeer::getPeer (i); ! isManaged (*peer) && peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
                XConfigureWindow (display, reinterpret_cast<Window> (peer->getNativeHandle()), CWSibling | CWStackMode, &below);
    }

    static Window findFrame (::Display* display, Window window)
    {
        Window root = 0, parent = window, *children = nullptr;
        unsigned count = 0;
        for (Window next = window; next != root && XQueryTree (display, parent = next, &root, &next, &children, &count) != 0;)
            if (children != nullptr)
                XFree (std::exchange (children, nullptr));
        return parent;
    }

    // The toolkit looks for this only when a window moves.
    static void stateChanged (Window window)
    {
        juce::MessageManager::callAsync ([window]
        {
            auto* peer = findPeer (window);
            if (peer == nullptr)
                return;
            peer->handleMovedOrResized();
            if (peer->isMinimised())
            {
                juce::PopupMenu::dismissAllActiveMenus();                        // the window manager leaves them on the empty screen
                if (instance->front == nullptr)
                    instance->front = findForemost (instance->shownOn);
            }
            else if (! isWaiting (*peer) && instance->front != nullptr && instance->front->isVisible() && juce::TopLevelWindow::getTopLevelWindow (0)->isShowing())
            {
                // The toolkit brings forward, one by one, what comes back with the main window. A dialog may have come meanwhile.
                const bool isBlocked = instance->front->isCurrentlyBlockedByAnotherModalComponent();
                (isBlocked ? juce::Component::getCurrentlyModalComponent() : instance->front.getComponent())->toFront (true);
            }
            giveKeysOn (*peer);
        });
    }

    // The toolkit overlooks a keyboard that comes back at once, or while the window still counts as minimised.
    static void giveKeysOn (juce::ComponentPeer& peer)
    {
        if (juce::Component::getCurrentlyFocusedComponent() == nullptr && peer.isFocused() && ! peer.isMinimised())
            peer.handleFocusGain();
    }

    void keepKeysFromPages (::Display* display, Window window)
    {
        Window focused = 0;
        int revert = 0;
        if (auto* peer = findPeer (window); peer == nullptr || juce::juce_getCurrentFocusWindow (peer) == 0)
            return;
        XGetInputFocus (display, &focused, &revert);
        if (focused == window)
            giveKeys (display, window, RevertToParent, CurrentTime);
    }

    // A busy window manager may carry out the click that opened a dialog only when the dialog is there.
    static void keepKeysInDialog (Window window)
    {
        if (auto* peer = findPeer (window); peer == nullptr || ! peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
            return;
        juce::MessageManager::callAsync ([window]
        {
            if (const auto* blocked = findPeer (window); blocked == nullptr || ! blocked->isFocused())
                return;                                  // they went on to a window that may be used
            const auto* dialog = juce::Component::getCurrentlyModalComponent();
            if (auto* peer = dialog != nullptr ? dialog->getPeer() : nullptr; peer != nullptr && isManaged (*peer) && ! peer->isFocused())
                peer->grabFocus();
        });
    }

    struct Place
    {
        juce::Point<int> position, size;                 // size: as the window manager told it last
        bool isOpening = false, isMaximised = false;
    };

    static inline Watch* instance = nullptr;

    juce::X11Symbols::XNextEvent nextEvent;              // the toolkit's own
    juce::X11Symbols::XMoveResizeWindow moveWindow;
    juce::X11Symbols::XDestroyWindow destroyWindow;
    juce::X11Symbols::XMapWindow mapWindow;
    juce::X11Symbols::XTranslateCoordinates findPlace;
    juce::X11Symbols::XSetInputFocus giveFocus;
    juce::X11Symbols::XSendEvent sendEvent;
    juce::X11Symbols::XRestackWindows stackWindows;
    juce::X11Symbols::XSetWMNormalHints setHints;
    juce::X11Symbols::XGetWindowProperty readProperty;
    std::map<Window, Place> places;
    ::Display* shownOn = nullptr;
    Window shown = 0, used = 0;                          // the latest ones; used: with mouse or keyboard
    juce::Component::SafePointer<juce::Component> front; // when windows were minimised, until the next click or key
    juce::Component::SafePointer<juce::Component> uncovered;
    std::vector<Window> order;                           // when it was looked at last
    Time focusTime = CurrentTime;                        // of the latest change with a time
};

void DesktopWindows::raise (juce::Component& window)
{
    if (const auto* peer = window.getPeer(); peer != nullptr && Watch::instance != nullptr)
        Watch::instance->raise (reinterpret_cast<Window> (peer->getNativeHandle()));
}

void DesktopWindows::keepUncovered (juce::Component& window)
{
    if (Watch::instance != nullptr)
        Watch::instance->uncovered = &window;
}

bool DesktopWindows::isOpen (const juce::Component& component)
{
    const auto* peer = component.getPeer();
    XWindowAttributes attributes;
    return peer != nullptr && Watch::instance != nullptr && Watch::instance->shownOn != nullptr
        && XGetWindowAttributes (Watch::instance->shownOn, reinterpret_cast<Window> (peer->getNativeHandle()), &attributes) != 0 && attributes.map_state == IsViewable;
}

DesktopWindows::DesktopWindows() : watch (std::make_unique<Watch>()) {}
DesktopWindows::~DesktopWindows() = default;

}
