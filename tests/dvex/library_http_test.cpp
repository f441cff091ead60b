// QZdata_get and QZdata_post against a server on this machine, and hosts that the library answers itself.
#include <atomic>
#include <future>
#include <thread>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include "library_support.h"

using namespace library_test;

// Answers each connection with what `reply` makes of its request.
class LocalServer
{
public:
    explicit LocalServer (std::function<std::string (const std::string&)> answer) : reply (std::move (answer))
    {
        sockaddr_in address {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl (INADDR_LOOPBACK);
        socklen_t size = sizeof (address);
        listener = socket (AF_INET, SOCK_STREAM, 0);
        bind (listener, reinterpret_cast<sockaddr*> (&address), size);
        listen (listener, 16);
        getsockname (listener, reinterpret_cast<sockaddr*> (&address), &size);
        port = ntohs (address.sin_port);
        thread = std::thread ([this] { run(); });
    }
    ~LocalServer()
    {
        shutdown (listener, SHUT_RDWR);
        thread.join();
        close (listener);
    }

    unsigned port = 0;

private:
    void run() const
    {
        for (int connection = 0; (connection = accept (listener, nullptr, nullptr)) >= 0; close (connection))
        {
            const timeval patience { 1, 0 };                 // a client that speaks TLS never finishes its request here
            setsockopt (connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof (patience));
            std::string request;
            char buffer[4096];
            while (request.find ("\r\n\r\n") == std::string::npos || (request.starts_with ("POST") && ! request.ends_with ("#")))
            {
                const auto count = recv (connection, buffer, sizeof (buffer), 0);
                if (count <= 0)
                    break;
                request.append (buffer, static_cast<size_t> (count));
            }
            const auto answer = reply (request);
            for (size_t sent = 0; sent < answer.size();)
            {
                const auto count = send (connection, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
                if (count <= 0)
                    break;
                sent += static_cast<size_t> (count);
            }
        }
    }

    std::function<std::string (const std::string&)> reply;
    int listener = -1;
    std::thread thread;
};

static std::string page (const std::string& body, const std::string& status = "200 OK")
{
    return "HTTP/1.1 " + status + "\r\nConnection: close\r\nContent-Length: " + std::to_string (body.size()) + "\r\n\r\n" + body;
}

class LibraryHttp : public LibraryTest
{
protected:
    static Answer get (const std::string& base, unsigned port, const std::string& path)
    {
        return answerOf ([&] (auto callback) { dvex::QZdata_get (base, port, path, callback); });
    }
};

TEST_F (LibraryHttp, RealHosts)
{
    const std::string binary ("\0picture\0", 9);
    std::atomic<int> hops { 0 };
    const LocalServer server ([&] (const std::string& request)
    {
        const auto redirect = [] (const std::string& to)
        {
            return "HTTP/1.1 302 Found\r\nConnection: close\r\nContent-Length: 0\r\nLocation: " + to + "\r\n\r\n";
        };
        if (request.starts_with ("GET /picture"))  return page (binary);
        if (request.starts_with ("GET /%E5%9B%BE")) return page ("encoded");
        if (request.starts_with ("GET /moved"))    return redirect ("/picture");
        if (request.starts_with ("GET /file"))     return redirect ("file:///etc/passwd");
        if (request.starts_with ("GET /circle"))   { ++hops; return redirect ("/circle"); }
        if (request.starts_with ("GET /huge"))     return page (std::string (20'000'001, 'x'));
        if (request.starts_with ("POST /login"))   return page (request.substr (request.find ("\r\n\r\n") + 4));
        return page ("gone", "404 Not Found");
    });
    struct Case { const char* path; Status status; std::string text; };
    const Case cases[] { { "/picture", Status::data, binary }, { "/图", Status::data, "encoded" },
                         { "/moved", Status::data, binary }, { "/file", Status::failed, "" },
                         { "/circle", Status::failed, "" }, { "/huge", Status::failed, "" },
                         { "/other", Status::failed, "" }, { "no-slash", Status::failed, "" } };
    for (const auto& c : cases)
    {
        const auto answer = get ("http://127.0.0.1", server.port, c.path);
        EXPECT_EQ (answer.status, c.status) << c.path;
        EXPECT_TRUE (answer.text == c.text) << c.path;
    }
    EXPECT_EQ (hops, 6) << "five redirects";

    EXPECT_EQ (get ("file://127.0.0.1", server.port, "/picture").status, Status::failed);
    EXPECT_EQ (get ("https://127.0.0.1", server.port, "/picture").status, Status::failed);
    EXPECT_EQ (get ("http://user@127.0.0.1", server.port, "/picture").status, Status::failed);
    EXPECT_EQ (answerOf ([&] (auto callback) { dvex::QZdata_post ("http://127.0.0.1", server.port, "/login", "a=1#", callback); }).text, "a=1#");
}

TEST_F (LibraryHttp, TheEndDoesntWaitForASilentServer)
{
    std::atomic<bool> called { false };
    const Received<int> asked;
    auto release = std::make_shared<std::promise<void>>();
    const LocalServer server ([asked, silence = release->get_future().share()] (const std::string&)
    {
        asked.add (1);
        silence.wait();
        return std::string();
    });
    dvex::QZdata_get ("http://127.0.0.1", server.port, "/", [&] (auto&&...) { called = true; });
    ASSERT_TRUE (asked.waitFor (1));
    const auto begin = std::chrono::steady_clock::now();
    dvx_fini();
    EXPECT_LT (std::chrono::steady_clock::now() - begin, std::chrono::seconds (2));
    release->set_value();
    EXPECT_FALSE (called);
}

TEST_F (LibraryHttp, OwnHosts)
{
    const juce::File folder = juce::File::getCurrentWorkingDirectory().getChildFile ("market/www/static.tarnwick.test/a");
    folder.createDirectory();
    folder.getChildFile ("b c.txt").replaceWithText ("hello");
    juce::File::getCurrentWorkingDirectory().getChildFile ("market/www/secret.txt").replaceWithText ("secret");
    EXPECT_EQ (get ("https://static.tarnwick.test", 443, "/a/b%20c.txt?version=1").text, "hello");
    for (const char* path : { "/a/none.txt", "/../secret.txt", "/%2e%2e/secret.txt", "/a/..%2F..%2Fsecret.txt", "/" })
        EXPECT_EQ (get ("https://static.tarnwick.test", 443, path).status, Status::failed) << path;

    const auto video = parsed (get ("http://liveapi.tarnwick.test", 80, "/api/getVideo?rid=34").text);
    const juce::URL film (video["data"][0]["url"].toString());
    juce::File::getCurrentWorkingDirectory().getChildFile ("market/www/shared/films/lesson.webm").create();
    juce::File::getCurrentWorkingDirectory().getChildFile ("market/www/shared/films/lesson.webm").replaceWithText ("a film");
    EXPECT_EQ (get ("https://" + film.getDomain().toStdString(), 443, "/" + film.getSubPath().toStdString()).text, "a film")
        << "it names a film that isn't there";
}

TEST_F (LibraryHttp, PagesKnowTheDayAndWhetherItHasPrices)
{
    const auto figures = [] (const std::string& name) { return parsed (get ("https://web.tarnwick.test", 443, "/figures/" + name).text); };
    dvx_fini();
    startMarket ("2024-05-10 09:20:00");
    EXPECT_FALSE (static_cast<bool> (figures ("clock")["traded"])) << "during the opening auction nobody has a price, and nobody is suspended";
    EXPECT_EQ (figures ("summary")["state"].toString(), "before");
    EXPECT_EQ (figures ("summary")["before"].toString(), "2024-05-09");
    const auto dayBefore = figures ("summary?date=2024-05-09"), turnover = figures ("turnover?date=2024-05-09");
    EXPECT_EQ (dayBefore["state"].toString(), "closed");
    EXPECT_EQ (dayBefore["turnover"]["amount"], turnover["sums"][240]) << "minute by minute it comes to the same as in lists";
    EXPECT_EQ (dayBefore["turnover"]["amountBefore"], turnover["sumsBefore"][240]);
    control ("clock 2024-05-11 10:00:00");               // a Saturday
    EXPECT_EQ (figures ("summary")["date"].toString(), "2024-05-10");
    EXPECT_EQ (figures ("summary")["state"].toString(), "closed");
    EXPECT_FALSE (static_cast<bool> (figures ("summary")["opens"])) << "no trade on a Saturday";
    EXPECT_TRUE (static_cast<bool> (figures ("clock")["traded"]));
    const auto days = rowsOf (figures ("calendar")["days"]);
    const auto today = std::ranges::find_if (days, [] (const auto& day) { return static_cast<bool> (day["today"]); });
    ASSERT_NE (today, days.end());
    EXPECT_EQ ((*today)["date"].toString(), "2024-05-11");
}

TEST_F (LibraryHttp, FiguresThatDontExistAreRefused)
{
    const auto ask = [] (const std::string& address) { return get ("https://web.tarnwick.test", 443, "/figures/" + address); };
    for (const auto* address : { "summary?date=1990-01-01", "summary?date=2014-05-09", "turnover?date=2024-02-30",
                                 "day?date=-1", "calendar?month=2010-01",
                                 "articles?count=-1", "articles?first=99999999999999999999", "articles?since=yesterday" })
        EXPECT_EQ (ask (address).status, Status::failed) << address;
    EXPECT_EQ (ask ("turnover?date=2014-05-12").status, Status::data) << "the first day with prices, ten years ago";
    EXPECT_EQ (ask ("minutes?code=SH60051").text, "{}") << "not those of another share";
}

TEST_F (LibraryHttp, AScoreIsMadeOfItsPartsAndStaysTheSameAllDay)
{
    const auto analysis = [] (const std::string& code)
    {
        return parsed (get ("https://web.tarnwick.test", 443, "/figures/analysis?code=" + code).text);
    };
    dvx_fini();
    startMarket ("2024-05-10 09:20:00");                 // before the first trade
    const std::vector<std::string> codes { "SH600000", "SH600519", "SZ000950", "SH600950", "SH900950", "SZ300800" };
    std::vector<juce::String> scores;
    for (const auto& code : codes)
    {
        const auto data = analysis (code);
        scores.push_back (juce::JSON::toString (data["parts"]) + data["score"].toString());
        int sum = 0, parts = 0;
        for (const auto& part : rowsOf (data["parts"]))
        {
            int points = 0;
            for (const auto& mark : rowsOf (part["marks"]))
                points += static_cast<int> (mark["points"]);
            EXPECT_EQ (points, static_cast<int> (part["points"])) << code;
            sum += points, parts += part.hasProperty ("points") ? 1 : 0;
        }
        const int most = data["name"].toString().contains ("ST") ? 50 : 100;
        EXPECT_EQ (static_cast<int> (data["score"]), std::min (most, juce::roundToInt (5.0 * sum / parts))) << code;
    }
    const auto results = analysis ("SZ000950")["parts"][3]["marks"];
    EXPECT_EQ (static_cast<int> (results[1]["points"]), 0) << "a loss earns nothing, also when it shrinks";
    EXPECT_TRUE (results[2]["text"].toString().endsWithChar ('%')) << "its income is none: " << results[2]["text"].toString();
    const auto growth = analysis ("SH601613")["parts"][3]["marks"][1];
    EXPECT_EQ (growth["text"].toString(), juce::String::fromUTF8 ("扭亏"));
    EXPECT_EQ (growth["points"], growth["of"]) << "no growth is better than a profit after a loss";
    for (const int part : { 1, 4 })
        EXPECT_FALSE (analysis ("SH900950")["parts"][part].hasProperty ("points")) << "of B shares, neither flows nor the price to profit are known";
    EXPECT_FALSE (analysis ("SZ002950").hasProperty ("score")) << "a new share without reports";

    for (const auto& peer : rowsOf (parsed (get ("https://web.tarnwick.test", 443, "/figures/peers?code=SZ002611").text)["rows"]))
        if (const auto mark = analysis (peer["code"].toString().toStdString())["parts"][2]["marks"][0]; mark["text"].toString().containsChar ('.'))
        {
            const double shown = mark["text"].toString().getDoubleValue();
            EXPECT_EQ (static_cast<int> (mark["points"]), shown >= 1.1 ? 8 : shown >= 0.9 ? 4 : 0)
                << peer["name"].toString() << ": " << shown << ", " << mark["rule"].toString();
        }

    control ("clock 2024-05-10 14:30:00");
    for (size_t i = 0; i < codes.size(); ++i)
        EXPECT_EQ (juce::JSON::toString (analysis (codes[i])["parts"]) + analysis (codes[i])["score"].toString(), scores[i]) << codes[i];
}

TEST_F (LibraryHttp, AnExRightsDayIsNoStepInTheBarsOfPages)
{
    dvx_fini();
    startMarket ("2025-10-20 10:30:00");                 // ten days before, three new shares came for ten
    for (const auto* name : { "glance", "analysis" })
    {
        const auto bars = rowsOf (parsed (get ("https://web.tarnwick.test", 443, "/figures/" + std::string (name) + "?code=SH600000").text)["bars"]);
        ASSERT_GT (bars.size(), 30u) << name;
        for (size_t i = 1; i < bars.size(); ++i)
            EXPECT_NEAR (static_cast<double> (bars[i]["close"]) / static_cast<double> (bars[i - 1]["close"]), 1, 0.11)
                << name << ' ' << bars[i]["date"].toString();
    }
}

TEST_F (LibraryHttp, ArticlesAtAGlanceAreTheFirstOfTheSecuritysList)
{
    dvx_fini();
    startMarket ("2026-04-29 15:30:00");                 // two of this company's articles appeared at the same time
    const auto ask = [] (const std::string& path) { return parsed (get ("https://web.tarnwick.test", 443, "/figures/" + path).text); };
    const auto list = ask ("articles?kind=all&count=5&codes=SH600623")["list"];
    ASSERT_EQ (rowsOf (list).size(), 5u);
    EXPECT_EQ (juce::JSON::toString (ask ("glance?code=SH600623")["articles"]), juce::JSON::toString (list));
}

TEST_F (LibraryHttp, AReportStandsBesideTheSameQuarterOfTheYearBefore)
{
    const auto ask = [] (const std::string& path)
    {
        return parsed (get ("https://web.tarnwick.test", 443, "/figures/" + path + "?code=SH600519").text);
    };
    const auto report = ask ("company")["report"];
    EXPECT_EQ (report["period"].toString().substring (4), report["before"].toString().substring (4));
    const auto peers = rowsOf (ask ("peers")["rows"]);
    const auto own = std::ranges::find_if (peers, [] (const auto& row) { return row["code"] == "SH600519"; });
    ASSERT_NE (own, peers.end());
    for (const auto& [row, column] : { std::pair (0, 7), { 1, 8 } })                // income and profit, whose growth the company has published
    {
        const double now = report["rows"][row]["now"], before = report["rows"][row]["before"];
        EXPECT_NEAR (100 * (now - before) / std::abs (before), static_cast<double> ((*own)["cells"][column]), 0.006) << row;
    }
}

TEST_F (LibraryHttp, AnIndustryHasOneMedian)
{
    const auto ask = [] (const std::string& path)
    {
        return parsed (get ("https://web.tarnwick.test", 443, "/figures/" + path + "?code=SH600951").text);
    };
    const auto drawn = rowsOf (ask ("analysis")["ratios"]["usual"]);
    EXPECT_TRUE (ask ("outlook")["results"].toString().contains (
        juce::String::fromUTF8 ("行业中位数") + juce::String (static_cast<double> (drawn.back()), 2)));
}

TEST_F (LibraryHttp, LevelsOfASectorStayWhenItsChartIsOpened)
{
    const auto ask = [] (const std::string& path) { return parsed (get ("https://web.tarnwick.test", 443, "/figures/" + path).text); };
    for (const std::string code : { "SZ399001", "SH000300", "QZ881101", "QZ882001", "QZ885301" })
    {
        const auto levels = juce::JSON::toString (ask ("outlook?code=" + code)["levels"]);
        ask ("glance?code=" + code);
        EXPECT_EQ (juce::JSON::toString (ask ("outlook?code=" + code)["levels"]), levels) << code;
    }
}
