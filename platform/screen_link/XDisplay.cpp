// An X display as a source: the X server writes the picture into shared memory and says what changed.
#include <sys/ipc.h>
#include <sys/shm.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <utility>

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
constexpr int buttonCount = 7;                           // with those of the wheel

std::atomic<Display*> otherDisplay { nullptr };
XIOErrorHandler formerHandler = nullptr;

// Another display than the program's own may end at any moment. Xlib would then end the program: instead, only the connection is lost, and the flag
// says so.
void surviveEndOf (Display* display, std::atomic<bool>& isLost)
{
    otherDisplay = display;
    static std::once_flag installed;
    std::call_once (installed, []
    {
        formerHandler = XSetIOErrorHandler ([] (Display* broken) { return broken == otherDisplay ? 0 : formerHandler (broken); });
    });
    XSetIOErrorExitHandler (display, [] (Display*, void* flag) { *static_cast<std::atomic<bool>*> (flag) = true; }, &isLost);
}

// In a Wayland session the screen of X stays black: each window has a picture of its own, and these are put together here. Windows of
// Wayland's own programs are missing.
class WindowPictures
{
public:
    WindowPictures (Display* itsDisplay, int itsWidth, int itsHeight) : display (itsDisplay), width (itsWidth), height (itsHeight)
    {
        const int screen = DefaultScreen (display);
        pixmap = XCreatePixmap (display, DefaultRootWindow (display), static_cast<unsigned> (width), static_cast<unsigned> (height),
                                static_cast<unsigned> (DefaultDepth (display, screen)));
        picture = XRenderCreatePicture (display, pixmap, XRenderFindVisualFormat (display, DefaultVisual (display, screen)), 0, nullptr);
    }

    ~WindowPictures()
    {
        XRenderFreePicture (display, picture);
        XFreePixmap (display, pixmap);
    }

    WindowPictures (const WindowPictures&) = delete;
    WindowPictures& operator= (const WindowPictures&) = delete;

    // Paints all windows, one over the other.
    Pixmap paint()
    {
        clear();
        Window parent = 0, *windows = nullptr;
        unsigned count = 0;
        XQueryTree (display, DefaultRootWindow (display), &parent, &parent, &windows, &count);
        for (unsigned i = 0; i < count; ++i)             // the lowest first. One that closes meanwhile is an error, which the toolkit ignores
            paint (windows[i]);
        if (windows != nullptr)
            XFree (windows);
        return pixmap;
    }

private:
    void clear()
    {
        const XRenderColor black { 0, 0, 0, 0xffff };
        XRenderFillRectangle (display, PictOpSrc, picture, &black, 0, 0, static_cast<unsigned> (width), static_cast<unsigned> (height));
    }

    // Over what has been painted so far.
    void paint (Window window)
    {
        XWindowAttributes place;
        if (XGetWindowAttributes (display, window, &place) == 0 || place.map_state != IsViewable)
            return;
        const bool isInvisible = place.c_class == InputOnly;
        const bool coversScreen = place.width >= width && place.height >= height;
        if (isInvisible && coversScreen)
            clear();                                     // GNOME puts minimised windows below such a one: all painted so far are minimised
        if (isInvisible)
            return;
        const auto* format = XRenderFindVisualFormat (display, place.visual);
        if (format == nullptr)
            return;
        XRenderPictureAttributes withContent {};
        withContent.subwindow_mode = IncludeInferiors;
        const auto source = XRenderCreatePicture (display, window, format, CPSubwindowMode, &withContent);
        XRenderComposite (display, PictOpOver, source, 0, picture, 0, 0, 0, 0, place.x, place.y,
                          static_cast<unsigned> (place.width), static_cast<unsigned> (place.height));
        XRenderFreePicture (display, source);
    }

    Display* const display;
    const int width, height;
    Pixmap pixmap = 0;
    Picture picture = 0;
};

class XScreen final : public ScreenSource
{
public:
    // isOther: it isn't the program's own display.
    XScreen (Display* itsDisplay, bool mayControl, bool isOther) : display (itsDisplay), root (DefaultRootWindow (itsDisplay)), control (mayControl),
        isWayland (! isOther && std::getenv ("WAYLAND_DISPLAY") != nullptr)
    {
        if (isOther)
            surviveEndOf (display, isLost);
    }

