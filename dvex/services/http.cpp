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

bool isOwnHost (const std::string& base) { return runtime::hostOf (base).ends_with (".test"); }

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
    if (outcome.kind != Outcome::Kind::normal || request.url.empty())
        finish (outcome.text, outcome.kind == Outcome::Kind::failed || request.url.empty() ? Status::failed : Status::data, wait);
    else
        library->http.send (std::move (request), [finish, wait] (const runtime::HttpAnswer& answer)
        {
            const bool good = answer.status == 200;
            finish (good ? answer.body : "", good ? Status::data : Status::failed, wait);
        });
}

// A file below market/www/. The path comes from outside: no part of it may lead elsewhere.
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

// <script src="/article.js"></script> becomes the script itself. before, after: the name of its file.
static void insertSharedFiles (std::string& page, std::string_view before, std::string_view after, const std::string& element)
{
    for (size_t place = 0; (place = page.find (before, place)) != std::string::npos;)
    {
        const auto name = place + before.size(), end = page.find (after, name);
        const auto content = end == std::string::npos ? std::nullopt : readWebFile ("shared", { page.substr (name, end - name) });
        if (! content)
        {
            ++place;
            continue;
        }
        const auto inserted = "<" + element + ">" + *content + "</" + element + ">";
        page.replace (place, end + after.size() - place, inserted);
        place += inserted.size();
    }
}

// A page and what it shares with others go out as one. What all pages begin with, before their title and after <body>, isn't in their files.
static std::string withSharedParts (std::string page)
{
    if (const auto body = page.find ("<body"); body != std::string::npos && ! page.starts_with ("<!DOCTYPE"))
    {
        page.insert (page.find ('>', body) + 1, "<script src=\"/common.js\"></script>");
        page.insert (0, "<!DOCTYPE html><html lang=\"zh-CN\"><meta charset=\"utf-8\"><link rel=\"stylesheet\" href=\"/common.css\">");
    }
    insertSharedFiles (page, "<link rel=\"stylesheet\" href=\"/", "\">", "style");
    insertSharedFiles (page, "<script src=\"/", "\"></script>", "script");
    return page;
}

// The file itself, else a page of that name, else the page that reads the last parts from its address. Where pages of one name have nothing in
// common, each kind has its own: /invest?kind=hot is invest/hot.html.
static std::string findWebPage (const std::string& host, const std::string& path, const std::string& kind)
{
    auto parts = runtime::split (path, "/");
    if (parts.size() == 1 && ! kind.empty())
        if (auto page = readWebFile (host, { parts[0], kind }, ".html"))
            return withSharedParts (std::move (*page));
    if (parts.size() > 1 && parts[0] == "films")         // every host has them
        if (auto film = readWebFile ("shared", parts))
            return std::move (*film);
    if (! parts.empty() && parts.back().find ('.') != std::string::npos)    // else it may be the folder of its kinds, as rank is
        if (auto file = readWebFile (host, parts))
            return parts.back().ends_with (".html") ? withSharedParts (std::move (*file)) : std::move (*file);
    if (parts.empty())
        parts.push_back ("index");
    for (; ! parts.empty(); parts.pop_back())
        if (auto page = readWebFile (host, parts, ".html"))
            return withSharedParts (std::move (*page));
    if (auto page = readWebFile ("web.tarnwick.test", { "notfound.html" }); page && path.find ('.') == std::string::npos)
        return withSharedParts (std::move (*page));
    throw std::runtime_error ("no such address");
}

static std::string answerGet (Library& library, const std::string& host, const std::string& address)
{
    const auto question = address.find ('?');
    const auto path = address.substr (0, question);
    const auto fields = runtime::formFields (question == std::string::npos ? "" : address.substr (question + 1));

    if (path == "/captcha")
        return digitsPicture (library.codes.makePicture (runtime::fieldOf (fields, "phone")));
    if (path == "/api/getVideo")
        return json::Object { { "data", json::Array().add (json::Object { { "url", "https://" + host + "/films/lesson.webm" } }) } }.text();
    if (path.starts_with ("/figures/"))
        return answerFigures (library, path.substr (9), fields);
    return findWebPage (host, path, runtime::fieldOf (fields, "kind"));
}
}

void dvex::QZdata_get (const std::string& base, unsigned port, const std::string& path, JsonCallback callback)
{
    constexpr const char* call = "dvex::QZdata_get";
    const service::Arguments noted { base, path.substr (0, path.find ('?')) };               // what follows may be secret
    if (! service::isOwnHost (base) || ! path.starts_with ('/'))
        return service::forwardToHost (call, noted, { runtime::httpAddress (base, port, path) }, service::plain (std::move (callback)));
    const auto compute = [host = runtime::hostOf (base), path] (service::Library& library) { return service::answerGet (library, host, path); };
    service::answer (call, noted, std::move (callback), compute, service::Library::Server::account);
}
