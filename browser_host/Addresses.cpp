#include "browser_host/Addresses.h"

#include <algorithm>
#include <filesystem>

namespace host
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
        {
            plain += text[i];
        }
    return plain;
}

Address parseAddress (const std::string& text)
{
    const auto colon = text.find ("://");
    if (colon == std::string::npos)
        return {};
    Address address { lowerCase (text.substr (0, colon)), {}, {} };
    const auto start = colon + 3, end = std::min (text.find_first_of ("/?#\\", start), text.size());
    auto host = text.substr (start, end - start);
    host.erase (0, host.rfind ('@') + 1);                // what stands before it is a user name; npos + 1 is 0
    if (const auto port = host.rfind (':'); port != std::string::npos && host.find (']', port) == std::string::npos)
        host.resize (port);
    address.host = lowerCase (host);
    address.rest = text.substr (end);
    return address;
}

bool isLibraryHost (const std::string& host) { return host.ends_with (".test"); }

std::string toInside (const std::string& text)
{
    const auto address = parseAddress (text);
    const bool web = address.scheme == "http" || address.scheme == "https";
    return web && isLibraryHost (address.host)
         ? std::string (libraryScheme) + "://" + address.host + (address.rest.starts_with ('/') ? "" : "/") + address.rest
         : text;
}

std::string toOutside (const std::string& text)
{
    const auto address = parseAddress (text);
    return address.scheme == libraryScheme ? "https://" + address.host + address.rest : text;
}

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

bool TrustedPlaces::isLocalPage (const std::string& text) const
{
    const auto address = parseAddress (text);
    if (address.scheme != "file" || ! address.host.empty())
        return false;
    const auto path = realPath (unescaped (address.rest.substr (0, address.rest.find_first_of ("?#")))), parent = realPath (folder);
    return ! parent.empty() && path.starts_with (parent + "/");
}

bool TrustedPlaces::isPage (const std::string& text) const
{
    const auto scheme = parseAddress (text).scheme;
    return scheme == "http" || scheme == "https" || scheme == libraryScheme || text == blankPage || isLocalPage (text);
}

bool TrustedPlaces::isTrusted (const std::string& text) const
{
    const auto address = parseAddress (text);
    if (address.scheme == "file")
        return isLocalPage (text);
    const bool known = address.scheme == libraryScheme ? isLibraryHost (address.host) : address.scheme == "http" || address.scheme == "https";
    return known && std::find (hosts.begin(), hosts.end(), address.host) != hosts.end();
}
}
