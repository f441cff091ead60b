// Plain HTTP: real hosts, and files and small answers of the simulated ones.
#include <dvex/http.h>

#include <algorithm>

#include "runtime/Files.h"
#include "services/PageFigures.h"
#include "services/WebFiles.h"

namespace service
{
using runtime::Outcome;
using runtime::Status;

// Whether the simulated exchange itself answers for this host.
bool isSimulatedHost (const std::string& base) { return runtime::hostOf (base).ends_with (".test"); }

// Sends a request to a real host. dvexctl may have planned another outcome for this call: then that is the answer, and nothing is sent.
void forwardToHost (const std::string& call, const Arguments& arguments, runtime::HttpRequest request, TextCallback callback)
{
    const auto library = Library::running();
    if (! library)
        return;
    library->calls.record (call, arguments);
    const auto outcome = library->calls.takePlannedOutcome (call);
    auto& executor = library->executor;
    const auto finish = [&executor, callback = std::move (callback)] (std::string text, Status status, runtime::Milliseconds wait)
    {
        executor.postAfter (wait, [callback, text = std::move (text), status] { if (callback) callback (text, status); });
    };

    const auto wait = std::max (Library::leastDelay, runtime::Milliseconds (outcome.delay.value_or (0)));
    const bool hasFailed = outcome.kind == Outcome::Kind::failed || request.url.empty();
    const bool isPlanned = outcome.kind != Outcome::Kind::normal;
    if (hasFailed || isPlanned)
        return finish (outcome.text, hasFailed ? Status::failed : Status::data, wait);

    library->http.send (std::move (request), [finish, wait] (const runtime::HttpAnswer& answer)
    {
        constexpr int httpOk = 200;
        if (answer.status == httpOk)
            finish (answer.body, Status::data, wait);
        else
            finish ("", Status::failed, wait);
    });
}

// Reads a file below market/www/. Its path comes from a web address. So hidden files and ways out of the folder are refused.
static std::optional<std::string> readWebFile (const std::string& host, const std::vector<std::string>& parts, const std::string& ending = {})
{
    std::string file = "market/www/" + host;
    for (const auto& part : parts)
    {
        const auto name = runtime::decoded (part);
        if (name.starts_with ('.') || name.find ('/') != std::string::npos || name.find ('\0') != std::string::npos)
            return {};
        file += "/" + name;
    }
    return runtime::readFile (file + ending, 20'000'000);
}

// Replaces references to shared files by their content: <script src="/article.js"></script> becomes <script>...</script>.
// `before` and `after` are the texts around the file's name.
static void insertSharedFiles (std::string& page, std::string_view before, std::string_view after, const std::string& element)
{
    for (size_t place = 0; (place = page.find (before, place)) != std::string::npos;)
    {
        const auto name = place + before.size(), end = page.find (after, name);
        const auto content = end == std::string::npos ? std::nullopt : readWebFile ("shared", { page.substr (name, end - name) });
        if (! content)                                   // no shared file has that name: the reference stays
        {
            ++place;
            continue;
        }
        const auto inserted = "<" + element + ">" + *content + "</" + element + ">";
        page.replace (place, end + after.size() - place, inserted);
        place += inserted.size();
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

// Finds what a simulated website shows under an address. These are tried in turn:
// - the page of a kind: /invest?kind=hot is invest/hot.html
// - a film or another file of that name
// - a page: /news/12 is news/12.html, or else news.html, which reads the number from its address.
static std::string findWebPage (const std::string& host, const std::string& path, const std::string& kind)
{
    auto parts = runtime::split (path, "/");
    if (parts.size() == 1 && ! kind.empty())
        if (auto page = readWebFile (host, { parts[0], kind }, ".html"))
            return withSharedParts (std::move (*page));
    if (parts.size() > 1 && parts[0] == "films")         // films are the same on all hosts
        if (auto film = readWebFile ("shared", parts))
            return std::move (*film);
    const bool isFileName = ! parts.empty() && parts.back().find ('.') != std::string::npos;             // folders have no point in their names
    if (isFileName)
        if (auto file = readWebFile (host, parts))
            return parts.back().ends_with (".html") ? withSharedParts (std::move (*file)) : std::move (*file);
    if (parts.empty())
        parts.push_back ("index");
    for (; ! parts.empty(); parts.pop_back())
        if (auto page = readWebFile (host, parts, ".html"))
            return withSharedParts (std::move (*page));

    const bool wantsPage = path.find ('.') == std::string::npos;         // and no picture or script
    if (auto notFound = wantsPage ? readWebFile ("web.tarnwick.test", { "notfound.html" }) : std::nullopt)
        return withSharedParts (std::move (*notFound));
    throw std::runtime_error ("no such address");
}

// What a simulated website answers: a picture check, the address of a film, the figures of a page, or a file.
static std::string answerGet (Library& library, const std::string& host, const std::string& address)
{
    const auto question = address.find ('?');
    const auto path = address.substr (0, question);
    const auto fields = runtime::formFields (question == std::string::npos ? "" : address.substr (question + 1));

    if (path == "/captcha")
        return digitsPicture (library.verificationCodes.makePicture (runtime::fieldOf (fields, "phone")));
    if (path == "/api/getVideo")
        return json::Object { { "data", json::Array().add (json::Object { { "url", "https://" + host + "/films/lesson.webm" } }) } }.text();
    constexpr std::string_view figures = "/figures/";
    if (path.starts_with (figures))
        return answerFigures (library, path.substr (figures.size()), fields);
    return findWebPage (host, path, runtime::fieldOf (fields, "kind"));
}
}

void dvex::QZdata_get (const std::string& base, unsigned port, const std::string& path, JsonCallback callback)
{
    constexpr const char* call = "dvex::QZdata_get";
    const service::Arguments noted { base, path.substr (0, path.find ('?')) };               // what follows may be secret
    if (! service::isSimulatedHost (base) || ! path.starts_with ('/'))
        return service::forwardToHost (call, noted, { runtime::httpAddress (base, port, path) }, service::toTextCallback (std::move (callback)));
    const auto compute = [host = runtime::hostOf (base), path] (service::Library& library) { return service::answerGet (library, host, path); };
    service::answer (call, noted, std::move (callback), compute, service::Library::Server::account);
}
