// A screen that one program shows to another program of the same user: the picture goes one way, mouse and keys go the other way. Each side has a
// thread of its own, and neither side makes its owner wait. Built into the program and into the market data library.
#pragma once

#include <algorithm>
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

// The smallest area that holds both areas. An empty area doesn't count.
inline ScreenArea unite (const ScreenArea& first, const ScreenArea& second)
{
    if (first.width == 0)
        return second;
    if (second.width == 0)
        return first;
    const int left = std::min (first.x, second.x), right = std::max (first.x + first.width, second.x + second.width);
    const int top = std::min (first.y, second.y), bottom = std::max (first.y + first.height, second.y + second.height);
    return { left, top, right - left, bottom - top };
}

struct PointerShape { uint16_t width = 0, height = 0, hotX = 0, hotY = 0; std::vector<uint32_t> pixels {}; };      // ARGB

// What a server shows. Only the server's thread uses this once it runs.
class SharedScreen
{
public:
    virtual ~SharedScreen() = default;                   // releases all buttons and keys that the viewer holds down

    virtual ScreenArea refresh() = 0;                    // brings the picture up to date and returns the part that has changed
    virtual bool isLost() const { return false; }        // the screen can't be shown any more
    virtual int getWidth() const = 0;
    virtual int getHeight() const = 0;
    virtual uint32_t* getPixels() = 0;                   // 0x00rrggbb, in place until the size changes; the server draws the mouse pointer there

    virtual std::optional<PointerShape> takePointerShape() { return {}; }        // only when it has changed
    virtual void writePointerPlaceTo (int& /*x*/, int& /*y*/) {}
    virtual void movePointer (int /*x*/, int /*y*/, int /*buttons*/) {}          // bit 0: the left button
    virtual void pressKey (uint32_t /*symbol*/, bool /*isDown*/) {}              // X key symbols
};

std::unique_ptr<SharedScreen> openDisplay (const std::string& name, bool withMouseAndKeys);      // "": the program's own X display

struct ScreenServerSettings
{
    std::string socketPath;                              // at which viewers connect; only this user can
    std::string password;                                // of which eight characters count
    std::unique_ptr<SharedScreen> screen;
    bool endsWithViewer = false;                         // false: others may follow, one at a time
    int  longestWaitForViewer = 0;                       // seconds; 0: the server waits for ever
    std::function<void()> onViewerCame {};               // this and onEnd are called on the server's thread
    std::function<void()> onEnd {};                      // the server has ended by itself, not by its owner
};

class ScreenServer
{
public:
    static std::unique_ptr<ScreenServer> start (ScreenServerSettings settings);
    ~ScreenServer();                                     // doesn't wait for the viewer

private:
    ScreenServer (ScreenServerSettings settings, int listeningSocket);
    void run (const std::stop_token& stopToken);

    ScreenServerSettings settings;
    const int listeningSocket;
    std::jthread thread;
};

struct ScreenEvents                                      // all are called on the viewer's thread
{
    std::function<void (const uint32_t* pixels, int width, int height, ScreenArea changed)> onPicture;   // 0x00rrggbb
    std::function<void (bool hadPicture)> onEnd {};      // the connection has ended, or there was none
};

class ScreenViewer
{
public:
    ScreenViewer (std::string socketPath, std::string password, ScreenEvents events);
    ~ScreenViewer();                                     // doesn't wait for the server

    void movePointer (int x, int y, int buttons);
    void pressKey (uint32_t symbol, bool isDown);

private:
    struct Session;
    const std::unique_ptr<Session> session;
    std::jthread thread;
};

uint32_t keySymbolOf (char32_t character);               // what pressKey takes for a character
void setScreenLinkLog (void (*writeLine) (const char* line));    // of all servers and viewers in this process; null: no log

} // namespace platform
