#include "web/UrlTemplates.h"

#include "QZ_Common/Channel.h"
#include "QZ_Common/UserManager.h"
#include "browser_host/Addresses.h"
#include "constants/Servers.h"
#include "platform/paths/Paths.h"
#include "web/UserData.h"
#include "widgets/LookAndFeelManager.h"

bool isOwnServer (const juce::String& text)
{
    const auto address = browser_host::parseAddress (text.toStdString());
    return (address.scheme == "http" || address.scheme == "https") && isConfiguredHost (address.host);
}

// Tells a web server in which skin its page is to appear. An address with a "#" stays as it is: no server gets what follows there.
static juce::String addSkin (const juce::String& url)
{
    const bool hasSkin = url.contains ("style=");
    if (hasSkin || url.containsChar ('#'))
        return url;
    return url + (url.containsChar ('?') ? "&" : "?") + "style=" + CLookAndFeelMgr::getInstance()->getStyleName();
}

// Most addresses begin with a placeholder for a server, or for the pages that are files beside the program.
static juce::String fillInServer (const juce::String& address)
{
    const juce::String localPages = "#localfile#";
    auto url = address;
    if (address.startsWith (localPages))
        url = juce::URL (platform::fileInRunFolder ("Page/html")).toString (false) + address.substring (localPages.length());
    return url.replace ("#addr#", WebPageBaseUrl.toString())
              .replace ("#reportAddr#", WebPageBaseUrlHttp.toString())
              .replace ("#newsAddr#", NewsApiBaseUrl.toString())
              .replace ("#F10#", F10PageUrl.toString())
              .replace ("#Live#", LivePageBaseUrl.toString());
}

// Fills in the placeholders of an address, such as #stock# for the security's code. The servers of others learn nothing of this computer and its
// user. The result is empty if the program's own page wants to know the user, and nobody is signed in.
juce::String expandUrl (const juce::String& address, const juce::String& code)
{
    auto url = fillInServer (address).replace ("#stock#", code.isNotEmpty() ? code : juce::String ("0"))
                                     .replace ("#style#", CLookAndFeelMgr::getInstance()->getStyleName());
    const auto& users = *CUserMgr::getInstance();
    const bool isOwnPage = isOwnServer (url);
    const bool isLocalFile = browser_host::parseAddress (url.toStdString()).host.empty();
    if (isOwnPage && users.getToken().isEmpty() && address.contains ("#token#"))
        return {};

    if (isOwnPage)
        url = url.replace ("#token#", users.getToken()).replace ("#mystocks#", getWatchListCodes());
    if (isOwnPage || isLocalFile)
        url = url.replace ("#level#", juce::String (editionOfLevel (users.getUserLevel()))).replace ("#channel#", readChannel().name);

    // What is left isn't for this server, or only tells the panel about the page.
    for (const auto* placeholder : { "#token#", "#mystocks#", "#level#", "#channel#", "#newEachDay#", "#takesReturn#", "#staysAtSignIn#" })
        url = url.replace (placeholder, {});
    return isOwnPage ? addSkin (url) : url;
}
