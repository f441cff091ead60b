#include "platform/desktop_windows/DesktopWindows.h"

#include <cstdlib>
#include <set>
#include <string_view>

#include "platform/desktop_windows/DialogOwners.h"
#include "platform/desktop_windows/DoubleClicks.h"
#include "platform/desktop_windows/MenuMouse.h"
#include "platform/desktop_windows/MinimisedWindows.h"
#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowKeys.h"
#include "platform/desktop_windows/WindowManager.h"
#include "platform/desktop_windows/WindowPlaces.h"

namespace platform
{

namespace
{
juce::X11Symbols& getTable()
{
    juce::Desktop::getInstance();                        // fills the table of symbols
    return *juce::X11Symbols::getInstance();
}

// The desktop's tray shows the icon. Without a tray it would be a tiny window of its own, which could get the keyboard.
bool isTrayIcon (Window window) { return ! getWindowProperty (window, "_KDE_NET_WM_SYSTEM_TRAY_WINDOW_FOR", XA_WINDOW).empty(); }

Window getParent (Window window)
{
    Window root = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    if (XQueryTree (getDisplay(), window, &root, &parent, &children, &count) != 0 && children != nullptr)
        XFree (children);
    return parent;
}

// The window manager puts a frame around each window that it manages.
Window findFrame (Window window)
{
    const auto parent = getParent (window);
    return parent == 0 || parent == DefaultRootWindow (getDisplay()) ? window : findFrame (parent);
}

// Puts a dialog above the menus and call-outs that wait for it. The window manager leaves pop-ups where they are, above all windows.
void putAbovePopUps (Window dialog)
{
    XWindowChanges belowDialog {};
    belowDialog.sibling = findFrame (dialog);
    belowDialog.stack_mode = Below;
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
    {
        auto* peer = juce::ComponentPeer::getPeer (i);
        if (isPopUp (*peer) && peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
            XConfigureWindow (getDisplay(), getWindow (*peer), CWSibling | CWStackMode, &belowDialog);
    }
}
}

// Stands between the toolkit and the X server: replaces functions of X that the toolkit calls, and sees each event first.
struct DesktopWindows::Interceptor
{
    Interceptor()
    {
        instance = this;
        constexpr long eventsForToolkit = SubstructureNotifyMask;                // XSelectInput would end the toolkit's own choice of events
        XSelectInput (getDisplay(), DefaultRootWindow (getDisplay()), eventsForToolkit | StructureNotifyMask | PropertyChangeMask);
        DoubleClicks::followDesktop();
    }

    ~Interceptor() { instance = nullptr; }

    // Whether X may show a window, as the toolkit asks. If so, this prepares the window, which may be closed, minimised or open already.
    bool mayShow (Window window)
    {
        auto* peer = findPeer (window);
        if (peer == nullptr || isPopUp (*peer))
            return true;
        if (! peer->getComponent().isVisible())
            return false;                                // release 8 of the toolkit brings hidden windows forward, too
        if (isTrayIcon (window))
            return false;                                // the desktop's tray shows it
        const bool isNowMinimised = isMinimised (window);
        if (isNowMinimised && DialogOwners::isMinimisedWithOwner (window))
            return false;                                // the window manager shows it again together with its owner

        justShownWindow = window;                        // for mayComeForward
        if (isNowMinimised)
            activate (window);                           // showing it isn't enough for some window managers
        else if (getMapState (window) == IsUnmapped)     // it is closed
            prepareToOpen (window, *peer);
        else if (! minimisedWindows.areComingBack())     // it is open already. While minimised windows come back, they keep their owners
            dialogOwners.chooseOwnerAgain (*peer);
        return true;
    }

    // Sets what the window manager reads while it opens the window.
    void prepareToOpen (Window window, juce::ComponentPeer& peer)
    {
        if (! takesKeys (peer))
        {
            XWMHints hints { .flags = InputHint, .input = False };               // the window manager leaves the keyboard where it is
            XSetWMHints (getDisplay(), window, &hints);
        }
        if (programIcon.isValid())
            peer.setIcon (programIcon);
        preventFocusStealing (window, windowKeys.getLastPress());
        dialogOwners.chooseOwner (peer);
        windowPlaces.willOpen (window);
        minimisedWindows.windowOpened (peer.getComponent());
    }

