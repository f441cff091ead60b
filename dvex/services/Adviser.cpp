#include "services/Adviser.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <random>
#include <thread>
#include <utility>

#include <rapidjson/memorystream.h>

#include "platform/screen_link/ScreenLink.h"
#include "runtime/Files.h"
#include "services/WebFiles.h"

namespace service
{
namespace
{
constexpr auto roomFolder = "market/rooms";

// The room of a remote control shows nothing: it only tells that the adviser is there.
struct NoPicture final : platform::SharedScreen
{
    int getWidth() const override { return 16; }
    int getHeight() const override { return 16; }
    uint32_t* getPixels() override { return points.data(); }
    platform::ScreenArea refresh() override { return {}; }

    std::vector<uint32_t> points = std::vector<uint32_t> (16 * 16);
};

// Takes the place of the adviser's screen in a demonstration: a made-up chart that gets a new candle every tenth of a second.
class RunningChart final : public platform::SharedScreen
{
public:
    int getWidth() const override { return width; }
    int getHeight() const override { return height; }
    uint32_t* getPixels() override { return points.data(); }

    // Adds a candle for each tenth of a second that has passed since the last picture.
    platform::ScreenArea refresh() override
    {
        using namespace std::chrono;
        const auto tenthOfSecond = duration_cast<milliseconds> (steady_clock::now().time_since_epoch()).count() / 100;
        if (tenthOfSecond == paintedTenth)
            return {};
        const auto missingCandles = std::min<int64_t> (tenthOfSecond - paintedTenth, maxCloses);
        for (int64_t i = 0; i < missingCandles; ++i)
            addClose();
        paintedTenth = tenthOfSecond;
        paint();
        return { 0, 0, width, height };
    }

private:
    static constexpr int width = 1280, height = 720, candleDistance = 16;
    static constexpr size_t maxCloses = width / candleDistance + 1;      // a candle opens at the close before

    // The price takes a random walk between 0, the lower edge of the picture, and 1, the upper edge.
    void addClose()
    {
        double close = 0.5;
        if (! closes.empty())
            close = closes.back() + std::normal_distribution (0.0, 0.02) (random);
        closes.push_back (std::clamp (close, 0.05, 0.95));
        if (closes.size() > maxCloses)
            closes.erase (closes.begin());
    }

    void paint()
    {
        constexpr uint32_t background = 0x14171f, gridColour = 0x2c3140;
        constexpr int gridDistance = 90;
        fill (0, 0, width, height, background);
        for (int y = 0; y < height; y += gridDistance)
            fill (0, y, width, y + 1, gridColour);
        for (size_t i = 1; i < closes.size(); ++i)
            paintCandle (static_cast<int> (i - 1) * candleDistance, closes[i - 1], closes[i]);
    }

    // A candle whose price rises is red, as is usual in China.
    void paintCandle (int left, double open, double close)
    {
        const auto yOf = [] (double price) { return static_cast<int> (std::lround ((1.0 - price) * height)); };
        const int openY = yOf (open), closeY = yOf (close);
        const int top = std::min (openY, closeY), bottom = std::max (openY, closeY) + 1;
        constexpr uint32_t red = 0xe83f3f, green = 0x2fb36a;
        const auto colour = closeY <= openY ? red : green;
        fill (left + 7, top - 12, left + 8, bottom + 12, colour);        // the wick
        fill (left + 3, top, left + 12, bottom, colour);                 // the body
    }

    void fill (int left, int top, int right, int bottom, uint32_t colour)
    {
        for (int y = std::max (top, 0); y < std::min (bottom, height); ++y)
            std::fill_n (points.begin() + y * width + left, right - left, colour);
    }

    std::vector<uint32_t> points = std::vector<uint32_t> (width * height);
    std::minstd_rand random { std::random_device()() };
    std::vector<double> closes;
    int64_t paintedTenth = 0;                            // of a second, by the steady clock
};

// What the user sees in a room: a display of the adviser, or else a made-up chart. For remote control, the adviser sees the user's screen instead.
std::unique_ptr<platform::SharedScreen> openScreenForUser (Adviser::RoomPurpose purpose, const std::string& display)
{
    if (purpose == Adviser::RoomPurpose::remoteControl)
        return std::make_unique<NoPicture>();
    if (display.empty())
        return std::make_unique<RunningChart>();
    constexpr bool withMouseAndKeys = false;
    return platform::openDisplay (display, withMouseAndKeys);
}

std::u32string charactersOf (const std::string& text)
{
    std::u32string characters;
    rapidjson::MemoryStream stream (text.data(), text.size());
    while (stream.Peek() != '\0')
    {
        unsigned character = 0;
        if (rapidjson::UTF8<>::Decode (stream, &character))
            characters += character;
    }
    return characters;
}
}

struct Adviser::OpenRoom
{
    bool isFor (RoomPurpose wanted, const std::string& phone) const { return purpose == wanted && details.phone == phone; }
    RoomPurpose purpose;
    Room details;
    std::unique_ptr<platform::ScreenServer> server;
    bool hasUserAnswered = false;
};

// The screen of a user who lets the adviser control his computer. The viewer brings each change of it, on a thread of its own.
struct Adviser::UserScreen
{
    UserScreen (const std::string& address, const std::string& password)
        : viewer (address, password, { .onPicture = std::bind_front (&UserScreen::update, this), .onEnd = [this] (bool) { isShown = false; } }) {}

