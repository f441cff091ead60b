// An X display as a shared screen: the X server writes the picture into memory that it shares with the program, and tells what has changed.
#include <sys/shm.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <set>

#include "platform/screen_link/ScreenLink.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/XTest.h>
#include <X11/extensions/Xdamage.h>
#include <X11/extensions/Xfixes.h>
#include <X11/extensions/Xrender.h>
#include <X11/keysym.h>

namespace platform
{
namespace
{
std::atomic<Display*> displayThatMayEnd { nullptr };
XIOErrorHandler usualHandler = nullptr;                  // ends the program when a display ends

int endProgramUnlessDisplayMayEnd (Display* display) { return display == displayThatMayEnd ? 0 : usualHandler (display); }
void setToTrue (Display*, void* flag) { *static_cast<std::atomic<bool>*> (flag) = true; }

// A display is a connection to an X server, which shows windows. When one ends, the X library usually ends the program.
// This lets the program go on when this display ends, and sets hasEnded to true then.
void surviveEndOf (Display* display, std::atomic<bool>& hasEnded)
{
    displayThatMayEnd = display;

    // The library has one handler for the end of any display. XSetIOErrorHandler returns the former one, which goes on
    // serving the other displays. A second call would return the new handler itself.
    static std::once_flag isHandlerSet;
    std::call_once (isHandlerSet, [] { usualHandler = XSetIOErrorHandler (endProgramUnlessDisplayMayEnd); });

    // After the handler, the library calls setToTrue for this display, instead of exit().
    XSetIOErrorExitHandler (display, setToTrue, &hasEnded);
}

// Puts the pictures of all windows together. In a Wayland session, the X server has no picture of the whole screen.
class WindowPictures
{
public:
    // Makes a picture of the screen's size, into which the windows are painted.
    WindowPictures (Display* itsDisplay, int itsWidth, int itsHeight) : display (itsDisplay), width (itsWidth), height (itsHeight)
    {
        const int screen = DefaultScreen (display);
        pixmap = XCreatePixmap (display, DefaultRootWindow (display), static_cast<unsigned> (width), static_cast<unsigned> (height),
                                static_cast<unsigned> (DefaultDepth (display, screen)));
        screenPicture = XRenderCreatePicture (display, pixmap, XRenderFindVisualFormat (display, DefaultVisual (display, screen)), 0, nullptr);
    }

    ~WindowPictures() { XRenderFreePicture (display, screenPicture); XFreePixmap (display, pixmap); }

    // Paints all windows of the screen, from the lowest to the highest.
    Pixmap paintWindows()
    {
        clearPicture();
        Window root = 0, parent = 0, *windows = nullptr;
        unsigned windowCount = 0;
        XQueryTree (display, DefaultRootWindow (display), &root, &parent, &windows, &windowCount);
        for (unsigned i = 0; i < windowCount; ++i)
            paint (windows[i]);
        if (windows != nullptr)
            XFree (windows);
        return pixmap;
    }

private:
    void clearPicture()
    {
        const XRenderColor black { 0, 0, 0, 0xffff };
        XRenderFillRectangle (display, PictOpSrc, screenPicture, &black, 0, 0, static_cast<unsigned> (width), static_cast<unsigned> (height));
    }

    // Paints a window, if it can be seen, into the picture of the screen, over the windows below it.
    void paint (Window window)
    {
        XWindowAttributes attributes;
        if (XGetWindowAttributes (display, window, &attributes) == 0 || attributes.map_state != IsViewable)
            return;

        // GNOME puts all minimised windows below a transparent one that covers the screen. They mustn't be in the
        // picture, so it is cleared. Other transparent windows (InputOnly) have nothing to paint.
        if (hidesAll (attributes))
            clearPicture();
        else if (attributes.c_class != InputOnly)
            copyToPicture (window, attributes);
    }

    // GNOME hides minimised windows below a transparent window that covers the screen.
    bool hidesAll (const XWindowAttributes& window) const { return window.c_class == InputOnly && window.width >= width && window.height >= height; }

    // Paints a window and all that it contains into the picture of the screen.
    void copyToPicture (Window window, const XWindowAttributes& attributes)
    {
        const auto* format = XRenderFindVisualFormat (display, attributes.visual);
        if (format == nullptr)
            return;
        const XRenderPictureAttributes withChildWindows { .subwindow_mode = IncludeInferiors };
        const auto windowPicture = XRenderCreatePicture (display, window, format, CPSubwindowMode, &withChildWindows);
        constexpr int noMask = 0, left = 0, top = 0;
        XRenderComposite (display, PictOpOver, windowPicture, noMask, screenPicture, left, top, noMask, noMask, attributes.x, attributes.y,
                          static_cast<unsigned> (attributes.width), static_cast<unsigned> (attributes.height));
        XRenderFreePicture (display, windowPicture);
    }

