#include "services/Adviser.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <random>
#include <thread>
#include <utility>

#include "platform/screen_link/ScreenLink.h"
#include "runtime/Files.h"
#include "services/WebFiles.h"

namespace service
{
namespace
{
constexpr auto roomFolder = "market/rooms";

// The room of a remote control shows nothing: it only tells that the adviser is there.
struct NoPicture final : platform::ScreenSource
{
    int getWidth() const override { return 16; }
    int getHeight() const override { return 16; }
    const uint32_t* getPixels() const override { return points.data(); }
    platform::ScreenArea refresh() override { return {}; }

    std::vector<uint32_t> points = std::vector<uint32_t> (16 * 16);
};

// Takes the place of the adviser's screen in a demonstration: a made-up chart that gets a new candle every tenth of a second.
class RunningChart final : public platform::ScreenSource
{
public:
    int getWidth() const override { return width; }
    int getHeight() const override { return height; }
    const uint32_t* getPixels() const override { return points.data(); }

    platform::ScreenArea refresh() override
    {
        using namespace std::chrono;
        const auto tenthOfSecond = duration_cast<milliseconds> (steady_clock::now().time_since_epoch()).count() / 100;
        if (tenthOfSecond == paintedTenth)
            return {};

        const auto missingCandles = std::min (tenthOfSecond - paintedTenth, static_cast<int64_t> (maxCloses));
        for (int64_t i = 0; i < missingCandles; ++i)
            addClose();
        paintedTenth = tenthOfSecond;
        paint();
        return { 0, 0, width, height };
    }

private:
    static constexpr int width = 1280, height = 720, pitch = 16;
    static constexpr size_t candles = width / pitch, maxCloses = candles + 1;            // a candle opens at the close before

    // The price takes a random walk between 0, the lower edge of the picture, and 1, the upper edge.
    void addClose()
    {
        closes.push_back (std::clamp (closes.empty() ? 0.5 : closes.back() + std::normal_distribution (0.0, 0.02) (random), 0.05, 0.95));
        if (closes.size() > maxCloses)
            closes.erase (closes.begin());
    }

    void fill (int left, int top, int right, int bottom, uint32_t colour)
    {
        for (int y = std::max (top, 0); y < std::min (bottom, height); ++y)
            std::fill_n (points.begin() + y * width + left, right - left, colour);
    }

    void paint()
    {
        fill (0, 0, width, height, 0x14171f);
        for (int y = 0; y < height; y += 90)
            fill (0, y, width, y + 1, 0x2c3140);
        const auto yOf = [] (double price) { return static_cast<int> (std::lround ((1.0 - price) * height)); };
        for (size_t i = 0; i < candles; ++i)
        {
            const int left = static_cast<int> (i) * pitch, openY = yOf (closes[i]), closeY = yOf (closes[i + 1]);
            constexpr uint32_t red = 0xe83f3f, green = 0x2fb36a;
            const auto colour = closeY <= openY ? red : green;           // red rises, as is usual in China
            const int top = std::min (openY, closeY), bottom = std::max (openY, closeY) + 1;
            fill (left + 7, top - 12, left + 8, bottom + 12, colour);    // the wick
            fill (left + 3, top, left + 12, bottom, colour);             // the body
        }
    }

