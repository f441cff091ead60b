// A screen shared with one other process of the same user: picture one way, mouse and keys the other. Each side has a
// thread of its own, and neither ever makes its owner wait. Built into the program and into the market data library.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace platform
{
struct ScreenArea { int x = 0, y = 0, width = 0, height = 0; };

struct PointerShape { int width = 0, height = 0, hotX = 0, hotY = 0; std::vector<uint32_t> pixels {}; };   // ARGB

// What is shown. Made and used on the server's thread only.
class ScreenSource
{
public:
    virtual ~ScreenSource() = default;                   // lets go of all that the visitor held down

    virtual ScreenArea refresh() = 0;                    // brings the picture up to date and says what changed
    virtual int getWidth() const = 0;                    // 0: the screen is lost
    virtual int getHeight() const = 0;
    virtual int getRowLength() const { return getWidth(); }                      // in pixels
    // 0x00rrggbb, in place until the size changes. They must be writable: the server draws the mouse pointer into them while it sends a picture.
    virtual const uint32_t* getPixels() const = 0;

    virtual std::optional<PointerShape> takePointerShape() { return {}; }        // only when it has changed
    virtual void getPointer (int& /*x*/, int& /*y*/) {}
    virtual void movePointer (int /*x*/, int /*y*/, int /*buttons*/) {}          // bit 0: the left button
    virtual void pressKey (uint32_t /*symbol*/, bool /*down*/) {}                // X key symbols
};

std::unique_ptr<ScreenSource> openDisplay (const std::string& name, bool control);     // an X display; "" the program's own; null: none

struct ScreenDoor
{
    std::string path;                                    // of the socket, which only this user can open
    std::string password;                                // eight characters count
    std::function<std::unique_ptr<ScreenSource>()> open;
    bool endsWithVisitor = false;                        // otherwise others may follow, one at a time
    int  patience = 0;                                   // seconds without any visitor until it closes; 0: for good
    std::function<void()> onVisitor {};                  // both come from the server's thread
    std::function<void()> onEnd {};                      // the server has ended by itself, not by its owner
};

class ScreenServer
{
public:
    static std::unique_ptr<ScreenServer> start (ScreenDoor door);                // null: there is no screen or no socket
    ~ScreenServer();                                     // waits for its thread, not for the visitor

private:
    ScreenServer (ScreenDoor door, int socket, std::unique_ptr<ScreenSource> source);
    void run();

    const ScreenDoor door;
    const int doorSocket;
    std::unique_ptr<ScreenSource> source;
    std::atomic<bool> closing { false };
    std::atomic<int> visitorLineCopy { -1 };             // a copy of the visitor's descriptor, to cut the line from any thread; -1: nobody is there
    std::thread thread;
};

struct ScreenEvents                                      // all come from the viewer's thread
{
    std::function<void (const uint32_t* pixels, int width, int height, ScreenArea changed)> onPicture;   // 0x00rrggbb
    std::function<void (bool hadPicture)> onEnd {};      // the line has gone, or was never there
};

class ScreenViewer
{
public:
    ScreenViewer (std::string path, std::string password, ScreenEvents events);
    ~ScreenViewer();                                     // at once, also when the other side hangs

    void movePointer (int x, int y, int buttons);
    void pressKey (uint32_t symbol, bool down);

private:
    struct Line;
    const std::shared_ptr<Line> line;
    std::thread thread;
};

uint32_t keySymbolOf (char32_t character);               // what pressKey takes for a character
void setScreenLinkLog (void (*sink) (const char* line)); // null: silence. For the whole process

} // namespace platform
