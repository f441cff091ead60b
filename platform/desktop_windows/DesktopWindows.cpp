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

bool isRequest (const XEvent& event, const char* name)
{
    return event.type == ClientMessage && event.xclient.message_type == XInternAtom (getDisplay(), name, False);
}

bool isDesktop (Window window) { return window == DefaultRootWindow (getDisplay()); }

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
    return parent == 0 || isDesktop (parent) ? window : findFrame (parent);
}

// Puts the menus and call-outs that wait for a dialog below it. The window manager leaves these above all windows.
void putBlockedMenusBelow (Window dialog)
{
    XWindowChanges belowDialog { .sibling = findFrame (dialog), .stack_mode = Below };
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
    {
        auto* peer = juce::ComponentPeer::getPeer (i);
        if (isPopUp (*peer) && peer->getComponent().isCurrentlyBlockedByAnotherModalComponent())
            XConfigureWindow (getDisplay(), getWindow (*peer), CWSibling | CWStackMode, &belowDialog);
    }
}

void putDialogsAbove (Window owner)
{
    for (const auto window : getWindowsFrontToBack())
        if (window != owner && belongsTo (window, owner))
            putDirectlyAbove (window, owner);            // each lands below the dialogs put there before: they keep their order
}

bool isMouseOnWindowEdge()
{
    const auto* component = juce::Desktop::getInstance().getMainMouseSource().getComponentUnderMouse();
    return dynamic_cast<const juce::ResizableBorderComponent*> (component) != nullptr
           || dynamic_cast<const juce::ResizableCornerComponent*> (component) != nullptr;
}
}

// Stands between the toolkit and the X server: replaces functions of X that the toolkit calls, and sees each event first.
struct DesktopWindows::Interceptor
{
    // Asks X for the events of the desktop that the toolkit needs, and for those that this class needs: each request replaces the one before.
    Interceptor()
    {
        instance = this;
        XSelectInput (getDisplay(), DefaultRootWindow (getDisplay()), StructureNotifyMask | SubstructureNotifyMask | PropertyChangeMask);
    }

    ~Interceptor() { instance = nullptr; }

    // Shows a window, menu or tip when the toolkit asks for that.
    void show (Window window)
    {
        auto* peer = findPeer (window);
        const bool isOrdinaryWindow = peer != nullptr && ! isPopUp (*peer);
        if (! isOrdinaryWindow)
            XMapWindow (getDisplay(), window);
        else if (mayShow (window, *peer))
            openOrBringBack (window, *peer);
    }

    // Whether a window may appear. The toolkit also asks for windows that the program has hidden.
    static bool mayShow (Window window, juce::ComponentPeer& peer)
    {
        return peer.getComponent().isVisible() && ! isTrayIcon (window) && ! DialogOwners::isMinimisedWithOwner (window);
    }

    // Shows a window that the program asks for, whether the window is closed, minimised or open already.
    void openOrBringBack (Window window, juce::ComponentPeer& peer)
    {
        allowToFront (window);

        // Some window managers only hide a minimised window, which X11 still counts as open. Then openIfClosed() does
        // nothing, and only activate() brings the window back.
        if (isMinimised (window))
            activate (window);
        else if (isClosed (window))
            prepareToOpen (window, peer);
        else
            bringOpenDialogToUser (peer);
        openIfClosed (window);
    }

    // The toolkit often asks to bring windows to the front. For the moment, only this window may come there.
    void allowToFront (Window window) { windowAllowedToFront = window; }

    static bool isClosed (Window window) { return getMapState (window) == IsUnmapped; }
    static void openIfClosed (Window window) { XMapWindow (getDisplay(), window); }

    // If an open window is a dialog, puts it above the window in which the user works. But while the program's
    // minimised windows are coming back, all dialogs stay in place.
    void bringOpenDialogToUser (juce::ComponentPeer& peer)
    {
        if (! minimisedWindows.areComingBack())
            dialogOwners.putAboveWindowInUse (peer);
    }