    Display* const display;
    const int width, height;
    Pixmap pixmap = 0;
    Picture screenPicture = 0;                           // paints into the pixmap
};

class XScreen final : public SharedScreen
{
public:
    // Prepares to show a display, the screen of an X server, to a viewer in another program. WAYLAND_DISPLAY tells that
    // this program runs in a Wayland session. That says nothing about other displays than the program's own.
    XScreen (Display* itsDisplay, bool isOwnDisplay, bool withMouseAndKeys) : display (itsDisplay), root (DefaultRootWindow (itsDisplay)),
        takesMouseAndKeys (withMouseAndKeys), isWayland (isOwnDisplay && std::getenv ("WAYLAND_DISPLAY") != nullptr)
    {
        // When a display ends that isn't the program's own, the X library would end the program, too. Instead, the
        // library will now set the member isDisplayLost to true.
        if (! isOwnDisplay)
            surviveEndOf (display, isDisplayLost);
    }

    ~XScreen() override
    {
        releaseMouseAndKeys();
        freePicture();
        XCloseDisplay (display);
    }

    // Has the X server report all changes of the screen from now on, and takes the first picture. False: the X server can't do that.
    bool start()
    {
        if (! canShareAndReportChanges() || (takesMouseAndKeys && ! canMoveMouseAndPressKeys()))
            return false;
        XSelectInput (display, root, StructureNotifyMask);
        XFixesSelectCursorInput (display, root, XFixesDisplayCursorNotifyMask);
        damage = XDamageCreate (display, root, XDamageReportBoundingBox);
        return takePicture (DisplayWidth (display, DefaultScreen (display)), DisplayHeight (display, DefaultScreen (display)));
    }

    bool isLost() const override { return isDisplayLost; }
    int getWidth() const override { return width; }
    int getHeight() const override { return height; }
    uint32_t* getPixels() override { return reinterpret_cast<uint32_t*> (memory.shmaddr); }

    // Brings the picture of the screen up to date, and returns the area that has changed since the last call.
    ScreenArea refresh() override
    {
        // While this reads, it may turn out that the display has ended.
        const auto changes = readChanges();
        if (isDisplayLost)
            return {};
        const bool hasNewSize = changes.width != width || changes.height != height;
        if (hasNewSize)
            return changeSize (changes.width, changes.height);

        // In a Wayland session, the X server only knows single windows, and not the whole screen.
        return isWayland ? copyWindows() : copyScreen (changes.area);
    }

    // The shape of the mouse pointer, if it has changed since the last call.
    std::optional<PointerShape> takePointerShape() override
    {
        if (! hasNewPointerShape)
            return {};
        hasNewPointerShape = false;
        auto* shape = XFixesGetCursorImage (display);
        if (shape == nullptr)
            return {};
        PointerShape result { shape->width, shape->height, shape->xhot, shape->yhot };
        result.pixels.assign (shape->pixels, shape->pixels + shape->width * shape->height);
        XFree (shape);
        return result;
    }

    void writePointerPlaceTo (int& x, int& y) override
    {
        Window unusedWindow;
        int unusedPlace;
        unsigned unusedButtons;
        XQueryPointer (display, root, &unusedWindow, &unusedWindow, &x, &y, &unusedPlace, &unusedPlace, &unusedButtons);
    }

    // Moves the mouse pointer to this place, and holds down those buttons that the viewer holds down.
    void movePointer (int x, int y, int buttons) override
    {
        if (! takesMouseAndKeys)
            return;
        constexpr int currentScreen = -1;
        XTestFakeMotionEvent (display, currentScreen, x, y, 0);
        holdButtons (buttons);
        XFlush (display);
    }

    // The viewer has pressed or released a key. The key is known by its symbol, such as "a" or Return, since it may lie elsewhere on this keyboard.
    void pressKey (uint32_t symbol, bool isDown) override
    {
        if (! takesMouseAndKeys)
            return;
        const auto heldKey = heldKeys.find (symbol);
        const bool wasDown = heldKey != heldKeys.end();
        if (isDown && wasDown)
            sendKey (heldKey->second.code, true);        // A key that is held down repeats.
        else if (isDown)
            holdDown (symbol);
        else if (wasDown)
        {
            release (heldKey->second);
            heldKeys.erase (heldKey);
        }
        XFlush (display);
    }

private:
    struct HeldKey { KeyCode code; bool withShift; };
    struct ScreenChanges { ScreenArea area; int width, height; };

