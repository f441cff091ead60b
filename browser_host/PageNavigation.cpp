#include "browser_host/PageNavigation.h"

#include <cstring>
#include <utility>

namespace browser_host
{
static BrowserAction tell (const std::string& message) { return { BrowserAction::tellMainProgram, message }; }

// The main program remembers how far down the user is in the page that it opened.
static BrowserAction tellScrollPosition (int pixels) { return tell ("qzPlace=" + std::to_string (pixels)); }

// For comparisons: a page is the same in the black and in the white skin, which its address names.
static std::string withoutSkin (std::string address)
{
    for (const char* value : { "style=black", "style=white" })
        if (const auto place = address.find (value); place != std::string::npos)
            address.erase (place, std::strlen (value));
    return address;
}

// The address of the page alone, without the heading in it to which a link may lead.
static std::string withoutHeading (const std::string& address) { return withoutSkin (address.substr (0, address.find ('#'))); }

// Opens a page for the main program, which may also give the content of the page.
BrowserActions PageNavigation::open (const std::string& address, const std::string& content)
{
    openedAddress = toInternalAddress (address);
    openedContent = content;
    wantedPage = { openedAddress };
    const int startPosition = std::exchange (startPositionOfNextPage, 0);
    scrollPositions = { { withoutSkin (openedAddress), startPosition } };
    scrollsWhenComplete = startPosition > 0;
    BrowserActions actions;
    if (state != State::browserStarts)
        actions = bringWantedPage();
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
    const bool isTrustedPageComplete = state == State::complete && kindOnShow == PageKind::trusted;
    if (! isTrustedPageComplete)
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

// Goes back to the page before. If there is none, the main program leaves the browser.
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
    state = State::wantedPageRequested;
    BrowserActions actions;
    if (kindOnShow == PageKind::foreign)
        actions.push_back (endPage());
    actions.push_back ({ BrowserAction::goBack, {}, static_cast<int> (*placesBack) });
    return actions;
}

// Whether the browser is going back already, but still shows the same page.
bool PageNavigation::isStillGoingBack (const std::vector<std::string>& history) const
{
    const bool isGoingBack = state == State::wantedPageRequested && wantedPage.isInHistory;
    return isGoingBack && ! history.empty() && history.front() == addressBeforeGoingBack;
}

// Finds the page to which the user goes back: how many places it is behind the page on show.
std::optional<size_t> PageNavigation::findWayBack (const std::string& presentAddress, const std::vector<std::string>& history) const
{
    const bool onlyCancelsLink = state == State::linkLoads && kindOnShow == PageKind::trusted;
    const bool isFirstPage = withoutHeading (presentAddress) == withoutHeading (openedAddress);
    if (isFirstPage && ! onlyCancelsLink)
        return {};
    for (size_t place = 0; place < history.size(); ++place)
    {
        const bool isPresentPage = history[place] == presentAddress;
        if (isPresentPage == onlyCancelsLink && mayReturnTo (history[place]))
            return place;
    }
    return {};
}

// Whether the user can go back to this page. Error pages and foreign pages are left out.
bool PageNavigation::mayReturnTo (const std::string& address) const
{
    const bool isForeign = trustedPages.isTrusted (openedAddress) && ! trustedPages.isTrusted (address);
    return address != errorPage && ! isForeign;
}

// The address of the page that the user sees or is about to see. While a page loads, WebKit may still name the page before.
std::string PageNavigation::getPresentAddress (const std::string& webKitAddress) const
{
    const bool isWantedPagePresent = state == State::browserStarts || state == State::wantedPageLoads || state == State::failed;
    return isWantedPagePresent ? wantedPage.address : webKitAddress;
}

// Has the browser show the wanted page. A foreign page is ended before, as it could lead elsewhere.
BrowserActions PageNavigation::bringWantedPage()
{
    return kindOnShow == PageKind::foreign ? endPageAndBringWanted() : requestWantedPage();
}

BrowserActions PageNavigation::endPageAndBringWanted()
{
    BrowserActions actions { endPage() };
    for (const auto& action : requestWantedPage())
        actions.push_back (action);
    return actions;
}

BrowserAction PageNavigation::endPage()
{
    kindOnShow = PageKind::blank;
    return { BrowserAction::endPage };
}

// Has the browser load the wanted page, or show an error if the address can't lead to a page.
BrowserActions PageNavigation::requestWantedPage()
{
    const auto content = wantedPage.address == openedAddress ? openedContent : "";
    const bool canBeLoaded = wantedPage.isInHistory || ! content.empty() || trustedPages.isPageAddress (wantedPage.address);
    if (! canBeLoaded)
        return showErrorPage (wantedPage.address);
    state = State::wantedPageRequested;
    if (wantedPage.isInHistory)
        return { { BrowserAction::goBackAgain } };
    return { { .kind = BrowserAction::load, .text = wantedPage.address, .content = content } };
}

// Whether a page that WebKit loads is the wanted one. WebKit may write the address with other percent codes, and foreign servers redirect.
bool PageNavigation::isWantedPage (const std::string& address) const
{
    const auto isOfForeignServer = [] (const std::string& page) { return parseAddress (page).scheme.starts_with ("http"); };
    const bool isRedirected = isOfForeignServer (wantedPage.address) && isOfForeignServer (address);
    return isRedirected || decodePercentCodes (address) == decodePercentCodes (wantedPage.address);
}

// Whether another page has come instead of the wanted one. If it comes twice, it is the wanted one, and only WebKit writes its address differently.
bool PageNavigation::hasOtherPageComeInstead (const std::string& address)
{
    return state == State::wantedPageLoads && ! isWantedPage (address) && ! isSameObstacleAgain (address);
}

// Remembers what has kept the wanted page from coming. True: it was the same the last time.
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

// A server has sent the next page. From now on, the page can call the main program.
void PageNavigation::serverSentPage (const std::string& address)
{
    const bool isOwn = trustedPages.isTrusted (address) || address == errorPage;
    kindOfNextPage = isOwn ? PageKind::trusted : PageKind::foreign;
}

// A server has sent a frame of the page on show. With a foreign frame, the whole page counts as foreign.
void PageNavigation::serverSentFrame (const std::string& address)
{
    const bool isOwn = trustedPages.isTrusted (address) || address == errorPage;
    if (! isOwn)
        kindOnShow = PageKind::foreign;
}

// Tells the main program that a page begins to load, unless it is waiting for one already.
BrowserActions PageNavigation::loadBegan()
{
    const bool isContentOfMainProgram = ! openedContent.empty();
    kindOfNextPage = isContentOfMainProgram ? PageKind::trusted : PageKind::unknown;
    if (state == State::wantedPageRequested)
    {
        state = State::wantedPageLoads;
        return wantedPage.address == blankPage ? BrowserActions() : BrowserActions { tell ("OnLoadStart") };
    }
    if (state == State::complete)
    {
        state = State::linkLoads;
        return { tell ("OnLoadStart") };
    }
    if (state == State::partlyShown)
        state = State::linkLoads;
    return {};
}

// Tells the main program that the next page has appeared. If it is the wrong one, the wanted page is requested again.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    if (state == State::wantedPageRequested)
        return pageAppearedBeforeWanted();
    kindOnShow = address == blankPage ? PageKind::blank : kindOfNextPage;
    if (state == State::browserStarts || state == State::failed)
        return {};
    if (kindOnShow == PageKind::blank)
        return blankPageAppeared();
    if (hasOtherPageComeInstead (address))
        return bringWantedPage();
    state = State::partlyShown;
    return { tell ("OnLoadShown") };
}

