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

// Opens a page for the main program, or waits with it until the browser has started.
BrowserActions PageNavigation::open (const std::string& address, const std::string& content)
{
    openedAddress = toInternalAddress (address);
    openedContent = content;
    wantedPage = { openedAddress };
    auto actions = state == State::browserStarts ? BrowserActions() : loadWantedPage();
    actions.push_back (scrollToStartPosition());
    return actions;
}

// Has the opened page scroll to where the main program wants it, and tells the main program that it begins there.
BrowserAction PageNavigation::scrollToStartPosition()
{
    const int position = startPosition;
    startPosition = 0;
    scrollPositions = { { withoutSkin (openedAddress), position } };
    scrollsWhenComplete = position > 0;
    return tellScrollPosition (position);
}

// Loads the present page once more, and then scrolls to where the user was.
BrowserActions PageNavigation::loadAgain (const std::string& webKitAddress)
{
    if (state == State::browserStarts)
        return {};
    scrollsWhenComplete = true;
    wantPresentPage (webKitAddress);
    if (! canReload())
        return loadWantedPage();
    state = State::wantedPageRequested;
    return { { BrowserAction::reload } };
}

// Notes that the present page is wanted once more, unless the browser is starting or the user is leaving for another page.
void PageNavigation::wantPresentPage (const std::string& webKitAddress)
{
    if (state != State::browserStarts && ! isUserLeaving())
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
    const auto pageCount = countPagesBack (getPresentAddress (webKitAddress), history);
    if (! pageCount.has_value())
        return { tell ("juceBack") };
    return goBackBy (*pageCount, history);
}

// Goes back by some pages in the history, and then scrolls to where the user was.
BrowserActions PageNavigation::goBackBy (size_t pageCount, const std::vector<std::string>& history)
{
    addressBeforeGoingBack = history.front();
    wantedPage = { .address = history[pageCount], .isFormerPage = true };
    state = State::wantedPageRequested;
    scrollsWhenComplete = true;
    return endForeignPageBefore ({ { .kind = BrowserAction::goBack, .number = static_cast<int> (pageCount) } });
}

// Whether the browser is going back already, but still shows the same page.
bool PageNavigation::isStillGoingBack (const std::vector<std::string>& history) const
{
    const bool isGoingBack = state == State::wantedPageRequested && wantedPage.isFormerPage;
    return isGoingBack && ! history.empty() && history.front() == addressBeforeGoingBack;
}

// Counts how many pages the user goes back. Nothing: he is on the first page.
std::optional<size_t> PageNavigation::countPagesBack (const std::string& presentAddress, const std::vector<std::string>& history) const
{
    const bool isFirstPage = withoutHeading (presentAddress) == withoutHeading (openedAddress);
    if (isFirstPage && ! isLinkLoading())
        return {};
    for (size_t pageCount = 0; pageCount < history.size(); ++pageCount)
        if (leadsBackTo (history[pageCount], presentAddress))
            return pageCount;
    return {};
}

