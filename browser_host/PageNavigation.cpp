#include "browser_host/PageNavigation.h"

#include <cstring>

namespace browser_host
{
static const BrowserActions nothingToDo;
static BrowserAction tell (const std::string& message) { return { BrowserAction::tellMainProgram, message }; }

// The main program remembers how far down the user is in the page that it opened.
static BrowserAction tellScrollPosition (int pixels) { return tell ("qzPlace=" + std::to_string (pixels)); }

// The address of a page without its style, black or white, so that both styles count as the same page.
static std::string withoutStyle (std::string address)
{
    for (const char* value : { "style=black", "style=white" })
        if (const auto place = address.find (value); place != std::string::npos)
            address.erase (place, std::strlen (value));
    return address;
}

// The address of the page alone, without the heading in it to which a link may lead.
static std::string withoutHeading (const std::string& address) { return withoutStyle (address.substr (0, address.find ('#'))); }

// Opens a page for the main program. While the browser is still starting, the page has to wait.
BrowserActions PageNavigation::open (const std::string& address, const std::string& content)
{
    openedAddress = toInternalAddress (address);
    contentFromMainProgram = content;
    wantedPage = { openedAddress };
    BrowserActions actions;
    if (state != State::browserStarts)
        actions = loadWantedPage();
    actions.push_back (rememberStartPosition());
    return actions;
}

// Remembers how far an opened page is to scroll down when it is complete, and tells the main program.
BrowserAction PageNavigation::rememberStartPosition()
{
    const int pixels = startPosition;
    startPosition = 0;
    scrollPositions.clear();
    scrollPositions[withoutStyle (openedAddress)] = pixels;
    scrollsWhenComplete = pixels > 0;
    return tellScrollPosition (pixels);
}

// Loads the present page once more, and then scrolls to where the user was.
BrowserActions PageNavigation::loadAgain (const std::string& webKitAddress)
{
    if (state == State::browserStarts)
        return nothingToDo;
    scrollsWhenComplete = true;
    chooseWhatToLoadAgain (webKitAddress);
    if (! canReload())
        return loadWantedPage();
    state = State::wantedPageRequested;
    return { { BrowserAction::reload } };
}

// Chooses the page to load again: the present one, or the next one if the user is already leaving for that.
void PageNavigation::chooseWhatToLoadAgain (const std::string& webKitAddress)
{
    if (! isUserLeaving())
        wantedPage = { getPresentAddress (webKitAddress) };
}

// A new trading day begins: the page that the main program opened gets new figures. An article to which the user has gone on stays.
BrowserActions PageNavigation::beginNewDay (const std::string& webKitAddress)
{
    const bool isOpenedPageOnShow = withoutStyle (getPresentAddress (webKitAddress)) == withoutStyle (openedAddress);
    return isOpenedPageOnShow ? loadAgain (webKitAddress) : nothingToDo;
}

// Goes back to the page before. If there is none, the main program goes back to what it showed before the browser.
BrowserActions PageNavigation::goBack (const std::string& webKitAddress, const std::vector<std::string>& history)
{
    if (isStillGoingBack (history))
        return nothingToDo;
    const auto pageCount = countPagesBack (getPresentAddress (webKitAddress), history);
    if (! pageCount.has_value())
        return { tell ("juceBack") };
    return goBackBy (*pageCount, history);
}

// Goes back by some pages in the history, in which the latest page comes first. Then scrolls to where the user was.
BrowserActions PageNavigation::goBackBy (size_t pageCount, const std::vector<std::string>& history)
{
    wantedPage = { .address = history[pageCount], .isFormerPage = true };
    addressBeforeGoingBack = history.front();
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

// Counts how many pages the user goes back in the history, in which the latest page comes first. Nothing: he can't go back.
std::optional<size_t> PageNavigation::countPagesBack (const std::string& presentAddress, const std::vector<std::string>& history) const
{
    const bool isFirstPage = withoutHeading (presentAddress) == withoutHeading (openedAddress);
    if (isFirstPage && ! isLinkLoading())
        return std::nullopt;
    for (size_t pageCount = 0; pageCount < history.size(); ++pageCount)
        if (leadsBackTo (history[pageCount], presentAddress))
            return pageCount;
    return std::nullopt;
}

// Whether going back can lead to this page. While a link is loading, it leads to the present page, and otherwise to another one.
bool PageNavigation::leadsBackTo (const std::string& address, const std::string& presentAddress) const
{
    const bool isPresentPage = address == presentAddress;
    return isPresentPage == isLinkLoading() && mayReturnTo (address);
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

// Has the browser load the wanted page, or go back to it. If its address can't lead to a page, the user sees an error.
BrowserActions PageNavigation::requestWantedPage()
{
    state = State::wantedPageRequested;
    if (wantedPage.isFormerPage)
        return { { BrowserAction::goBackAgain } };
    if (isContentKnown())
        return { { .kind = BrowserAction::load, .text = wantedPage.address, .content = contentFromMainProgram } };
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
    return state == State::wantedPageLoads && ! isWantedPage (address) && isNewObstacle (address);
}

// Whether something else than the last time has kept the wanted page from loading. Otherwise, another attempt is useless.
bool PageNavigation::isNewObstacle (const std::string& obstacle)
{
    const bool isNew = obstacle != wantedPage.lastObstacle;
    wantedPage.lastObstacle = obstacle;
    return isNew;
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
    kindOfLoadingPage = contentFromMainProgram.empty() ? PageKind::unknown : PageKind::trusted;
    if (state == State::wantedPageRequested)
        return wantedPageBegan();
    return linkBegan();
}

// Tells the main program that a link begins to load. If the page with the link isn't complete, the main program knows already that something loads.
BrowserActions PageNavigation::linkBegan()
{
    const bool isPageComplete = state == State::complete;
    if (isPageComplete || state == State::partlyShown)
        state = State::linkLoads;
    return isPageComplete ? BrowserActions { tell ("OnLoadStart") } : nothingToDo;
}

// Tells the main program that the wanted page begins to load. An empty page isn't worth a message.
BrowserActions PageNavigation::wantedPageBegan()
{
    state = State::wantedPageLoads;
    return wantedPage.address == blankPage ? nothingToDo : BrowserActions { tell ("OnLoadStart") };
}

// Tells the main program that the user sees the wanted page. If another page has appeared instead, the wanted one is requested again.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    if (state == State::wantedPageRequested)
        return earlierPageAppeared();
    kindOnShow = address == blankPage ? PageKind::blank : kindOfLoadingPage;
    if (isStartOrErrorPage())
        return nothingToDo;
    if (kindOnShow == PageKind::blank)
        return blankPageAppeared();
    if (hasOtherPageComeInstead (address))
        return loadWantedPage();
    state = State::partlyShown;
    return { tell ("OnLoadShown") };
}

// Notes that a page has appeared which the user is already leaving. A foreign page is ended, and the wanted one requested again.
BrowserActions PageNavigation::earlierPageAppeared()
{
    kindOnShow = kindOfLoadingPage;
    if (kindOnShow == PageKind::foreign)
        return endPageBefore (requestWantedPage());
    return nothingToDo;
}

// Notes that an empty page has appeared. Unless the user wants an empty page, the wanted one comes next.
BrowserActions PageNavigation::blankPageAppeared()
{
    state = wantedPage.address == blankPage ? State::partlyShown : State::wantedPageRequested;
    return nothingToDo;
}

// Requests the wanted page again if it was interrupted while it loaded. After a second interruption, the page on show stays.
BrowserActions PageNavigation::loadInterrupted()
{
    if (state != State::wantedPageLoads || kindOnShow == PageKind::blank)
        return nothingToDo;
    if (isNewObstacle ("interruption"))
        return loadWantedPage();
    state = State::complete;
    return { tell ("OnLoadEnd") };
}

// Does what comes next when the browser has stopped loading. Mostly, the page on show is complete then.
BrowserActions PageNavigation::loadEnded (const std::string& address)
{
    if (state == State::browserStarts)
        return loadFirstPage();
    if (state == State::wantedPageRequested && wantedPage.isFormerPage)
        return stayOnSamePage();
    if (state == State::wantedPageLoads)
        return waitForNextAttempt();
    if (state == State::linkLoads || state == State::partlyShown)
        return finishPage (address);
    return nothingToDo;
}

// The browser is ready for the first page, which the main program may have asked for already.
BrowserActions PageNavigation::loadFirstPage()
{
    state = State::complete;
    return wantedPage.address.empty() ? nothingToDo : loadWantedPage();
}

// The user has gone back to another heading of the same page, for which nothing has to load or scroll.
BrowserActions PageNavigation::stayOnSamePage()
{
    state = State::complete;
    scrollsWhenComplete = false;
    return nothingToDo;
}

// Waits until the browser tries again to load the wanted page. Meanwhile, the user may go back further.
BrowserActions PageNavigation::waitForNextAttempt()
{
    state = State::wantedPageRequested;
    addressBeforeGoingBack.clear();
    return nothingToDo;
}

// Tells the main program that the page is complete, and leads the user to his former place in it.
BrowserActions PageNavigation::finishPage (const std::string& address)
{
    state = State::complete;
    if (kindOnShow == PageKind::blank)
        return nothingToDo;
    BrowserActions actions { tell ("OnLoadEnd") };
    if (scrollsWhenComplete)
        actions.push_back ({ BrowserAction::scroll, {}, scrollPositions[withoutStyle (address)] });
    scrollsWhenComplete = false;
    return actions;
}

// Tells the user that a page can't be loaded. If it isn't the wanted page, that one is requested again.
BrowserActions PageNavigation::loadFailed (const std::string& address)
{
    if (isStartOrErrorPage() || hasUserLeft (address))
        return nothingToDo;
    if (hasOtherPageComeInstead (address))
        return loadWantedPage();
    return showErrorPage (address);
}

// If the user is leaving the page on show, ends that page and requests the wanted one again.
BrowserActions PageNavigation::endPageThatBlocksNext()
{
    if (! isUserLeaving() || kindOnShow == PageKind::blank)
        return nothingToDo;
    return endPageBefore (requestWantedPage());
}

// Loads a page again that has crashed. After a second crash within a minute, the user gets an error page.
BrowserActions PageNavigation::processBroke (const std::string& webKitAddress, int64_t seconds)
{
    kindOnShow = PageKind::blank;
    chooseWhatToLoadAgain (webKitAddress);
    if (wantedPage.address.empty() || wantedPage.address == blankPage)
    {
        state = State::complete;
        return nothingToDo;
    }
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
    const auto page = withoutStyle (address);
    scrollPositions[page] = pixels;
    const bool isOpenedByMainProgram = page == withoutStyle (openedAddress);
    return isOpenedByMainProgram ? BrowserActions { tellScrollPosition (pixels) } : nothingToDo;
}
}
