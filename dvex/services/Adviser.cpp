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

struct NoPicture final : platform::ScreenSource          // of a room that only tells who is there
{
    int getWidth() const override { return 16; }
    int getHeight() const override { return 16; }
    const uint32_t* getPixels() const override { return points.data(); }
    platform::ScreenArea refresh() override { return {}; }

    std::vector<uint32_t> points = std::vector<uint32_t> (16 * 16);
};

// What an adviser shows who has no display: candles that run on, ten steps a second.
class RunningChart final : public platform::ScreenSource
{
public:
    int getWidth() const override { return width; }
    int getHeight() const override { return height; }
    const uint32_t* getPixels() const override { return points.data(); }

    platform::ScreenArea refresh() override
    {
        const auto step = std::chrono::duration_cast<std::chrono::milliseconds> (std::chrono::steady_clock::now().time_since_epoch()).count() / 100;
        if (step == shown)
            return {};
        shown = step;
        for (last = std::max (last, step - static_cast<int64_t> (candles) - 1); last < step; ++last)     // no more than the picture has
        {
            closes.push_back (std::clamp (closes.empty() ? 0.5 : closes.back() + std::normal_distribution (0.0, 0.02) (random), 0.05, 0.95));
            if (closes.size() > candles + 1)
                closes.erase (closes.begin());
        }
        paint();
        return { 0, 0, width, height };
    }

private:
    static constexpr int width = 1280, height = 720, pitch = 16;
    static constexpr size_t candles = width / pitch;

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
        const auto at = [] (double price) { return static_cast<int> (std::lround ((1.0 - price) * height)); };
        for (size_t i = 0; i < candles; ++i)
        {
            const int left = static_cast<int> (i) * pitch, from = at (closes[i]), to = at (closes[i + 1]);
            const auto colour = to <= from ? 0xe83f3fu : 0x2fb36au;
            const int top = std::min (from, to), bottom = std::max (from, to) + 1;
            fill (left + 7, top - 12, left + 8, bottom + 12, colour);
            fill (left + 3, top, left + 12, bottom, colour);
        }
    }

    std::vector<uint32_t> points = std::vector<uint32_t> (width * height);
    std::minstd_rand random { std::random_device()() };
    std::vector<double> closes;
    int64_t shown = -1, last = 0;
};

std::u32string charactersOf (const std::string& text)    // UTF-8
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
    Room room;
    std::unique_ptr<platform::ScreenServer> server;
    bool answered = false;
};

// What the adviser sees. The viewer's thread writes the picture.
struct Adviser::View
{
    std::mutex mutex;
    std::vector<uint32_t> points;
    int width = 0, height = 0;
    std::atomic<bool> ended { false };
    std::unique_ptr<platform::ScreenViewer> viewer;
};

Adviser::Adviser() = default;
Adviser::~Adviser() { leave(); }

std::optional<Adviser::Room> Adviser::open (Request request, const Room& wanted, const std::string& display)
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

std::optional<Adviser::Room> Adviser::waiting (Request request, const std::string& phone)
{
    const std::lock_guard lock (mutex);
    for (const auto& room : rooms)
        if (room->request == request && room->room.phone == phone && ! room->answered)
            return room->room;
    return {};
}

void Adviser::closeRooms (Request request, const std::string& phone)
{
    std::vector<std::unique_ptr<OpenRoom>> closed;       // their threads end outside the lock
    const std::lock_guard lock (mutex);
    const auto over = std::stable_partition (rooms.begin(), rooms.end(), [&] (const auto& room)
    {
        return room->request != request || room->room.phone != phone;
    });
    std::move (over, rooms.end(), std::back_inserter (closed));
    rooms.erase (over, rooms.end());
}

void Adviser::accepted (const std::string& phone, const std::string& address, const std::string& password)
{
    if (! waiting (Request::control, phone))
        return;                                          // the adviser has left meanwhile
    auto next = std::make_shared<View>();
    next->viewer = std::make_unique<platform::ScreenViewer> (address, password, platform::ScreenEvents {
        .onPicture = [seen = next.get()] (const uint32_t* pixels, int width, int height, platform::ScreenArea area)
        {
            const std::lock_guard lock (seen->mutex);
            if (seen->width != width || seen->height != height)
            {
                seen->points.assign (pixels, pixels + static_cast<size_t> (width) * static_cast<size_t> (height));
                seen->width = width, seen->height = height;
                return;
            }
            for (int y = area.y; y < area.y + area.height; ++y)
                std::copy_n (pixels + y * width + area.x, area.width, seen->points.begin() + y * width + area.x);
        },
        .onEnd = [seen = next.get()] (bool) { seen->ended = true; } });

    const std::lock_guard lock (mutex);
    for (const auto& room : rooms)
        room->answered |= room->request == Request::control && room->room.phone == phone;
    view.swap (next);                                    // the former view is destroyed once the lock is free
}

void Adviser::refused (const std::string& phone) { closeRooms (Request::control, phone); }

void Adviser::leave()
{
    std::vector<std::unique_ptr<OpenRoom>> closed;
    std::shared_ptr<View> former;
    const std::lock_guard lock (mutex);
    closed.swap (rooms);
    former.swap (view);
}

template <typename Function> bool Adviser::withView (Function function)
{
    std::shared_ptr<View> present;
    {
        const std::lock_guard lock (mutex);
        present = view;
    }
    if (present == nullptr || present->ended)
        return false;
    {
        const std::lock_guard lock (present->mutex);
        if (present->width == 0)
            return false;
    }
    return function (*present);
}

bool Adviser::click (int x, int y)
{
    return withView ([&] (View& seen)
    {
        for (const int buttons : { 0, 1, 0 })
            seen.viewer->movePointer (x, y, buttons);
        return true;
    });
}

bool Adviser::type (const std::string& text)
{
    return withView ([&] (View& seen)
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
    return withView ([&] (View& seen)
    {
        const std::lock_guard lock (seen.mutex);
        const auto png = pngOf (seen.points, seen.width, seen.height);
        return ! png.empty() && runtime::writeFile (file, png);
    });
}
}