    // Whether the X server can share its picture and report changes. Notes the numbers by which it will mark its reports.
    bool canShareAndReportChanges()
    {
        int unused = 0;
        return XShmQueryExtension (display) && XDamageQueryExtension (display, &firstDamageEvent, &unused)
               && XFixesQueryExtension (display, &firstFixesEvent, &unused);
    }

    void reportChangesFromNowOn() { XDamageSubtract (display, damage, None, None); }
    bool canMoveMouseAndPressKeys() const { int unused = 0; return XTestQueryExtension (display, &unused, &unused, &unused, &unused); }

    // Reads what the X server has reported since the last call. Returns the area that has changed, and the present size of the screen.
    ScreenChanges readChanges()
    {
        ScreenChanges changes { {}, width, height };
        while (XPending (display) > 0)
        {
            XEvent event;
            XNextEvent (display, &event);
            if (isChangeOfPicture (event))
                changes.area = unite (changes.area, getChangedArea (reinterpret_cast<const XDamageNotifyEvent&> (event)));
            else if (isChangeOfSize (event))
            {
                changes.width = event.xconfigure.width;
                changes.height = event.xconfigure.height;
            }
            else if (isChangeOfPointer (event))
                hasNewPointerShape = true;
            else if (event.type == MappingNotify)
                XRefreshKeyboardMapping (&event.xmapping);
        }
        return changes;
    }

    bool isChangeOfPicture (const XEvent& event) const { return event.type == firstDamageEvent + XDamageNotify; }
    bool isChangeOfSize (const XEvent& event) const { return event.type == ConfigureNotify && event.xconfigure.window == root; }
    bool isChangeOfPointer (const XEvent& event) const { return event.type == firstFixesEvent + XFixesCursorNotify; }
    static ScreenArea getChangedArea (const XDamageNotifyEvent& event) { return { event.area.x, event.area.y, event.area.width, event.area.height }; }

    // The part of an area that lies on the screen. If the screen has just become smaller, a changed area may reach beyond its edges.
    ScreenArea findPartOnScreen (const ScreenArea& area) const
    {
        const int left = std::max (area.x, 0), right = std::min (area.x + area.width, width);
        const int top = std::max (area.y, 0), bottom = std::min (area.y + area.height, height);
        if (left >= right || top >= bottom)
            return {};
        return { left, top, right - left, bottom - top };
    }

    // The screen has a new size. Takes a new picture of the screen, and returns the picture's whole area.
    ScreenArea changeSize (int newWidth, int newHeight)
    {
        freePicture();

        // Without memory for a picture of this size, the screen can't be shown any more. So the display counts as lost.
        isDisplayLost = ! takePicture (newWidth, newHeight);
        return { 0, 0, newWidth, newHeight };
    }

    // Copies the rows of a changed area into the picture, and returns the part of the area that lies on the screen.
    ScreenArea copyScreen (const ScreenArea& changedArea)
    {
        const auto area = findPartOnScreen (changedArea);
        if (area.width == 0)
            return {};
        reportChangesFromNowOn();                        // before the copy, so that changes during it aren't missed
        copyRows (root, area.y, area.y + area.height);
        return area;
    }

    // Holds down exactly these mouse buttons, one for each bit. Bit 0 is the left button.
    void holdButtons (int buttons)
    {
        constexpr int buttonCount = 7;                   // with those of the wheel
        for (int i = 0; i < buttonCount; ++i)
        {
            const bool wasDown = (heldButtons >> i) & 1, isDown = (buttons >> i) & 1;
            if (isDown != wasDown)
                XTestFakeButtonEvent (display, static_cast<unsigned> (i + 1), isDown, 0);
        }
        heldButtons = buttons;
    }

    // Holds down the key that types this symbol, and Shift if the symbol needs it.
    void holdDown (uint32_t symbol)
    {
        auto key = XKeysymToKeycode (display, symbol);
        if (key == 0)
            key = addToKeyboard (symbol);
        if (key == 0)
            return;
        const bool withShift = needsShift (key, symbol);
        if (withShift)
            sendShift (true);
        sendKey (key, true);
        heldKeys.emplace (symbol, HeldKey { key, withShift });
    }

    void release (const HeldKey& key)
    {
        sendKey (key.code, false);
        if (key.withShift)
            sendShift (false);
    }

