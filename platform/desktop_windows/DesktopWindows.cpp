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

// The desktop's tray shows the icon. Without a tray it would be a tiny window of its own, which gets the keyboard of the next one that
// closes.
bool isTrayIcon (Window window) { return ! getWindowProperty (window, "_KDE_NET_WM_SYSTEM_TRAY_WINDOW_FOR", XA_WINDOW).empty(); }

Window getParent (Window window)
{
    Window root = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    if (XQueryTree (getDisplay(), window, &root, &parent, &children, &count) != 0 && children != nullptr)
        XFree (children);
    return parent;
}

Window findFrame (Window window)
{
    const auto parent = getParent (window);
    return parent == 0 || parent == DefaultRootWindow (getDisplay()) ? window : findFrame (parent);
}

// The window manager leaves call-outs and menus where they are, above all windows that it manages. So a dialog that a call-out opens would lie
// below it: this puts whatever waits for the dialog below that.
void putAboveMenus (Window dialog)
{
    XWindowChanges belowDialog {};
    belowDialog.sibling = findFrame (dialog);
    belowDialog.stack_mode = Below;
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
    {
        auto* peer = juce::ComponentPeer::getPeer (i);
        if (! isManagedByDesktop (*peer) && peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
            XConfigureWindow (getDisplay(), getWindow (*peer), CWSibling | CWStackMode, &belowDialog);
    }
}
}

struct DesktopWindows::Watch
{
    Watch()
    {
        instance = this;
        constexpr long chosenByToolkit = SubstructureNotifyMask;                 // would be lost otherwise: each choice replaces the former one
        XSelectInput (getDisplay(), DefaultRootWindow (getDisplay()), chosenByToolkit | StructureNotifyMask | PropertyChangeMask);
        DoubleClicks::followDesktop();
    }

    ~Watch() { instance = nullptr; }

    //==================================================================================================================
    // What the toolkit asks

    // The toolkit opens a window, or shows an open one again. False: X isn't to do so, because the window stays closed, or is opened by the window
    // manager or the desktop's tray.
    bool willOpen (Window window)
    {
        auto* peer = findPeer (window);
        if (peer == nullptr || ! isManagedByDesktop (*peer))
            return true;
        if (! peer->getComponent().isVisible())
            return false;                                // release 8 of the toolkit brings hidden windows forward, too
        if (isTrayIcon (window) || (isMinimised (window) && DialogOwners::isMinimisedWithOwner (window)))
            return false;

        justShownWindow = window;
        if (isMinimised (window))
            activate (window);                           // some window managers keep minimised windows open, and opening them again does nothing
        else if (getMapState (window) == IsUnmapped)
            prepareToOpen (window, *peer);
        else if (! minimisedWindows.areComingBack())     // windows that come back together keep their owners
            dialogOwners.willShowAgain (*peer);
        return true;
    }

    // The window manager reads all this while it opens the window.
    void prepareToOpen (Window window, juce::ComponentPeer& peer)
    {
        if (! takesKeys (peer))
        {
            XWMHints hints {};
            hints.flags = InputHint;                     // its value is False: the window manager is to leave the keyboard where it is
            XSetWMHints (getDisplay(), getWindow (peer), &hints);
        }
        if (programIcon.isValid())
            peer.setIcon (programIcon);
        setLastUse (window, windowKeys.getLastPress());
        dialogOwners.willOpen (peer);
        windowPlaces.willOpen (window);
        minimisedWindows.windowOpened (peer.getComponent());
    }

    void unmap (Window window)
    {
        const auto heir = chooseKeyboardHeir (window);
        XUnmapWindow (getDisplay(), window);
        giveKeyboardTo (heir);
    }

    void destroy (Window window)
    {
        const auto heir = chooseKeyboardHeir (window);
        XDestroyWindow (getDisplay(), window);
        giveKeyboardTo (heir);
    }

    // Which window gets the keyboard of one that closes: some window managers would give it to any other. 0: the closing window hasn't got the
    // keyboard, or the window manager decides.
    Window chooseKeyboardHeir (Window closing)
    {
        const bool hasKeyboard = closing == keyboardHeir                         // it is about to get that of the one that has closed before
                                 || juce::XWindowSystem::getInstance()->isFocused (closing);
        if (! hasKeyboard)
            return 0;
        const auto* outerPeer = findPeer (getParent (closing));                  // there is one when only a web page inside a window goes
        keyboardHeir = outerPeer != nullptr ? getWindow (*outerPeer) : dialogOwners.findKeyboardHeir (closing);
        return keyboardHeir;
    }