    ~XScreen() override
    {
        releaseAll();
        endPicture();
        XCloseDisplay (display);
    }

    bool start()
    {
        int error = 0, major = 0, minor = 0;
        if (! XShmQueryExtension (display) || ! XDamageQueryExtension (display, &damageEvent, &error)
            || ! XFixesQueryExtension (display, &fixesEvent, &error)
            || (control && ! XTestQueryExtension (display, &error, &error, &major, &minor)))
            return false;
        XFixesSelectCursorInput (display, root, XFixesDisplayCursorNotifyMask);
        XSelectInput (display, root, StructureNotifyMask);                       // for changes of the screen's size
        damage = XDamageCreate (display, root, XDamageReportBoundingBox);
        return takePicture (DisplayWidth (display, DefaultScreen (display)), DisplayHeight (display, DefaultScreen (display)));
    }

    int getWidth() const override { return width; }
    int getHeight() const override { return height; }
    int getRowLength() const override { return image->bytes_per_line / 4; }
    const uint32_t* getPixels() const override { return reinterpret_cast<const uint32_t*> (memory.shmaddr); }

    // Brings the picture up to date. The X server tells what has changed on the screen since the last call.
    ScreenArea refresh() override
    {
        const auto [damaged, newWidth, newHeight] = readEvents();
        if (isLost)
        {
            width = height = 0;
            return {};
        }
        if (newWidth != width || newHeight != height)
        {
            endPicture();
            if (! takePicture (newWidth, newHeight))
                width = height = 0;                      // nothing can be shown any more
            return { 0, 0, width, height };
        }
        if (windows != nullptr)
            return refreshWindows();

        const int left = std::max (damaged.left, 0), right = std::min (damaged.right, width);
        const int top = std::max (damaged.top, 0), bottom = std::min (damaged.bottom, height);
        if (top >= bottom || left >= right)
            return {};
        XDamageSubtract (display, damage, None, None);
        image->data = memory.shmaddr + top * image->bytes_per_line;              // only the rows that changed
        image->height = bottom - top;
        XShmGetImage (display, root, image, 0, top, AllPlanes);
        return { left, top, right - left, bottom - top };
    }

    std::optional<PointerShape> takePointerShape() override
    {
        if (! hasNewPointerShape)
            return {};
        hasNewPointerShape = false;
        auto* shape = XFixesGetCursorImage (display);
        if (shape == nullptr)
            return {};
        PointerShape result { shape->width, shape->height, shape->xhot, shape->yhot };
        result.pixels.assign (shape->pixels, shape->pixels + shape->width * shape->height);      // each pixel comes as a long
        XFree (shape);
        return result;
    }

    void getPointer (int& x, int& y) override
    {
        Window window;
        int inWindow;
        unsigned state;
        XQueryPointer (display, root, &window, &window, &x, &y, &inWindow, &inWindow, &state);
    }

    void movePointer (int x, int y, int buttons) override
    {
        if (! control)
            return;
        XTestFakeMotionEvent (display, -1, x, y, 0);
        const int changedButtons = buttons ^ heldButtons;        // one bit for each button
        for (int i = 0; i < buttonCount; ++i)
            if ((changedButtons >> i) & 1)
                XTestFakeButtonEvent (display, static_cast<unsigned> (i + 1), (buttons >> i) & 1, 0);
        heldButtons = buttons;
        XFlush (display);
    }

    // The visitor has pressed or released a key, which is named by what it means to him: his keyboard may have it elsewhere.
    void pressKey (uint32_t symbol, bool down) override
    {
        if (! control)
            return;
        const auto held = heldKeys.find (symbol);
        if (held == heldKeys.end())
        {
            if (down)
                press (symbol);
        }
        else if (down)
        {
            XTestFakeKeyEvent (display, held->second.code, True, 0);             // a held key repeats
            XFlush (display);
        }
        else
        {
            release (held->second);
            heldKeys.erase (held);
        }
    }

private:
    struct Held { KeyCode code; bool withShift; };
    struct Edges { int left, right, top, bottom; };
    struct ScreenNews { Edges damaged; int width, height; };

