#include "browser_host/Addresses.h"

#include <algorithm>
#include <filesystem>

namespace browser_host
{
namespace
{
std::string lowerCase (std::string text)
{
    std::transform (text.begin(), text.end(), text.begin(), [] (char c) { return c >= 'A' && c <= 'Z' ? static_cast<char> (c + 32) : c; });
    return text;
}

std::string realPath (const std::string& path)           // empty: there is nothing
{
    std::error_code error;
    return std::filesystem::canonical (path, error);
}
}

// "%20" is a blank. A "%" without two digits behind it stays.
std::string unescaped (const std::string& text)
{
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] == '%' && i + 2 < text.size() && isxdigit (text[i + 1]) && isxdigit (text[i + 2]))
        {
            plain += static_cast<char> (std::stoi (text.substr (i + 1, 2), nullptr, 16));
            i += 2;
        }
        else
            plain += text[i];
    return plain;
}

// Takes an address apart. All parts are empty when the text has no "://".
Address parseAddress (const std::string& text)
{
    const auto colon = text.find ("://");
    if (colon == std::string::npos)
        return {};
    Address address { lowerCase (text.substr (0, colon)), {}, {} };
    const auto start = colon + 3, end = std::min (text.find_first_of ("/?#\\", start), text.size());
    auto host = text.substr (start, end - start);
    if (const auto endOfUserName = host.find_last_of ('@'); endOfUserName != std::string::npos)
        host.erase (0, endOfUserName + 1);
    const auto lastColon = host.rfind (':');
    const bool hasPort = lastColon != std::string::npos && host.find (']', lastColon) == std::string::npos;      // "[::1]" has none
    if (hasPort)
        host.resize (lastColon);
    address.host = lowerCase (host);
    address.rest = text.substr (end);
    return address;
}

bool isSimulatedHost (const std::string& host) { return host.ends_with (".test"); }

// The program's simulated servers don't exist in the web. Inside the browser, their addresses have a scheme of their own, and are fetched through the
// program: https://web.x.test/a becomes tarnwick://web.x.test/a. Others stay.
std::string toLibraryAddress (const std::string& text)
{
    const auto address = parseAddress (text);
    const bool isOfWeb = address.scheme == "http" || address.scheme == "https";
    if (! isOfWeb || ! isSimulatedHost (address.host))
        return text;
    return std::string (libraryScheme) + "://" + address.host + (address.rest.starts_with ('/') ? "" : "/") + address.rest;
}

std::string toWebAddress (const std::string& text)
{
    const auto address = parseAddress (text);
    return address.scheme == libraryScheme ? "https://" + address.host + address.rest : text;
}

// hostList: "web.x.test,live.x.test:443". The ports don't matter.
TrustedPlaces::TrustedPlaces (const std::string& hostList, std::string localFolder) : folder (std::move (localFolder))
{
    for (size_t start = 0; start < hostList.size();)
    {
        const auto end = std::min (hostList.find (',', start), hostList.size());
        auto host = lowerCase (hostList.substr (start, end - start));
        host.resize (std::min (host.find (':'), host.size()));
        if (! host.empty())
            hosts.push_back (std::move (host));
        start = end + 1;
    }
}

// Whether it is a file below the folder of the program's local pages.
bool TrustedPlaces::isLocalPage (const std::string& text) const
{
    const auto address = parseAddress (text);
    if (address.scheme != "file" || ! address.host.empty())
        return false;
    const auto path = realPath (unescaped (address.rest.substr (0, address.rest.find_first_of ("?#"))));
    const auto realFolder = realPath (folder);
    return ! realFolder.empty() && path.starts_with (realFolder + "/");
}

bool TrustedPlaces::isPage (const std::string& text) const
{
    const auto scheme = parseAddress (text).scheme;
    return scheme == "http" || scheme == "https" || scheme == libraryScheme || text == blankPage || isLocalPage (text);
}

// Whether a page at this address is the program's own.
bool TrustedPlaces::isTrusted (const std::string& text) const
{
    const auto address = parseAddress (text);
    if (address.scheme == "file")
        return isLocalPage (text);
    const bool isOfLibrary = address.scheme == libraryScheme && isSimulatedHost (address.host);
    const bool isOfWeb = address.scheme == "http" || address.scheme == "https";
    return (isOfLibrary || isOfWeb) && std::find (hosts.begin(), hosts.end(), address.host) != hosts.end();
}
}
