// Plain HTTP: real hosts, and files and small answers of the simulated ones.
#include <dvex/http.h>

#include <algorithm>

#include "runtime/Files.h"
#include "services/PageFigures.h"
#include "services/WebFiles.h"

namespace service
{
using runtime::Outcome, runtime::Status;

bool isSimulatedHost (const std::string& base) { return runtime::hostOf (base).ends_with (".test"); }

static TextCallback delayed (TextCallback callback, runtime::Executor& executor, int milliseconds)
{
    const auto delay = std::max (Library::leastDelay, runtime::Milliseconds (milliseconds));
    return [&executor, delay, callback = std::move (callback)] (const std::string& text, Status status)
    {
        executor.postAfter (delay, [callback, text, status] { if (callback) callback (text, status); });
    };
}

static void answerWithContent (const runtime::HttpAnswer& received, const TextCallback& answer)
{
    const bool hasSucceeded = received.status == 200;
    answer (hasSucceeded ? received.body : "", hasSucceeded ? Status::data : Status::failed);
}

// Sends a request to a real web server, and gives its answer to the callback. A test of the program can plan another
// outcome, such as a failure: then nothing is sent.
void sendToWebServer (const std::string& call, const Arguments& arguments, runtime::HttpRequest request, TextCallback callback)
{
    // Null before the library is started, and after its end. The callback is never called then.
    const auto library = Library::running();
    if (! library)
        return;

    // Testers can list the latest calls.
    library->calls.record (call, arguments);

    // A normal one, unless a test has planned another.
    const auto outcome = library->calls.takePlannedOutcome (call);

    // `answer` calls the callback a little later, and on another thread, so that this function returns first.
    const auto answer = delayed (std::move (callback), library->executor, outcome.delay.value_or (0));

    // If the address wasn't valid, it is empty here. A test can plan a failure, or a text that is given as the answer.
    if (request.url.empty() || outcome.kind == Outcome::Kind::failed)
        answer (outcome.text, Status::failed);
    else if (outcome.kind != Outcome::Kind::normal)
        answer (outcome.text, Status::data);
    else
        library->http.send (std::move (request), [answer] (const runtime::HttpAnswer& received) { answerWithContent (received, answer); });
}

// Reads a file below market/www/. Its path comes from a web address, so hidden files and ways out of the folder are refused.
static std::optional<std::string> readWebFile (const std::string& host, const std::vector<std::string>& path, const std::string& ending = {})
{
    std::string file = "market/www/" + host;
    for (const auto& part : path)
    {
        const auto name = runtime::decoded (part);
        if (name.starts_with ('.') || name.find ('/') != std::string::npos || name.find ('\0') != std::string::npos)
            return {};
        file += "/" + name;
    }
    constexpr size_t mostBytes = 20'000'000;
    return runtime::readFile (file + ending, mostBytes);
}

// Web pages refer to shared files, for instance by <script src="/common.js"></script>. Replaces each reference by the
// content of the file: <script>...</script>. The name of the file stands between `beforeName` and `afterName`, here
// <script src="/ and "></script>. `element` is "script".
static void insertSharedFiles (std::string& page, const std::string& beforeName, const std::string& afterName, const std::string& element)
{
    auto startOfReference = page.find (beforeName);
    while (startOfReference != std::string::npos)
    {
        const auto startOfName = startOfReference + beforeName.size(), endOfName = page.find (afterName, startOfName);
        if (endOfName == std::string::npos)
            return;

        // A reference to a file that doesn't exist stays in the page.
        const auto file = readWebFile ("shared", { page.substr (startOfName, endOfName - startOfName) });
        if (! file)
        {
            startOfReference = page.find (beforeName, startOfName);
            continue;
        }
        const auto content = "<" + element + ">" + *file + "</" + element + ">";
        const auto endOfReference = endOfName + afterName.size();
        page.replace (startOfReference, endOfReference - startOfReference, content);
        startOfReference = page.find (beforeName, startOfReference + content.size());
    }
}

// Completes a page: adds the beginning that all pages have in common, and puts shared styles and scripts into the page itself.
static std::string withSharedParts (std::string page)
{
    const auto body = page.find ("<body");
    const bool lacksBeginning = body != std::string::npos && ! page.starts_with ("<!DOCTYPE");
    if (lacksBeginning)
    {
        page.insert (page.find ('>', body) + 1, "<script src=\"/common.js\"></script>");
        page.insert (0, "<!DOCTYPE html><html lang=\"zh-CN\"><meta charset=\"utf-8\"><link rel=\"stylesheet\" href=\"/common.css\">");
    }
    insertSharedFiles (page, "<link rel=\"stylesheet\" href=\"/", "\">", "style");
    insertSharedFiles (page, "<script src=\"/", "\"></script>", "script");
    return page;
}

static std::optional<std::string> readPage (const std::string& host, const std::vector<std::string>& path)
{
    auto page = readWebFile (host, path, ".html");
    return page ? std::optional (withSharedParts (std::move (*page))) : std::nullopt;
}

// Finds a page of a simulated website. That of /invest?kind=hot is invest/hot.html. In place of /news/12, there may only be news.html.
static std::optional<std::string> findPage (const std::string& host, std::vector<std::string> path, const std::string& kind)
{
    if (path.empty())
        return readPage (host, { "index" });
    if (path.size() == 1 && ! kind.empty())
        if (auto page = readPage (host, { path[0], kind }))
            return page;
    for (; ! path.empty(); path.pop_back())
        if (auto page = readPage (host, path))
            return page;
    return {};
}

static bool isFileAddress (const std::string& address) { return address.find ('.') != std::string::npos; }

// Finds a file of a simulated website. Films are the same on all websites.
static std::optional<std::string> findFile (const std::string& host, const std::string& address)
{
    if (! isFileAddress (address))
        return {};
    auto file = readWebFile (address.starts_with ("/films/") ? "shared" : host, runtime::split (address, "/"));
    if (file && address.ends_with (".html"))
        file = withSharedParts (std::move (*file));
    return file;
}

// Finds a file or a page of a simulated website. For the page /invest?kind=hot, `address` is "/invest" and `kind` is "hot".
static std::string findWebContent (const std::string& host, const std::string& address, const std::string& kind)
{
    auto content = findFile (host, address);
    if (! content)
        content = findPage (host, runtime::split (address, "/"), kind);
    if (! content && ! isFileAddress (address))
        content = readPage ("web.tarnwick.test", { "notfound" });
    if (! content)
        throw std::runtime_error ("no such address");
    return std::move (*content);
}

// What a simulated website answers: digits to type as a proof that the user is no program, the address of a film, the figures of a page, or a file.
static std::string answerGet (Library& library, const std::string& host, const std::string& address)
{
    const auto path = runtime::withoutQuery (address);
    const auto fields = runtime::formFields (runtime::queryOf (address));
    if (path == "/captcha")
        return digitsPicture (library.verificationCodes.issuePictureCode (runtime::fieldOf (fields, "phone")));
    if (path == "/api/getVideo")
        return json::Object { { "data", json::Array().add (json::Object { { "url", "https://" + host + "/films/lesson.webm" } }) } }.text();
    constexpr std::string_view figures = "/figures/";
    if (path.starts_with (figures))
        return answerFigures (library, path.substr (figures.size()), fields);
    return findWebContent (host, path, runtime::fieldOf (fields, "kind"));
}
}

