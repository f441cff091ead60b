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

// Tells a page of the program's own servers in which skin it is to appear.
static juce::String withStyle (const juce::String& url)
{
    const bool hasStyle = url.contains ("style=");
    const bool hasAnchor = url.containsChar ('#');       // the server would get nothing that follows an anchor
    if (hasStyle || hasAnchor)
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

// Fills in the placeholders of an address, such as #stock# for the security's code. An address may come from a page of others: their
// servers learn nothing of this computer and its user.
juce::String expandUrl (const juce::String& address, const juce::String& code)
{
    auto url = fillInServer (address).replace ("#stock#", code.isNotEmpty() ? code : juce::String ("0"));
    for (const auto* messageToPanel : { "#newEachDay#", "#takesReturn#", "#staysAtSignIn#" })
        url = url.replace (messageToPanel, {});

    const auto& users = *CUserMgr::getInstance();
    const bool isOwnPage = isOwnServer (url);
    const auto token = isOwnPage ? users.getToken() : juce::String();
    const bool needsSignIn = isOwnPage && token.isEmpty() && address.contains ("#token#");
    if (needsSignIn)
        return {};

    const bool isLocalFile = browser_host::parseAddress (url.toStdString()).host.empty();
    const bool mayKnowInstallation = isOwnPage || isLocalFile;
    const auto watchList = isOwnPage ? getMyStockCodes().joinIntoString (",") : juce::String();
    const auto edition = mayKnowInstallation ? juce::String (editionOfLevel (users.getUserLevel())) : juce::String();
    const auto channel = mayKnowInstallation ? readChannel().name : juce::String();
    url = url.replace ("#token#", token).replace ("#mystocks#", watchList).replace ("#level#", edition).replace ("#channel#", channel)
             .replace ("#style#", CLookAndFeelMgr::getInstance()->getStyleName());
    return isOwnPage ? withStyle (url) : url;
}
