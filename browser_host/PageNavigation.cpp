#include "browser_host/PageNavigation.h"

#include <cstring>
#include <utility>

namespace browser_host
{
namespace
{
BrowserAction tell (const std::string& message) { return { BrowserAction::tellMainProgram, message }; }

// The main program remembers how far down the user is in the page that it opened.
BrowserAction tellScrollPosition (int pixels) { return tell ("qzPlace=" + std::to_string (pixels)); }

// For comparisons: a page is the same in the black and in the white skin, which its address names.
std::string withoutSkin (std::string address)
{
    for (const char* value : { "style=black", "style=white" })
        if (const auto place = address.find (value); place != std::string::npos)
            address.erase (place, std::strlen (value));
    return address;
}

// The address of the page alone, without the heading in it to which a link may lead.
std::string withoutHeading (const std::string& address) { return withoutSkin (address.substr (0, address.find ('#'))); }
}

//======================================================================================================================
// The main program opens a page, or shows a content of its own as if it came from that address.
BrowserActions PageNavigation::open (const std::string& address, const std::string& content)
{
    openedAddress = toInternalAddress (address);
    openedContent = content;
    wantedPage = { openedAddress };

    const int startPosition = std::exchange (startPositionOfNextPage, 0);
    scrollPositions = { { withoutSkin (openedAddress), startPosition } };
    scrollsWhenComplete = startPosition > 0;

    const bool isWebKitReady = state != State::browserStarts;    // otherwise, loadEnded() brings the page later
    auto actions = isWebKitReady ? bringWantedPage() : BrowserActions();
    actions.push_back (tellScrollPosition (startPosition));
    return actions;
}

// Loads the present page once more, and leads the user to the same place in it.
BrowserActions PageNavigation::loadAgain (const std::string& webKitAddress)
{
    if (state == State::browserStarts)
        return {};
    scrollsWhenComplete = true;
    if (! isWantedPageOnItsWay())
        wantedPage = { getPresentAddress (webKitAddress) };
    const bool canBeReloaded = state == State::complete && kindOnShow == PageKind::own;  // a foreign page is ended and loaded anew
    if (! canBeReloaded)
        return bringWantedPage();
    state = State::wantedPageRequested;
    return { { BrowserAction::reload } };
}

// A new trading day begins: the page that the main program opened gets new figures. An article to which the user has gone on stays.
BrowserActions PageNavigation::beginNewDay (const std::string& webKitAddress)
{
    const bool isOpenedPageOnShow = withoutSkin (getPresentAddress (webKitAddress)) == withoutSkin (openedAddress);
    return isOpenedPageOnShow ? loadAgain (webKitAddress) : BrowserActions();
}

// Leads to the page before the present one, or from the page that the main program opened back to what it showed before.
// history: the addresses of the page on show and of those before it, the latest one first
BrowserActions PageNavigation::goBack (const std::string& webKitAddress, const std::vector<std::string>& history)
{
    if (isStillGoingBack (history))
        return {};
    const auto placesBack = findWayBack (getPresentAddress (webKitAddress), history);
    if (! placesBack)
        return { tell ("juceBack") };

    wantedPage = { .address = history[*placesBack], .isInHistory = true };
    addressBeforeGoingBack = history.front();
    scrollsWhenComplete = true;
    auto actions = bringWantedPage();
    auto& request = actions.back();                      // "goBackAgain", which is right only if this page must be requested once more
    request = { BrowserAction::goBack, {}, static_cast<int> (*placesBack) };
    return actions;
}

// Whether WebKit was asked to go back, but still has the same page on show. That page may hang, so it doesn't help to ask once more.
bool PageNavigation::isStillGoingBack (const std::vector<std::string>& history) const
{
    const bool isGoingBack = state == State::wantedPageRequested && wantedPage.isInHistory;
    return isGoingBack && ! history.empty() && history.front() == addressBeforeGoingBack;
}

// Finds the place in the history to which the user goes back; 0 is the page on show. Nothing: he leaves the page that the main program opened.
std::optional<size_t> PageNavigation::findWayBack (const std::string& presentAddress, const std::vector<std::string>& history) const
{
    // If the user has chosen a link and its page still loads, he goes back by staying on the page on show.
    const bool staysOnPage = state == State::linkLoads && kindOnShow == PageKind::own;
    const bool isOpenedPage = withoutHeading (presentAddress) == withoutHeading (openedAddress);
    if (isOpenedPage && ! staysOnPage)
        return {};

    for (size_t place = 0; place < history.size(); ++place)
    {
        const bool isPresentPage = history[place] == presentAddress;
        const bool isWanted = staysOnPage ? isPresentPage : ! isPresentPage;
        if (isWanted && mayReturnTo (history[place]))
            return place;
    }
    return {};
}

// Whether the way back may end at this page. It leads past error pages and foreign pages, which could enter the history again and again.
bool PageNavigation::mayReturnTo (const std::string& address) const
{
    const bool isForeign = trustedPages.isTrusted (openedAddress) && ! trustedPages.isTrusted (address);
    return address != errorPage && ! isForeign;
}

//======================================================================================================================
// The address of the page that the user sees or is about to see. While a page loads, WebKit may still name the page before.
std::string PageNavigation::getPresentAddress (const std::string& webKitAddress) const
{
    const bool isWantedPagePresent = state == State::browserStarts || state == State::wantedPageLoads || state == State::failed;
    return isWantedPagePresent ? wantedPage.address : webKitAddress;
}

// Says what the browser must do to show the wanted page. A foreign page on show could prevent that or lead elsewhere, so it is ended first.
BrowserActions PageNavigation::bringWantedPage()
{
    return kindOnShow == PageKind::foreign ? endPageAndBringWanted() : requestWantedPage();
}

BrowserActions PageNavigation::endPageAndBringWanted()
{
    kindOnShow = PageKind::blank;
    auto actions = requestWantedPage();
    actions.insert (actions.begin(), BrowserAction { BrowserAction::endPage });
    return actions;
}

// Has WebKit load the wanted page, or go back to it if it is in the history. The main program may have given the content of the page that it opened.
// Otherwise, the user is told of an error if the address can't lead to a page.
BrowserActions PageNavigation::requestWantedPage()
{
    const auto content = wantedPage.address == openedAddress ? openedContent : "";
    if (! wantedPage.isInHistory && content.empty() && ! trustedPages.isPageAddress (wantedPage.address))
        return showErrorPage (wantedPage.address);

    state = State::wantedPageRequested;
    if (wantedPage.isInHistory)
        return { { BrowserAction::goBackAgain } };
    return { { BrowserAction::load, wantedPage.address, 0, content } };
}

// Whether a page that WebKit loads is the wanted one. WebKit may write the address with other percent codes, and foreign servers redirect.
bool PageNavigation::isWantedPage (const std::string& address) const
{
    const auto isOfForeignServer = [] (const std::string& page) { return parseAddress (page).scheme.starts_with ("http"); };
    const bool isRedirected = isOfForeignServer (wantedPage.address) && isOfForeignServer (address);
    return isRedirected || decodePercentCodes (address) == decodePercentCodes (wantedPage.address);
}

// Whether another page has come instead of the wanted one, because the page that the user leaves has led there at the last moment. Then the wanted
// page must be requested again. If the same address comes a second time, it is the wanted page after all, and only WebKit writes it differently.
bool PageNavigation::hasOtherPageComeInstead (const std::string& address)
{
    return state == State::wantedPageLoads && ! isWantedPage (address) && ! isSameObstacleAgain (address);
}

// Remembers what has kept the wanted page from coming: the address of another page, or that WebKit gave up. True: it was the same the last time.
bool PageNavigation::isSameObstacleAgain (const std::string& obstacle)
{
    return std::exchange (wantedPage.lastObstacle, obstacle) == obstacle;
}

// Tells the user that a page can't be loaded. That page stays the wanted one, so that he can try again.
BrowserActions PageNavigation::showErrorPage (const std::string& address)
{
    state = State::failed;
    wantedPage = { address };
    return { { BrowserAction::load, errorPage }, tell ("OnLoadError") };
}

//======================================================================================================================
// A server has sent the next page. From now on, the page can call the main program.
void PageNavigation::serverSentPage (const std::string& address)
{
    const bool isOwn = trustedPages.isTrusted (address) || address == errorPage;
    kindOfNextPage = isOwn ? PageKind::own : PageKind::foreign;
}

// A server has sent a frame of the page on show. With a foreign frame, the whole page counts as foreign.
void PageNavigation::serverSentFrame (const std::string& address)
{
    const bool isOwn = trustedPages.isTrusted (address) || address == errorPage;
    if (! isOwn)
        kindOnShow = PageKind::foreign;
}

// WebKit begins to load the wanted page, or the page of a link that the user has chosen.
BrowserActions PageNavigation::loadBegan()
{
    const bool isContentOfMainProgram = ! openedContent.empty();         // no server sends it, so serverSentPage() isn't called
    kindOfNextPage = isContentOfMainProgram ? PageKind::own : PageKind::unknown;
    if (state == State::wantedPageRequested)
    {
        state = State::wantedPageLoads;
        return wantedPage.address == blankPage ? BrowserActions() : BrowserActions { tell ("OnLoadStart") };
    }
    const bool isStillLoading = state == State::partlyShown;     // then the main program waits for "OnLoadEnd" already, and isn't told of a new start
    if (state != State::complete && ! isStillLoading)
        return {};
    state = State::linkLoads;
    return isStillLoading ? BrowserActions() : BrowserActions { tell ("OnLoadStart") };
}

// The next page has taken the place of the page on show.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    if (state == State::wantedPageRequested)
    {
        // The page on show has led to another one before the wanted page could begin. A foreign page could stop the wanted one, so it is ended.
        kindOnShow = kindOfNextPage;
        return kindOnShow == PageKind::foreign ? bringWantedPage() : BrowserActions();
    }