    // Reads what the X server has told since the last call. `damaged` is the smallest area that holds all changes: a later one needn't contain an
    // earlier one.
    ScreenNews readEvents()
    {
        ScreenNews news { { width, 0, height, 0 }, width, height };
        while (XPending (display) > 0)
        {
            XEvent event;
            XNextEvent (display, &event);
            if (event.type == damageEvent + XDamageNotify)
            {
                const auto area = reinterpret_cast<XDamageNotifyEvent&> (event).area;
                auto& [left, right, top, bottom] = news.damaged;
                left = std::min<int> (left, area.x), right = std::max<int> (right, area.x + area.width);
                top = std::min<int> (top, area.y), bottom = std::max<int> (bottom, area.y + area.height);
            }
            else if (event.type == fixesEvent + XFixesCursorNotify)
                hasNewPointerShape = true;
            else if (event.type == ConfigureNotify && event.xconfigure.window == root)
                news.width = event.xconfigure.width, news.height = event.xconfigure.height;
            else if (event.type == MappingNotify)
                XRefreshKeyboardMapping (&event.xmapping);
        }
        return news;
    }

    void press (uint32_t symbol)
    {
        Held key { XKeysymToKeycode (display, symbol), false };
        if (key.code == 0)
            key.code = lendKey (symbol);
        if (key.code == 0)
            return;

        // A character that needs Shift on this keyboard gets it, also when it needs none on the visitor's.
        const bool shiftHeld = heldKeys.contains (XK_Shift_L) || heldKeys.contains (XK_Shift_R);
        const auto plain = XkbKeycodeToKeysym (display, key.code, 0, 0), shifted = XkbKeycodeToKeysym (display, key.code, 0, 1);
        key.withShift = ! shiftHeld && symbol != plain && symbol == shifted;
        if (key.withShift)
            XTestFakeKeyEvent (display, XKeysymToKeycode (display, XK_Shift_L), True, 0);
        XTestFakeKeyEvent (display, key.code, True, 0);
        XFlush (display);
        heldKeys.emplace (symbol, key);
    }

    void release (const Held& key)
    {
        XTestFakeKeyEvent (display, key.code, False, 0);
        if (key.withShift)
            XTestFakeKeyEvent (display, XKeysymToKeycode (display, XK_Shift_L), False, 0);
        XFlush (display);
    }

    // Gives a character that the keyboard doesn't have (a Chinese one) to a key that has no meaning; 0: there is no such key. Several take turns,
    // because a program may look up what a key means only after the next character has come.
    KeyCode lendKey (uint32_t symbol)
    {
        if (spareKeys.empty())
            spareKeys = findSpareKeys();
        if (spareKeys.empty())
            return 0;
        const auto key = spareKeys[timesLent % spareKeys.size()];
        ++timesLent;
        setKey (key, symbol);
        XSync (display, False);
        return key;
    }

    std::vector<KeyCode> findSpareKeys() const
    {
        constexpr size_t mostKeys = 12;
        std::vector<KeyCode> found;
        int first = 0, last = 0, meaningsPerKey = 0;
        XDisplayKeycodes (display, &first, &last);
        auto* meanings = XGetKeyboardMapping (display, static_cast<KeyCode> (first), last - first + 1, &meaningsPerKey);
        for (int key = last; key >= first && found.size() < mostKeys; --key)
        {
            const auto* ofKey = meanings + (key - first) * meaningsPerKey;
            if (std::all_of (ofKey, ofKey + meaningsPerKey, [] (KeySym meaning) { return meaning == NoSymbol; }))
                found.push_back (static_cast<KeyCode> (key));
        }
        XFree (meanings);
        return found;
    }

    void setKey (KeyCode key, KeySym symbol)
    {
        std::array both { symbol, symbol };              // without Shift and with it
        XChangeKeyboardMapping (display, key, 2, both.data(), 1);
    }

    // Leaves mouse and keyboard as if the visitor had never been there.
    void releaseAll()
    {
        for (const auto& [symbol, key] : heldKeys)
            release (key);
        heldKeys.clear();
        for (int i = 0; i < buttonCount; ++i)
            if ((heldButtons >> i) & 1)
                XTestFakeButtonEvent (display, static_cast<unsigned> (i + 1), False, 0);
        heldButtons = 0;
        const auto lentKeys = std::min (timesLent, spareKeys.size());            // the first ones, and all once they have taken turns
        for (size_t i = 0; i < lentKeys; ++i)
            setKey (spareKeys[i], NoSymbol);
        XSync (display, False);
    }

