#include "browser_host/PageNavigation.h"

#include <cstring>
#include <utility>

namespace browser_host
{
static const BrowserActions nothingToDo;
static BrowserAction tell (const std::string& message) { return { BrowserAction::tellMainProgram, message }; }

static BrowserAction goBackInMainProgram() { return tell ("juceBack"); }

static BrowserActions join (BrowserActions first, const BrowserActions& next) { first.insert (first.end(), next.begin(), next.end()); return first; }

// The main program remembers how far down the user is in the page that it opened.
static BrowserAction tellScrollPosition (int pixels) { return tell ("qzPlace=" + std::to_string (pixels)); }

// The address of a page without the parameter for its colours, so that the black and the white page count as the same.
static std::string withoutStyleParameter (std::string address)
{
    for (const char* value : { "style=black", "style=white" })
        if (const auto place = address.find (value); place != std::string::npos)
            address.erase (place, std::strlen (value));
    return address;
}

// The address of the page alone, without the heading in it to which a link may lead.
static std::string withoutHeading (const std::string& address) { return withoutStyleParameter (address.substr (0, address.find ('#'))); }

// Opens a page for the main program, at once or as soon as the browser has started.
BrowserActions PageNavigation::open (const std::string& address, const std::string& content)
{
    openedAddress = toInternalAddress (address);
    contentFromMainProgram = content;
    wantedPage = { openedAddress };
    auto actions = state == State::browserStarts ? nothingToDo : loadWantedPage();
    actions.push_back (noteAndTellScrollPosition());     // how far down the page begins once it has loaded
    return actions;
}

// Has the opened page begin at startPosition, which the main program has set. Forgets how far the user has scrolled in earlier pages.
BrowserAction PageNavigation::noteAndTellScrollPosition()
{
    const int pixels = std::exchange (startPosition, 0);
    scrollPositions = { { withoutStyleParameter (openedAddress), pixels } };
    restoresScrollPosition = pixels > 0;
    return tellScrollPosition (pixels);
}

// Loads the page again that the user sees or is waiting for, and then scrolls to where he was in it.
BrowserActions PageNavigation::loadAgain (const std::string& webKitAddress)
{
    if (state == State::browserStarts)
        return nothingToDo;
    if (! isUserWaitingForNextPage())
        wantedPage = { getPresentAddress (webKitAddress) };      // the page that the user sees; if it is an error page, the page that failed
    restoresScrollPosition = true;
    if (! canReloadPageOnShow())                         // A page can be reloaded if it is complete and the main program's own.
        return loadWantedPage();
    state = State::waitsForWantedPage;
    return { { BrowserAction::reload } };
}

// A new trading day begins: the page that the main program opened gets new figures. An article to which the user has gone on stays.
BrowserActions PageNavigation::beginNewDay (const std::string& webKitAddress)
{
    const bool isOpenedPageOnShow = withoutStyleParameter (getPresentAddress (webKitAddress)) == withoutStyleParameter (openedAddress);
    return isOpenedPageOnShow ? loadAgain (webKitAddress) : nothingToDo;
}

// Goes back to the page before. If there is none, the main program goes back to what it showed before the browser.
BrowserActions PageNavigation::goBack (const std::string& webKitAddress, const std::vector<std::string>& history)
{
    if (isStillGoingBack (history))
        return nothingToDo;
    const auto place = findPageToGoBackTo (getPresentAddress (webKitAddress), history);
    if (! place.has_value())
        return { goBackInMainProgram() };
    return goBackTo (*place, history);
}

// Goes back to the page at this place in the history, where the page on show has place 0. Then scrolls to where the user was in it.
BrowserActions PageNavigation::goBackTo (size_t place, const std::vector<std::string>& history)
{
    wantedPage = { .address = history[place], .isFormerPage = true };
    addressBeforeGoingBack = history.front();
    state = State::waitsForWantedPage;
    restoresScrollPosition = true;
    auto actions = endPageIfForeign();                   // A foreign page could open another page, and so keep the browser from going back.
    actions.push_back ({ .kind = BrowserAction::goBack, .number = static_cast<int> (place) });
    return actions;
}

// Whether the browser is going back already, but still shows the same page.
bool PageNavigation::isStillGoingBack (const std::vector<std::string>& history) const
{
    return isGoingBack() && ! history.empty() && history.front() == addressBeforeGoingBack;
}

// Whether the user has gone on from the page that the main program opened, or is just following a link in it.
bool PageNavigation::hasLeftPageOpenedByMainProgram (const std::string& presentAddress) const
{
    return isLinkLoading() || withoutHeading (presentAddress) != withoutHeading (openedAddress);
}

// Finds the page to go back to, as its place in the history, which begins with the latest page. The result is empty if there is no such page.
std::optional<size_t> PageNavigation::findPageToGoBackTo (const std::string& presentAddress, const std::vector<std::string>& history) const
{
    if (! hasLeftPageOpenedByMainProgram (presentAddress))
        return std::nullopt;                             // The user is still in the page that the main program has opened.
    for (size_t place = 0; place < history.size(); ++place)
        if (leadsBackTo (history[place], presentAddress))
            return place;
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

// Has the browser end the page on show if it is foreign. Such a page could lead elsewhere before the next one loads.
BrowserActions PageNavigation::endPageIfForeign() { return kindOnShow == PageKind::foreign ? endPage() : nothingToDo; }

// Has the browser end the page on show, which leaves the window blank.
BrowserActions PageNavigation::endPage()
{
    kindOnShow = PageKind::blank;
    return { { BrowserAction::endPage } };
}

// Has the browser load the wanted page in place of the page on show.
BrowserActions PageNavigation::loadWantedPage() { return join (endPageIfForeign(), requestWantedPage()); }
BrowserActions PageNavigation::endPageAndLoadWanted() { return join (endPage(), requestWantedPage()); }

// Has the browser go back to the wanted page, show content that the main program has sent for it, or load it from its address.
BrowserActions PageNavigation::requestWantedPage()
{
    state = State::waitsForWantedPage;
    if (wantedPage.isFormerPage)
        return { { BrowserAction::goToFormerPage } };
    if (hasContentFromMainProgram())
        return { { .kind = BrowserAction::load, .text = wantedPage.address, .content = contentFromMainProgram } };
    if (! trustedPages.isPageAddress (wantedPage.address))
        return showErrorPage (wantedPage.address);       // No page can be loaded from an address like "javascript:...".
    return { { BrowserAction::load, wantedPage.address } };
}

static bool isOnWebServer (const std::string& address) { return parseAddress (address).scheme.starts_with ("http"); }

// Whether a page that loads can be the wanted one. A web server may send a page of another address, and WebKit may write other percent codes.
bool PageNavigation::isWantedPage (const std::string& address) const
{
    if (isOnWebServer (wantedPage.address) && isOnWebServer (address))
        return true;
    return decodePercentCodes (address) == decodePercentCodes (wantedPage.address);
}

// Whether to request the wanted page again because another page has come instead. If that comes twice, another attempt is useless.
bool PageNavigation::shouldRetryWantedPageAfter (const std::string& address)
{
    if (state != State::wantedPageLoads || isWantedPage (address))
        return false;
    const bool hasComeTwice = address == wantedPage.lastObstacle;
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

// A server has sent a frame of the page on show. With a foreign frame, the whole page counts as foreign.
void PageNavigation::serverSentFrame (const std::string& address)
{
    if (! isOwnPage (address))
        kindOnShow = PageKind::foreign;
}

// Notes that a page begins to load, because the browser was told to load it, or because of a link in the page on show.
BrowserActions PageNavigation::loadBegan()
{
    const bool hasMainProgramSentContent = ! contentFromMainProgram.empty();
    kindOfLoadingPage = hasMainProgramSentContent ? PageKind::trusted : PageKind::unknown;   // serverSentPage() corrects this if a server answers.
    if (state == State::waitsForWantedPage)
        return wantedPageBegan();
    return linkBegan();
}

// Notes that a link begins to load. If the page with the link is still loading itself, the main program knows already that it has to wait.
BrowserActions PageNavigation::linkBegan()
{
    const bool wasPageComplete = state == State::complete;
    if (wasPageComplete || state == State::partlyShown)
        state = State::linkLoads;
    return wasPageComplete ? BrowserActions { tell ("OnLoadStart") } : nothingToDo;
}

// Tells the main program that the wanted page begins to load. An empty page isn't worth a message.
BrowserActions PageNavigation::wantedPageBegan()
{
    state = State::wantedPageLoads;
    return wantedPage.address == blankPage ? nothingToDo : BrowserActions { tell ("OnLoadStart") };
}

// Does what comes next when a first part of a page has appeared. The main program is told if it is the wanted page.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    if (! hasWantedPageBegun())
        return earlierPageAppeared();                    // The wanted page is still to come.
    kindOnShow = address == blankPage ? PageKind::blank : kindOfLoadingPage;     // the kind of the page that has just appeared
    if (isLoadingStartOrErrorPage())
        return nothingToDo;                              // The main program waits for neither of these two pages.
    if (kindOnShow == PageKind::blank)
        return blankPageAppeared();                      // The wanted page may come after a blank one.
    if (shouldRetryWantedPageAfter (address))
        return loadWantedPage();                         // Another page has come instead of the wanted one.
    state = State::partlyShown;
    return { tell ("OnLoadShown") };
}

// Notes that a page has appeared while the user waits for another one. If it is foreign, it is ended, and the wanted page loads.
BrowserActions PageNavigation::earlierPageAppeared()
{
    kindOnShow = kindOfLoadingPage;
    return kindOnShow == PageKind::foreign ? endPageAndLoadWanted() : nothingToDo;
}

// Notes that an empty page has appeared. Unless the user wants an empty page, the wanted one comes next.
BrowserActions PageNavigation::blankPageAppeared()
{
    state = wantedPage.address == blankPage ? State::partlyShown : State::waitsForWantedPage;
    return nothingToDo;
}

// Loads the wanted page again if the page on show may have interrupted it by leading elsewhere. After a second interruption, the page on show stays.
BrowserActions PageNavigation::loadInterrupted()
{
    if (state != State::wantedPageLoads || kindOnShow == PageKind::blank)
        return nothingToDo;                              // A blank page can't interrupt another one.
    const bool wasInterruptedBefore = wantedPage.lastObstacle == "interruption";
    wantedPage.lastObstacle = "interruption";
    if (! wasInterruptedBefore)
        return loadWantedPage();
    state = State::complete;
    return { tell ("OnLoadEnd") };                       // The main program needn't wait any longer.
}

// Does what comes next when the browser has stopped loading, with or without success.
BrowserActions PageNavigation::loadEnded (const std::string& address)
{
    if (state == State::browserStarts)
        return loadFirstPage();
    if (hasGoneBackWithinPage())
        return stayOnSamePage();                         // The user went back to another heading of the same page.
    if (state == State::wantedPageLoads)
        return wantedPageDidNotAppear();                 // If the page had appeared, pageAppeared() would have changed the state.
    if (state == State::linkLoads || state == State::partlyShown)
        return finishVisiblePage (address);              // If a link was loading, its page has not appeared, and the page with the link stays.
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
    restoresScrollPosition = false;
    return nothingToDo;
}

// Waits for the wanted page after an attempt to load it has failed. The user can go back instead.
BrowserActions PageNavigation::wantedPageDidNotAppear()
{
    state = State::waitsForWantedPage;
    letUserGoBack();
    return nothingToDo;
}

// Tells the main program that the page is complete, and leads the user to his former place in it.
BrowserActions PageNavigation::finishVisiblePage (const std::string& address)
{
    state = State::complete;
    if (kindOnShow == PageKind::blank)
        return nothingToDo;
    BrowserActions actions { tell ("OnLoadEnd") };
    if (restoresScrollPosition)
        actions.push_back ({ .kind = BrowserAction::scroll, .number = scrollPositions[withoutStyleParameter (address)] });
    restoresScrollPosition = false;
    return actions;
}

// Shows an error page if a page can't be loaded. If this wasn't the wanted page, the browser first tries once more to load the wanted page.
BrowserActions PageNavigation::loadFailed (const std::string& failedAddress)
{
    if (isLoadingStartOrErrorPage() || hasUserLeft (failedAddress))
        return nothingToDo;                              // The user isn't waiting for the page that failed.
    if (shouldRetryWantedPageAfter (failedAddress))
        return loadWantedPage();
    return showErrorPage (failedAddress);
}

// Ends the page on show if the user is leaving it for another one, and loads that one.
BrowserActions PageNavigation::endPageThatBlocksNext()
{
    const bool isPageOnShow = kindOnShow != PageKind::blank;
    return isPageOnShow && isUserWaitingForNextPage() ? endPageAndLoadWanted() : nothingToDo;
}

// Loads a crashed page again, or the next page if the user is waiting for one. After a second crash within a minute, he gets an error page.
BrowserActions PageNavigation::pageCrashed (const std::string& webKitAddress, int64_t seconds)
{
    if (! isUserWaitingForNextPage())
        wantedPage = { getPresentAddress (webKitAddress) };
    kindOnShow = PageKind::blank;
    if (wantedPage.address.empty() || wantedPage.address == blankPage)
    {
        state = State::complete;
        return nothingToDo;
    }
    const bool isSecondWithinMinute = lastCrash && seconds - *lastCrash < 60;
    lastCrash = seconds;
    if (isSecondWithinMinute)
        return showErrorPage (wantedPage.address);
    restoresScrollPosition = true;
    return loadWantedPage();
}

// Remembers how far down the user has scrolled. The main program does the same for the page that it opened.
BrowserActions PageNavigation::pageScrolled (const std::string& address, int pixels)
{
    const auto page = withoutStyleParameter (address);
    scrollPositions[page] = pixels;
    const bool isOpenedByMainProgram = page == withoutStyleParameter (openedAddress);
    return isOpenedByMainProgram ? BrowserActions { tellScrollPosition (pixels) } : nothingToDo;
}
}
