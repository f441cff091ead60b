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

// The main program wants to show another web page. The result lists what the browser has to do for this. `content`
// holds the page itself if the main program has written it, and is empty otherwise.
BrowserActions PageNavigation::open (const std::string& address, const std::string& content)
{
    // The main program simulates some web servers. Inside the browser, their pages have another address.
    openedAddress = toInternalAddress (address);
    contentFromMainProgram = content;
    wantedPage = { openedAddress };

    // A browser that is still starting can't load a page yet. It will load the wanted page as soon as it is ready.
    auto actions = state == State::browserStarts ? nothingToDo : loadWantedPage();

    // The main program hears at once how far down the page will begin, even if the page loads later.
    actions.push_back (noteAndTellStartPosition());
    return actions;
}

// Notes how far down the opened page begins, as the main program has asked by setStartPosition(): mostly at its top.
BrowserAction PageNavigation::noteAndTellStartPosition()
{
    const int pixels = std::exchange (startPosition, 0);
    restoresScrollPosition = pixels > 0;

    // The scroll positions of earlier pages are forgotten.
    scrollPositions = { { withoutStyleParameter (openedAddress), pixels } };
    return tellScrollPosition (pixels);
}

// Loads the web page again that the user sees or is waiting for, and then scrolls to where he was in it. The result
// lists what the browser has to do for this.
BrowserActions PageNavigation::loadAgain (const std::string& webKitAddress)
{
    // The first page is still to come, and will load by itself.
    if (state == State::browserStarts)
        return nothingToDo;

    setWantedPageToPresentUnlessWaiting (webKitAddress);
    restoresScrollPosition = true;
    return canReloadPageOnShow() ? reloadPageOnShow() : loadWantedPage();
}

// Makes the present page the wanted one, unless the user is waiting for another page.
void PageNavigation::setWantedPageToPresentUnlessWaiting (const std::string& webKitAddress)
{
    if (! isUserWaitingForNextPage())
        wantedPage = { getPresentAddress (webKitAddress) };
}

BrowserActions PageNavigation::reloadPageOnShow()
{
    state = State::waitsForWantedPage;
    return { { BrowserAction::reload } };
}

// A new trading day begins: the page that the main program opened gets new figures. An article to which the user has gone on stays.
BrowserActions PageNavigation::beginNewDay (const std::string& webKitAddress)
{
    const bool isOpenedPageOnShow = withoutStyleParameter (getPresentAddress (webKitAddress)) == withoutStyleParameter (openedAddress);
    return isOpenedPageOnShow ? loadAgain (webKitAddress) : nothingToDo;
}

// Goes back to the web page before. The result lists what the browser has to do for this. `history` has the addresses
// of the pages that the user has visited, the latest first.
BrowserActions PageNavigation::goBack (const std::string& webKitAddress, const std::vector<std::string>& history)
{
    // The user has asked for this before, and the browser is still on its way.
    if (isStillGoingBack (history))
        return nothingToDo;

    // `webKitAddress` is what WebKit takes for the address of the page on show. While a page loads, this may be wrong,
    // and getPresentAddress() corrects it.
    const auto place = findPageToGoBackTo (getPresentAddress (webKitAddress), history);

    // There is no such page. Instead, the main program goes back to what it showed before the browser.
    if (! place.has_value())
        return { goBackInMainProgram() };
    return goBackTo (*place, history);
}

// Has the browser go back to an earlier page, and scroll to where the user was in it.
// In the history, the page on show has place 0, the one before it has place 1, and so on.
BrowserActions PageNavigation::goBackTo (size_t place, const std::vector<std::string>& history)
{
    wantedPage = { .address = history[place], .isFormerPage = true };

    // The user may ask twice to go back. While the page with this address is still on show, goBack() ignores the second
    // request.
    addressToLeave = history.front();

    state = State::waitsForWantedPage;
    restoresScrollPosition = true;

    // A foreign page, not the main program's own, could open another one, and so keep the browser from going back.
    auto actions = endPageIfForeign();

    const int pagesToGoBack = static_cast<int> (place);
    actions.push_back ({ .kind = BrowserAction::goBack, .number = pagesToGoBack });
    return actions;
}

