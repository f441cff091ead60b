// Which addresses the main program calls its own, and how those of its simulated servers are written inside the browser.
#pragma once

#include <string>
#include <vector>

namespace browser_host
{
// Pages ask for simulated hosts under this scheme. The main program answers.
constexpr const char* simulatedScheme = "tarnwick";
constexpr const char* blankPage = "about:blank";
constexpr const char* errorPage = "tarnwick://error/";   // says that the wanted page can't be loaded

struct Address { std::string scheme, host, pathAndQuery; };      // host: lower case, without port; pathAndQuery: from the first "/", "?" or "#"
Address parseAddress (const std::string& text);          // an empty scheme: none
std::string decodePercentCodes (const std::string& text);        // "%20" is a blank

bool isSimulatedHost (const std::string& host);          // ends in .test

std::string toInternalAddress (const std::string& publicAddress);        // https://web.x.test/a -> tarnwick://web.x.test/a; others stay
std::string toPublicAddress (const std::string& internalAddress);        // and back

class TrustedPages
{
public:
    TrustedPages (const std::string& hostList, std::string localFolder);         // hosts divided by commas
    bool isTrusted (const std::string& address) const;   // the real address of a frame
    bool isLocalPage (const std::string& address) const; // a file below the folder of local pages
    bool isPageAddress (const std::string& address) const;

private:
    std::vector<std::string> hosts;
    std::string folder;
};
}
