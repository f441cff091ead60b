// The way of a page: from the moment in which the program asks for it, the reader follows a link or goes back, until it is complete.
// What happens is told here, and the answer says what the browser is to do. None of it needs a web engine, so a test can try any
// course of events.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "browser_host/Addresses.h"

namespace browser_host
{
struct Order
{
    enum Kind
    {
        tell,                                            // the program: `text`
        load,                                            // the page at the address `text`, or `content` as if it came from there
        loadAgain,                                       // the page on show
        goBack,                                          // to the page that stands `number` places behind in the history
        goBackAgain,                                     // to the same one as the last time
        endPage,                                         // the process of the page on show, with any question that it asks
        scroll                                           // the page on show `number` pixels down
    };

    Kind kind;
    std::string text {};
    int number = 0;
    std::string content {};
};
using Orders = std::vector<Order>;                       // to be carried out one after the other

class PageNavigation
{
public:
    explicit PageNavigation (const TrustedPlaces& trustedPlaces) : trusted (trustedPlaces) {}

    // What the program and the reader want. engineAddress: what the engine names as the page on show at that moment; it may be the next one
    Orders open (const std::string& address, const std::string& content = {});
    void   openNextAt (int pixels) { nextScrollPosition = pixels; }
    Orders loadAgain (const std::string& engineAddress); // the page that the reader has come to, at his place in it
    Orders beginNewDay (const std::string& engineAddress);
    Orders goBack (const std::string& engineAddress, const std::vector<std::string>& history);

    // What the engine reports, also of loads that a page or its links begin
    void   pageAnswered (const std::string& address);
    void   frameAnswered (const std::string& address);   // a frame of the page on show
    Orders loadBegan();
    Orders pageAppeared (const std::string& address);
    Orders loadRefused();
    Orders loadEnded (const std::string& address);
    Orders loadFailed (const std::string& address);
    Orders shownPageHangs();
    Orders processBroke (const std::string& engineAddress, int64_t seconds);             // seconds: of any clock
    Orders pageScrolled (const std::string& address, int pixels);

    // A page that isn't the program's, or has a frame that isn't.
    bool showsForeignPage() const { return shownPage == PageKind::foreign || shownPage == PageKind::unknown; }

private:
    enum class State
    {
        engineStarts,                                    // the first page waits for that
        wantedPageAsked,                                 // of the engine. The page on show may still load another one, hang or ask something
        wantedPageLoads,                                 // the page before still shows
        linkLoads,                                       // the page on show has begun to load another one, mostly because the reader chose a link
        partlyShown,                                     // there is something to see, and more to come
        complete,
        failed                                           // the wanted page can't be had, and the one that says so takes its place
    };
    enum class PageKind { blank, own, foreign, unknown };        // own: the program's; unknown: no server has answered yet

    bool isWantedPageOnItsWay() const
    {
        return state == State::engineStarts || state == State::wantedPageAsked || state == State::wantedPageLoads;
    }
    bool hasPageBeforeInterfered (const std::string& address);
    bool mayReturnTo (const std::string& address) const;
    std::string getPresentAddress (const std::string& engineAddress) const;
    void setWantedPage (const std::string& address);
    Orders bringWantedPage();
    Orders endPageAndBringWanted();
    Orders askForWantedPage();
    Orders showError (const std::string& address);
    Orders finishPage (const std::string& address);

    const TrustedPlaces& trusted;
    State state = State::engineStarts;
    PageKind shownPage = PageKind::blank, nextPage = PageKind::blank;
    std::string openedAddress, openedContent;            // of the last page that the program asked for
    // The page asked for or gone back to last, what brings it, and what came in its place: another page, or its own address when it was refused.
    struct { std::string address; Order order; std::string cameInstead {}; } wantedPage;
    std::string addressLeftByGoingBack;
    std::map<std::string, int> scrollPositions;          // by address: how far down the reader was, in pixels
    int nextScrollPosition = 0;                          // of the page that the program opens next
    bool returnsToScrollPosition = false;                // once the page on its way is complete
    std::optional<int64_t> lastBreakdown;                // in seconds
};
}