    void update (const uint32_t* newPixels, int newWidth, int newHeight, platform::ScreenArea changed)
    {
        const std::lock_guard lock (mutex);
        if (newWidth != width || newHeight != height)
        {
            width = newWidth;
            height = newHeight;
            pixels.resize (static_cast<size_t> (width) * static_cast<size_t> (height));
            changed = { 0, 0, width, height };
        }
        for (int y = changed.y; y < changed.y + changed.height; ++y)
            std::copy_n (newPixels + y * width + changed.x, changed.width, pixels.begin() + y * width + changed.x);
        isShown = true;
    }

    std::mutex mutex;
    std::vector<uint32_t> pixels;
    int width = 0, height = 0;
    std::atomic<bool> isShown { false };                 // there is a picture, and the user hasn't ended the control
    platform::ScreenViewer viewer;
};

Adviser::Adviser() = default;
Adviser::~Adviser() { leave(); }

// Starts the server to which the user's program connects. In a demonstration, the server sends pictures of the
// adviser's screen, or a made-up chart if `adviserScreen` is empty.
static std::unique_ptr<platform::ScreenServer> startServer (Adviser::RoomPurpose purpose, const Adviser::Room& room, const std::string& adviserScreen)
{
    // The server listens on a socket in this folder. Other users of the computer can't open the folder.
    runtime::makeFolder (roomFolder, 0700);
    return platform::ScreenServer::start ({ .socketPath = std::string (roomFolder) + "/" + room.id, .password = room.token,
                                            .screen = openScreenForUser (purpose, adviserScreen) });
}

// Opens a "room": a connection on which an adviser of customer service waits for a user. There are two purposes. In a
// demonstration, the user watches the adviser's screen. In remote control, the adviser controls the user's computer.
bool Adviser::openRoom (RoomPurpose purpose, const Room& room, const std::string& adviserScreen)
{
    // The new room replaces an earlier one for the same user, who is known by his phone number.
    closeRooms (purpose, room.phone);

    auto server = startServer (purpose, room, adviserScreen);
    if (server == nullptr)
        return false;
    const std::lock_guard lock (mutex);
    rooms.push_back (std::make_unique<OpenRoom> (OpenRoom { purpose, room, std::move (server) }));
    return true;
}

std::optional<Adviser::Room> Adviser::findWaitingRoom (RoomPurpose purpose, const std::string& phone)
{
    const std::lock_guard lock (mutex);
    for (const auto& room : rooms)
        if (room->isFor (purpose, phone) && ! room->hasUserAnswered)
            return room->details;
    return {};
}

// Closes the rooms in which the adviser waits for a user. This may take a moment, so the lock is free meanwhile.
void Adviser::closeRooms (RoomPurpose purpose, const std::string& phone)
{
    std::vector<std::unique_ptr<OpenRoom>> closedRooms;
    std::unique_lock lock (mutex);
    for (auto& room : rooms)
        if (room->isFor (purpose, phone))
            closedRooms.push_back (std::move (room));
    std::erase (rooms, nullptr);
    lock.unlock();
    closedRooms.clear();
}

// Shows an adviser of customer service the screen of a user who has just agreed to remote control of his computer. The
// adviser has waited for this answer in a "room", which is kept for the user's phone number.
void Adviser::startControl (const std::string& phone, const std::string& addressOfScreen, const std::string& password)
{
    // Without a waiting room, the user's answer comes too late, or for the second time.
    if (! findWaitingRoom (RoomPurpose::remoteControl, phone))
        return;
    auto newScreen = std::make_shared<UserScreen> (addressOfScreen, password);

    // Mark the room as answered, so that findWaitingRoom() doesn't find it again.
    std::unique_lock lock (mutex);
    for (const auto& room : rooms)
        if (room->isFor (RoomPurpose::remoteControl, phone))
            room->hasUserAnswered = true;

    // The new screen replaces the adviser's former one. Closing that may take a moment, so the lock is given up first.
    auto formerScreen = std::exchange (userScreen, std::move (newScreen));
    lock.unlock();
    formerScreen.reset();
}

void Adviser::endControlRequest (const std::string& phone) { closeRooms (RoomPurpose::remoteControl, phone); }

// Ends all that the adviser does for users. This may take a moment, so the lock is free meanwhile.
void Adviser::leave()
{
    std::unique_lock lock (mutex);
    auto closedRooms = std::exchange (rooms, {});
    auto closedScreen = std::exchange (userScreen, nullptr);
    lock.unlock();
    closedScreen.reset();
    closedRooms.clear();
}

// The screen that the adviser controls. Null: he controls none, or has no picture of it yet.
std::shared_ptr<Adviser::UserScreen> Adviser::findControlledScreen()
{
    const std::lock_guard lock (mutex);
    return userScreen != nullptr && userScreen->isShown ? userScreen : nullptr;
}

bool Adviser::click (int x, int y)
{
    const auto screen = findControlledScreen();
    if (screen == nullptr)
        return false;
    constexpr int noButton = 0, leftButton = 1;
    for (const int pressedButton : { noButton, leftButton, noButton })
        screen->viewer.movePointer (x, y, pressedButton);
    return true;
}

bool Adviser::type (const std::string& text)
{
    const auto screen = findControlledScreen();
    if (screen == nullptr)
        return false;
    constexpr std::chrono::milliseconds pauseBetweenKeys { 15 };
    for (const auto character : charactersOf (text))
    {
        const auto key = platform::keySymbolOf (character);
        for (const bool isDown : { true, false })
            screen->viewer.pressKey (key, isDown);
        std::this_thread::sleep_for (pauseBetweenKeys);
    }
    return true;
}

bool Adviser::savePicture (const std::string& file)
{
    const auto screen = findControlledScreen();
    if (screen == nullptr)
        return false;
    const std::lock_guard lock (screen->mutex);
    const auto png = pngOf (screen->pixels, screen->width, screen->height);
    return ! png.empty() && runtime::writeFile (file, png);
}
}