    // Takes the first picture of a screen of this size, into memory that the X server shares with the program. False: that isn't possible.
    bool takePicture (int newWidth, int newHeight)
    {
        width = newWidth, height = newHeight;
        const int screen = DefaultScreen (display);
        image = XShmCreateImage (display, DefaultVisual (display, screen), static_cast<unsigned> (DefaultDepth (display, screen)),
                                 ZPixmap, nullptr, &memory, static_cast<unsigned> (width), static_cast<unsigned> (height));
        if (image == nullptr || image->bits_per_pixel != 32)
            return false;
        memory.shmid = shmget (IPC_PRIVATE, static_cast<size_t> (image->bytes_per_line) * static_cast<size_t> (height), IPC_CREAT | 0600);
        if (memory.shmid < 0)
            return false;
        auto* const address = shmat (memory.shmid, nullptr, 0);
        if (address == reinterpret_cast<void*> (-1))
            return false;
        memory.shmaddr = image->data = static_cast<char*> (address);
        XShmAttach (display, &memory);
        XSync (display, False);
        shmctl (memory.shmid, IPC_RMID, nullptr);        // the memory goes with its last user
        if (isWayland)
            windows = std::make_unique<WindowPictures> (display, width, height);
        XShmGetImage (display, windows != nullptr ? windows->paint() : root, image, 0, 0, AllPlanes);
        return true;
    }

    // In a Wayland session, nothing tells which windows have changed. So all are painted anew, ten times a second at most, and compared with the last
    // picture row by row.
    ScreenArea refreshWindows()
    {
        constexpr auto pause = std::chrono::milliseconds (100);
        const auto now = std::chrono::steady_clock::now();
        if (now - lastPainted < pause)
            return {};
        lastPainted = now;

        const auto rowSize = static_cast<size_t> (image->bytes_per_line);
        const std::vector<char> former (memory.shmaddr, memory.shmaddr + rowSize * static_cast<size_t> (height));
        XShmGetImage (display, windows->paint(), image, 0, 0, AllPlanes);
        const auto isSameRow = [&] (int row)
        {
            return std::memcmp (&former[rowSize * static_cast<size_t> (row)],
                                memory.shmaddr + rowSize * static_cast<size_t> (row), rowSize) == 0;
        };
        int top = 0, bottom = height;
        while (top < bottom && isSameRow (top))
            ++top;
        while (top < bottom && isSameRow (bottom - 1))
            --bottom;
        return { 0, top, top < bottom ? width : 0, bottom - top };
    }

    void endPicture()
    {
        windows = nullptr;
        if (image == nullptr)
            return;
        if (memory.shmaddr != nullptr)
        {
            XShmDetach (display, &memory);
            XSync (display, False);
            shmdt (memory.shmaddr);
        }
        image->data = nullptr;                           // or XDestroyImage would free the shared memory
        XDestroyImage (image);
        image = nullptr;
        memory = {};
    }

    Display* const display;
    const Window root;
    const bool control, isWayland;
    std::unique_ptr<WindowPictures> windows;
    std::chrono::steady_clock::time_point lastPainted;
    std::atomic<bool> isLost { false };
    int width = 0, height = 0, damageEvent = 0, fixesEvent = 0;
    Damage damage = 0;
    XShmSegmentInfo memory {};
    XImage* image = nullptr;
    bool hasNewPointerShape = true;

    int heldButtons = 0;
    std::map<uint32_t, Held> heldKeys;                   // by symbol
    std::vector<KeyCode> spareKeys;                      // which lendKey gives to characters
    size_t timesLent = 0;
};
}

std::unique_ptr<ScreenSource> openDisplay (const std::string& name, bool control)
{
    auto* display = XOpenDisplay (name.empty() ? nullptr : name.c_str());
    if (display == nullptr)
        return nullptr;
    auto screen = std::make_unique<XScreen> (display, control, ! name.empty());
    return screen->start() ? std::move (screen) : nullptr;
}

uint32_t keySymbolOf (char32_t character)
{
    switch (character)
    {
        case '\n': case '\r': return XK_Return;
        case '\t': return XK_Tab;
        case '\b': return XK_BackSpace;
        case 27:   return XK_Escape;
        default:   return character < 0x100 ? character : 0x1000000 + character; // X's rule for Latin-1 and for the rest of Unicode
    }
}

} // namespace platform