    // Prepares a window that is about to open: whether it gets the keyboard, its icon, and where it lies. Much of this
    // is told to the window manager, the program that arranges all windows on the screen.
    void prepareToOpen (Window window, juce::ComponentPeer& peer)
    {
        // Some windows take no keys. For them, the window manager leaves the keyboard where it is.
        if (! takesKeys (peer))
        {
            XWMHints hints { .flags = InputHint, .input = False };
            XSetWMHints (getDisplay(), window, &hints);
        }
        if (programIcon.isValid())
            peer.setIcon (programIcon);

        // If the user is working in another program, that one keeps the keyboard. The window manager sees this from the
        // time when he last pressed a key or a mouse button in this program.
        preventFocusStealing (window, windowKeys.getLastPress());

        // The owner of a dialog is the window above which it always lies.
        dialogOwners.chooseOwnerOf (peer);
        windowPlaces.willOpen (window);

        // When the user brings the minimised program back, its windows appear one after the other. If the new window
        // opens meanwhile, this keeps it in front of those that appear later.
        minimisedWindows.keepInFrontOfReturningWindows (peer.getComponent());
    }

    void hide (Window window) { close (window, XUnmapWindow); }

    // Closes a window. If it has the keyboard, this chooses the next window for that: some window managers would take any.
    void close (Window window, int (*unmapOrDestroy) (::Display*, Window))
    {
        const bool hadKeyboard = hasKeyboard (window);
        const Window nextWindow = hadKeyboard ? findNextActiveWindow (window) : 0;
        unmapOrDestroy (getDisplay(), window);
        if (hadKeyboard)
            giveKeyboardTo (nextWindow);
    }

    // Gives the keyboard to a window, or to none (0). A minimised window isn't brought back for that.
    void giveKeyboardTo (Window window)
    {
        windowGettingKeyboard = window;
        if (window != 0 && ! isMinimised (window))
            activate (window);
    }

    // Whether a window has the keyboard, or is about to get it.
    bool hasKeyboard (Window window) const { return window == windowGettingKeyboard || juce::XWindowSystem::getInstance()->isFocused (window); }

    // The window that gets the keyboard when another one closes, or 0.
    Window findNextActiveWindow (Window closingWindow)
    {
        const auto* surroundingWindow = findPeer (getParent (closingWindow));
        return surroundingWindow != nullptr ? getWindow (*surroundingWindow) : dialogOwners.findNextActiveWindow (closingWindow);
    }

    // The toolkit often asks to bring a window to the front when the user doesn't want it. So this is done only for
    // menus, and for a window that was shown right before the request, while the user works in this program.
    void bringToFront (const XClientMessageEvent& request)
    {
        // A "peer" is the toolkit's object for a window. Menus are pop-ups.
        auto* peer = findPeer (request.window);
        if (peer != nullptr && isPopUp (*peer))
            return bringPopUpForward (*peer);

        // Only the window that was just shown may come to the front, and only at the first request after that. If this
        // first request is for another window, the permission ends, too.
        const bool isAllowed = request.window == windowAllowedToFront;
        windowAllowedToFront = 0;
        if (isAllowed && ! isOtherProgramInUse (request))
            activate (request.window);
    }

    static void bringPopUpForward (juce::ComponentPeer& popUp)
    {
        if (! popUp.getComponent().isCurrentlyBlockedByAnotherModalComponent())
            bringForward (getWindow (popUp));
    }

    // The toolkit's request names the time of the last key press only while the user works in another program.
    static bool isOtherProgramInUse (const XClientMessageEvent& request) { return request.data.l[1] != CurrentTime; }

