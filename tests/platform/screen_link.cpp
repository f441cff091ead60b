// A shared screen over its socket: what the viewer sees, what he may do, and that nobody waits for a side that hangs.
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <condition_variable>
#include <mutex>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/screen_link/ScreenLink.h"

namespace
{
using namespace platform;
using namespace std::chrono_literals;

// What happened on the threads of both sides, in order.
class Log
{
public:
    void add (const std::string& line)
    {
        const std::lock_guard lock (mutex);
        lines.push_back (line);
        changed.notify_all();
    }

    bool waitFor (const std::string& line)
    {
        std::unique_lock lock (mutex);
        return changed.wait_for (lock, 30s, [&] { return std::find (lines.begin(), lines.end(), line) != lines.end(); });
    }

    std::vector<std::string> get()
    {
        const std::lock_guard lock (mutex);
        return lines;
    }

private:
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> lines;
};

struct Painting final : SharedScreen                     // 40 x 30, grey, with one point that turns red when it is clicked
{
    explicit Painting (Log& itsLog) : log (itsLog), pixels (40 * 30, 0x808080) {}
    ~Painting() override { log.add ("released"); }

    int getWidth() const override { return 40; }
    int getHeight() const override { return 30; }
    uint32_t* getPixels() override { return pixels.data(); }
    ScreenArea refresh() override { return std::exchange (changed, {}); }
    void movePointer (int x, int y, int buttons) override
    {
        if (buttons == 1)
            pixels[static_cast<size_t> (y * 40 + x)] = 0xff0000, changed = { x, y, 1, 1 };
    }
    void pressKey (uint32_t symbol, bool down) override { log.add ((down ? "down " : "up ") + std::to_string (symbol)); }

    Log& log;
    std::vector<uint32_t> pixels;
    ScreenArea changed;
};

struct ScreenLink : testing::Test
{
    void SetUp() override { setScreenLinkLog (nullptr); }

    ScreenServerSettings settings()
    {
        return { .socketPath = path, .password = "secret12", .screen = std::make_unique<Painting> (log), .endsWithViewer = true,
                 .onViewerCame = [this] { log.add ("visitor"); }, .onEnd = [this] { log.add ("server ended"); } };
    }

    ScreenEvents events()
    {
        return { .onPicture = [this] (const uint32_t* pixels, int width, int height, ScreenArea)
                 {
                     log.add (std::to_string (width) + "x" + std::to_string (height));
                     log.add (pixels[5 * 40 + 7] == 0xff0000 ? "red" : "grey");
                 },
                 .onEnd = [this] (bool hadPicture) { log.add (hadPicture ? "over" : "never there"); } };
    }

    const std::string path = "screen_link_" + std::to_string (getpid());
    Log log;
};

TEST_F (ScreenLink, ShowsThePictureAndTakesMouseAndKeys)
{
    auto server = ScreenServer::start (settings());
    ASSERT_NE (server, nullptr);
    struct stat file {};
    ASSERT_EQ (stat (path.c_str(), &file), 0);
    EXPECT_EQ (file.st_mode & 0777, 0600u) << "others could open it";

    auto viewer = std::make_unique<ScreenViewer> (path, "secret12", events());
    EXPECT_TRUE (log.waitFor ("40x30") && log.waitFor ("grey") && log.waitFor ("visitor"));
    viewer->movePointer (7, 5, 1);
    viewer->movePointer (30, 25, 0);                      // else the picture of the pointer would cover the point
    EXPECT_TRUE (log.waitFor ("red"));
    viewer->pressKey (keySymbolOf (U'浦'), true);
    EXPECT_TRUE (log.waitFor ("down " + std::to_string (0x1000000 + U'浦')));

    viewer = nullptr;                                    // with the key still down
    EXPECT_TRUE (log.waitFor ("released") && log.waitFor ("server ended"));
    EXPECT_NE (access (path.c_str(), F_OK), 0) << "the socket stays";
    EXPECT_THAT (log.get(), testing::Not (testing::Contains ("over"))) << "who leaves himself isn't told so";
}

TEST_F (ScreenLink, OnlyThePasswordOpensTheDoorAndItClosesUnused)
{
    auto closing = settings();
    closing.longestWaitForViewer = 1;
    auto server = ScreenServer::start (std::move (closing));
    ScreenViewer stranger (path, "secret13", events());
    EXPECT_TRUE (log.waitFor ("never there"));
    EXPECT_TRUE (log.waitFor ("server ended"));
    EXPECT_THAT (log.get(), testing::Not (testing::Contains ("visitor")));
}

TEST_F (ScreenLink, NoOtherUserComesIn)
{
    if (getuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    auto server = ScreenServer::start (settings());
    ASSERT_EQ (chmod (path.c_str(), 0666), 0);

    const auto stranger = fork();
    if (stranger == 0)
    {
        constexpr uid_t nobody = 65534;
        const int connection = socket (AF_UNIX, SOCK_STREAM, 0);
        sockaddr_un place { AF_UNIX, {} };
        std::copy (path.begin(), path.end(), place.sun_path);
        const bool isConnected = setuid (nobody) == 0 && connect (connection, reinterpret_cast<sockaddr*> (&place), sizeof place) == 0;
        char greeting = 0;
        _exit (isConnected && read (connection, &greeting, 1) == 0 ? 0 : 1);
    }
    int status = -1;
    waitpid (stranger, &status, 0);
    EXPECT_EQ (status, 0) << "the server should hang up without a word";
}

TEST_F (ScreenLink, TheViewerHearsOfTheEnd)
{
    auto server = ScreenServer::start (settings());
    ScreenViewer viewer (path, "secret12", events());
    EXPECT_TRUE (log.waitFor ("grey"));
    server = nullptr;
    EXPECT_TRUE (log.waitFor ("over"));

    ScreenViewer late (path, "secret12", events());
    EXPECT_TRUE (log.waitFor ("never there"));
}

TEST_F (ScreenLink, NobodyWaitsForASideThatHangs)
{
    const int silent = socket (AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un place { AF_UNIX, {} };
    std::copy (path.begin(), path.end(), place.sun_path);
    ASSERT_EQ (bind (silent, reinterpret_cast<sockaddr*> (&place), sizeof place), 0);
    ASSERT_EQ (listen (silent, 1), 0);

    const auto begin = std::chrono::steady_clock::now();
    {
        ScreenViewer viewer (path, "secret12", events());
        std::this_thread::sleep_for (100ms);
    }
    EXPECT_LT (std::chrono::steady_clock::now() - begin, 5s);
    close (silent);
    unlink (path.c_str());

    // A visitor that connects and never says a word.
    const int mute = socket (AF_UNIX, SOCK_STREAM, 0);
    auto server = ScreenServer::start (settings());
    ASSERT_EQ (connect (mute, reinterpret_cast<sockaddr*> (&place), sizeof place), 0);
    std::this_thread::sleep_for (200ms);
    const auto end = std::chrono::steady_clock::now();
    server = nullptr;
    EXPECT_LT (std::chrono::steady_clock::now() - end, 5s);
    close (mute);
}
}