    // Closes a window by XUnmapWindow or XDestroyWindow, and passes its keyboard on.
    void close (Window window, int (*closeWindow) (::Display*, Window))
    {
        const auto nextWindow = chooseNextActiveWindow (window);
        closeWindow (getDisplay(), window);
        if (nextWindow != 0 && ! isMinimised (nextWindow))                       // a minimised window, whose page has closed, stays minimised
            activate (nextWindow);
    }

    // Which window gets the keyboard of a window that closes; 0: the closing window hasn't got it, or no window of this program is to get it.
    Window chooseNextActiveWindow (Window closingWindow)
    {
        const bool isAboutToGetKeyboard = closingWindow == windowAboutToGetKeyboard;         // from another window that has closed just before
        if (! isAboutToGetKeyboard && ! juce::XWindowSystem::getInstance()->isFocused (closingWindow))
            return 0;
        const auto* outerPeer = findPeer (getParent (closingWindow));            // there is one when a web page inside a window closes
        windowAboutToGetKeyboard = outerPeer != nullptr ? getWindow (*outerPeer) : dialogOwners.findNextActiveWindow (closingWindow);
        return windowAboutToGetKeyboard;
    }

    // The toolkit sends the window manager a message. False: it isn't sent, because it would do harm, or because windowPlaces sends another one.
    bool maySend (const XEvent& message)
    {
        if (message.type != ClientMessage)
            return true;
        const auto& request = message.xclient;
        const auto asksFor = [&request] (const char* name) { return request.message_type == XInternAtom (getDisplay(), name, False); };
        if (asksFor ("WM_CHANGE_STATE"))                 // to minimise the window
            return getOwner (request.window) == 0;       // a window with an owner is only minimised together with the owner
        if (asksFor ("_NET_WM_STATE"))                   // to maximise the window, or to give it its former size back
        {
            const bool isToBeMaximised = request.data.l[0] != 0;
            windowPlaces.toolkitMaximises (request.window, isToBeMaximised);
            return false;
        }
        if (! asksFor ("_NET_ACTIVE_WINDOW"))            // to bring the window forward, with the keyboard
            return true;
        auto* peer = findPeer (request.window);
        if (peer == nullptr || ! isPopUp (*peer))
            return mayComeForward (request);
        if (! peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
            bringForward (request.window);               // the window manager leaves pop-ups alone
        return false;
    }

    // Whether the toolkit may ask for a window to come forward with the keyboard. It does so too often: only a window that has just been shown may.
    bool mayComeForward (const XClientMessageEvent& request)
    {
        const bool hasJustBeenShown = std::exchange (justShownWindow, 0) == request.window;
        const auto timeOfLastPress = request.data.l[1];  // preventFocusStealing has only set it if another program is in use
        const bool isOtherProgramInUse = timeOfLastPress != CurrentTime;
        return hasJustBeenShown && ! isOtherProgramInUse;
    }

    // Sees each event of the X server before the toolkit does.
    void eventArrived (const XEvent& event)
    {
        const auto window = event.xany.window;
        justShownWindow = 0;                             // with the next event, it no longer counts as just shown (mayComeForward)
        const bool isButton = event.type == ButtonPress || event.type == ButtonRelease;
        if (isButton && ! DoubleClicks::isWheel (event.xbutton))
            MenuMouse::buttonChanged (window);

        if (event.type == ButtonPress)
            windowUsed (window, event.xbutton.time);
        else if (event.type == keyPress)
        {
            WindowKeys::updateModifiers (event.xkey);
            windowUsed (window, event.xkey.time);
        }
        else if (event.type == MapNotify)
            windowOpened (event.xmap.window);
        else if (event.type == ConfigureNotify && event.xconfigure.window == DefaultRootWindow (getDisplay()))
            windowPlaces.screensChanged();               // this window covers all screens together
        else if (event.type == ConfigureNotify)
            windowPlaces.stateChanged (window);          // some window managers tell the new size of a window before they say that it is maximised
        else if (event.type == PropertyNotify)
            propertyChanged (window, event.xproperty.atom);
        else if (event.type == FocusIn)
        {
            windowAboutToGetKeyboard = 0;                // it has got the keyboard now, or another window has
            windowKeys.keyboardArrived (window, dialogOwners.getLastUsedWindow());
        }
    }

    // The user has pressed a key or a mouse button in this window.
    void windowUsed (Window window, Time time)
    {
        minimisedWindows.stopRaisingFormerFrontWindow(); // from now on the user chooses which window is in front
        windowKeys.pressed (time);
        if (const auto* peer = findPeer (window); peer != nullptr && ! isPopUp (*peer))
            dialogOwners.windowUsed (getWindow (*peer));
    }

    // While a window opens or is resized, events name a wrong place of the mouse in it. So this computes it from the place on the screen.
    static void correctPlaceOfMouse (auto& event)
    {
        if (auto* peer = findPeer (event.window))
        {
            const auto place = peer->globalToLocal (juce::Point (event.x_root, event.y_root));
            event.x = place.x;
            event.y = place.y;
        }
    }

    // Whether the mouse drags a window's edge and has moved on since. If all moves counted, the window would follow the mouse for seconds.
    static bool isOutdatedMove (::Display* display, const XEvent& event)
    {
        if (event.type != MotionNotify)
            return false;
        const auto* component = juce::Desktop::getInstance().getMainMouseSource().getComponentUnderMouse();
        const bool isEdge = dynamic_cast<const juce::ResizableBorderComponent*> (component) != nullptr
                            || dynamic_cast<const juce::ResizableCornerComponent*> (component) != nullptr;
        if (! isEdge || XEventsQueued (display, QueuedAfterReading) == 0)
            return false;
        XEvent next;
        XPeekEvent (display, &next);
        return next.type == MotionNotify && next.xmotion.window == event.xmotion.window && next.xmotion.state == event.xmotion.state;
    }

    // The window manager has opened a window.
    void windowOpened (Window window)
    {
        auto* peer = findPeer (window);
        if (peer == nullptr || isPopUp (*peer))
            return;
        if (! peer->getComponent().isVisible())
            return close (window, XUnmapWindow);         // the program closed it while it was opening, and X ignored that
        windowPlaces.opened (window);
        letTakeKeyboard (window);                        // only while it opened, it had to leave the keyboard to another program
        if (peer->getComponent().isCurrentlyModal())
            putAbovePopUps (window);
        updateMinimised (window);
    }

    // The window manager tells what it has changed by properties, of the whole screen or of one window.
    void propertyChanged (Window window, Atom property)
    {
        const auto is = [property] (const char* name) { return property == XInternAtom (getDisplay(), name, False); };
        if (is ("_NET_WORKAREA"))
            windowPlaces.screensChanged();
        else if (is ("_NET_ACTIVE_WINDOW"))              // the window with the keyboard
        {
            windowKeys.ensureCallOutGetsKeys (dialogOwners.getLastUsedWindow()); // which has opened the call-out, if there is one
            juce::MessageManager::callAsync (&closeMenusOverOtherProgram);
        }
        else if (is ("_NET_CLIENT_LIST_STACKING"))       // the order of the windows
            dialogOwners.updateOwners();
        else if (is ("_NET_WM_STATE"))                   // minimised, maximised or neither
        {
            windowPlaces.stateChanged (window);
            updateMinimised (window);
        }
    }

    // When the user has gone on to another program, the toolkit would leave its menus open until the mouse passes over them.
    static void closeMenusOverOtherProgram()
    {
        const auto activeWindow = getActiveWindow().value_or (0);
        if (activeWindow != 0 && findPeer (activeWindow) == nullptr)
            juce::PopupMenu::dismissAllActiveMenus();
    }

    // Called whenever a window may have been minimised or brought back. If so, the toolkit hears of it first, and afterwards the rest of the program.
    void updateMinimised (Window window)
    {
        if (! minimisedWindows.updateState (window))
            return;
        makeToolkitLookAgain (window);
        juce::MessageManager::callAsync ([window]
        {
            if (auto* peer = findPeer (window))
                instance->minimisedOrBack (*peer);
        });
    }

    // Makes the toolkit find out where the window stands and whether it is minimised, as it does for each GravityNotify event.
    static void makeToolkitLookAgain (Window window)
    {
        XEvent event {};
        event.xany = { .type = GravityNotify, .display = getDisplay(), .window = window };   // without a display, an input method would crash Xlib
        XPutBackEvent (getDisplay(), &event);
    }

    // A window has been minimised or brought back, and the toolkit knows it. While all come back, the former front window is raised after each.
    void minimisedOrBack (juce::ComponentPeer& peer)
    {
        const juce::Component::SafePointer<juce::Component> window (&peer.getComponent());
        if (peer.isMinimised())
            juce::PopupMenu::dismissAllActiveMenus();    // the window manager leaves them on the empty screen

        const bool areAllMinimised = MinimisedWindows::isMainWindowMinimised();
        const bool wasMinimisedAlone = peer.isMinimised() && ! areAllMinimised && getOwner (getWindow (peer)) == 0;
        dialogOwners.updateOwners();
        if (wasMinimisedAlone)
            minimisedWindows.stopRaisingFormerFrontWindow();                     // the user doesn't want to see this window in front again
        if (areAllMinimised)
            minimisedWindows.rememberFrontWindow (dialogOwners);
        else
            minimisedWindows.raiseFormerFrontWindow();
        if (window != nullptr && window->getPeer() == &peer)                     // it hasn't closed meanwhile
            WindowKeys::giveKeysToComponent (peer);
    }

    static inline Interceptor* instance = nullptr;

    DialogOwners dialogOwners;
    MinimisedWindows minimisedWindows;
    WindowPlaces windowPlaces;
    WindowKeys windowKeys;
    DoubleClicks doubleClicks;
    juce::Image programIcon;
    Window justShownWindow = 0;                          // by the toolkit, and no event has come since
    Window windowAboutToGetKeyboard = 0;                 // of a window that has closed
    std::set<Window> windowsBelowVideos;                 // not kept on top while their video fills the screen
    std::map<Visual*, Colormap> colourMaps;

    juce::X11Symbols& table = getTable();

    Replaced<juce::X11Symbols::XNextEvent> nextEvent { table.xNextEvent, [] (::Display* display, XEvent* event)
    {
        const int result = XNextEvent (display, event);
        instance->eventArrived (*event);
        if (event->type == EnterNotify)
            correctPlaceOfMouse (event->xcrossing);
        if (event->type == MotionNotify && (event->xmotion.state & Button1Mask) != 0)
            correctPlaceOfMouse (event->xmotion);
        // Release 9 of the toolkit ignores a place that is older than its last call of moveWindow, even when that has moved nothing.
        if (event->type == ConfigureNotify)
            event->xany.serial = NextRequest (display);
        if (instance->windowKeys.shouldIgnore (*event) || instance->doubleClicks.shouldIgnore (*event) || isOutdatedMove (display, *event))
            *event = {};                                 // nobody handles that
        return result;
    } };

    // The toolkit makes a colour map for each window, and frees none: every menu and tip would cost the display 20 KB until the program ends.
    Replaced<juce::X11Symbols::XCreateColormap> makeColourMap { table.xCreateColormap,
        [] (::Display* display, Window root, Visual* visual, int kind)
    {
        const auto [map, isNew] = instance->colourMaps.try_emplace (visual);
        if (isNew)
            map->second = XCreateColormap (display, root, visual, kind);
        return map->second;
    } };

    // Release 8 of the toolkit would let the window manager follow the mouse that drags a window's edge. After a short click, that one may begin
    // when the button is up, and follow until the next click. Without this name, the toolkit follows the mouse itself, as release 7 does.
    Replaced<juce::X11Symbols::XInternAtom> findAtom { table.xInternAtom, [] (::Display* display, const char* name, Bool onlyExisting) -> Atom
    {
        return std::string_view (name) == "_NET_WM_MOVERESIZE" ? 0 : XInternAtom (display, name, onlyExisting);
    } };

    Replaced<juce::X11Symbols::XMapWindow> mapWindow { table.xMapWindow, [] (::Display* display, Window window)
    {
        if (instance->mayShow (window))
            XMapWindow (display, window);
    } };

    Replaced<juce::X11Symbols::XUnmapWindow> unmapWindow { table.xUnmapWindow, [] (::Display*, Window window)
    {
        if (const auto* peer = findPeer (window); peer != nullptr && isPopUp (*peer))
            instance->windowKeys.giveFocusBack (window, instance->dialogOwners.getLastUsedWindow());
        instance->close (window, XUnmapWindow);
    } };

    Replaced<juce::X11Symbols::XDestroyWindow> destroyWindow { table.xDestroyWindow, [] (::Display*, Window window)
    {
        instance->windowPlaces.closed (window);
        instance->minimisedWindows.closed (window);
        instance->windowsBelowVideos.erase (window);
        instance->close (window, XDestroyWindow);
    } };

    Replaced<juce::X11Symbols::XMoveResizeWindow> moveWindow { table.xMoveResizeWindow,
        [] (::Display* display, Window window, int x, int y, unsigned width, unsigned height)
    {
        if (instance->windowPlaces.prepareMove (window, { x, y, static_cast<int> (width), static_cast<int> (height) }))
            XMoveResizeWindow (display, window, x, y, width, height);
        if (instance->minimisedWindows.contains (window))
            makeToolkitLookAgain (window);               // the toolkit believes now that it covers that place
    } };

    // While a window opens, it stands in the screen's corner for a moment. The toolkit would take that for a move, and write it back. And
    // it would give a minimised window the clicks on what lies there, so it finds that one beyond all screens. The main window covers
    // nothing, though, and other windows may open beside a part of it.
    Replaced<juce::X11Symbols::XTranslateCoordinates> findPlace { table.xTranslateCoordinates,
        [] (::Display* display, Window from, Window to, int x, int y, int* newX, int* newY, Window* child)
    {
        constexpr int beyondScreens = 1 << 16;
        const auto result = XTranslateCoordinates (display, from, to, x, y, newX, newY, child);
        auto* peer = to == DefaultRootWindow (display) ? findPeer (from) : nullptr;
        if (peer == nullptr)
            return result;
        if (const auto* wanted = instance->windowPlaces.findWantedPosition (from))
        {
            *newX = wanted->x + x;
            *newY = wanted->y + y;
        }
        else if (peer->isMinimised() && &peer->getComponent() != getMainWindow())
            *newX += beyondScreens;
        return result;
    } };

    Replaced<juce::X11Symbols::XQueryPointer> findMouse { table.xQueryPointer, MenuMouse::queryPointer };

    Replaced<juce::X11Symbols::XSetInputFocus> giveFocus { table.xSetInputFocus, [] (::Display*, Window window, int revert, Time time)
    {
        instance->windowKeys.giveFocus (window, revert, time);
    } };

    Replaced<juce::X11Symbols::XGetInputFocus> findFocus { table.xGetInputFocus, [] (::Display* display, Window* window, int* revert)
    {
        XGetInputFocus (display, window, revert);
        WindowKeys::tellFormerWindow (*window);
    } };

    Replaced<juce::X11Symbols::XSendEvent> sendEvent { table.xSendEvent,
                                                       [] (::Display* display, Window window, Bool propagate, long mask, XEvent* event)
    {
        return instance->maySend (*event) ? XSendEvent (display, window, propagate, mask, event) : 1;
    } };

    // Does nothing. With each click beside a waiting dialog, the toolkit would put all waiting dialogs in order. Their owners keep
    // them in order, and some window managers would put them below all others, together with the main window.
    Replaced<juce::X11Symbols::XRestackWindows> stackWindows { table.xRestackWindows, [] (::Display*, Window*, int) {} };

    // The toolkit tells limits and place in turn, and each call undoes the other: so both go out together.
    Replaced<juce::X11Symbols::XSetWMNormalHints> setHints { table.xSetWMNormalHints, [] (::Display* display, Window window, XSizeHints* hints)
    {
        auto* peer = findPeer (window);
        if (peer == nullptr || (hints->flags & USPosition) == 0)
            return;
        instance->windowPlaces.addSizeLimits (*peer, *hints);
        XSetWMNormalHints (display, window, hints);
    } };

    // Some window managers call windows on another virtual desktop minimised, too. And the toolkit ends a waiting dialog that it finds
    // minimised, as it is whenever its owner is.
    Replaced<juce::X11Symbols::XGetWindowProperty> readProperty { table.xGetWindowProperty,
        [] (::Display* display, Window window, Atom property, long offset, long length, Bool remove, Atom wanted,
            Atom* type, int* format, unsigned long* count, unsigned long* left, unsigned char** data)
    {
        // The answer is known here, so the server isn't asked: over a network, each mouse move would wait for it several times.
        const bool isState = property == XInternAtom (display, "WM_STATE", False);
        auto* peer = isState || property == XInternAtom (display, "_NET_WM_STATE", False) ? findPeer (window) : nullptr;
        if (peer == nullptr)
            return XGetWindowProperty (display, window, property, offset, length, remove, wanted, type, format, count, left, data);

        const bool isMinimised = instance->minimisedWindows.contains (window) && ! peer->getComponent().isCurrentlyModal (false);
        std::vector<long> states;
        if (isState)
            states.push_back (isMinimised ? IconicState : NormalState);
        else
        {
            // The toolkit looks for these states only. Whether a window is maximised is asked by release 9 alone, often before the window
            // manager has done it: so the answer is what the toolkit knows already, from the program or from WindowPlaces.
            if (isMinimised)
                states.push_back (static_cast<long> (XInternAtom (display, "_NET_WM_STATE_HIDDEN", False)));
            if (peer->isFullScreen())
                for (const auto* name : { "_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_MAXIMIZED_VERT" })
                    states.push_back (static_cast<long> (XInternAtom (display, name, False)));
        }
        *data = static_cast<unsigned char*> (std::calloc (states.size() + 1, sizeof (long)));
        std::copy (states.begin(), states.end(), reinterpret_cast<long*> (*data));
        *type = isState ? property : XA_ATOM;
        *format = 32;
        *count = states.size();
        *left = 0;
        return Success;
    } };

    // The desktop's panels show this name. That of the toolkit is Chinese, which they would show as odd Latin letters.
    Replaced<juce::X11Symbols::XSetClassHint> setProgramName { table.xSetClassHint, [] (::Display* display, Window window, XClassHint*)
    {
        char name[] = "Tarnwick";
        XClassHint hint { name, name };
        XSetClassHint (display, window, &hint);
    } };

    // Some of the desktop's panels read only _NET_WM_NAME.
    Replaced<juce::X11Symbols::XSetWMName> setTitle { table.xSetWMName, [] (::Display* display, Window window, XTextProperty* title)
    {
        XSetWMName (display, window, title);
        XChangeProperty (display, window, XInternAtom (display, "_NET_WM_NAME", False), title->encoding, 8, PropModeReplace,
                         title->value, static_cast<int> (title->nitems));
    } };
};

void DesktopWindows::setIcon (const juce::Image& icon) { interceptor->programIcon = icon; }

void DesktopWindows::raise (juce::Component& window)
{
    if (const auto* peer = window.getPeer(); peer != nullptr && Interceptor::instance != nullptr)
        bringForward (getWindow (*peer));
}

void DesktopWindows::keepUncovered (juce::Component& window)
{
    if (Interceptor::instance != nullptr)
        Interceptor::instance->dialogOwners.loginWindow = &window;               // no other window asks for that
}

// A web page in one of the program's windows was clicked. The page belongs to another process, so the toolkit doesn't notice that.
void DesktopWindows::pageClicked (const juce::Component& page, juce::uint32 time)
{
    auto* peer = page.getPeer();
    if (Interceptor::instance == nullptr || peer == nullptr || isPopUp (*peer))
        return;
    Interceptor::instance->doubleClicks.pageClicked (time);
    Interceptor::instance->minimisedWindows.stopRaisingFormerFrontWindow();      // from now on the user chooses which window is in front
    Interceptor::instance->dialogOwners.windowUsed (getWindow (*peer));
    peer->handleBroughtToFront();                        // the next dialog belongs to this window
}

// After a web page has appeared in a window: X would give the window's keys to the page under the mouse.
void DesktopWindows::sendKeysToFocusedPart (const juce::Component& page)
{
    if (const auto* peer = page.getPeer(); peer != nullptr && Interceptor::instance != nullptr)
        Interceptor::instance->windowKeys.pageShown (getWindow (*peer));
}

// A window that stays on top would cover the full-screen video of its page. So it doesn't stay on top while the video fills the screen.
void DesktopWindows::letVideoCoverWindow (const juce::Component& page, bool fillsScreen)
{
    const auto* peer = page.getPeer();
    if (peer == nullptr || Interceptor::instance == nullptr)
        return;
    const auto window = getWindow (*peer);
    auto& windowsBelowVideos = Interceptor::instance->windowsBelowVideos;
    if (fillsScreen && staysOnTop (window))
    {
        windowsBelowVideos.insert (window);
        setStaysOnTop (window, false);
    }
    else if (! fillsScreen && windowsBelowVideos.erase (window) != 0)
    {
        setStaysOnTop (window, true);
        for (const auto other : getWindowsFrontToBack())                         // some window managers leave the window's newer dialogs below it
            if (other != window && belongsTo (other, window))
                putAbove (other, window);
    }
}

void DesktopWindows::ignoreRestOfDoubleClick()
{
    if (Interceptor::instance != nullptr)
        Interceptor::instance->doubleClicks.ignoreSecondClick();
}

bool DesktopWindows::isOpen (const juce::Component& component)
{
    const auto* peer = component.getPeer();
    return peer != nullptr && Interceptor::instance != nullptr && getMapState (getWindow (*peer)) == IsViewable;
}

DesktopWindows::DesktopWindows() : interceptor (std::make_unique<Interceptor>()) {}
DesktopWindows::~DesktopWindows() = default;

}