// Another page has appeared before the wanted one began to load. A foreign page could stop the wanted one, so it is ended.
BrowserActions PageNavigation::pageAppearedBeforeWanted()
{
    kindOnShow = kindOfNextPage;
    return kindOnShow == PageKind::foreign ? bringWantedPage() : BrowserActions();
}

// An empty page has appeared. Mostly, the wanted page comes next.
BrowserActions PageNavigation::blankPageAppeared()
{
    const bool isBlankPageWanted = wantedPage.address == blankPage;
    state = isBlankPageWanted ? State::partlyShown : State::wantedPageRequested;
    return {};
}

// Requests an interrupted page once more. A second interruption means that the address leads to a file, and the page on show stays.
BrowserActions PageNavigation::loadInterrupted()
{
    if (state != State::wantedPageLoads || kindOnShow == PageKind::blank)
        return {};
    const bool isSecondInterruption = isSameObstacleAgain ("interrupted");
    if (! isSecondInterruption)
        return bringWantedPage();
    state = State::complete;
    return { tell ("OnLoadEnd") };
}

// The browser has stopped loading. Mostly, the page on show is complete now.
BrowserActions PageNavigation::loadEnded (const std::string& address)
{
    switch (state)
    {
        case State::browserStarts:       return bringFirstPage();
        case State::wantedPageRequested: return finishWayBackInPage();
        case State::wantedPageLoads:     return waitForNextLoad();
        case State::linkLoads:
        case State::partlyShown:         return finishPage (address);
        case State::complete:
        case State::failed:              break;
    }
    return {};
}