    static void giveKeyboardTo (Window heir)
    {
        if (heir != 0 && ! isMinimised (heir))           // a page goes with its minimised window, which must not come back for that
            activate (heir);
    }

    // The toolkit asks the window manager for something by a message. False: the message isn't sent, because something else sees to that, or because
    // it would do harm.
    bool mayReachWindowManager (const XEvent& event)
    {
        if (event.type != ClientMessage)
            return true;
        const auto& request = event.xclient;
        const auto asksFor = [&request] (const char* name) { return request.message_type == XInternAtom (getDisplay(), name, False); };
        if (asksFor ("WM_CHANGE_STATE"))                 // the window is to be minimised: one with an owner goes and comes back together with that
            return getOwner (request.window) == 0;
        if (asksFor ("_NET_WM_STATE"))
        {
            const bool isToBeMaximised = request.data.l[0] != 0;                 // the toolkit changes no other state
            windowPlaces.willMaximise (request.window, isToBeMaximised);
            return false;
        }
        return ! asksFor ("_NET_ACTIVE_WINDOW") || mayComeForward (request);
    }

    // The toolkit asks for a window to come forward, with the keyboard. With each such window, it also asks for the dialog that waits for an answer.
    // That isn't needed, since a dialog stays above its owner, and would give the dialog the keyboard. So only a window that has just been shown may.
    bool mayComeForward (const XClientMessageEvent& request)
    {
        const auto window = request.window;
        if (auto* peer = findPeer (window); peer != nullptr && ! isManagedByDesktop (*peer))    // the window manager leaves call-outs and menus alone
        {
            if (! peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
                bringForward (window);
            return false;
        }
        const bool hasJustBeenShown = window == justShownWindow;
        justShownWindow = 0;

        // The toolkit passes on the time that setLastUse has written: there is one only while another program is in use. Whether the window gets the
        // keyboard is then up to the window manager, which goes by that time.
        const bool isOtherProgramInUse = request.data.l[1] != CurrentTime;
        return hasJustBeenShown && ! isOtherProgramInUse;
    }

    //==================================================================================================================
    // What the window manager tells

    // Sees each event of the X server before the toolkit does.
    void eventArrived (const XEvent& event)
    {
        const auto window = event.xany.window;
        justShownWindow = 0;                             // the toolkit asks for the keyboard right after showing a window, or not at all
        if ((event.type == ButtonPress || event.type == ButtonRelease) && event.xbutton.button <= Button3)           // the others are the wheel
            MenuMouse::buttonChanged (window);

        switch (event.type)
        {
            case ButtonPress:
                windowUsed (window, event.xbutton.time);
                break;
            case keyPress:
                WindowKeys::readModifiers (event.xkey);
                windowUsed (window, event.xkey.time);
                break;
            case MapNotify:
                windowOpened (event.xmap.window);
                break;
            case ConfigureNotify:
                if (window == DefaultRootWindow (getDisplay()) && event.xconfigure.window == window)
                    windowPlaces.screensChanged();
                else
                    windowPlaces.stateChanged (window);  // some window managers tell the new size first
                break;
            case PropertyNotify:
                propertyChanged (window, event.xproperty.atom);
                break;
            case FocusIn:
                keyboardHeir = 0;                        // the keyboard has arrived there, or elsewhere
                windowKeys.keyboardArrived (window, dialogOwners.getLastUsed());
                break;
            default:
                break;
        }
    }

    // Its user has pressed a key or a button there.
    void windowUsed (Window window, Time time)
    {
        minimisedWindows.forgetFrontWindow();
        windowKeys.pressed (time);
        if (const auto* peer = findPeer (window); peer != nullptr && isManagedByDesktop (*peer))
            dialogOwners.windowUsed (getWindow (*peer));
    }

    // Finds out where in the window the mouse is from its place on the screen. The place in the window that the event itself names is wrong while
    // the window manager hasn't yet put an opening window where it stays, and when the mouse is ahead of the window's edge that it drags.
    static void correctPlaceOfMouse (auto& event)
    {
        if (auto* peer = findPeer (event.window))
        {
            const auto place = peer->globalToLocal (juce::Point (event.x_root, event.y_root));
            event.x = place.x;
            event.y = place.y;
        }
    }

    // A move of the mouse that drags the edge of a window, when the next move is there already. If each one counted, the window would follow the
    // mouse for seconds, since it takes a while to get its new size. Elsewhere each one counts: a line drawn by hand goes through all of them.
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
        if (peer == nullptr || ! isManagedByDesktop (*peer))
            return;
        if (! peer->getComponent().isVisible())
            return unmap (window);                       // the program closed it while it was opening, and X ignored that
        windowPlaces.opened (window);
        forgetLastUse (window);                          // from now on its user decides who has the keyboard
        if (peer->getComponent().isCurrentlyModal())
            putAboveMenus (window);
        checkMinimised (window);
    }