    kindOnShow = address == blankPage ? PageKind::blank : kindOfNextPage;
    if (state == State::browserStarts || state == State::failed)
        return {};                                       // this is the first blank page or an error page
    if (kindOnShow == PageKind::blank)
    {
        const bool isOtherPageRequested = wantedPage.address != blankPage;       // since the blank page was requested
        state = isOtherPageRequested ? State::wantedPageRequested : State::partlyShown;
        return {};
    }
    if (hasOtherPageComeInstead (address))
        return bringWantedPage();
    state = State::partlyShown;
    return { tell ("OnLoadShown") };
}

// WebKit gives up a load, because the page on show has just led elsewhere, or because the address leads to a file that is no page. If WebKit gives up
// once more after a second request, it is a file, and the page on show stays.
BrowserActions PageNavigation::loadInterrupted()
{
    if (state != State::wantedPageLoads || kindOnShow == PageKind::blank)
        return {};
    const bool isFile = isSameObstacleAgain ("WebKit gave up");
    if (! isFile)
        return bringWantedPage();
    state = State::complete;
    return { tell ("OnLoadEnd") };
}

// WebKit has stopped loading. Mostly, the page on show is complete now.
BrowserActions PageNavigation::loadEnded (const std::string& address)
{
    switch (state)
    {
        case State::browserStarts:                       // WebKit is ready for the first page, which may be wanted already
            state = State::complete;
            return wantedPage.address.empty() ? BrowserActions() : bringWantedPage();

        case State::wantedPageRequested:
            if (wantedPage.isInHistory)                  // the way back has led to another heading of the same page, which needs no load
            {
                state = State::complete;
                scrollsWhenComplete = false;
            }
            return {};                                   // otherwise, a load of the page before has ended

        case State::wantedPageLoads:                     // WebKit gave up this load for a second request of the same page, which begins next
            state = State::wantedPageRequested;
            addressBeforeGoingBack = {};                 // so that the user may go back further at once
            return {};

        case State::linkLoads:
        case State::partlyShown:
            state = State::complete;
            return kindOnShow == PageKind::blank ? BrowserActions() : finishPage (address);

        case State::complete:
        case State::failed:
            break;
    }
    return {};
}

