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
static juce::String addSkinIfMissing (const juce::String& url)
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

static bool needsSignIn (const juce::String& address) { return address.contains ("#token#") && CUserMgr::getInstance()->getToken().isEmpty(); }
static bool isLocalFile (const juce::String& url) { return browser_host::parseAddress (url.toStdString()).host.empty(); }

static juce::String fillInUser (const juce::String& url)
{
    return url.replace ("#token#", CUserMgr::getInstance()->getToken()).replace ("#mystocks#", getWatchListCodes());
}

static juce::String fillInProgramEdition (const juce::String& url)
{
    const int edition = editionOfLevel (CUserMgr::getInstance()->getUserLevel());
    return url.replace ("#level#", juce::String (edition)).replace ("#channel#", readChannel().name);
}

static juce::String removePlaceholders (juce::String url)
{
    for (const auto* placeholder : { "#token#", "#mystocks#", "#level#", "#channel#", "#newEachDay#", "#takesReturn#", "#staysAtSignIn#" })
        url = url.replace (placeholder, {});
    return url;
}

// Replaces the placeholders in the address of a web page, such as #stock#, which stands for the code of a share. The
// result is empty if the user has to sign in for the page.
juce::String expandUrl (const juce::String& address, const juce::String& code)
{
    // An address without a share gets the code 0.
    const auto codeOrZero = code.isNotEmpty() ? code : juce::String ("0");
    auto url = fillInServer (address).replace ("#stock#", codeOrZero);
    url = url.replace ("#style#", CLookAndFeelMgr::getInstance()->getStyleName());
    if (isLocalFile (url))
        return removePlaceholders (fillInProgramEdition (url));

    // Only the program's own servers may learn anything about the user.
    if (! isOwnServer (url))
        return removePlaceholders (url);

    // Whether the page needs a user is a matter of its template. A code that was filled in has no say in it.
    if (needsSignIn (address))
        return {};
    url = fillInProgramEdition (fillInUser (url));
    return addSkinIfMissing (removePlaceholders (url));
}