    // The window manager tells what it has changed by properties, of the whole screen or of one window.
    void propertyChanged (Window window, Atom property)
    {
        const auto is = [property] (const char* name) { return property == XInternAtom (getDisplay(), name, False); };
        if (is ("_NET_WORKAREA"))
            windowPlaces.screensChanged();
        else if (is ("_NET_ACTIVE_WINDOW"))
            activeWindowChanged();
        else if (is ("_NET_CLIENT_LIST_STACKING"))
            stackingOrderChanged();
        else if (is ("_NET_WM_STATE"))
            windowStateChanged (window);
    }

    void activeWindowChanged()
    {
        windowKeys.giveToOverlookedCallOut (dialogOwners.getLastUsed());
        juce::MessageManager::callAsync (&closeMenusOverOthers);
    }

    void stackingOrderChanged() { dialogOwners.update(); }

    void windowStateChanged (Window window)              // minimised, maximised or neither
    {
        windowPlaces.stateChanged (window);
        checkMinimised (window);
    }

    // The user has gone on to another program. The toolkit closes its menus then only once the mouse has been over them.
    static void closeMenusOverOthers()
    {
        const auto active = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_ACTIVE_WINDOW", XA_WINDOW);
        if (! active.empty() && active[0] != 0 && findPeer (active[0]) == nullptr)
            juce::PopupMenu::dismissAllActiveMenus();
    }

    // Called whenever a window may have been minimised or brought back. First the toolkit has to hear of it, then the rest of the program.
    void checkMinimised (Window window)
    {
        if (! minimisedWindows.stateChanged (window))
            return;
        makeToolkitLookAgain (window);
        juce::MessageManager::callAsync ([window]
        {
            if (auto* peer = findPeer (window))
                instance->minimisedOrBack (*peer);
        });
    }

    // Makes the toolkit find out where the window stands and whether it is minimised, as it does for each event of this kind. It handles this one
    // before all others.
    static void makeToolkitLookAgain (Window window)
    {
        XEvent event {};
        event.type = GravityNotify;
        event.xany.display = getDisplay();               // without it, Xlib crashes when it asks an input method whether it wants the event
        event.xany.window = window;
        XPutBackEvent (getDisplay(), &event);
    }

    // A window has been minimised or brought back, and the toolkit knows it.
    void minimisedOrBack (juce::ComponentPeer& peer)
    {
        const juce::Component::SafePointer<juce::Component> window (&peer.getComponent());
        if (peer.isMinimised())
        {
            juce::PopupMenu::dismissAllActiveMenus();    // the window manager leaves them on the empty screen
            const bool wentAlone = getOwner (getWindow (peer)) == 0 && ! MinimisedWindows::isMainWindowMinimised();
            if (wentAlone)
                minimisedWindows.forgetFrontWindow();    // its user doesn't want to see it: it mustn't come back to the front
        }
        dialogOwners.update();
        minimisedWindows.bringBackFrontWindow (dialogOwners);
        if (window != nullptr && window->getPeer() == &peer)
            WindowKeys::passToComponent (peer);
    }

    static inline Watch* instance = nullptr;

    DialogOwners dialogOwners;
    MinimisedWindows minimisedWindows;
    WindowPlaces windowPlaces;
    WindowKeys windowKeys;
    DoubleClicks doubleClicks;
    juce::Image programIcon;
    Window justShownWindow = 0;                          // by the toolkit, and no event has come since
    Window keyboardHeir = 0;                             // the window that is about to get the keyboard of one that has closed
    std::set<Window> windowsBelowFilms;                  // not kept on top while their film fills the screen
    std::map<Visual*, Colormap> colourMaps;