    // Follows what the user, the window manager and the desktop do.
    void eventArrived (const XEvent& event)
    {
        const auto window = event.xany.window;
        switch (event.type)
        {
            case ButtonPress:
            case ButtonRelease:   return buttonChanged (event.xbutton);
            case keyPress:
            case keyRelease:      return keyChanged (event.xkey);
            case MapNotify:       return windowOpened (event.xmap.window);
            case ConfigureNotify: return isDesktop (event.xconfigure.window) ? windowPlaces.screensChanged() : windowPlaces.windowChanged (window);
            case PropertyNotify:  return propertyChanged (window, event.xproperty.atom);
            case FocusIn:         return keyboardArrived (window);
        }
    }

    void keyboardArrived (Window window)
    {
        windowGettingKeyboard = 0;
        windowKeys.keyboardArrived (window, dialogOwners.getLastUsedWindow());
    }

    // The user has pressed or released a mouse button, or turned the wheel.
    void buttonChanged (const XButtonEvent& button)
    {
        if (! DoubleClicks::isWheel (button))
            MenuMouse::letMenuAcceptClick (button.window);   // or else a menu ignores the click while the mouse is on its way to a submenu
        if (button.type == ButtonPress)
            userActedIn (button.window, button.time);
    }

    // The user has pressed or released a key. Each press also tells whether Ctrl, Shift and Alt are held, in case the toolkit has missed that.
    void keyChanged (const XKeyEvent& key)
    {
        windowKeys.noteKey (key);
        if (key.type == keyRelease)
            return;
        WindowKeys::updateModifiers (key);
        userActedIn (key.window, key.time);
    }

    void userActedIn (Window window, Time time)
    {
        windowKeys.notePress (time);
        noteThatUserWorksIn (window);
    }