// The browser is ready for the first page, which the main program may have asked for already.
BrowserActions PageNavigation::bringFirstPage()
{
    state = State::complete;
    return wantedPage.address.empty() ? BrowserActions() : bringWantedPage();
}

// If the user has gone back to another heading of the same page, the page is complete at once.
BrowserActions PageNavigation::finishWayBackInPage()
{
    if (wantedPage.isInHistory)
    {
        state = State::complete;
        scrollsWhenComplete = false;
    }
    return {};
}

// The browser has given up a load because the same page was requested again.
BrowserActions PageNavigation::waitForNextLoad()
{
    state = State::wantedPageRequested;
    addressBeforeGoingBack.clear();
    return {};
}

// Tells the main program that the page is complete, and leads the user to his former place in it.
BrowserActions PageNavigation::finishPage (const std::string& address)
{
    state = State::complete;
    if (kindOnShow == PageKind::blank)
        return {};
    BrowserActions actions { tell ("OnLoadEnd") };
    if (scrollsWhenComplete)
        actions.push_back ({ BrowserAction::scroll, {}, scrollPositions[withoutSkin (address)] });
    scrollsWhenComplete = false;
    return actions;
}

// Tells the user that a page can't be loaded, unless he has left it.
BrowserActions PageNavigation::loadFailed (const std::string& address)
{
    const bool hasUserLeftPage = state == State::wantedPageRequested && address != wantedPage.address;
    if (state == State::browserStarts || state == State::failed || hasUserLeftPage)
        return {};
    return hasOtherPageComeInstead (address) ? bringWantedPage() : showErrorPage (address);
}

// Ends a page that the user is leaving, because it keeps the next one from loading.
BrowserActions PageNavigation::shownPageBlocksNext()
{
    const bool isBeingLeft = state == State::wantedPageRequested || state == State::wantedPageLoads;
    if (! isBeingLeft || kindOnShow == PageKind::blank)
        return {};
    return endPageAndBringWanted();
}

// Loads a page again that has crashed. If a page crashes twice within a minute, the user gets an error page.
BrowserActions PageNavigation::processBroke (const std::string& webKitAddress, int64_t seconds)
{
    kindOnShow = PageKind::blank;
    if (! isWantedPageOnItsWay())
        wantedPage = { getPresentAddress (webKitAddress) };
    const bool wasPageEmpty = wantedPage.address.empty() || wantedPage.address == blankPage;
    if (wasPageEmpty)
    {
        state = State::complete;
        return {};
    }

    const bool isSecondWithinMinute = lastCrash && seconds - *lastCrash < 60;
    lastCrash = seconds;
    if (isSecondWithinMinute)
        return showErrorPage (wantedPage.address);
    scrollsWhenComplete = true;
    return bringWantedPage();
}

// Remembers how far down the user has scrolled. The main program does the same for the page that it opened.
BrowserActions PageNavigation::pageScrolled (const std::string& address, int pixels)
{
    const auto page = withoutSkin (address);
    scrollPositions[page] = pixels;
    const bool isOpenedByMainProgram = page == withoutSkin (openedAddress);
    return isOpenedByMainProgram ? BrowserActions { tellScrollPosition (pixels) } : BrowserActions();
}
}
