// Which addresses the program calls its own, and how those of its simulated servers are written inside the browser.
#pragma once

#include <string>
#include <vector>

namespace browser_host
{
// Hosts that only the market-data library answers for are asked for under this scheme, through the program.
constexpr const char* libraryScheme = "tarnwick";
constexpr const char* blankPage = "about:blank";
constexpr const char* errorPage = "tarnwick://error/";   // tells that a page can't be had

struct Address { std::string scheme, host, rest; };      // host: lower case, without port; rest: from the first "/", "?" or "#"
Address parseAddress (const std::string& text);          // an empty scheme: none
std::string unescaped (const std::string& text);         // "%20" is a blank

bool isSimulatedHost (const std::string& host);          // ends in .test

std::string toLibraryAddress (const std::string& address); // https://web.x.test/a -> tarnwick://web.x.test/a; others stay
std::string toWebAddress (const std::string& address);     // and back

class TrustedPlaces
{
public:
    TrustedPlaces (const std::string& hostList, std::string localFolder);       // hosts divided by commas
    bool isTrusted (const std::string& address) const;   // the real address of a frame
    bool isLocalPage (const std::string& address) const; // a file below the folder of local pages
    bool isPage (const std::string& address) const;      // of the web, local or blank. Others (javascript:) could run inside the page on show

private:
    std::vector<std::string> hosts;
    std::string folder;
};
}
