#include "browser_host/PageNavigation.h"

#include <cstring>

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

// Opens a page for the main program, as soon as the browser is ready. The main program may give the content of the page.
BrowserActions PageNavigation::open (const std::string& address, const std::string& content)
{
    openedAddress = toInternalAddress (address);
    openedContent = content;
    wantedPage = { openedAddress };
    scrollPositions = { { withoutSkin (openedAddress), startPosition } };
    scrollsWhenComplete = startPosition > 0;
    const bool isBrowserReady = state != State::browserStarts;
    auto actions = isBrowserReady ? loadWantedPage() : BrowserActions();
    actions.push_back (tellScrollPosition (startPosition));
    startPosition = 0;
    return actions;
}

// Loads the present page once more, and leads the user to the same place in it.
BrowserActions PageNavigation::loadAgain (const std::string& webKitAddress)
{
    if (state == State::browserStarts)
        return {};
    scrollsWhenComplete = true;
    wantPresentPage (webKitAddress);
    const bool canReload = state == State::complete && kindOnShow == PageKind::trusted;
    if (! canReload)
        return loadWantedPage();
    state = State::wantedPageRequested;
    return { { BrowserAction::reload } };
}

// The page on show is to be loaded again, unless the user is already leaving it for another one.
void PageNavigation::wantPresentPage (const std::string& webKitAddress)
{
    if (! isWantedPageOnItsWay())
        wantedPage = { getPresentAddress (webKitAddress) };
}

// A new trading day begins: the page that the main program opened gets new figures. An article to which the user has gone on stays.
BrowserActions PageNavigation::beginNewDay (const std::string& webKitAddress)
{
    const bool isOpenedPageOnShow = withoutSkin (getPresentAddress (webKitAddress)) == withoutSkin (openedAddress);
    return isOpenedPageOnShow ? loadAgain (webKitAddress) : BrowserActions();
}

// Goes back to the page before. If there is none, the main program goes back to what it showed before the browser.
BrowserActions PageNavigation::goBack (const std::string& webKitAddress, const std::vector<std::string>& history)
{
    if (isStillGoingBack (history))
        return {};
    const auto pageCount = findWayBack (getPresentAddress (webKitAddress), history);
    if (! pageCount)
        return { tell ("juceBack") };
    addressBeforeGoingBack = history.front();
    return goBackTo (history[*pageCount], *pageCount);
}

// Goes back by some pages to this address. A foreign page is ended before, as it could lead elsewhere.
BrowserActions PageNavigation::goBackTo (const std::string& address, size_t pageCount)
{
    wantedPage = { .address = address, .isFormerPage = true };
    state = State::wantedPageRequested;
    scrollsWhenComplete = true;
    const BrowserActions actions { { .kind = BrowserAction::goBack, .number = static_cast<int> (pageCount) } };
    return kindOnShow == PageKind::foreign ? endPageBefore (actions) : actions;
}

// Whether the browser is going back already, but still shows the same page.
bool PageNavigation::isStillGoingBack (const std::vector<std::string>& history) const
{
    const bool isGoingBack = state == State::wantedPageRequested && wantedPage.isFormerPage;
    return isGoingBack && ! history.empty() && history.front() == addressBeforeGoingBack;
}