// Whether this library answers in place of a website. It doesn't if the path is wrong and has no "/" at its beginning:
// sendToWebServer() reports such a failure.
static bool isSimulatedAddress (const std::string& base, const std::string& path)
{
    return path.starts_with ('/') && service::isSimulatedHost (base);
}

// Fetches what a website has under an address, and gives it to the callback. Websites whose names end in ".test" are
// simulated: this library answers in their place. `base` is the beginning of the address, such as "https://a.test".
void dvex::QZdata_get (const std::string& base, unsigned port, const std::string& path, JsonCallback callback)
{
    const std::string name = "dvex::QZdata_get";

    // The query (what follows a question mark in the path) may hold secrets, so it isn't logged.
    const service::Arguments argumentsForLog { base, runtime::withoutQuery (path) };

    if (! isSimulatedAddress (base, path))
        return service::sendToWebServer (name, argumentsForLog, { .url = runtime::httpAddress (base, port, path) },
                                         service::toTextCallback (std::move (callback)));

    // Like the account server, websites answer even while the connection to the market is lost.
    constexpr auto server = service::Library::Server::account;
    const auto findAnswer = [=] (service::Library& library) { return service::answerGet (library, runtime::hostOf (base), path); };
    service::answer (name, argumentsForLog, std::move (callback), findAnswer, server);
}
