#include "browser_host/PageRequests.h"

#include <cstring>
#include <utility>

#include "browser_host/Addresses.h"

namespace browser_host
{
namespace
{
// By the ending of the path. Without a known one, the content tells whether it is data or a page.
const char* contentTypeOf (const std::string& path, const std::string& body)
{
    constexpr std::pair<const char*, const char*> types[] { { ".css", "text/css" }, { ".js", "text/javascript" }, { ".json", "application/json" },
                                                            { ".png", "image/png" }, { ".jpg", "image/jpeg" }, { ".svg", "image/svg+xml" },
                                                            { ".webm", "video/webm" }, { ".mp4", "video/mp4" } };
    for (const auto& [ending, type] : types)
        if (path.ends_with (ending))
            return type;
    return body.starts_with ('{') || body.starts_with ('[') ? "application/json" : "text/html";
}
}

// Pages fetch all addresses of the program's simulated servers through this object.
PageRequests::PageRequests (WebKitWebContext* context, Program& mainProgram, std::string file) : program (mainProgram), errorFile (std::move (file))
{
    webkit_web_context_register_uri_scheme (context, libraryScheme, [] (WebKitURISchemeRequest* request, gpointer self)
                                            { static_cast<PageRequests*> (self)->requested (request); }, this, nullptr);
    auto* security = webkit_web_context_get_security_manager (context);
    webkit_security_manager_register_uri_scheme_as_secure (security, libraryScheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled (security, libraryScheme);
}

// A page asks for an address of the simulated servers. The program gets it as "number;address", and answers with the same number.
void PageRequests::requested (WebKitURISchemeRequest* request)
{
    const std::string address = webkit_uri_scheme_request_get_uri (request);
    if (address == errorPage)
        return answer (request, readErrorPage());
    ++lastNumber;
    waitingForProgram[lastNumber] = WEBKIT_URI_SCHEME_REQUEST (g_object_ref (request));
    program.tell ("qzFetch=" + std::to_string (lastNumber) + ";" + toWebAddress (address));
}

// The program's answer to a request: "number;1;content", or "number;0;" when nothing could be had.
void PageRequests::answerArrived (const std::string& text)
{
    const auto found = waitingForProgram.find (static_cast<unsigned> (std::strtoul (text.c_str(), nullptr, 10)));
    const auto successPlace = text.find (';') + 1, contentPlace = successPlace + 2;
    if (found == waitingForProgram.end() || contentPlace > text.size())
        return;
    auto* request = found->second;
    waitingForProgram.erase (found);

    if (text[successPlace] == '1')
    {
        answer (request, text.substr (contentPlace));
    }
    else
    {
        auto* error = g_error_new_literal (g_quark_from_static_string ("library"), 1, "no answer");
        webkit_uri_scheme_request_finish_error (request, error);
        g_error_free (error);
    }
    g_object_unref (request);
}

void PageRequests::answer (WebKitURISchemeRequest* request, const std::string& body)
{
    auto* bytes = g_bytes_new (body.data(), body.size());
    auto* stream = g_memory_input_stream_new_from_bytes (bytes);
    const auto path = parseAddress (webkit_uri_scheme_request_get_uri (request)).rest;
    webkit_uri_scheme_request_finish (request, stream, static_cast<gint64> (body.size()),
                                      contentTypeOf (path.substr (0, path.find_first_of ("?#")), body));
    g_object_unref (stream);
    g_bytes_unref (bytes);
}

// The page that tells of an error, in the colours of the present skin.
std::string PageRequests::readErrorPage() const
{
    char* text = nullptr;
    std::string page (g_file_get_contents (errorFile.c_str(), &text, nullptr, nullptr) ? text : "<meta charset=utf-8>页面加载失败");
    g_free (text);
    constexpr const char* skinKey = "#style#";
    if (const auto place = page.find (skinKey); place != std::string::npos)
        page.replace (place, std::strlen (skinKey), skin);
    return page;
}
}
