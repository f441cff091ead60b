#include "browser_host/PageRequests.h"

#include <cstring>
#include <utility>

#include "browser_host/Addresses.h"

namespace browser_host
{
// The type of a content that a server has sent, by the ending of its path. Without a known ending, the first character tells JSON from a page.
static const char* findContentType (const std::string& path, std::string_view content)
{
    constexpr std::pair<const char*, const char*> types[] { { ".css", "text/css" }, { ".js", "text/javascript" }, { ".json", "application/json" },
                                                            { ".png", "image/png" }, { ".jpg", "image/jpeg" }, { ".svg", "image/svg+xml" },
                                                            { ".webm", "video/webm" }, { ".mp4", "video/mp4" } };
    for (const auto& [ending, type] : types)
        if (path.ends_with (ending))
            return type;
    const bool isJson = content.starts_with ('{') || content.starts_with ('[');
    return isJson ? "application/json" : "text/html";
}

// From now on, WebKit asks this object for all addresses of the web servers that the main program simulates.
PageRequests::PageRequests (WebKitWebContext* context, MainProgram& program, std::string fileOfErrorPage)
    : mainProgram (program), errorPageFile (std::move (fileOfErrorPage))
{
    webkit_web_context_register_uri_scheme (context, simulatedScheme, [] (WebKitURISchemeRequest* request, gpointer self)
                                            { static_cast<PageRequests*> (self)->requestArrived (request); }, this, nullptr);
    auto* security = webkit_web_context_get_security_manager (context);
    webkit_security_manager_register_uri_scheme_as_secure (security, simulatedScheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled (security, simulatedScheme);
}

// Asks the main program for a content that a page needs.
void PageRequests::requestArrived (WebKitURISchemeRequest* request)
{
    const std::string address = webkit_uri_scheme_request_get_uri (request);
    if (address == errorPage)
        return sendContent (request, readErrorPage());
    ++lastNumber;
    waitingRequests[lastNumber] = WEBKIT_URI_SCHEME_REQUEST (g_object_ref (request));
    mainProgram.tell ("qzFetch=" + std::to_string (lastNumber) + ";" + toPublicAddress (address));
}

// The main program answers the request of a page: "12;1;" and the content for request 12, or "12;0;" if there is no content.
void PageRequests::answerArrived (const std::string& answer)
{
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

// The page that tells the user that the wanted page can't be loaded, in the colours of the skin.
std::string PageRequests::readErrorPage() const
{
    char* fileContent = nullptr;
    const bool isRead = g_file_get_contents (errorPageFile.c_str(), &fileContent, nullptr, nullptr);
    std::string page = isRead ? fileContent : "<meta charset=utf-8>页面加载失败";
    g_free (fileContent);
    const std::string skinMark = "#style#";
    const auto skinPlace = page.find (skinMark);
    if (skinPlace != std::string::npos)
        page.replace (skinPlace, skinMark.size(), skin);
    return page;
}
}