// Finds how many pages the user goes back. If a link is loading, he stays on the present page instead. Nothing: there is no page before.
std::optional<size_t> PageNavigation::findWayBack (const std::string& presentAddress, const std::vector<std::string>& history) const
{
    const bool staysOnPage = state == State::linkLoads && kindOnShow == PageKind::trusted;
    const bool isFirstPage = withoutHeading (presentAddress) == withoutHeading (openedAddress);
    if (isFirstPage && ! staysOnPage)
        return {};
    for (size_t pageCount = 0; pageCount < history.size(); ++pageCount)
    {
        const auto& address = history[pageCount];
        const bool isWanted = staysOnPage ? address == presentAddress : address != presentAddress;
        if (isWanted && mayReturnTo (address))
            return pageCount;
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
BrowserActions PageNavigation::loadWantedPage()
{
    const auto actions = requestWantedPage();
    return kindOnShow == PageKind::foreign ? endPageBefore (actions) : actions;
}

// Has the browser end the page on show before it carries out these actions.
BrowserActions PageNavigation::endPageBefore (BrowserActions actions)
{
    kindOnShow = PageKind::blank;
    actions.insert (actions.begin(), BrowserAction { BrowserAction::endPage });
    return actions;
}

// Has the browser load the wanted page, or go back to it. The user sees an error if the address can't lead to a page.
BrowserActions PageNavigation::requestWantedPage()
{
    state = State::wantedPageRequested;
    if (wantedPage.isFormerPage)
        return { { BrowserAction::goBackAgain } };
    const auto content = wantedPage.address == openedAddress ? openedContent : "";
    const bool canBeLoaded = ! content.empty() || trustedPages.isPageAddress (wantedPage.address);
    if (! canBeLoaded)
        return showErrorPage (wantedPage.address);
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
    if (state != State::wantedPageLoads || isWantedPage (address))
        return false;
    const bool hasComeTwice = wantedPage.lastObstacle == address;
    wantedPage.lastObstacle = address;
    return ! hasComeTwice;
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
    kindOfLoadingPage = isOwn ? PageKind::trusted : PageKind::foreign;
}

// A server has sent a frame of the page on show. With a foreign frame, the whole page counts as foreign.
void PageNavigation::serverSentFrame (const std::string& address)
{
    const bool isOwn = trustedPages.isTrusted (address) || address == errorPage;
    if (! isOwn)
        kindOnShow = PageKind::foreign;
}

// Tells the main program that a page begins to load, unless it is still waiting for the page before.
BrowserActions PageNavigation::loadBegan()
{
    const bool isContentOfMainProgram = ! openedContent.empty();
    kindOfLoadingPage = isContentOfMainProgram ? PageKind::trusted : PageKind::unknown;
    if (state == State::wantedPageRequested)
        return wantedPageBegan();
    const bool isPageComplete = state == State::complete;
    if (isPageComplete || state == State::partlyShown)
        state = State::linkLoads;
    return isPageComplete ? BrowserActions { tell ("OnLoadStart") } : BrowserActions();
}

// Tells the main program that the wanted page begins to load. An empty page isn't worth a message.
BrowserActions PageNavigation::wantedPageBegan()
{
    state = State::wantedPageLoads;
    return wantedPage.address == blankPage ? BrowserActions() : BrowserActions { tell ("OnLoadStart") };
}

// Tells the main program that the wanted page has appeared. If it is another page, the wanted one is requested again.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    if (state == State::wantedPageRequested)
        return pageAppearedBeforeWanted();
    kindOnShow = address == blankPage ? PageKind::blank : kindOfLoadingPage;
    if (state == State::browserStarts || state == State::failed)
        return {};
    if (kindOnShow == PageKind::blank)
        return blankPageAppeared();
    if (hasOtherPageComeInstead (address))
        return loadWantedPage();
    state = State::partlyShown;
    return { tell ("OnLoadShown") };
}

// Another page has appeared before the wanted one began to load. A foreign page could stop the wanted one, so it is ended.
BrowserActions PageNavigation::pageAppearedBeforeWanted()
{
    kindOnShow = kindOfLoadingPage;
    return kindOnShow == PageKind::foreign ? loadWantedPage() : BrowserActions();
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
    const bool isWantedPageInterrupted = state == State::wantedPageLoads && kindOnShow != PageKind::blank;
    if (! isWantedPageInterrupted)
        return {};
    const std::string interruption = "interrupted";
    const bool isFile = wantedPage.lastObstacle == interruption;
    wantedPage.lastObstacle = interruption;
    if (! isFile)
        return loadWantedPage();
    state = State::complete;
    return { tell ("OnLoadEnd") };
}

// The browser has stopped loading. Mostly, the page on show is complete now.
BrowserActions PageNavigation::loadEnded (const std::string& address)
{
    switch (state)
    {
        case State::browserStarts:       return loadFirstPage();
        case State::wantedPageRequested: return finishGoingBack();
        case State::wantedPageLoads:     return waitForNextLoad();
        case State::linkLoads:
        case State::partlyShown:         return finishPage (address);
        case State::complete:
        case State::failed:              break;
    }
    return {};
}

// The browser is ready for the first page, which the main program may have asked for already.
BrowserActions PageNavigation::loadFirstPage()
{
    state = State::complete;
    return wantedPage.address.empty() ? BrowserActions() : loadWantedPage();
}

// If the user goes back to another heading of the same page, nothing has to load, and the page is complete.
BrowserActions PageNavigation::finishGoingBack()
{
    if (wantedPage.isFormerPage)
    {
        state = State::complete;
        scrollsWhenComplete = false;
    }
    return {};
}

// The wanted page was requested once more, and begins anew. Meanwhile, the user may go back further.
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

// Tells the user that a page can't be loaded. If it isn't the page that he wants, that one is requested again.
BrowserActions PageNavigation::loadFailed (const std::string& address)
{
    const bool hasUserLeftPage = state == State::wantedPageRequested && address != wantedPage.address;
    if (state == State::browserStarts || state == State::failed || hasUserLeftPage)
        return {};
    return hasOtherPageComeInstead (address) ? loadWantedPage() : showErrorPage (address);
}

// The page on show hangs or has opened a dialog. If the user is leaving it for another page, it is ended, so that the other one can load.
BrowserActions PageNavigation::shownPageBlocksNext()
{
    const bool isUserLeaving = state == State::wantedPageRequested || state == State::wantedPageLoads;
    const bool isPageEmpty = kindOnShow == PageKind::blank;
    if (! isUserLeaving || isPageEmpty)
        return {};
    return endPageBefore (requestWantedPage());
}

// Loads a page again that has crashed. If a page crashes twice within a minute, the user gets an error page.
BrowserActions PageNavigation::processBroke (const std::string& webKitAddress, int64_t seconds)
{
    kindOnShow = PageKind::blank;
    wantPresentPage (webKitAddress);
    const bool wasPageEmpty = wantedPage.address.empty() || wantedPage.address == blankPage;
    if (wasPageEmpty)
        return finishPage (webKitAddress);
    const bool isSecondWithinMinute = lastCrash && seconds - *lastCrash < 60;
    lastCrash = seconds;
    if (isSecondWithinMinute)
        return showErrorPage (wantedPage.address);
    scrollsWhenComplete = true;
    return loadWantedPage();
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