// Tells the main program that the page is complete. If the user has gone back to the page or loaded it again, he finds his place in it.
BrowserActions PageNavigation::finishPage (const std::string& address)
{
    BrowserActions actions { tell ("OnLoadEnd") };
    if (scrollsWhenComplete)
        actions.push_back ({ BrowserAction::scroll, {}, scrollPositions[withoutSkin (address)] });
    scrollsWhenComplete = false;
    return actions;
}

// A page can't be loaded. The user is told of that, unless he has left the page since.
BrowserActions PageNavigation::loadFailed (const std::string& address)
{
    const bool isErrorPageComing = state == State::failed;
    const bool hasUserLeftPage = state == State::wantedPageRequested && address != wantedPage.address;
    if (state == State::browserStarts || isErrorPageComing || hasUserLeftPage)
        return {};
    return hasOtherPageComeInstead (address) ? bringWantedPage() : showErrorPage (address);
}

// The page on show hangs or has opened a dialog while another page loads. If the user is leaving the page on show, it is ended.
BrowserActions PageNavigation::shownPageHangs()
{
    const bool isBeingLeft = state == State::wantedPageRequested || state == State::wantedPageLoads;
    if (! isBeingLeft || kindOnShow == PageKind::blank)
        return {};
    return endPageAndBringWanted();
}

// The process that runs the page has broken down. The page comes back by itself, but not twice within a minute.
BrowserActions PageNavigation::processBroke (const std::string& webKitAddress, int64_t seconds)
{
    kindOnShow = PageKind::blank;
    if (! isWantedPageOnItsWay())
        wantedPage = { getPresentAddress (webKitAddress) };
    if (wantedPage.address.empty() || wantedPage.address == blankPage)
    {
        state = State::complete;
        return {};
    }
    const bool isSecondWithinMinute = lastBreakdown && seconds - *lastBreakdown < 60;
    lastBreakdown = seconds;
    if (isSecondWithinMinute)
        return showErrorPage (wantedPage.address);
    scrollsWhenComplete = true;
    return bringWantedPage();
}

// A page tells how far down the user has scrolled. The main program hears of this only from the page that it opened.
BrowserActions PageNavigation::pageScrolled (const std::string& address, int pixels)
{
    const auto page = withoutSkin (address);
    scrollPositions[page] = pixels;
    if (page != withoutSkin (openedAddress))
        return {};
    return { tellScrollPosition (pixels) };
}
}