    //==================================================================================================================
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
        if (instance->windowKeys.isPressedAlready (*event) || instance->doubleClicks.isIgnored (*event) || isOutdatedMove (display, *event))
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
        if (instance->willOpen (window))
            XMapWindow (display, window);
    } };

    Replaced<juce::X11Symbols::XUnmapWindow> unmapWindow { table.xUnmapWindow, [] (::Display*, Window window)
    {
        if (const auto* peer = findPeer (window); peer != nullptr && ! isManagedByDesktop (*peer))
            instance->windowKeys.giveBack (window, instance->dialogOwners.getLastUsed());
        instance->unmap (window);
    } };

    Replaced<juce::X11Symbols::XDestroyWindow> destroyWindow { table.xDestroyWindow, [] (::Display*, Window window)
    {
        instance->windowPlaces.closed (window);
        instance->minimisedWindows.closed (window);
        instance->windowsBelowFilms.erase (window);
        instance->destroy (window);
    } };

    Replaced<juce::X11Symbols::XMoveResizeWindow> moveWindow { table.xMoveResizeWindow,
        [] (::Display* display, Window window, int x, int y, unsigned width, unsigned height)
    {
        if (instance->windowPlaces.willMove (window, { x, y, static_cast<int> (width), static_cast<int> (height) }))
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
        if (const auto* wanted = instance->windowPlaces.findWanted (from))
        {
            *newX = wanted->x + x;
            *newY = wanted->y + y;
        }
        else if (peer->isMinimised() && &peer->getComponent() != getMainWindow())
            *newX += beyondScreens;
        return result;
    } };

    Replaced<juce::X11Symbols::XQueryPointer> findMouse { table.xQueryPointer, MenuMouse::find };

    Replaced<juce::X11Symbols::XSetInputFocus> giveFocus { table.xSetInputFocus, [] (::Display*, Window window, int revert, Time time)
    {
        instance->windowKeys.give (window, revert, time);
    } };

    Replaced<juce::X11Symbols::XGetInputFocus> findFocus { table.xGetInputFocus, [] (::Display* display, Window* window, int* revert)
    {
        XGetInputFocus (display, window, revert);
        WindowKeys::tellFormerWindow (*window);
    } };

    Replaced<juce::X11Symbols::XSendEvent> sendEvent { table.xSendEvent,
                                                       [] (::Display* display, Window window, Bool propagate, long mask, XEvent* event)
    {
        return instance->mayReachWindowManager (*event) ? XSendEvent (display, window, propagate, mask, event) : 1;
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
        instance->windowPlaces.addLimits (*peer, *hints);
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

void DesktopWindows::setIcon (const juce::Image& icon) { watch->programIcon = icon; }

void DesktopWindows::raise (juce::Component& window)
{
    if (const auto* peer = window.getPeer(); peer != nullptr && Watch::instance != nullptr)
        bringForward (getWindow (*peer));
}

void DesktopWindows::keepUncovered (juce::Component& window)
{
    if (Watch::instance != nullptr)
        Watch::instance->dialogOwners.uncoveredWindow = &window;
}

// A web page in one of the program's windows was clicked. The page belongs to another process, so the toolkit doesn't notice that.
void DesktopWindows::pageClicked (const juce::Component& page, juce::uint32 time)
{
    auto* peer = page.getPeer();
    if (Watch::instance == nullptr || peer == nullptr || ! isManagedByDesktop (*peer))
        return;
    Watch::instance->doubleClicks.pageClicked (time);
    Watch::instance->minimisedWindows.forgetFrontWindow();
    Watch::instance->dialogOwners.windowUsed (getWindow (*peer));
    peer->handleBroughtToFront();                        // the next dialog belongs to this window
}

// After a web page has appeared in a window: X would give the window's keys to the page under the mouse.
void DesktopWindows::sendKeysToFocusedPart (const juce::Component& page)
{
    if (const auto* peer = page.getPeer(); peer != nullptr && Watch::instance != nullptr)
        Watch::instance->windowKeys.pageShown (getWindow (*peer));
}

// Some window managers would leave a window that stays on top above its own full-screen film.
void DesktopWindows::letVideoCoverWindow (const juce::Component& page, bool isRunning)
{
    const auto* peer = page.getPeer();
    if (peer == nullptr || Watch::instance == nullptr)
        return;
    const auto window = getWindow (*peer);
    auto& windowsBelowFilms = Watch::instance->windowsBelowFilms;
    if (isRunning && staysOnTop (window))
    {
        windowsBelowFilms.insert (window);
        keepOnTop (window, false);
    }
    else if (! isRunning && windowsBelowFilms.erase (window) != 0)
    {
        keepOnTop (window, true);
        for (const auto other : getWindowOrder())        // some window managers leave the window's newer dialogs below it
            if (other != window && belongsTo (other, window))
                putAbove (other, window);
    }
}

void DesktopWindows::ignoreRestOfDoubleClick()
{
    if (Watch::instance != nullptr)
        Watch::instance->doubleClicks.ignoreRest();
}

bool DesktopWindows::isOpen (const juce::Component& component)
{
    const auto* peer = component.getPeer();
    return peer != nullptr && Watch::instance != nullptr && getMapState (getWindow (*peer)) == IsViewable;
}

DesktopWindows::DesktopWindows() : watch (std::make_unique<Watch>()) {}
DesktopWindows::~DesktopWindows() = default;

}
