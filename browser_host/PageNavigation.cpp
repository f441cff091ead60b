#include "browser_host/PageNavigation.h"

#include <algorithm>
#include <cstring>

namespace browser_host
{
namespace
{
BrowserAction tell (const std::string& message) { return { BrowserAction::tellMainProgram, message }; }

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
    const int scrollPosition = nextScrollPosition;
    nextScrollPosition = 0;
    openedAddress = toBrowserAddress (address);
    openedContent = content;
    scrollPositions = { { withoutSkin (openedAddress), scrollPosition } };
    returnsToScrollPosition = scrollPosition > 0;
    setWantedPage (openedAddress);

    BrowserActions actions;
    if (state != State::browserStarts)
        actions = bringWantedPage();
    actions.push_back (tell ("qzPlace=" + std::to_string (scrollPosition)));     // the main program still knows that of the page before
    return actions;
}

// Loads the present page once more, and leads the user to the same place in it.
BrowserActions PageNavigation::loadAgain (const std::string& webKitAddress)
{
    if (state == State::browserStarts)
        return {};
    returnsToScrollPosition = true;
    if (! isWantedPageOnItsWay())
        setWantedPage (getPresentAddress (webKitAddress));

    const bool isOwnPageComplete = state == State::complete && shownPage == PageKind::own;
    if (isOwnPageComplete)
        wantedPage.action = { BrowserAction::reload };
    return bringWantedPage();
}

// A new trading day begins: the page that the main program opened gets new figures. An article to which the user has gone on stays.
BrowserActions PageNavigation::beginNewDay (const std::string& webKitAddress)
{
    const bool isOpenedPageOnShow = withoutSkin (getPresentAddress (webKitAddress)) == withoutSkin (openedAddress);
    if (! isOpenedPageOnShow)
        return {};
    return loadAgain (webKitAddress);
}

// Leads to the page before the present one, or from the page that the main program opened back to what it showed before.
// history: the addresses of the page on show and of those before it, the latest one first
BrowserActions PageNavigation::goBack (const std::string& webKitAddress, const std::vector<std::string>& history)
{
    const bool isGoingBack = state == State::wantedPageRequested && wantedPage.action.kind == BrowserAction::goBackAgain;
    const bool isLeftPageStillOnShow = ! history.empty() && history.front() == addressLeftByGoingBack;
    if (isGoingBack && isLeftPageStillOnShow)
        return {};                                       // the page on show may hang: to ask WebKit again doesn't help

    // While the page of a link still loads, going back means to stay on the page on show.
    const bool staysOnPage = state == State::linkLoads && shownPage == PageKind::own;
    const auto presentAddress = getPresentAddress (webKitAddress);
    const auto target = std::find_if (history.begin(), history.end(), [&] (const std::string& address)
    {
        const bool isPresentPage = address == presentAddress;
        return isPresentPage == staysOnPage && mayReturnTo (address);
    });
    const bool isOpenedPage = withoutHeading (presentAddress) == withoutHeading (openedAddress);
    if (target == history.end() || (isOpenedPage && ! staysOnPage))
        return { tell ("juceBack") };

    addressLeftByGoingBack = history.front();
    returnsToScrollPosition = true;
    wantedPage = { *target, { BrowserAction::goBack, {}, static_cast<int> (target - history.begin()) } };
    return bringWantedPage();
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
    const bool isWantedPage = state == State::browserStarts || state == State::wantedPageLoads || state == State::failed;
    return isWantedPage ? wantedPage.address : webKitAddress;
}

// Makes this the page that the browser is to show next. If the main program has opened it with a content of its own, that content is shown again.
void PageNavigation::setWantedPage (const std::string& address)
{
    const auto content = address == openedAddress ? openedContent : "";
    wantedPage = { address, { BrowserAction::load, address, 0, content } };
}

// Says what the browser must do to show the wanted page. A foreign page on show could prevent that or lead elsewhere, so it is ended first.
BrowserActions PageNavigation::bringWantedPage()
{
    return shownPage == PageKind::foreign ? endPageAndBringWanted() : requestWantedPage();
}

BrowserActions PageNavigation::endPageAndBringWanted()
{
    shownPage = PageKind::blank;
    auto actions = requestWantedPage();
    actions.insert (actions.begin(), BrowserAction { BrowserAction::endPage });
    return actions;
}

// Has WebKit load the wanted page or go back to it. Also prepares a second request: by then, the history and the page on show may have changed.
BrowserActions PageNavigation::requestWantedPage()
{
    const auto action = wantedPage.action;
    const bool isAddress = action.kind == BrowserAction::load && action.content.empty();
    if (isAddress && ! trustedPages.isPageAddress (wantedPage.address))
        return showErrorPage (wantedPage.address);

    state = State::wantedPageRequested;
    if (action.kind == BrowserAction::goBack)
        wantedPage.action = { BrowserAction::goBackAgain };
    else if (action.kind == BrowserAction::reload)
        setWantedPage (wantedPage.address);
    return { action };
}

// The page that the user leaves can lead elsewhere at the last moment, and so stop the wanted page. Then a page with another address comes. Another
// address has two harmless causes, too: foreign servers redirect, and WebKit may write the wanted address differently. In the second case, the same
// address comes again when the page is requested once more.
bool PageNavigation::hasPageBeforeInterfered (const std::string& address)
{
    const auto isOfForeignServer = [] (const std::string& page) { return parseAddress (page).scheme.starts_with ("http"); };
    const bool isWanted = decodePercentCodes (address) == decodePercentCodes (wantedPage.address);
    const bool isRedirected = isOfForeignServer (wantedPage.address) && isOfForeignServer (address);
    if (state != State::wantedPageLoads || isWanted || isRedirected)
        return false;

    const bool hasComeBefore = wantedPage.cameInstead == address;
    wantedPage.cameInstead = address;
    return ! hasComeBefore;
}

// Tells the user that a page can't be loaded. That page stays the wanted one, so that he can try again.
BrowserActions PageNavigation::showErrorPage (const std::string& address)
{
    state = State::failed;
    setWantedPage (address);
    return { { BrowserAction::load, errorPage }, tell ("OnLoadError") };
}

//======================================================================================================================
// A server has sent the next page. From now on, the page can call the main program.
void PageNavigation::serverSentPage (const std::string& address)
{
    const bool isOwn = trustedPages.isTrusted (address) || address == errorPage;
    nextPage = isOwn ? PageKind::own : PageKind::foreign;
}

// A server has sent a frame of the page on show. With a foreign frame, the whole page counts as foreign.
void PageNavigation::serverSentFrame (const std::string& address)
{
    const bool isOwn = trustedPages.isTrusted (address) || address == errorPage;
    if (! isOwn)
        shownPage = PageKind::foreign;
}

// WebKit begins to load a page. The main program hears nothing of the blank page, or of a link in a page that wasn't complete yet.
BrowserActions PageNavigation::loadBegan()
{
    const bool isWantedPage = state == State::wantedPageRequested;
    const bool isLinkOfCompletePage = state == State::complete;
    if (isWantedPage)
        state = State::wantedPageLoads;
    else if (isLinkOfCompletePage || state == State::partlyShown)
        state = State::linkLoads;

    const bool isContentOfMainProgram = ! openedContent.empty();         // which no server sends
    nextPage = isContentOfMainProgram ? PageKind::own : PageKind::unknown;
    if (isLinkOfCompletePage || (isWantedPage && wantedPage.address != blankPage))
        return { tell ("OnLoadStart") };
    return {};
}

// The next page has taken the place of the page on show.
BrowserActions PageNavigation::pageAppeared (const std::string& address)
{
    const bool hasPageBeforeLedElsewhere = state == State::wantedPageRequested;
    if (hasPageBeforeLedElsewhere)
    {
        shownPage = nextPage;
        return shownPage == PageKind::foreign ? bringWantedPage() : BrowserActions();
    }

    shownPage = address == blankPage ? PageKind::blank : nextPage;
    if (state == State::browserStarts || state == State::failed)
        return {};
    if (shownPage == PageKind::blank)
    {
        const bool isNextPageRequested = wantedPage.address != blankPage;
        state = isNextPageRequested ? State::wantedPageRequested : State::partlyShown;
        return {};
    }
    if (hasPageBeforeInterfered (address))
        return bringWantedPage();
    state = State::partlyShown;
    return { tell ("OnLoadShown") };
}

// WebKit gives up a load, because the page on show has just led elsewhere, or because the address leads to a file that is no page. If WebKit gives up
// once more after a second request, it is a file, and the page on show stays.
BrowserActions PageNavigation::loadInterrupted()
{
    if (state != State::wantedPageLoads || shownPage == PageKind::blank)
        return {};
    const bool wasRefusedBefore = wantedPage.cameInstead == wantedPage.address;
    wantedPage.cameInstead = wantedPage.address;         // this means that nothing came
    if (! wasRefusedBefore)
        return bringWantedPage();
    state = State::complete;
    return { tell ("OnLoadEnd") };
}

// WebKit has stopped loading.
BrowserActions PageNavigation::loadEnded (const std::string& address)
{
    switch (state)
    {
        case State::browserStarts:
            state = State::complete;
            return wantedPage.address.empty() ? BrowserActions() : bringWantedPage();

        case State::wantedPageRequested:
        {
            const bool hasGoneBackWithinPage = wantedPage.action.kind == BrowserAction::goBackAgain;     // to another heading, without a load
            if (hasGoneBackWithinPage)
            {
                state = State::complete;
                returnsToScrollPosition = false;
            }
            return {};
        }

        case State::wantedPageLoads:
            state = State::wantedPageRequested;          // WebKit has stopped only to begin a newer load of the wanted page
            addressLeftByGoingBack = {};
            return {};

        case State::linkLoads:
        case State::partlyShown:
            state = State::complete;
            return shownPage == PageKind::blank ? BrowserActions() : finishPage (address);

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
    if (returnsToScrollPosition)
        actions.push_back ({ BrowserAction::scroll, {}, scrollPositions[withoutSkin (address)] });
    returnsToScrollPosition = false;
    return actions;
}

// A page can't be loaded. That doesn't matter if the user has left the page since.
BrowserActions PageNavigation::loadFailed (const std::string& address)
{
    if (hasPageBeforeInterfered (address))
        return bringWantedPage();
    const bool isOfPageBefore = state == State::wantedPageRequested && address != wantedPage.address;
    if (isOfPageBefore || state == State::browserStarts || state == State::failed)
        return {};
    return showErrorPage (address);
}

// The page on show hangs or has opened a dialog while another page loads. If the user is leaving the page on show, it is ended.
BrowserActions PageNavigation::shownPageHangs()
{
    const bool isBeingLeft = state == State::wantedPageRequested || state == State::wantedPageLoads;
    if (! isBeingLeft || shownPage == PageKind::blank)
        return {};
    return endPageAndBringWanted();
}

// The process that runs the page has broken down. The page comes back by itself, but not twice within a minute.
BrowserActions PageNavigation::processBroke (const std::string& webKitAddress, int64_t seconds)
{
    shownPage = PageKind::blank;
    if (! isWantedPageOnItsWay())
        setWantedPage (getPresentAddress (webKitAddress));
    if (wantedPage.address.empty() || wantedPage.address == blankPage)
    {
        state = State::complete;
        return {};
    }
    const bool isSecondWithinMinute = lastBreakdown && seconds - *lastBreakdown < 60;
    lastBreakdown = seconds;
    if (isSecondWithinMinute)
        return showErrorPage (wantedPage.address);
    returnsToScrollPosition = true;
    return bringWantedPage();
}

// A page tells how far down the user has scrolled. The main program hears of this only from the page that it opened.
BrowserActions PageNavigation::pageScrolled (const std::string& address, int pixels)
{
    const auto page = withoutSkin (address);
    scrollPositions[page] = pixels;
    if (page != withoutSkin (openedAddress))
        return {};
    return { tell ("qzPlace=" + std::to_string (pixels)) };
}
}
