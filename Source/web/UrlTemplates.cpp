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
    const auto address = host::parseAddress (text.toStdString());
    return (address.scheme == "http" || address.scheme == "https") && isConfiguredHost (address.host);
}

// Tells a page of the program's own servers in which skin it is to appear.
static juce::String withStyle (const juce::String& url)
{
    const bool hasStyle = url.contains ("style="), hasAnchor = url.containsChar ('#');
    if (hasStyle || hasAnchor)                           // what follows an anchor wouldn't be sent
        return url;
    return url + (url.containsChar ('?') ? "&" : "?") + "style=" + CLookAndFeelMgr::getInstance()->getStyleName();
}

// Fills in the placeholders of an address, such as #stock# for the security's code. An address may come from a page of others: their
// servers learn nothing of this computer and its user.
juce::String expandUrl (const juce::String& address, const juce::String& code)
{
    const juce::String localPages = "#localfile#";
    auto url = address.startsWith (localPages)
             ? juce::URL (platform::fileInRunFolder ("Page/html")).toString (false) + address.substring (localPages.length())
             : address;
    url = url.replace ("#addr#", WebPageBaseUrl.toString()).replace ("#reportAddr#", WebPageBaseUrlHttp.toString())
             .replace ("#newsAddr#", NewsApiBaseUrl.toString())
             .replace ("#F10#", F10PageUrl.toString()).replace ("#Live#", LivePageBaseUrl.toString())
             .replace ("#stock#", code.isNotEmpty() ? code : juce::String ("0"))
             // These are meant for the panel, not for the server.
             .replace ("#newEachDay#", {}).replace ("#takesReturn#", {}).replace ("#staysAtSignIn#", {});

    const bool isOwn = isOwnServer (url), isLocalFile = host::parseAddress (url.toStdString()).host.empty();
    const auto& users = *CUserMgr::getInstance();
    const auto token = isOwn ? users.getToken() : juce::String();
    const bool needsLogin = isOwn && token.isEmpty() && address.contains ("#token#");
    if (needsLogin)
        return {};

    const bool mayKnowInstallation = isOwn || isLocalFile;
    url = url.replace ("#token#", token)
             .replace ("#mystocks#", isOwn ? getMyStockCodes().joinIntoString (",") : juce::String())
             .replace ("#level#", mayKnowInstallation ? juce::String (editionOfLevel (users.getUserLevel())) : juce::String())
             .replace ("#channel#", mayKnowInstallation ? readChannel().name : juce::String())
             .replace ("#style#", CLookAndFeelMgr::getInstance()->getStyleName());
    return isOwn ? withStyle (url) : url;
}
