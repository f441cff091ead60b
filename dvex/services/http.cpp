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

// The program shows pages of simulated websites, whose files are in market/www/. Reads one of them. `path` has the
// parts of a web address, and `ending` is added to the last one, such as ".html".
static std::optional<std::string> readWebFile (const std::string& host, const std::vector<std::string>& path, const std::string& ending = {})
{
    std::string file = "market/www/" + host;
    for (const auto& part : path)
    {
        // Refuses hidden files and ways out of the folder: "..", a slash in a name, or a zero, which ends a path.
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

        // Replace the whole reference.
        const auto content = "<" + element + ">" + *file + "</" + element + ">";
        const auto endOfReference = endOfName + afterName.size();
        page.replace (startOfReference, endOfReference - startOfReference, content);

        // Look for the next reference after the inserted content.
        startOfReference = page.find (beforeName, startOfReference + content.size());
    }
}

// The files of web pages lack what all pages have in common. This adds it: the beginning of the page, and the styles
// and scripts that several pages share.
static std::string withSharedParts (std::string page)
{
    // A text without a body is only a part of a page, and needs no beginning.
    const auto placeOfBody = page.find ("<body");
    const bool lacksBeginning = placeOfBody != std::string::npos && ! page.starts_with ("<!DOCTYPE");
    if (lacksBeginning)
    {
        // The common script comes first in the body, as the scripts of the page use it.
        page.insert (page.find ('>', placeOfBody) + 1, "<script src=\"/common.js\"></script>");

        // This moves all that follows, so `placeOfBody` is no longer right.
        page.insert (0, "<!DOCTYPE html><html lang=\"zh-CN\"><meta charset=\"utf-8\"><link rel=\"stylesheet\" href=\"/common.css\">");
    }

    // Puts the shared files themselves in the place of the references to them.
    insertSharedFiles (page, "<link rel=\"stylesheet\" href=\"/", "\">", "style");
    insertSharedFiles (page, "<script src=\"/", "\"></script>", "script");
    return page;
}

static std::optional<std::string> readPage (const std::string& host, const std::vector<std::string>& path)
{
    auto page = readWebFile (host, path, ".html");
    return page ? std::optional (withSharedParts (std::move (*page))) : std::nullopt;
}

// Finds a page of a simulated website by its address, whose parts are in `path`. `kind` is what stands
// behind "?kind=" in the address.
static std::optional<std::string> findPage (const std::string& host, std::vector<std::string> path, const std::string& kind)
{
    if (path.empty())
        return readPage (host, { "index" });

    // Each kind may have a page of its own: that of /invest?kind=hot is invest/hot.html.
    if (path.size() == 1 && ! kind.empty())
        if (auto page = readPage (host, { path[0], kind }))
            return page;

    // One page may serve several addresses: /center/1 and /center/2 both lead to center.html.
    for (; ! path.empty(); path.pop_back())
        if (auto page = readPage (host, path))
            return page;
    return {};
}

static bool isFileAddress (const std::string& address) { return address.find ('.') != std::string::npos; }

// The program shows pages of simulated websites, which are files in a folder for each host. Finds the file with this
// address, such as a picture or a film.
static std::optional<std::string> findFile (const std::string& host, const std::string& address)
{
    if (! isFileAddress (address))
        return {};

    // Films are the same on all websites.
    const auto folder = address.starts_with ("/films/") ? "shared" : host;
    auto file = readWebFile (folder, runtime::split (address, "/"));

    // The files of pages lack what all pages have in common.
    if (file && address.ends_with (".html"))
        file = withSharedParts (std::move (*file));
    return file;
}

// Finds what a simulated website has at an address: a file, such as a picture, or a page. For the page
// /invest?kind=hot, `address` is "/invest" and `kind` is "hot".
static std::string findWebContent (const std::string& host, const std::string& address, const std::string& kind)
{
    auto content = findFile (host, address);
    if (! content)
        content = findPage (host, runtime::split (address, "/"), kind);

    // In place of a missing page, the user sees a page that tells him so. A missing file is an error.
    if (! content && ! isFileAddress (address))
        content = readPage ("web.tarnwick.test", { "notfound" });
    if (! content)
        throw std::runtime_error ("no such address");
    return std::move (*content);
}

// Answers a request to a simulated website. `address` is what follows the name of the host, such as "/invest?kind=hot".
static std::string answerGet (Library& library, const std::string& host, const std::string& address)
{
    const auto path = runtime::withoutQuery (address);

    // What follows the question mark: the field "kind" with the value "hot".
    const auto fields = runtime::formFields (runtime::queryOf (address));

    // A picture of digits. Who wants many codes by text message has to type them, to prove that he is no program.
    if (path == "/captcha")
        return digitsPicture (library.verificationCodes.issuePictureCode (runtime::fieldOf (fields, "phone")));

    // The address of a lesson's recording. All lessons have the same film.
    if (path == "/api/getVideo")
        return json::Object { { "data", json::Array().add (json::Object { { "url", "https://" + host + "/films/lesson.webm" } }) } }.text();

    // Figures that a web page shows. It asks for them by a name, which follows this beginning.
    constexpr std::string_view beginningForFigures = "/figures/";
    if (path.starts_with (beginningForFigures))
        return answerFigures (library, path.substr (beginningForFigures.size()), fields);

    // A web page or another file. Some pages have several kinds, each with a file of its own.
    return findWebContent (host, path, runtime::fieldOf (fields, "kind"));
}
}

// Fetches what a website has under an address, and gives it to the callback. Websites whose names end in ".test" are
// simulated: this library answers in their place. `base` is the beginning of the address, such as "https://a.test".
void dvex::QZdata_get (const std::string& base, unsigned port, const std::string& path, JsonCallback callback)
{
    const std::string name = "dvex::QZdata_get";

    // Testers can list the latest calls with their arguments. The query (what follows a question mark in the path) may
    // hold secrets, so it is left out.
    const service::Arguments argumentsForLog { base, runtime::withoutQuery (path) };

    // sendToWebServer() asks a real website, and reports a failure if the path doesn't begin with "/".
    const bool isValidPath = path.starts_with ('/');
    const bool canLibraryAnswer = isValidPath && service::isSimulatedHost (base);
    if (! canLibraryAnswer)
        return service::sendToWebServer (name, argumentsForLog, { .url = runtime::httpAddress (base, port, path) },
                                         service::toTextCallback (std::move (callback)));

    // Answer in place of a simulated website. `Server::account` stands for all servers that answer even while the
    // connection to the market is lost. Websites do, too.
    const auto findAnswer = [=] (service::Library& library) { return service::answerGet (library, runtime::hostOf (base), path); };
    service::answer (name, argumentsForLog, std::move (callback), findAnswer, service::Library::Server::account);
}