    std::vector<uint32_t> points = std::vector<uint32_t> (width * height);
    std::minstd_rand random { std::random_device()() };
    std::vector<double> closes;
    int64_t paintedTenth = 0;                            // of a second, by the steady clock
};

// Decodes UTF-8: the first byte of a character tells how many follow, and each of these has six more bits of it.
std::u32string charactersOf (const std::string& text)
{
    std::u32string result;
    for (size_t i = 0; i < text.size();)
    {
        const auto first = static_cast<unsigned char> (text[i++]);
        const int following = first >= 0xf0 ? 3 : first >= 0xe0 ? 2 : first >= 0xc0 ? 1 : 0;
        auto character = static_cast<char32_t> (following == 0 ? first : first & (0x3f >> following));
        for (int k = 0; k < following && i < text.size(); ++k)
            character = character << 6 | (static_cast<unsigned char> (text[i++]) & 0x3f);
        result += character;
    }
    return result;
}
}

struct Adviser::OpenRoom
{
    Request request;
    Room details;
    std::unique_ptr<platform::ScreenServer> server;
    bool answered = false;
};

// What the adviser sees. The viewer's thread writes the picture.
struct Adviser::UserScreen
{
    std::mutex mutex;
    std::vector<uint32_t> points;
    int width = 0, height = 0;
    std::atomic<bool> ended { false };
    std::unique_ptr<platform::ScreenViewer> viewer;
};

Adviser::Adviser() = default;
Adviser::~Adviser() { leave(); }

// Opens the room in which the adviser waits for the user's answer. A demonstration shows the adviser's display, or a made-up chart.
std::optional<Adviser::Room> Adviser::openRoom (Request request, const Room& wanted, const std::string& display)
{
    closeRooms (request, wanted.phone);
    runtime::makeFolder (roomFolder, 0700);

    auto room = std::make_unique<OpenRoom> (OpenRoom { request, wanted, nullptr });
    room->server = platform::ScreenServer::start ({ .path = std::string (roomFolder) + "/" + wanted.id, .password = wanted.token,
                                                    .open = [=]() -> std::unique_ptr<platform::ScreenSource>
    {
        if (request == Request::control)
            return std::make_unique<NoPicture>();
        if (display.empty())
            return std::make_unique<RunningChart>();
        return platform::openDisplay (display, false);
    } });
    if (room->server == nullptr)
        return {};
    const std::lock_guard lock (mutex);
    rooms.push_back (std::move (room));
    return wanted;
}

// The room in which the adviser waits for this user's answer.
std::optional<Adviser::Room> Adviser::findWaitingRoom (Request request, const std::string& phone)
{
    const std::lock_guard lock (mutex);
    for (const auto& room : rooms)
        if (room->request == request && room->details.phone == phone && ! room->answered)
            return room->details;
    return {};
}

void Adviser::closeRooms (Request request, const std::string& phone)
{
    // Declared before the lock, and so destroyed once it is free: each room waits until its thread has ended.
    std::vector<std::unique_ptr<OpenRoom>> closedRooms;
    const std::lock_guard lock (mutex);
    const auto firstClosed = std::stable_partition (rooms.begin(), rooms.end(), [&] (const auto& room)
    {
        const bool staysOpen = room->request != request || room->details.phone != phone;
        return staysOpen;
    });
    std::move (firstClosed, rooms.end(), std::back_inserter (closedRooms));
    rooms.erase (firstClosed, rooms.end());
}

// The user lets the adviser control his computer: from now on, the adviser sees its screen.
void Adviser::startControl (const std::string& phone, const std::string& address, const std::string& password)
{
    const bool hasAdviserLeft = ! findWaitingRoom (Request::control, phone);
    if (hasAdviserLeft)
        return;
    auto newScreen = std::make_shared<UserScreen>();
    newScreen->viewer = std::make_unique<platform::ScreenViewer> (address, password, platform::ScreenEvents {
        .onPicture = [seen = newScreen.get()] (const uint32_t* pixels, int width, int height, platform::ScreenArea area)
        {
            const std::lock_guard lock (seen->mutex);
            const bool hasNewSize = seen->width != width || seen->height != height;
            if (hasNewSize)
            {
                seen->points.assign (pixels, pixels + static_cast<size_t> (width) * static_cast<size_t> (height));
                seen->width = width, seen->height = height;
                return;
            }
            for (int y = area.y; y < area.y + area.height; ++y)
                std::copy_n (pixels + y * width + area.x, area.width, seen->points.begin() + y * width + area.x);
        },
        .onEnd = [seen = newScreen.get()] (bool) { seen->ended = true; } });

    const std::lock_guard lock (mutex);
    for (const auto& room : rooms)
        if (room->request == Request::control && room->details.phone == phone)
            room->answered = true;
    userScreen.swap (newScreen);                         // so the former one is destroyed after the lock is free
}

void Adviser::refused (const std::string& phone) { closeRooms (Request::control, phone); }

// Closes all rooms and ends the control.
void Adviser::leave()
{
    // Declared before the lock, and so destroyed once it is free: each of them waits until its thread has ended.
    std::vector<std::unique_ptr<OpenRoom>> closedRooms;
    std::shared_ptr<UserScreen> closedScreen;
    const std::lock_guard lock (mutex);
    closedRooms.swap (rooms);
    closedScreen.swap (userScreen);
}

// Does something with the user's screen. False: the adviser doesn't control it, or has no picture of it yet.
template <typename Function> bool Adviser::withUserScreen (Function function)
{
    std::shared_ptr<UserScreen> present;
    {
        const std::lock_guard lock (mutex);
        present = userScreen;
    }
    if (present == nullptr || present->ended)
        return false;
    {
        const std::lock_guard lock (present->mutex);
        const bool hasPicture = present->width > 0;
        if (! hasPicture)
            return false;
    }
    return function (*present);
}

bool Adviser::click (int x, int y)
{
    return withUserScreen ([&] (UserScreen& seen)
    {
        constexpr int noButton = 0, leftButton = 1;
        for (const int pressed : { noButton, leftButton, noButton })
            seen.viewer->movePointer (x, y, pressed);
        return true;
    });
}

bool Adviser::type (const std::string& text)
{
    return withUserScreen ([&] (UserScreen& seen)
    {
        for (const auto character : charactersOf (text))
        {
            for (const bool down : { true, false })
                seen.viewer->pressKey (platform::keySymbolOf (character), down);
            std::this_thread::sleep_for (std::chrono::milliseconds (15));        // no faster than hands
        }
        return true;
    });
}

bool Adviser::savePicture (const std::string& file)
{
    return withUserScreen ([&] (UserScreen& seen)
    {
        const std::lock_guard lock (seen.mutex);
        const auto png = pngOf (seen.points, seen.width, seen.height);
        return ! png.empty() && runtime::writeFile (file, png);
    });
}
}
