#include "browser_host/Addresses.h"

#include <algorithm>
#include <filesystem>
#include <sstream>

namespace browser_host
{
static std::string toLowerCase (std::string text)
{
    for (char& c : text)
        if (c >= 'A' && c <= 'Z')
            c = static_cast<char> (c - 'A' + 'a');
    return text;
}

// The path of a file after all symbolic links were followed. Empty: there is no such file.
static std::string findRealPath (const std::string& path)
{
    std::error_code error;
    return std::filesystem::canonical (path, error);
}

// Finds the name of the server in the first part of a web address: "web.example" in "user@web.example:443".
static std::string withoutUserAndPort (std::string host)
{
    // What stands before the last "@" is the user, even if it has an "@" itself. Otherwise, a foreign server could pass
    // for a trusted one.
    const auto userEnd = host.rfind ('@');
    if (userEnd != std::string::npos)
        host.erase (0, userEnd + 1);

    // A number in brackets can take the place of the name, as in "[::1]". Its colons don't stand before a port.
    const auto lastColon = host.rfind (':');
    const bool isInsideBrackets = lastColon != std::string::npos && host.find (']', lastColon) != std::string::npos;
    return isInsideBrackets ? host : host.substr (0, lastColon);
}

// Turns codes such as "%20" into the characters that they stand for. A "%" without two hexadecimal digits after it stays.
std::string decodePercentCodes (const std::string& text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i)
    {
        const bool isCode = text[i] == '%' && i + 2 < text.size() && isxdigit (text[i + 1]) && isxdigit (text[i + 2]);
        if (isCode)
        {
            result += static_cast<char> (std::stoi (text.substr (i + 1, 2), nullptr, 16));
            i += 2;
        }
        else
            result += text[i];
    }
    return result;
}

// Divides "https://user@Web.example:443/a?b" into "https", "web.example" and "/a?b". All parts are empty when the text has no "://".
Address parseAddress (const std::string& text)
{
    const auto schemeEnd = text.find ("://");
    if (schemeEnd == std::string::npos)
        return {};
    const auto hostStart = schemeEnd + 3;
    const auto hostEnd = std::min (text.find_first_of ("/?#\\", hostStart), text.size());
    return { .scheme = toLowerCase (text.substr (0, schemeEnd)),
             .host = toLowerCase (withoutUserAndPort (text.substr (hostStart, hostEnd - hostStart))),
             .pathAndQuery = text.substr (hostEnd) };
}

bool isSimulatedHost (const std::string& host) { return host.ends_with (".test"); }

// Addresses of simulated web servers get a scheme of their own: "https://web.x.test/a" becomes "tarnwick://web.x.test/a".
std::string toInternalAddress (const std::string& publicAddress)
{
    const auto [scheme, host, pathAndQuery] = parseAddress (publicAddress);
    const bool isOfWeb = scheme == "http" || scheme == "https";
    if (! isOfWeb || ! isSimulatedHost (host))
        return publicAddress;
    const auto slash = pathAndQuery.starts_with ('/') ? "" : "/";
    return std::string (simulatedScheme) + "://" + host + slash + pathAndQuery;
}

// Gives an address of a simulated web server its usual form: "tarnwick://web.x.test/a" becomes "https://web.x.test/a".
std::string toPublicAddress (const std::string& internalAddress)
{
    const auto [scheme, host, pathAndQuery] = parseAddress (internalAddress);
    return scheme == simulatedScheme ? "https://" + host + pathAndQuery : internalAddress;
}

// hostList: for example "web.x.test,live.x.test:443". The ports don't matter.
TrustedPages::TrustedPages (const std::string& hostList, std::string localFolder) : folder (std::move (localFolder))
{
    std::istringstream list (hostList);
    for (std::string host; std::getline (list, host, ',');)
    {
        const auto name = toLowerCase (host.substr (0, host.find (':')));
        if (! name.empty())
            hosts.push_back (name);
    }
}

// Whether an address leads to one of the main program's own pages on this machine. These are the files below `folder`.
bool TrustedPages::isLocalPage (const std::string& address) const
{
    const auto [scheme, host, pathAndQuery] = parseAddress (address);
    if (scheme != "file" || ! host.empty())
        return false;

    // What follows a "?" or "#" is meant for the page, and isn't a part of the path.
    const auto path = pathAndQuery.substr (0, pathAndQuery.find_first_of ("?#"));

    // By ".." or a symbolic link, a path could lead out of the folder. So the real paths are compared.
    const auto realPath = findRealPath (decodePercentCodes (path));
    const auto realFolder = findRealPath (folder);

    // If the folder doesn't exist, its real path is empty, and each file would seem to be in it.
    return ! realFolder.empty() && realPath.starts_with (realFolder + "/");
}

// Whether a page can be loaded from this address. Others, such as "javascript:...", could run a script inside the page on show.
bool TrustedPages::isPageAddress (const std::string& address) const
{
    const auto scheme = parseAddress (address).scheme;
    return scheme == "http" || scheme == "https" || scheme == simulatedScheme || address == blankPage || isLocalPage (address);
}

// Whether a page at this address is the main program's own, and may ask for the user's data.
bool TrustedPages::isTrusted (const std::string& address) const
{
    const auto [scheme, host, pathAndQuery] = parseAddress (address);
    if (scheme == "file")
        return isLocalPage (address);
    const bool isOfSimulatedServer = scheme == simulatedScheme && isSimulatedHost (host);
    const bool isOfWeb = scheme == "http" || scheme == "https";
    return (isOfSimulatedServer || isOfWeb) && std::find (hosts.begin(), hosts.end(), host) != hosts.end();
}
}
