#include "browser_host/PageRequests.h"

#include <cstring>
#include <utility>

#include "browser_host/Addresses.h"

namespace browser_host
{
// Finds the type of what a simulated web server has sent, such as a page or a picture.
// WebKit has to know the type, and these servers don't tell it.
static const char* findContentType (const std::string& path, std::string_view content)
{
    constexpr std::pair<const char*, const char*> types[] { { ".css", "text/css" }, { ".js", "text/javascript" }, { ".json", "application/json" },
                                                            { ".png", "image/png" }, { ".jpg", "image/jpeg" }, { ".svg", "image/svg+xml" },
                                                            { ".webm", "video/webm" }, { ".mp4", "video/mp4" } };
    for (const auto& [ending, type] : types)
        if (path.ends_with (ending))
            return type;

    // Without a known ending, it is a page or JSON data. The first character tells which.
    const bool isJson = content.starts_with ('{') || content.starts_with ('[');
    return isJson ? "application/json" : "text/html";
}

// The main program simulates some web servers, whose addresses begin with "tarnwick://" instead of "https://".
// From now on, WebKit asks this object for everything at such addresses.
PageRequests::PageRequests (WebKitWebContext* context, MainProgram& program, std::string fileOfErrorPage)
    : mainProgram (program), errorPageFile (std::move (fileOfErrorPage))
{
    const auto passOn = [] (WebKitURISchemeRequest* request, gpointer self) { static_cast<PageRequests*> (self)->requestArrived (request); };
    webkit_web_context_register_uri_scheme (context, simulatedScheme, passOn, this, nullptr);

    // These addresses count as safe, like "https://", and a page from one server may fetch data from another.
    auto* security = webkit_web_context_get_security_manager (context);
    webkit_security_manager_register_uri_scheme_as_secure (security, simulatedScheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled (security, simulatedScheme);
}

// Some web servers don't really exist: the main program simulates them. WebKit, which runs the web pages, calls this
// function when a page needs something from such a server, for instance a picture.
void PageRequests::requestArrived (WebKitURISchemeRequest* request)
{
    const std::string address = webkit_uri_scheme_request_get_uri (request);

    // The page that tells of an error comes from a file, and not from the main program.
    if (address == errorPage)
        return sendContent (request, readErrorPage());

    // The request is kept until the main program answers it. The answer will name this number.
    ++lastNumber;
    waitingRequests[lastNumber] = WEBKIT_URI_SCHEME_REQUEST (g_object_ref (request));

    // Within WebKit, addresses of simulated servers begin with "tarnwick:". The main program gets the usual "https:".
    mainProgram.tell ("qzFetch=" + std::to_string (lastNumber) + ";" + toPublicAddress (address));
}

// Pages get their files from the main program, which answers request 12 with "12;1;" and the content, or with "12;0;"
// if there is no such file. Hands the answer on to the page.
void PageRequests::answerArrived (const std::string& answer)
{
    // strtoul() reads the number up to the first ";".
    const auto found = waitingRequests.find (static_cast<unsigned> (std::strtoul (answer.c_str(), nullptr, 10)));
    if (found == waitingRequests.end())
        return;
    auto* request = found->second;
    waitingRequests.erase (found);

    const std::string_view successMark = ";1;";
    const auto successPlace = answer.find (successMark);
    if (successPlace != std::string::npos)
        sendContent (request, std::string_view (answer).substr (successPlace + successMark.size()));
    else
    {
        auto* error = g_error_new_literal (WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_FAILED, "no answer");
        webkit_uri_scheme_request_finish_error (request, error);
        g_error_free (error);
    }

    // requestArrived() had seen to it that the request lives until now.
    g_object_unref (request);
}

void PageRequests::sendContent (WebKitURISchemeRequest* request, std::string_view content)
{
    auto* bytes = g_bytes_new (content.data(), content.size());
    auto* stream = g_memory_input_stream_new_from_bytes (bytes);
    const auto pathAndQuery = parseAddress (webkit_uri_scheme_request_get_uri (request)).pathAndQuery;
    const auto path = pathAndQuery.substr (0, pathAndQuery.find_first_of ("?#"));
    webkit_uri_scheme_request_finish (request, stream, static_cast<gint64> (content.size()), findContentType (path, content));
    g_object_unref (stream);
    g_bytes_unref (bytes);
}

// Gives the page that says that the wanted page couldn't be loaded. In its file, "#style#" stands where the name of the
// program's skin belongs, on which the colours depend.
std::string PageRequests::readErrorPage() const
{
    char* fileContent = nullptr;
    const bool isRead = g_file_get_contents (errorPageFile.c_str(), &fileContent, nullptr, nullptr);

    // If the file can't be read, either, the page is just a sentence: "The page couldn't be loaded".
    std::string page = isRead ? fileContent : "<meta charset=utf-8>页面加载失败";
    g_free (fileContent);
    const std::string skinMark = "#style#";
    const auto skinPlace = page.find (skinMark);
    if (skinPlace != std::string::npos)
        page.replace (skinPlace, skinMark.size(), skin);
    return page;
}
}