    // Remembers the window in which the user has just clicked or typed. Menus and other pop-ups don't count.
    void noteThatUserWorksIn (Window windowOrPart)
    {
        // After the program was minimised, its windows come back one by one. Meanwhile, the program keeps the window in
        // front that was there before. That ends now, so that the user can bring another window to the front.
        minimisedWindows.letUserChooseFrontWindow();

        // `dialogOwners` remembers in which order the user has used the windows.
        if (const auto* peer = findOrdinaryWindow (windowOrPart))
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

    // Whether a mouse move that resizes a window is outdated, because another one in the same window, with the same buttons held, comes next.
    // If all moves counted, the window would go on changing its size for seconds after the mouse has stopped.
    static bool isOutdatedMove (::Display* display, const XEvent& event)
    {
        const bool resizesWindow = event.type == MotionNotify && isMouseOnWindowEdge();
        if (! resizesWindow || XEventsQueued (display, QueuedAfterReading) == 0)
            return false;
        XEvent next;
        XPeekEvent (display, &next);
        return next.type == MotionNotify && next.xmotion.window == event.xmotion.window && next.xmotion.state == event.xmotion.state;
    }

    // A window has just appeared on the screen. If the program has hidden it meanwhile, it disappears again. Menus and
    // other pop-ups need nothing.
    void windowOpened (Window window)
    {
        auto* peer = findOrdinaryWindow (window);
        if (peer == nullptr)
            return;
        const auto& content = peer->getComponent();
        const bool hasProgramHiddenIt = ! content.isVisible();
        if (hasProgramHiddenIt)
            return hide (window);

        windowPlaces.opened (window);
        letUserActivate (window);

        // While the user must answer a dialog, the program's open menus don't react to clicks. So they mustn't cover
        // the dialog.
        const bool mustBeAnsweredFirst = content.isCurrentlyModal();
        if (mustBeAnsweredFirst)
            putBlockedMenusBelow (window);
        updateMinimised (window);
    }

    // Follows a change that the window manager has made to a window or to the desktop.
    void propertyChanged (Window window, Atom property)
    {
        const auto is = [property] (const char* name) { return property == XInternAtom (getDisplay(), name, False); };
        if (is ("_NET_WORKAREA"))
            windowPlaces.screensChanged();
        else if (is ("_NET_ACTIVE_WINDOW"))
            activeWindowChanged();
        else if (is ("_NET_CLIENT_LIST_STACKING"))
            dialogOwners.updateOwners();
        else if (is ("_NET_WM_STATE"))
        {
            windowPlaces.windowChanged (window);         // some window managers tell the new size before they say that it is maximised
            updateMinimised (window);
        }
    }

    void activeWindowChanged()
    {
        windowKeys.ensureCallOutGetsKeys (dialogOwners.getLastUsedWindow());
        juce::MessageManager::callAsync (&closeMenusOverOtherProgram);
    }

    // When the user has gone on to another program, the toolkit would leave its menus open until the mouse passes over them.
    static void closeMenusOverOtherProgram()
    {
        const auto activeWindow = getActiveWindow().value_or (0);
        if (activeWindow != 0 && findPeer (activeWindow) == nullptr)
            juce::PopupMenu::dismissAllActiveMenus();
    }

    // If a window has been minimised or brought back, tells the toolkit, and then updates the program's other windows.
    void updateMinimised (Window window)
    {
        if (! minimisedWindows.hasChanged (window))
            return;
        minimisedWindows.noteChange (window);
        makeToolkitCheckWindow (window);

        // After the toolkit's check, update the other windows. This window may be closed by then.
        juce::MessageManager::callAsync ([window]
        {
            if (auto* peer = findPeer (window))
                instance->updateWindowsAfterChangeOf (*peer);
        });
    }

    // Makes the toolkit check where a window is and whether it is minimised. Without a display in the event, Xlib would
    // crash when it offers the event to an input method.
    static void makeToolkitCheckWindow (Window window)
    {
        constexpr int eventThatMakesToolkitCheck = GravityNotify;
        XEvent event {};
        event.xany = { .type = eventThatMakesToolkitCheck, .display = getDisplay(), .window = window };
        XPutBackEvent (getDisplay(), &event);
    }

    // Updates the program's windows after one of them has been minimised or brought back.
    void updateWindowsAfterChangeOf (juce::ComponentPeer& peer)
    {
        const auto window = getWindow (peer);
        if (peer.isMinimised())
            juce::PopupMenu::dismissAllActiveMenus();

        // All windows are minimised together with the main window. When they come back, the program keeps the window in
        // front that was there before. That ends when the user minimises a single window.
        if (hasUserMinimisedSingleWindow (peer))
            minimisedWindows.letUserChooseFrontWindow();
        dialogOwners.updateOwners();
        minimisedWindows.keepSameWindowInFront (dialogOwners);

        // A window that comes to the front may close others, and so also this one.
        const bool isStillOpen = findPeer (window) == &peer;
        if (isStillOpen)
            WindowKeys::giveKeysToComponent (peer);
    }

    // Whether the user has minimised just this window. All windows are minimised together with the main window, and a
    // dialog together with its owner, the window below it.
    static bool hasUserMinimisedSingleWindow (juce::ComponentPeer& window)
    {
        const bool hasOwner = getOwner (getWindow (window)) != 0;
        return window.isMinimised() && ! MinimisedWindows::isMainWindowMinimised() && ! hasOwner;
    }

    static inline Interceptor* instance = nullptr;

    DialogOwners dialogOwners;
    MinimisedWindows minimisedWindows;
    WindowPlaces windowPlaces;
    WindowKeys windowKeys;
    DoubleClicks doubleClicks;
    juce::Image programIcon;
    Window windowAllowedToFront = 0;                     // the one just shown, until the next event
    Window windowGettingKeyboard = 0;                    // from a window that has closed
    std::set<Window> windowsBelowVideos;                 // not kept on top while their video fills the screen
    std::map<Visual*, Colormap> colourMaps;

    juce::X11Symbols& table = getTable();

    Replaced<juce::X11Symbols::XNextEvent> nextEvent { table.xNextEvent, [] (::Display* display, XEvent* event)
    {
        const int result = XNextEvent (display, event);
        instance->windowAllowedToFront = 0;
        instance->eventArrived (*event);
        if (event->type == EnterNotify)
            correctPlaceOfMouse (event->xcrossing);
        if (event->type == MotionNotify && (event->xmotion.state & Button1Mask) != 0)
            correctPlaceOfMouse (event->xmotion);
        // Release 9 of the toolkit ignores a place that is older than its last call of moveWindow, even when that has moved nothing.
        if (event->type == ConfigureNotify)
            event->xany.serial = NextRequest (display);
        if (instance->windowKeys.repeatsCommand (*event) || instance->doubleClicks.shouldIgnore (*event) || isOutdatedMove (display, *event))
            *event = {};                                 // nobody handles that
        if (event->type == keyPress)
            WindowKeys::willHandle (event->xkey);
        return result;
    } };

    // The toolkit makes a colour map for each window, and frees none: every menu and tip would cost the display 20 KB until the program ends.
    Replaced<juce::X11Symbols::XCreateColormap> makeColourMap { table.xCreateColormap, [] (::Display* display, Window root, Visual* visual, int kind)
    {
        auto& colourMap = instance->colourMaps[visual];
        if (colourMap == 0)
            colourMap = XCreateColormap (display, root, visual, kind);
        return colourMap;
    } };

    // Makes the toolkit resize windows itself: after a short click, the window manager might follow the mouse with no button held.
    Replaced<juce::X11Symbols::XInternAtom> findAtom { table.xInternAtom, [] (::Display* display, const char* name, Bool onlyExisting) -> Atom
    {
        return std::string_view (name) == "_NET_WM_MOVERESIZE" ? 0 : XInternAtom (display, name, onlyExisting);
    } };

    Replaced<juce::X11Symbols::XMapWindow> mapWindow { table.xMapWindow, [] (::Display*, Window window) { instance->show (window); } };

    Replaced<juce::X11Symbols::XUnmapWindow> unmapWindow { table.xUnmapWindow, [] (::Display*, Window window)
    {
        if (const auto* peer = findPeer (window); peer != nullptr && isPopUp (*peer))
            instance->windowKeys.giveFocusBack (window, instance->dialogOwners.getLastUsedWindow());
        instance->hide (window);
    } };

    Replaced<juce::X11Symbols::XDestroyWindow> destroyWindow { table.xDestroyWindow, [] (::Display*, Window window)
    {
        instance->windowPlaces.closed (window);
        instance->minimisedWindows.closed (window);
        instance->windowsBelowVideos.erase (window);
        instance->close (window, XDestroyWindow);
    } };

    Replaced<juce::X11Symbols::XMoveResizeWindow> moveWindow { table.xMoveResizeWindow,
        [] (::Display*, Window window, int x, int y, unsigned width, unsigned height)
    {
        instance->windowPlaces.toolkitMoves (window, { x, y, static_cast<int> (width), static_cast<int> (height) });
        if (instance->minimisedWindows.contains (window))
            makeToolkitCheckWindow (window);             // the toolkit believes now that it covers that place
    } };

    // Tells the toolkit where a window is: one that opens is where it is wanted, and a minimised one beyond all screens, so that it gets no clicks.
    // While a window opens, it stands in the screen's corner for a moment. The toolkit would take that for a move, and write it back.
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
        const auto& request = event->xclient;
        const bool minimisesDialogAlone = isRequest (*event, "WM_CHANGE_STATE") && getOwner (request.window) != 0;
        if (isRequest (*event, "_NET_WM_STATE"))
            instance->windowPlaces.toolkitMaximises (request.window, request.data.l[0] != 0);
        else if (isRequest (*event, "_NET_ACTIVE_WINDOW"))
            instance->bringToFront (request);
        else if (! minimisesDialogAlone)
            return XSendEvent (display, window, propagate, mask, event);
        return 1;
    } };

    // Keeps the toolkit from putting waiting dialogs in order: some window managers would put them below all other windows.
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

    // Tells the toolkit whether a window is minimised or maximised. It would end a waiting dialog that is minimised, so it never hears of that.
    Replaced<juce::X11Symbols::XGetWindowProperty> readProperty { table.xGetWindowProperty,
        [] (::Display* display, Window window, Atom property, long offset, long length, Bool remove, Atom wanted,
            Atom* type, int* format, unsigned long* count, unsigned long* left, unsigned char** data)
    {
        const bool isState = property == XInternAtom (display, "WM_STATE", False);
        auto* peer = isState || property == XInternAtom (display, "_NET_WM_STATE", False) ? findPeer (window) : nullptr;
        if (peer == nullptr)
            return XGetWindowProperty (display, window, property, offset, length, remove, wanted, type, format, count, left, data);

        const bool isMinimised = instance->minimisedWindows.contains (window) && ! peer->getComponent().isCurrentlyModal (false);
        std::vector<long> states;
        if (isState)
            states.push_back (isMinimised ? IconicState : NormalState);
        if (! isState && isMinimised)
            states.push_back (static_cast<long> (XInternAtom (display, "_NET_WM_STATE_HIDDEN", False)));
        if (! isState && peer->isFullScreen())
            for (const auto* name : { "_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_MAXIMIZED_VERT" })
                states.push_back (static_cast<long> (XInternAtom (display, name, False)));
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

// The user has clicked a web page. The toolkit can't see that, as web pages belong to another process. So this does
// what has to happen in the window around the page.
void DesktopWindows::pageClicked (const juce::Component& page, juce::uint32 time)
{
    // `peer` is the toolkit's object for this window. If the window is a pop-up, it is in front already.
    auto* peer = page.getPeer();
    if (Interceptor::instance == nullptr || peer == nullptr || isPopUp (*peer))
        return;

    // The click may open a window under the mouse. The second half of a double click must not hit that window.
    Interceptor::instance->doubleClicks.ignoreSecondPageClick (time);
    Interceptor::instance->noteThatUserWorksIn (getWindow (*peer));

    // Tells the toolkit that the click has brought the window to the front.
    peer->handleBroughtToFront();
}

// After a web page has appeared in a window: X would give the window's keys to the page under the mouse.
void DesktopWindows::sendKeysToFocusedPart (const juce::Component& page)
{
    if (const auto* peer = page.getPeer(); peer != nullptr && Interceptor::instance != nullptr)
        Interceptor::instance->windowKeys.pageShown (getWindow (*peer));
}

// The user can keep a window on top of all others. If a web page in it shows a video that fills the screen, the window
// would cover the video. So it doesn't stay on top until the video ends.
void DesktopWindows::letVideoCoverWindow (const juce::Component& page, bool fillsScreen)
{
    // `peer` is the toolkit's object for the window.
    const auto* peer = page.getPeer();
    if (peer == nullptr || Interceptor::instance == nullptr)
        return;
    const auto window = getWindow (*peer);

    // Notes the window, so that it can stay on top again after the video.
    auto& windowsBelowVideos = Interceptor::instance->windowsBelowVideos;
    if (fillsScreen && staysOnTop (window))
    {
        windowsBelowVideos.insert (window);
        setStaysOnTop (window, false);
    }

    // Some window managers would leave the window's newer dialogs below it. So they are put above it.
    if (! fillsScreen && windowsBelowVideos.contains (window))
    {
        windowsBelowVideos.erase (window);
        setStaysOnTop (window, true);
        putDialogsAbove (window);
    }
}

void DesktopWindows::ignoreRestOfDoubleClick()
{
    if (Interceptor::instance != nullptr)
        Interceptor::instance->doubleClicks.ignoreRepeats();
}

bool DesktopWindows::isOpen (const juce::Component& component)
{
    const auto* peer = component.getPeer();
    return peer != nullptr && Interceptor::instance != nullptr && getMapState (getWindow (*peer)) == IsViewable;
}

DesktopWindows::DesktopWindows() : interceptor (std::make_unique<Interceptor>()) { DoubleClicks::useTimeSetForDesktop(); }
DesktopWindows::~DesktopWindows() = default;

}