// Whether the browser is going back already, but still shows the same page.
bool PageNavigation::isStillGoingBack (const std::vector<std::string>& history) const
{
    return isGoingBack() && ! history.empty() && history.front() == addressToLeave;
}

// Whether the user has gone on from the page that the main program opened, or is just following a link in it.
bool PageNavigation::hasLeftPageOpenedByMainProgram (const std::string& presentAddress) const
{
    return isLinkLoading() || withoutHeading (presentAddress) != withoutHeading (openedAddress);
}

// Finds the page to show when the user goes back, as its place in the history, which begins with the latest page.
// If there is none, the result is empty, and the main program shows again what it showed before the browser.
std::optional<size_t> PageNavigation::findPageToGoBackTo (const std::string& presentAddress, const std::vector<std::string>& history) const
{
    // The user is still in the page that the main program has opened, which is his first one in the browser.
    if (! hasLeftPageOpenedByMainProgram (presentAddress))
        return std::nullopt;

    // Some pages are skipped, such as those that only report an error.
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

// Has the browser show the wanted page, which the main program or the user has asked for.
BrowserActions PageNavigation::requestWantedPage()
{
    state = State::waitsForWantedPage;

    // The user is going back to this page. goBackTo() has made the first attempt, so this is another one.
    if (wantedPage.isFormerPage)
        return { { BrowserAction::retryGoingBack } };

    // The main program has written this page itself. The browser shows it as if it came from the address.
    if (hasContentFromMainProgram())
        return { { .kind = BrowserAction::load, .text = wantedPage.address, .content = contentFromMainProgram } };

    // An address such as "javascript:..." leads to no page, but could run a script inside the page on show.
    if (! trustedPages.isPageAddress (wantedPage.address))
        return showErrorPage (wantedPage.address);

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
    return state == State::wantedPageLoads && ! isWantedPage (address) && isNewObstacle (address);
}

// Notes what has kept the wanted page from loading. Returns false if it was the same the last time.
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

// A page has begun to load: either the wanted page, which the browser was told to load,
// or one to which the page on show leads, mostly because the user has chosen a link.
BrowserActions PageNavigation::loadBegan()
{
    kindOfLoadingPage = kindBeforeServerAnswers();
    return state == State::waitsForWantedPage ? wantedPageBegan() : linkBegan();
}

// What a loading page counts as until its server answers. A page that the main program has written itself has no
// server, and is trusted at once. So are the links in such a page, until their servers answer.
PageNavigation::PageKind PageNavigation::kindBeforeServerAnswers() const
{
    return contentFromMainProgram.empty() ? PageKind::unknown : PageKind::trusted;
}

// A link in the page on show begins to load. The main program is told, but only if the page on show was complete.
BrowserActions PageNavigation::linkBegan()
{
    if (state == State::complete)
    {
        state = State::linkLoads;
        return { tell ("OnLoadStart") };
    }

    // The page on show was still loading itself.
    if (state == State::partlyShown)
        state = State::linkLoads;
    return nothingToDo;
}

// Tells the main program that the wanted page begins to load. An empty page isn't worth a message.
BrowserActions PageNavigation::wantedPageBegan()
{
    state = State::wantedPageLoads;
    return wantedPage.address == blankPage ? nothingToDo : BrowserActions { tell ("OnLoadStart") };
}

// The first part of the page at `address` can be seen. Usually, this is the wanted page, which the main program or the
// user has asked for.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    // The wanted page hasn't begun to load, so an earlier page has appeared.
    if (! hasWantedPageBegun())
        return outdatedPageAppeared();

    kindOnShow = address == blankPage ? PageKind::blank : kindOfLoadingPage;

    // Nobody waits for the blank page with which the browser starts, or for the page that reports an error.
    if (isLoadingStartOrErrorPage())
        return nothingToDo;

    // Once the browser has started, a blank page can appear shortly before the wanted one, or be the wanted one.
    if (kindOnShow == PageKind::blank)
        return blankPageAppeared();

    // Another page has come instead of the wanted one, which gets another attempt.
    if (shouldRetryWantedPageAfter (address))
        return loadWantedPage();

    // The user sees the page for which he has waited. The main program is told, and ends its spinner.
    state = State::partlyShown;
    return { tell ("OnLoadShown") };
}