    void sendKey (KeyCode key, bool isDown) { XTestFakeKeyEvent (display, key, isDown, 0); }
    void sendShift (bool isDown) { sendKey (XKeysymToKeycode (display, XK_Shift_L), isDown); }

    // Whether the key types this symbol only together with Shift, and Shift isn't held down yet.
    bool needsShift (KeyCode key, uint32_t symbol) const
    {
        const bool isShiftDown = heldKeys.contains (XK_Shift_L) || heldKeys.contains (XK_Shift_R);
        const auto symbolWithoutShift = XkbKeycodeToKeysym (display, key, 0, 0), symbolWithShift = XkbKeycodeToKeysym (display, key, 0, 1);
        return ! isShiftDown && symbol != symbolWithoutShift && symbol == symbolWithShift;
    }

    // Lets an unused key type a character that the keyboard lacks, such as a Chinese one. Returns 0 if no key is unused.
    KeyCode addToKeyboard (uint32_t symbol)
    {
        const auto key = chooseUnusedKey();
        if (key == 0)
            return 0;
        setSymbol (key, symbol);
        changedKeys.insert (key);
        XSync (display, False);
        return key;
    }

    // Takes the unused keys in turn. Returns 0 if each key of the keyboard is used.
    KeyCode chooseUnusedKey()
    {
        if (unusedKeys.empty())
            unusedKeys = findUnusedKeys();
        if (unusedKeys.empty())
            return 0;
        const auto key = unusedKeys.front();
        unusedKeys.erase (unusedKeys.begin());
        unusedKeys.push_back (key);
        return key;
    }

    // Finds some keys that type nothing on this keyboard.
    std::vector<KeyCode> findUnusedKeys() const
    {
        constexpr size_t enoughKeys = 12;
        std::vector<KeyCode> found;
        int firstKey = 0, lastKey = 0, symbolsPerKey = 0;
        XDisplayKeycodes (display, &firstKey, &lastKey);
        auto* symbols = XGetKeyboardMapping (display, static_cast<KeyCode> (firstKey), lastKey - firstKey + 1, &symbolsPerKey);
        for (int key = lastKey; key >= firstKey && found.size() < enoughKeys; --key)
        {
            const auto* symbolsOfKey = symbols + (key - firstKey) * symbolsPerKey;
            const bool typesNothing = std::all_of (symbolsOfKey, symbolsOfKey + symbolsPerKey, [] (KeySym symbol) { return symbol == NoSymbol; });
            if (typesNothing)
                found.push_back (static_cast<KeyCode> (key));
        }
        XFree (symbols);
        return found;
    }

    // From now on, the key types this symbol, with and without Shift.
    void setSymbol (KeyCode key, KeySym symbol)
    {
        std::array symbols { symbol, symbol };
        XChangeKeyboardMapping (display, key, static_cast<int> (symbols.size()), symbols.data(), 1);
    }

    // Leaves the mouse and the keyboard as they were before the viewer came.
    void releaseMouseAndKeys()
    {
        for (const auto& [symbol, key] : heldKeys)
            release (key);
        holdButtons (0);
        for (const auto key : changedKeys)
            setSymbol (key, NoSymbol);                   // unused keys that were made to type the viewer's characters type nothing again
        XSync (display, False);
    }

    // Takes the first picture of a screen of this size. Returns false if that isn't possible.
    bool takePicture (int newWidth, int newHeight)
    {
        width = newWidth;
        height = newHeight;

        // The X server writes the picture into memory that it shares with the program.
        if (! makeSharedMemory())
            return false;

        // In a Wayland session, the X server has no picture of the whole screen (root), but only of each window. So
        // these are painted into one picture.
        if (isWayland)
            windowPictures = std::make_unique<WindowPictures> (display, width, height);
        const Drawable source = isWayland ? windowPictures->paintWindows() : root;
        copyRows (source, 0, height);
        return true;
    }

    // Makes room for a picture in memory that the X server shares with the program. False: that isn't possible.
    bool makeSharedMemory()
    {
        if (! createImage())
            return false;
        const auto size = static_cast<size_t> (image->bytes_per_line) * static_cast<size_t> (height);
        memory.shmid = shmget (IPC_PRIVATE, size, IPC_CREAT | 0600);
        auto* const address = shmat (memory.shmid, nullptr, 0);
        if (address == reinterpret_cast<void*> (-1))
            return false;
        memory.shmaddr = static_cast<char*> (address);
        XShmAttach (display, &memory);
        XSync (display, False);
        shmctl (memory.shmid, IPC_RMID, nullptr);        // the system frees the memory when neither the program nor the X server uses it any more
        return true;
    }

