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

// The program's own pages take the skin, whoever opens them.
static juce::String withStyle (const juce::String& url)
{
    if (url.contains ("style=") || url.containsChar ('#'))
        return url;
    return url + (url.containsChar ('?') ? "&" : "?") + "style=" + CLookAndFeelMgr::getInstance()->getStyleName();
}

juce::String expandUrl (const juce::String& address, const juce::String& code)
{
    // An address may come from a page of others: their servers learn nothing of this computer and its user.
    const juce::String localPages = "#localfile#";
    auto url = address.startsWith (localPages)
             ? juce::URL (platform::fileInRunFolder ("Page/html")).toString (false) + address.substring (localPages.length())
             : address;
    url = url.replace ("#addr#", WebPageBaseUrl.toString()).replace ("#reportAddr#", WebPageBaseUrlHttp.toString())
             .replace ("#newsAddr#", NewsApiBaseUrl.toString())
             .replace ("#F10#", F10PageUrl.toString()).replace ("#Live#", LivePageBaseUrl.toString())
             .replace ("#stock#", code.isNotEmpty() ? code : juce::String ("0"))
             .replace ("#newEachDay#", {}).replace ("#takesReturn#", {}).replace ("#staysAtSignIn#", {});

    const bool own = isOwnServer (url), elsewhere = ! own && ! host::parseAddress (url.toStdString()).host.empty();
    const auto& users = *CUserMgr::getInstance();
    if (address.contains ("#token#"))
    {
        const auto token = own ? users.getToken() : juce::String();
        if (own && token.isEmpty())
            return {};
        url = url.replace ("#token#", token);
    }
    url = url.replace ("#mystocks#", own ? getMyStockCodes().joinIntoString (",") : juce::String())
             .replace ("#level#", elsewhere ? juce::String() : juce::String (editionOfLevel (users.getUserLevel())))
             .replace ("#channel#", elsewhere ? juce::String() : readChannel().name)
             .replace ("#style#", CLookAndFeelMgr::getInstance()->getStyleName());
    return own ? withStyle (url) : url;
}
