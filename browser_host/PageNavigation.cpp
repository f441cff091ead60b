#include "browser_host/PageNavigation.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace browser_host
{
namespace
{
// For comparisons: a page is the same in the black and in the white skin, which its address names.
std::string withoutSkin (std::string address)
{
    for (const char* value : { "style=black", "style=white" })
        if (const auto place = address.find (value); place != std::string::npos)
            address.erase (place, std::strlen (value));
    return address;
}

// The page alone, without the heading in it to which a link may lead.
std::string withoutHeading (const std::string& address)
{
    return withoutSkin (address.substr (0, address.find ('#')));
}
}

//======================================================================================================================
// The program opens a page, or shows a content of its own as if it came from that address.
Orders PageNavigation::open (const std::string& address, const std::string& content)
{
    openedAddress = toLibraryAddress (address);
    openedContent = content;
    const int pixels = std::exchange (nextScrollPosition, 0);
    scrollPositions = { { withoutSkin (openedAddress), pixels } };
    returnsToScrollPosition = pixels > 0;
    setWantedPage (openedAddress);

    auto orders = state == State::engineStarts ? Orders() : bringWantedPage();
    orders.push_back ({ Order::tell, "qzPlace=" + std::to_string (pixels) });            // the program may still have that of the page before
    return orders;
}

// Loads the page that the reader has come to once more, and leads him to the same place in it.
Orders PageNavigation::loadAgain (const std::string& engineAddress)
{
    if (state == State::engineStarts)
        return {};
    returnsToScrollPosition = true;
    if (! isWantedPageOnItsWay())
        setWantedPage (getPresentAddress (engineAddress));

    const bool isItOnShow = state == State::complete && shownPage == PageKind::own;
    if (isItOnShow)
        wantedPage.order = { Order::loadAgain };
    return bringWantedPage();
}

// The page that the program opened shows the figures of the new day. An article to which the reader has gone on stays as it is.
Orders PageNavigation::beginNewDay (const std::string& engineAddress)
{
    const bool isOpenedPage = withoutSkin (getPresentAddress (engineAddress)) == withoutSkin (openedAddress);
    return isOpenedPage ? loadAgain (engineAddress) : Orders();
}

// To the page before the present one; from the page that the program opened, back to the program. history: addresses, the latest one first
Orders PageNavigation::goBack (const std::string& engineAddress, const std::vector<std::string>& history)
{
    const bool isGoingBack = state == State::wantedPageAsked && wantedPage.order.kind == Order::goBackAgain;
    const bool isStillWhereItWas = ! history.empty() && history.front() == addressLeftByGoingBack;
    if (isGoingBack && isStillWhereItWas)
        return {};                                       // the page on show may hang: to ask the engine again doesn't help

    const auto present = getPresentAddress (engineAddress);
    // While the page of a link is on its way, back means to stay on the page on show.
    const bool isLeavingByLink = state == State::linkLoads && shownPage == PageKind::own;
    const auto target = std::find_if (history.begin(), history.end(), [&] (const std::string& address)
    {
        return mayReturnTo (address) && (isLeavingByLink ? address == present : address != present);
    });
    const bool isOpenedPage = withoutHeading (present) == withoutHeading (openedAddress);
    if (target == history.end() || (isOpenedPage && ! isLeavingByLink))
        return { { Order::tell, "juceBack" } };          // the program goes back to what it showed before

    addressLeftByGoingBack = history.front();
    returnsToScrollPosition = true;
    wantedPage = { *target, { Order::goBack, {}, static_cast<int> (target - history.begin()) } };
    return bringWantedPage();
}

// The way back leads past pages that told of an error, and past those of others, which can lengthen it without end.
bool PageNavigation::mayReturnTo (const std::string& address) const
{
    const bool isForeign = trusted.isTrusted (openedAddress) && ! trusted.isTrusted (address);
    return address != errorPage && ! isForeign;
}

//======================================================================================================================
// The page that the reader sees or is about to see. While the next page loads, the engine may still name the one on show.
std::string PageNavigation::getPresentAddress (const std::string& engineAddress) const
{
    const bool isWantedPage = state == State::engineStarts || state == State::wantedPageLoads || state == State::failed;
    return isWantedPage ? wantedPage.address : engineAddress;
}

void PageNavigation::setWantedPage (const std::string& address)
{
    wantedPage = { address, { Order::load, address, 0, address == openedAddress ? openedContent : "" } };
}

// A page of others could stop the next one, or lead elsewhere. So it is ended first.
Orders PageNavigation::bringWantedPage()
{
    return shownPage == PageKind::foreign ? endPageAndBringWanted() : askForWantedPage();
}

Orders PageNavigation::endPageAndBringWanted()
{
    shownPage = PageKind::blank;
    auto orders = askForWantedPage();
    orders.insert (orders.begin(), Order { Order::endPage });
    return orders;
}

Orders PageNavigation::askForWantedPage()
{
    const auto order = wantedPage.order;
    const bool isAddress = order.kind == Order::load && order.content.empty();
    if (isAddress && ! trusted.isPage (wantedPage.address))      // "javascript:", for instance, would run in the page on show
        return showError (wantedPage.address);

    state = State::wantedPageAsked;
    // The engine may have to be asked again. By then the history may have changed, and the page that was to be loaded again may be gone.
    if (order.kind == Order::goBack)
        wantedPage.order = { Order::goBackAgain };
    else if (order.kind == Order::loadAgain)
        setWantedPage (wantedPage.address);
    return { order };
}

// The page that is being left can lead elsewhere at the last moment, which stops the wanted one: then a page with another address comes. Another
// address has two harmless causes, too. A server redirects, which only those of others do. Or the engine writes the wanted address differently; then
// the same one comes again when the page is asked for once more.
bool PageNavigation::hasPageBeforeInterfered (const std::string& address)
{
    const auto isOfOtherServer = [] (const std::string& page) { return parseAddress (page).scheme.starts_with ("http"); };
    const bool isWanted = unescaped (address) == unescaped (wantedPage.address);
    const bool isRedirected = isOfOtherServer (wantedPage.address) && isOfOtherServer (address);
    if (state != State::wantedPageLoads || isWanted || isRedirected)
        return false;

    const bool hasComeBefore = wantedPage.cameInstead == address;
    wantedPage.cameInstead = address;
    return ! hasComeBefore;
}

// The page that can't be had stays the wanted one, so that the reader can try again.
Orders PageNavigation::showError (const std::string& address)
{
    state = State::failed;
    setWantedPage (address);
    return { { Order::load, errorPage }, { Order::tell, "OnLoadError" } };
}

//======================================================================================================================
// A server has answered with the next page. This comes before the page can call the program.
void PageNavigation::pageAnswered (const std::string& address)
{
    const bool isOwn = trusted.isTrusted (address) || address == errorPage;
    nextPage = isOwn ? PageKind::own : PageKind::foreign;
}

// A server has answered with a frame of the page on show, which is the program's own only as long as all its frames are.
void PageNavigation::frameAnswered (const std::string& address)
{
    const bool isOwn = trusted.isTrusted (address) || address == errorPage;
    if (! isOwn)
        shownPage = PageKind::foreign;
}

// The program hears of one start and one end, also when a page that hasn't loaded fully is left for the next one.
Orders PageNavigation::loadBegan()
{
    const bool isStart = state == State::complete || (state == State::wantedPageAsked && wantedPage.address != blankPage);
    if (state == State::wantedPageAsked)
        state = State::wantedPageLoads;
    else if (state == State::complete || state == State::partlyShown)
        state = State::linkLoads;
    nextPage = openedContent.empty() ? PageKind::unknown : PageKind::own;        // the program's own content comes from no server
    return isStart ? Orders { { Order::tell, "OnLoadStart" } } : Orders();
}

// The next page has taken the place of the one on show.
Orders PageNavigation::pageAppeared (const std::string& address)
{
    if (state == State::wantedPageAsked)                 // the page that is being left has led elsewhere
    {
        shownPage = nextPage;
        return shownPage == PageKind::foreign ? bringWantedPage() : Orders();
    }
    shownPage = address == blankPage ? PageKind::blank : nextPage;
    if (state == State::engineStarts || state == State::failed)
        return {};
    if (shownPage == PageKind::blank)
    {
        const bool isAnotherWanted = wantedPage.address != blankPage;    // which the engine was asked for meanwhile
        state = isAnotherWanted ? State::wantedPageAsked : State::partlyShown;
        return {};
    }
    if (hasPageBeforeInterfered (address))
        return bringWantedPage();
    state = State::partlyShown;
    return { { Order::tell, "OnLoadShown" } };
}

// The engine gives up a load. The page on show may just have led elsewhere, so the wanted one is asked for again. When that is refused, too,
// it is a file or the like, and the page on show stays.
Orders PageNavigation::loadRefused()
{
    if (state != State::wantedPageLoads || shownPage == PageKind::blank)
        return {};
    const bool wasRefusedBefore = wantedPage.cameInstead == wantedPage.address;          // its own address: nothing came
    wantedPage.cameInstead = wantedPage.address;
    if (! wasRefusedBefore)
        return bringWantedPage();
    state = State::complete;
    return { { Order::tell, "OnLoadEnd" } };
}

// The engine loads nothing any more.
Orders PageNavigation::loadEnded (const std::string& address)
{
    switch (state)
    {
        case State::engineStarts:
            state = State::complete;
            return wantedPage.address.empty() ? Orders() : bringWantedPage();

        case State::wantedPageAsked:
            if (wantedPage.order.kind == Order::goBackAgain)             // back to another place in the page on show; else an earlier load has ended
            {
                state = State::complete;
                returnsToScrollPosition = false;
            }
            return {};

        case State::wantedPageLoads:
            state = State::wantedPageAsked;              // another load of the wanted page takes the place of this one
            addressLeftByGoingBack = {};
            return {};

        case State::linkLoads:
        case State::partlyShown:
            state = State::complete;
            return shownPage == PageKind::blank ? Orders() : finishPage (address);

        case State::complete:
        case State::failed:
            break;
    }
    return {};
}

// The program hears that the page is complete. After a way back or a second load, the reader finds his place in it again.
Orders PageNavigation::finishPage (const std::string& address)
{
    Orders orders { { Order::tell, "OnLoadEnd" } };
    if (returnsToScrollPosition)
        orders.push_back ({ Order::scroll, {}, scrollPositions[withoutSkin (address)] });
    returnsToScrollPosition = false;
    return orders;
}

// A page can't be had. That doesn't matter when it is one that the reader has left since.
Orders PageNavigation::loadFailed (const std::string& address)
{
    if (hasPageBeforeInterfered (address))
        return bringWantedPage();
    const bool isOfPageBefore = state == State::wantedPageAsked && address != wantedPage.address;
    if (isOfPageBefore || state == State::engineStarts || state == State::failed)
        return {};
    return showError (address);
}

// The page on show hangs or asks something while another one loads. If the reader is leaving it, he needn't wait for it.
Orders PageNavigation::shownPageHangs()
{
    const bool isBeingLeft = state == State::wantedPageAsked || state == State::wantedPageLoads;
    return isBeingLeft && shownPage != PageKind::blank ? endPageAndBringWanted() : Orders();
}

// The process that runs the page has broken down. The page comes back by itself, but not twice within a minute.
Orders PageNavigation::processBroke (const std::string& engineAddress, int64_t seconds)
{
    shownPage = PageKind::blank;
    if (! isWantedPageOnItsWay())
        setWantedPage (getPresentAddress (engineAddress));
    if (wantedPage.address.empty() || wantedPage.address == blankPage)
    {
        state = State::complete;
        return {};
    }
    const bool isSecondWithinMinute = lastBreakdown && seconds - *lastBreakdown < 60;
    lastBreakdown = seconds;
    if (isSecondWithinMinute)
        return showError (wantedPage.address);
    returnsToScrollPosition = true;
    return bringWantedPage();
}

// The page itself says which one it is: the engine may already name the next one. The program hears how far down the reader is in the page that it
// opened.
Orders PageNavigation::pageScrolled (const std::string& address, int pixels)
{
    const auto page = withoutSkin (address);
    scrollPositions[page] = pixels;
    return page == withoutSkin (openedAddress) ? Orders { { Order::tell, "qzPlace=" + std::to_string (pixels) } } : Orders();
}
}