// Whether going back leads to this page: to the one before, or while a link is loading, to the page with the link.
bool PageNavigation::leadsBackTo (const std::string& address, const std::string& presentAddress) const
{
    const bool isPageWithLink = isLinkLoading() && address == presentAddress;
    const bool isPageBefore = ! isLinkLoading() && address != presentAddress;
    return mayReturnTo (address) && (isPageWithLink || isPageBefore);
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

// Has the browser end a foreign page before it carries out these actions. Such a page could lead elsewhere.
BrowserActions PageNavigation::endForeignPageBefore (const BrowserActions& actions)
{
    return kindOnShow == PageKind::foreign ? endPageBefore (actions) : actions;
}

// Has the browser end the page on show before it carries out these actions.
BrowserActions PageNavigation::endPageBefore (BrowserActions actions)
{
    kindOnShow = PageKind::blank;
    actions.insert (actions.begin(), BrowserAction { BrowserAction::endPage });
    return actions;
}

// Has the browser go back to the wanted page, or load it. If its address can't lead to a page, the user sees an error.
BrowserActions PageNavigation::requestWantedPage()
{
    state = State::wantedPageRequested;
    if (wantedPage.isFormerPage)
        return { { BrowserAction::goBackAgain } };
    if (wantedPage.address == openedAddress && ! openedContent.empty())
        return { { .kind = BrowserAction::load, .text = openedAddress, .content = openedContent } };
    if (! trustedPages.isPageAddress (wantedPage.address))
        return showErrorPage (wantedPage.address);
    return { { BrowserAction::load, wantedPage.address } };
}

static bool isOnWebServer (const std::string& address) { return parseAddress (address).scheme.starts_with ("http"); }

// Whether a page that loads can be the wanted one. A web server may answer with a page of another address.
bool PageNavigation::isWantedPage (const std::string& address) const
{
    if (isOnWebServer (wantedPage.address) && isOnWebServer (address))
        return true;
    return decodePercentCodes (address) == decodePercentCodes (wantedPage.address);
}

// Whether to request the wanted page again, because another page has come instead.
bool PageNavigation::hasOtherPageComeInstead (const std::string& address)
{
    return state == State::wantedPageLoads && ! isWantedPage (address) && mayTryAgainAfter (address);
}

// Whether to request the wanted page again after this obstacle. If the same obstacle comes twice, another attempt is useless.
bool PageNavigation::mayTryAgainAfter (const std::string& obstacle)
{
    const bool hasComeTwice = obstacle == wantedPage.lastObstacle;
    wantedPage.lastObstacle = obstacle;
    return ! hasComeTwice;
}

// Tells the user that a page can't be loaded. That page stays the wanted one, so that he can try again.
BrowserActions PageNavigation::showErrorPage (const std::string& address)
{
    state = State::failed;
    wantedPage = { address };
    return { { BrowserAction::load, errorPage }, tell ("OnLoadError") };
}

// A server has sent a frame of the page on show. With a foreign frame, the whole page counts as foreign.
void PageNavigation::serverSentFrame (const std::string& address)
{
    if (! isOwnPage (address))
        kindOnShow = PageKind::foreign;
}

// Notes that a page begins to load: the wanted one, or one to which a link leads.
BrowserActions PageNavigation::loadBegan()
{
    const bool isContentOfMainProgram = ! openedContent.empty();
    kindOfLoadingPage = isContentOfMainProgram ? PageKind::trusted : PageKind::unknown;
    return state == State::wantedPageRequested ? wantedPageBegan() : linkBegan();
}

// Tells the main program that a link begins to load, unless it is still waiting for the page with the link.
BrowserActions PageNavigation::linkBegan()
{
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

// Tells the main program that the user sees a new page. If it isn't the wanted page, that one is requested again.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    if (state == State::wantedPageRequested)
        return pageAppearedBeforeWanted();
    kindOnShow = address == blankPage ? PageKind::blank : kindOfLoadingPage;
    if (isStartOrErrorPage())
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

// Notes that an empty page has appeared. Unless the user wants an empty page, the wanted one comes next.
BrowserActions PageNavigation::blankPageAppeared()
{
    state = wantedPage.address == blankPage ? State::partlyShown : State::wantedPageRequested;
    return {};
}

// Requests the wanted page again if the page on show has interrupted it. After a second interruption, the page on show stays.
BrowserActions PageNavigation::loadInterrupted()
{
    if (state != State::wantedPageLoads || kindOnShow == PageKind::blank)
        return {};
    if (mayTryAgainAfter ("interruption"))
        return loadWantedPage();
    state = State::complete;
    return { tell ("OnLoadEnd") };
}

// Does what comes next when the browser has stopped loading. Mostly, the page on show is complete then.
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

// If the user has gone back to another heading of the same page, nothing has to load, and the page is complete.
BrowserActions PageNavigation::finishGoingBack()
{
    if (wantedPage.isFormerPage)
    {
        state = State::complete;
        scrollsWhenComplete = false;
    }
    return {};
}

// Waits for the wanted page after an attempt to load it has ended. Meanwhile, the user may go back further.
BrowserActions PageNavigation::waitForNextLoad()
{
    state = State::wantedPageRequested;
    allowGoingBack();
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

// Shows an error because a page can't be loaded, or requests the wanted page again if this was another one.
BrowserActions PageNavigation::loadFailed (const std::string& address)
{
    if (isStartOrErrorPage() || hasUserLeft (address))
        return {};
    return hasOtherPageComeInstead (address) ? loadWantedPage() : showErrorPage (address);
}

// Ends a page that hangs or has opened a dialog, if the user is leaving it, so that the wanted page can load.
BrowserActions PageNavigation::shownPageBlocksNext()
{
    if (! isUserLeaving() || kindOnShow == PageKind::blank)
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