    // Describes the picture to the X server. False: the screen doesn't have 32 bits for each pixel.
    bool createImage()
    {
        const int screen = DefaultScreen (display);
        image = XShmCreateImage (display, DefaultVisual (display, screen), static_cast<unsigned> (DefaultDepth (display, screen)),
                                 ZPixmap, nullptr, &memory, static_cast<unsigned> (width), static_cast<unsigned> (height));
        return image != nullptr && image->bits_per_pixel == 32;
    }

    // Has the X server copy these rows of a picture to the same rows of the shared memory.
    void copyRows (Drawable source, int top, int bottom)
    {
        image->data = memory.shmaddr + top * image->bytes_per_line;
        image->height = bottom - top;
        XShmGetImage (display, source, image, 0, top, AllPlanes);
    }

    // Copies all windows into the picture, at most ten times a second, and returns the rows that have changed.
    ScreenArea copyWindows()
    {
        constexpr auto shortestPause = std::chrono::milliseconds (100);
        const auto now = std::chrono::steady_clock::now();
        if (now - lastPainted < shortestPause)
            return {};
        lastPainted = now;
        const std::vector<char> formerPicture (memory.shmaddr, memory.shmaddr + height * image->bytes_per_line);
        copyRows (windowPictures->paintWindows(), 0, height);
        return findChangedRows (formerPicture);
    }

    ScreenArea findChangedRows (const std::vector<char>& formerPicture) const
    {
        int top = 0, bottom = height;
        while (top < bottom && isRowUnchanged (formerPicture, top))
            ++top;
        while (top < bottom && isRowUnchanged (formerPicture, bottom - 1))
            --bottom;
        return top < bottom ? ScreenArea { 0, top, width, bottom - top } : ScreenArea();
    }

    bool isRowUnchanged (const std::vector<char>& formerPicture, int row) const
    {
        const int start = row * image->bytes_per_line;
        return std::memcmp (formerPicture.data() + start, memory.shmaddr + start, static_cast<size_t> (image->bytes_per_line)) == 0;
    }

    // Frees all that takePicture() has made.
    void freePicture()
    {
        windowPictures = nullptr;
        if (image == nullptr)
            return;
        if (memory.shmaddr != nullptr)
        {
            XShmDetach (display, &memory);
            XSync (display, False);
            shmdt (memory.shmaddr);
        }
        image->data = nullptr;                           // Otherwise, XDestroyImage would free the shared memory.
        XDestroyImage (image);
        image = nullptr;
        memory = {};
    }

    Display* const display;
    const Window root;
    const bool takesMouseAndKeys, isWayland;
    std::atomic<bool> isDisplayLost { false };           // it has ended, or can't be shown any more
    int firstDamageEvent = 0, firstFixesEvent = 0;       // numbers that the X server has given to the events of these extensions
    Damage damage = 0;

    int width = 0, height = 0;
    XShmSegmentInfo memory {};
    XImage* image = nullptr;
    std::unique_ptr<WindowPictures> windowPictures;
    std::chrono::steady_clock::time_point lastPainted;
    bool hasNewPointerShape = true;

    int heldButtons = 0;
    std::map<uint32_t, HeldKey> heldKeys;                // by symbol
    std::vector<KeyCode> unusedKeys;                     // in turn, so that programs have time to notice what a key types
    std::set<KeyCode> changedKeys;                       // unused keys that type something at present
};
}

// Opens an X display, so that a viewer can see it. An empty name means the program's own display. Null: the display can't be shown.
std::unique_ptr<SharedScreen> openDisplay (const std::string& name, bool withMouseAndKeys)
{
    const bool isOwnDisplay = name.empty();
    auto* display = XOpenDisplay (isOwnDisplay ? nullptr : name.c_str());
    if (display == nullptr)
        return nullptr;
    auto screen = std::make_unique<XScreen> (display, isOwnDisplay, withMouseAndKeys);
    if (! screen->start())
        return nullptr;
    return screen;
}

// The X key symbol of the key that types this character.
uint32_t keySymbolOf (char32_t character)
{
    constexpr char32_t escape = 27, firstOutsideLatin1 = 0x100, unicodeSymbols = 0x1000000;
    switch (character)
    {
        case '\n': case '\r': return XK_Return;
        case '\t':            return XK_Tab;
        case '\b':            return XK_BackSpace;
        case escape:          return XK_Escape;
        default:              return character < firstOutsideLatin1 ? character : unicodeSymbols + character;
    }
}

} // namespace platform