// Notes that a page has appeared while the user waits for another one. If it is foreign, it is ended, and the wanted page loads.
BrowserActions PageNavigation::outdatedPageAppeared()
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

// WebKit has given up a page. If this was the wanted page, and another one is still on show, the wanted page gets a
// second attempt.
BrowserActions PageNavigation::loadInterrupted()
{
    if (! wasWantedPageStoppedByPageOnShow())
        return nothingToDo;

    // The first time, a script in the page on show has mostly opened another address, and so stopped the wanted page.
    if (isNewObstacle ("interruption"))
        return loadWantedPage();

    // If the second attempt is stopped as well, the address leads to a file, which isn't shown. The page on show stays,
    // and the main program needn't wait any longer.
    state = State::complete;
    return { tell ("OnLoadEnd") };
}

// The browser has stopped loading, with or without success. It was either the wanted page, which the main program or the
// user has asked for, or one to which the page on show leads, mostly because the user has chosen a link.
BrowserActions PageNavigation::loadEnded (const std::string& address)
{
    if (state == State::browserStarts)
        return loadFirstPage();
    if (hasGoneBackWithinPage())
        return stayOnSamePage();

    // The wanted page has stopped loading before it could be seen, and the user still waits for this page. Otherwise,
    // the state would be `partlyShown`.
    if (state == State::wantedPageLoads)
        return wantedPageDidNotAppear();

    // A link has stopped loading before its page could be seen. The page with the link stays on show, and is complete.
    if (state == State::linkLoads)
        return finishVisiblePage (address);

    // The rest of the page on show has loaded.
    if (state == State::partlyShown)
        return finishVisiblePage (address);
    return nothingToDo;
}

// The browser is ready for the first page, which the main program may have asked for already.
BrowserActions PageNavigation::loadFirstPage()
{
    state = State::complete;
    return wantedPage.address.empty() ? nothingToDo : loadWantedPage();
}

// The user has gone back to another heading of the same page. Nothing has to load for this.
BrowserActions PageNavigation::stayOnSamePage()
{
    state = State::complete;
    restoresScrollPosition = false;
    return nothingToDo;
}

// The wanted page has stopped loading before it could be seen. The user still waits for it, but can go back instead.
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

// A page can't be loaded. If the user is waiting for this page, he gets an error page instead.
BrowserActions PageNavigation::loadFailed (const std::string& failedAddress)
{
    const bool isUserWaiting = ! isLoadingStartOrErrorPage() && ! hasUserLeft (failedAddress);
    if (! isUserWaiting)
        return nothingToDo;

    // The browser was told to load the wanted page, but another page came instead, and failed. The wanted page gets
    // another attempt, unless the attempt before has ended with the same other page.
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

// The page on show has crashed. This loads the page again, or the next one if the user is waiting for another page.
BrowserActions PageNavigation::pageCrashed (const std::string& webKitAddress, int64_t seconds)
{
    // `wantedPage` becomes the crashed page, unless the user is waiting for another one.
    setWantedPageToPresentUnlessWaiting (webKitAddress);
    kindOnShow = PageKind::blank;

    // An empty page needn't load again.
    if (wantedPage.address.empty() || wantedPage.address == blankPage)
    {
        state = State::complete;
        return nothingToDo;
    }

    // After a second crash within a minute, the user gets an error page.
    const bool isSecondWithinMinute = lastCrash && seconds - *lastCrash < 60;
    lastCrash = seconds;
    if (isSecondWithinMinute)
        return showErrorPage (wantedPage.address);

    // The page will scroll to the place where the user was.
    restoresScrollPosition = true;
    return loadWantedPage();
}

// Remembers how far down the user has scrolled in a page, so that he finds the same place when he comes back to it.
BrowserActions PageNavigation::pageScrolled (const std::string& address, int pixels)
{
    // An address can also name the colours of the page, black or white. They make no difference here.
    const auto page = withoutStyleParameter (address);
    scrollPositions[page] = pixels;

    // The main program remembers the place as well, in case it has to open its page again.
    const bool isOpenedByMainProgram = page == withoutStyleParameter (openedAddress);
    return isOpenedByMainProgram ? BrowserActions { tellScrollPosition (pixels) } : nothingToDo;
}
}
